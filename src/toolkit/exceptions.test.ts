/*
 * Checks how exceptions fill their messages, find their codes and take over the names of their
 * module, and how kinds are recognised across modules. The tests share one generated set of
 * classes, whose code map holds one known text and a fallback.
 */
import { describe, expect, it } from 'vitest';
import { Exception, ExceptionCode, createExceptionGenerator } from './exceptions';

const required = new ExceptionCode('001-00002', '{prop} in {target} is required');
const generate = createExceptionGenerator({ platform: 'P' });
const kinds = generate('CONTROLLER', 'GenesisBlockFactory', {
  errorCodeMap: new Map([
    ['known {x}', '001-1'],
    ['unknown error', '001-9'],
  ]),
});

describe('messages', () => {
  // A null keeps its placeholder like a missing value, while 0, '' and false are written. The last
  // row shows that `$&` in a value stays literal text.
  it.each<[string, Record<string, unknown> | undefined, string]>([
    ['{prop} in {target}', { prop: 'fee' }, 'fee in {target}'],
    ['{prop} in {target}', undefined, '{prop} in {target}'],
    ['{a}, {b}, {c}, {d}', { a: 0, b: '', c: false, d: null }, '0, , false, {d}'],
    ['{a}{b}', { a: '{b}', b: 12n }, '{b}12'],
    ['{a{b}, {}, {a\\b}', { 'a{b': 'odd' }, 'odd, {}, {a\\b}'],
    ['{price}', { price: "$& $'" }, "$& $'"],
  ])('%s with %o', (template, detail, message) => {
    expect(new ExceptionCode('', template).build(detail)).toBe(message);
    expect(new Exception(template, detail).message).toBe(message);
  });
});

it('carries the code, the values and the module that raised it', () => {
  const detail = { prop: 'fee', target: 'transaction' };
  const error = new kinds.ArgumentException(required, detail);
  expect(error).toBeInstanceOf(Exception);
  expect(error).toMatchObject({
    message: 'fee in transaction is required',
    name: 'ArgumentException',
    type: 'ArgumentException',
    CODE: '001-00002',
    SEVERIFY: 'major',
    PLATFORM: 'P',
    CHANNEL: 'UNKNOWN',
    BUSINESS: 'UNKNOWN',
    MODULE: 'CONTROLLER',
    FILE: 'GenesisBlockFactory',
    sourceMessage: required,
    detail,
  });
  // The message is already filled, so it isn't a key of the code map. Without the passed code, the
  // fallback '001-9' would be used.
  const again = new kinds.ResponseException(error.message, error.detail, error.CODE, 'minor');
  expect(again).toMatchObject({
    message: error.message,
    CODE: error.CODE,
    SEVERIFY: 'minor',
    type: 'ResponseException',
  });
});

it('finds the code of a plain text in the code map of its module', () => {
  const codes = [
    new kinds.IOException('known {x}', { x: 1 }),
    new kinds.IOException('something else'),
    new kinds.IOException('known {x}', null, ''),
    new Exception('known {x}'),
  ].map((error) => error.CODE);
  // The lookup uses the text before filling. An empty code counts as given, and the base class has
  // no map to search.
  expect(codes).toEqual(['001-1', '001-9', '', '']);
});

it('`is` recognises a kind by its name, also from another module', () => {
  const other = generate('OTHER');
  const error = new other.NetworkIOException();
  expect([
    kinds.NetworkIOException.is(error),
    kinds.IOException.is(error),
    kinds.IOException.is(null),
  ]).toEqual([true, false, false]);
  expect(kinds.Exception.is(new other.Exception())).toBe(true);
  // The class was frozen when the module's set was made, so its names can't be defined again. A
  // new subclass can still be registered.
  expect(() => kinds.getException(kinds.IOException)).toThrow(TypeError);
  const Own = kinds.getException(class extends kinds.IOException {});
  expect(new Own()).toBeInstanceOf(kinds.IOException);
});
