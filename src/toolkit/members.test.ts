import { describe, expect, it, vi } from 'vitest';
import { ProtoArrayDataPool, bind, cacheGetter, clearCacheGetters } from './members';

class Base {
  runs = 0;
  label = 'base';

  @bind
  greet(): string {
    return `hello from ${this.label}`;
  }

  @cacheGetter
  get total(): number {
    return ++this.runs;
  }

  @cacheGetter
  get both(): number {
    return ++this.runs;
  }
  set both(_value: number) {}
}

class Derived extends Base {
  override label = 'derived';

  override greet(): string {
    return super.greet().toUpperCase();
  }

  @cacheGetter
  override get total(): number {
    return super.total + 100;
  }
}

describe('bind', () => {
  it('binds a method once per object, so that it can be called without the object', () => {
    const [first, second] = [new Base(), new Base()];
    second.label = 'second';
    const { greet } = first;
    expect(first.greet).toBe(greet);
    expect(second.greet).not.toBe(greet);
    expect([greet(), (0, second.greet)()]).toEqual(['hello from base', 'hello from second']);
    expect(Object.keys(first)).not.toContain('greet');
  });

  it('keeps an override that calls its base method', () => {
    const object = new Derived();
    expect([object.greet(), object.greet()]).toEqual(Array(2).fill('HELLO FROM DERIVED'));
  });

  it('binds nothing to a prototype', () => {
    expect(Base.prototype.greet).toBe(Base.prototype.greet);
    expect(new Base().greet()).toBe('hello from base');
  });

  it('refuses a member that is no method', () => {
    expect(() => bind({}, 'size', { get: () => 1 })).toThrow(
      new TypeError('Only methods can be decorated with @bind. <size> is not a method!'),
    );
  });
});

describe('cacheGetter', () => {
  it('computes once per object, and again after `clearCacheGetters`', () => {
    const object = new Base();
    clearCacheGetters(object);
    expect([object.total, object.total, new Base().total]).toEqual([1, 1, 1]);
    clearCacheGetters(object);
    expect([object.total, object.total]).toEqual([2, 2]);
  });

  it('keeps the cached value when a setter runs', () => {
    const object = new Base();
    expect(object.both).toBe(1);
    object.both = 7;
    expect(object.both).toBe(1);
    clearCacheGetters(object);
    expect(object.both).toBe(2);
  });

  it('caches the value of an override and its base value separately', () => {
    const object = new Derived();
    expect([object.total, object.total, object.runs]).toEqual([101, 101, 1]);
    clearCacheGetters(object);
    expect(object.total).toBe(102);
  });

  it('works for frozen objects and for static getters', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    class Counter {
      static runs = 0;
      @cacheGetter static get next() {
        return ++Counter.runs;
      }
      @cacheGetter get five() {
        return Number('5');
      }
    }
    expect(Object.freeze(new Counter()).five).toBe(5);
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
    expect([Counter.next, Counter.next]).toEqual([1, 1]);
    clearCacheGetters(Counter);
    expect(Counter.next).toBe(2);
  });

  it('refuses a member without getter', () => {
    expect(() => cacheGetter({}, 'size', { value: 1 })).toThrow('property size must has an getter function.');
  });
});

it('a data pool also finds the items of ancestors, the nearest first', () => {
  const { add, get, remove, PA_ID_KEY } = new ProtoArrayDataPool<{ c: number }>('p');
  add(Base.prototype, 'c', 1);
  add(Derived.prototype, 'c', 2);
  const object = new Derived();
  expect([...get(object, 'c')]).toEqual([2, 1]);
  expect([...get(Base.prototype, 'c')]).toEqual([1]);
  remove(object, 'c', 1); // the instance itself has no items, so the search ends there
  expect(get(object, 'c').size).toBe(2);
  remove(Derived.prototype, 'c', 1);
  expect([...get(object, 'c')]).toEqual([2]);
  expect(String(Reflect.get(Derived.prototype, PA_ID_KEY))).toBe('Symbol(@PAID:p#1)');
});
