/*
 * Tests transactions that carry, promise or call other transactions, and the type that a chain's
 * host defines. A few payments are signed once at the top and reused, so a test can repeat, nest
 * or alter the very same transaction. Tables of cases go through `refusal` for the checks,
 * `eventsOf` for the effects and `expectRoundTrip` for reading back. The other tests deal with
 * nesting, blob counts and a host module that is registered in shared state and must be removed
 * again.
 */
import { expect, it } from 'vitest';
import type { Transaction } from '../../model/transactions/transaction';
import {
  chains,
  create,
  eventsOf,
  expectRoundTrip,
  onHomeChain,
  recipientId,
  refusal,
  senderId,
  sign,
  tax,
  type Changes,
} from '../testing/sample-transactions';

/**
 * Derives the argument types from `create`, so the rows of the tables follow its signature.
 */
type Args = Parameters<typeof create>;

const source = { sourceChainName: 'caltris', sourceChainMagic: 'W2RHN' };
const homeSource = { sourceChainName: 'ravelin', sourceChainMagic: 'RRJJO' };
const coins = { ...source, assetType: 'COIN', amount: '5' };
const homeCoins = { ...homeSource, assetType: 'COIN', amount: '5' };
/**
 * The samples have a recipient by default, and types that allow none need it taken away. One row
 * below leaves it in and expects the refusal.
 */
const alone: Changes = { recipientId: undefined };
/**
 * 128 lower-case hex characters, used wherever a test needs a well-formed id or signature. The
 * same text in upper case is refused as a `promiseId`.
 */
const id = 'ab'.repeat(64);

const one = await sign('TRANSFER_ASSET', coins);
/**
 * Differs from `one` only in its timestamp, which is enough for a signature of its own. With equal
 * signatures the pair would count as a duplicate.
 */
const two = await sign('TRANSFER_ASSET', coins, { timestamp: 2 });
const home = await sign('TRANSFER_ASSET', homeCoins, onHomeChain);
/**
 * The fee is changed after signing, so the signature, still that of `one`, no longer fits the
 * content.
 */
const forged = { ...one.toJSON(), fee: '8' };
const promise = (await sign('PROMISE', { transaction: one })).toJSON();

/** Nested promises. Only the innermost one has a valid signature. */
function promises(depth: number): object {
  // Each level replaces the `asset` but keeps the old signature. `promises(1)` holds `one`
  // directly. `promises(7)` has seven promises and the payment, eight levels in all, and
  // `promises(8)` has nine, which exceeds the limit of 8.
  return { ...promise, asset: { promise: { transaction: depth > 1 ? promises(depth - 1) : one } } };
}

// A row without a message expects acceptance. The duplicate and forgery rows also fix the order:
// carried transactions are handled one after another, so the repeated `two` is reported before
// `forged` is reached, while a leading `forged` fails on its signature before `one` can count as
// its duplicate.
it.each<[key: Args[0], record: object, changes: Changes, message?: string]>([
  ['MULTIPLE', { transactions: [one, two] }, alone],
  ['MULTIPLE', { transactions: [one.toJSON(), two.toJSON()] }, alone],
  ['MULTIPLE', { transactions: [one] }, {}, 'recipientId in body should not exist'],
  ['MULTIPLE', {}, alone, 'transactions in multiple is required'],
  ['MULTIPLE', { transactions: [] }, alone, 'transactions length in multiple should greater than 0'],
  [
    'MULTIPLE',
    { transactions: [one, two, two, forged] },
    alone,
    `transactions ${two.signature} in multiple should not duplicate`,
  ],
  ['MULTIPLE', { transactions: [forged, one] }, alone, 'Invalid Transaction signature'],
  [
    'MULTIPLE',
    { transactions: [{ ...one.toJSON(), type: 'CLQ-CALTRIS-ANY-00' }] },
    alone,
    'Invalid base type ANY-00',
  ],

  ['PROMISE', { transaction: one }, alone, 'recipientId in body is required'],
  [
    'PROMISE',
    { transaction: one },
    { storage: { key: 'a', value: 'b' } },
    'storage in body should not exist',
  ],
  ['PROMISE', {}, {}, 'transaction in promise is required'],
  ['PROMISE', { transaction: promise }, {}],
  ['PROMISE', { transaction: promises(7) }, {}, 'Invalid Transaction signature'],
  ['PROMISE', { transaction: promises(8) }, {}, 'depth in transactions should less than or equals to 8'],

  ['PROMISE_RESOLVE', { promiseId: id }, {}],
  [
    'PROMISE_RESOLVE',
    { promiseId: id.toUpperCase() },
    {},
    `promiseId ${id.toUpperCase()} in resolve is invalid`,
  ],
  [
    'PROMISE_RESOLVE',
    { promiseId: id },
    { storage: { key: 'promiseId', value: 'x' } },
    `storage.value x in storage and promiseId ${id} in resolve not match`,
  ],
  [
    'PROMISE_RESOLVE',
    { promiseId: id },
    { ...onHomeChain, storage: { key: 'promiseId', value: 'x' } },
    'transaction in resolve is required',
  ],
  ['PROMISE_RESOLVE', { promiseId: id, transaction: home }, onHomeChain],
])('%s %j %j: %s', async (key, record, changes, message) => {
  // `refusal` gives `undefined` for an accepted transaction, which equals the absent message of
  // such a row.
  expect(await refusal(key, record, changes)).toBe(message);
});

