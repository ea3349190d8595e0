/*
 * Feeds a sequence of chain events through `EventBooking` into one `Ledger` and checks which are
 * accepted. For each step, a new booking takes the event, the ledger accepts its movements, and
 * the booking settles in the callback. Frozen amounts and possessions carry over from step to
 * step, so inserting or moving a step can change the outcome of later ones.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { Ledger } from '../ledger';
import { Store } from '../store';
import { EventBooking } from './apply-events';

const folder = mkdtempSync(join(tmpdir(), 'operator-'));
const store = new Store(folder);
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});
const coin = { magic: 'MAGIC', assetType: 'COIN' };
/**
 * `amount('10', '-')` gives the amount '-10' with the source amount '10'; without a sign both are
 * equal.
 */
const amount = (sourceAmount: string, sign = '') => ({
  assetInfo: coin,
  amount: sign + sourceAmount,
  sourceAmount,
});

/**
 * The defaults repeat the `issueId` and the amount with which 'e' is issued below. The refused
 * calls change one argument each: another owner, another frozen id, or 10 instead of 5.
 */
const destroyed = (address: string, frozenId = 'issue', entityFrozenAssetPrealnum = '5') => {
  return { address, entityId: 'e', status: 255, frozenId, entityFactory: { entityFrozenAssetPrealnum } };
};

/** Each step is one transaction; "no" stands where the events must be refused. */
test('frozen amounts and possessions pass on once, and only from those who have them', () => {
  const ledger = new Ledger('chain', store, 'bank');
  ledger.begin(0, [{ asset: 'MAGIC/COIN', amount: 100n }]);
  const gift = { frozenId: 'gift' };
  const toBob = { address: 'bank', possessorAddress: 'bob' };
  // Bank freezes 10 and bob takes 6, so a further 6 is refused because 4 remain. Taking those 4
  // then works, which shows that the refused step used up nothing.
  const steps: [event: string, applyInfo: object, outcome?: 'no'][] = [
    ['frozenAsset', { address: 'bank', ...gift, ...amount('10', '-') }],
    ['unfrozenAsset', { address: 'bob', ...gift, ...amount('6') }],
    ['unfrozenAsset', { address: 'bob', ...gift, ...amount('6') }, 'no'],
    ['unfrozenAsset', { address: 'bob', ...gift, ...amount('4') }],
    ['changeEntityPossessor', { address: 'bob', entityId: 'e', possessorAddress: 'eve' }, 'no'],
    ['issueEntityV1', { ...toBob, entityId: 'e', issueId: 'issue', entityFrozenAssetPrealnum: '5' }],
    ['issueEntityV1', { address: 'bank', entityId: 'e', possessorAddress: 'eve' }, 'no'],
    ['changeEntityPossessor', { address: 'eve', entityId: 'e', possessorAddress: 'eve' }, 'no'],
    ['frozenEntity', { address: 'bob', entityId: 'e', status: 17 }],
    ['changeEntityPossessor', { address: 'bob', entityId: 'e', possessorAddress: 'eve' }, 'no'],
    ['unfrozenEntity', { address: 'eve', entityId: 'e', possessorAddress: 'eve', status: 0 }],
    ['destroyEntity', destroyed('bob'), 'no'],
    ['destroyEntity', destroyed('eve', 'gift'), 'no'],
    ['destroyEntity', destroyed('eve', 'issue', '10'), 'no'],
    ['destroyEntity', destroyed('eve')],
    ['changeEntityPossessor', { address: 'eve', entityId: 'e', possessorAddress: 'bob' }, 'no'],
    ['issueEntityMulti', { ...toBob, entityStructList: [{ entityId: 'f' }, { entityId: 'g' }] }],
    ['changeEntityPossessor', { address: 'bob', entityId: 'g', possessorAddress: 'eve' }],
  ];
  steps.forEach(([type, applyInfo, outcome], step) => {
    // The whole transaction is inside the function, so a refusal counts whether the booking or the
    // ledger throws it.
    const apply = () => {
      const booking = new EventBooking(ledger);
      booking.take({ type, applyInfo } as never);
      const entry = { id: String(step), sender: 'x', recipient: '', asset: '', record: {} };
      ledger.accept({ ...entry, movements: booking.movements }, 0, () => booking.settle());
    };
    if (outcome === 'no') expect(apply, `step ${step}`).toThrow();
    else apply();
  });
  ledger.forge(1);
  // Bank has 100 - 10 = 90 and bob 6 + 4 = 10.
  expect([ledger.balance('bank', 'MAGIC/COIN'), ledger.balance('bob', 'MAGIC/COIN')]).toEqual([90n, 10n]);
});
