import { bind } from './members';

export type Creater<K, V, Key = K> = (key: Key, storedKey: K) => V;

export interface EasySetOptions<Entry, K, Key = K> {
  entries?: Iterable<Entry> | null;
  /** Turns the caller's key into the stored one. Only `forceGet` and the `try…` methods use it. */
  transformKey?: (key: Key) => K;
  /** Called with the stored key after `delete` has removed it, but not by `clear`. */
  afterDelete?: (storedKey: K) => void;
}

export interface EasyMapOptions<K, V, Key = K> extends EasySetOptions<readonly [K, V], K, Key> {
  /** Makes the value of a missing key, but only for `forceGet`. */
  creater?: Creater<K, V, Key>;
}

type SetArguments<Entry, K, Key> = [
  entries?: Iterable<Entry> | null,
  transformKey?: (key: Key) => K,
  afterDelete?: (storedKey: K) => void,
];
type MapArguments<K, V, Key> = [creater?: Creater<K, V, Key>, ...SetArguments<readonly [K, V], K, Key>];

/** Methods that take the caller's keys. Those of the plain `Map` and `Set` take stored keys. */
interface CallerKeys<K, Key> {
  transformKey: (key: Key) => K;
  _afterDelete?: (storedKey: K) => void;
  tryHas(key: Key): boolean;
  tryDelete(key: Key): boolean;
}

interface OnDemand<K, V, Key> extends CallerKeys<K, Key> {
  creater?: Creater<K, V, Key>;
  /** Returns the value of the key. If it is missing, the creator makes it, and the map stores it. */
  forceGet(key: Key, creater?: Creater<K, V, Key>): V;
  tryGet(key: Key): V | undefined;
  trySet(key: Key, value: V): this;
}

export interface EasyMap<K, V, Key = K> extends Map<K, V>, OnDemand<K, V, Key> {}

/** Holds its keys weakly: an entry goes away with its key. */
export interface EasyWeakMap<K extends WeakKey, V, Key = K> extends WeakMap<K, V>, OnDemand<K, V, Key> {}

export interface EasySet<T, Value = T> extends Set<T>, CallerKeys<T, Value> {
  tryAdd(value: Value): this;
}

export interface EasyWeakSet<T extends WeakKey, Value = T> extends WeakSet<T>, CallerKeys<T, Value> {
  tryAdd(value: Value): this;
}

// The weak collections share this code with the others, but extend other built-in classes.

function withCallerKeys(Base: MapConstructor, typeTag: string) {
  return class extends Base<unknown, unknown> implements CallerKeys<unknown, unknown> {
    constructor(
      entries?: EasyMapOptions<unknown, unknown>['entries'],
      public transformKey: (key: unknown) => unknown = (key) => key,
      public _afterDelete?: (storedKey: unknown) => void,
    ) {
      super(entries);
    }

    override get [Symbol.toStringTag]() {
      return typeTag;
    }

    tryHas(key: unknown): boolean {
      return this.has(this.transformKey(key));
    }

    tryDelete(key: unknown): boolean {
      return this.delete(this.transformKey(key));
    }

    override delete(storedKey: unknown): boolean {
      const deleted = super.delete(storedKey);
      if (deleted) this._afterDelete?.(storedKey);
      return deleted;
    }
  };
}

function easyMap(Base: unknown, typeTag: string) {
  return class
    extends withCallerKeys(Base as MapConstructor, typeTag)
    implements OnDemand<unknown, unknown, unknown>
  {
    constructor(
      public creater?: Creater<unknown, unknown>,
      ...[entries, transformKey, afterDelete]: ConstructorParameters<ReturnType<typeof withCallerKeys>>
    ) {
      super(entries, transformKey, afterDelete);
    }

    static from({ creater, entries, transformKey, afterDelete }: EasyMapOptions<unknown, unknown>) {
      return new this(creater, entries, transformKey, afterDelete);
    }

    forceGet(key: unknown, creater = this.creater!): unknown {
      const storedKey = this.transformKey(key);
      if (this.has(storedKey)) return this.get(storedKey);
      const value = creater(key, storedKey);
      this.set(storedKey, value);
      return value;
    }

    tryGet(key: unknown): unknown {
      return this.get(this.transformKey(key));
    }

    trySet(key: unknown, value: unknown): this {
      return this.set(this.transformKey(key), value);
    }
  };
}

function easySet(Base: unknown, typeTag: string) {
  return class extends withCallerKeys(Base as MapConstructor, typeTag) {
    static from({ entries, transformKey, afterDelete }: EasyMapOptions<unknown, unknown>) {
      return new this(entries, transformKey, afterDelete);
    }

    tryAdd(value: unknown): unknown {
      return (this as unknown as Set<unknown>).add(this.transformKey(value));
    }
  };
}

