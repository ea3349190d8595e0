import { EasyMap, EasyWeakMap } from './collections';

type Tuple = readonly unknown[];

/** All tuples, by their start (an object or a shorter tuple), then by the item that follows it. */
const extensions = new EasyWeakMap<object, EasyMap<unknown, Tuple>>(() => new EasyMap());
const tuples = new WeakSet<object>();

/**
 * Returns the same frozen list for equal lists, so that several objects together can be the key of a map. The first
 * item must be an object; the tuple lives as long as that object.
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

/** A map whose keys are several objects or values together. An entry goes away with the first object of its key. */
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
