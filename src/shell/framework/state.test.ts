/*
 * Checks how the decorated members of an owner track their values, without drawing any template. A
 * computed signal stands in for a view: it reads a member and runs again only after a signal that
 * it has read changes, so counting its runs counts the redraws. The cases go from replaced values,
 * through writes inside a value, to subjects and form controls, which must be let go when their
 * owner ends.
 */
import '@angular/compiler';
import { computed } from '@angular/core';
import { FormControl } from '@angular/forms';
import { BehaviorSubject } from 'rxjs';
import { expect, test } from 'vitest';
import { runLifecycleHooks } from './lifecycle';
import { State, States } from './state';

class Owner {
  isDestroyed = false;
  @State() plain: unknown = 'initial';
  @States() deep: unknown;
  @States(1) shallow: unknown;
  private inner = 1;
  @State() greet(): string {
    return `hello ${this.inner}`;
  }
  /**
   * The slot calls this getter at each read; a write runs the setter below and then counts as a
   * change. Writing 10 stores 5 in `inner`, and reading gives 10 again.
   */
  @State() get doubled(): number {
    return this.inner * 2;
  }
  set doubled(value: number) {
    this.inner = value / 2;
  }
  ngOnDestroy(): void {
    this.isDestroyed = true;
    runLifecycleHooks(this, 'ngOnDestroy');
  }
}

/** Tells how often a template that shows the member would be drawn again. */
function watch(
  owner: Owner,
  member: 'plain' | 'deep' | 'shallow' | 'doubled',
): (change: () => void) => number {
  let draws = 0;
  const template = computed(() => {
    draws++;
    return JSON.stringify(owner[member]) + draws;
  });
  return (change) => {
    // Draws whatever is outstanding, so that only the change counts. The second call runs the
    // template once at most, however many writes were made: `push` sets an element and the length,
    // and still counts 1.
    template();
    const before = draws;
    change();
    template();
    return draws - before;
  };
}

test('a method stays callable', () => expect(new Owner().greet()).toBe('hello 1'));

test('a write redraws the views that show the member, and no others', () => {
  const [owner, other] = [new Owner(), new Owner()];
  const redraws = watch(owner, 'plain');
  expect(redraws(() => (owner.plain = 'new'))).toBe(1);
  expect(redraws(() => (owner.plain = 'new'))).toBe(0);
  expect(redraws(() => (other.plain = 'newer'))).toBe(0);
  expect([owner.plain, other.plain]).toEqual(['new', 'newer']);
  expect(watch(owner, 'doubled')(() => (owner.doubled = 10))).toBe(1);
  expect(owner.doubled).toBe(10);
});

interface Wallet {
  name: string;
  assets: string[];
  balance: { amount: string };
  byChain: Map<string, string>;
}
const wallet = (): Wallet => ({
  name: 'main',
  assets: ['RVLN'],
  balance: { amount: '1' },
  byChain: new Map([['Ravelin', 'b1']]),
});

// With depth 1 only the record itself is behind a proxy; `balance`, `assets` and `byChain` come
// back bare, so writes in them go unseen. Reading must give 0, although `values` passes through
// the same wrapper as `set`.
test.each<[what: string, change: (shown: Wallet) => void, inDeep: number, inShallow: number]>([
  ['a member', (shown) => (shown.name = 'other'), 1, 1],
  ['a nested member', (shown) => (shown.balance.amount = '2'), 1, 0],
  ['a list', (shown) => shown.assets.push('CLQ'), 1, 0],
  ['a map', (shown) => shown.byChain.set('Tron', 'T1'), 1, 0],
  ['a removed member', (shown) => delete (shown as Partial<Wallet>).name, 1, 1],
  ['reading', (shown) => [...shown.byChain.values(), shown.assets.map(String), shown.byChain.size], 0, 0],
])('writes inside a value redraw views down to the given depth: %s', (_, change, inDeep, inShallow) => {
  const owner = new Owner();
  owner.deep = wallet();
  owner.shallow = wallet();
  expect(watch(owner, 'deep')(() => change(owner.deep as Wallet))).toBe(inDeep);
  expect(watch(owner, 'shallow')(() => change(owner.shallow as Wallet))).toBe(inShallow);
});

test('a watched value can be found in its list, stored, and written back', () => {
  const owner = new Owner();
  const source = wallet();
  const asset = { symbol: 'RVLN' };
  owner.deep = [asset, source];
  expect((owner.deep as unknown[]).indexOf(asset)).toBe(0);
  owner.deep = source;
  expect(owner.deep).toBe(owner.deep);
  expect(() => structuredClone((owner.deep as Wallet).valueOf())).not.toThrow();
  const redraws = watch(owner, 'deep');
  // The value read is a proxy, but the slot looks up its source, finds it stored already and
  // changes nothing.
  expect(redraws(() => (owner.deep = owner.deep))).toBe(0);
  const made = new Date();
  owner.deep = { made, frozen: Object.freeze({ a: 1 }) };
  // `getTime` needs the real Date; called on a proxy it would throw.
  expect((owner.deep as { made: Date }).made.getTime()).toBe(made.getTime());
});

test('subjects and form controls redraw their owners until the owners are destroyed', () => {
  const [owner, other] = [new Owner(), new Owner()];
  const amounts$ = new BehaviorSubject(1);
  owner.plain = other.plain = amounts$;
  const redraws = (of: Owner) => {
    let draws = 0;
    const template = computed(() => ((of.plain as BehaviorSubject<number>).value, ++draws));
    return (change: () => void) => (template(), change(), template(), draws);
  };
  const [inOwner, inOther] = [redraws(owner), redraws(other)];
  // The first draw happens inside this call, so 2 means one draw and one redraw.
  expect(inOwner(() => amounts$.next(2))).toBe(2);
  expect(inOther(() => amounts$.next(3))).toBe(2);
  owner.ngOnDestroy();
  other.plain = 'something else';
  // A replaced subject is let go at the next read, not at the write.
  void other.plain;
  expect(amounts$.observed).toBe(false);

  const control = new FormControl('');
  const page = new Owner();
  page.plain = control;
  let draws = 0;
  const template = computed(() => (page.plain, ++draws));
  template();
  control.markAsPending();
  expect(template()).toBe(2);
});
