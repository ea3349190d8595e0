import { EasyMap } from './collections';
import { ProtoArrayDataPool } from './members';

/** Any class, even an abstract one. As a key, it stands for its module name. */
type AnyClass<T = unknown> = abstract new (...args: never[]) => T;
export type Class<T = unknown> = new (...args: never[]) => T;

export type ModuleKey = string | symbol | AnyClass;
export type GroupName = string | symbol;

/**
 * A parameter of a constructor. A class that the store lacks is built. Names, and everything in the form `{ key }`, are
 * only looked up: if the store lacks one that isn't optional, building fails.
 */
export type Dependency = Class | string | symbol | { readonly key: ModuleKey; readonly optional?: boolean };

export interface InjectableOptions<Dependencies extends readonly Dependency[]> {
  /** One instance for all stores. */
  readonly singleton?: boolean;
  /** The groups that instances join besides those of the parent class. True means one group with the module's name. */
  readonly group?: boolean | GroupName | readonly GroupName[];
  /** The parameters of the constructor, in order. A subclass without this list takes that of its parent. */
  readonly dependencies?: Dependencies;
}

/** Hooks that `Resolve` calls on a new instance: `ovOnInit` at once, `ovAfterInit` in a microtask. */
export interface ModuleHooks {
  ovOnInit?(): unknown;
  ovAfterInit?(): unknown;
}

/** When the module of an injected property is built, if the store lacks it. */
export enum InjectResolveMode {
  /** Never builds the module. */
  NO_RESOLVE,
  /** Builds the module when the property is first read. */
  ON_GETTER,
  /** Builds the module right after `ovOnInit` at the latest. */
  ON_INIT,
  /** Builds the module in a microtask after `ovAfterInit` at the latest. */
  AFTER_INIT,
}

export interface InjectOptions {
  /** Reads as undefined, instead of throwing, if the store lacks the module and doesn't build it. */
  readonly optional?: boolean;
  /** Looks into the store at every read, instead of keeping the value. */
  readonly dynamics?: boolean;
  readonly autoResolve?: boolean | InjectResolveMode;
  readonly writable?: boolean;
}

const InjectionToken = Symbol('InjectionToken');
const SingletonToken = Symbol('SingletonToken');

interface Marks {
  readonly [InjectionToken]?: string | symbol;
  readonly [SingletonToken]?: { instance?: object };
}

/** The decorators' records about each class, stored under its prototype. */
const classNotes = new ProtoArrayDataPool<{
  groups: GroupName;
  constructors: readonly Dependency[];
  propertiesOnInit: PropertyKey;
  propertiesAfterInit: PropertyKey;
}>('module-store');

/**
 * Marks a class that `Resolve` can build. A store finds the instance by the class, and also by `name` if there is one.
 * Name and options may also be one object.
 */
export function Injectable<const Dependencies extends readonly Dependency[] = never[]>(
  name?: string | symbol | (InjectableOptions<Dependencies> & { readonly module_name?: string | symbol }),
  options: InjectableOptions<Dependencies> = {},
) {
  const marked = typeof name === 'object' ? name : { ...options, module_name: name };
  return <C extends AnyClass & (abstract new (...args: Arguments<Dependencies>) => unknown)>(
    target: C,
  ): void => {
    const key = marked.module_name ?? Symbol(target.name);
    const marks: Marks = { [InjectionToken]: key, [SingletonToken]: marked.singleton ? {} : undefined };
    Object.assign(target, marks);
    const prototype = target.prototype as object;
    const groups = marked.group === true ? key : marked.group || [];
    for (const group of typeof groups === 'object' ? groups : [groups])
      classNotes.add(prototype, 'groups', group);
    if (marked.dependencies) classNotes.add(prototype, 'constructors', marked.dependencies);
  };
}

/** The types of the constructor's arguments. A value that is looked up by key can have any type. */
type Arguments<Dependencies extends readonly Dependency[]> = {
  -readonly [I in keyof Dependencies]: Argument<Dependencies[I]>;
};
type Argument<D extends Dependency> = D extends Class<infer T> ? T : never;

function moduleName(key: ModuleKey): string | symbol {
  const name = typeof key === 'function' ? (key as Marks)[InjectionToken] : key;
  if (name === undefined) throw new TypeError('module name is undefined');
  return name;
}

const MODULE_MAP = Symbol('module-map');
const MASK_LEVEL = Symbol('mask-level');
const MASK_SELF = Symbol('mask-self');

