/*
 * Checks which macros are accepted on the general chain and on the home chain, and how a call's
 * values get into a template. Most cases are rows of a table: a small change to a valid input or
 * value, and the exact refusal it must cause. The templates are signed once while the file loads
 * and are shared by the tests, so no test may alter them.
 */
import { expect, it } from 'vitest';
import type { Transaction } from '../../model/transactions/transaction';
import { chains, recipientId, refusal, sign, type Chain } from '../testing/sample-transactions';
import { generateTransaction } from './macro-types';

async function makeTemplate(chain: Chain, memo = 'x'): Promise<Transaction> {
  const { magic, chainName } = chains[chain].orvaneCore.config;
  const record = { sourceChainMagic: magic, sourceChainName: chainName, assetType: 'COIN', amount: '5' };
  return sign('TRANSFER_ASSET', record, { chain, remark: { memo } });
}
const templates = { general: await makeTemplate('general'), homeChain: await makeTemplate('homeChain') };

/**
 * Plain numbers, as they appear in the messages: "type 6 in T is invalid" is about PUBLICKEY.
 */
const [NUMBER, CALC, TEXT, ADDRESS, SIGNATURE, PUBLICKEY] = [1, 2, 3, 4, 5, 6];
/**
 * LITERAL puts a number into the transaction, as for the timestamp; STRING keeps the text, as for
 * amounts.
 */
const [LITERAL, STRING] = [1, 2];
/**
 * The first input of each macro in the table below, so its name and path are the ones that a
 * changed `sum` can duplicate.
 */
const text = { name: 'text', keyPath: 'remark.memo', type: TEXT };
const sum = { name: 'sum', keyPath: 'asset.transferAsset.amount', type: NUMBER, format: STRING };
const fraction = (numerator: string, denominator = '1') => ({ numerator, denominator });

// A message that is left out means that the chain accepts the macro. The efforts follow from
// `writtenOut`: ten times "a{1000}" is 70 characters plus 10 * 1000 letters, and 10,070 * 100 for
// reading gives 1,007,000. Repeated groups multiply instead: "((ab){30}){30}" has 14 characters,
// and 14 * 30 * 30 * 100 gives 1,260,000.
it.each<[changes: object, general?: string, homeChain?: string]>([
  [{ name: '' }, 'name in T is required', 'name in T is required'],
  [{ name: 'a b' }, undefined, 'name in T is invalid'],
  [{ name: 'text' }, 'name text in T should not duplicate', 'name text in T should not duplicate'],
  [{ pattern: '(' }, undefined, 'pattern in T is invalid'],
  [{ pattern: '^[0-9]+$' }],
  [{ pattern: '^[0-9a-f]{64}:[0-9a-f]{64}$' }],
  [{ pattern: 'a{1000}'.repeat(10) }, ...twice(tooMuch(1_007_000))],
  [{ pattern: '((ab){30}){30}' }, ...twice(tooMuch(1_260_000))],
  [{ pattern: '(\\pL?){120}' }, ...twice(tooMuch(372_000))],
  // The home chain refuses patterns that contain a switch for upper and lower case: the machine's Unicode version
  // decides which letters are the same.
  [{ pattern: '(?s-i:a)' }, undefined, 'pattern in T is invalid'],
  [{ keyPath: 'remark.memo' }, ...twice('keyPath remark.memo in T should not duplicate')],
  [{ keyPath: 'fee' }],
  [
    { keyPath: 'asset.transferAsset.memo' },
    ...twice('keyPath asset.transferAsset.memo in macro.template not exist'),
  ],
  [{ keyPath: 'range.length' }, ...twice('keyPath range.length in macro.template not exist')],
  [{ keyPath: 'fee.0' }, ...twice('keyPath fee.0 in macro.template not exist')],
  [{ keyPath: 'remark.constructor' }, ...twice('keyPath remark.constructor in macro.template not exist')],
  [{ type: undefined }, ...twice('type in T is required')],
  [{ type: PUBLICKEY }, 'type 6 in T is invalid'],
  [{ type: 7 }, ...twice('type 7 in T is invalid')],
  [{ type: TEXT, format: 3, min: fraction('0') }],
  [{ format: undefined }, ...twice('format in T is required')],
  [{ format: 3 }, ...twice('format 3 in T is invalid')],
  [{ min: fraction('0') }, 'min in T is invalid'],
  [{ max: fraction('1', '0') }, ...twice('max in T is invalid')],
  [{ step: fraction('0') }, 'step in T is invalid', 'step in T should greater than 0'],
  [
    { base: fraction('2'), max: fraction('3', '2') },
    undefined,
    'base in T should less than or equals to {"numerator":"3","denominator":"2"}',
  ],
  [{ type: CALC }, ...twice('calc in T is required')],
])('a macro whose second input has %j: %s; on the home chain: %s', async (changes, ...messages) => {
  const input = { ...sum, ...changes };
  // Refusals quote the whole input as JSON. Building the same text here lets the table write a
  // short T for it.
  const target = `macro.inputs.input ${JSON.stringify(input)}`;
  const refusals = Object.entries(templates).map(async ([chain, template]) => {
    const body = { chain: chain as Chain, recipientId: undefined };
    return (await refusal('MACRO', { inputs: [text, input], template }, body))?.replace(target, 'T');
  });
  // Reads both messages by index, so that a row with fewer columns yields undefined, which stands
  // for no refusal.
  expect(await Promise.all(refusals)).toEqual([messages[0], messages[1]]);
});

