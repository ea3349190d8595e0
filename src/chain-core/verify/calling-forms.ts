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

/** Account records that the host has already read. All others come from its getter. */
export interface TransactionAccounts {
  readonly sender: AccountInfoAndAssets;
  readonly recipient?: AccountInfoAndAssets;
}

/** The verifier for hosts of chains with delegates. */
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

/** Account records by address. `verify` writes the changed balances into them. */
export type AccountInfoMap = Record<string, AccountInfo>;

/** The verifier for hosts of home chains. Transactions that must see each other's payments need the same map. */
export class HomeChainVerifier<Key extends TransactionTypeKey> extends TransactionLogicVerifierBase<Key> {
  /** @param _isListened is ignored. @param emitter gets each event of the transaction after its check has passed. */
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

  /** Forgets the cached transactions of promises and macro calls. */
  async clearCache(): Promise<void> {
    await this.verifiers.complexTransactionLogicHelper.clearCache();
  }
}

/** Reads or adds a record's own member, whatever its name, even "constructor" or "__proto__". */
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
