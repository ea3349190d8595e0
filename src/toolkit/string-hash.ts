/** Computes a repeatable number from a text, with a variant of the hash function of the MPQ archive format. */
export class StringHashHelper {
  static readonly cryptTable = StringHashHelper.InitCryptTable();
  static readonly cryptTable_length = StringHashHelper.cryptTable.length;
  /** The range of all hashes, which are signed 32-bit integers; `dis` is its width. */
  static readonly hashRange = { min: -(2 ** 31), dis: 2 ** 32 };

  /** Five sections of 256 signed 32-bit entries. */
  static InitCryptTable(): Int32Array {
    const table = new Int32Array(5 * 256);
    let seed = 0x100001;
    const next = () => (seed = (seed * 125 + 3) % 0x2aaaab) & 0xffff;
    for (let i = 0; i < 256; i++) {
      for (let section = 0; section < 5; section++) table[i + 256 * section] = (next() << 16) | next();
    }
    return table;
  }

  static hashString(text: string, hashType = 0): number {
    let hash = 0x7fed7fed;
    let other = 0xeeeeeeee | 0;
    for (let i = 0; i < text.length; i++) {
      const index = (hashType * 256 + text.charCodeAt(i)) % this.cryptTable_length;
      hash = this.cryptTable[index] ^ (hash + other);
      other = (index + hash + other + (other << 5) + 3) | 0;
    }
    return hash;
  }

  static inRangePosition(hash: number): number {
    return ((hash - this.hashRange.min) / this.hashRange.dis) % 1;
  }

  static hashToRandom(text: string, hashType = 0, from = 0, to = 1, whole = false): number {
    const value = this.inRangePosition(this.hashString(text, hashType)) * (to - from) + from;
    return whole ? Math.floor(value) : value;
  }
}
