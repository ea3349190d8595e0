/*
 * Tests the way from a setting to a written message: words become a bit mask, rules choose the
 * masks for a name, and a logger asks for its level before it writes. Each configuration gets its
 * own fake storage, because the setting is read only once, when `LoggerConfig` is constructed.
 */
import '@angular/compiler';
import { Injector } from '@angular/core';
import { afterEach, expect, test, vi } from 'vitest';
import { Environment } from './environment';
import { applyLevels, LoggerConfig, LoggerService, type LoggerInternalConfig } from './logger';

afterEach(() => vi.unstubAllGlobals());

/**
 * Builds a configuration as at a start of the app. An undefined setting leaves the key absent,
 * which differs from an empty one. The returned map shows what the start has stored.
 */
function configOf(
  setting: string | undefined,
  development = false,
): { config: LoggerConfig; settings: Map<string, string> } {
  const settings = new Map(setting === undefined ? [] : [['logger', setting]]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => settings.get(key) ?? null,
    setItem: (key: string, value: string) => settings.set(key, value),
  });
  // `LoggerConfig` calls `inject` in its constructor, so an injector has to create it.
  const injector = Injector.create({
    providers: [
      { provide: Environment, useValue: { development } },
      { provide: LoggerConfig, useClass: LoggerConfig, deps: [] },
    ],
  });
  return { config: injector.get(LoggerConfig), settings };
}

// Words apply from left to right. 'verbose -warn' gives 63 & 4 = 4, and '-warn' alone has nothing
// to keep. In the last row `disable` adds 0 to 15 and clears nothing.
test.each([
  ['warn', 7],
  ['success +log', 1 | 16],
  ['verbose -warn', 4],
  ['-warn', 0],
  ['info disable nonsense +nonsense 8 constructor', 15],
])('the levels "%s" give the mask %i', (levels, mask) => expect(applyLevels(0, levels)).toBe(mask));

const strict: LoggerInternalConfig = { matchMode: 'strict', default: 'warn' };

test.each<
  [
    setting: string | undefined,
    name: string,
    level: 'warn' | 'log',
    config: LoggerInternalConfig | undefined,
    on: boolean,
  ]
>([
  [undefined, 'service/nav', 'warn', strict, false],
  ['', 'service/nav', 'warn', strict, true],
  ['', 'service/other', 'warn', undefined, false],
  ['enable', 'service/other', 'log', undefined, true],
  ['enable', 'service/nav', 'log', strict, false],
  ['service/nav=log', 'service/nav', 'log', strict, true],
  ['service/*=warn', 'guard/other', 'warn', undefined, false],
  ['service/*=warn', 'w/service/other', 'warn', undefined, true],
  ['a=info, warn', 'anything', 'warn', undefined, true],
  ['(=enable', 'odd(name', 'log', undefined, true],
  ['pipe=disable', 'pipe', 'warn', { default: 'warn', extends: '+log' }, true],
])('with the setting %j, %s writes %s: %o %s', (setting, name, level, config, on) => {
  expect(configOf(setting).config.isEnable(name, level, config)).toBe(on);
});

test('a development build writes everything from its second start on', () => {
  const { config, settings } = configOf(undefined, true);
  // The first start stores 'enable' but still works with the empty rules it has read.
  expect(config.isEnable('service/other', 'log')).toBe(false);
  expect(configOf(settings.get('logger'), true).config.isEnable('service/other', 'log')).toBe(true);
});

test('a silent logger does not even make its arguments', () => {
  const debug = vi.spyOn(console, 'debug').mockReturnValue();
  const { config } = configOf('service/loud=enable');
  const loggers = Injector.create({
    providers: [
      { provide: LoggerConfig, useValue: config },
      { provide: LoggerService, useClass: LoggerService, deps: [] },
    ],
  }).get(LoggerService);
  const costly = vi.fn(() => ['made']);
  loggers.createLoggerForService({}, 'quiet').lazyLog(costly);
  expect(costly).not.toHaveBeenCalled();
  loggers.createLoggerForService({}, 'loud').lazyLog(costly);
  // The rule matched the full name 'service/loud', but the message shows only 'loud', here
  // directly after the `%c` that applies the colour.
  expect(debug).toHaveBeenCalledExactlyOnceWith('%cloud', 'color:#9e9e9e', 'made');
});