/** Modules by key. If a store lacks a key, its parent is asked. */
@Injectable(MODULE_MAP)
export class ModuleStroge {
  readonly [Symbol.toStringTag] = 'ModuleStroge';
  private readonly _stroge: Map<string | symbol, unknown>;
  private readonly _groupCollection = new EasyMap<GroupName, Set<object>>(() => new Set());
  private readonly [MASK_LEVEL]: number = 0;
  private readonly [MASK_SELF]: ModuleStroge = this;

  constructor(
    entries?: Iterable<readonly [string | symbol, unknown]>,
    readonly parent?: ModuleStroge,
  ) {
    this._stroge = new Map(entries);
    this.set(MODULE_MAP, this);
  }

  get<T>(key: AnyClass<T>): T | undefined;
  get<T = unknown>(key: ModuleKey): T | undefined;
  get(key: ModuleKey): unknown {
    const name = moduleName(key);
    return this._stroge.has(name) || !this.parent ? this._stroge.get(name) : this.parent.get(name);
  }

  has(key: ModuleKey): boolean {
    return this._stroge.has(moduleName(key)) || !!this.parent?.has(key);
  }

  set(key: ModuleKey, value: unknown): this {
    this._stroge.set(moduleName(key), value);
    return this;
  }

  // Only the store's own entries, without those of its parent

  delete(key: ModuleKey): boolean {
    return this._stroge.delete(moduleName(key));
  }

  clear(): void {
    this._stroge.clear();
  }

  get size(): number {
    return this._stroge.size;
  }

  forEach(callback: (value: unknown, key: string | symbol) => void): void {
    this._stroge.forEach(callback);
  }

  entries() {
    return this._stroge.entries();
  }

  keys() {
    return this._stroge.keys();
  }

  values() {
    return this._stroge.values();
  }

  [Symbol.iterator]() {
    return this._stroge.entries();
  }

  // Masks

  /**
   * Returns a view of this store whose `get` and `has` look into the overlay first. Writing to the view changes the
   * store.
   */
  installMask(overlay: ModuleStroge): ModuleStroge {
    const view: ModuleStroge = Object.create(this, {
      get: {
        value: (key: ModuleKey) =>
          moduleName(key) === MODULE_MAP ? view : (overlay.has(key) ? overlay : this).get(key),
      },
      has: { value: (key: ModuleKey) => overlay.has(key) || this.has(key) },
      [MASK_LEVEL]: { value: this[MASK_LEVEL] + 1 },
      [MASK_SELF]: { value: this },
    });
    return view;
  }

  /** Returns the store or view below the given number of masks. */
  uninstallMask(levels = 1): ModuleStroge {
    return levels > 0 && this[MASK_LEVEL] > 0 ? this[MASK_SELF].uninstallMask(levels - 1) : this;
  }

  // Groups

  groupInsert(group: GroupName, instance: object): void {
    this._groupCollection.forceGet(group).add(instance);
  }

  groupDelete(group: GroupName, instance: object): void {
    this._groupCollection.get(group)?.delete(instance);
  }

  /**
   * Returns the instances that match any of the selectors. A list of groups matches instances that are in all of these
   * groups. A class stands for the list of its groups, and matches nothing if it has none.
   */
  groupGet<T extends object>(...classes: AnyClass<T>[]): Set<T>;
  groupGet(...selectors: (AnyClass | GroupName | readonly GroupName[])[]): Set<object>;
  groupGet(...selectors: (AnyClass | GroupName | readonly GroupName[])[]): Set<object> {
    const members = selectors.flatMap((selector) => {
      if (typeof selector === 'function') return [...this.groupsGet_(groupsOf(selector))];
      return [...this.groupsGet_(typeof selector === 'object' ? selector : [selector])];
    });
    return new Set(members);
  }

  groupsGet_(groups: readonly GroupName[]): Set<object> {
    const [first = [], ...others] = groups.map((group) => this.groupGet_(group));
    return new Set([...first].filter((instance) => others.every((members) => members.has(instance))));
  }

  groupGet_(group: GroupName): Set<object> {
    return new Set([...(this._groupCollection.get(group) ?? []), ...(this.parent?.groupGet_(group) ?? [])]);
  }
}

function groupsOf(target: AnyClass): GroupName[] {
  return [...classNotes.get(target.prototype as object, 'groups')];
}

/** The store that each instance was built in. */
const stores = new WeakMap<object, ModuleStroge>();

/** The stores of the constructors that are running, the innermost last. */
const constructing: ModuleStroge[] = [];

