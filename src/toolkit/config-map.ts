import { EasyMap, setEntry } from './collections';

/** Chain configurations by the chain's magic. A host can share one map between several cores. */
export class ConfigMap<K, V> extends EasyMap<K, V> {}

/** Only plain records merge; lists, bytes and instances of classes are replaced as a whole. */
function isRecord(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

/**
 * Merges the others into the first record, nested records too; later values win. Never changes the others: the result
 * has copies of their nested records, but shares their lists.
 */
export function deepMerge<T extends object>(
  first: T | null | undefined,
  ...others: (object | null | undefined)[]
): T {
  const merged: object = first ?? {};
  for (const [key, value] of others.flatMap((other) => Object.entries(other ?? {}) as [string, unknown][])) {
    const known: unknown = Object.getOwnPropertyDescriptor(merged, key)?.value;
    setEntry(merged, key, isRecord(value) ? deepMerge(isRecord(known) ? known : null, value) : value);
  }
  return merged as T;
}

/**
 * Shows several records as one, without copying. The last value of a key wins, but records merge, and win over plain
 * values. Setting or deleting a key changes the first record, and `in` asks only that one.
 */
export function mergeProxy<T extends object>(records: readonly T[]): T {
  if (records.length === 1) return records[0];
  const holders = (key: PropertyKey) => records.filter((record) => key in record);
  const read = (key: PropertyKey): unknown => {
    const values = holders(key).map((record): unknown => Reflect.get(record, key));
    const nested = values.length > 1 ? values.filter(isRecord) : [];
    return nested.length ? mergeProxy(nested) : values.at(-1);
  };
  return new Proxy(records[0], {
    get: (_, key) => read(key),
    set: (first, key, value) => Reflect.set(first, key, value),
    ownKeys: () => [...new Set(records.flatMap((record) => Reflect.ownKeys(record)))],
    getOwnPropertyDescriptor: (_, key) => {
      const holder = holders(key).at(-1);
      const descriptor = holder && Reflect.getOwnPropertyDescriptor(holder, key);
      return descriptor && { ...descriptor, value: read(key) };
    },
  });
}
