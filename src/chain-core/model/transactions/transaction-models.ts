import { Exception } from '#toolkit/exceptions';
import { ErrorCodeTable } from '../errors/error-codes';
import { GENERATIONS, type Generation, type GenerationName } from '../generation';
import { computed, message, seenAs, type Field } from '../wire/fields';
import { defineModel, type MessageModel, type ModelClass } from '../wire/message-model';
import { holderModels } from './transaction-in-block';
import { baseTypeOf, Transaction, transactionFields } from './transaction';
import {
  spelledKey,
  transactionTypes,
  type TransactionType,
  type TransactionTypeKey,
} from './transaction-types';

/** A transaction of one type, whose asset the type checker knows. */
export type TransactionOf<Key extends TransactionTypeKey> = Transaction & { asset: AssetOf<Key> };

export type AssetOf<Key extends TransactionTypeKey> = MessageModel & {
  [Name in keyof AssetModelsOf<Key>]: AssetModelsOf<Key>[Name] extends ModelClass<infer M> ? M : never;
};

type AssetModelsOf<Key extends TransactionTypeKey> = NonNullable<(typeof transactionTypes)[Key]['asset']>;

export type TransactionClass<T extends Transaction = Transaction> = ModelClass<T> & {
  readonly baseType: string;
};

type HolderModels = ReturnType<typeof holderModels>;

/** The typed transactions of one generation. */
export class TransactionModelRegistry {
  /** Code to key, key to code, code to class and class to code. */
  readonly VK = new Map<string, string>();
  readonly KV = new Map<string, string>();
  readonly VM = new Map<string, TransactionClass>();
  readonly MV = new Map<TransactionClass, string>();
  /** Reads of any transaction what all have in common. */
  readonly Transaction: ModelClass<Transaction>;
  readonly TypedTransactionHolder: HolderModels['TypedTransactionHolder'];
  readonly TransactionInBlock: HolderModels['TransactionInBlock'];

  constructor(generation: Generation) {
    const { name } = generation;
    this.Transaction = defineModel('Transaction', transactionFields(generation, computed()), Transaction);
    for (const [key, { codes, transactionName, asset }] of Object.entries<TransactionType>(
      transactionTypes,
    )) {
      const code = codes[name];
      if (!code) continue;
      this.VK.set(code, spelledKey(key, name));
      this.KV.set(spelledKey(key, name), code);
      if (!transactionName || !asset) continue;
      const assetModel = defineModel(
        transactionName.replace(/Transaction(V1)?$/, 'Asset$1Model'),
        Object.fromEntries(Object.entries(asset).map(([key, model]) => [key, assetField(key, model, name)])),
      );
      const fields = transactionFields(generation, message(generation.delegates ? 23 : 22, assetModel));
      const model = defineModel(transactionName, fields, this.Transaction);
      const typed = Object.assign(model, { baseType: code }) as unknown as TransactionClass;
      this.VM.set(code, typed);
      this.MV.set(typed, code);
    }
    ({ TypedTransactionHolder: this.TypedTransactionHolder, TransactionInBlock: this.TransactionInBlock } =
      holderModels(this, generation));
  }

  trsTypeToV(type: string): string {
    return baseTypeOf(type);
  }

  /** The typed class of a code. */
  getModel(baseType: string): TransactionClass {
    const model = this.VM.get(baseType);
    if (!model) throw new Exception(ErrorCodeTable.INVALID_TRANSACTION_BASE_TYPE, { base_type: baseType });
    return model;
  }

  /** Reads the type first, then the whole with its class. */
  decode(bytes: Uint8Array): Transaction {
    return this.getModel(baseTypeOf(this.Transaction.decode(bytes).type)).decode(bytes);
  }

  fromObject(object: object): Transaction {
    if (object instanceof Transaction) return object;
    return this.getModel(baseTypeOf((object as { type: string }).type)).fromObject(object);
  }
}

/** Dunmore spells some names in JSON in its own way; the property has the same name everywhere. */
function assetField(key: string, model: ModelClass, generation: GenerationName): Field {
  const field = message(1, model);
  const name = spelledKey(key, generation);
  if (name === key) return field;
  const same = (value: MessageModel) => value;
  return seenAs(field, { name, read: same, write: same, parse: (json) => model.fromObject(json as object) });
}

const registries: Partial<Record<GenerationName, TransactionModelRegistry>> = {};

/** Made when first asked for: an app with chains of one generation needs no others. */
export function transactionModels(generation: GenerationName): TransactionModelRegistry {
  return (registries[generation] ??= new TransactionModelRegistry(GENERATIONS[generation]));
}
