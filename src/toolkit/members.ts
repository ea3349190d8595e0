/** Method decorator: reading the method from an object gives it bound to that object, the same one at every read. */
export function bind(_target: object, key: PropertyKey, descriptor: PropertyDescriptor): PropertyDescriptor {
  const method: unknown = descriptor.value;
  if (typeof method !== 'function') {
    throw new TypeError(`Only methods can be decorated with @bind. <${String(key)}> is not a method!`);
  }
  function get(this: object): unknown {
    if (isPrototype(this) || !reaches(this, key, get)) return method;
    const value: unknown = (method as (...args: unknown[]) => unknown).bind(this);
    Object.defineProperty(this, key, { value, writable: true, configurable: true });
    return value;
  }
  return { get, configurable: true, enumerable: descriptor.enumerable };
}

interface CachedValue {
  readonly target: object;
  readonly value: unknown;
}

/** Getter decorator: the value is computed at the first read from an object and kept for the later ones. */
export function cacheGetter(
  target: object,
  key: PropertyKey,
  descriptor: PropertyDescriptor,
): PropertyDescriptor {
  const source = descriptor.get;
  if (!source) throw new TypeError(`property ${String(key)} must has an getter function.`);
  const slot = Symbol(`[${typeof key}]${String(key)}`);
  classItems.add(target, 'cachedGetters', { key, slot });

  function get(this: Record<symbol, CachedValue | undefined>): unknown {
    const cached = this[slot];
    if (cached) return cached.value;
    const value: unknown = source!.call(this);
    if (isPrototype(this)) return value;
    try {
      Object.defineProperty(this, slot, { value: { target: this, value }, configurable: true });
      // A class's own static getter stays in place, or clearing the value would take the member away for good.
      if (!descriptor.set && !Object.hasOwn(this, key) && reaches(this, key, get)) {
        Object.defineProperty(this, key, { value, configurable: true, enumerable: descriptor.enumerable });
      }
    } catch (error) {
      console.error(error); // a frozen object: the value is right all the same
    }
    return value;
  }
  return { ...descriptor, get: Object.assign(get, { source_fun: source }) };
}

/** Drops every value that the object's cached getters keep, so that the next reads compute again. */
export function clearCacheGetters(object: object): void {
  for (const { key, slot } of classItems.get(object, 'cachedGetters')) {
    const cached = (object as Record<symbol, CachedValue | undefined>)[slot];
    if (!cached) continue;
    Reflect.deleteProperty(cached.target, slot);
    if (Object.getOwnPropertyDescriptor(cached.target, key)?.get === undefined)
      Reflect.deleteProperty(cached.target, key);
  }
}

/** Reading a member from the prototype must not leave a value there that every instance would inherit. */
function isPrototype(object: object): boolean {
  return Object.hasOwn(object, 'constructor');
}

/** False when the getter runs through `super`: the object's own member must stay that of its subclass. */
function reaches(object: object, key: PropertyKey, getter: unknown): boolean {
  for (let level: object | null = object; level; level = Object.getPrototypeOf(level) as object | null) {
    const descriptor = Object.getOwnPropertyDescriptor(level, key);
    if (descriptor) return descriptor.get === getter;
  }
  return false;
}

/**
 * Items filed per category under an object, usually a class's prototype, and found again from every subclass and
 * instance. `Items` names the categories and the type of their items.
 */
export class ProtoArrayDataPool<Items extends object = Record<PropertyKey, unknown>> {
  readonly CLASS_PROTO_ARRAYDATA_POOL = new Map<keyof Items, Map<symbol, unknown[]>>();
  readonly PA_ID_KEY: symbol;
  PA_ID_VALUE = 0;

  constructor(readonly pid = Math.random().toString(36).slice(2)) {
    this.PA_ID_KEY = Symbol(`@PAID:${pid}`);
  }

  @bind
  add<C extends keyof Items>(object: object, category: C, item: Items[C]): void {
    let id = this.ownId(object);
    if (!id) {
      id = Symbol(`@PAID:${this.pid}#${this.PA_ID_VALUE++}`);
      Object.defineProperty(object, this.PA_ID_KEY, { value: id });
    }
    let lists = this.CLASS_PROTO_ARRAYDATA_POOL.get(category);
    if (!lists) this.CLASS_PROTO_ARRAYDATA_POOL.set(category, (lists = new Map()));
    const list = lists.get(id);
    if (list) list.push(item);
    else lists.set(id, [item]);
  }

  /** Every item once, the object's own before those of its ancestors. */
  @bind
  get<C extends keyof Items>(object: object, category: C): Set<Items[C]> {
    return new Set(this.levels(object, category).flat());
  }

  /** The lists of the object and of each ancestor that has one, nearest first. */
  levels<C extends keyof Items>(object: object, category: C): Items[C][][] {
    const lists = this.CLASS_PROTO_ARRAYDATA_POOL.get(category);
    const levels: Items[C][][] = [];
    for (
      let level: object | null = object;
      lists && level;
      level = Object.getPrototypeOf(level) as object | null
    ) {
      const list = lists.get(this.ownId(level)!);
      if (list) levels.push(list as Items[C][]);
    }
    return levels;
  }

  /** Removes the item from the nearest level that holds it; a level without items of the category ends the search. */
  @bind
  remove<C extends keyof Items>(object: object, category: C, item: Items[C]): void {
    for (let level: object | null = object; level; level = Object.getPrototypeOf(level) as object | null) {
      const list = this.CLASS_PROTO_ARRAYDATA_POOL.get(category)?.get(this.ownId(level)!);
      if (!list) return;
      const index = list.indexOf(item);
      if (index >= 0) {
        list.splice(index, 1);
        return;
      }
    }
  }

  private ownId(object: object): symbol | undefined {
    return Object.getOwnPropertyDescriptor(object, this.PA_ID_KEY)?.value as symbol | undefined;
  }
}

const classItems = new ProtoArrayDataPool<{ cachedGetters: { key: PropertyKey; slot: symbol } }>(
  'class-items',
);
