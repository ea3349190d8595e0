/*
 * Runs downloads between two channels linked in memory, where the asking side stores into mocks
 * and the asked side reads from a scripted blob. peersWith builds that pair and returns the mocks
 * along with a log of the ranges read, so tests can look at both ends. Later tests leave out the
 * download and use openBlob, readBlob and closeBlob directly, to check who may use a descriptor
 * and when the host gets it back. The clock is faked for all of them, and restored after each.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import type { BlobSha256Reader, BlobSha256Writer } from '#chain-core/host/host-modules';
import { PromiseOut } from '#toolkit/deferred';
import { downloadAll } from './blob-download';
import { ChainChannel } from './chain-channel';
import { ChannelResponseStatus } from './messages';
import { linkedEndpoints } from './testing/linked-endpoints';
import { samplePeers } from './testing/sample-peers';

const MIB = 1024 * 1024;
const hash = 'ab'.repeat(32);

/** A peer with a blob, and a node that downloads it. */
function peersWith(answer: (start: number, end: number, attempt: number) => Uint8Array) {
  const ranges: [start: number, end: number][] = [];
  const close = vi.fn(() => true);
  const blobSha256Reader: Partial<BlobSha256Reader> = {
    has: () => true,
    open: () => ({ descriptor: 7, contentType: 'x' }),
    read(_, start, end) {
      // Counts earlier reads from the same start before adding this one, so the first attempt is 0
      // and retries get 1 and 2.
      const attempt = ranges.filter(([from]) => from === start).length;
      ranges.push([start, end]);
      return answer(start, end, attempt);
    },
    close,
  };
  const stored: number[] = [];
  const saveAsBlob = vi.fn();
  const requestStorage = vi.fn<BlobSha256Writer['requestStorage']>(() => 1);
  const blobSha256Writer: Partial<BlobSha256Writer> = {
    requestStorage,
    // Lengths are kept by chunk index, so the result doesn't depend on the order in which parallel
    // chunks arrive.
    saveChunk: (_, index, bytes) => (stored[index] = bytes.length),
    saveAsBlob,
  };
  // The asking node must lack the blob, or downloadBlob would return before it opens anything.
  const missing = { has: () => false } as unknown as BlobSha256Reader;
  // The order matters: the first host goes to the asking channel, the second to the asked one.
  const hosts = [
    { blobSha256Reader: missing, blobSha256Writer: blobSha256Writer as BlobSha256Writer },
    { blobSha256Reader: blobSha256Reader as BlobSha256Reader },
  ];
  const [asking, asked] = linkedEndpoints().map((end, i) =>
    ChainChannel.create(sampleModules('general', { host: hosts[i] }), end),
  );
  asking.blobSupportAlgorithms = ['SHA256'];
  const download = (downloadSize: number) => asking.downloadBlob({ algorithm: 'SHA256', hash, downloadSize });
  return { asking, asked, download, ranges, stored, close, requestStorage, saveAsBlob };
}

beforeEach(() => {
  // The faked clock also moves along with real time, so the pauses of 100 ms between attempts end
  // without a manual advance.
  vi.useFakeTimers({ shouldAdvanceTime: true });
});
afterEach(() => {
  vi.useRealTimers();
});

it("shortens a content type that wouldn't fit into a message to other peers", async () => {
  const { asked, download, requestStorage } = peersWith((start, end) => new Uint8Array(end - start));
  asked.on('onOpenBlob', () => ({ descriptor: 7, contentType: 'x'.repeat(1000) }));
  await download(5);
  // The fourth argument of requestStorage is the content type, cut from 1000 characters to 255.
  expect(requestStorage.mock.lastCall![3]).toBe('x'.repeat(255));
});

it('downloads a blob in chunks, and repeats those that fail', async () => {
  const peers = peersWith((start, end, attempt) => {
    // The second chunk fails at attempts 0 and 1 and succeeds at 2, the last of the three that a
    // chunk gets.
    if (start === MIB && attempt < 2) throw new Error('Not now');
    return new Uint8Array(end - start);
  });
  // The extra byte makes a fourth chunk, which is fetched in a second batch because three chunks
  // go out at once.
  await peers.download(3 * MIB + 1);
  expect(peers.stored).toEqual([MIB, MIB, MIB, 1]);
  expect(peers.saveAsBlob).toHaveBeenCalledTimes(1);
  expect(peers.close).toHaveBeenCalledWith(7);
});

// Four chunks are due. Empty ones fail after the first batch, while chunks of 9 bytes are all
// stored and fail at the end, when 4 * 9 = 36 is compared with the full size.
it.each([
  ['sends nothing', () => new Uint8Array(0), `Fail to download blob(${hash}) size(${4 * MIB})`],
  [
    'sends too little',
    () => new Uint8Array(9),
    'downloadSize 36 in real downloaded and downloadSize 4194304',
  ],
  ['fails again and again', () => Promise.reject(new Error('No')) as never, 'No'],
  ['sends more than was asked for', () => new Uint8Array(2 * MIB), 'not match'],
])("doesn't store a blob if the peer %s", async (_, answer, failure) => {
  const peers = peersWith(answer);
  await expect(peers.download(4 * MIB)).rejects.toThrow(failure);
  expect(peers.saveAsBlob).not.toHaveBeenCalled();
  // The descriptor is given back after a failure too, or the peer would keep the blob open.
  expect(peers.close).toHaveBeenCalledWith(7);
});

