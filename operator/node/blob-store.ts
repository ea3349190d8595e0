import { AsyncLocalStorage } from 'node:async_hooks';
import { createHash } from 'node:crypto';
import type {
  BlobHash,
  BlobReference,
  BlobSha256Reader,
  BlobSha256Writer,
} from '#chain-core/host/host-modules';
import { EasyWeakMap } from '#toolkit/collections';
import type { Store } from '../store';

const SCHEMA = [
  `CREATE TABLE IF NOT EXISTS node_blob (id INTEGER PRIMARY KEY, hash TEXT, size INTEGER, chunkSize INTEGER,
    contentType TEXT, strategy INTEGER, isWhole INTEGER)`,
  'CREATE INDEX IF NOT EXISTS node_blob_by_hash ON node_blob (hash)',
  `CREATE TABLE IF NOT EXISTS node_blob_chunk (blob INTEGER, place INTEGER, bytes BLOB, PRIMARY KEY (blob, place))
    WITHOUT ROWID`,
];

/** Bytes that blobs which nobody has paid for leave free: on a full disk, the chains stop. */
const ROOM_FOR_CHAINS = 1024 ** 3;

interface BlobRow {
  readonly id: number;
  readonly size: number;
  readonly chunkSize: number;
  readonly contentType: string;
}

/** A blob that somebody fetches or relies on at the moment. */
interface BlobUse {
  readonly hash: string;
  users: number;
  /** Whether it was here before, or a user has called `keep`. */
  isKept: boolean;
}

/** What all chains of a store share, as they do the blobs. */
const sharedIn = new EasyWeakMap((store: Store) => {
  for (const sql of SCHEMA) store.run(sql);
  // A blob that was unfinished when the process ended is never continued.
  store.run('DELETE FROM node_blob_chunk WHERE blob IN (SELECT id FROM node_blob WHERE NOT isWhole)');
  store.run('DELETE FROM node_blob WHERE NOT isWhole');
  const { lastId } = store.get<{ lastId: number }>('SELECT ifnull(max(id), 0) AS lastId FROM node_blob')!;
  return { uses: new Map<string, BlobUse>(), lastId };
});

/**
 * Runs work with blobs. What came meanwhile is deleted after its last user, unless one has called `keep`. What the work
 * leaves unfinished is deleted with its end.
 */
export type UseBlobs = <T>(
  blobs: readonly BlobReference[],
  work: (keep: () => void) => Promise<T>,
) => Promise<T>;

/**
 * Stores blobs in the chunks in which they arrive. All chains of a store share them: the same hash is the same blob.
 */
export function blobStore(store: Store): {
  blobSha256Reader: BlobSha256Reader;
  blobSha256Writer: BlobSha256Writer;
  useBlobs: UseBlobs;
} {
  const shared = sharedIn.forceGet(store);
  const { uses } = shared;

  const find = (hash: BlobHash) =>
    store.get<BlobRow>('SELECT * FROM node_blob WHERE hash = ? AND isWhole', textOf(hash));
  const byId = (id: unknown) => {
    const blob = store.get<BlobRow & { hash: string }>('SELECT * FROM node_blob WHERE id = ?', id as number);
    if (!blob) throw new RangeError(`There is no blob ${String(id)}`);
    return blob;
  };
  /** The bytes of one chunk, empty if it never came. */
  const chunk = (blob: number, place: number) =>
    store.get<{ bytes: Uint8Array }>(
      'SELECT bytes FROM node_blob_chunk WHERE blob = ? AND place = ?',
      blob,
      place,
    )?.bytes ?? new Uint8Array(0);
  const remove = (id: number) =>
    store.atomically(() => {
      store.run('DELETE FROM node_blob_chunk WHERE blob = ?', id);
      store.run('DELETE FROM node_blob WHERE id = ?', id);
    });

  /** The unfinished blobs of the running work: the chain core does not say for whom it asks for storage. */
  const unfinished = new AsyncLocalStorage<Set<number>>();

  const begin = (hash: string) => {
    const use = uses.get(hash) ?? { hash, users: 0, isKept: !!find(hash) };
    use.users++;
    uses.set(hash, use);
    return use;
  };
  const end = (use: BlobUse) => {
    if (--use.users) return;
    uses.delete(use.hash);
    const blob = use.isKept ? undefined : find(use.hash);
    if (blob) remove(blob.id);
  };

  return {
    async useBlobs(blobs, work) {
      const used = blobs.map(({ hash }) => begin(textOf(hash)));
      const begun = new Set<number>();
      try {
        return await unfinished.run(begun, work, () => used.forEach((use) => (use.isKept = true)));
      } finally {
        begun.forEach(remove);
        used.forEach(end);
      }
    },
    blobSha256Reader: {
      has: (hash) => !!find(hash),
      open(hash) {
        const blob = find(hash);
        return blob && { descriptor: blob.id, contentType: blob.contentType };
      },
      state: (descriptor) => byId(descriptor),
      read(descriptor, start, end) {
        const { id, size, chunkSize } = byId(descriptor);
        const bytes = new Uint8Array(Math.max(0, Math.min(end, size) - start));
        for (let at = start; at < start + bytes.length;) {
          const from = at % chunkSize;
          const part = chunk(id, Math.floor(at / chunkSize)).subarray(from, from + start + bytes.length - at);
          if (!part.length) throw new Error(`Blob ${id} lacks what begins at ${at}`);
          bytes.set(part, at - start);
          at += part.length;
        }
        return bytes;
      },
      // There is nothing to close: the descriptor is only the blob's number.
      close: () => true,
    },
    blobSha256Writer: {
      requestStorage({ hash }, size, chunkSize, contentType, strategy = 0) {
        // A number is never given again: a late chunk of a deleted blob would spoil another one.
        const id = ++shared.lastId;
        const sql = 'INSERT INTO node_blob VALUES (?, ?, ?, ?, ?, ?, 0)';
        store.run(sql, id, textOf(hash), size, chunkSize, contentType, strategy);
        unfinished.getStore()?.add(id);
        return id;
      },
      saveChunk(pointer, index, bytes) {
        const { id, hash, size, chunkSize } = byId(pointer);
        const expected = Math.min(chunkSize, size - index * chunkSize);
        if (bytes.length !== expected)
          throw new RangeError(`Chunk ${index} has ${bytes.length} bytes, not ${expected}`);
        if (!uses.get(hash)?.isKept && store.room - expected < ROOM_FOR_CHAINS)
          throw new Error('The disk has no room for blobs that nobody has paid for');
        store.run('INSERT OR REPLACE INTO node_blob_chunk VALUES (?, ?, ?)', id, index, bytes);
      },
      saveAsBlob(pointer) {
        const { id, hash, size, chunkSize } = byId(pointer);
        unfinished.getStore()?.delete(id);
        // Several peers may have sent the same blob at once: one copy is enough.
        if (find(hash)) return remove(id);
        const sum = createHash('sha256');
        for (let place = 0; place * chunkSize < size; place++) sum.update(chunk(id, place));
        const found = sum.digest('hex');
        if (found === hash) return store.run('UPDATE node_blob SET isWhole = 1 WHERE id = ?', id);
        remove(id);
        throw new Error(`The blob ${hash} has another content, with the hash ${found}`);
      },
      changeBlobStrategy({ hash }, strategy) {
        store.run('UPDATE node_blob SET strategy = ? WHERE hash = ?', strategy, textOf(hash));
      },
    },
  };
}

function textOf(hash: BlobHash): string {
  return typeof hash === 'string' ? hash.toLowerCase() : Buffer.from(hash).toString('hex');
}