/** Returns the class's singleton or the store's instance. If there is none yet, builds it, after its dependencies. */
export function Resolve<T>(target: Class<T>, store: ModuleStroge = new ModuleStroge()): T {
  const singleton = (target as Marks)[SingletonToken];
  if (!singleton?.instance) return store.get(target) ?? build(target, store);
  store.set(target, singleton.instance);
  return singleton.instance as T;
}

function build<T>(target: Class<T>, store: ModuleStroge): T {
  const [dependencies = []] = classNotes.levels(target.prototype as object, 'constructors').flat();
  const args = dependencies.map((dependency) => findDependency(dependency, target, store));
  constructing.push(store);
  let instance: object & ModuleHooks;
  try {
    instance = new target(...(args as never[])) as object;
  } finally {
    constructing.pop();
  }
  const singleton = (target as Marks)[SingletonToken];
  const groups = groupsOf(target);
  if (singleton) singleton.instance = instance;
  stores.set(instance, store);
  store.set(target, instance);
  for (const group of groups) store.groupInsert(group, instance);
  try {
    instance.ovOnInit?.();
    readProperties(instance, 'propertiesOnInit');
  } catch (error) {
    // Removes the instance: otherwise, the next call would return a module that could not be initialised.
    if (singleton) singleton.instance = undefined;
    store.delete(target);
    for (const group of groups) store.groupDelete(group, instance);
    throw error;
  }
  queueMicrotask(() => instance.ovAfterInit?.());
  queueMicrotask(() => readProperties(instance, 'propertiesAfterInit'));
  return instance as T;
}

function findDependency(dependency: Dependency, target: Class, store: ModuleStroge): unknown {
  if (typeof dependency === 'function') return Resolve(dependency, store);
  const { key, optional = false } = typeof dependency === 'object' ? dependency : { key: dependency };
  if (optional || store.has(key)) return store.get(key);
  throw new ReferenceError(
    `Need Inject Module '${String(moduleName(key))}' in ${String(moduleName(target))}`,
  );
}

/** Reads injected properties, so that the store has their modules; those of the base class first. */
function readProperties(instance: object, moment: 'propertiesOnInit' | 'propertiesAfterInit'): void {
  const levels = classNotes.levels(instance, moment);
  for (const property of levels.reverse().flat()) Reflect.get(instance, property);
}

/**
 * Property decorator: reads the value from the store in which the object was built. Writing the property changes that
 * store, too, but not objects that have already read the value, unless they set `dynamics`. Two classes may inject each
 * other, one of them by its name.
 */
export function Inject(
  target: ModuleKey,
  { optional, dynamics, autoResolve = true, writable = true }: InjectOptions = {},
) {
  // A circular import can leave the class undefined here.
  if (!target) throw new ReferenceError('inject_moudle should not be empty');
  const key = moduleName(target);
  const mode = Number(autoResolve);

  function find(store: ModuleStroge): unknown {
    if (store.has(key)) return store.get(key);
    if (typeof target === 'function' && mode !== InjectResolveMode.NO_RESOLVE)
      return Resolve(target as Class, store);
    if (optional) return undefined;
    throw new ReferenceError(`module of ${String(key)} must been Injected first.`);
  }

  return (prototype: object, property: PropertyKey): void => {
    if (mode > InjectResolveMode.ON_GETTER) {
      if (typeof target !== 'function') {
        throw new TypeError(
          `${String(prototype)} could not resolve prop '${String(property)}', inject_module not an function.`,
        );
      }
      const moment = mode === InjectResolveMode.ON_INIT ? 'propertiesOnInit' : 'propertiesAfterInit';
      classNotes.add(prototype, moment, property);
    }
    const slot = Symbol(String(property));
    Object.defineProperty(prototype, property, {
      configurable: true,
      get(this: Record<symbol, unknown>) {
        return this[slot] ?? keep(this, find(storeOf(this)));
      },
      set: writable
        ? function (this: Record<symbol, unknown>, value: unknown) {
            storeOf(this).set(key, value);
            keep(this, value);
          }
        : undefined,
    });
    function keep(instance: Record<symbol, unknown>, value: unknown): unknown {
      if (!dynamics) instance[slot] = value;
      return value;
    }
  };
}

function storeOf(instance: object): ModuleStroge {
  const store = stores.get(instance) ?? constructing.at(-1);
  if (store) return store;
  const name = instance.constructor.name;
  throw new ReferenceError(`instance of ${name} is not an instance which is created by Resolve`);
}
