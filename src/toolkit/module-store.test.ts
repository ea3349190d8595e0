import { describe, expect, it, vi } from 'vitest';
import { Inject, InjectResolveMode, Injectable, ModuleStroge, Resolve } from './module-store';

const log: string[] = [];

@Injectable('base', { group: true, dependencies: [ModuleStroge, 'x', { key: 'y', optional: true }] })
class Base {
  constructor(
    readonly store: ModuleStroge,
    readonly x: number,
    readonly y?: number,
  ) {}
}

@Injectable('derived', { group: ['extra'] })
class Derived extends Base {}

@Injectable('single', { singleton: true, group: 'singles' })
class Single {
  ovOnInit() {
    log.push('single');
  }
}

describe('Resolve', () => {
  it('builds a class once per store, and a child store sees what its ancestors have', () => {
    const parent = new ModuleStroge([['x', 1]]);
    const [child, sibling] = [new ModuleStroge([], parent), new ModuleStroge([['y', 2]], parent)];
    const base = Resolve(Base, child);
    expect(base).toMatchObject({ store: child, x: 1, y: undefined });
    expect(Resolve(Base, child)).toBe(base);
    expect(Resolve(Base, sibling)).toMatchObject({ store: sibling, y: 2 });
    expect(parent.has(Base)).toBe(false);
    const derived = Resolve(Derived, parent);
    expect(Resolve(Derived, child)).toBe(derived);
  });

  it('names the module that is missing', () => {
    expect(() => Resolve(Derived)).toThrow(new ReferenceError("Need Inject Module 'x' in derived"));
  });

  it('makes a singleton once for all stores', () => {
    const [first, second] = [new ModuleStroge(), new ModuleStroge()];
    const single = Resolve(Single, first);
    expect(Resolve(Single, second)).toBe(single);
    expect(second.get(Single)).toBe(single);
    expect(log.splice(0)).toEqual(['single']);
    expect([first, second].map((store) => store.groupGet('singles').size)).toEqual([1, 0]);
  });

  it('forgets an instance whose ovOnInit fails, and builds a new one at the next call', () => {
    let ready = false;
    @Injectable({ module_name: 'fragile', group: true, singleton: true })
    class Fragile {
      ovOnInit() {
        if (!ready) throw new Error('not ready');
      }
    }
    const store = new ModuleStroge();
    expect(() => Resolve(Fragile, store)).toThrow('not ready');
    expect([store.has(Fragile), store.groupGet(Fragile).size]).toEqual([false, 0]);
    ready = true;
    expect(Resolve(Fragile, store)).toBeInstanceOf(Fragile);
  });

  it('runs the hooks and builds the injected properties in order', async () => {
    @Injectable()
    class Part {
      constructor() {
        log.push('part');
      }
    }
    @Injectable()
    class LatePart extends Part {}
    @Injectable()
    class Whole {
      @Inject(LatePart, { autoResolve: InjectResolveMode.AFTER_INIT }) late!: LatePart;
      @Inject(Part, { autoResolve: InjectResolveMode.ON_INIT }) part!: Part;
      ovOnInit() {
        log.push('onInit');
      }
      ovAfterInit() {
        log.push('afterInit');
      }
    }
    Resolve(Whole);
    expect(log.splice(0)).toEqual(['onInit', 'part']);
    await Promise.resolve();
    await Promise.resolve();
    expect(log.splice(0)).toEqual(['afterInit', 'part']);
  });
});

describe('groups', () => {
  it('can be searched by name, by several names and by class, in parent stores too', () => {
    const parent = new ModuleStroge([['x', 1]]);
    const child = new ModuleStroge([], parent);
    const [base, derived] = [Resolve(Base, parent), Resolve(Derived, child)];
    expect([...child.groupGet(Base)]).toEqual([derived, base]);
    expect([...child.groupGet(Derived)]).toEqual([derived]);
    expect([...child.groupGet(['base', 'extra'])]).toEqual([derived]);
    expect(child.groupGet('base', 'extra').size).toBe(2);
    expect([child.groupGet().size, child.groupGet('none').size, parent.groupGet('extra').size]).toEqual([
      0, 0, 0,
    ]);
  });
});

describe('masks', () => {
  it('hide entries in the view only, and pass writes on to the store', () => {
    const store = new ModuleStroge([['x', 1]]);
    const view = store.installMask(new ModuleStroge([['x', 2]]));
    const base = Resolve(Base, view);
    expect([base.x, base.store, store.get('x'), store.get(Base)]).toEqual([2, view, 1, base]);
    const second = view.installMask(new ModuleStroge([['y', 3]]));
    expect([second.get('x'), second.get('y'), view.has('y')]).toEqual([2, 3, false]);
    expect([
      second.uninstallMask(),
      second.uninstallMask(2),
      second.uninstallMask(5),
      store.uninstallMask(),
    ]).toEqual([view, store, store, store]);
  });
});

describe('Inject', () => {
  @Injectable()
  class Reader {
    @Inject('limit') limit!: number;
    @Inject('limit', { dynamics: true, writable: false }) current!: number;
    @Inject('none', { optional: true }) none?: number;
    @Inject('none') missing!: number;
    @Inject(Single, { autoResolve: false }) single!: Single;
  }

  it('keeps the first value, or follows the store if `dynamics` is set', () => {
    const store = new ModuleStroge([['limit', 1]]);
    const reader = Resolve(Reader, store);
    expect([reader.limit, reader.current, reader.none]).toEqual([1, 1, undefined]);
    store.set('limit', 2);
    expect([reader.limit, reader.current]).toEqual([1, 2]);
    reader.limit = 3;
    expect([reader.limit, reader.current, store.get('limit')]).toEqual([3, 3, 3]);
    expect(() => (reader.current = 4)).toThrow(TypeError);
    expect(() => reader.missing).toThrow(new ReferenceError('module of none must been Injected first.'));
    expect(() => reader.single).toThrow('module of single must been Injected first.');
    expect(() => new Reader().limit).toThrow(
      'instance of Reader is not an instance which is created by Resolve',
    );
  });

  it('lets two classes inject each other, even in a constructor', () => {
    const partner = vi.fn();
    @Injectable('left')
    class Left {
      @Inject('right') right!: object;
    }
    @Injectable('right')
    class Right {
      @Inject(Left) left!: Left;
      constructor() {
        partner(this.left);
      }
    }
    const right = Resolve(Right);
    expect(partner).toHaveBeenCalledWith(right.left);
    expect(right.left.right).toBe(right);
  });

  it('refuses an undefined target, an unmarked class, and building by a name', () => {
    const Missing = undefined as unknown as string; // what a circular import gives
    expect(() => Inject(Missing)).toThrow('inject_moudle should not be empty');
    expect(() => Inject(class {})).toThrow('module name is undefined');
    expect(() => Inject('key', { autoResolve: InjectResolveMode.ON_INIT })({}, 'p')).toThrow(
      "[object Object] could not resolve prop 'p', inject_module not an function.",
    );
  });
});
