/** What an `EasyMap` and an `EasyWeakMap` add to a plain map, whose own operations take stored keys as they are. */
interface OnDemand<K, V, Key> {
  creater?: Creater<K, V, Key>;
  transformKey: (key: Key) => K;
  _afterDelete?: (storedKey: K) => void;

  /** The value under the key, made and stored by the creator when it is missing. */
  forceGet(key: Key, creater?: Creater<K, V, Key>): V;
  tryGet(key: Key): V | undefined;
  trySet(key: Key, value: V): this;
  tryHas(key: Key): boolean;
  tryDelete(key: Key): boolean;
}

export type Creater<K, V, Key = K> = (key: Key, storedKey: K) => V;

export interface EasyMapOptions<K, V, Key = K> {
  creater?: Creater<K, V, Key>;
  entries?: Iterable<readonly [K, V]> | null;
  /** From the caller's key to the stored one, for `forceGet` and the operations that begin with "try". */
  transformKey?: (key: Key) => K;
  /** Called with the stored key after `delete` removed an entry; `clear` calls nothing. */
  afterDelete?: (storedKey: K) => void;
}

type EasyMapArguments<K, V, Key> = [
  creater?: EasyMapOptions<K, V, Key>['creater'],
  entries?: EasyMapOptions<K, V, Key>['entries'],
  transformKey?: EasyMapOptions<K, V, Key>['transformKey'],
  afterDelete?: EasyMapOptions<K, V, Key>['afterDelete'],
];

function easyMap(Base: MapConstructor, typeTag: string) {
  return class extends Base<unknown, unknown> implements OnDemand<unknown, unknown, unknown> {
    creater?: Creater<unknown, unknown>;
    transformKey: (key: unknown) => unknown;
    _afterDelete?: (storedKey: unknown) => void;

    constructor(
      ...[creater, entries, transformKey, afterDelete]: EasyMapArguments<unknown, unknown, unknown>
    ) {
      super(entries);
      this.creater = creater;
      this.transformKey = transformKey ?? same;
      this._afterDelete = afterDelete;
    }

    static from({ creater, entries, transformKey, afterDelete }: EasyMapOptions<unknown, unknown>) {
      return new this(creater, entries, transformKey, afterDelete);
    }

    override get [Symbol.toStringTag]() {
      return typeTag;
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

function same<T>(key: T): T {
  return key;
}

export interface EasyMap<K, V, Key = K> extends Map<K, V>, OnDemand<K, V, Key> {}

export const EasyMap = easyMap(Map, 'EasyMap') as unknown as {
  new <K, V, Key = K>(...args: EasyMapArguments<K, V, Key>): EasyMap<K, V, Key>;
  from<K, V, Key = K>(options: EasyMapOptions<K, V, Key>): EasyMap<K, V, Key>;
};

/** Holds its keys weakly: an entry goes away with its key. */
export interface EasyWeakMap<K extends WeakKey, V, Key = K> extends WeakMap<K, V>, OnDemand<K, V, Key> {}

export const EasyWeakMap = easyMap(WeakMap as unknown as MapConstructor, 'EasyWeakMap') as unknown as {
  new <K extends WeakKey, V, Key = K>(...args: EasyMapArguments<K, V, Key>): EasyWeakMap<K, V, Key>;
  from<K extends WeakKey, V, Key = K>(options: EasyMapOptions<K, V, Key>): EasyWeakMap<K, V, Key>;
};
