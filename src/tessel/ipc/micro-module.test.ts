import { expect, it, vi } from 'vitest';
import { remoteOf } from './endpoint';
import { MicroModule, nativeFetchAdapters } from './micro-module';

class Clock extends MicroModule {
  readonly _bootstrap = vi.fn(async () => undefined);
  readonly _shutdown = vi.fn(async () => undefined);
}
const manifest = { ...remoteOf('clock.tessel', 'Clock') };
const context = { dns: { connect: vi.fn() } };

it('starts and stops in turn, however the calls come', async () => {
  const clock = new Clock(manifest);
  const ended = vi.fn();
  clock.onAfterShutdown(ended);
  const results = await Promise.allSettled([
    clock.shutdown(),
    clock.bootstrap(context),
    clock.bootstrap(context),
    clock.shutdown(),
    clock.bootstrap(context),
    clock.shutdown(),
  ]);
  const outcomes = results.map((result) => (result.status === 'rejected' ? result.reason.message : 'done'));
  expect(outcomes).toEqual([
    'module clock.tessel already shutdown',
    'done',
    'module clock.tessel alreay running',
    'done',
    'done',
    'done',
  ]);
  expect(ended).toHaveBeenCalledOnce();
  expect(await clock.isRunning()).toBe(false);
});

it('asks its adapters before the network, the highest first', async () => {
  const removals = [
    nativeFetchAdapters.append(() => new Response('low')),
    nativeFetchAdapters.append(() => undefined, 9),
    nativeFetchAdapters.append(() => new Response('[1]', { status: 404, statusText: 'gone' }), 5),
  ];
  const reply = new Clock(manifest).nativeFetch('http://clock.tessel/time');
  await expect(reply.text()).rejects.toThrow('gone');
  const lines = (await reply.jsonlines()).getReader();
  expect((await lines.read()).value).toEqual([1]);
  for (const remove of removals) remove();
  expect(nativeFetchAdapters.adapters).toEqual([]);
});
