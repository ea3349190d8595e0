import { createHash, randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { Store } from '../store';
import { blobStore } from './blob-store';

vi.mock('node:fs', { spy: true });

const blobOf = (content: Uint8Array) => ({
  content,
  algorithm: 'SHA256',
  hash: createHash('sha256').update(content).digest('hex'),
  downloadSize: content.length,
});
const blobs = [blobOf(randomBytes(10)), blobOf(randomBytes(10))];

async function save(
  { blobSha256Writer: writer }: ReturnType<typeof blobStore>,
  blob: (typeof blobs)[number],
) {
  const { content, downloadSize } = blob;
  const pointer = await writer.requestStorage(blob, downloadSize, downloadSize, 'x');
  await writer.saveChunk(pointer, 0, content);
  await writer.saveAsBlob(pointer);
}

it('keeps a blob that comes in pieces, if its content has the hash', async () => {
  const { blobSha256Reader: reader, blobSha256Writer: writer } = blobStore(new Store());
  const content = randomBytes(2500);
  const hash = createHash('sha256').update(content).digest('hex');
  const save = async (bytes: Uint8Array) => {
    const pointer = await writer.requestStorage(
      { algorithm: 'SHA256', hash, downloadSize: 2500 },
      2500,
      1000,
      'x',
    );
    for (const i of [2, 0, 1]) await writer.saveChunk(pointer, i, bytes.subarray(i * 1000, (i + 1) * 1000));
    expect(() => writer.saveChunk(pointer, 2, bytes.subarray(0, 499))).toThrow('499 bytes, not 500');
    await writer.saveAsBlob(pointer);
  };
  const damaged = Uint8Array.from(content);
  damaged[1500] ^= 1;
  await expect(save(damaged)).rejects.toThrow('another content');
  expect([await reader.has(hash), await reader.open(hash)]).toEqual([false, undefined]);

  await save(content);
  const { descriptor, contentType } = (await reader.open(hash.toUpperCase()))!;
  expect(contentType).toBe('x');
  for (const [start, end] of [
    [0, 2500],
    [999, 2001],
    [2400, 9999],
  ]) {
    expect(Buffer.from(await reader.read(descriptor, start, end))).toEqual(content.subarray(start, end));
  }
});

it('keeps one of a blob that several peers send at once, and of one that never ends not even its number', async () => {
  const store = new Store();
  const [one, other] = [blobStore(store), blobStore(store)];
  const [blob] = blobs;
  const begin = async ({ blobSha256Writer: writer }: typeof one) => {
    const pointer = await writer.requestStorage(blob, 10, 10, 'x');
    await writer.saveChunk(pointer, 0, blob.content);
    return pointer;
  };
  const count = () => store.all('SELECT * FROM node_blob_chunk').length;
  await one.useBlobs([blob], async (keep) => {
    const first = await begin(one);
    let late: unknown;
    await other.useBlobs([blob], async () => void (late = await begin(other)));
    expect(count()).toBe(1);
    const second = await begin(one);
    expect(() => other.blobSha256Writer.saveChunk(late, 0, blob.content)).toThrow('There is no blob');
    for (const pointer of [first, second]) await one.blobSha256Writer.saveAsBlob(pointer);
    keep();
  });
  expect(count()).toBe(1);
});

it('deletes blobs that came for nothing, unless another chain has taken them meanwhile', async () => {
  const store = new Store();
  const [one, other] = [blobStore(store), blobStore(store)];
  const areHere = () => blobs.map(({ hash }) => one.blobSha256Reader.has(hash));
  for (const isTaken of [false, true]) {
    await one.useBlobs(blobs, async () => {
      for (const blob of blobs) await save(one, blob);
      await other.useBlobs(blobs, async (keep) => isTaken && keep());
      expect(areHere()).toEqual([true, true]);
    });
    expect(areHere()).toEqual([isTaken, isTaken]);
  }
  const refused = other.useBlobs(blobs, () => Promise.reject(new Error('refused')));
  await expect(refused).rejects.toThrow('refused');
  expect(areHere()).toEqual([true, true]);
});

it('leaves room for the chains, unless somebody has paid for the blob', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'blobs-'));
  const store = new Store(folder);
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  const node = blobStore(store);
  const large = blobOf(randomBytes(500_000));
  const fetch = (isPaid = false) =>
    node.useBlobs([large], async (keep) => {
      if (isPaid) keep();
      await save(node, large);
    });
  const free = (bytes: number) => vi.mocked(statfsSync).mockReturnValue({ bavail: bytes, bsize: 1 } as never);
  free(1024 ** 3 + 500_000);
  await fetch();
  // The database has the room that the deleted blob has left.
  free(1024 ** 3 + 10_000);
  await fetch();
  free(1024 ** 3 - 100_000);
  await expect(fetch()).rejects.toThrow('no room');
  await fetch(true);
});
