import { bytesToHex } from '@noble/hashes/utils.js';
import type { TransactionGetterHelper } from '#chain-core/host/chain-state';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { AssetOf, TransactionClass } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { generateTransaction } from '#chain-core/node';
import type { TransactionCore } from '#chain-core/transactions/transaction-core';
import type { HeightRange } from '#chain-core/transactions/transaction-helper';
import type { BlockStore } from './block-store';
import type { Bookings } from './bookings';
import type { Elections } from './elections';

/** Transactions that are not in a block yet, by their signatures. */
export type Pool = ReadonlyMap<string, Transaction>;

/** Answers what the chain core asks about transactions. */
export function transactionGetter(
  bookings: Bookings,
  blocks: BlockStore,
  elections: Elections,
  pool: Pool,
  core: TransactionCore,
): TransactionGetterHelper {
  const everywhere = { start: 1, end: Number.MAX_SAFE_INTEGER };
  const find = (signature: string, range: HeightRange) => {
    const found = blocks.transaction(signature, range);
    return found && { height: found.height, transaction: found.record.transaction };
  };
  /** The transaction of that type, also when another one carries it. */
  const findOf = (key: TransactionTypeKey, signature: string) => {
    const Model = core.models.getModel(core.models.KV.get(key)!) as TransactionClass;
    return find(signature, everywhere)?.transaction.as(Model, signature);
  };
  /** What the block in the making has in it counts as well. */
  const count = (signatures: readonly string[], range: HeightRange) => {
    const isNow = range.end >= bookings.height;
    const now = isNow ? signatures.filter((signature) => bookings.notes.applied.has(signature)).length : 0;
    return blocks.countSignatures(signatures, { start: range.start, end: range.end }) + now;
  };

  const hasSent = (sender: string, about: string, range: HeightRange, type?: string) =>
    bookings.notes.hasSent(sender, about, type) || blocks.hasSent(sender, about, range, type);

  return {
    getTransactionBySignature: (signature, range) => find(signature, range)?.transaction.toJSON(),
    getTransactionAndBlockSignatureBySignature(signature, range) {
      const found = find(signature, range);
      return (
        found && {
          transaction: found.transaction.toJSON(),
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
    getPromiseTransaction: (promiseId) => findOf('PROMISE', promiseId)?.kept?.toJSON(),
    async getMacroCallTransaction(macroId, inputs) {
      const { macro } = (findOf('MACRO', macroId)?.asset ?? {}) as Partial<AssetOf<'MACRO'>>;
      if (!macro?.template) return undefined;
      return (await generateTransaction(core, macro.template, macro.inputs, inputs)).toJSON();
    },
    getRegisterNewDelegates: (height) => elections.newDelegates(height).map(({ address }) => address),
  };
}
