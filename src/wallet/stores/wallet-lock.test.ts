/*
 * Checks that the stored data key, the wallet record and the owner's password still fit together
 * after kills, races between windows, restarts and deletions. The real storage classes run over an
 * in-memory IndexedDB, with a browser key store or a simulated phone. Calls of start() share no
 * memory, only the disk and perhaps a phone, so a second call acts as a new window or a restart.
 * Helpers cut off writes, try passwords, or read the disk as a thief would. A typical test creates
 * a wallet with the password "old", disturbs a change, and then judges the result through newly
 * started stores.
 */
import '@angular/localize/init';
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { sleep } from '#toolkit/deferred';
import { CryptoService, toText } from '#wallet/crypto/crypto-service';
import type * as Digests from '#wallet/crypto/digests';
import { toBytes } from '#wallet/crypto/digests';
import { phone } from '#wallet/testing/phone';
import { Database } from './database';
import { unlockedKey, RecordProtection } from './protected-records';
import { BrowserKeyStore, PhoneKeyStore, type SecureKeyStore } from './secure-key-store';
import { WalletDataStorage } from './wallet-data-storage';
import type { NotMainWallet, Walleter } from './wallet-records';

// Hash passwords with 1 round instead of 600,000, because the tests sign in often.
vi.mock('#wallet/crypto/digests', async (load) => {
  const digests = await load<typeof Digests>();
  // Ignores the requested rounds both when hashing and when checking, so the hashes made here
  // still match each other.
  const pbkdf2: typeof Digests.pbkdf2 = (hash, password, salt, _iterations, length) =>
    digests.pbkdf2(hash, password, salt, 1, length);
  return { ...digests, pbkdf2 };
});

/**
 * A well-known BIP-39 test phrase. Getting exactly this text back proves that the right key
 * decrypted the record.
 */
const PHRASE = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
const active = { chain: CHAIN_NAME.Tron, addressKey: 'Tron-T1' } as Walleter['lastWalletActivate'];
const identity = { name: 'me', mnemonic: PHRASE, passwordTips: '', lastWalletActivate: active };

/**
 * Shared by all stores, so one check at the end of a test covers every window that it started.
 */
const logger = { error: vi.fn() };
/** Starts the app, or opens another window of it. */
const start = (keys: SecureKeyStore = new BrowserKeyStore()) =>
  new WalletDataStorage(new CryptoService(), keys, {}, logger);

/**
 * The outer call makes one device, and the inner one opens a new key store on it, as a restart
 * would. Browser key stores need no shared object here, because a new one finds what the last one
 * stored.
 */
const devices = {
  'in a browser': () => () => new BrowserKeyStore(),
  'on a phone': () => {
    const own = phone();
    return () => new PhoneKeyStore(own);
  },
  'on a phone without a strong check': () => {
    const own = phone({ hasStrongCheck: false });
    return () => new PhoneKeyStore(own);
  },
};

beforeEach(() => {
  // An empty disk for each test. The stores look up the global when they open the database, so
  // this must happen before the first start().
  globalThis.indexedDB = new IDBFactory();
  freeLocks();
  logger.error.mockClear();
});
// Removes the spies on Database.prototype and navigator.locks, which would otherwise stay active
// in the following tests.
afterEach(() => vi.restoreAllMocks());

/**
 * The password is "old" in every case. A fingerprint needs passwordLock in the same argument, as
 * in BY_FINGER, because the lock is switched on first and the fingerprint after it.
 */
async function create(store: WalletDataStorage, lock: Partial<Walleter> = {}): Promise<void> {
  await store.createWalleter({ ...identity, password: 'old' }, []);
  if (lock.passwordLock) await switchOn(store);
  if (lock.fingerprint) await store.updateWalleterInfo(lock);
}

async function switchOn(store: WalletDataStorage): Promise<void> {
  // The update below passes no password, so the sign-in before it supplies the one that has to
  // open the key.
  await store.lock.signIn('old');
  await store.updateWalleterInfo({ passwordLock: true, fingerprint: false });
}

/** Gives the tests a fresh queue of locks. A killed app releases its locks, but this process would keep them. */
function freeLocks(): void {
  let last: Promise<unknown> = Promise.resolve();
  // Chains each callback to the one before, whether that succeeded or failed. The lock's name is
  // ignored, so all locks share one queue, and a callback that awaits another request would wait
  // for itself. Only the form with two arguments works: an options object in second place would be
  // taken for the callback.
  const request = (_name: string, run: () => Promise<unknown>) => (last = last.then(run, run));
  vi.spyOn(navigator.locks, 'request').mockImplementation(request as typeof navigator.locks.request);
}

