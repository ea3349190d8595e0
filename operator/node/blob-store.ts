import { AsyncLocalStorage } from 'node:async_hooks';
import { createHash } from 'node:crypto';
import type {
  BlobHash,
  BlobReference,
  BlobSha256Reader,
  BlobSha256Writer,
} from '#chain-core/host/host-modules';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { EasyWeakMap } from '#toolkit/collections';
import type { Store } from '../store';

const SCHEMA = [
  `CREATE TABLE IF NOT EXISTS node_blob (id INTEGER PRIMARY KEY, hash TEXT, size INTEGER, chunkSize INTEGER,
    contentType TEXT, strategy INTEGER, isWhole INTEGER)`,
  'CREATE INDEX IF NOT EXISTS node_blob_by_hash ON node_blob (hash)',
  `CREATE TABLE IF NOT EXISTS node_blob_chunk (blob INTEGER, place INTEGER, bytes BLOB, PRIMARY KEY (blob, place))
    WITHOUT ROWID`,
  `CREATE TRIGGER IF NOT EXISTS node_blob_deleted AFTER DELETE ON node_blob
    BEGIN DELETE FROM node_blob_chunk WHERE blob = old.id; END`,
];
/** The transactions that name each blob, if they wait or are in a block. */
const NAMES = `CREATE TABLE node_blob_name (hash TEXT, chain TEXT, signature TEXT, PRIMARY KEY (hash, chain, signature))
  WITHOUT ROWID`;

/** Free disk space, in bytes, that blobs of waiting transactions can't use: a full disk would stop the chains. */
const ROOM_FOR_CHAINS = 1024 ** 3;
/** Bytes that all blobs leave free: on a full disk, SQLite can't even reuse the room of deleted data. */
const ROOM_FOR_CHANGES = 100 * 1024 ** 2;
/** The blobs of a refused block stay at least so many milliseconds for another try, as long as there is room. */
const KEPT_FOR = 10 * 60_000;

export class NoRoom extends Error {}

interface BlobRow {
  readonly id: number;
  readonly size: number;
  readonly chunkSize: number;
  readonly contentType: string;
}

/** Work that fetches blobs, or relies on them. */
interface Work {
  /** The hashes of the blobs that stay at least until the work ends. */
  readonly used: string[];
  readonly unfinished: Set<number>;
  readonly isOfBlocks: boolean;
  /** When the work ended. Parts of it may still run then, such as a download from a slow peer. */
  endedAt?: number;
}

/** Data that all chains of a store share, like the blobs themselves. */
const sharedIn = new EasyWeakMap((store: Store) => {
  for (const sql of SCHEMA) store.run(sql);
  if (!store.get("SELECT 1 FROM sqlite_master WHERE name = 'node_blob_name'"))
    store.atomically(() => {
      store.run(NAMES);
      // Older databases don't record which blobs are named by transactions, so all complete blobs stay.
      store.run("INSERT OR IGNORE INTO node_blob_name SELECT hash, '', '' FROM node_blob WHERE isWhole");
    });
  // Deletes blobs that no stored transaction names, such as those of work that the end of the last process interrupted.
  store.run('DELETE FROM node_blob WHERE NOT isWhole OR hash NOT IN (SELECT hash FROM node_blob_name)');
  const { lastId } = store.get<{ lastId: number }>('SELECT ifnull(max(id), 0) AS lastId FROM node_blob')!;
  return { users: new Map<string, number>(), tries: new Set<Work>(), lastId };
});

/**
 * Decides how long blobs stay: as long as a transaction that waits or is in a block names them, or some work uses them.
 * Blobs that blocks need stay a little longer.
 */
export interface BlobKeeper {
  /** Call `keep` and `release` within the database transaction that stores or deletes the transactions. */
  keep(transactions: readonly Transaction[]): void;
  release(transactions: readonly Transaction[]): void;
  /**
   * Runs work that fetches or needs the blobs of these transactions, and keeps the blobs until it ends. Inside the work
   * of another `use`, keeps them until that work ends.
   * @param isOfBlocks whether blocks need the blobs. Such blobs may fill the disk further. If there is room, they stay
   * at least ten minutes longer, for another try.
   */
  use<T>(transactions: readonly Transaction[], work: () => Promise<T>, isOfBlocks?: boolean): Promise<T>;
}

/**
 * Stores blobs in the chunks in which they arrive. All chains of a store share them: the same hash is the same blob.
 */
