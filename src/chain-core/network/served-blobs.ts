import { ensure } from '#chain-core/model/errors/refusals';
import type { ArgumentOf } from './commands';

/** Our own nodes never ask for more at once. */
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
  /** How often the peer has each descriptor open. */
  private readonly opened = new Map<number, number>();
  private isOver = false;

  constructor(private readonly server: BlobServer) {}

  async open(blob: ArgumentOf<'OPEN_BLOB'>): Promise<unknown> {
    // Counts each opening of a blob, because the end of the connection closes the blob as often.
    if ([...this.opened.values()].reduce((sum, count) => sum + count, 0) >= MOST_OPEN) return undefined;
    const result = (await this.server.open(blob)) as { readonly descriptor?: number } | undefined;
    const descriptor = result?.descriptor;
    if (descriptor) this.opened.set(descriptor, (this.opened.get(descriptor) ?? 0) + 1);
    // The peer may have left while the host was opening the blob.
    if (this.isOver) await this.closeAll();
    return result;
  }

  async read(range: ArgumentOf<'READ_BLOB'>): Promise<unknown> {
    ensure(this.opened.has(range.descriptor), 'REFUSE_RESPONSE_READ_BLOB');
    const end = Math.min(range.end, range.start + CHUNK_SIZE);
    return this.server.read(range.with({ end }));
  }

  async close({ descriptor }: { readonly descriptor: number }): Promise<unknown> {
    const count = this.opened.get(descriptor);
    ensure(count, 'REFUSE_RESPONSE_CLOSE_BLOB');
    if (count > 1) this.opened.set(descriptor, count - 1);
    else this.opened.delete(descriptor);
    return this.server.close({ descriptor });
  }

  /** Closes all blobs, even if one fails because the host has already closed it after a time-out. */
  async closeAll(): Promise<void> {
    this.isOver = true;
    const open = [...this.opened].flatMap(([descriptor, count]) => Array<number>(count).fill(descriptor));
    await Promise.allSettled(open.map((descriptor) => this.close({ descriptor })));
    await this.server.forget?.();
  }
}
