/*
 * Exercises the blob store on real databases: how pieces become a checked blob, how long a blob
 * stays, and how much disk space it must leave free. Payments are faked as bare objects, because
 * the store reads only their signatures and the blobs they name. Several keepers made on one
 * `Store` share the blobs and the counts of their users, so the tests can let chains and peers
 * compete. Blobs vanish when the last work or name lets go of them, hence what is checked inside
 * `use` often differs from what is checked after it.
 */
import { createHash, randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Store } from '../store';
import { blobStore } from './blob-store';
import { SeededRandom } from './testing/seeded-random';

// Spying keeps the real file functions in place, so that the databases work, while one test can
// still replace the result of `statfsSync`.
vi.mock('node:fs', { spy: true });

const blobOf = (content: Uint8Array) => ({
  content,
  algorithm: 'SHA256',
  hash: createHash('sha256').update(content).digest('hex'),
  downloadSize: content.length,
});
const blobs = [blobOf(randomBytes(10)), blobOf(randomBytes(10))];

/** A payment that names these blobs. It has only the fields that the store reads. */
const naming = (named: readonly object[], signature = '') => [{ signature, named }] as never[];
/**
 * Each call makes a keeper that tracks its own running work, but calls with the same `store` share
 * its blobs, user counts and earlier tries.
 */
const storeOf = (store = new Store(), chain = 'one') =>
  blobStore(store, chain, (payment) => (payment as unknown as { named: typeof blobs }).named);

/**
 * Stores the blob as one piece, since the chunk size equals the whole size. Outside of any `use`,
 * the stricter limit for disk space applies.
 */
async function save(
  { blobSha256Writer: writer }: ReturnType<typeof blobStore>,
  blob: (typeof blobs)[number],
) {
  const { content, downloadSize } = blob;
  const pointer = await writer.requestStorage(blob, downloadSize, downloadSize, 'x');
  await writer.saveChunk(pointer, 0, content);
  await writer.saveAsBlob(pointer);
}

it('stores a blob that comes in pieces, if its content has the expected hash', async () => {
  const { blobSha256Reader: reader, blobSha256Writer: writer } = storeOf();
  const content = randomBytes(2500);
  const hash = createHash('sha256').update(content).digest('hex');
  const save = async (bytes: Uint8Array) => {
    const pointer = await writer.requestStorage(
      { algorithm: 'SHA256', hash, downloadSize: 2500 },
      2500,
      1000,
      'x',
    );
    // The pieces come out of order, because the store files them by index and hashes them in that
    // order only at the end.
    for (const i of [2, 0, 1]) await writer.saveChunk(pointer, i, bytes.subarray(i * 1000, (i + 1) * 1000));
    // The last piece must have min(1000, 2500 - 2 * 1000) = 500 bytes. The error is thrown at
    // once, not as a rejected promise, and the piece stored before stays.
    expect(() => writer.saveChunk(pointer, 2, bytes.subarray(0, 499))).toThrow('499 bytes, not 500');
    await writer.saveAsBlob(pointer);
  };
  const damaged = Uint8Array.from(content);
  // Changes one bit in the second piece. All sizes stay right, so only the hash can reveal it.
  damaged[1500] ^= 1;
  await expect(save(damaged)).rejects.toThrow('another content');
  expect([await reader.has(hash), await reader.open(hash)]).toEqual([false, undefined]);

  await save(content);
  const { descriptor, contentType } = (await reader.open(hash.toUpperCase()))!;
  expect(contentType).toBe('x');
  // The second range takes one byte of the first piece, the whole second piece and one byte of the
  // third. The last range ends beyond the blob and is cut to its last 100 bytes.
  for (const [start, end] of [
    [0, 2500],
    [999, 2001],
    [2400, 9999],
  ]) {
    expect(Buffer.from(await reader.read(descriptor, start, end))).toEqual(content.subarray(start, end));
  }
});

