/*
 * Runs the storage of authorisations, withdrawal counters, icons and pools against an in-memory
 * IndexedDB, with the browser's key store encrypting the tokens. One store serves the whole file
 * and nothing empties it between tests, so the tests that need an authorisation first overwrite
 * the record of `phone`.
 */
import 'fake-indexeddb/auto';
import { deleteDB } from 'idb';
import { afterEach, expect, it, vi } from 'vitest';
import { CryptoService } from '#wallet/crypto/crypto-service';
import { KyvoDataStorage } from './kyvo-data-storage';
import { BrowserKeyStore } from './secure-key-store';

const store = new KyvoDataStorage(new CryptoService(), new BrowserKeyStore(), console);
const auth = (address: string) => ({ chainId: 'TRON', address, signature: 'signed' });
const record = { deviceId: 'phone', authInfos: [auth('a')], dirty: false, token: 'bearer' };

afterEach(() => void vi.useRealTimers());

it("adds only new authorisations, and keeps the operator's token", async () => {
  await store.saveAuthorized('phone', record);
  const added = ['a', 'b', 'c'].map((address) => ({
    deviceId: 'phone',
    authInfos: [auth(address)],
    dirty: true,
  }));
  // The three calls overlap, so each has to merge its address inside the table's update. `a` is
  // already listed with the same JSON and isn't added twice.
  await Promise.all(added.map((one) => store.appendAuthorized('phone', one)));
  const stored = (await store.getAuthorized('phone'))!;
  expect(stored).toEqual({ ...record, dirty: true, authInfos: ['a', 'b', 'c'].map(auth) });
});

it('stores a new token, and keeps an address that was authorised during the request', async () => {
  await store.saveAuthorized('phone', { ...record, dirty: true });
  const sent = (await store.getAuthorized('phone'))!;
  // The stored list is now a and b while `sent` has only a, so the renewal keeps both and stays
  // dirty. Sending `expected` later matches the stored list and clears the mark.
  await store.appendAuthorized('phone', { deviceId: 'phone', authInfos: [auth('b')], dirty: true });
  const answer = { ...sent, token: 'new', addressCode: { a: 'CODE' } };
  const expected = { ...answer, authInfos: [auth('a'), auth('b')], dirty: true };
  expect(await store.renewAuthorized('phone', sent, answer)).toEqual(expected);
  expect(await store.getAuthorized('phone')).toEqual(expected);

  expect(await store.renewAuthorized('phone', expected, answer)).toMatchObject({ dirty: false });
  await store.clearAll();
  // After a sign-out, a late answer must not bring the record back: the update finds no current
  // record and stores nothing.
  expect(await store.renewAuthorized('phone', expected, answer)).toBeUndefined();
  expect(await store.getAuthorized('phone')).toBeUndefined();
});

it.each([
  ['lost', () => deleteDB('secure-keys')],
  [
    'damaged',
    () => new BrowserKeyStore()['keys'].update('kyvo-data', (key) => ({ ...key!, wrapped: key!.iv })),
  ],
])('asks for a new token when the key of the stored one is %s', async (_how, spoil) => {
  await store.saveAuthorized('phone', record);
  await spoil();
  expect(await store.getAuthorized('phone')).toEqual({ ...record, token: undefined, dirty: true });
  // Saving again works because this store lets an unreadable key be replaced.
  await store.saveAuthorized('phone', record);
  expect(await store.getAuthorized('phone')).toEqual(record);
});

it('counts withdrawals for each day', async () => {
  // Only `Date` is faked, because IndexedDB still needs real timers. Month 2 is March, hence the
  // key `ABC:2025-3-5` below, without leading zeros.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2025, 2, 5, 23, 59) });
  await store.saveWithdrawTimes(3, 'ABC');
  expect(await store.getWithdrawTimes('ABC')).toBe(3);
  vi.setSystemTime(new Date(2025, 2, 6));
  expect(await store.getWithdrawTimes('ABC')).toBe(0);
  await store.deleteWithdrawTimes('ABC:2025-3-5');
  expect(await store.getAllWithdrawTimes()).toEqual([]);
});

it('keeps the pools when the user signs out', async () => {
  await store.savePoolInfo('abc', { anchorCoinsName: 'abc' });
  await store.saveIcon('picture', 'name');
  await store.clearAll();
  expect(await store.getPoolInfo('ABC')).toEqual({ anchorCoinsName: 'abc' });
  expect([await store.getIcon('name'), await store.getAuthorized('phone')]).toEqual(['', undefined]);
});
