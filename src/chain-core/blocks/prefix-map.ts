/** A map that can copy entries from others, with a prefix before their keys. */
export class PrefixMap<V> extends Map<string, V> {
  static fromPrefix<V>(prefix: string, source: Iterable<readonly [string, V]>): PrefixMap<V> {
    return new PrefixMap<V>().mergeWithPrefix(prefix, source);
  }

  mergeWithPrefix(prefix: string, source: Iterable<readonly [string, V]>): this {
    for (const [key, value] of source) this.set(prefix + key, value);
    return this;
  }
}
