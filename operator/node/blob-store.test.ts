import { createHash, randomBytes } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { Store } from '../store';
import { blobStore } from './blob-store';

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

it('keeps one of a blob that several peers send at once, and nothing for long that never ends', async () => {
  const store = new Store();
  const { blobSha256Writer: writer } = blobStore(store);
  const content = randomBytes(10);
  const hash = createHash('sha256').update(content).digest('hex');
  const begin = async () => {
    const pointer = await writer.requestStorage({ algorithm: 'SHA256', hash, downloadSize: 10 }, 10, 10, 'x');
    await writer.saveChunk(pointer, 0, content);
    return pointer;
  };
  const count = () => store.all('SELECT * FROM node_blob_chunk').length;
  const pointers = [await begin(), await begin(), await begin()];
  await writer.saveAsBlob(pointers[0]);
  await writer.saveAsBlob(pointers[1]);
  expect(count()).toBe(2);
  vi.useFakeTimers({ now: Date.now() + 11 * 60_000 });
  await begin();
  vi.useRealTimers();
  expect(count()).toBe(2);
});

it('deletes a blob that came for nothing, unless another chain has taken it meanwhile', async () => {
  const store = new Store();
  const [one, other] = [blobStore(store), blobStore(store)];
  const content = randomBytes(10);
  const blob = { algorithm: 'SHA256', hash: createHash('sha256').update(content).digest('hex') };
  const isHere = () => one.blobSha256Reader.has(blob.hash);
  for (const isTaken of [false, true]) {
    await one.useBlobs([blob], async () => {
      const writer = one.blobSha256Writer;
      const pointer = await writer.requestStorage({ ...blob, downloadSize: 10 }, 10, 10, 'x');
      await writer.saveChunk(pointer, 0, content);
      await writer.saveAsBlob(pointer);
      await other.useBlobs([blob], async (keep) => isTaken && keep());
      expect(isHere()).toBe(true);
    });
    expect(isHere()).toBe(isTaken);
  }
  const refused = other.useBlobs([blob], () => Promise.reject(new Error('refused')));
  await expect(refused).rejects.toThrow('refused');
  expect(isHere()).toBe(true);
});
