import { EasyMap, EasyWeakMap } from './collections';

type Tuple = readonly unknown[];

/** What has been made of each first item, or tuple of the first items, by the item that follows it. */
const extensions = new EasyWeakMap<object, EasyMap<unknown, Tuple>>(() => new EasyMap());
const tuples = new WeakSet<object>();

/**
 * One frozen list for all lists of the same items, so that several objects together can be a key. The first item is an
 * object; the tuple lives as long as that one does.
 */
export function toTupleKey(items: Tuple): Tuple {
  if (tuples.has(items)) return items;
  const [first, second, ...others] = items;
  return others.reduce<Tuple>(extend, extend(first as object, second));
}

function extend(start: object, item: unknown): Tuple {
  return extensions.forceGet(start).forceGet(item, () => {
    const tuple = Object.freeze([...(isTuple(start) ? start : [start]), item]);
    tuples.add(tuple);
    return tuple;
  });
}

const isTuple = (value: object): value is Tuple => tuples.has(value);

/** A weak map whose keys are several objects or values together. */
export class TupleWeakMap<Key extends Tuple, Value> {
  private readonly values = new EasyWeakMap<Tuple, Value, Key>(undefined, null, toTupleKey);

  constructor(entries: Iterable<readonly [Key, Value]> = []) {
    for (const [key, value] of entries) this.set(key, value);
  }

  get(key: Key): Value | undefined {
    return this.values.tryGet(key);
  }

  has(key: Key): boolean {
    return this.values.tryHas(key);
  }

  set(key: Key, value: Value): this {
    this.values.trySet(key, value);
    return this;
  }

  delete(key: Key): boolean {
    return this.values.tryDelete(key);
  }
}
