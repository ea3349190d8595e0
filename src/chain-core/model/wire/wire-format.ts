// Writes and reads the protobuf wire format. Libraries were too slow: making a transaction encodes it several times,
// and they spend most of that time on new buffers.

const BLOCK_SIZE = 16 * 1024;
const utf8Encoder = new TextEncoder();
const utf8Decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/**
 * Writes messages one after another into shared blocks of memory. A finished message is a view of such a block: never
 * transfer its buffer to a worker, because other messages use it, too.
 */
export class WireWriter {
  private block = new Uint8Array(BLOCK_SIZE);
  private start = 0;
  private position = 0;

  begin(): void {
    this.start = this.position;
  }

  finish(): Uint8Array {
    return this.block.subarray(this.start, this.position);
  }

  uint32(value: number): void {
    if (value >>> 0 !== value) throw new RangeError(`${value} is not an unsigned 32-bit number`);
    this.reserve(5);
    const { block } = this;
    let { position } = this;
    while (value > 0x7f) {
      block[position++] = (value & 0x7f) | 0x80;
      value >>>= 7;
    }
    block[position++] = value;
    this.position = position;
  }

  /** A negative number takes ten bytes, because it is extended to 64 bits. */
  int32(value: number): void {
    if ((value | 0) !== value) throw new RangeError(`${value} is not a 32-bit number`);
    if (value >= 0) this.uint32(value);
    else this.uint64(BigInt.asUintN(64, BigInt(value)));
  }

  uint64(value: bigint): void {
    if (BigInt.asUintN(64, value) !== value)
      throw new RangeError(`${value} is not an unsigned 64-bit number`);
    this.reserve(10);
    for (; value > 0x7fn; value >>= 7n) this.block[this.position++] = Number(value & 0x7fn) | 0x80;
    this.block[this.position++] = Number(value);
  }

  fixed32(value: number): void {
    if (value >>> 0 !== value) throw new RangeError(`${value} is not an unsigned 32-bit number`);
    this.reserve(4);
    for (let shift = 0; shift < 32; shift += 8) this.block[this.position++] = value >>> shift;
  }

  bytes(value: Uint8Array): void {
    this.uint32(value.length);
    this.reserve(value.length);
    this.block.set(value, this.position);
    this.position += value.length;
  }

  text(value: string): void {
    const { length } = value;
    this.reserve(3 * length + 5);
    if (length < 0x80 && this.ascii(value)) return;
    const mark = this.open();
    this.position += utf8Encoder.encodeInto(value, this.block.subarray(this.position)).written;
    this.close(mark);
  }

  /**
   * Writes a text of less than 128 characters, faster than the encoder does. Returns false if it isn't ASCII. Most
   * texts are addresses, amounts and names.
   */
  private ascii(value: string): boolean {
    const { block } = this;
    let { position } = this;
    block[position++] = value.length;
    for (let i = 0; i < value.length; i++) {
      const code = value.charCodeAt(i);
      if (code > 0x7f) return false;
      block[position++] = code;
    }
    this.position = position;
    return true;
  }

  /** Starts a part that begins with its length. Pass the result to `close`, which fills in the length. */
  open(): number {
    // `close` writes the length with `uint32`, which needs room for five bytes.
    this.reserve(5);
    return ++this.position - this.start;
  }

  close(mark: number): void {
    const length = this.position - this.start - mark;
    const more =
      length < 0x80 ? 0 : length < 0x4000 ? 1 : length < 0x200000 ? 2 : length < 0x10000000 ? 3 : 4;
    // `open` left one byte for the length. If the length needs more, the part moves.
    this.reserve(more);
    const begin = this.start + mark;
    if (more > 0) this.block.copyWithin(begin + more, begin, begin + length);
    this.position = begin - 1;
    this.uint32(length);
    this.position += length;
  }

  private reserve(size: number): void {
    if (this.position + size <= this.block.length) return;
    const written = this.block.subarray(this.start, this.position);
    this.block = new Uint8Array(Math.max(BLOCK_SIZE, 2 * (written.length + size)));
    this.block.set(written);
    this.start = 0;
    this.position = written.length;
  }
}

/**
 * Limits the number of small parts. An empty part takes two bytes in a message, but can take a hundred times as much
 * once it is read: megabytes of them from a stranger could exhaust the memory. No transaction has so many.
 */
const MOST_SMALL_PARTS = 2 ** 18;
const SMALL = 64;

/** Recently read short texts: the same magics, types and chain names occur in many transactions. */
const recentTexts = new Array<string>(256).fill('');