it('refuses to apply anything twice on the home chain, at any depth', async () => {
  const signature = id;
  const gift = { ...homeCoins, cipherPublicKeys: [], totalGrabableTimes: 1, giftDistributionRule: 0 };
  const grab = { blockSignature: signature, transactionSignature: signature, amount: '1' };
  const grabbed = await sign('GRAB_ASSET', { ...grab, giftAsset: gift }, onHomeChain);
  // The same grab as above but of another type, so the two share the sender and the signature of
  // the gift.
  const grabbedAny = await sign(
    'GRAB_ANY',
    { ...grab, giftAny: { ...gift, parentAssetType: 5 } },
    onHomeChain,
  );
  const trustAsset = { ...homeCoins, trustees: [senderId, recipientId], numberOfSignFor: 1 };
  const trust = { trustSenderId: senderId, trustRecipientId: recipientId, trustAsset };
  // Names the same signature as the grabs, to show that signing for a trust doesn't clash with
  // grabbing.
  const signedFor = await sign('SIGN_FOR_ASSET', { transactionSignature: signature, ...trust }, onHomeChain);
  const inside = await sign('PROMISE_RESOLVE', { promiseId: id, transaction: home }, onHomeChain);
  const call = { macroId: id, inputs: {}, transaction: home };
  const called = await sign('MACRO_CALL', call, { ...onHomeChain, ...alone });

  const repeated = async (...transactions: Transaction[]) =>
    refusal('MULTIPLE', { transactions }, { ...onHomeChain, ...alone });
  const message = (key: string) => `transactions ${key} in multiple should not duplicate`;
  expect(await repeated(grabbed, signedFor, home)).toBeUndefined();
  // The two grabs have different signatures themselves. They clash because the key consists of the
  // sender and the signature of the grabbed gift, whichever type does the grabbing.
  expect(await repeated(grabbed, grabbedAny)).toBe(message(`${senderId}-${signature}`));
  // Here the second `home` sits inside a promise's resolution, and in the next line inside a macro
  // call that comes first. Neither the wrapper nor the order hides the repeat.
  expect(await repeated(home, inside)).toBe(message(home.signature));
  expect(await repeated(called, home)).toBe(message(home.signature));
});

it('refuses to apply a payment twice on a general chain, too, at any depth', async () => {
  const inner = await sign('MULTIPLE', { transactions: [one] }, alone);
  const message = `transactions ${one.signature} in multiple should not duplicate`;
  expect(await refusal('MULTIPLE', { transactions: [one, inner] }, alone)).toBe(message);
  // `inner` carries only `one`, so `two` beside it is no repeat.
  expect(await refusal('MULTIPLE', { transactions: [two, inner] }, alone)).toBeUndefined();
});

/**
 * What one carried payment emits, including a fee of its own. With the outer fee, a multiple of
 * two payments thus emits three fees.
 */
