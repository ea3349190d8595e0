/*
 * Gives access to blobs through the reader and the writer that a host may have added.
 * `BlobStorage` answers what is supported and what exists, and treats a missing helper as a plain
 * no. `BlobHelper` passes the actual work on and throws if the helper it needs is missing. Reading
 * goes from `open` through `read` to `close` with the host's own descriptor, and writing from
 * `requestStorage` through `saveChunk` to `saveAsBlob` with the host's pointer. No state of a blob
 * is kept here.
 */
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import { Injectable } from '#toolkit/module-store';
import { HostHelpers } from './host-helpers';
import type { BlobReference, BlobSha256Reader, BlobSha256Writer } from './host-modules';

export interface BlobRange {
  readonly descriptor: number;
  readonly start: number;
  readonly end: number;
}

/**
 * Access to the blobs that transactions refer to, for all chains. The host stores them, but may not support blobs at
 * all.
 */
@Injectable('blobStorage', { dependencies: [HostHelpers, TimeHelper] })
export class BlobStorage {
  constructor(
    private readonly hosts: HostHelpers,
    protected readonly timeHelper: TimeHelper,
  ) {}

  /**
   * Asks `HostHelpers` at each access instead of keeping the result, so the answer follows what
   * the host has at that moment.
   */
  protected get reader(): BlobSha256Reader | undefined {
    return this.hosts.find('blobSha256Reader');
  }

  protected get writer(): BlobSha256Writer | undefined {
    return this.hosts.find('blobSha256Writer');
  }

  /**
   * The mode is searched for the words "read" and "write". "readwrite" contains both and needs
   * both helpers, whereas an empty mode needs none and gives true for SHA256 even without a host.
   */
  support(algorithm: string, mode = 'readwrite'): boolean {
    if (algorithm !== 'SHA256') return false;
    return (!mode.includes('read') || !!this.reader) && (!mode.includes('write') || !!this.writer);
  }

  /**
   * An omitted mode reaches `support` as undefined and becomes "readwrite" there, so a host with a
   * reader but no writer yields an empty set.
   */
  supportAlgorithms(mode?: string): Set<string> {
    return new Set(['SHA256'].filter((algorithm) => this.support(algorithm, mode)));
  }

  async exists({ algorithm, hash }: BlobReference): Promise<boolean> {
    // The check comes first for two reasons: it proves that there is a reader, on which the `!`
    // relies, and it keeps hashes of other algorithms away from the host.
    return this.support(algorithm, 'read') && (await this.reader!.has(hash));
  }
}

@Injectable('blobHelper', { dependencies: [HostHelpers, TimeHelper] })
export class BlobHelper extends BlobStorage {
  // Reading

  async open({ algorithm, hash }: BlobReference) {
    // The reader is checked before the algorithm, so without a reader an MD5 blob is refused for
    // the missing reader. As the method is async, both refusals arrive as a rejected promise,
    // while the writing methods below throw at once.
    const reader = this.forceReader();
    ensure(algorithm === 'SHA256', 'BLOB_ALGORITHM_IS_INVALID', { hash, algorithm });
    return reader.open(hash);
  }

  async read({ descriptor, start, end }: BlobRange): Promise<{ chunkBuffer: Uint8Array }> {
    return { chunkBuffer: await this.forceReader().read(descriptor, start, end) };
  }

  async close({ descriptor }: Pick<BlobRange, 'descriptor'>): Promise<boolean> {
    return this.forceReader().close(descriptor);
  }

  private forceReader(): BlobSha256Reader {
    // One read of the getter into a local, so that the value checked is also the value returned,
    // and its type loses the undefined.
    const { reader } = this;
    ensure(reader, 'PARAM_LOST', { param: 'blobSha256Reader' });
    return reader;
  }

  // Writing

  requestStorage(...args: Parameters<BlobSha256Writer['requestStorage']>): unknown {
    return this.forceWriter().requestStorage(...args);
  }

  saveChunk(...args: Parameters<BlobSha256Writer['saveChunk']>): unknown {
    return this.forceWriter().saveChunk(...args);
  }

  saveAsBlob(pointer: unknown): unknown {
    return this.forceWriter().saveAsBlob(pointer);
  }

  changeBlobStrategy(blob: BlobReference, strategy: number): unknown {
    return this.forceWriter().changeBlobStrategy(blob, strategy);
  }

  private forceWriter(): BlobSha256Writer {
    const { writer } = this;
    ensure(writer, 'PARAM_LOST', { param: 'blobSha256Writer' });
    return writer;
  }
}