/**
 * Kills the app after this number of writes, to the disk or to the phone's key store: all later writes never finish.
 */
function stopAfter(writes: number, keys: SecureKeyStore): { readonly stopped: Promise<void>; undo(): void } {
  let stop!: () => void;
  const stopped = new Promise<void>((resolve) => (stop = resolve));
  // Reports the kill when the first surplus write is attempted, not when the last allowed one
  // ends. The returned promise stays pending, so the code after that write doesn't run.
  const never = () => new Promise<never>(() => stop());
  const { write } = Database.prototype;
  const onDisk = vi.spyOn(Database.prototype, 'write').mockImplementation(function (this: Database, ...args) {
    // Counts down across disk and phone together. With writes = 2, the checks see 2 and 1 and let
    // two writes through; the third sees 0 and hangs, as do all after it.
    return writes-- > 0 ? write.apply(this, args) : never();
  } as typeof write);
  // Only the phone's key store needs its own wrapper. Keys of a browser store already count as
  // writes to the disk, which the test that calls stopAfter(1) relies on.
  if (keys instanceof PhoneKeyStore) {
    const toPhone = keys.write.bind(keys);
    keys.write = (...args) => (writes-- > 0 ? toPhone(...args) : never());
  }
  // Brings back the disk and drops locks that the killed app still holds. The key store passed in
  // keeps its blocked write, so later checks must open a new one.
  const undo = () => {
    onDisk.mockRestore();
    freeLocks();
  };
  return { stopped, undo };
}

/** The passwords that pass the check, tried one after another. */
async function passwordsThat(pass: (typed: string) => Promise<boolean>): Promise<string[]> {
  const passing: string[] = [];
  // The fixed order makes two results comparable with toEqual. Trying them in parallel would mix
  // up their effects, since a successful sign-in can change what is stored.
  for (const typed of ['old', 'wrong', 'new']) if (await pass(typed)) passing.push(typed);
  return passing;
}

/** How many passwords open the stored key; 0 if it is not locked. */
async function countLocks(keys: SecureKeyStore): Promise<number> {
  const stored = (await keys.read('wallet-data'))!;
  // An unlocked key is stored as its bare 32 bytes, a locked one as JSON with one entry in "locks"
  // per password. In the middle of a password change there are two.
  return stored.length === 32 ? 0 : JSON.parse(toText(stored)).locks.length;
}

const ON = { passwordLock: true };
const BY_FINGER = { passwordLock: true, fingerprint: true };

describe.each(Object.entries(devices))('%s', (_device, makeDevice) => {
  // Each row gives the lock settings before the change and the change that gets killed. The
  // settings go to create(), whose writes are finished before the counting starts.
  it.each<[name: string, before: Partial<Walleter>, change: (store: WalletDataStorage) => Promise<unknown>]>([
    ['switching the lock on', {}, switchOn],
    [
      'switching the lock off',
      ON,
      (store) => store.updateWalleterInfo({ passwordLock: false, fingerprint: false }),
    ],
    ['changing the password', ON, (store) => store.updateWalleterInfo({ password: 'new', passwordTips: '' })],
    ['changing the password without the lock', {}, (store) => store.updateWalleterInfo({ password: 'new' })],
    ['switching the fingerprint on', ON, (store) => store.updateWalleterInfo(BY_FINGER)],
    [
      'switching the fingerprint off',
      BY_FINGER,
      (store) => store.updateWalleterInfo({ ...ON, fingerprint: false }),
    ],
    [
      'changing the password with the fingerprint on',
      BY_FINGER,
      (store) => store.updateWalleterInfo({ password: 'new' }),
    ],
    ['a restart in another language', ON, (store) => store.lock.handOver()],
    ['signing in', ON, async (store) => store.lock.signIn('old')],
  ])('%s loses no key, whenever the app is killed', async (_name, before, change) => {
    let isWhole = false;
    // Kills the change after 0, 1, 2 and more writes until it finishes, so the test needn't know
    // how many there are. A change with three writes takes four rounds: three are stopped, and the
    // one with writes = 3 is whole.
    for (let writes = 0; !isWhole; writes++) {
      globalThis.indexedDB = new IDBFactory();
      // A new device each round as well, or a phone would still hold the key of the round before.
      const device = makeDevice();
      const keys = device();
      const store = start(keys);
      await create(store, before);
      const { stopped, undo } = stopAfter(writes, keys);
      // Whichever comes first decides: the change ends, or it attempts one write too many. A
      // change that fails rejects the race and so fails the test.
      isWhole = await Promise.race([change(store).then(() => true), stopped.then(() => false)]);
      // Must come before the checks, because signing in below needs the locks and may write.
      undo();
      // A completed change leaves one password at most, or none with the lock off. A killed one
      // may leave both the old and the new.
      if (isWhole) expect(await countLocks(device())).toBeLessThanOrEqual(1);

      // The next start must ask for the password if the key needs it, and the record's password must open the wallet.
      const { password, passwordLock } = (await start(device()).getPublicWalleter())!;
      // If the record says there is no lock, the app won't ask for a password, so the key must
      // then be readable without one.
      expect(passwordLock || !(await start(device()).lock.isClosed())).toBe(true);
      const known = await passwordsThat((typed) => start().verifyWalletPassword({ password }, typed));
      const opening = await passwordsThat(async (typed) => {
        const next = start(device());
        // The sign-in must succeed first, since reading the phrase of a closed wallet would wait
        // forever. Comparing the phrase also catches a sign-in that accepts the password but
        // yields the wrong key.
        return (await next.lock.signIn(typed)) && (await next.getWalleterInfo())!.mnemonic === PHRASE;
      });
      // Both lists must match exactly. If the record is left with "new" while only "old" opens the
      // key, known is ['new'] and opening is ['old'].
      expect(opening).toEqual(known);
    }
    expect(logger.error).not.toHaveBeenCalled();
  });
});