export const EasyMap = easyMap(Map, 'EasyMap') as {
  new <K, V, Key = K>(...args: MapArguments<K, V, Key>): EasyMap<K, V, Key>;
  from<K, V, Key = K>(options: EasyMapOptions<K, V, Key>): EasyMap<K, V, Key>;
};

export const EasyWeakMap = easyMap(WeakMap, 'EasyWeakMap') as {
  new <K extends WeakKey, V, Key = K>(...args: MapArguments<K, V, Key>): EasyWeakMap<K, V, Key>;
  from<K extends WeakKey, V, Key = K>(options: EasyMapOptions<K, V, Key>): EasyWeakMap<K, V, Key>;
};

export const EasySet = easySet(Set, 'EasySet') as unknown as {
  new <T, Value = T>(...args: SetArguments<T, T, Value>): EasySet<T, Value>;
  from<T, Value = T>(options: EasySetOptions<T, T, Value>): EasySet<T, Value>;
};

export const EasyWeakSet = easySet(WeakSet, 'EasyWeakSet') as unknown as {
  new <T extends WeakKey, Value = T>(...args: SetArguments<T, T, Value>): EasyWeakSet<T, Value>;
  from<T extends WeakKey, Value = T>(options: EasySetOptions<T, T, Value>): EasyWeakSet<T, Value>;
};

/** Converts the values of a `TypedMap` from and to the form that the record stores. */
export interface ValueCode<Stored, Value> {
  decode(stored: Stored, key: string): Value;
  encode(value: Value, key: string): Stored;
}

const AS_STORED: ValueCode<unknown, unknown> = { decode: (value) => value, encode: (value) => value };

/**
 * A map over a plain record. It decodes all values when it is made, and writes each change back, encoded. Any text can
 * be a key, even "__proto__".
 */
export class TypedMap<Stored, Value = Stored> {
  readonly [Symbol.toStringTag] = 'TypedMap';
  private readonly _m: Map<string, Value>;

  constructor(
    protected readonly _raw: Record<string, Stored>,
    private readonly valueCode = AS_STORED as ValueCode<Stored, Value>,
  ) {
    this._m = new Map(Object.entries(_raw).map(([key, stored]) => [key, valueCode.decode(stored, key)]));
  }

  get size(): number {
    return this._m.size;
  }

  set(key: string, value: Value): this {
    this._m.set(key, value);
    setEntry(this._raw, key, this.valueCode.encode(value, key));
    return this;
  }

  /** Ignores keys that others have added to the record since this map was made. */
  delete(key: string): boolean {
    return this._m.delete(key) && Reflect.deleteProperty(this._raw, key);
  }

  clear(): void {
    for (const key of Object.keys(this._raw)) Reflect.deleteProperty(this._raw, key);
    this._m.clear();
  }

  @bind has(key: string): boolean {
    return this._m.has(key);
  }

  @bind get(key: string): Value | undefined {
    return this._m.get(key);
  }

  @bind forEach(callback: (value: Value, key: string) => void): void {
    this._m.forEach(callback);
  }

  @bind entries() {
    return this._m.entries();
  }

  @bind keys() {
    return this._m.keys();
  }

  @bind values() {
    return this._m.values();
  }

  [Symbol.iterator]() {
    return this._m.entries();
  }

  toObject(): Record<string, Value> {
    return Object.fromEntries(this._m);
  }

  /** Calls `toJSON` of the values that have it. */
  toJSON(): Record<string, unknown> {
    return Object.fromEntries(
      Array.from(this._m, ([key, value]) => [key, hasJson(value) ? value.toJSON() : value]),
    );
  }
}

/**
 * A set over a plain list: it reads the list once, then writes each change back to it. If the list has an item twice,
 * `delete` leaves the second one there.
 */
export class TypedSet<T> extends Set<T> {
  constructor(private readonly _raw: T[]) {
    super();
    for (const item of _raw) super.add(item);
  }

  override add(item: T): this {
    if (!this.has(item)) this._raw.push(item);
    return super.add(item);
  }

  override delete(item: T): boolean {
    const index = this.has(item) ? this._raw.indexOf(item) : -1;
    if (index >= 0) this._raw.splice(index, 1);
    return super.delete(item);
  }

  override clear(): void {
    this._raw.length = 0;
    super.clear();
  }
}

function hasJson(value: unknown): value is { toJSON(): unknown } {
  return typeof (value as { toJSON?: unknown } | null | undefined)?.toJSON === 'function';
}

/** Sets an entry whose key can be any text. Assigning to "__proto__" would change the record's prototype instead. */
export function setEntry(record: object, key: string, value: unknown): void {
  Object.defineProperty(record, key, { value, writable: true, enumerable: true, configurable: true });
}