export class WireReader {
  position = 0;
  private parts = 0;
  private readonly source: Uint8Array;

  constructor(source: Uint8Array) {
    // `slice` copies the bytes of a `Uint8Array`, but not those of a Node `Buffer`.
    const isPlain = source.constructor === Uint8Array;
    this.source = isPlain ? source : new Uint8Array(source.buffer, source.byteOffset, source.length);
  }

  uint32(): number {
    const { source } = this;
    let byte = source[this.position++];
    if (byte < 0x80) return byte;
    let value = byte & 0x7f;
    for (let shift = 7; shift < 70; shift += 7) {
      byte = source[this.position++];
      // Ignores the bits above 32. In a negative number, they only repeat the sign.
      if (shift < 32) value |= (byte & 0x7f) << shift;
      if (byte < 0x80) return value >>> 0;
    }
    throw malformed('a number does not end', this.position);
  }

  uint64(): bigint {
    let value = 0n;
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const byte = this.source[this.position++];
      value |= BigInt(byte & 0x7f) << shift;
      if (byte < 0x80) return BigInt.asUintN(64, value);
    }
    throw malformed('a number does not end', this.position);
  }

  fixed32(): number {
    const { source } = this;
    let value = 0;
    for (let shift = 0; shift < 32; shift += 8) value |= source[this.position++] << shift;
    return value >>> 0;
  }

  /** Called for each part, and for each number in a packed list. Refuses a message with too many small ones. */
  count(): void {
    if (++this.parts > MOST_SMALL_PARTS && this.parts * SMALL > this.position)
      throw malformed('there are too many parts', this.position);
  }

  /** Reads the length of a part, and returns the position of its end. */
  end(): number {
    this.count();
    let length = this.source[this.position];
    if (length < 0x80) this.position++;
    else length = this.uint32();
    const end = this.position + length;
    if (end > this.source.length) throw malformed(`${length} more bytes are announced than there are`, end);
    return end;
  }

  /** Refuses a part whose content doesn't end where its length says. */
  finish(end: number): void {
    if (this.position !== end) throw malformed('a part runs over its end', end);
  }

  /** Returns a copy, so that the message doesn't change when its buffer is reused. */
  bytes(): Uint8Array {
    const end = this.end();
    const value = this.source.slice(this.position, end);
    this.position = end;
    return value;
  }

  text(): string {
    const end = this.end();
    const { source, position } = this;
    this.position = end;
    const length = end - position;
    if (length === 0) return '';
    if (length > 64) return utf8Decoder.decode(source.subarray(position, end));
    if (length > 20) return decodeShort(source, position, end);

    const slot = (8 * length + 5 * source[position] + 3 * source[end - 1]) & 0xff;
    const recent = recentTexts[slot];
    if (recent.length === length) {
      let i = 0;
      while (i < length && recent.charCodeAt(i) === source[position + i]) i++;
      if (i === length) return recent;
    }
    const text = decodeShort(source, position, end);
    // Caches only texts with one byte per character: a cached "Óé" would also match the invalid UTF-8 bytes d3 e9.
    if (text.length === length) recentTexts[slot] = text;
    return text;
  }

  /** Skips the value of an unknown field. */
  skip(tag: number): void {
    const wireType = tag & 7;
    if (wireType === 0) this.uint64();
    else if (wireType === 1) this.position += 8;
    else if (wireType === 2) this.position = this.end();
    else if (wireType === 5) this.position += 4;
    else throw malformed(`no field begins with ${tag}`, this.position);
  }
}

/** Decodes a short text. The decoder begins at the first character that isn't ASCII, because calling it is slow. */
function decodeShort(source: Uint8Array, position: number, end: number): string {
  let text = '';
  // Eight characters at a time, because each call and each joined text takes longer than a character.
  for (; position + 8 <= end; position += 8) {
    const a = source[position];
    const b = source[position + 1];
    const c = source[position + 2];
    const d = source[position + 3];
    const e = source[position + 4];
    const f = source[position + 5];
    const g = source[position + 6];
    const h = source[position + 7];
    if ((a | b | c | d | e | f | g | h) > 0x7f) break;
    text += String.fromCharCode(a, b, c, d, e, f, g, h);
  }
  for (; position < end && source[position] <= 0x7f; position++)
    text += String.fromCharCode(source[position]);
  return position === end ? text : text + utf8Decoder.decode(source.subarray(position, end));
}

export function malformed(reason: string, position: number): Error {
  return new RangeError(`Malformed message: ${reason} (byte ${position})`);
}