/** Whether a thief with a copy of all that is stored can read the phrase. */
async function isOpenToThief(keys: SecureKeyStore = new BrowserKeyStore()): Promise<boolean> {
  // Uses the stored key as it is, without a password. If the key is locked, revealing the record
  // has to fail or give something else than the phrase.
  const thief = new RecordProtection(
    new CryptoService(),
    unlockedKey(keys, 'wallet-data'),
    ['mnemonic'],
    async () => true,
  );
  // Opens the app's own database beside the app. The version must not be lower than the one on the
  // disk, because IndexedDB refuses to open a database with a lower version.
  const stored = await new Database('wallet-idb', 15, []).table<Walleter>('walleter').get('main-Walleter');
  return thief.reveal(stored!).then(
    ({ mnemonic }) => mnemonic === PHRASE,
    () => false,
  );
}

/** Returns "waits" if the work has not finished after 100 ms. Reading from the disk usually takes less. */
const soon = <T>(work: Promise<T>) => Promise.race([work, sleep(100, () => 'waits' as const)]);

it('a copied profile reveals the phrase only until the lock is on, or until the first sign-in if an earlier release set the lock', async () => {
  const store = start();
  await create(store);
  expect(await isOpenToThief()).toBe(true);
  // Earlier releases locked only the app, not the key.
  const walleters = new Database('wallet-idb', 15, []).table<Walleter>('walleter');
  await walleters.update('main-Walleter', (stored) => ({ ...stored!, passwordLock: true }));
  // The record claims a lock, but the key is still stored bare, and isClosed goes by the key. The
  // sign-in that follows is what locks it.
  expect(await start().lock.isClosed()).toBe(false);
  expect(await start().lock.signIn('old')).toBe(true);
  expect(await isOpenToThief()).toBe(false);
  expect(await start().lock.isClosed()).toBe(true);
});

it('opens records of an earlier release with their password, even on a phone that keeps no keys', async () => {
  const passwordTips = 'The old one';
  // Password and phrase are in plain text here, and the record is written past the storage class,
  // so nothing encrypts them on the way.
  const plain = { ...identity, password: 'old', passwordTips, passwordLock: true } as unknown as Walleter;
  for (const isBroken of [false, true]) {
    globalThis.indexedDB = new IDBFactory();
    await start().getPublicWalleter(); // makes the tables
    await new Database('wallet-idb', 15, []).table<Walleter>('walleter').put('main-Walleter', plain);
    const own = phone({ isBroken });
    // The second start uses the same phone and disk, so it meets whatever the first one converted.
    for (const time of ['first', 'next']) {
      const store = start(new PhoneKeyStore(own));
      // The hint tells the password. The conversion deletes it, or else the first sign-in.
      const hint = isBroken && time === 'first' ? passwordTips : '';
      expect(await store.getPublicWalleter()).toMatchObject({ passwordLock: true, passwordTips: hint });
      expect(await passwordsThat((typed) => store.lock.signIn(typed))).toEqual(['old']);
      expect((await store.getWalleterInfo())?.mnemonic).toBe(PHRASE);
    }
  }
});

