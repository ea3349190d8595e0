import { ensure } from '../errors/refusals';
import { GENERATIONS, spelled, type Generation, type GenerationName } from '../generation';
import { computed, message, seenAs, type Field } from '../wire/fields';
import { defineModel, type MessageModel, type ModelClass } from '../wire/message-model';
import { holderModels } from './transaction-in-block';
import { baseTypeOf, Transaction, transactionFields } from './transaction';
import {
  TransactionTypeCode,
  transactionTypes,
  type RecordModel,
  type TransactionType,
  type TransactionTypeKey,
} from './transaction-types';

/** A transaction of one type, with the type of its asset. */
export type TransactionOf<Key extends TransactionTypeKey> = Transaction & { asset: AssetOf<Key> };

export type AssetOf<Key extends TransactionTypeKey> = MessageModel & {
  [Name in keyof AssetModelsOf<Key>]: AssetModelsOf<Key>[Name] extends RecordModel<infer M> ? M : never;
};

type AssetModelsOf<Key extends TransactionTypeKey> = (typeof transactionTypes)[Key]['asset'];

export type TransactionClass<T extends Transaction = Transaction> = ModelClass<T> & {
  readonly baseType: string;
};

type HolderModels = ReturnType<typeof holderModels>;

/** The typed transactions of one generation. */
export class TransactionModelRegistry {
  /** From the key of a type to its code, and back. */
  readonly KV: ReadonlyMap<string, string>;
  readonly VK: ReadonlyMap<string, string>;
  /** From the code of a type to its class, and back. */
  readonly VM = new Map<string, TransactionClass>();
  readonly MV = new Map<TransactionClass, string>();
  /** Reads the common fields of a transaction of any type. */
  readonly Transaction: ModelClass<Transaction>;
  readonly TypedTransactionHolder: HolderModels['TypedTransactionHolder'];
  readonly TransactionInBlock: HolderModels['TransactionInBlock'];

  constructor(generation: Generation) {
    const { name, delegates } = generation;
    this.KV = new Map(Object.entries(TransactionTypeCode[name]));
    this.VK = new Map(Array.from(this.KV, ([key, code]) => [code, key]));
    // Some of the common fields have other numbers on the home chain.
    this.Transaction = delegates
      ? Transaction
      : defineModel('Transaction', transactionFields(generation, computed()), Transaction);

    for (const row of Object.values<TransactionType>(transactionTypes)) {
      const code = row.codes[name];
      if (!code) continue;
      const asset = message(delegates ? 23 : 22, assetModel(row, generation, this));
      const model = defineModel(row.transactionName, transactionFields(generation, asset), this.Transaction);
      const typed = Object.assign(model, { baseType: code });
      this.VM.set(code, typed);
      this.MV.set(typed, code);
    }

    const holders = holderModels(this, generation);
    this.TypedTransactionHolder = holders.TypedTransactionHolder;
    this.TransactionInBlock = holders.TransactionInBlock;
  }

  trsTypeToV(type: string): string {
    return baseTypeOf(type);
  }

  /** Refuses a code that the generation doesn't have. */
  getModel(baseType: string): TransactionClass {
    const model = this.VM.get(baseType);
    ensure(model, 'INVALID_TRANSACTION_BASE_TYPE', { base_type: baseType });
    return model;
  }

  /** Decodes the common fields for the type, then the whole transaction with the type's class. */
  decode(bytes: Uint8Array): Transaction {
    return this.getModel(baseTypeOf(this.Transaction.decode(bytes).type)).decode(bytes);
  }

  fromObject(object: { readonly type?: string }): Transaction {
    if (object instanceof Transaction) return object;
    return this.getModel(baseTypeOf(object.type ?? '')).fromObject(object);
  }
}

/**
 * The asset of a type: a message whose only field is the type's own record. Types without a record have an empty asset.
 */
function assetModel(
  { transactionName, asset }: TransactionType,
  generation: Generation,
  models: TransactionModelRegistry,
): ModelClass {
  const fields = Object.entries(asset).map(([key, model]): [string, Field] => {
    const record = 'fields' in model ? model : model(models, generation);
    const field = message(1, record);
    const name = spelled(key, generation.name);
    if (name === key) return [key, field];
    // The property has the same name in all generations; only the JSON key is spelt differently.
    const same = (value: MessageModel) => value;
    const parse = (json: unknown) => record.fromObject(json as object);
    return [key, seenAs(field, { name, read: same, write: same, parse })];
  });
  return defineModel(
    transactionName.replace(/Transaction(V1)?$/, 'Asset$1Model'),
    Object.fromEntries(fields),
  );
}

const registries: Partial<Record<GenerationName, TransactionModelRegistry>> = {};

/** Made at the first call, because an app with chains of one generation doesn't need the others. */
export function transactionModels(generation: GenerationName): TransactionModelRegistry {
  return (registries[generation] ??= new TransactionModelRegistry(GENERATIONS[generation]));
}
