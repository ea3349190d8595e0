import { bytesToHex } from '@noble/hashes/utils.js';
import type { TransactionGetterHelper } from '#chain-core/host/host-modules';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { AssetOf, TransactionClass } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { generateTransaction } from '#chain-core/node';
import type { TransactionCore } from '#chain-core/transactions/transaction-core';
import type { HeightRange } from '#chain-core/transactions/transaction-helper';
import { RecentlyUsed } from '#toolkit/recently-used';
import type { BlockStore } from './block-store';
import type { Bookings } from './bookings';
import type { Elections } from './elections';

/** Transactions that are not in a block yet, by their signatures. */
export type Pool = ReadonlyMap<string, Transaction>;

/** Answers the chain core's questions about transactions. All transactions in the answers are read-only. */
export function transactionGetter(
  bookings: Bookings,
  blocks: BlockStore,
  elections: Elections,
  pool: Pool,
  core: TransactionCore,
): TransactionGetterHelper {
  const everywhere = { start: 1, end: Number.MAX_SAFE_INTEGER };
  /**
   * The transactions that were found last, by their signatures: many answers to one offer can follow each other. They
   * stay right if blocks are undone: each signature was made for one transaction, and `find` first looks whether the
   * chain has it.
   */
  const lastFound = new RecentlyUsed<string, Transaction>(10);
  const find = async (signature: string, range: HeightRange) => {
    const found = blocks.transaction(signature, range);
    if (!found) return undefined;
    let transaction = lastFound.get(signature);
    if (!transaction) {
      transaction = await findIn(found.record().transaction, signature);
      if (!transaction) return undefined;
      lastFound.set(signature, transaction);
    }
    return { height: found.height, transaction };
  };
  const findIn = async (
    transaction: Transaction,
    signature: string,
    isSigned = true,
  ): Promise<Transaction | undefined> => {
    if (isSigned && transaction.signature === signature) return transaction;
    const { carried, asset } = transaction;
    // Some chains store only the id of the promise or macro, not the transaction that comes from it.
    const inner = carried.length ? carried : [await releasedBy(transaction)];
    // The transaction of a macro call has the signature of the macro's template, but other contents.
    const isFilledIn = 'call' in asset;
    for (const one of inner) {
      const found = one && (await findIn(one, signature, !isFilledIn));
      if (found) return found;
    }
    return undefined;
  };
  const releasedBy = async ({ asset }: Transaction): Promise<Transaction | undefined> => {
    const { resolve, call } = asset as Partial<AssetOf<'PROMISE_RESOLVE'> & AssetOf<'MACRO_CALL'>>;
    if (resolve) return (await findOf('PROMISE', resolve.promiseId))?.kept;
    return call && resultOf(call.macroId, call.inputs);
  };
  /** Finds a transaction of that type, also inside another transaction. */
  const findOf = async (key: TransactionTypeKey, signature: string) => {
    const Model = core.models.getModel(core.models.KV.get(key)!) as TransactionClass;
    return (await find(signature, everywhere))?.transaction.as(Model, signature);
  };
  const resultOf = async (macroId: string, inputs: Readonly<Record<string, string>>) => {
    const { macro } = ((await findOf('MACRO', macroId))?.asset ?? {}) as Partial<AssetOf<'MACRO'>>;
    if (!macro?.template) return undefined;
    return (await generateTransaction(core, macro.template, macro.inputs, inputs)).freeze();
  };
  /** Counts transactions in stored blocks, and those that were applied since the last block. */
  const count = (signatures: readonly string[], range: HeightRange) => {
    const isNow = range.end >= bookings.height;
    const now = isNow ? signatures.filter((signature) => bookings.notes.applied.has(signature)).length : 0;
    return blocks.countSignatures(signatures, { start: range.start, end: range.end }) + now;
  };

  const hasSent = (sender: string, about: string, range: HeightRange, type?: string) =>
    bookings.notes.hasSent(sender, about, type) || blocks.hasSent(sender, about, range, type);

  return {
    getTransactionBySignature: async (signature, range) => (await find(signature, range))?.transaction,
    async getTransactionAndBlockSignatureBySignature(signature, range) {
      const found = await find(signature, range);
      return (
        found && {
          transaction: found.transaction,
          blockSignature: bytesToHex(blocks.column<Uint8Array>('signature', found.height)!),
        }
      );
    },
    countTransactionInBlockChainBySignature: (signature, range) => count([signature], range),
    countTransactionsInBlockChainBySignature: count,
    countTransactionInUntreatedBySignature: (senderId, signature) =>
      pool.get(signature)?.senderId === senderId ? 1 : 0,
    checkSecondaryTransaction: ({ senderId, storageValue, heightRange }) =>
      hasSent(senderId, storageValue, heightRange),
    getPurchaseDApp: (senderId, dappid) =>
      hasSent(senderId, dappid, everywhere, core.transactionHelper.DAPP_PURCHASING) ? { dappid } : undefined,
    getPromiseTransaction: async (promiseId) => (await findOf('PROMISE', promiseId))?.kept,
    getMacroCallTransaction: resultOf,
    getRegisterNewDelegates: (height) => elections.newDelegates(height).map(({ address }) => address),
  };
}
