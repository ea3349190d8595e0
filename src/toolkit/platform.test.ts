/*
 * Checks how the platform module names its host, finds flags and turns on tracing. That module
 * works out the host and the development flags once, while it loads, so the globals are stubbed
 * first and the import follows. Resetting the modules before a test and removing the stubs after
 * it keeps one host from leaking into the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

const ANDROID = { userAgent: 'Mozilla/5.0 (Linux; Android 14)' };
const IPAD = { userAgent: 'Mozilla/5.0 (iPad; CPU OS 17_0)' };

/** Loads the module anew, as in a host with these globals. */
async function startWith(globals: Record<string, unknown>) {
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
  return import('./platform');
}

beforeEach(() => void vi.resetModules());
afterEach(() => void vi.unstubAllGlobals());

// Capacitor wins over a document, and a navigator without a document counts as a worker. With
// neither Capacitor nor a navigator, the name is UNKNOWN.
it.each<[name: string, globals: Record<string, unknown>]>([
  ['WebMaster-Android', { navigator: ANDROID, document: {} }],
  ['WebWorker-IOS', { navigator: IPAD }],
  ['Capacitor-Android', { navigator: ANDROID, document: {}, Capacitor: { isNativePlatform: () => true } }],
  ['UNKNOWN', { navigator: undefined }],
  ['UNKNOWN', {}],
])('names the platform %s', async (name, globals) => {
  expect((await startWith(globals)).platformInfo.platformName()).toBe(name);
});

it('reads a flag from the first place that has a value', async () => {
  const localStorage = { getItem: (name: string) => (name === 'CHANNEL' ? 'stored' : null) };
  // The empty global and the missing query entry both count as no value, so the search goes on to
  // localStorage.
  const { platformInfo } = await startWith({ CHANNEL: '', location: { search: '' }, localStorage });
  expect([platformInfo.getGlobalFlag('CHANNEL'), platformInfo.getGlobalFlag('NONE', 'default')]).toEqual([
    'stored',
    'default',
  ]);
  // This needs no new import, because getGlobalFlag reads its sources at each call.
  vi.stubGlobal('location', { search: '?CHANNEL=query' });
  expect(platformInfo.getGlobalFlag('CHANNEL')).toBe('query');
  vi.stubGlobal('CHANNEL', 'global');
  expect(platformInfo.getGlobalFlag('CHANNEL')).toBe('global');
});

// The part after "=" is dropped, so "browser=0" still turns browser on.
it.each([
  ['eventemitter, browser', true],
  ['eventemitter=1,browser=0', true],
  ['eventemitter, browser, - browser', false],
])('reads the development flags %j', async (flags, browser) => {
  const { hasDevFlag } = await startWith({ 'dev-flag': flags });
  expect([hasDevFlag('eventemitter'), hasDevFlag('browser')]).toEqual([true, browser]);
});

it('traces emissions when the development flags say so', async () => {
  vi.stubGlobal('dev-flag', 'eventemitter, browser');
  const log = vi.fn<(...args: unknown[]) => void>();
  vi.stubGlobal('console', { log, group: log, groupEnd: () => {} });
  const { EventEmitter } = await import('./emitters');
  const emitter = new EventEmitter<{ x: [number] }>();
  emitter.on('x', () => {}, { taskname: 'task' });
  emitter.emit('x', 7);
  // Skips the arguments for %c and the first %s, and keeps what follows them.
  const lines = log.mock.calls.map(([format, , , ...details]) => [format, ...details] as unknown[]);
  expect(lines).toEqual([
    ['%c%s EMIT [%s]', 'x'],
    ['%c%s ARGS:', 7],
    ['%c%s RUN [%s]', 'task'],
  ]);
});
