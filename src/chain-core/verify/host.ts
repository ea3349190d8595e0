import type {
  AccountGetterHelper,
  AccountInfo,
  AccountInfoAndAssets,
  Found,
  TransactionGetterHelper,
} from '#chain-core/host/host-modules';
import type { ApplyEmitter } from '#chain-core/transactions/types/apply-events';
import type { CustomTransactionCenter } from '#chain-core/transactions/types/custom-type';

/** The host's functions that the checks call. */
export interface Host {
  readonly accounts: AccountGetterHelper;
  readonly transactions: TransactionGetterHelper;
  readonly customTransactionCenter?: CustomTransactionCenter;
  /** Gets each event after its check has passed. */
  readonly emitter?: ApplyEmitter;
  /** The timestamp of the block, where there is one already. */
  readonly blockTime?: number;
  readAccount(address: string, height: number): Found<AccountInfoAndAssets>;
}

/** On the home chain, an account's record holds its balances. */
export function wholeAccount(accountInfo: AccountInfo): AccountInfoAndAssets;
export function wholeAccount(accountInfo: AccountInfo | undefined): AccountInfoAndAssets | undefined;
export function wholeAccount(accountInfo: AccountInfo | undefined): AccountInfoAndAssets | undefined {
  return accountInfo && { accountInfo, accountAssets: accountInfo.assets ?? {} };
}
