import type { RE2JS } from 're2js';
import { isAddress } from '#chain-core/model/accounts/account-keys';
import { asRefusal, ensure } from '#chain-core/model/errors/refusals';
import {
  MacroInputFormat as FORMAT,
  MacroInputType as INPUT,
  type MacroInputModel,
} from '#chain-core/model/transactions/composite-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import { compareFractions, parseDecimal } from '#toolkit/exact-numbers';
import type { TransactionCore } from '../transaction-core';
import { takeOut, verifyHeld } from './composite-types';
import type { TransactionTypeBase } from './type-base';
import type { TypeTable } from './type-rules';

/** How many characters a template can have as JSON. Each call reads all of it, and pays only for its own bytes. */
const LONGEST_TEMPLATE = 15_000;

/** Types that publish a transaction as a template, and apply it with the values of a call. */
export const macroTypes = {
  MACRO: {
    recipient: 'none',
    async verify({ inputs, template }) {
      const target = 'macro';
      ensure(inputs, 'PROP_IS_REQUIRE', { prop: 'inputs', target });
      this.checkRecords(inputs, 'inputs', target);
      ensure(template, 'PROP_IS_REQUIRE', { prop: 'template', target });
      const transaction = takeOut(this, template);
      await verifyHeld(this, transaction);
      checkEffort(inputs);
      const json = transaction.toJSON();
      ensure(JSON.stringify(json).length <= LONGEST_TEMPLATE, 'PROP_LENGTH_SHOULD_LTE_FIELD', {
        prop: 'template',
        field: LONGEST_TEMPLATE,
        target,
      });
      const seen = new Set<string>();
      for (const input of inputs) await verifyInput(this, input, json, seen);
    },
  },

  /** `macroId` is the macro's signature. */
  MACRO_CALL: {
    recipient: 'none',
    storageKey: 'macroId',
    async verify(record, body) {
      const { macroId, inputs, transaction } = record;
      const target = 'call';
      this.checkField(macroId, this.baseHelper.isValidSignature, 'macroId', target, 'transaction signature');
      ensure(inputs, 'PROP_IS_REQUIRE', { prop: 'inputs', target });
      this.verifyStorageValue(body, record, target);
      // The signatures of this transaction don't cover the caller's values. The ledger compares it with the macro.
      if (transaction) await verifyFilledIn(this.transactionCore, takeOut(this, transaction));
    },
    *changes({ macroId, inputs }) {
      yield ['macroCall', { macroId, inputs }];
    },
  },
} satisfies TypeTable;

type Input = JsonOf<MacroInputModel>;

async function verifyInput(
  checks: TransactionTypeBase,
  input: Input,
  template: object,
  seen: Set<string>,
): Promise<void> {
  const { name, keyPath, type, pattern } = input;
  const target = `macro.inputs.input ${JSON.stringify(input)}`;
  const checkNew = (prop: string) => {
    ensure(!seen.has(prop), 'SHOULD_NOT_DUPLICATE', { prop, target });
    seen.add(prop);
  };
  ensure(name, 'PROP_IS_REQUIRE', { prop: 'name', target });
  if (checks.generation === 'homeChain') {
    ensure(!pattern || (await compile(pattern)), 'PROP_IS_INVALID', { prop: 'pattern', target });
    ensure(checks.baseHelper.isValidMacroInputName(name), 'PROP_IS_INVALID', { prop: 'name', target });
  }
  checkNew(`name ${name}`);
  ensure(keyPath, 'PROP_IS_REQUIRE', { prop: 'keyPath', target });
  ensure(checks.baseHelper.isString(keyPath), 'PROP_IS_INVALID', { prop: 'keyPath', target });
  checkNew(`keyPath ${keyPath}`);
  ensure(type, 'PROP_IS_REQUIRE', { prop: 'type', target });
  ensure(find(template, keyPath), 'NOT_EXIST', { prop: `keyPath ${keyPath}`, target: 'macro.template' });
  if (type === INPUT.NUMBER || type === INPUT.CALC) return verifyNumberInput(checks, input, target);
  const others = [INPUT.TEXT, INPUT.ADDRESS, INPUT.SIGNATURE];
  if (checks.generation === 'homeChain') others.push(INPUT.PUBLICKEY);
  ensure(others.includes(type), 'PROP_IS_INVALID', { prop: `type ${type}`, target });
}

