import type { BlobHelper } from '#chain-core/host/blob-helper';
import type { BlobDownload, BlobReference } from '#chain-core/host/host-modules';
import type { DunmoreBlobHelper } from '#chain-core/host/dunmore-blob-helper';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import { sleep } from '#toolkit/deferred';
import type { AnswerOf } from './commands';
import { isSuccess } from './message-checks';
import { ChannelResponseStatus } from './messages';
import { reportedFailure } from './reported-failure';

const CHUNK_SIZE = 1024 * 1024;
/** A peer could send a content type of many megabytes, and this node would pass it on to others. */
const LONGEST_CONTENT_TYPE = 255;
/** How many requests for chunks are sent at once, for one large blob or for several small ones. */
export const PARALLEL_CHUNKS = 3;
const ATTEMPTS = 3;
const RETRY_AFTER = 100;
const BUSY_PAUSE = 5000;

/** A peer that has blobs. */
export interface BlobSource {
  openBlob(blob: BlobReference): Promise<AnswerOf<'OPEN_BLOB'>>;
  readBlob(range: {
    readonly descriptor: number;
    readonly start: number;
    readonly end: number;
  }): Promise<AnswerOf<'READ_BLOB'>>;
  closeBlob(blob: { readonly descriptor: number }): Promise<unknown>;
}

/** Downloads a blob in chunks, unless the store already has it. */
export async function downloadBlob(
  blob: BlobDownload,
  source: BlobSource,
  store: BlobHelper | DunmoreBlobHelper,
): Promise<void> {
  if (await store.exists(blob)) return;
  const { hash, downloadSize: size } = blob;
  const opened = await source.openBlob(blob);
  if (opened.status === ChannelResponseStatus.busy) {
    await sleep(BUSY_PAUSE);
    throw refusal('FAIL_TO_DOWNLOAD_BLOB', { hash, size });
  }
  if (!isSuccess(opened)) throw reportedFailure(opened);
  const { descriptor } = opened;
  const contentType = opened.contentType.slice(0, LONGEST_CONTENT_TYPE);
  try {
    const chunkSize = Math.min(CHUNK_SIZE, size);
    const pointer = await store.requestStorage(blob, size, chunkSize, contentType, 0);
    const fetchChunk = async (index: number) => {
      const start = index * chunkSize;
      const chunk = await readChunk(source, { descriptor, start, end: Math.min(start + chunkSize, size) });
      if (chunk.length) await store.saveChunk(pointer, index, chunk);
      return chunk.length;
    };
    let received = 0;
    const count = Math.ceil(size / chunkSize);
    for (let first = 0; first < count; first += PARALLEL_CHUNKS) {
      const batch = Array.from({ length: Math.min(PARALLEL_CHUNKS, count - first) }, (_, i) => first + i);
      const lengths = await Promise.all(batch.map((index) => retried(() => fetchChunk(index))));
      ensure(!lengths.includes(0), 'FAIL_TO_DOWNLOAD_BLOB', { hash, size });
      received += lengths.reduce((sum, length) => sum + length, 0);
    }
    ensure(received === size, 'NOT_MATCH', {
      to_compare_prop: `downloadSize ${received}`,
      to_target: 'real downloaded',
      be_compare_prop: `downloadSize ${size}`,
      be_target: 'transaction blob',
    });
    await store.saveAsBlob(pointer);
  } finally {
    await source.closeBlob({ descriptor }).catch(() => undefined);
  }
}

/**
 * Downloads each of the blobs once, up to three small ones at a time. After a failure, waits for the other downloads
 * that still run, because callers may then delete unfinished blobs.
 */
export async function downloadAll(
  blobs: readonly BlobDownload[],
  download: (blob: BlobDownload) => Promise<void>,
): Promise<void> {
  const isSmall = ({ downloadSize }: BlobDownload) => downloadSize <= CHUNK_SIZE;
  // Transactions may name a blob several times, in small letters and in capitals.
  const left = [...new Map(blobs.map((blob) => [String(blob.hash).toLowerCase(), blob])).values()];
  while (left.length) {
    const next = left.splice(0, left.slice(0, PARALLEL_CHUNKS).every(isSmall) ? PARALLEL_CHUNKS : 1);
    const results = await Promise.allSettled(next.map(download));
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  }
}

async function readChunk(
  source: BlobSource,
  range: { readonly descriptor: number; readonly start: number; readonly end: number },
): Promise<Uint8Array> {
  const answer = await source.readBlob(range);
  if (!isSuccess(answer)) throw reportedFailure(answer);
  return answer.chunkBuffer;
}

async function retried<T>(task: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await task();
    } catch (failure) {
      if (attempt === ATTEMPTS) throw failure;
      await sleep(RETRY_AFTER);
    }
  }
}