it('a copied profile reveals no phrase as soon as the record says that the lock is on', async () => {
  for (let writes = 0, isWhole = false; !isWhole; writes++) {
    globalThis.indexedDB = new IDBFactory();
    const keys = new BrowserKeyStore();
    const store = start(keys);
    await create(store);
    await store.lock.signIn('old');
    const { stopped, undo } = stopAfter(writes, keys);
    const change = store.updateWalleterInfo({ passwordLock: true });
    isWhole = await Promise.race([change.then(() => true), stopped.then(() => false)]);
    undo();
    const stored = await new Database('wallet-idb', 15, []).table<Walleter>('walleter').get('main-Walleter');
    // The key has to be locked before the record says so. In the opposite order, a kill between
    // the two writes would leave a record that promises a lock beside a bare key.
    if (stored!.passwordLock) expect(await isOpenToThief()).toBe(false);
  }
});

it('an app that locks while it runs forgets the key until its owner signs in', async () => {
  await create(start(), ON);
  // Opened after the lock was switched on, so this window has to get the key by signing in.
  const store = start();
  await store.lock.signIn('old');
  expect((await store.getWalleterInfo())?.mnemonic).toBe(PHRASE);
  store.lock.forget();
  const phrase = store.getWalleterInfo().then((walleter) => walleter?.mnemonic);
  expect(await soon(phrase)).toBe('waits');
  await store.lock.signIn('old');
  // The request made before the sign-in is answered by it; the caller needn't ask again.
  expect(await phrase).toBe(PHRASE);
});

it('after an interrupted change of the password, key and record agree even if two windows sign in with both passwords', async () => {
  // Both orders are tried, because the first sign-in may settle the change in favour of its own
  // password, and the second must not settle it differently.
  for (const typed of [
    ['old', 'new'],
    ['new', 'old'],
  ]) {
    globalThis.indexedDB = new IDBFactory();
    await create(start(), ON);
    const keys = new BrowserKeyStore();
    const store = start(keys);
    await store.lock.signIn('old');
    const { stopped, undo } = stopAfter(1, keys); // both passwords open the key, but the record still has the old one
    // Not awaited, because the blocked second write keeps this promise pending for good.
    void store.updateWalleterInfo({ password: 'new' });
    await stopped;
    undo();
    await Promise.all(typed.map((password) => start().lock.signIn(password)));
    const { password } = (await start().getPublicWalleter())!;
    const known = await passwordsThat((text) => start().verifyWalletPassword({ password }, text));
    expect(await passwordsThat((text) => start().lock.signIn(text))).toEqual(known);
  }
});

it('signing in with the old password while another window changes it does not bring the old one back', async () => {
  await create(start(), ON);
  const keys = new BrowserKeyStore();
  const read = keys.read.bind(keys);
  const delays = [0, 0, 100]; // for each read: at the start, to open the key, and after the other window's change
  // Waits before reading, not after, so the third read sees what the other window has stored by
  // then. Reads beyond the list have no delay.
  keys.read = (alias) => sleep(delays.shift() ?? 0).then(() => read(alias));
  const other = start();
  await other.lock.signIn('old');
  await Promise.all([start(keys).lock.signIn('old'), other.updateWalleterInfo({ password: 'new' })]);
  // If the slow sign-in wrote back the form of the key it had read earlier, "old" would open the
  // wallet again.
  expect(await passwordsThat((text) => start().lock.signIn(text))).toEqual(['new']);
});

it.each<[name: string, restart: (store: WalletDataStorage, key: string) => Promise<unknown>]>([
  ['begins', (store) => store.lock.handOver()],
  ['ends', (store, key) => store.lock.takeOver(key)],
])(
  'a restart that %s while another window changes the password does not bring the old one back',
  async (_, restart) => {
    await create(start(), ON);
    const keys = new BrowserKeyStore();
    const [store, other] = [start(keys), start()];
    for (const window of [store, other]) await window.lock.signIn('old');
    // Taken before the password changes, so the row that ends a restart brings a key from before
    // the change.
    const key = await store.lock.handOver();
    const write = keys.write.bind(keys);
    // Slows only this window's writes of the key. If a restart stored a form of the key that it
    // had read earlier, this would land after the other window's change and undo it.
    keys.write = (...args) => sleep(100).then(() => write(...args));
    await Promise.all([restart(store, key), other.updateWalleterInfo({ password: 'new' })]);
    expect(await passwordsThat((text) => start().lock.signIn(text))).toEqual(['new']);
  },
);

