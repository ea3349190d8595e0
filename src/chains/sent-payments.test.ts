/*
 * Checks which question the store raises before a new payment, given what became of earlier ones.
 * Each case records payments through the real store on top of an in-memory wallet, then asks about
 * a new payment while a fake chain shows the earlier ones at set times. Time is faked throughout,
 * because the store looks again every second, for five seconds, before it reports a payment. The
 * two tables cover payments without and with a nonce, and the tests after them cover settled
 * arrivals, passing days and a changed clock.
 */
import '@angular/localize/init';
import { beforeEach, expect, test, vi } from 'vitest';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { SentPayment } from '#wallet/stores/wallet-records';
import { rootInjector } from '#wallet/testing/root-injector';
import type { DeliveryState, EarlierPayment } from './chain-contract';
import { SentPaymentStore } from './sent-payments';

/**
 * The arguments of one `note` call. A `txId` that occurs twice updates its first record in place,
 * or removes it if the state is 'replaced'.
 */
type Sent = readonly [txId: string, receiver: string, state: DeliveryState, nonce?: string];
type Earlier = EarlierPayment | undefined;
/**
 * As long as the store doubts a refusal, so that two steps of half a day reach the end of that
 * time.
 */
const DAY = 24 * 3_600_000;

beforeEach(() => {
  // The clock must be fake before `phoneThat` reads its start time. Vitest runs the returned
  // function after each test.
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

/** A phone that has sent payments, and a chain that shows those in `shown` after the given milliseconds. */
async function phoneThat(sent: readonly Sent[], shown: Record<string, number>) {
  const start = Date.now();
  let sentPayments: readonly SentPayment[] = [];
  const walletStore = {
    getPublicAddressInfo: async () => ({ sentPayments }),
    // Reads and writes without an await in between, so notes made at the same time can't overwrite
    // each other and are stored in the order of `sent`.
    updateSentPayments: async (
      _: string,
      change: (known: readonly SentPayment[]) => readonly SentPayment[],
    ) => void (sentPayments = change(sentPayments)),
  };
  const payments = rootInjector({ provide: WalletDataStorageService, useValue: walletStore }).get(
    SentPaymentStore,
  );
  const isShown = async (txId: string) => {
    // A payment without an entry in `shown` makes the request fail, which the store treats as not
    // shown.
    if (txId in shown) return Date.now() - start >= shown[txId]!;
    throw new Error('time out');
  };
  // Record all payments at the same time, as several windows would.
  await Promise.all(
    sent.map(([txId, receiver, state, nonce]) => payments.note('Tron-me', { txId, receiver, nonce }, state)),
  );
  // The new payment is only asked about, not recorded, so the same phone can be asked repeatedly.
  // Between questions, only the clock and the arrivals that the store has settled make a
  // difference.
  return async (receiver: string, nonce?: string): Promise<Earlier> => {
    const answer = payments.earlierPayment('Tron-me', { txId: 'new', receiver, nonce }, isShown);
    // The store sleeps between its looks, and only this call moves the fake clock. Awaiting the
    // answer first would never end.
    await vi.runAllTimersAsync();
    return answer;
  };
}
/**
 * `soon` is less than the five seconds that the store waits, so the look after three seconds finds
 * the payment. No elapsed time reaches `Infinity`.
 */
const [now, soon, never] = [0, 3000, Infinity];

// In the case "that the user has repeated", taking payment 2 to Bob marks payment 1 as asked
// about. Payment 1 is shown nowhere, so it raises no question, and payment 2 is shown and known as
// taken: the result is undefined. If payment 1 is shown as well, it is reported as 'arrived',
// because its own answer never came.
test.each<[string, readonly Sent[], shown: Record<string, number>, asked: Earlier]>([
  ['that the chain shows', [['1', 'Bob', 'taken']], { 1: now }, undefined],
  ['that the chain shows late', [['1', 'Bob', 'taken']], { 1: soon }, undefined],
  ['that was taken and is shown nowhere', [['1', 'Bob', 'taken']], { 1: never }, 'open'],
  ['that was taken while the history is out of order', [['1', 'Bob', 'taken']], {}, 'open'],
  ['that was refused', [['1', 'Bob', 'refused']], { 1: never }, 'open'],
  ['that was refused, and made', [['1', 'Bob', 'refused']], { 1: now }, 'arrived'],
  ['that nobody answered', [['1', 'Bob', 'unknown']], { 1: never }, 'open'],
  ['to the same address in other letters', [['1', 'BOB', 'taken']], { 1: never }, 'open'],
  ['to the same address, written with "0x"', [['1', '0xBob', 'taken']], { 1: never }, 'open'],
  ['that another app has sent', [['1', 'Bob', 'handedOver']], { 1: soon }, undefined],
  ['that another app has, but did not send', [['1', 'Bob', 'handedOver']], { 1: never }, 'open'],
  ['to somebody else that nobody answered', [['1', 'Carol', 'unknown']], { 1: never }, 'openElsewhere'],
  ['to somebody else that was refused', [['1', 'Carol', 'refused']], { 1: never }, undefined],
  ['to somebody else that was taken', [['1', 'Carol', 'taken']], { 1: never }, undefined],
  [
    'to the last of many receivers',
    [...Array.from({ length: 50 }, (_, n) => [`${n}`, `${n}`, 'taken'] as const), ['50', 'Bob', 'taken']],
    { 50: never },
    'open',
  ],
  [
    'that came before one to somebody else',
    [
      ['1', 'Bob', 'unknown'],
      ['2', 'Carol', 'taken'],
    ],
    { 1: never, 2: now },
    'open',
  ],
  [
    'that the user has repeated',
    [
      ['1', 'Bob', 'unknown'],
      ['2', 'Bob', 'taken'],
    ],
    { 1: never, 2: now },
    undefined,
  ],
  [
    'that the user has repeated, and that arrives as well',
    [
      ['1', 'Bob', 'unknown'],
      ['2', 'Bob', 'taken'],
    ],
    { 1: now, 2: now },
    'arrived',
  ],
  [
    'that was made after all, and one that nobody answered',
    [
      ['1', 'Bob', 'refused'],
      ['2', 'Bob', 'unknown'],
    ],
    { 1: now, 2: never },
    'arrived',
  ],
  [
    'to somebody else that nobody answered, though an earlier one has been answered since',
    [
      ['1', 'Dan', 'unknown'],
      ['2', 'Carol', 'unknown'],
      ['1', 'Dan', 'taken'],
    ],
    { 1: now, 2: never },
    'openElsewhere',
  ],
  [
    'for an order that was taken',
    [
      ['1', 'Bob', 'unknown'],
      ['1', 'Bob', 'ordered'],
    ],
    { 1: never },
    undefined,
  ],
  [
    'to somebody else, and an order that was taken',
    [
      ['1', 'Carol', 'unknown'],
      ['2', 'Bob', 'ordered'],
    ],
    { 1: never, 2: never },
    undefined,
  ],
])('asks the right question after a payment %s', async (_, sent, shown, asked) => {
  expect(await (await phoneThat(sent, shown))('Bob')).toBe(asked);
});

// The new payment has nonce '6', so an earlier one with '6' can't be carried out beside it and
// raises no question. Earlier payments that share nonce '5' compete with each other: once the
// chain shows Carol's, Bob's can no longer arrive. While neither is shown, both may still come,
// and Bob's 'open' takes precedence over Carol's 'openElsewhere'.
test.each<[string, readonly Sent[], shown: Record<string, number>, asked: Earlier]>([
  ['whose nonce the new one takes', [['1', 'Bob', 'unknown', '6']], { 1: never }, undefined],
  [
    'whose nonce was used',
    [
      ['2', 'Carol', 'taken', '5'],
      ['1', 'Bob', 'refused', '5'],
    ],
    { 1: never, 2: now },
    undefined,
  ],
  [
    'in whose place another one was taken',
    [
      ['1', 'Bob', 'unknown', '5'],
      ['2', 'Carol', 'taken', '5'],
    ],
    { 1: never, 2: never },
    undefined,
  ],
  [
    'in whose place an order was taken whose payment was not sent',
    [
      ['1', 'Bob', 'unknown', '5'],
      ['2', 'Carol', 'ordered', '5'],
    ],
    { 1: now, 2: never },
    'arrived',
  ],
  [
    'in whose place another app has one that it did not send',
    [
      ['1', 'Bob', 'unknown', '5'],
      ['2', 'Carol', 'handedOver', '5'],
    ],
    { 1: now, 2: never },
    'arrived',
  ],
  [
    'that another phone has replaced',
    [
      ['1', 'Bob', 'unknown', '5'],
      ['1', 'Bob', 'replaced', '5'],
    ],
    { 1: never },
    undefined,
  ],
  [
    'in whose place another one is being sent',
    [
      ['1', 'Bob', 'unknown', '5'],
      ['2', 'Carol', 'unknown', '5'],
    ],
    { 1: never, 2: never },
    'open',
  ],
  [
    'with the nonce of one that was refused',
    [
      ['1', 'Carol', 'refused', '5'],
      ['2', 'Bob', 'unknown', '5'],
    ],
    { 1: never, 2: never },
    'open',
  ],
  // The server has the first payment, but has named its nonce again.
  [
    'in whose place another one was refused',
    [
      ['1', 'Bob', 'unknown', '5'],
      ['2', 'Bob', 'refused', '5'],
    ],
    { 1: soon, 2: never },
    'arrived',
  ],
  [
    'beside another one',
    [
      ['1', 'Bob', 'unknown', '6'],
      ['2', 'Bob', 'unknown', '5'],
    ],
    { 1: never, 2: never },
    'open',
  ],
])('on EVM chains, asks the right question after a payment %s', async (_, sent, shown, asked) => {
  expect(await (await phoneThat(sent, shown))('Bob', '6')).toBe(asked);
});

// The first question reports payment 2 and settles it as taken. The second then passes over it and
// reaches payment 1, which settling has left unanswered. The order of the two calls therefore
// matters.
test('reports an arrival, and still asks about the other payments to the same receiver', async () => {
  const sent: Sent[] = [
    ['1', 'Bob', 'unknown'],
    ['2', 'Bob', 'unknown'],
    ['3', 'Carol', 'taken'],
  ];
  const pay = await phoneThat(sent, { 1: never, 2: now, 3: now });
  expect([await pay('Bob'), await pay('Bob')]).toEqual(['arrived', 'open']);
});

test('asks about a refused payment for a day, about an unanswered one for ever, and reports an arrival until its receiver is paid again', async () => {
  const sent: Sent[] = [
    ['1', 'Bob', 'refused'],
    ['2', 'Carol', 'unknown'],
    ['3', 'Dan', 'unknown'],
  ];
  const pay = await phoneThat(sent, { 1: never, 2: never, 3: now });
  // Payments to others also report Dan's arrival, but only a payment to Dan settles it.
  expect([await pay('Eve'), await pay('Eve'), await pay('Dan')]).toEqual(['arrived', 'arrived', 'arrived']);
  vi.setSystemTime(Date.now() + DAY / 2);
  expect([await pay('Bob'), await pay('Carol'), await pay('Dan')]).toEqual(['open', 'open', undefined]);
  // Two half days alone would end exactly at the limit, which still counts as doubt. The seconds
  // that the earlier questions took on the fake clock carry it past the limit. Carol's payment has
  // no limit, as nobody answered it.
  vi.setSystemTime(Date.now() + DAY / 2);
  expect([await pay('Bob'), await pay('Carol')]).toEqual([undefined, 'open']);
});

test('soon answers, even if the clock is set back meanwhile', async () => {
  const pay = await phoneThat([['1', 'Bob', 'taken']], { 1: never });
  const began = performance.now();
  // Fires between two looks of the store. If the store measured its wait by the date, it would now
  // go on for another day.
  setTimeout(() => vi.setSystemTime(Date.now() - DAY), 2000);
  expect(await pay('Bob')).toBe('open');
  // Setting the date doesn't move `performance.now()`, so this measures the real length of the
  // wait: about five seconds of fake time.
  expect(performance.now() - began).toBeLessThan(10_000);
});
