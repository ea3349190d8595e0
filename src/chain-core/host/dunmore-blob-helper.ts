/*
 * Lets many readers share one host descriptor per blob, while each sees only numbers of its own
 * that expire. `blobs` holds the opening of each blob by name, `targets` the descriptors of each
 * reader, and every opened blob lists its readers in turn. `open` links the three, and `read`
 * translates a reader's number into the host's. An explicit close, the expiry timer and
 * `destroyTarget` all end in `end`, which undoes the links and closes the blob at the host after
 * its last reader. Writing goes straight to the host's writer.
 */
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import { encodeBinaryToHex } from '#toolkit/bytes';
import { Injectable } from '#toolkit/module-store';
import { HostHelpers } from './host-helpers';
import { BlobStorage, type BlobRange } from './blob-helper';
import type { BlobDownload, BlobReference, BlobSha256Reader } from './host-modules';

/** How many bytes a reader should ask for at once. */
const CHUNK_SIZE = 1024 * 1024;

interface OpenedDescriptor {
  readonly blob: OpenedBlob;
  readonly expriedTime: number;
  readonly timer: ReturnType<TimeHelper['setTimeout']>;
}

/** A blob that the host has opened once, for all its readers. */
interface OpenedBlob {
  readonly name: string;
  readonly fd: number;
  readonly size: number;
  readonly contentType: string;
  /**
   * The readers of the blob with the descriptor of each, at most one per reader. Once it is empty
   * again, the blob is closed.
   */
  readonly descriptors: Map<object, number>;
  /**
   * Tells an `open` that still waits for the shared promise that the blob it is about to get is
   * gone.
   */
  isClosed: boolean;
}

/**
 * On Dunmore, each reader of blobs has its own descriptors, counted from 1. They expire after a time that grows with
 * the size of the blob.
 */
@Injectable('blobHelper', { dependencies: [HostHelpers, TimeHelper] })
export class DunmoreBlobHelper extends BlobStorage {
  /**
   * Readers are told apart by object identity, so a peer must pass the same object each time.
   */
  private readonly targets = new Map<
    object,
    { last: number; readonly opened: Map<number, OpenedDescriptor> }
  >();
  /**
   * Holds promises, not finished blobs, so that an `open` that arrives while the host is still
   * busy joins the same opening.
   */
  private readonly blobs = new Map<string, Promise<OpenedBlob>>();

  // Reading

  async open(target: object, reference: BlobReference) {
    const name = nameOf(reference);
    ensure(reference.algorithm === 'SHA256', 'OPEN_BLOB_INVALID_HASH', { hash: name });
    const { reader } = this;
    ensure(reader, 'OPEN_BLOB_NOT_FOUND', { hash: name });
    let blob: OpenedBlob;
    // While this reader waits, the last other reader may leave and so close the blob.
    do {
      let opening = this.blobs.get(name);
      if (!opening) {
        this.blobs.set(name, (opening = openAtHost(reader, name, reference.hash)));
        // A failed opening is forgotten, so a later attempt asks the host again instead of meeting
        // the old error. The callers who wait now still get the error from the `await` below.
        opening.catch(() => this.blobs.delete(name));
      }
      blob = await opening;
    } while (blob.isClosed);
    // A reader who opens the blob again gets the old descriptor with its old expiry time; the
    // lifetime isn't extended. Nothing is awaited between the check of `isClosed` and this
    // registration, so the blob can't be closed in between.
    const descriptor = blob.descriptors.get(target) ?? this.register(target, blob);
    const { expriedTime } = this.targets.get(target)!.opened.get(descriptor)!;
    const { size, contentType } = blob;
    return { descriptor, expriedTime, size, contentType, chunkSize: CHUNK_SIZE };
  }

  private register(target: object, blob: OpenedBlob): number {
    let table = this.targets.get(target);
    if (!table) this.targets.set(target, (table = { last: 0, opened: new Map() }));
    // Numbers aren't reused while the table exists, so an expired descriptor can't suddenly mean
    // another blob.
    const descriptor = ++table.last;
    // In milliseconds: a blob of 1,048,576 bytes gets 20,971.52 + 30,000 = 50,971.52.
    const lifetime = blob.size / 50 + 30_000;
    table.opened.set(descriptor, {
      blob,
      expriedTime: this.timeHelper.now() + lifetime,
      timer: this.timeHelper.setTimeout(() => this.end(target, descriptor), lifetime),
    });
    blob.descriptors.set(target, descriptor);
    return descriptor;
  }

