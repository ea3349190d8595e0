/*
 * Compares the models with protobufjs, which works from a separate schema. For each message,
 * `Sampler` makes values, protobufjs encodes them, and `check` lets our model decode the bytes,
 * write them again, and go through JSON and back; the bytes must stay the same. Transactions and
 * blocks are checked for each generation: transactions with a full and a minimal sample, blocks
 * with a full one. A few shared models follow, outside the generations.
 */
import type protobuf from 'protobufjs';
import { describe, expect, it } from 'vitest';
import { blockModels } from './blocks/block-models';
import { GENERATIONS, spelled } from './generation';
import { schema, transactionMessage } from './testing/independent-reader';
import * as holdingModels from './transactions/holding-models';
import * as sharedModels from './transactions/shared-models';
import { transactionModels } from './transactions/transaction-models';
import { transactionTypes, type RecordModel, type TransactionType } from './transactions/transaction-types';
import type { MessageModel, ModelClass } from './wire/message-model';

type Plain = Record<string, unknown>;

/** Makes sample messages for protobufjs: with a value in every field, or with the required fields only. */
class Sampler {
  /**
   * Rises with each plain value, so that the numbers, texts and bytes of a sample differ and
   * swapped fields show up.
   */
  private value = 100;

  constructor(
    readonly full: boolean,
    /** Fixed values by field name, such as the bytes of a message inside the message. */
    private readonly embedded: Record<string, unknown> = {},
  ) {}

  message(type: protobuf.Type): Plain {
    const plain: Plain = {};
    for (const field of type.fieldsArray) {
      // `resolve` must come first: it fills in `resolvedType`. A minimal sample leaves out plain
      // values and the members of a oneof, but contains other messages, and empty lists and maps.
      const { name, resolvedType, repeated, map, partOf } = field.resolve();
      const one = () => this.single(field);
      // Objects list 2 and 10 first, by number, then "b" and "a" as added. A model that sorted the
      // keys as text would write 10, 2, a, b, and the bytes would differ.
      if (map) plain[name] = this.full ? { '2': one(), '10': one(), b: one(), a: one() } : {};
      else if (repeated) plain[name] = this.full ? [one(), one()] : [];
      else if (this.full || (resolvedType && !partOf)) plain[name] = one();
    }
    return plain;
  }

  private single({ name, type, resolvedType }: protobuf.Field): unknown {
    // Goes by the name alone, at any depth, so a fixed value also reaches messages inside the
    // message.
    if (name in this.embedded) return this.embedded[name];
    if (name === 'ciphertextSignatureBuffer') return this.bytes(schema.lookupType('AccountSignatureModel'));
    if (resolvedType) return this.message(resolvedType as protobuf.Type);
    this.value += 1;
    // The last two bytes hold the counter: 300 gives ab, 01, 2c.
    if (type === 'bytes') return Uint8Array.of(0xab, this.value >> 8, this.value & 0xff);
    return type === 'string' ? String(this.value) : type === 'bool' ? true : this.value;
  }

  bytes(type: protobuf.Type): Uint8Array {
    return Uint8Array.from(type.encode(this.message(type)).finish());
  }
}

/** Returns the values of our model by the other library's field names. */
function read(model: MessageModel, type: protobuf.Type): Plain {
  const value = (field: protobuf.Field, ours: unknown): unknown => {
    if (field.resolvedType) return read(ours as MessageModel, field.resolvedType as protobuf.Type);
    return typeof ours === 'bigint' ? Number(ours) : ours;
  };
  const plain: Plain = {};
  for (const field of type.fieldsArray) {
    const ours = (model as unknown as Plain)[field.name];
    if (ours === undefined) continue;
    if (field.map) {
      plain[field.name] = Object.fromEntries(
        Object.entries(ours as object).map(([key, one]) => [key, value(field, one)]),
      );
    } else
      plain[field.name] = field.repeated
        ? (ours as unknown[]).map((one) => value(field, one))
        : value(field, ours);
  }
  return plain;
}

/**
 * Exceptions to the rule in `checkKeys`, which just drops "Buffer" or "Long" from the end of a
 * name: `assetChangeBuffer` would become `assetChange`.
 */
const ownJsonNames: Record<string, string> = {
  assetChangeBuffer: 'assetChangeHash',
  chainOnChainBuffer: 'chainOnChainHash',
  transactionInBlockBufferList: 'transactionInBlocks',
  transactionBufferList: 'transactions',
  inputBufferList: 'inputs',
  storage: 'storageKey',
};
const computedKeys = ['storageValue', 'rate', 'totalAmount', 'totalFee', 'transaction'];

