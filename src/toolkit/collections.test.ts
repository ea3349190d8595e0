import { describe, expect, it, vi } from 'vitest';
import { EasyMap, EasySet, EasyWeakMap, TypedMap, TypedSet } from './collections';

describe('EasyMap', () => {
  it('creates a missing value once, by the given creator or its own', () => {
    const creater = vi.fn((key: string): string | undefined => key.toUpperCase());
    const map = new EasyMap(creater);
    expect([
      map.forceGet('a'),
      map.forceGet('a'),
      map.forceGet('b', () => undefined),
      map.forceGet('b'),
    ]).toEqual(['A', 'A', undefined, undefined]);
    expect(creater).toHaveBeenCalledExactlyOnceWith('a', 'a');
    expect(() =>
      map.forceGet('c', () => {
        throw new Error('no');
      }),
    ).toThrow('no');
    expect([...map.keys()]).toEqual(['a', 'b']);
  });

  it('transforms the keys of callers, and reports each removal', () => {
    const afterDelete = vi.fn();
    const map = EasyMap.from<string, number>({
      transformKey: (key) => key.toLowerCase(),
      entries: [['x', 0]],
      afterDelete,
    });
    map.trySet('A', 1);
    expect([map.tryGet('a'), map.tryHas('X'), map.get('A')]).toEqual([1, true, undefined]);
    expect([map.tryDelete('A'), map.tryDelete('A')]).toEqual([true, false]);
    map.clear();
    expect(afterDelete.mock.calls).toEqual([['a']]);
  });

  it('exists as a weak map and as a set, too', () => {
    const owner = {};
    const weak = new EasyWeakMap((key: object) => [key]);
    expect(weak.forceGet(owner)).toBe(weak.get(owner));
    const afterDelete = vi.fn();
    const set = EasySet.from<string>({ transformKey: (value) => value.trim(), afterDelete });
    set.tryAdd(' a ').delete('a');
    expect([afterDelete.mock.calls, set.size, String(weak), String(set)]).toEqual([
      [['a']],
      0,
      '[object EasyWeakMap]',
      '[object EasySet]',
    ]);
  });
});

it('a TypedSet writes its changes to the list, and adds no duplicates', () => {
  const list = ['b', 'a', 'b'];
  const set = new TypedSet(list);
  expect([set.add('a').add('c').size, set.delete('b'), set.delete('x')]).toEqual([3, true, false]);
  expect([[...set], list]).toEqual([
    ['a', 'c'],
    ['a', 'b', 'c'],
  ]);
  set.clear();
  expect([set.size, list]).toEqual([0, []]);
});

describe('TypedMap', () => {
  const numbers = { decode: Number, encode: String };

  it('decodes values, and writes changes to the record, encoded', () => {
    const record: Record<string, string> = { a: '1' };
    const map = new TypedMap(record, numbers);
    const { get } = map;
    map.set('b', 2);
    expect([get('a'), record, map.toObject()]).toEqual([1, { a: '1', b: '2' }, { a: 1, b: 2 }]);
    record.late = '3';
    expect([map.delete('late'), map.delete('a'), record]).toEqual([false, true, { b: '2', late: '3' }]);
    map.clear();
    expect([map.size, record]).toEqual([0, {}]);
  });

  it('accepts any text as a key, even "__proto__"', () => {
    const record = JSON.parse('{"__proto__": "1"}') as Record<string, string>;
    const map = new TypedMap(record, numbers);
    map.set('__proto__', 2).set('constructor', 3);
    expect(JSON.stringify(record)).toBe('{"__proto__":"2","constructor":"3"}');
    expect(JSON.stringify(map)).toBe('{"__proto__":2,"constructor":3}');
    expect(Object.getPrototypeOf(record)).toBe(Object.prototype);
    map.delete('__proto__');
    expect(Object.keys(record)).toEqual(['constructor']);
  });

  it('calls toJSON of its values', () => {
    const map = new TypedMap({ date: new Date(0), text: 'x' as unknown });
    expect(map.toJSON()).toEqual({ date: '1970-01-01T00:00:00.000Z', text: 'x' });
  });
});