it('stores a blob once if several peers send it, and deletes unfinished blobs', async () => {
  const store = new Store();
  const [one, other] = [storeOf(store), storeOf(store)];
  const [blob] = blobs;
  const begin = async ({ blobSha256Writer: writer }: typeof one) => {
    const pointer = await writer.requestStorage(blob, 10, 10, 'x');
    await writer.saveChunk(pointer, 0, blob.content);
    return pointer;
  };
  // Counts pieces rather than blobs, which also shows that deleting a blob takes its pieces along.
  const count = () => store.all('SELECT * FROM node_blob_chunk').length;
  await one.blobKeeper.use(naming([blob]), async () => {
    const first = await begin(one);
    let late: unknown;
    // This work ends without `saveAsBlob`, so its unfinished copy is deleted by id. The copy of
    // the first keeper, with the same hash, must survive.
    await other.blobKeeper.use(naming([blob]), async () => void (late = await begin(other)));
    expect(count()).toBe(1);
    const second = await begin(one);
    // The three copies got the ids 1, 2 and 3. If the id 2 were given out again, this late piece
    // would land in the second copy.
    expect(() => other.blobSha256Writer.saveChunk(late, 0, blob.content)).toThrow('There is no blob');
    // The first copy becomes the blob. The second finds it there and is removed.
    for (const pointer of [first, second]) await one.blobSha256Writer.saveAsBlob(pointer);
    expect(count()).toBe(1);
  });
  expect(count()).toBe(0);
});

it('deletes blobs that no payment names in the end, unless another chain keeps them', async () => {
  const store = new Store();
  const [one, other] = [storeOf(store, 'one'), storeOf(store, 'two')];
  const areHere = () => blobs.map(({ hash }) => one.blobSha256Reader.has(hash));
  const payments = naming(blobs);
  for (const isTaken of [false, true]) {
    await one.blobKeeper.use(payments, async () => {
      for (const blob of blobs) await save(one, blob);
      // The other chain either names the blobs for good or just uses them for a moment. Its end
      // must not delete them while the outer work still runs.
      await other.blobKeeper.use(payments, async () => isTaken && other.blobKeeper.keep(payments));
      expect(areHere()).toEqual([true, true]);
    });
    expect(areHere()).toEqual([isTaken, isTaken]);
  }
  // A failed work gives up its blobs too, but here the other chain still names them from the last
  // turn of the loop.
  const refused = one.blobKeeper.use(payments, () => Promise.reject(new Error('refused')));
  await expect(refused).rejects.toThrow('refused');
  expect(areHere()).toEqual([true, true]);
});

it('keeps exactly the blobs that accepted payments name', async () => {
  const random = new SeededRandom(7);
  const store = new Store();
  const chains = [storeOf(store, 'one'), storeOf(store, 'two')];
  // So few blobs for eight payments at a time make the payments share and fetch the same ones.
  const many = Array.from({ length: 6 }, () => blobOf(randomBytes(10)));
  /** The blobs that each accepted payment names, by the function that releases the payment. */
  const kept = new Map<() => void, typeof many>();
  const late: Promise<unknown>[] = [];
  const LEFT = new Error('The peer has left');
  // Swallows only the planned failure. Any other error fails the test.
  const orLeft = (work: Promise<void>) => work.catch((reason: unknown) => expect(reason).toBe(LEFT));
  const isHere = ({ hash }: (typeof many)[number]) => chains[0].blobSha256Reader.has(hash);
  const pause = async () => {
    for (let turns = random.below(4); turns > 0; turns--) await new Promise(setImmediate);
  };
  const pay = async (signature: string) => {
    const chain = random.pick(chains);
    const named = many.filter(() => !random.below(3));
    const payments = naming(named, signature);
    const { blobKeeper: keeper } = chain;
    const fetch = async () => {
      for (const blob of named) {
        await pause();
        if (!random.below(8)) throw LEFT;
        if (!isHere(blob)) await save(chain, blob);
      }
    };
    // The inner work hands its blobs to this outer one when it ends, so they can't vanish between
    // the download and `keep`.
    await keeper.use([], async () => {
      // Fetches the blobs as a part of larger work, which may end before the blobs are here.
      const fetched = keeper.use(payments, fetch);
      late.push(orLeft(fetched));
      if (!random.below(8)) throw LEFT;
      await fetched;
      await pause();
      // Nothing is awaited from here to the end of the work, so no other payment can run between
      // this check and `keep`.
      expect(named.every(isHere)).toBe(true);
      if (random.below(2)) keeper.keep(payments);
      else return;
      kept.set(() => keeper.release(payments), named);
    });
    await pause();
    for (const release of kept.keys()) if (!random.below(3) && kept.delete(release)) release();
  };
  for (let round = 0; round < 100; round++) {
    await Promise.all(Array.from({ length: 8 }, (_, i) => orLeft(pay(`${round} ${i}`))));
    // Downloads whose outer work has left may still be running. They must end before the count,
    // since they hold blobs until then.
    await Promise.all(late.splice(0));
    const named = [...kept.values()].flat();
    expect(many.filter(isHere)).toEqual(many.filter((blob) => named.includes(blob)));
  }
});

