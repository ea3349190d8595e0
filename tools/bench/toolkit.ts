/*
 * Compares three small helpers, for modules, events and fractions, with the plain JavaScript that
 * does the same. The modules, handlers and fractions are set up once, so the rows time only their
 * use.
 */
import { EventEmitter } from '#toolkit/emitters';
import { multiplyFractions, toFraction } from '#toolkit/exact-numbers';
import { Injectable, ModuleStroge, Resolve } from '#toolkit/module-store';
import type { BenchRow } from './bench-row';

/** A single call takes only nanoseconds, which is too short to measure. */
function thousandTimes(call: () => void): () => void {
  return () => {
    // The printed time is for 1000 calls, so 5 µs mean 5 ns for each, loop included.
    for (let i = 0; i < 1000; i++) call();
  };
}

@Injectable('service')
class Service {}

const store = new ModuleStroge();
// Resolves once before the measuring, so that the row doesn't include the making of the instance.
Resolve(Service, store);
const instances = new Map<unknown, unknown>([[Service, new Service()]]);

const total = { sum: 0 };
const add = (value: number) => {
  total.sum += value;
};
const emitter = new EventEmitter<{ add: [number] }>();
emitter.on('add', add);
const handlers = new Map([['add', new Set([add])]]);

/**
 * Their product is 370,370,367 / 10^11, from 123,456,789 * 3 and 10^8 * 1000.
 */
const [a, b] = [toFraction(123_456_789n, 10n ** 8n), toFraction(3n, 1000n)];

export const rows: readonly BenchRow[] = [
  {
    name: 'Resolve of a module that is there / Map.get',
    ours: thousandTimes(() => Resolve(Service, store)),
    bare: thousandTimes(() => instances.get(Service)),
    atMost: 3,
  },
  {
    name: 'emit to one handler / loop over a Set',
    ours: thousandTimes(() => emitter.emit('add', 1)),
    bare: thousandTimes(() => handlers.get('add')?.forEach((handler) => handler(1))),
    atMost: 4,
  },
  {
    name: 'product of two fractions / of their members',
    ours: thousandTimes(() => multiplyFractions(a, b)),
    bare: thousandTimes(() => ({
      numerator: a.numerator * b.numerator,
      denominator: a.denominator * b.denominator,
    })),
    atMost: 1.5,
  },
];