export function blobStore(
  store: Store,
  chain: string,
  blobsOf: (transaction: Transaction) => Iterable<BlobReference>,
): {
  blobSha256Reader: BlobSha256Reader;
  blobSha256Writer: BlobSha256Writer;
  blobKeeper: BlobKeeper;
} {
  const shared = sharedIn.forceGet(store);
  const { users, tries } = shared;
  /** The work that the current call belongs to: the chain core does not tell for which work it saves a blob. */
  const running = new AsyncLocalStorage<Work>();

  const find = (hash: BlobHash) =>
    store.get<BlobRow>('SELECT * FROM node_blob WHERE hash = ? AND isWhole', textOf(hash));
  const byId = (id: unknown) => {
    const blob = store.get<BlobRow & { hash: string }>('SELECT * FROM node_blob WHERE id = ?', id as number);
    if (!blob) throw new RangeError(`There is no blob ${String(id)}`);
    return blob;
  };
  /** The bytes of one chunk, empty if the chunk never came. */
  const chunk = (blob: number, place: number) =>
    store.get<{ bytes: Uint8Array }>(
      'SELECT bytes FROM node_blob_chunk WHERE blob = ? AND place = ?',
      blob,
      place,
    )?.bytes ?? new Uint8Array(0);
  const remove = (id: number) => store.run('DELETE FROM node_blob WHERE id = ?', id);
  const removeUseless = (hash: string) => {
    if (users.has(hash) || store.get('SELECT 1 FROM node_blob_name WHERE hash = ?', hash)) return;
    store.run('DELETE FROM node_blob WHERE hash = ? AND isWhole', hash);
  };

  const begin = (hash: string) => users.set(hash, (users.get(hash) ?? 0) + 1);
  const end = (hash: string) => {
    const left = users.get(hash)! - 1;
    if (left) return users.set(hash, left);
    users.delete(hash);
    return removeUseless(hash);
  };
  /** Releases the blobs of earlier tries to take blocks, the oldest first, until `isDue` returns false. */
  const forgetTries = (isDue: (oldest: Work) => boolean) => {
    for (const oldest of tries) {
      if (!isDue(oldest)) return;
      tries.delete(oldest);
      oldest.used.forEach(end);
    }
  };
  const checkRoom = (size: number) => {
    const isOfBlocks = running.getStore()?.isOfBlocks;
    const isFull = () => store.room - size < (isOfBlocks ? ROOM_FOR_CHANGES : ROOM_FOR_CHAINS);
    if (isOfBlocks) forgetTries(isFull);
    if (isFull()) throw new NoRoom('The disk has no room for this blob');
  };
  const hashesOf = (transaction: Transaction) => Array.from(blobsOf(transaction), ({ hash }) => textOf(hash));

  return {
    blobKeeper: {
      keep(transactions) {
        const sql = 'INSERT OR IGNORE INTO node_blob_name VALUES (?, ?, ?)';
        for (const one of transactions)
          for (const hash of hashesOf(one)) store.run(sql, hash, chain, one.signature);
      },
      release(transactions) {
        const sql = 'DELETE FROM node_blob_name WHERE hash = ? AND chain = ? AND signature = ?';
        for (const one of transactions)
          for (const hash of hashesOf(one)) {
            store.run(sql, hash, chain, one.signature);
            removeUseless(hash);
          }
      },
      async use(transactions, work, isOfBlocks = false) {
        const larger = running.getStore();
        const own: Work = {
          used: transactions.flatMap(hashesOf),
          unfinished: new Set(),
          isOfBlocks,
        };
        own.used.forEach(begin);
        try {
          return await running.run(own, work);
        } finally {
          own.endedAt = performance.now();
          own.unfinished.forEach(remove);
          if (larger && larger.endedAt === undefined) own.used.forEach((hash) => larger.used.push(hash));
          // Forgets work without blobs: peers can start any amount of it by announcing old blocks.
          else if (isOfBlocks && own.used.length) tries.add(own);
          else own.used.forEach(end);
          forgetTries(({ endedAt }) => endedAt! < performance.now() - KEPT_FOR);
        }
      },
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
        checkRoom(size);
        // Uses no id twice while the process runs: a late chunk of a deleted blob would damage the new one.
        const id = ++shared.lastId;
        const sql = 'INSERT INTO node_blob VALUES (?, ?, ?, ?, ?, ?, 0)';
        store.run(sql, id, textOf(hash), size, chunkSize, contentType, strategy);
        running.getStore()?.unfinished.add(id);
        return id;
      },
      saveChunk(pointer, index, bytes) {
        const { id, size, chunkSize } = byId(pointer);
        const expected = Math.min(chunkSize, size - index * chunkSize);
        if (bytes.length !== expected)
          throw new RangeError(`Chunk ${index} has ${bytes.length} bytes, not ${expected}`);
        // Other data may have filled the disk since `requestStorage`.
        checkRoom(expected);
        store.run('INSERT OR REPLACE INTO node_blob_chunk VALUES (?, ?, ?)', id, index, bytes);
      },
      saveAsBlob(pointer) {
        const { id, hash, size, chunkSize } = byId(pointer);
        running.getStore()?.unfinished.delete(id);
        // Several peers may have sent the same blob at the same time: one copy is enough.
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
