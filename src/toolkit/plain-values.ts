import { setEntry } from './collections';
import { globalThisProxy } from './platform';

export const hasOwn = <T extends object>(object: T, key: PropertyKey): key is keyof T =>
  Object.hasOwn(object, key);

export const getProperty = <T extends object, Key extends keyof T>(object: T, key: Key): T[Key] =>
  object[key];

/** `Object.keys` with the type of the keys: right only for records whose type names all their keys. */
export const objectKeys = <T extends object>(object: T) => Object.keys(object) as (keyof T & string)[];

export const objectEntries = <T extends object>(object: T) =>
  Object.entries(object) as { [Key in keyof T & string]: [Key, T[Key]] }[keyof T & string][];

/** Counts inherited keys, too. */
export function hasAnyKey(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  for (const _key in value) return true;
  return false;
}

export function omitKeys<T extends object, Key extends keyof T>(
  object: T,
  keys: readonly Key[],
): Omit<T, Key> {
  const copy = { ...object };
  for (const key of keys) Reflect.deleteProperty(copy, key);
  return copy;
}

/** Copies the named keys; leaves out those that the object lacks. */
export function pickKeys<T extends object, Key extends keyof T>(
  object: T,
  keys: readonly Key[],
): Partial<Pick<T, Key>> {
  const copy = {};
  for (const key of keys) if (Object.hasOwn(object, key)) setEntry(copy, String(key), object[key]);
  return copy;
}

/**
 * Compares records, lists, bytes, maps, sets and dates by their content, at any depth. Items of sets, keys of maps, and
 * functions must be identical. Two other objects of the same class always count as equal if they have no own fields:
 * two URLs, for example.
 */
export function isEqual(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (!isObject(one) || !isObject(other) || Object.getPrototypeOf(one) !== Object.getPrototypeOf(other))
    return false;
  if (one instanceof Date) return Object.is(one.getTime(), (other as Date).getTime());
  if (one instanceof Set)
    return (
      one.size === (other as typeof one).size && [...one].every((item) => (other as typeof one).has(item))
    );
  const [members, others] = [one, other].map(
    (value) => new Map(value instanceof Map ? value : Object.entries(value)),
  );
  return (
    members.size === others.size &&
    [...members].every(([key, value]) => others.has(key) && isEqual(value, others.get(key)))
  );
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

export const isNonEmptyString = (value: unknown): value is string =>
  typeof value === 'string' && value !== '';

export const isIPhone = (userAgent = globalThisProxy.navigator?.userAgent ?? ''): boolean =>
  userAgent.includes('iPhone');

/** Iterates a list of the browser, such as the `FileList` of an input. */
export function* iterateItems<T>(list: {
  readonly length: number;
  item(index: number): T | null;
}): Generator<T> {
  for (let index = 0; index < list.length; index++) yield list.item(index)!;
}