it('leaves 1 GB free for the chains, and 100 MB if a block needs the blob', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'blobs-'));
  const store = new Store(folder);
  onTestFinished(() => {
    vi.mocked(statfsSync).mockReset();
    store.close();
    rmSync(folder, { recursive: true });
  });
  const node = storeOf(store);
  const large = blobOf(randomBytes(500_000));
  const fetch = (isOfBlocks = false) =>
    node.blobKeeper.use(naming([large]), () => save(node, large), isOfBlocks);
  const free = (bytes: number) => vi.mocked(statfsSync).mockReturnValue({ bavail: bytes, bsize: 1 } as never);
  // After 500,000 bytes, exactly the limit for the chains is left. That passes, because only less
  // than the limit is refused.
  free(1024 ** 3 + 500_000);
  await fetch();
  // The room of the deleted blob is free again, inside the database.
  free(1024 ** 3 + 10_000);
  await fetch();
  free(1024 ** 3 - 100_000);
  await expect(fetch()).rejects.toThrow('no room');
  // The blob is missing again after the refusal, and the same disk suffices now, since blobs for
  // blocks only have to leave 100 MB.
  await fetch(true);
  free(100 * 1024 ** 2);
  // The last try still holds the same blob. Forgetting that try frees nothing, because the new
  // work uses the blob as well.
  await expect(fetch(true)).rejects.toThrow('no room');
  // A blob that does not fit whole is not even begun, though its first piece would fit.
  free(1024 ** 3 + 100_000);
  expect(() => node.blobSha256Writer.requestStorage(large, 500_000, 50_000, 'x')).toThrow('no room');
});

it('keeps the blobs of a refused block for ten minutes, unless another block needs the room', async () => {
  // The keeper measures the ten minutes with `performance.now()`. Other timers stay real.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const store = new Store();
  const node = storeOf(store);
  const [first, second] = blobs;
  const areHere = () => blobs.map(({ hash }) => node.blobSha256Reader.has(hash));
  const passMinutes = (minutes: number) => vi.advanceTimersByTime(minutes * 60_000);
  /** Fetches the blob for a block that is then refused. Returns false if the blob was still here. */
  const fetchFor = (blob: (typeof blobs)[number]) => {
    const fetch = async () => {
      const isMissing = !node.blobSha256Reader.has(blob.hash);
      if (isMissing) await save(node, blob);
      return isMissing;
    };
    return node.blobKeeper.use(naming([blob]), fetch, true);
  };
  expect(await fetchFor(first)).toBe(true);
  passMinutes(9);
  expect(await fetchFor(second)).toBe(true);
  expect(areHere()).toEqual([true, true]);
  // It is minute 20 now. The tries of minutes 0 and 9 are both over ten minutes old, but the next
  // work uses the second blob itself and so saves it.
  passMinutes(11);
  expect(await fetchFor(second)).toBe(false);
  expect(areHere()).toEqual([false, true]);

  // Announcements of old blocks start work that fetches no blobs. The store must not remember such work.
  for (let empty = 0; empty < 50; empty++) await node.blobKeeper.use([], async () => {}, true);
  expect(await fetchFor(second)).toBe(false);
  // The disk seems full as long as the second blob is here, so the first one fits only after both
  // remembered tries of the second are forgotten.
  const room = vi.spyOn(store, 'room', 'get').mockImplementation(() => (areHere()[1] ? 0 : 1e9));
  expect(await fetchFor(first)).toBe(true);
  expect(areHere()).toEqual([true, false]);
  // Four calls suffice here. If the fifty empty works were remembered, each would cost one more.
  expect(room.mock.calls.length).toBeLessThan(20);
});

it('keeps only named blobs after a restart, but all blobs of an older database', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'blobs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const open = async (work: (node: ReturnType<typeof storeOf>, store: Store) => unknown) => {
    const store = new Store(folder);
    const node = storeOf(store);
    // Looks before the work runs, so the result shows what the cleanup at the start has left.
    const found = blobs.map(({ hash }) => node.blobSha256Reader.has(hash));
    await work(node, store);
    store.close();
    return Promise.all(found);
  };
  const saveBoth = async (node: ReturnType<typeof storeOf>) => {
    for (const blob of blobs) await save(node, blob);
    node.blobKeeper.keep(naming([blobs[0]]));
  };
  await open(saveBoth);
  // Without the table of names, the next start takes the database for an older one and names all
  // complete blobs, so both stay.
  const makeOlder = async (node: ReturnType<typeof storeOf>, store: Store) => {
    await save(node, blobs[1]);
    store.run('DROP TABLE node_blob_name');
  };
  expect(await open(makeOlder)).toEqual([true, false]);
  expect(await open(() => undefined)).toEqual([true, true]);
});
