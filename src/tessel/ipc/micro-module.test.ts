/*
 * Checks how a module starts and stops, how it fetches and how it deals with connected modules.
 * Each test makes its own instance of a small module whose start and stop hooks are spies. The
 * adapters for fetching live outside the instances, so the test that adds them also removes them.
 * The last test joins two endpoints in memory and follows a module from its connection to its
 * shutdown.
 */
import { expect, it, vi } from 'vitest';
import { remoteOf } from './endpoint';
import { IPC_ROLE, IpcEvent } from './messages';
import { MicroModule, nativeFetchAdapters } from './micro-module';
import { StreamIpc } from './stream-ipc';

class Clock extends MicroModule {
  readonly mmid = 'clock.tessel';
  readonly name = 'Clock';
  readonly ipc_support_protocols = { cbor: false, protobuf: false, raw: false };
  readonly tessel_deeplinks = [];
  readonly categories = ['utilities'];
  override readonly lang = 'en';
  readonly _bootstrap = vi.fn(async () => undefined);
  readonly _shutdown = vi.fn(async () => undefined);
}
const context = { dns: { connect: vi.fn() } };

it('starts and stops in the order of the calls, even if all calls come at once', async () => {
  const clock = new Clock();
  const ended = vi.fn();
  clock.onAfterShutdown(ended);
  // The array is built without awaiting, so all six calls are made at once. The first shutdown
  // fails because nothing runs yet, and the second bootstrap because the one before it already
  // counts.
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

it('asks its adapters before the network, those with the highest order first', async () => {
  // Order 9 is asked first and passes by returning undefined; then order 5 answers, so `low` is
  // never used.
  const removals = [
    nativeFetchAdapters.append(() => new Response('low')),
    nativeFetchAdapters.append(() => undefined, 9),
    nativeFetchAdapters.append(() => new Response('[1]', { status: 404, statusText: 'gone' }), 5),
  ];
  const reply = new Clock().nativeFetch('http://clock.tessel/time');
  await expect(reply.text()).rejects.toThrow('gone');
  const lines = (await reply.jsonlines()).getReader();
  expect((await lines.read()).value).toEqual([1]);
  for (const remove of removals) remove();
  expect(nativeFetchAdapters.adapters).toEqual([]);
});

it('pings connected modules while it runs, and is visible to modules in the same process', async () => {
  const clock = new Clock();
  // `other` has the clock object itself as its remote and can return it, while `own` has only a
  // description made by `remoteOf`.
  const [other, own] = [clock, remoteOf('other.tessel')].map(
    (remote) => new StreamIpc(remote, IPC_ROLE.CLIENT),
  );
  void other!.bindIncomeStream(own!.stream);
  void own!.bindIncomeStream(other!.stream);
  const heard = vi.fn();
  clock.onActivity(({ text }) => heard(text));
  clock.beConnect(own!, 'start');
  // Asked for before the start but awaited after it, because the module pings while it runs.
  const ready = other!.ready();
  await clock.bootstrap(context);
  await ready;
  other!.postMessage(IpcEvent.fromText('activity', 'wake up'));
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith('wake up'));

  expect([other!.asRemoteInstance(), own!.asRemoteInstance()]).toEqual([clock, undefined]);
  const manifest = other!.asRemoteInstance()!.toManifest();
  expect(manifest).toBe(clock.toManifest());
  expect(Object.keys(manifest)).toHaveLength(16);
  // Only six of the 16 keys appear here, since JSON leaves out those whose value is undefined.
  expect(JSON.stringify(manifest)).toBe(
    '{"mmid":"clock.tessel","name":"Clock","ipc_support_protocols":{"cbor":false,"protobuf":false,"raw":false},' +
      '"tessel_deeplinks":[],"categories":["utilities"],"lang":"en"}',
  );
  await clock.shutdown();
  expect(own!.isClosed).toBe(true);
});