it('refuses a macro with a long template, because each call reads all of it', async () => {
  // The memo alone has as many characters as the limit allows, so the rest of the JSON exceeds it.
  const template = await makeTemplate('general', 'x'.repeat(15_000));
  const body = { chain: 'general', recipientId: undefined } as const;
  expect(await refusal('MACRO', { inputs: [text], template }, body)).toContain('template length');
});

/**
 * A function declaration, because the table above calls it while the file loads. The limit is
 * written out and must follow `MOST_EFFORT`.
 */
function tooMuch(effort: number): string {
  return `effort ${effort} in inputs should less than or equals to 300000`;
}

function twice(message: string): [string, string] {
  return [message, message];
}

const { transaction: core } = chains.general.orvaneCore;
/**
 * The pattern of `fee` applies to the caller's value, not to the result of the formula. With a sum
 * of 200 and a fee of 4, the result is 200 * 0.03 + 4 = 10, which is accepted although it has two
 * digits.
 */
const inputs = [
  { ...text, pattern: '^[a-z ]+$' },
  { ...sum, min: fraction('100'), max: fraction('1000') },
  { ...sum, name: 'fee', keyPath: 'fee', type: CALC, calc: 'sum * 0.03 + fee', pattern: '^[0-9]$' },
  { ...sum, name: 'time', keyPath: 'timestamp', format: LITERAL },
  { name: 'to', keyPath: 'recipientId', type: ADDRESS },
  { name: 'id', keyPath: 'signature', type: SIGNATURE },
];
const values = { text: 'for lunch', sum: '100', fee: '4', time: '9', to: recipientId, id: 'ab'.repeat(64) };

it('fills the values of a call into a copy of the template', async () => {
  // Filling must work on a copy, because other calls use the same template. The comparison at the
  // end would reveal a change.
  const before = JSON.stringify(templates.general);
  const filled = await generateTransaction(core, templates.general, inputs, values);
  const { asset, ...json } = filled.toJSON();
  expect(asset).toMatchObject({ transferAsset: { assetType: 'COIN', amount: '100' } });
  // The fee is 100 * 0.03 + 4 = 7.
  expect(json).toMatchObject({ fee: '7', timestamp: 9, remark: { memo: 'for lunch' }, signature: values.id });
  expect(JSON.stringify(templates.general)).toBe(before);
});

// Each row changes one value of a valid call, and a row without a message must succeed. A sum of
// 110 passes its own limits, but the fee becomes 3.3 + 4 = 7.3, which the check of the filled body
// refuses. The long time is 2^53 + 1, beyond the integers that a number holds exactly.
it.each<[changes: Record<string, string | undefined>, message?: string]>([
  [{ sum: '200' }],
  [
    { sum: '99' },
    'name sum 99 in inputs should greater than or equals to {"numerator":"100","denominator":"1"}',
  ],
  [
    { sum: '1001' },
    'name sum 1001 in inputs should less than or equals to {"numerator":"1000","denominator":"1"}',
  ],
  [{ sum: '110' }, 'fee 7.3 in body is invalid'],
  [{ sum: '1e2' }, 'name sum 1e2 in inputs is invalid'],
  [{ text: undefined }, 'text undefined in inputs is invalid'],
  [{ text: 'No' }, 'text No in inputs and pattern ^[a-z ]+$ in defineInput not match'],
  [{ fee: '44' }, 'fee 44 in inputs and pattern ^[0-9]$ in defineInput not match'],
  [{ time: '9007199254740993' }, 'name time 9007199254740993 in inputs is invalid'],
  [{ to: 'x' }, 'to x in inputs and pattern chain address in defineInput not match'],
  [{ id: 'x' }, 'id x in inputs and pattern chain signature in defineInput not match'],
])('a call with %j: %s', async (changes, message) => {
  const call = generateTransaction(core, templates.general, inputs, { ...values, ...changes });
  // Turns success into undefined, so one assertion serves both outcomes and compares the entire
  // message.
  expect(
    await call.then(
      () => undefined,
      (error: Error) => error.message,
    ),
  ).toBe(message);
});

it('adds no field, and survives a slow pattern', async () => {
  const fill = (input: object, value: string) =>
    generateTransaction(core, templates.general, [{ ...text, ...input }], { text: value });
  // The template has no such field, so the call is refused instead of adding it.
  await expect(fill({ keyPath: 'dappid' }, 'x')).rejects.toThrow('name text in inputs is invalid');
  // A backtracking engine would try exponentially many ways to split the 50 letters before it
  // fails at the "!".
  await expect(fill({ pattern: '^(a+)+$' }, `${'a'.repeat(50)}!`)).rejects.toThrow('not match');
  // The length of the value counts, too: 9 characters * 99 repetitions * (100 + 20,000) =
  // 17,909,100.
  await expect(fill({ pattern: '(a?){99}b' }, 'a'.repeat(20_000))).rejects.toThrow(tooMuch(17_909_100));
  // The value would match, but `compile` returns undefined for a pattern that ignores case, and
  // that counts as no match.
  await expect(fill({ pattern: '(?i)x' }, 'x')).rejects.toThrow('not match');
});

it('a call on the home chain must contain a valid transaction', async () => {
  const template = templates.homeChain.toJSON();
  const call = { macroId: '0a'.repeat(64), inputs: {} };
  const body = { chain: 'homeChain', recipientId: undefined } as const;
  expect(await refusal('MACRO_CALL', { ...call, transaction: template }, body)).toBeUndefined();
  // Only the body changes, and the refusal must name the fee: the carried transaction is checked
  // by the rules of its own type.
  const odd = { ...template, fee: 'free' };
  expect(await refusal('MACRO_CALL', { ...call, transaction: odd }, body)).toContain('fee');
});
