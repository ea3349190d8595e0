import { PromiseOut } from '#toolkit/deferred';
import { concatBytes, type Bytes } from './bytes';

/** A stream whose owner pushes values into it. */
export class PushReadableStream<T> {
  readonly stream: ReadableStream<T>;
  private controller!: ReadableStreamDefaultController<T>;
  private isOpen = true;
  private drain?: PromiseOut;

  constructor(private readonly onCancel?: (reason: unknown) => void) {
    this.stream = new ReadableStream<T>(
      {
        start: (controller) => void (this.controller = controller),
        pull: () => this.letGo(),
        cancel: (reason) => {
          this.end();
          this.onCancel?.(reason);
        },
      },
      { highWaterMark: 16 },
    );
  }

  enqueue(chunk: T): void {
    if (this.isOpen) this.controller.enqueue(chunk);
  }

  close(): void {
    if (this.isOpen) this.controller.close();
    this.end();
  }

  error(reason: unknown): void {
    if (this.isOpen) this.controller.error(reason);
    this.end();
  }

  /** Resolves once the reader wants more, or the stream has ended. Writers of large amounts wait for this. */
  async drained(): Promise<void> {
    if (this.isOpen && this.controller.desiredSize! <= 0) await (this.drain ??= new PromiseOut()).promise;
  }

  private end(): void {
    this.isOpen = false;
    this.letGo();
  }

  private letGo(): void {
    this.drain?.resolve();
    this.drain = undefined;
  }
}

/** Reads a given number of bytes at a time from a stream, however its chunks are cut. */
export class ByteReader {
  private readonly reader: ReadableStreamDefaultReader<Bytes>;
  private readonly chunks: Bytes[] = [];
  private buffered = 0;

  constructor(stream: ReadableStream<Bytes>) {
    this.reader = stream.getReader();
  }

  /** Waits for data. Returns the number of bytes that are there, or -1 at the end of the stream. */
  async available(): Promise<number> {
    while (!this.buffered) if (!(await this.pull())) return -1;
    return this.buffered;
  }

  async readInt(): Promise<number> {
    const bytes = await this.readBinary(4);
    return new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true);
  }

  async readBinary(length: number): Promise<Bytes> {
    while (this.buffered < length) {
      if (!(await this.pull())) {
        throw new Error(`fail to read bytes(${this.buffered}/${length} byte) in stream`);
      }
    }
    return this.take(length);
  }

  /** Skips this number of bytes without keeping them. */
  async skip(length: number): Promise<void> {
    for (let left = length; left > 0;) {
      if ((await this.available()) < 0) throw new Error(`fail to skip bytes(${left} byte) in stream`);
      const part = Math.min(left, this.buffered);
      this.take(part);
      left -= part;
    }
  }

  async cancel(reason: unknown): Promise<void> {
    await this.reader.cancel(reason).catch(() => undefined); // fails only for a broken stream
  }

  private async pull(): Promise<boolean> {
    const { done, value } = await this.reader.read();
    if (done) return false;
    if (value.length) this.chunks.push(value);
    this.buffered += value.length;
    return true;
  }

  private take(length: number): Bytes {
    const parts: Bytes[] = [];
    this.buffered -= length;
    for (let left = length; left > 0;) {
      const [chunk] = this.chunks;
      const part = chunk.subarray(0, left);
      if (part.length === chunk.length) this.chunks.shift();
      else this.chunks[0] = chunk.subarray(left);
      parts.push(part);
      left -= part.length;
    }
    return parts.length === 1 ? parts[0] : concatBytes(parts);
  }
}

/** Parses a text with one JSON value in each line. An invalid line fails the stream. */
export class JsonLinesTransform<T = unknown> extends TransformStream<string, T> {
  constructor(map = (value: unknown) => value as T) {
    let pending = '';
    super({
      transform(text, controller) {
        const lines = (pending + text).split('\n');
        pending = lines.pop()!;
        for (const line of lines) controller.enqueue(map(JSON.parse(line)));
      },
      flush(controller) {
        if (pending.trim()) controller.enqueue(map(JSON.parse(pending)));
      },
    });
  }
}
