/*
 * Tests swaps and price history of the market, and the hours of the limited swap. Both market
 * tests share one store in a temporary folder, so the second begins with the pools as the first
 * left them. The store is closed before its folder is removed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { Market } from './market';
import { Counters, toTexts } from './payments/counters';
import { isStageOpen } from './payments/swap-stages';
import { Store } from './store';

const folder = mkdtempSync(join(tmpdir(), 'market-'));
const store = new Store(folder);
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

test('no pool loses by a swap, not even at old prices', () => {
  const market = new Market(store);
  const counters = new Counters(store);
  // The product of a pool's two amounts shows whether it lost: a swap may raise it but never lower
  // it.
  const products = () =>
    market.pools.map(
      ({ anchorCoinsAmount, quoteCoinsAmount }) => BigInt(anchorCoinsAmount) * BigInt(quoteCoinsAmount),
    );
  const coins = ['RVLN', 'ZUSK', 'PWZ', 'VRLX'];
  let quoted = { ...Object.fromEntries(coins.map((coin) => [coin, market.price(coin)])) };
  let [taken, refused] = [0, 0];
  for (let n = 0; n < 600; n++) {
    // Quotes are renewed only every 20 rounds, so the swaps between use prices that earlier swaps
    // have already moved.
    if (n % 20 === 0) quoted = Object.fromEntries(coins.map((coin) => [coin, market.price(coin)]));
    // The offset is 1, 2 or 3, so a coin is never swapped for itself. For n = 5 this is ZUSK to
    // RVLN.
    const [from, to] = [coins[n % 4], coins[(n + 1 + (n % 3)) % 4]];
    const before = products();
    const amount = BigInt((n * 7919) % 5000) * 10n ** 8n + 1n;
    try {
      const { gain, changes } = market.exchange(from, to, amount, { paid: quoted[from], got: quoted[to] });
      expect(gain).toBeGreaterThan(0n);
      // `exchange` only calculates; the pools change here.
      counters.change(toTexts(changes), 1n);
      taken++;
    } catch {
      refused++;
    }
    products().forEach((product, i) => expect(product).toBeGreaterThanOrEqual(before[i]));
  }
  expect(taken).toBeGreaterThan(100);
  expect(refused).toBeGreaterThan(10);
});

test('the price history ends at the current price, and its past does not change', () => {
  const market = new Market(store);
  const [{ poolId }] = market.pools;
  const now = Date.now();
  const day = 86_400_000;
  const year = market.candles(poolId, now - 365 * day, now, day);
  expect(year.length).toBeGreaterThan(364);
  expect(year.every(({ price }) => Number(price) > 0)).toBe(true);
  // The new price is stored under the current hour. A candle uses only entries from before its own
  // time, and the latest day boundary is not after the start of this hour, so only the final entry
  // changes.
  market.setPrice('RVLN', '0.03');
  const later = market.candles(poolId, now - 365 * day, now, day);
  expect(later.at(-1)!.price).toBe('0.03000000');
  expect(later.slice(0, -1)).toEqual(year.slice(0, -1));
});

// The opening minute counts as open and the closing one does not. The evening window runs past
// midnight, from 21:00 to 01:00.
test.each([
  ['08:59', false],
  ['09:00', true],
  ['12:59', true],
  ['13:00', false],
  ['21:00', true],
  ['23:59', true],
  ['00:59', true],
  ['01:00', false],
])('at %s in UTC+8 the limited swap is open: %s', (time, isOpen) => {
  expect(isStageOpen(new Date(`2027-03-05T${time}:00+08:00`).getTime())).toBe(isOpen);
});