it('does not report a key as lost that a later release has stored in a new format, and allows a new wallet', async () => {
  await create(start(), ON);
  const keys = new BrowserKeyStore();
  // Only the version number differs, so the refusal below can't come from damaged content.
  const form = { ...JSON.parse(toText((await keys.read('wallet-data'))!)), version: 2 };
  await keys.write('wallet-data', toBytes(JSON.stringify(form)));
  await expect(start().getPublicWalleter()).rejects.toThrow('newer version of Ravelin');
  // Deleting has to work without understanding the stored key, or the owner could never start
  // again.
  await start().clearAll();
  await create(start());
  expect((await start().getWalleterInfo())?.mnemonic).toBe(PHRASE);
});

it("refuses a new password while the phone can't read the key, because it would open nothing", async () => {
  const own = phone();
  const store = start(new PhoneKeyStore(own));
  await create(store, ON);
  own.isLocked = true;
  // If the new password went into the record alone, the app would accept "new" while the key still
  // opened only with "old".
  await expect(store.updateWalleterInfo({ password: 'new' })).rejects.toThrow('cannot be read right now');
  own.isLocked = false;
  // The same store recovers once the phone is unlocked, so the refusal left nothing behind that
  // blocks the next attempt.
  await store.updateWalleterInfo({ password: 'new' });
  expect(await passwordsThat((typed) => start(new PhoneKeyStore(own)).lock.signIn(typed))).toEqual(['new']);
});

it('deletes a hint that tells the password when the owner signs in', async () => {
  const hintAfter = async (passwordTips: string) => {
    // This window hasn't signed in: the hint is no secret and can be changed while the wallet is
    // closed.
    await start().updateWalleterInfo({ passwordTips });
    expect(await start().lock.signIn('old')).toBe(true);
    return (await start().getPublicWalleter())!.passwordTips;
  };
  await create(start(), ON);
  expect(await hintAfter('from a comic')).toBe('from a comic');
  // Capitals, spaces and the words around it don't hide the password "old" in the hint.
  expect(await hintAfter('It is O L D!')).toBe('');
});

it('reading a secret of a locked wallet waits for its owner, but the rest of the app goes on', async () => {
  await create(start(), ON);
  const store = start();
  const requests = vi.fn();
  // Subscribed before any reading, so the public reads that follow would be noticed if they asked
  // for the owner.
  store.lock.awaited$.subscribe(requests);
  expect(await store.getPublicWalleter()).toMatchObject({ name: 'me', passwordLock: true });
  expect(await store.getAllChainMainWallet()).toEqual([]);
  expect(requests).not.toHaveBeenCalled();

  const phrase = store.getWalleterInfo().then((walleter) => walleter?.mnemonic);
  expect(await soon(phrase)).toBe('waits');
  // Polled because the request for the owner is sent asynchronously. A wrong password afterwards
  // must leave the read waiting, not make it fail.
  await expect.poll(() => requests).toHaveBeenCalledOnce();
  expect(await store.lock.signIn('wrong')).toBe(false);
  expect(await soon(phrase)).toBe('waits');
  expect(await store.lock.signIn('old')).toBe(true);
  expect(await phrase).toBe(PHRASE);
});

it('other windows go on when one locks the wallet, changes its password, or switches the lock off', async () => {
  const [store, other] = [start(), start()];
  await create(store);
  // The other window reads while there is no lock. It never signs in later, so it has to go on
  // with the key it got by then.
  expect(await other.getPublicWalleter()).toMatchObject({ passwordLock: false });
  await switchOn(store);
  const readsAndWrites = async () => {
    // Saving encrypts and loading decrypts, so one round trip shows that this window still has a
    // working key.
    await other.saveChainAddressInfo('Tron-T1', { ...address, mnemonic: PHRASE });
    return (await other.getChainAddressInfo('Tron-T1')).mnemonic === PHRASE;
  };
  expect(await readsAndWrites()).toBe(true);
  await store.updateWalleterInfo({ password: 'new' });
  expect(await readsAndWrites()).toBe(true);
  // The window that never signed in can switch the lock off too, and the last line shows that a
  // new start then needs no password.
  await other.updateWalleterInfo({ passwordLock: false });
  expect(await readsAndWrites()).toBe(true);
  expect((await start().getWalleterInfo())?.mnemonic).toBe(PHRASE);
});

it('signing in while another window switches the lock off does not lock the key again', async () => {
  await create(start(), ON);
  const [owner, other] = [start(), start()];
  await owner.lock.signIn('old');
  // The sign-in may read the locked key just before the owner stores it unlocked. Writing back
  // what it read would restore a lock that the record no longer mentions.
  await Promise.all([other.lock.signIn('old'), owner.updateWalleterInfo({ passwordLock: false })]);
  expect(await start().lock.isClosed()).toBe(false);
});

