/**
 * Method decorator: binds the method to its object when it is first read, so that it can be passed on as a callback.
 */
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

/** Getter decorator: computes the value at the first read from an object, and keeps it for later reads. */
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
      // A static getter belongs to the class itself: if the value replaced it, clearing the value would remove it for
      // good.
      if (!descriptor.set && !Object.hasOwn(this, key) && reaches(this, key, get)) {
        Object.defineProperty(this, key, { value, configurable: true, enumerable: descriptor.enumerable });
      }
    } catch (error) {
      console.error(error); // a frozen object can't keep the value, but can return it
    }
    return value;
  }
  return { ...descriptor, get: Object.assign(get, { source_fun: source }) };
}

/** Clears the values of all cached getters of the object, so that the next reads compute them again. */
export function clearCacheGetters(object: object): void {
  for (const { key, slot } of classItems.get(object, 'cachedGetters')) {
    const cached = (object as Record<symbol, CachedValue | undefined>)[slot];
    if (!cached) continue;
    Reflect.deleteProperty(cached.target, slot);
    if (Object.getOwnPropertyDescriptor(cached.target, key)?.get === undefined)
      Reflect.deleteProperty(cached.target, key);
  }
}

/** A value that is kept on a prototype would be inherited by every instance. */
function isPrototype(object: object): boolean {
  return Object.hasOwn(object, 'constructor');
}

/** Whether reading the member finds this getter. If not, `super` called it: the subclass's member must stay. */
function reaches(object: object, key: PropertyKey, getter: unknown): boolean {
  for (let level: object | null = object; level; level = Object.getPrototypeOf(level) as object | null) {
    const descriptor = Object.getOwnPropertyDescriptor(level, key);
    if (descriptor) return descriptor.get === getter;
  }
  return false;
}

/**
 * Stores items per object and category. The object is usually a prototype, and all its subclasses and instances find
 * the items, too. `Items` names the categories and the types of their items.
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

  /** All items without duplicates, the object's own before those of its ancestors. */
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

  /**
   * Removes the item from the object, or from its nearest ancestor that has the item. Stops at the first object that
   * never had an item of the category.
   */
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
