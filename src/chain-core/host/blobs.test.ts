/*
 * Runs both blob helpers against a fake host that has a reader but no writer. The first test
 * covers a general chain: what is supported with and without the reader, and which refusal comes
 * first. The second follows one blob on Dunmore through two readers, from a shared opening to
 * closing, expiry and reopening. Fake timers let it step over the lifetime of a descriptor.
 */
import { expect, it, vi } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { Resolve } from '#toolkit/module-store';
import { BlobHelper } from './blob-helper';
import type { BlobSha256Reader } from './host-modules';
import { DunmoreBlobHelper } from './dunmore-blob-helper';

/**
 * Two hex digits 32 times make 64 characters, the length of a SHA-256 hash in hex.
 */
const blob = { algorithm: 'SHA256', hash: 'ab'.repeat(32) };

function hostReader() {
  // The host's descriptors start at 101, which keeps them apart from those that Dunmore counts
  // from 1.
  let opened = 0;
  return {
    has: vi.fn((hash) => hash === blob.hash),
    open: vi.fn(() => ({ descriptor: 100 + ++opened, contentType: 'image/png' })),
    // The size determines the lifetime on Dunmore: 1,048,576 / 50 + 30,000 = 50,971.52 ms.
    state: () => ({ size: 1024 * 1024, contentType: 'image/png' }),
    // The bytes repeat the arguments, so a result tells which host descriptor was read.
    read: (descriptor, start, end) => Uint8Array.of(descriptor, start, end),
    close: vi.fn(() => true),
  } satisfies BlobSha256Reader;
}

it('supports the blob operations that the host has', async () => {
  const alone = Resolve(BlobHelper, sampleModules('general'));
  expect(await alone.exists(blob)).toBe(false);
  expect(alone.supportAlgorithms().size).toBe(0);
  // Algorithm and reader are both wrong here. The message names the reader because it is checked
  // first.
  await expect(alone.open({ ...blob, algorithm: 'MD5' })).rejects.toThrow('params blobSha256Reader lost');
  expect(() => alone.saveAsBlob(1)).toThrow('params blobSha256Writer lost');

  const blobSha256Reader = hostReader();
  const helper = Resolve(BlobHelper, sampleModules('general', { host: { blobSha256Reader } }));
  // "readwrite" fails for want of a writer, and the empty mode asks for neither helper.
  expect(['read', 'readwrite', ''].map((mode) => helper.support('SHA256', mode))).toEqual([
    true,
    false,
    true,
  ]);
  expect(helper.support('MD5', '')).toBe(false);
  expect(await helper.exists({ ...blob, algorithm: 'MD5' })).toBe(false);
  expect(blobSha256Reader.has).not.toHaveBeenCalled();
  await expect(helper.open({ ...blob, algorithm: 'MD5' })).rejects.toThrow('algorithm(MD5) is invalid');
  expect(await helper.open(blob)).toMatchObject({ descriptor: 101 });
  expect(await helper.read({ descriptor: 101, start: 2, end: 3 })).toEqual({
    chunkBuffer: Uint8Array.of(101, 2, 3),
  });
});

it('on Dunmore, opens a blob once for all readers, and numbers the descriptors of each reader from 1', async () => {
  vi.useFakeTimers();
  const blobSha256Reader = hostReader();
  const helper = Resolve(DunmoreBlobHelper, sampleModules('dunmore', { host: { blobSha256Reader } }));
  const [first, second] = [{}, {}];
  // The calls overlap: the first one stores its promise before it waits, and the others join it.
  // The third comes from the first reader again and gets descriptor 1 back, not 2.
  const opened = await Promise.all([
    helper.open(first, blob),
    helper.open(second, blob),
    helper.open(first, blob),
  ]);
  expect(opened.map(({ descriptor }) => descriptor)).toEqual([1, 1, 1]);
  expect(opened[2].expriedTime).toBe(opened[0].expriedTime);
  expect(blobSha256Reader.open).toHaveBeenCalledOnce();

  const range = { descriptor: 1, start: 5, end: 6 };
  await helper.close(first, { descriptor: 1 });
  await expect(helper.read(first, range)).rejects.toThrow('descriptor(1) is invalid');
  // The second reader's descriptor 1 is an entry of its own, so it outlives the other reader's,
  // and it leads to the host's 101.
  expect(await helper.read(second, range)).toEqual({ chunkBuffer: Uint8Array.of(101, 5, 6) });
  expect(blobSha256Reader.close).not.toHaveBeenCalled();

  // A descriptor lives for 30 seconds, and a millisecond longer for each 50 bytes.
  vi.advanceTimersByTime(30_000 + (1024 * 1024) / 50 - 1);
  // The clock stands 1 ms before the expiry here. The next step goes 1 ms beyond it, and the last
  // reader's timer closes the blob at the host.
  expect(blobSha256Reader.close).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2);
  expect(blobSha256Reader.close).toHaveBeenCalledOnce();
  // Expiry removes the descriptor but not the reader's counter, so the next number is 2.
  expect((await helper.open(second, blob)).descriptor).toBe(2);
  expect([helper.destroyTarget(second), helper.destroyTarget({})]).toEqual([true, false]);
  await expect(helper.open(first, { ...blob, hash: 'cd' })).rejects.toThrow('blob(SHA256:cd) not found');
  // The refusal comes from the missing writer and is thrown directly, not as a rejected promise.
  expect(() => helper.requestStorage({ ...blob, downloadSize: 5 }, 5, 5, '')).toThrow('size(5)');
  vi.useRealTimers();
});