it('downloads small blobs three at a time, large ones alone, and none twice', async () => {
  const groups: string[][] = [[]];
  const download = async ({ hash }: { hash: string | Uint8Array }) => {
    groups.at(-1)!.push(String(hash));
    await new Promise(setImmediate);
    // The first download of a group to finish starts the next group; the others then find an empty
    // one and leave it alone.
    if (groups.at(-1)!.length) groups.push([]);
    if (hash === 'h') throw new Error('not here');
  };
  // `a` and `A` are one blob: the map keeps the first position but the last value, hence `A` in
  // front. `d` goes alone because `L` is among the next three, then `L` goes alone. `h` fails, yet
  // `i` and `j` still finish, and `k` never starts.
  const blobs = [...'abAcdLefghijk'].map((hash) => ({
    algorithm: 'SHA256',
    hash,
    downloadSize: hash === 'L' ? MIB + 1 : 5,
  }));
  await expect(downloadAll(blobs, download)).rejects.toThrow('not here');
  expect(groups).toEqual([['A', 'b', 'c'], ['d'], ['L'], ['e', 'f', 'g'], ['h', 'i', 'j'], []]);
});

it('fails with an error code if the peer is too busy to open a blob', async () => {
  const peers = peersWith(() => new Uint8Array(0));
  peers.asked.on('onOpenBlob', () => undefined);
  // The expectation is attached before the clock moves, so the rejection after the pause of 5000
  // ms already has a handler.
  const failed = expect(peers.download(5)).rejects.toMatchObject({ CODE: '001-23002' });
  await vi.advanceTimersByTimeAsync(5000);
  await failed;
});

it('lets only the peer that opened a blob read it, and closes it with the connection', async () => {
  const peers = peersWith((start, end) => new Uint8Array(end - start));
  await peers.asking.openBlob({ algorithm: 'SHA256', hash });
  const { modules } = peers.asked as unknown as { modules: { parent: never } };
  const [end, far] = linkedEndpoints();
  // The new channel gets the parent of the asked channel's modules, and so works with the same
  // host and its open descriptor 7.
  ChainChannel.create(modules.parent, end);
  const stranger = ChainChannel.create(sampleModules('general'), far);
  // The stranger opened nothing, but its own set now lists descriptor 7, so the refusals below
  // can't come from that set lacking it.
  (stranger as unknown as { _openedBlobs: Set<number> })._openedBlobs.add(7);
  for (const answer of [
    await stranger.readBlob({ descriptor: 7, start: 0, end: 1 }),
    await stranger.closeBlob({ descriptor: 7 }),
  ]) {
    expect(answer.error?.message).toMatch(/^Refuse response/);
  }
  expect(peers.close).not.toHaveBeenCalled();

  // A range of almost 4 GiB is answered with 1 MiB, which bounds what one request makes the host
  // read.
  const { chunkBuffer } = await peers.asking.readBlob({ descriptor: 7, start: 0, end: 2 ** 32 - 1 });
  expect(chunkBuffer.length).toBe(MIB);
  peers.asking.close('gone');
  await vi.waitFor(() => expect(peers.close).toHaveBeenCalledTimes(1));
});

it('opens no more than 512 blobs at a time for a peer, even if it is always the same one', async () => {
  const { asking } = peersWith(() => new Uint8Array(0));
  const open = async () => (await asking.openBlob({ algorithm: 'SHA256', hash })).status;
  const { success, busy } = ChannelResponseStatus;
  for (let first = 0; first < 512; first += 128)
    expect(await Promise.all(Array.from({ length: 128 }, open))).toEqual(Array(128).fill(success));
  // Each opening returned descriptor 7, so a count of distinct descriptors would still be 1.
  // Openings are counted instead: the 513th is refused, and one close makes room for exactly one
  // more.
  expect(await open()).toBe(busy);
  await asking.closeBlob({ descriptor: 7 });
  expect([await open(), await open()]).toEqual([success, busy]);
});

it.each(['general', 'dunmore'] as const)(
  'closes a blob whose reader left while it was being opened: %s',
  async (generation) => {
    const opening = new PromiseOut<{ descriptor: number; contentType: string }>();
    const close = vi.fn(() => true);
    const blobSha256Reader: Partial<BlobSha256Reader> = {
      has: () => true,
      open: () => opening.promise,
      state: () => ({ size: 5, contentType: 'x' }),
      close,
    };
    const peers = samplePeers(generation, {
      host: { blobSha256Reader: blobSha256Reader as BlobSha256Reader },
    });
    peers[0].blobSupportAlgorithms = ['SHA256'];
    // The hash is given as 32 bytes for `dunmore` and as hexadecimal text for `general`.
    const digest = generation === 'dunmore' ? new Uint8Array(32) : hash;
    peers[0].openBlob({ algorithm: 'SHA256', hash: digest }).catch(() => undefined);
    // The request has to reach the host before the connection closes, and the host answers after
    // that. By then no reader is left to close descriptor 7, so the asked side must do it.
    await vi.advanceTimersByTimeAsync(1);
    peers[0].close('gone');
    await vi.advanceTimersByTimeAsync(1);
    opening.resolve({ descriptor: 7, contentType: 'x' });
    await vi.waitFor(() => expect(close).toHaveBeenCalledTimes(1));
  },
);