/** The JSON keys must be in the order in which the schema declares the fields. */
function checkKeys(json: Plain, type: protobuf.Type): void {
  const keyOf = ({ name }: protobuf.Field) => ownJsonNames[name] ?? name.replace(/(Buffer|Long)$/, '');
  const fields = type.fieldsArray.filter((field) => !field.partOf || keyOf(field) in json);
  const expected = fields.map(keyOf);
  // A computed key is passed over unless the schema has a field of that name here. Any other
  // unknown key stays and makes the comparison fail.
  const found = Object.keys(json).filter((key) => expected.includes(key) || !computedKeys.includes(key));
  expect(found).toEqual(expected);
  for (const field of fields) {
    const value = json[keyOf(field)];
    if (!field.resolvedType || typeof value !== 'object') continue;
    const messages = field.map || field.repeated ? Object.values(value!) : [value];
    for (const message of messages) checkKeys(message as Plain, field.resolvedType as protobuf.Type);
  }
}

function check(model: ModelClass, type: protobuf.Type, sampler: Sampler): void {
  const plain = sampler.message(type);
  const theirs = Uint8Array.from(type.encode(plain).finish());
  const decoded = model.decode(theirs);
  // A minimal sample lacks the fields it leaves out, while the model may have defaults for them,
  // so only full samples are compared by value.
  if (sampler.full) expect(read(decoded, type)).toEqual(plain);
  expect(decoded.getBytes()).toEqual(theirs);

  const json = JSON.parse(JSON.stringify(decoded)) as Plain;
  checkKeys(json, type);
  expect(model.fromObject(json).getBytes()).toEqual(theirs);
}

describe.each(Object.values(GENERATIONS))('the $name generation', ({ name, delegates }) => {
  const models = transactionModels(name);
  const common = delegates ? 'Transaction' : 'HomeChainTransaction';
  // Leaves out types that have no code in this generation. `asset` is the first entry of the
  // type's asset, a pair of key and record, or undefined if there is none.
  const typed = Object.entries<TransactionType>(transactionTypes).flatMap(([key, { codes, asset }]) => {
    const code = codes[name];
    // Custom transactions have no schema: hosts put any JSON into them.
    return code && key !== 'CUSTOM' ? [{ key, code, asset: Object.entries(asset)[0] }] : [];
  });
  const mark = transactionMessage(common, ['mark', 'MarkModel']);
  // The sampled type, a number as text, is replaced. The end of the new one, "EXT-00", is the
  // `_trs_base_type` used for blocks below.
  const transaction = { ...new Sampler(true).message(mark), type: 'CLQ-CALTRIS-EXT-00' };
  const encoded = Uint8Array.from(mark.encode(transaction).finish());
  const input = new Sampler(true, { type: 1 }).bytes(schema.lookupType('MacroInputModel'));
  // For protobufjs, these are just bytes, but our models read messages in them, so the samples
  // must be properly encoded.
  const held = {
    transactionBufferList: encoded,
    transactionBuffer: encoded,
    templateBuffer: encoded,
    inputBufferList: input,
  };

  /** Some messages have more fields on the home chain. */
  const messageOf = (record: RecordModel) => {
    const modelName =
      'fields' in record ? record.modelName : record.name.replace(/^./, (first) => first.toUpperCase());
    return !delegates && schema.get(`HomeChain${modelName}`) ? `HomeChain${modelName}` : modelName;
  };

  it.each(typed)('writes and reads $key as another library does', ({ code, asset }) => {
    const type = transactionMessage(common, asset && [spelled(asset[0], name), messageOf(asset[1])]);
    check(models.getModel(code), type, new Sampler(true, held));
    check(models.getModel(code), type, new Sampler(false, held));
  });

  it('writes and reads blocks with their transactions', () => {
    const prefix = { general: '', homeChain: 'HomeChain', dunmore: 'Dunmore' }[name];
    const held = { _trs_base_type: 'EXT-00', _trs_bytes: encoded };
    const inBlock = schema.lookupType(`${prefix}TransactionInBlock`);
    check(models.TransactionInBlock, inBlock, new Sampler(true, held));

    const entry = new Sampler(true, held).bytes(inBlock);
    // Blocks keep their transactions under one name or the other, depending on the generation, so
    // the entry is given for both.
    const lists = { transactionInBlockBufferList: entry, transactionBufferList: entry };
    for (const model of blockModels(name).KM.values()) {
      check(model, schema.lookupType(`${prefix}BlockModel`), new Sampler(true, lists));
    }
  });
});

it.each([
  sharedModels.Range,
  sharedModels.TemplateRemark,
  sharedModels.FeeRateModel,
  sharedModels.AccountSignatureModel,
  holdingModels.IssueEntityModel,
])('writes and reads $modelName as another library does', (model) => {
  // The schema must have a message with the model's own name. These samples need no fixed values.
  check(model, schema.lookupType(model.modelName), new Sampler(true));
  check(model, schema.lookupType(model.modelName), new Sampler(false));
});
