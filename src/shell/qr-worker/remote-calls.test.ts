/*
 * Runs both ends of the remote calls in one thread, joined by a MessageChannel: one port exposes
 * an object with sample members, the other is wrapped and used like that object, with promises for
 * answers. The tests cover access, moved and proxied arguments, failures, and the life of a
 * channel. Both ends share one table of transfer handlers, so an entry set here affects either
 * side.
 */
import { afterEach, expect, it } from 'vitest';
import {
  createEndpoint,
  expose,
  proxy,
  type Remote,
  releaseProxy,
  transfer,
  transferHandlers,
  wrap,
} from './remote-calls';
import { TransferHandlerMap } from './transfer-handlers';

class Counter {
  constructor(public count = 0) {}
  add(step: number): number {
    return (this.count += step);
  }
}

const exposed = {
  nested: { value: 5 },
  Counter,
  counter: new Counter(),
  size: (buffer: ArrayBuffer) => buffer.byteLength,
  // The base comes from `this`, which `apply` sends along: 10 + 1 + 2 = 13. Without it the sum
  // starts at 0.
  total(this: { base: number } | undefined, ...steps: number[]) {
    return steps.reduce((sum, step) => sum + step, this?.base ?? 0);
  },
  callBack: async (listener: Remote<{ hear(word: string): string }>) =>
    `they said ${await listener.hear('hello')}`,
  fail(word: string) {
    throw new RangeError(word);
  },
  refuse: () => Promise.reject({ code: 7 }),
  unsendable: () => () => 1,
};

const ports: MessagePort[] = [];
function connect(): Remote<typeof exposed> {
  const { port1, port2 } = new MessageChannel();
  ports.push(port1, port2);
  expose(exposed, port2);
  return wrap<typeof exposed>(port1);
}
// Takes the ports out of the list while closing them, so each test starts with an empty one.
afterEach(() => ports.splice(0).forEach((port) => port.close()));

it('reads, writes, calls and constructs on the other side', async () => {
  const remote = connect();
  expect(await (remote.nested as unknown as Remote<{ value: number }>).value).toBe(5);
  (remote.nested as unknown as { value: number }).value = 6;
  expect(await remote.nested).toEqual({ value: 6 });
  const answers = [
    remote.total(1, 2),
    remote.total.apply({ base: 10 }, [1, 2]),
    remote.total.bind(undefined)(4),
  ];
  expect(await Promise.all(answers)).toEqual([3, 13, 4]);
  const counter = await new (remote.Counter as unknown as new (count: number) => Promise<Remote<Counter>>)(
    40,
  );
  expect(await counter.add(2)).toBe(42);
});

it('moves buffers, and lets the other side call objects that stay here', async () => {
  const remote = connect();
  const buffer = new ArrayBuffer(8);
  expect(await remote.size(transfer(buffer, [buffer]))).toBe(8);
  // The buffer was moved, not copied, which leaves the sender's with length 0.
  expect(buffer.byteLength).toBe(0);
  const listener = proxy({ hear: (word: string) => word.toUpperCase() });
  expect(await remote.callBack(listener as unknown as Remote<typeof listener>)).toBe('they said HELLO');
});

it('rethrows failures of the other side at the caller', async () => {
  const remote = connect();
  await expect(remote.fail('too far')).rejects.toMatchObject({ name: 'RangeError', message: 'too far' });
  await expect(remote.refuse()).rejects.toEqual({ code: 7 });
  await expect((remote as unknown as { missing(): Promise<void> }).missing()).rejects.toMatchObject({
    name: 'TypeError',
  });
  // A function cannot be cloned, so sending the answer fails; the caller must hear of that instead
  // of waiting forever.
  await expect(remote.unsendable()).rejects.toMatchObject({ name: 'DataCloneError' });
  // Values of this kind can be sent, but without a `deserialize` the receiving end must refuse
  // them.
  transferHandlers.set('odd', { canHandle: (value) => value === 'odd', serialize: () => [1, []] });
  await expect(remote.total('odd' as unknown as number)).rejects.toThrow(
    'no handler for values of the kind "odd"',
  );
  // The table outlives this test; left in, the entry would add to the counts below, which start
  // from a copy of it.
  transferHandlers.delete('odd');
});

it('opens further channels, and refuses calls once released', async () => {
  const remote = connect();
  const second = wrap<typeof exposed>(await remote[createEndpoint]());
  expect(await second.total(1)).toBe(1);
  await second[releaseProxy]();
  // This throws at once instead of rejecting, hence the function around the call.
  expect(() => second.total(1)).toThrow('Proxy has been released and is not useable');
  expect(await remote.total(2)).toBe(2);
});

it('finds transfer handlers by name, and by whether they can serialize or deserialize', () => {
  const map = new TransferHandlerMap([
    ...transferHandlers,
    ['ImageData', { canHandle: () => false, serialize: () => [0, []] }],
  ]);
  expect([
    map.size,
    map.getSize('serializable'),
    map.getSize('bothonly'),
    map.getSize('deserializable'),
  ]).toEqual([3, 3, 2, 2]);
  expect([...map.keys('serializable')]).toEqual(['ImageData', 'proxy', 'throw']);
  // Replaces the whole entry, so the kind can now be received but no longer sent.
  map.set('ImageData', { deserialize: () => 0 });
  expect([map.size, map.has('ImageData', 'serializable'), map.has('ImageData', 'deserializable')]).toEqual([
    3,
    false,
    true,
  ]);
});
