/*
 * Checks that a nested path of members can be taken before anything is loaded, and that calls made
 * together share one load.
 */
import { expect, test, vi } from 'vitest';
import { createLazyProxy } from './lazy-proxy';

test('the first call loads, once, and every call reaches its own holder', async () => {
  const core = {
    unit: 3,
    keys: {
      prefix: 'b',
      // Reads `this`, so the result 'ba' proves that the call ran on `keys`.
      make(name: string) {
        return this.prefix + name;
      },
    },
    double() {
      return this.unit * 2;
    },
  };
  const load = vi.fn(async () => core);
  const onReady = vi.fn();
  const lazy = await createLazyProxy(load, onReady);
  const { keys } = lazy;
  expect(load).not.toHaveBeenCalled();
  expect(await Promise.all([keys.make('a'), lazy.double()])).toEqual(['ba', 6]);
  expect(load).toHaveBeenCalledOnce();
  expect(onReady).toHaveBeenCalledExactlyOnceWith(core);

  const broken = createLazyProxy<typeof core>(() => Promise.reject(new Error('offline')));
  await expect(broken.double()).rejects.toThrow('offline');
});
