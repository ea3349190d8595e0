import { expect, it } from 'vitest';
import { PhoneKeyStore } from './secure-key-store';

/** A phone that keeps texts, unless it is broken. */
function phone(isBroken = false) {
  const texts = new Map<string, string>();
  return {
    async getData({ key }: { key: string }) {
      const value = texts.get(key);
      if (value === undefined) throw new Error('No data found');
      return { value };
    },
    async setData({ key, value }: { key: string; value: string }) {
      if (!isBroken) texts.set(key, value);
    },
  };
}

it('makes one key for all who ask a phone at the same time, and finds it at the next start', async () => {
  const own = phone();
  const store = new PhoneKeyStore(own);
  expect(await store.read('a')).toBeUndefined();
  const [key, same, other] = await Promise.all(['a', 'a', 'b'].map((alias) => store.create(alias)));
  expect(key).toHaveLength(32);
  expect(same).toEqual(key);
  expect(other).not.toEqual(key);
  expect(await new PhoneKeyStore(own).read('a')).toEqual(key);
});

it('gives no key that the phone would not give again', async () => {
  await expect(new PhoneKeyStore(phone(true)).create('a')).rejects.toThrow('does not keep keys');
});
