/*
 * Turns a plain table of named values into one that can be searched, mapped and iterated, by
 * defining the methods on the table object itself. Each method reads the table anew when called,
 * so later changes to it show.
 */
import { objectKeys } from './plain-values';

type Entry<T> = { [Key in keyof T & string]: { readonly key: Key; readonly value: T[Key] } }[keyof T &
  string];

export interface EnumHelpers<T> extends Iterable<Entry<T>> {
  $enumHas(key: PropertyKey): key is keyof T;
  $enumGet(key: PropertyKey): T[keyof T] | undefined;
  $enumEach(visit: (entry: Entry<T>, index: number) => void): void;
  $enumFind(test: (entry: Entry<T>, index: number) => boolean): Entry<T> | undefined;
  /** Returns a table with the same keys. */
  $enumMap<Result>(transform: (entry: Entry<T>, index: number) => Result): Record<keyof T & string, Result>;
}

/**
 * Adds the methods of `EnumHelpers` to a table of named values. They aren't enumerable, so the table's keys stay the
 * same.
 */
export function defineEnumHelpers<T extends object>(table: T): T & EnumHelpers<T> {
  const entries = () => objectKeys(table).map((key) => ({ key, value: table[key] }) as Entry<T>);
  // Checks own enumerable keys, so an inherited 'toString' gives false.
  const has = (key: PropertyKey): key is keyof T => Object.prototype.propertyIsEnumerable.call(table, key);
  const helpers: EnumHelpers<T> = {
    $enumHas: has,
    $enumGet: (key) => (has(key) ? table[key] : undefined),
    $enumEach: (visit) => entries().forEach(visit),
    $enumFind: (test) => entries().find(test),
    $enumMap: <Result>(transform: (entry: Entry<T>, index: number) => Result) =>
      Object.fromEntries(entries().map((entry, index) => [entry.key, transform(entry, index)])) as Record<
        keyof T & string,
        Result
      >,
    [Symbol.iterator]: () => entries().values(),
  };
  // `Reflect.ownKeys` includes `Symbol.iterator`, which `Object.keys` would leave out.
  for (const name of Reflect.ownKeys(helpers)) {
    // The omitted attributes default to false, so the new properties are also neither writable nor
    // configurable. Extending the same table twice, or a frozen one, throws a TypeError.
    Object.defineProperty(table, name, { value: Reflect.get(helpers, name) });
  }
  return table as T & EnumHelpers<T>;
}