  async read(target: object, { descriptor, start, end }: BlobRange): Promise<{ chunkBuffer: Uint8Array }> {
    // Looks only in this reader's table: the same number may stand for a different blob with
    // another reader.
    const opened = this.targets.get(target)?.opened.get(descriptor);
    ensure(this.reader && opened, 'READ_BLOB_INVALID_DESCRIPTOR', { descriptor });
    return { chunkBuffer: await this.reader.read(opened.blob.fd, start, end) };
  }

  async close(target: object, { descriptor }: Pick<BlobRange, 'descriptor'>): Promise<boolean> {
    // `end` takes the entry for granted, so an unknown or expired descriptor has to be refused
    // here.
    const isOpen = this.reader && this.targets.get(target)?.opened.has(descriptor);
    ensure(isOpen, 'CLOSE_BLOB_INVALID_DESCRIPTOR', { descriptor });
    return this.end(target, descriptor);
  }

  /** Closes all descriptors of a peer that has disconnected. */
  destroyTarget(target: object): boolean {
    const table = this.targets.get(target);
    // There is no need to wait: `end` contains no `await`, so its removals are done before the
    // table is deleted below, which it still needs. A Map allows deleting the current key during
    // the iteration.
    for (const descriptor of table?.opened.keys() ?? []) void this.end(target, descriptor);
    return this.targets.delete(target);
  }

  /** The host's own descriptor stays open as long as the blob has other readers. */
  private async end(target: object, descriptor: number): Promise<boolean> {
    const { opened } = this.targets.get(target)!;
    const { blob, timer } = opened.get(descriptor)!;
    // After an early close the timer must not fire, because `end` would no longer find the entry.
    this.timeHelper.clearTimeout(timer);
    opened.delete(descriptor);
    blob.descriptors.delete(target);
    if (blob.descriptors.size > 0) return true;
    // Goes together with `isClosed`: a waiting `open` that sees the flag looks here again, finds
    // nothing and opens the blob anew.
    this.blobs.delete(blob.name);
    blob.isClosed = true;
    return this.reader!.close(blob.fd);
  }

  // Writing

  requestStorage(
    blob: BlobDownload,
    size: number,
    chunkSize: number,
    contentType: string,
    strategy = 0,
  ): unknown {
    // Each writing method names its own refusal, thrown before the host is asked.
    ensure(this.writer, 'REFUSE_REQUEST_BLOB_STORAGE', { size });
    return this.writer.requestStorage(blob, size, chunkSize, contentType, strategy);
  }

  saveChunk(pointer: unknown, index: number, bytes: Uint8Array): unknown {
    ensure(this.writer, 'FAIL_TO_STORE_BLOB_CHUNK', { pointer, index });
    return this.writer.saveChunk(pointer, index, bytes);
  }

  saveAsBlob(pointer: unknown): unknown {
    ensure(this.writer, 'FAIL_TO_GENERATE_BLOB', { pointer });
    return this.writer.saveAsBlob(pointer);
  }

  changeBlobStrategy(blob: BlobReference, strategy: number): unknown {
    ensure(this.writer, 'FAIL_TO_CHANGE_BLOB_STRATEGY', { hash: nameOf(blob), strategy });
    return this.writer.changeBlobStrategy(blob, strategy);
  }
}

/**
 * Bytes become hex because a Map compares arrays by identity, and two equal hashes would then
 * count as two blobs. Text is used as it stands.
 */
function nameOf({ algorithm, hash }: BlobReference): string {
  return `${algorithm}:${typeof hash === 'string' ? hash : encodeBinaryToHex(hash)}`;
}

async function openAtHost(
  reader: BlobSha256Reader,
  name: string,
  hash: BlobReference['hash'],
): Promise<OpenedBlob> {
  // The host is asked to open only what it says it has. If the blob vanishes between the two calls
  // and `open` finds nothing, the refusal is the same.
  const found = (await reader.has(hash)) && (await reader.open(hash));
  ensure(found, 'OPEN_BLOB_NOT_FOUND', { hash: name });
  const fd = found.descriptor;
  // Size and content type come from `state`; the content type that `open` returned isn't used. The
  // spread stands before the last two fields, so it can't replace them.
  return { name, fd, ...(await reader.state(fd)), descriptors: new Map(), isClosed: false };
}
