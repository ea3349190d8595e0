/*
 * Checks how a line of flags is read, which callbacks run when flags are applied, and how a flag's
 * value gets into a built class. Each test resolves a new helper with its own store, while the
 * `setParam` mock is shared; the last test alone triggers it.
 */
import { describe, expect, it, vi } from 'vitest';
import { FLAG_VALUE, flagsHelper, type FlagValue } from './flags';
import { Injectable, ModuleStroge, Resolve } from './module-store';

const setParam = vi.fn();
const create = () => Resolve(flagsHelper, new ModuleStroge([['flagParamStack', { setParam }]]));

it.each<[line: string, flags: [string, FlagValue][]]>([
  [
    "a b=2 c='x y' d=false",
    [
      ['a', true],
      ['b', 2],
      ['c', 'x y'],
      ['d', false],
    ],
  ],
  [
    'a=1 b a=2',
    [
      ['b', true],
      ['a', 2],
    ],
  ],
  [
    'a=1.5 b=1.50 c=010 d=1e3 e=NaN f="7" g=Enabled h=x=y',
    [
      ['a', 1.5],
      ['b', '1.50'],
      ['c', '010'],
      ['d', '1e3'],
      ['e', 'NaN'],
      ['f', '7'],
      ['g', true],
      ['h', 'x=y'],
    ],
  ],
])('reads %s', (line, flags) => {
  // Spreading the map also compares the order: 'a=1 b a=2' puts a last, because the duplicate is
  // deleted before it is set.
  expect([...create().parse(line)]).toEqual(flags);
});

it('parses the value of a registered flag by its type', () => {
  const flags = create();
  flags.registerNumberFlag('n');
  flags.registerStringFlag('s');
  flags.registerBooleanFlag('b');
  // `parseFloat` stops at 'px', and '0' is none of the words for false, so b is on.
  expect([...flags.parse('n=12px s=false b=0').values()]).toEqual([12, 'false', true]);
  expect(flags.parse('n=abc').get('n')).toBeUndefined();
  expect(() => flags.registerStringFlag('n')).toThrow('Duplicate registration string flag: n.');
  expect(() => flags.parse("'a b'=1")).toThrow("Flags format error: 'a b' is invilde.");
});

describe('applied flags', () => {
  it('call the callbacks of registered flags', () => {
    const flags = create();
    const [onEnable, onDisable] = [vi.fn(), vi.fn()];
    flags.registerBooleanFlag('a', onEnable, onDisable);
    flags.applyFlags('a other="x y" none=false');
    // Unregistered flags are stored without callbacks, so 'none=false' still counts as present,
    // whereas setting 'other' on its own is refused.
    expect([flags.getApplyedFlags(), flags.hasFlag('none'), flags.setFlagValue('other', 1)]).toEqual([
      'a=true other="x y" none=false',
      true,
      false,
    ]);
    flags.setFlagValue('a', false);
    expect([onEnable.mock.calls, onDisable.mock.calls.length, flags.hasFlag('a')]).toEqual([
      [[true]],
      1,
      false,
    ]);
  });

  it('build a class that can inject the value', () => {
    @Injectable('built', { dependencies: [FLAG_VALUE] })
    class Built {
      constructor(readonly value: FlagValue) {}
    }
    const flags = create();
    flags.registerInjectionFlag('inject', Built, 'number');
    flags.applyFlags('inject=3');
    flags.applyFlags('inject=4');
    expect(setParam.mock.calls).toEqual([3, 4].map((value) => [expect.objectContaining({ value }), value]));
    // The value lives in a mask laid over the store for one build, so the store itself doesn't
    // hold the key.
    expect(flags.moduleMap.has(FLAG_VALUE)).toBe(false);
  });
});