it('a window that waits for the owner goes on after another one has switched the lock off', async () => {
  await create(start(), ON);
  const [owner, waiting] = [start(), start()];
  const phrase = waiting.getWalleterInfo().then((walleter) => walleter?.mnemonic);
  await owner.lock.signIn('old');
  // Signing in counts for one window only, so the other one keeps waiting.
  expect(await soon(phrase)).toBe('waits');
  await owner.updateWalleterInfo({ passwordLock: false });
  // There is no lock left to open, but the sign-in must still succeed, since it is what releases
  // the waiting read.
  expect(await waiting.lock.signIn('old')).toBe(true);
  expect(await soon(phrase)).toBe(PHRASE);
});

it('if two windows change the password at the same time, key and record end up with the same one', async () => {
  await create(start(), ON);
  // If they didn't take turns, the first window would write the record before the other one does, but the key after it.
  const windows = [
    [0, 100],
    [50, 0],
  ].map((delays) => {
    const keys = new BrowserKeyStore();
    const write = keys.write.bind(keys);
    // A change writes the key, then the record, then the key again. Without turns, the first
    // window would finish its key at about 100 ms and the second at about 50 ms, leaving the
    // record with "wrong" and the key with "new".
    keys.write = (...args) => sleep(delays.shift() ?? 0).then(() => write(...args));
    return start(keys);
  });
  for (const window of windows) await window.lock.signIn('old');
  // "wrong" serves as a real password here because passwordsThat tries it. Either window may win,
  // as long as key and record agree.
  await Promise.all(windows.map((window, i) => window.updateWalleterInfo({ password: ['new', 'wrong'][i] })));
  const { password } = (await start().getPublicWalleter())!;
  const known = await passwordsThat((typed) => start().verifyWalletPassword({ password }, typed));
  expect(await passwordsThat((typed) => start().lock.signIn(typed))).toEqual(known);
  expect((await windows[0]!.getWalleterInfo())?.mnemonic).toBe(PHRASE);
});

it.each<[name: string, inBetween: (other: WalletDataStorage) => Promise<unknown>]>([
  ['before the lock is switched on', async () => undefined],
  ['while the lock is being switched on', (other) => other.updateWalleterInfo({ password: 'new' })],
])('the password that another window sets %s opens the wallet', async (name, meanwhile) => {
  const [store, other] = [start(), start()];
  await create(store);
  await store.lock.signIn('old');
  // In the first row the password changes here and meanwhile does nothing; in the second it
  // changes during the switch. Either way, store signed in with "old" and must not lock the key
  // with that outdated password.
  if (name.startsWith('before')) await other.updateWalleterInfo({ password: 'new' });
  await Promise.all([store.updateWalleterInfo({ passwordLock: true }), meanwhile(other)]);
  expect(await passwordsThat((typed) => start().lock.signIn(typed))).toEqual(['new']);
  expect((await store.getWalleterInfo())?.mnemonic).toBe(PHRASE);
});

it('deleting a locked wallet leaves no lock for the next wallet, even if nobody could open it', async () => {
  for (const isForgotten of [false, true]) {
    const store = start();
    await create(store, ON);
    const last = isForgotten ? start() : store;
    // The app wants to store the key of a new address, but can't encrypt it without the owner.
    const saving = () => last.saveChainAddressInfo('Tron-T1', { ...address, mnemonic: PHRASE });
    // The catch is attached at once, so the rejection caused by abandon() arrives as a message and
    // not as an unhandled error.
    const waiting = isForgotten && saving().catch((error: Error) => error.message);
    if (waiting) expect(await soon(waiting)).toBe('waits');
    last.lock.abandon();
    if (waiting) expect(await waiting).toBe('The wallet is being deleted');
    await last.clearAll();
    // Uses the same store again, so abandon() must not leave it refusing work for the next wallet.
    await create(last);
    expect((await start().getWalleterInfo())?.mnemonic).toBe(PHRASE);
    await start().clearAll();
  }
});

