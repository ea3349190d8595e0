import { ensure } from '../errors/refusals';
import { TRANSACTION_IN_BLOCK as NUMBER } from '../field-numbers';
import type { Generation } from '../generation';
import { decodeOnce, encodeOnce } from '../wire/embedded';
import { bytes, computed, hex, hidden, list, message, optional, text, uint32, when } from '../wire/fields';
import { defineModel } from '../wire/message-model';
import type { Transaction, TransactionJson } from './transaction';
import type { TransactionModelRegistry } from './transaction-models';

/** An account's balance of an asset after the transaction. */
export class TransactionAssetChangeModel extends defineModel('TransactionAssetChangeModel', {
  /** 0 the sender, 1 the recipient. */
  accountType: uint32(1),
  sourceChainMagic: text(2),
  assetType: text(3),
  assetPrealnum: text(4),
}) {}

/** The sender's balances of the main asset, if the host of the block's forger provides them. */
export class AssetPrealnumModel extends defineModel('AssetPrealnumModel', {
  remainAssetPrealnum: text(1),
  frozenMainAssetPrealnum: text(2),
}) {}

/** A generation's models that contain one transaction, as the code of its type and its bytes. */
export function holderModels(models: TransactionModelRegistry, generation: Generation) {
  const fields = {
    _trs_base_type: hidden(text(NUMBER._trs_base_type)),
    _trs_bytes: hidden(bytes(NUMBER._trs_bytes)),
  };

  class TypedTransactionHolder extends defineModel('TypedTransactionHolder', {
    ...fields,
    transaction: computed<TransactionJson>(),
  }) {
    /**
     * The transaction, decoded at the first read, and read-only. Throws if it has another type than the stated one:
     * that type's class reads other fields, so this node could accept what all other nodes refuse.
     */
    get transaction(): Transaction {
      const { _trs_bytes: encoded, _trs_base_type: baseType } = this;
      return decodeOnce(encoded, () => {
        const transaction = models.getModel(baseType).decode(encoded);
        const isStated = models.trsTypeToV(transaction.type) === baseType;
        ensure(isStated, 'INVALID_TRANSACTION_BASE_TYPE', { base_type: baseType });
        return transaction;
      });
    }

    set transaction(transaction: Transaction) {
      const baseType = models.trsTypeToV(transaction.type);
      ensure(models.VK.has(baseType), 'INVALID_TRANSACTION_BASE_TYPE', { base_type: baseType });
      ensure(!this.isFrozen, 'TRANSACTION_IS_IN_UNCHANGABLE_STATE');
      this._trs_base_type = baseType;
      this._trs_bytes = encodeOnce(transaction);
    }

    override assign(record: Readonly<Record<string, unknown>>): void {
      super.assign(record);
      const transaction = record['transaction'] as { type?: string } | undefined;
      if (transaction?.type) this.transaction = models.fromObject(transaction);
    }
  }

  const isDunmore = generation.name === 'dunmore';
  const TransactionInBlock = defineModel(
    'TransactionInBlock',
    {
      ...fields,
      ...when(generation.place === 'tIndex', { tIndex: uint32(NUMBER.tIndex) }),
      ...when(generation.place === 'index', { index: uint32(NUMBER.tIndex) }),
      height: uint32(NUMBER.height),
      ...when(isDunmore, { numberOfSenderTransactions: uint32(NUMBER.numberOfSenderTransactions) }),
      ...when(generation.delegates, {
        transactionAssetChanges: list(message(NUMBER.transactionAssetChanges, TransactionAssetChangeModel)),
      }),
      signatureBuffer: hex(NUMBER.signatureBuffer, 'signature'),
      transaction: computed<TransactionJson>(),
      assetPrealnum: optional(message(NUMBER.assetPrealnum, AssetPrealnumModel)),
      signSignatureBuffer: optional(hex(NUMBER.signSignatureBuffer, 'signSignature')),
    },
    TypedTransactionHolder,
  );
  return { TypedTransactionHolder, TransactionInBlock };
}

/** A transaction in a block, signed by the block's forger. */
export type TransactionInBlock = InstanceType<ReturnType<typeof holderModels>['TransactionInBlock']>;

/** The transaction's number, whose field Dunmore calls `index`. */
export function tIndexOf({ tIndex, index }: Pick<TransactionInBlock, 'tIndex' | 'index'>): number {
  return tIndex ?? index;
}