const moves = ['fee sender -7 CLQ', 'asset sender -5 COIN', 'asset recipient 5 COIN'];
// On the home chain, the row with `home` expects the outer fee and a `count`, but no events of the
// carried payment. The promise row expects just its own fee, because promising a payment doesn't
// apply it.
it.each<[key: Args[0], record: object, changes: Changes, events: string[]]>([
  ['MULTIPLE', { transactions: [one, two] }, alone, ['fee sender -7 CLQ', ...moves, ...moves]],
  ['MULTIPLE', { transactions: [home] }, { ...onHomeChain, ...alone }, ['fee sender -7 RVLN', 'count']],
  ['PROMISE', { transaction: one }, {}, ['fee sender -7 CLQ']],
  ['PROMISE_RESOLVE', { promiseId: id }, {}, ['fee sender -7 CLQ', 'promiseResolve']],
  [
    'MACRO_CALL',
    { macroId: id, inputs: {} },
    { ...onHomeChain, ...alone },
    ['fee sender -7 RVLN', 'count', 'macroCall'],
  ],
])('applied, %s %j %j emits %j', async (key, record, changes, events) => {
  expect(await eventsOf(key, record, changes)).toEqual(events);
});

it('emits no more events after one that throws, not even those of later inner transactions', async () => {
  const { type, transaction } = await create('MULTIPLE', { transactions: [one, two] }, alone);
  const heard: string[] = [];
  const emit = (name: string) => {
    // Records the name before throwing, so the failing event is part of the list.
    heard.push(name);
    if (name === 'asset') throw new Error('no asset');
  };
  await expect(type.applyTransaction(transaction, { emit })).rejects.toThrow('no asset');
  // The first fee is the outer one and the second belongs to `one`, whose `asset` event then
  // throws. Nothing of `two` follows.
  expect(heard).toEqual(['fee', 'fee', 'asset']);
});

it('finds and counts carried transactions, but not promised ones', async () => {
  const { models } = chains.general.orvaneCore.transaction;
  const remark = { picture: `blob+sha256+hex://${'ab'.repeat(32)}?size=100` };
  const withBlob = await sign('TRANSFER_ASSET', coins, { remark });
  const inner = await sign('MULTIPLE', { transactions: [one, withBlob] }, alone);
  const outer = await sign('MULTIPLE', { transactions: [inner, two] }, { ...alone, remark });
  const [Transfer, Multiple] = ['AST-01', 'MTP-00'].map((code) => models.getModel(code));
  expect(outer.as(Multiple)).toBe(outer);
  // Without a signature, the search returns the first match in order, going into `inner` before it
  // reaches `two`. The next line picks a later match by its signature.
  expect(outer.as(Transfer)?.signature).toBe(one.signature);
  expect(outer.as(Transfer, withBlob.signature)?.signature).toBe(withBlob.signature);
  expect(outer.as(Transfer, id)).toBeUndefined();
  // The total of 200 is 100 from the outer remark and 100 from `withBlob`, although both name the
  // same blob. With `true` the result is 100.
  expect([outer.getBlobSize(), outer.getBlobSize(true)]).toEqual([200, 100]);
  const promised = await sign('PROMISE', { transaction: withBlob });
  expect([promised.as(Transfer), promised.getBlobSize()]).toEqual([undefined, 0]);
  // 127 entries that name the same blob, because repeated mentions count too.
  const album = Object.fromEntries(Array.from({ length: 127 }, (_, i) => [i, remark.picture]));
  const crowd = { transactions: [withBlob, await sign('TRANSFER_ASSET', coins, { remark: album })] };
  // Together the two payments name 1 + 127 = 128 blobs, which is still accepted. The remark on the
  // second multiple adds one more, and 129 is refused.
  const [most, tooMany] = [
    await sign('MULTIPLE', crowd, alone),
    await sign('MULTIPLE', crowd, { ...alone, remark }),
  ];
  const { transactionHelper } = chains.general.orvaneCore;
  transactionHelper.verifyTransactionBlobSize(most);
  expect(() => transactionHelper.verifyTransactionBlobSize(tooMany)).toThrow('blobs 129');
});