describe('a new wallet', () => {
  // Has the length of an unlocked key, so the key store's content looks like one and not like a
  // locked form.
  const THIEFS_KEY = new Uint8Array(32);

  it.each<[of: string, leave: (store: WalletDataStorage, keys: SecureKeyStore) => Promise<unknown>]>([
    ['an open wallet', async () => undefined],
    ['a locked one whose owner is in', switchOn],
    ['a locked one', async (store) => switchOn(store).then(() => store.lock.forget())],
    ['a thief', (_store, keys) => keys.write('wallet-data', THIEFS_KEY)],
  ])('does not take over the key of %s', async (_of, leave) => {
    const keys = new PhoneKeyStore(phone());
    const store = start(keys);
    await create(store);
    // Compared as strings, because toContain would compare byte arrays by identity and so never
    // find a match.
    const known = [await keys.read('wallet-data'), THIEFS_KEY].map(String);
    await leave(store, keys);
    await store.clearAll();
    const write = vi.spyOn(keys, 'write');
    await create(store);
    // One write means that the new key goes straight into place, with no intermediate state stored
    // first.
    expect(write).toHaveBeenCalledOnce(); // a phone takes half a second for each
    expect(known).not.toContain(String(await keys.read('wallet-data')));
    expect((await store.getWalleterInfo())?.mnemonic).toBe(PHRASE);
  });

  it('keeps neither the data key nor the imported wallet of a thief who deleted the locked one', async () => {
    const keys = new BrowserKeyStore();
    await create(start(keys), ON);
    // Removes only the record and skips clearAll, so the creation below has to deal with the
    // foreign key and the imported wallet itself.
    await new Database('wallet-idb', 15, []).table<Walleter>('walleter').delete('main-Walleter');
    await keys.write('wallet-data', THIEFS_KEY);
    const imported = { ...active, importPhrase: 'its key' } as NotMainWallet;
    await start(keys).updateNotMainWallet('Tron-TRX', imported);
    await create(start(keys));
    expect(await keys.read('wallet-data')).not.toEqual(THIEFS_KEY);
    expect(await start(keys).getAllNotMainWalletList()).toEqual([]);
    expect((await start(keys).getWalleterInfo())?.mnemonic).toBe(PHRASE);
  });

  // Unlike create(), this asks for the lock in the creation itself, with no later step to switch
  // it on.
  const make = (store: WalletDataStorage, passwordLock: boolean) =>
    store.createWalleter({ ...identity, password: 'old', passwordLock }, []);

  it.each([false, true])(
    'is there with its phrase or not at all, wherever its making is stopped (lock: %s)',
    async (isLocked) => {
      const found: unknown[] = [];
      for (let isWhole = false; !isWhole;) {
        globalThis.indexedDB = new IDBFactory();
        const keys = new BrowserKeyStore();
        await create(start(keys), ON);
        await start(keys).clearAll();
        // The number of results so far is also the number of writes allowed: round 0 stops at the
        // first write, and each round lets one more through.
        const { stopped, undo } = stopAfter(found.length, keys);
        const making = make(start(keys), isLocked).then(() => true);
        isWhole = await Promise.race([making, stopped.then(() => false)]);
        undo();
        const next = start();
        await next.lock.signIn('old');
        found.push((await next.getWalleterInfo())?.mnemonic);
      }
      // Every round must give the phrase or no wallet, and both must occur. A record that can't be
      // decrypted would reject or hang, and so fail the test.
      expect(new Set(found)).toEqual(new Set([undefined, PHRASE]));
    },
  );

  it('keeps its data key if another window still imports into the deleted wallet', async () => {
    const [store, other] = [start(), start()];
    await make(store, true);
    await other.lock.signIn('old');
    await store.clearAll();
    const { write } = Database.prototype;
    vi.spyOn(Database.prototype, 'write').mockImplementation(async function (this: Database, ...args) {
      const imported = { ...active, importPhrase: 'its key' } as NotMainWallet;
      const isCreation = args[0].length === 4; // the records of a new wallet are in four tables
      // Starts the import at the last moment before the new records are written. The wait ends
      // after 100 ms, so an import that queues behind the creation can't block it. The import's
      // own write passes straight through, unless it also covers four tables.
      if (isCreation) await soon(other.updateNotMainWallet('Tron-TRX', imported));
      return write.apply(this, args);
    } as typeof write);
    await make(store, true);
    const next = start();
    expect(await next.lock.signIn('old')).toBe(true);
    expect((await next.getWalleterInfo())?.mnemonic).toBe(PHRASE);
  });

  it('can have the lock on from the start, also after another wallet was deleted', async () => {
    const store = start();
    await make(store, true);
    store.lock.abandon();
    await store.clearAll();
    await make(store, true);
    // Checked right after the creation, with no sign-in in between: the key must never need one to
    // become locked.
    expect(await isOpenToThief()).toBe(false);
    expect((await store.getWalleterInfo())?.mnemonic).toBe(PHRASE);
    store.lock.forget();
    const walleter = store.getWalleterInfo();
    expect(await soon(walleter)).toBe('waits');
    await store.lock.signIn('old');
    expect((await walleter)?.mnemonic).toBe(PHRASE);
  });
});

