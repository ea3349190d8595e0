import { TypedMap } from '#toolkit/collections';
import { cacheGetter } from '#toolkit/members';
import { ensure } from '../errors/refusals';
import { CUSTOM, MACRO, MACRO_CALL, MACRO_INPUT, MULTIPLE, PROMISE, PROMISE_RESOLVE } from '../field-numbers';
import type { Generation } from '../generation';
import { decodeOnce, encodeOnce } from '../wire/embedded';
import { bytes, hex, list, map, message, optional, seenAs, text, uint32, when } from '../wire/fields';
import { defineModel, type JsonOf } from '../wire/message-model';
import { FractionBigIntModel } from './shared-models';
import type { Transaction, TransactionJson } from './transaction';
import type { TransactionModelRegistry } from './transaction-models';

type Json = Readonly<Record<string, unknown>>;

/** Holds any JSON record. The host, which defines the transaction, knows what it means. */
export class CustomModel extends defineModel('CustomModel', { content: text(CUSTOM.content) }) {
  override assign(record: Json): void {
    this.content = JSON.stringify(record);
  }

  override toJSON(): never {
    return JSON.parse(this.content || '{}') as never;
  }
}

// Models that contain transactions. Each generation has its own, because it decodes the transactions with its own
// classes.

export function multipleModel(models: TransactionModelRegistry) {
  return class extends defineModel('MultipleModel', {
    transactionBufferList: list(transaction(MULTIPLE.transactionBufferList, 'transactions', models)),
  }) {
    get carried(): readonly Transaction[] {
      return this.transactions;
    }

    override assign({ transactions = [] }: Json): void {
      super.assign({ transactions: (transactions as TransactionJson[]).filter(({ type }) => type) });
    }
  };
}

export function promiseModel(models: TransactionModelRegistry) {
  return class extends defineModel('PromiseModel', {
    transactionBuffer: optional(transaction(PROMISE.transactionBuffer, 'transaction', models)),
  }) {
    get kept(): Transaction | undefined {
      return this.transaction;
    }
  };
}

/** The record that resolves a promise. On the home chain, it contains a copy of the promised transaction. */
export function promiseResolveModel(models: TransactionModelRegistry, { handsOver }: Generation) {
  const copy = optional(transaction(PROMISE_RESOLVE.transactionBuffer, 'transaction', models));
  return class extends defineModel('PromiseResolveModel', {
    promiseIdBuffer: hex(PROMISE_RESOLVE.promiseIdBuffer, 'promiseId'),
    ...when(handsOver, { transactionBuffer: copy }),
  }) {
    get carried(): readonly Transaction[] {
      return this.transaction ? [this.transaction] : [];
    }
  };
}

/** A transaction as a template, and the inputs that fill it in. */
export function macroModel(models: TransactionModelRegistry, { name }: Generation) {
  return class extends defineModel('MacroModel', {
    inputBufferList: list(macroInput(MACRO.inputBufferList, 'inputs', name === 'homeChain')),
    templateBuffer: optional(transaction(MACRO.templateBuffer, 'template', models)),
  }) {
    get kept(): Transaction | undefined {
      return this.template;
    }
  };
}

export function macroCallModel(models: TransactionModelRegistry, { handsOver }: Generation) {
  const filled = optional(transaction(MACRO_CALL.transactionBuffer, 'transaction', models));
  class MacroCallModel extends defineModel('MacroCallModel', {
    macroIdBuffer: hex(MACRO_CALL.macroIdBuffer, 'macroId'),
    inputs: map(text(MACRO_CALL.inputs)),
    ...when(handsOver, { transactionBuffer: filled }),
  }) {
    @cacheGetter
    get inputMap(): TypedMap<string> {
      return new TypedMap(this.inputs);
    }

    get carried(): readonly Transaction[] {
      return this.transaction ? [this.transaction] : [];
    }
  }
  return MacroCallModel;
}

/** A field with the bytes of a transaction. A record without a type counts as no transaction. */
function transaction<N extends string>(number: number, name: N, models: TransactionModelRegistry) {
  return seenAs<Uint8Array, N, Transaction, TransactionJson>(bytes(number), {
    name,
    read: (encoded) => decodeOnce(encoded, (fresh) => models.decode(fresh)),
    write: encodeOnce,
    parse: (json) => ((json as TransactionJson).type ? models.fromObject(json as object) : undefined)!,
  });
}

export enum MacroInputType {
  NUMBER = 1,
  /** A number that is computed from the values of the call. */
  CALC,
  TEXT,
  ADDRESS,
  SIGNATURE,
  /** Home chain only. */
  PUBLICKEY,
}

/** How a number is put into the template. */
export enum MacroInputFormat {
  LITERAL = 1,
  STRING,
}

export class MacroInputModel extends defineModel('MacroInputModel', {
  type: uint32(MACRO_INPUT.type),
  /** The name of the input in calls and formulas. */
  name: text(MACRO_INPUT.name),
  /** Where the value goes in the template's JSON: "asset.transferAsset.amount". */
  keyPath: text(MACRO_INPUT.keyPath),
  /** A regular expression that must match the text in the call, or a part of it. */
  pattern: optional(text(MACRO_INPUT.pattern)),
  format: optional(uint32(MACRO_INPUT.format)),
  base: optional(message(MACRO_INPUT.base, FractionBigIntModel)),
  min: optional(message(MACRO_INPUT.min, FractionBigIntModel)),
  max: optional(message(MACRO_INPUT.max, FractionBigIntModel)),
  step: optional(message(MACRO_INPUT.step, FractionBigIntModel)),
  /** A formula with the names of inputs. */
  calc: optional(text(MACRO_INPUT.calc)),
}) {}

function macroInput<N extends string>(number: number, name: N, isHomeChain: boolean) {
  const known = (input: MacroInputModel) => {
    const { type } = input;
    const isKnown = type in MacroInputType && (isHomeChain || type !== MacroInputType.PUBLICKEY);
    ensure(isKnown, 'INVALID_MACRO_INPUT_TYPE', { type });
    return input;
  };
  const field = seenAs<Uint8Array, N, MacroInputModel, JsonOf<MacroInputModel>>(bytes(number), {
    name,
    read: (encoded) => known(decodeOnce(encoded, (fresh) => MacroInputModel.decode(fresh))),
    write: encodeOnce,
    parse: (json) => known(MacroInputModel.fromObject(json as object)),
  });
  return { ...field, model: MacroInputModel };
}
