import type {
  AccountGetterHelper,
  AccountInfo,
  AccountInfoAndAssets,
  TransactionGetterHelper,
} from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { ApplyEmitter } from '#chain-core/transactions/types/apply-events';
import type { CustomTransactionCenter } from '#chain-core/transactions/types/custom-type';
import { wholeAccount } from './host';
import { TransactionLogicVerifierBase } from './transaction-logic-verifier';

/** The records that a host holds already. Those that it leaves out are asked of its getter. */
export interface TransactionAccounts {
  readonly sender: AccountInfoAndAssets;
  readonly recipient?: AccountInfoAndAssets;
}

/** As hosts of chains with delegates call a verifier. */
export class DelegateChainVerifier<Key extends TransactionTypeKey> extends TransactionLogicVerifierBase<Key> {
  async verify(
    transaction: TransactionOf<Key>,
    height: number,
    { sender, recipient }: TransactionAccounts,
    accounts: AccountGetterHelper = this.verifiers.host.accounts,
    transactions: TransactionGetterHelper = this.verifiers.host.transactions,
    customTransactionCenter: CustomTransactionCenter | undefined = this.verifiers.host
      .customTransactionCenter,
  ): Promise<true> {
    ensure(sender?.accountInfo && sender.accountAssets, 'NOT_FOUND', { prop: 'sender' });
    const { senderId, recipientId } = transaction;
    const given = new Map([
      [recipientId, recipient],
      [senderId, sender],
    ]);
    const host = {
      accounts,
      transactions,
      customTransactionCenter,
      readAccount: (address: string) =>
        given.get(address) ?? accounts.getAccountInfoAndAssets(address, height),
    };
    await this.judgeBy(host, transaction, height);
    return true;
  }
}

/** Account records by address. What a verified transaction changes in balances is changed in them. */
export type AccountInfoMap = Record<string, AccountInfo>;

/** As hosts of the home chain's kind call a verifier, with one map for all transactions that must see each other. */
export class HomeChainVerifier<Key extends TransactionTypeKey> extends TransactionLogicVerifierBase<Key> {
  /** @param emitter hears the transaction's events once they have passed. Nothing needs to listen for the verifier. */
  async verify(
    transaction: TransactionOf<Key>,
    height: number,
    accountMap: AccountInfoMap,
    _isListened?: boolean,
    emitter?: ApplyEmitter,
  ): Promise<true> {
    const { host } = this.verifiers;
    const readAccount = async (address: string) => {
      if (!Object.hasOwn(accountMap, address)) {
        const account = await host.accounts.getAccountInfo(address, height);
        if (!account) return undefined;
        if (!Object.hasOwn(accountMap, address)) accountMap[address] = account;
      }
      return wholeAccount(accountMap[address]);
    };
    const book = await this.judgeBy({ ...host, emitter, readAccount }, transaction, height);
    for (const { ids, entry } of book.changed('balance')) {
      const [address, sourceChainMagic, assetType] = ids;
      const types = ownMember((accountMap[address].assets ??= {}), sourceChainMagic, () => ({}));
      const asset = ownMember(types, assetType, () => ({
        sourceChainMagic,
        assetType,
        assetNumber: 0n,
        history: {},
      }));
      asset.assetNumber = entry as bigint;
    }
    return true;
  }

  /** Forgets what promises and macros stand for. */
  async clearCache(): Promise<void> {
    await this.verifiers.complexTransactionLogicHelper.clearCache();
  }
}

/** Strangers choose the names of assets: none may be taken for what every record inherits. */
function ownMember<T>(record: Record<string, T>, name: string, make: () => T): T {
  if (!Object.hasOwn(record, name))
    Object.defineProperty(record, name, {
      value: make(),
      enumerable: true,
      writable: true,
      configurable: true,
    });
  return record[name];
}