it('a restart in another language opens the key without the password, and never stores it unencrypted', async () => {
  const store = start();
  await create(store, ON);
  const keys = new BrowserKeyStore();
  const stored = await keys.read('wallet-data');
  const key = await store.lock.handOver();
  // Handing over returns the key to the caller but leaves the stored form as it was.
  expect(await keys.read('wallet-data')).toEqual(stored);
  const next = start();
  await next.lock.takeOver('0'.repeat(64));
  // A key that doesn't belong to this wallet is refused, and the right one still works after it.
  expect(await next.lock.isClosed()).toBe(true);
  await next.lock.takeOver(key);
  expect((await next.getWalleterInfo())?.mnemonic).toBe(PHRASE);
  expect(await start().lock.isClosed()).toBe(true);

  // An earlier release stored the key during such a restart, and was killed.
  const left = { ...JSON.parse(toText(stored!)), handover: key };
  // Puts the bare key beside the locks. The next sign-in has to remove it and still keep the lock
  // for "old", as the last two checks show.
  await keys.write('wallet-data', toBytes(JSON.stringify(left)));
  expect(await start().lock.signIn('old')).toBe(true);
  expect(toText((await keys.read('wallet-data'))!)).not.toContain(key);
  expect(await passwordsThat((typed) => start().lock.signIn(typed))).toEqual(['old']);
});

describe('a fingerprint', () => {
  it("opens the key if it is the owner's, but needs an unlocked key if the phone can't protect a copy", async () => {
    const own = phone();
    await create(start(new PhoneKeyStore(own)), BY_FINGER);
    const store = start(new PhoneKeyStore(own));
    // The strong check lets the phone guard a copy of the key, so the fingerprint works without a
    // bare key in the store.
    expect(await isOpenToThief(new PhoneKeyStore(own))).toBe(false);
    expect(await store.lock.isClosed()).toBe(true);
    own.finger = 'of somebody else';
    await expect(store.lock.signInByFingerprint({})).rejects.toThrow('Too many failed attempts');
    expect(await store.lock.isClosed()).toBe(true);
    own.finger = 'own';
    await store.lock.signInByFingerprint({});
    expect((await store.getWalleterInfo())?.mnemonic).toBe(PHRASE);

    globalThis.indexedDB = new IDBFactory();
    const simple = phone({ hasStrongCheck: false });
    const owner = start(new PhoneKeyStore(simple));
    await create(owner, BY_FINGER);
    // Without the strong check, the fingerprint works only if the key stays unlocked, so a new
    // start is open at once. Switching it off locks the key again.
    expect(await start(new PhoneKeyStore(simple)).lock.isClosed()).toBe(false);
    await owner.updateWalleterInfo({ ...ON, fingerprint: false });
    expect(await isOpenToThief(new PhoneKeyStore(simple))).toBe(false);
  });

  it.each([true, false])(
    'needs no unlocked key any more once it was removed from the phone',
    async (hasStrongCheck) => {
      const own = phone({ hasStrongCheck });
      await create(start(new PhoneKeyStore(own)), BY_FINGER);
      // With no finger left, nothing justifies a bare key. Signing in by password has to lock it
      // on the phone without a strong check, and must not unlock it on the other.
      own.fingers = [];
      expect(await start(new PhoneKeyStore(own)).lock.signIn('old')).toBe(true);
      expect(await isOpenToThief(new PhoneKeyStore(own))).toBe(false);
    },
  );

  it('opens nothing if it was added later, until the owner switches fingerprints on again', async () => {
    const own = phone();
    await create(start(new PhoneKeyStore(own)), BY_FINGER);
    own.fingers.push('of a thief');
    own.finger = 'of a thief';
    const byFinger = () => start(new PhoneKeyStore(own)).lock.signInByFingerprint({});
    await expect(byFinger()).rejects.toThrow('Biometric enrollment changed');
    const store = start(new PhoneKeyStore(own));
    expect(await store.lock.signIn('old')).toBe(true);
    // Signing in by password notices the changed fingers and switches the fingerprint off in the
    // record, but leaves the lock on.
    expect(await store.getPublicWalleter()).toMatchObject({ passwordLock: true, fingerprint: false });
    await expect(byFinger()).rejects.toThrow('No protected data found');
    await store.updateWalleterInfo(BY_FINGER);
    // The finger in use is still the added one. It is accepted now because switching fingerprints
    // on again covers those enrolled at that moment.
    await byFinger();
  });
});

/**
 * Declared below the tests that use it, which works because their bodies run only after the whole
 * module has been evaluated.
 */
const address = {
  addressKey: 'Tron-T1',
  address: 'T1',
  chain: CHAIN_NAME.Tron,
  privateKey: '',
  publicKey: '',
  assets: [],
};