it('lets the host of a chain check and apply its own type of transactions', async () => {
  const { moduleMap } = chains.general.orvaneCore;
  // Registers a host that accepts only a vote of "yes" and returns the given result as its second
  // event. Each call replaces the host before it.
  const events = async (result: object, event = 'asset') => {
    moduleMap.set('customTransactionCenter', {
      verify: async (_body: object, { custom }: { custom: { vote?: string } }) => ({
        ret: custom.vote === 'yes',
        message: 'no vote',
      }),
      apply: async () => [
        ['acceptVote', { address: senderId }],
        [event, result],
      ],
    });
    // The foreign magic and the missing storage are deliberate: for this type they don't cause a
    // refusal.
    return eventsOf('CUSTOM', { vote: 'yes' }, { fromMagic: 'OTHER', storage: undefined });
  };
  const assetInfo = { magic: 'W2RHN', assetType: 'COIN' };
  const change = { address: recipientId, assetInfo, amount: '5', sourceAmount: '5' };
  // Must run before the first call of `events`, while no host is registered. The fee is then the
  // only effect.
  expect(await eventsOf('CUSTOM', {})).toEqual(['fee sender -7 CLQ']);
  expect(await events(change)).toEqual(['fee sender -7 CLQ', 'acceptVote sender', 'asset recipient 5 COIN']);
  const place = { ...source, address: senderId };
  const taxed = { ...source, parentAssetType: 3, assetType: 'forge_one', taxInformation: tax };
  expect(await events(taxed, 'payTax')).toEqual(['fee sender -7 CLQ', 'acceptVote sender', 'payTax']);
  // Each row spoils one thing in an otherwise acceptable result, such as a source amount with the
  // opposite sign or an amount of 500 against a source of 5. The last column is the field that the
  // error has to name.
  for (const [event, result, prop] of [
    ['asset', { ...change, sourceAmount: '-5' }, 'amount'],
    ['asset', { ...change, amount: '500' }, 'amount'],
    ['frozenAsset', change, 'amount'],
    ['asset', { ...change, assetInfo: { ...assetInfo, assetType: 'forge_one' } }, 'assetType'],
    ['asset', { ...change, publicKeyBuffer: 'ab' }, 'publicKey'],
    ['cancelLocationName', { ...place, name: 'a.other' }, 'locationName'],
    ['payTax', { ...taxed, assetType: 'COIN' }, 'assetType COIN'],
  ] as const) {
    await expect(events(result, event)).rejects.toThrow(`${prop} in applyResult is invalid`);
  }
  // The host from the last call is still registered. The empty record has no vote, so the host's
  // own message appears in the refusal.
  expect(await refusal('CUSTOM', {})).toBe('Custom transaction verify fail: no vote');
  // The map belongs to the shared `chains.general`, so a host left in it would also judge the
  // custom transactions of the next test.
  moduleMap.delete('customTransactionCenter');
});

it('refuses custom data that some machines could not write as JSON, in new and in received transactions', async () => {
  // An array nested 1000 levels deep, built as text and parsed below.
  const content = `{"a":${'['.repeat(1000)}${']'.repeat(1000)}}`;
  expect(await refusal('CUSTOM', JSON.parse(content) as object)).toBe('content in custom is invalid');
  const { type, transaction } = await create('CUSTOM', {});
  // Creation would already refuse this content, so it is put into a finished transaction. That
  // reaches the check that a received body goes through.
  Object.assign(transaction.record!, { content });
  await expect(type.verifyTransactionBody(transaction, transaction.asset)).rejects.toThrow('is invalid');
});

/**
 * The path leads to the amount of a transfer, which `one`, the template below, contains.
 */
const input = { name: 'sum', keyPath: 'asset.transferAsset.amount', type: 1, format: 2 };
const called = { macroId: id, inputs: { sum: '7' }, transaction: home };
// The last row replaces the default chain, so the custom type is also read back on Dunmore.
it.each<[key: Args[0], record: object, changes?: Changes]>([
  ['MULTIPLE', { transactions: [one, two] }, alone],
  ['PROMISE', { transaction: one }],
  ['PROMISE_RESOLVE', { promiseId: id, transaction: home }, onHomeChain],
  ['MACRO', { inputs: [input], template: one }, alone],
  ['MACRO_CALL', called, { ...onHomeChain, ...alone }],
  ['CUSTOM', { poll: { answers: [1, 'two'] } }, { chain: 'dunmore' }],
])('%s reads back and verifies, but not with a changed character', async (...args) => {
  await expectRoundTrip(...args);
});
