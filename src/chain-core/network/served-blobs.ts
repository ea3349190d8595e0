import { ensure } from '#chain-core/model/errors/refusals';
import type { ArgumentOf } from './commands';

/** Our own nodes never ask for more at once. */
const CHUNK_SIZE = 1024 * 1024;
const MOST_DESCRIPTORS = 64;

/** Who answers the three requests: the host itself, or its blob store. */
export interface BlobServer {
  open(blob: ArgumentOf<'OPEN_BLOB'>): unknown;
  read(range: ArgumentOf<'READ_BLOB'>): unknown;
  close(blob: { readonly descriptor: number }): unknown;
}

/** The blobs that one peer has opened here: only it can read or close them, and they end with its connection. */
export class ServedBlobs {
  /** By descriptor, how often it was given out. */
  private readonly opened = new Map<number, number>();

  constructor(private readonly server: BlobServer) {}

  async open(blob: ArgumentOf<'OPEN_BLOB'>): Promise<unknown> {
    if (this.opened.size >= MOST_DESCRIPTORS) return undefined;
    const result = (await this.server.open(blob)) as { readonly descriptor?: number } | undefined;
    const descriptor = result?.descriptor;
    if (descriptor) this.opened.set(descriptor, (this.opened.get(descriptor) ?? 0) + 1);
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

  async closeAll(): Promise<void> {
    for (const descriptor of [...this.opened.keys()]) {
      while (this.opened.has(descriptor)) await this.close({ descriptor });
    }
  }
}
