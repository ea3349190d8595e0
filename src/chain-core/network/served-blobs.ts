import { ensure } from '#chain-core/model/errors/refusals';
import type { ArgumentOf } from './commands';

/** The most bytes in one answer. Our own nodes never ask for more in one request. */
const CHUNK_SIZE = 1024 * 1024;
/** Nodes that catch up open a few small blobs of each of many blocks at once. */
const MOST_OPEN = 512;

/** Serves blobs: the host itself, or its blob store. */
export interface BlobServer {
  open(blob: ArgumentOf<'OPEN_BLOB'>): unknown;
  read(range: ArgumentOf<'READ_BLOB'>): unknown;
  close(blob: { readonly descriptor: number }): unknown;
  /** Called when the peer has disconnected. */
  forget?(): unknown;
}

/** The blobs that one peer has opened here. It can read and close only these, and they close with its connection. */
export class ServedBlobs {
  /** The descriptors of the open blobs. A blob that the peer has opened several times is listed as often. */
  private readonly opened: number[] = [];
  private isOver = false;

  constructor(private readonly server: BlobServer) {}

  async open(blob: ArgumentOf<'OPEN_BLOB'>): Promise<unknown> {
    if (this.opened.length >= MOST_OPEN) return undefined;
    const result = (await this.server.open(blob)) as { readonly descriptor?: number } | undefined;
    const descriptor = result?.descriptor;
    if (descriptor) this.opened.push(descriptor);
    // The peer may have left while the host was opening the blob.
    if (this.isOver) await this.closeAll();
    return result;
  }

  async read(range: ArgumentOf<'READ_BLOB'>): Promise<unknown> {
    ensure(this.opened.includes(range.descriptor), 'REFUSE_RESPONSE_READ_BLOB');
    const end = Math.min(range.end, range.start + CHUNK_SIZE);
    return this.server.read(range.with({ end }));
  }

  async close({ descriptor }: { readonly descriptor: number }): Promise<unknown> {
    const index = this.opened.indexOf(descriptor);
    ensure(index >= 0, 'REFUSE_RESPONSE_CLOSE_BLOB');
    this.opened.splice(index, 1);
    return this.server.close({ descriptor });
  }

  /** Closes all blobs, even if one fails because the host has already closed it after a time-out. */
  async closeAll(): Promise<void> {
    this.isOver = true;
    await Promise.allSettled([...this.opened].map((descriptor) => this.close({ descriptor })));
    await this.server.forget?.();
  }
}