/** The home chain also accepts a minimum of 0, and checks `base`. Calls of the macro ignore `base` and `step`. */
function verifyNumberInput(checks: TransactionTypeBase, input: Input, target: string): void {
  const { type, format, max, step, calc } = input;
  const { isPositiveBigFloatContainZero, isPositiveBigFloatNotContainZero } = checks.baseHelper;
  const isHomeChain = checks.generation === 'homeChain';
  const isValid = isHomeChain ? isPositiveBigFloatContainZero : isPositiveBigFloatNotContainZero;
  const checkFraction = (prop: 'base' | 'min' | 'max' | 'step') =>
    ensure(!input[prop] || isValid(input[prop]), 'PROP_IS_INVALID', { prop, target });

  ensure(format, 'PROP_IS_REQUIRE', { prop: 'format', target });
  const isFormat = format === FORMAT.LITERAL || format === FORMAT.STRING;
  ensure(isFormat, 'PROP_IS_INVALID', { prop: `format ${format}`, target });
  const base = isHomeChain ? input.base : undefined;
  if (base) checkFraction('base');
  checkFraction('min');
  checkFraction('max');
  const isBaseInside = !base || !max || compareFractions(max, base) >= 0;
  ensure(isBaseInside, 'PROP_SHOULD_LTE_FIELD', { prop: 'base', field: JSON.stringify(max), target });
  checkFraction('step');
  ensure(!step || BigInt(step.numerator) > 0n, 'PROP_SHOULD_GT_FIELD', { prop: 'step', field: '0', target });
  ensure(type !== INPUT.CALC || calc, 'PROP_IS_REQUIRE', { prop: 'calc', target });
}

/**
 * Limits the effort of one macro: the size of its patterns and formulas, multiplied by the length of the values. At
 * this limit, a node needs a fraction of a second.
 */
const MOST_EFFORT = 300_000;
/** Reading a pattern or a formula counts as much as matching a value of this length. */
const READING = 100;

/**
 * Refuses inputs that would take too long: strangers write patterns, formulas and values, and every node evaluates
 * them.
 */
function checkEffort(inputs: readonly Input[], values: Readonly<Record<string, string>> = {}): void {
  let effort = 0;
  for (const input of inputs) {
    const [pattern, formula] = [textIn(input, 'pattern'), textIn(input, 'calc')];
    effort += (writtenOut(pattern) + formula.length) * (READING + (values[input.name]?.length ?? 0));
  }
  ensure(effort <= MOST_EFFORT, 'PROP_SHOULD_LTE_FIELD', {
    prop: `effort ${effort}`,
    field: MOST_EFFORT,
    target: 'inputs',
  });
}

function textIn(input: Input, prop: 'pattern' | 'calc'): string {
  const text = input[prop] || '';
  ensure(typeof text === 'string', 'PROP_IS_INVALID', { prop, target: 'inputs' });
  return text;
}

/**
 * Estimates the size of the pattern after its expansion: "a{1000}" becomes a thousand letters. A Unicode class such as
 * "\pL" adds 20 letters, because it has hundreds of ranges, but "\pL{1000}" adds them only once.
 */
function writtenOut(pattern: string): number {
  const classes = pattern.split(/\\p/i).length - 1;
  let [size, grouped] = [pattern.length + 20 * classes, 1];
  // A quotation can be empty, so a repetition after its end can be that of a group.
  for (const [, group, times] of pattern.matchAll(/(\)|\\E)?\{(?:\d+,)?(\d+),?\}/g)) {
    if (group) grouped *= Math.max(1, Number(times));
    else size += Number(times);
  }
  return size * grouped;
}

// Calls

/**
 * Makes the transaction that a macro call applies: the template with the values of the call. Its signatures don't cover
 * these values. Its body has passed the checks of its type, so a negative amount is refused.
 * @param values by the names of the inputs.
 */
export async function generateTransaction(
  core: TransactionCore,
  template: Transaction,
  inputs: readonly Input[],
  values: Readonly<Record<string, string>>,
): Promise<Transaction> {
  checkEffort(inputs, values);
  const filled = template.toJSON();
  for (const input of inputs) {
    const isSet = trySet(filled, input.keyPath, await valueOf(core, input, values));
    ensure(isSet, 'PROP_IS_INVALID', { prop: `name ${input.name}`, target: 'inputs' });
  }
  const transaction = await core.recombineTransaction(filled);
  await verifyFilledIn(core, transaction);
  return transaction;
}

