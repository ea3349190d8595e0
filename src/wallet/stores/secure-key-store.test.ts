/*
 * Checks how the phone's key store creates, caches and replaces keys, and how record protection
 * reacts when a key can't be read. Each test gets its own simulated phone and wraps its `getData`
 * or `setData` to force a delay or a failure. A new `PhoneKeyStore` on the same phone stands for a
 * restart, because its cache is empty. The import below defines `$localize`, which the store calls
 * for its error message.
 */
import '@angular/localize/init';
import { expect, it } from 'vitest';
import { sleep } from '#toolkit/deferred';
import { CryptoService } from '#wallet/crypto/crypto-service';
import { phone } from '#wallet/testing/phone';
import { unlockedKey, RecordProtection, SecretsLostError } from './protected-records';
import { PhoneKeyStore } from './secure-key-store';

it('creates one key for parallel calls on a phone, and finds it at the next start', async () => {
  const own = phone();
  // The first key must be stored and returned before another one could replace it.
  const setData = own.setData.bind(own);
  // The first write takes no extra time and the second 20 ms. Since creations are queued, the
  // second call for `a` finds the stored key, and the second write belongs to `b`.
  const delays = [0, 20];
  own.setData = (options) => sleep(delays.shift() ?? 0).then(() => setData(options));
  const store = new PhoneKeyStore(own);
  expect(await store.read('a')).toBeUndefined();
  const [key, same, other] = await Promise.all(['a', 'a', 'b'].map((alias) => store.create(alias)));
  expect(key).toHaveLength(32);
  expect(same).toEqual(key);
  expect(other).not.toEqual(key);
  expect(await new PhoneKeyStore(own).read('a')).toEqual(key);
});

it('a read that overlaps a replacement does not bring the old key back', async () => {
  const own = phone();
  const store = new PhoneKeyStore(own);
  await store.write('a', Uint8Array.of(1));
  const getData = own.getData.bind(own);
  own.getData = async (options) => {
    const stored = await getData(options);
    await sleep(20); // the answer is on its way
    return stored;
  };
  const reading = store.read('a');
  // Gives the read time to fetch the old value before the write. The write raises the store's
  // counter, so the read that ends later doesn't cache what it fetched.
  await sleep(5);
  await store.write('a', Uint8Array.of(2));
  await reading;
  expect(await store.read('a')).toEqual(Uint8Array.of(2));
});

it('a key is on the disk before anything is encrypted with it', async () => {
  const own = phone();
  const setData = own.setData.bind(own);
  let isOnDisk = false;
  own.setData = async (options) => {
    await setData(options);
    void sleep(20).then(() => (isOnDisk = true));
  };
  // `create` waits 40 ms after the write, longer than the 20 ms that the simulated disk needs.
  await new PhoneKeyStore(own, 40).create('a');
  expect(isOnDisk).toBe(true);
});

it('does not report a key as lost while the phone is locked, and reads it after the unlocking', async () => {
  const own = phone();
  const { key, secret } = await secretOf(own);
  own.isLocked = true;
  const records = protectionBy(own, true);
  const failure = await records.reveal(structuredClone(secret)).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  expect(failure).not.toBeInstanceOf(SecretsLostError);
  // The first failed read is swallowed, but as secrets exist, the key is read again instead of
  // being replaced, and that error reaches the caller.
  await expect(records.protect({ phrase: 'others' })).rejects.toThrow('cannot be read right now');
  own.isLocked = false;
  expect(await records.reveal(secret)).toEqual({ phrase: 'words' });
  expect(await new PhoneKeyStore(own).read('wallets')).toEqual(key);
});

it('an unreadable key that no secret needs does not prevent a new wallet', async () => {
  const own = phone();
  await secretOf(own);
  const getData = own.getData.bind(own);
  // Like data in a backup from another phone, the old key cannot be read; new ones can.
  own.getData = async () => {
    throw new Error('Failed to get data');
  };
  const setData = own.setData.bind(own);
  // The first write makes reading work again, so `create` can read back the key that it has just
  // stored.
  own.setData = async (data) => {
    own.getData = getData;
    return setData(data);
  };
  const records = protectionBy(own, false);
  expect(await records.reveal(await records.protect({ phrase: 'new' }))).toEqual({ phrase: 'new' });
});

const protectionBy = (own: ReturnType<typeof phone>, holdsSecrets: boolean) =>
  new RecordProtection(
    new CryptoService(),
    unlockedKey(new PhoneKeyStore(own), 'wallets'),
    ['phrase'],
    async () => holdsSecrets,
  );

/**
 * Passing false lets the first `protect` create the key. The key is then read through another
 * store, so it comes from the phone and not from a cache.
 */
async function secretOf(own: ReturnType<typeof phone>) {
  const secret = await protectionBy(own, false).protect({ phrase: 'words' });
  return { secret, key: await new PhoneKeyStore(own).read('wallets') };
}

// After writing, `create` reads the key back and throws if nothing is returned, before anything
// could be encrypted with it.
it('refuses to create a key that the phone would not return later', async () => {
  await expect(new PhoneKeyStore(phone({ isBroken: true })).create('a')).rejects.toThrow(
    'does not keep keys',
  );
});
