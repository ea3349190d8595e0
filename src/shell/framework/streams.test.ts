/*
 * Checks what listeners see before and after a key is given back, using one log that keeps the
 * order of arrival.
 */
import { Subject } from 'rxjs';
import { expect, it } from 'vitest';
import { RefCountedSource } from './streams';

it('ends the streams of a key that is given back, and no others', () => {
  const source = new Subject<number>();
  const lent = new RefCountedSource<string, number>(source);
  const seen: unknown[] = [];
  const listen = (key: string) =>
    lent.ref(key).subscribe({ next: (value) => seen.push([key, value]), complete: () => seen.push(key) });
  expect(lent.ref('a')).toBe(lent.ref('a'));
  ['a', 'a', 'b'].forEach(listen);
  source.next(1);
  expect([lent.unref('a'), lent.unref('a'), lent.unref('c')]).toEqual([true, false, false]);
  source.next(2);
  listen('a');
  source.next(3);
  // Key `a` is lent anew after its end; this listener subscribed after `b`, so `b` hears 3 first.
  expect(seen).toEqual([['a', 1], ['a', 1], ['b', 1], 'a', 'a', ['b', 2], ['b', 3], ['a', 3]]);
});