async function verifyFilledIn(core: TransactionCore, transaction: Transaction): Promise<void> {
  const type = core.getTransactionFactoryFromType(transaction.type);
  await type.verifyTransactionBody(transaction, transaction.asset);
}

async function valueOf(
  { config, baseHelper }: TransactionCore,
  input: Input,
  values: Readonly<Record<string, string>>,
): Promise<string | number> {
  const { name, type, pattern, calc = '' } = input;
  const value = Object.hasOwn(values, name) ? values[name] : undefined;
  const prop = `${name} ${value}`;
  ensure(baseHelper.isString(value), 'PROP_IS_INVALID', { prop, target: 'inputs' });
  const checkMatch = (matches: boolean | undefined, expected: string) =>
    ensure(matches, 'NOT_MATCH', {
      to_compare_prop: prop,
      be_compare_prop: `pattern ${expected}`,
      to_target: 'inputs',
      be_target: 'defineInput',
    });
  if (pattern) checkMatch((await compile(pattern))?.test(value), pattern);
  if (type === INPUT.ADDRESS) checkMatch(isAddress(value, config.initials), 'chain address');
  if (type === INPUT.SIGNATURE) checkMatch(baseHelper.isValidSignature(value), 'chain signature');
  if (type === INPUT.NUMBER) return toNumber(input, value);
  if (type === INPUT.CALC) return toNumber(input, await calculate(calc, values));
  return value;
}

/** Loads the evaluator at its first use, because wallets call no macros. */
async function calculate(formula: string, values: Readonly<Record<string, string>>): Promise<string> {
  const { ExpressionEvaluator } = await import('#chain-core/model/expressions/expression-evaluator');
  try {
    return ExpressionEvaluator.evaluate(formula, values);
  } catch (error) {
    throw asRefusal(error);
  }
}

function toNumber({ name, format, min, max }: Input, value: string): string | number {
  const named = { prop: `name ${name} ${value}`, target: 'inputs' };
  ensure(/^-?\d+(\.\d+)?$/.test(value), 'PROP_IS_INVALID', named);
  const exact = parseDecimal(value);
  const isEnough = !min || compareFractions(min, exact) <= 0;
  ensure(isEnough, 'PROP_SHOULD_GTE_FIELD', { ...named, field: JSON.stringify(min) });
  const isTooMuch = max && compareFractions(max, exact) < 0;
  ensure(!isTooMuch, 'PROP_SHOULD_LTE_FIELD', { ...named, field: JSON.stringify(max) });
  if (format !== FORMAT.LITERAL) return value;
  // A larger number would lose its last digits.
  ensure(Number.isSafeInteger(Number(value)), 'PROP_IS_INVALID', named);
  return Number(value);
}

/** Replaces the value at the path. Returns false if there is none, and never adds a field. */
export function trySet(record: object, keyPath: string, value: unknown): boolean {
  const [parent, key] = find(record, keyPath) ?? [];
  return !!parent && Reflect.set(parent, key!, value);
}

/** Returns the object and the key that the path leads to. Ignores what records and lists inherit. */
function find(record: object, keyPath: string): readonly [parent: object, key: string] | undefined {
  const keys = keyPath.split('.');
  const key = keys.pop()!;
  let parent: unknown = record;
  for (const step of keys) parent = hasOwn(parent, step) ? parent[step] : undefined;
  return hasOwn(parent, key) ? [parent, key] : undefined;
}

function hasOwn(record: unknown, key: string): record is Record<string, unknown> {
  return typeof record === 'object' && Object.prototype.propertyIsEnumerable.call(record ?? {}, key);
}

/**
 * Compiles a pattern that a stranger has written. The built-in engine would need years for some patterns, this one
 * never does. Returns undefined for an invalid pattern, and for one that contains a text like "(?i", even if escaped:
 * ignoring the case would make the result depend on the machine's Unicode version.
 */
async function compile(pattern: string): Promise<RE2JS | undefined> {
  if (/\(\?[a-z-]*i/i.test(pattern)) return undefined;
  const { RE2JS } = await import('re2js');
  try {
    return RE2JS.compile(pattern);
  } catch {
    return undefined;
  }
}
