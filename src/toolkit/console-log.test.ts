/*
 * Checks the loggers against a `localStorage` that lives in a map, so that saved filters can be
 * read back. A factory reads the `debug` setting while it is constructed, so a test stores the
 * text first and builds the factory afterwards. Output is observed through console spies, and the
 * `enabled` flags show what a filter change did to existing loggers and printers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BrowserSdkLoggerFactory, LogLevel, shortDuration } from './console-log';
import { createExceptionGenerator } from './exceptions';

let settings: Map<string, string>;

beforeEach(() => {
  settings = new Map();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => settings.get(key) ?? null,
    setItem: (key: string, value: string) => settings.set(key, value),
    removeItem: (key: string) => settings.delete(key),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function factoryWith(debug: string): BrowserSdkLoggerFactory {
  settings.set('debug', debug);
  return new BrowserSdkLoggerFactory();
}

// In the first row `chain:block` matches both entries and the later one wins, while `chain:blocks`
// matches only `chain:*`. No entry matches `any*`, but a namespace ending in `*` skips the
// filters.
it.each<[debug: string, enabled: string[], disabled: string[]]>([
  ['chain:*,-chain:block', ['chain:tx', 'chain:blocks', 'any*'], ['chain:block', 'wallet']],
  ['-chain:*,chain:tx', ['chain:tx'], ['chain:rx']],
  ['a.b', ['a.b'], ['axb', 'a.b.c']],
  ['', [], ['chain']],
])('the setting %j decides which namespaces print', (debug, enabled, disabled) => {
  const factory = factoryWith(debug);
  expect(enabled.filter((namespace) => !factory.isEnabled(namespace, LogLevel.log))).toEqual([]);
  expect(disabled.filter((namespace) => factory.isEnabled(namespace, LogLevel.log))).toEqual([]);
});

it('saves each change of the filters, and applies it to existing loggers', () => {
  const factory = factoryWith('');
  const logger = factory.create('a');
  expect(factory.create('a')).toBe(logger);
  factory.setNamespaceFilter('a, b a');
  expect([settings.get('debug'), logger.enabled]).toEqual(['a,b', true]);
  // Both entries go in at index 0, so `a` ends up before `-a`, and the later `-a` wins.
  factory.addNamespaceFilter('-a', 0);
  factory.addNamespaceFilter('a', 0);
  expect([settings.get('debug'), logger.enabled]).toEqual(['a,-a,b', false]);
  expect([factory.removeNamespaceFilter('-a'), factory.removeNamespaceFilter(7), logger.enabled]).toEqual([
    true,
    false,
    true,
  ]);
  factory.setNamespaceFilter('');
  expect(settings.has('debug')).toBe(false);
});

it("prints with the namespace, at the printer's console level, if both are enabled", () => {
  const [info, error] = [vi.spyOn(console, 'info'), vi.spyOn(console, 'error')].map((spy) =>
    spy.mockReturnValue(),
  );
  const factory = factoryWith('ns');
  const logger = factory.create('ns');
  logger.forceSetUseColors(false);
  const success = logger.createPrinter('red', LogLevel.success);
  const failure = logger.createPrinter('red', LogLevel.error);
  expect(logger.createPrinter('red', LogLevel.error)).toBe(failure);
  success('hello %s', 'world');
  // `failure` already exists here, so this also checks that a new level filter reaches printers
  // made earlier.
  factory.levelFilter = (level) => level !== LogLevel.error;
  factory.setNamespaceFilter('*');
  failure('unseen');
  success({ a: 1 });
  expect(info.mock.calls).toEqual([
    ['ns hello %s', 'world'],
    ['ns %O', { a: 1 }],
  ]);
  expect([error.mock.calls.length, failure.enabled]).toEqual([0, false]);
  // From here on `%j` and `%s` consume their arguments, while `%o` and `%%` are left to the
  // console; only the 3 remains.
  logger.$enableDefaultFormatter = true;
  success('%j of %s, %o%%', { a: 1 }, 2, 3);
  expect(info.mock.lastCall).toEqual(['ns {"a":1} of 2, %o%%', 3]);
});

it('always gives a namespace the same colour', () => {
  expect(factoryWith('').selectColor('abc')).toBe('#006080');
});

it('createExceptionGenerator also returns the printers of the module', () => {
  expect(createExceptionGenerator({ channel: 'Beta', business: 'Wallet' })('CONTROLLER').warn.enabled).toBe(
    false,
  );
});

// 3,599,999 ms is just short of an hour: the unit is chosen before rounding, hence `60m` and not
// `1h`.
it.each([
  [999, '999ms'],
  [1_500, '2s'],
  [60_000, '1m'],
  [3_599_999, '60m'],
  [129_600_000, '2d'],
])('writes %d ms as %s', (ms, text) => {
  expect(shortDuration(ms)).toBe(text);
});
