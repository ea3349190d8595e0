/*
 * Checks trusts and the signatures for them on general chains, on Dunmore and on the home chain.
 * `sample` builds a trust from the chain's own configuration; for `SIGN_FOR_ASSET` it wraps this
 * trust as the copy in the record, next to the parties and the signature that identify it. A table
 * of refusals covers the limits for trustees and signatures, and the other tests compare the exact
 * events and the moved amount.
 */
import { expect, it } from 'vitest';
import { addressOf, createKeypair } from '../../model/accounts/account-keys';
import * as samples from '../testing/sample-transactions';
import {
  chains,
  changesOf,
  onDunmore,
  recipientId,
  sender,
  senderId,
  signature,
  type Chain,
  type Changes,
} from '../testing/sample-transactions';

type Key = 'TRUST_ASSET' | 'SIGN_FOR_ASSET';

/**
 * Two accounts that are neither sender nor recipient of the samples. Their keys come from fixed
 * secrets, so the addresses are the same in each run.
 */
const [bob, eve] = ['bob', 'eve'].map((secret) => addressOf(createKeypair(secret).publicKey, 'b'));

/** A valid transaction, with changes to the trust, to its body, and to the other fields of its record. */
function sample(
  key: Key,
  trust: object = {},
  changes: Changes = {},
  record: object = {},
): Parameters<typeof samples.create> {
  // The asset is local to the chosen chain unless a row overrides that, as the row with the magic
  // `OTHER` does, where even an empty chain name passes.
  const { magic, chainName } = chains[changes.chain ?? 'general'].orvaneCore.config;
  const trustAsset = {
    trustees: [senderId, recipientId],
    numberOfSignFor: 2,
    sourceChainName: chainName,
    sourceChainMagic: magic,
    assetType: 'COIN',
    amount: '50',
    ...trust,
  };
  const parties = { trustSenderId: senderId, trustRecipientId: recipientId };
  // `record` comes last, so a row can replace the parties or drop the copied trust.
  const signed = { transactionSignature: signature, ...parties, trustAsset, ...record };
  // The record of a `TRUST_ASSET` is the trust itself, so `record` has no effect on it.
  return [key, key === 'TRUST_ASSET' ? trustAsset : signed, changes];
}

const trustees = (...addresses: unknown[]) => ({ trustees: addresses });
const repeated = 'trustee in trustAssetAsset should not duplicate';

// The trustees are counted against the set of them plus sender and recipient. Sender and bob give
// a set of 3 for a list of 2, which is refused. Sender twice and bob give 3 for 3, so only the
// later search for the recipient refuses them. Dunmore counts the list alone: the same list gives
// 2 for 3. It also allows two signatures more than there are trustees, so 4 pass for 2 trustees
// and 5 don't.
it.each<[key: Key, trust: object, message?: string, changes?: Changes, record?: object]>([
  ['TRUST_ASSET', {}],
  ['TRUST_ASSET', {}, 'recipientId in body is required', { recipientId: undefined }],
  [
    'TRUST_ASSET',
    {},
    `senderId ${senderId} in body should not be recipientId ${senderId}`,
    { recipientId: senderId },
  ],
  ['TRUST_ASSET', { trustees: 'ab' }, 'trustees in trustAsset is invalid'],
  ['TRUST_ASSET', trustees(senderId, 'b'), 'trustee b in trustees is invalid'],
  ['TRUST_ASSET', trustees(senderId, bob), repeated],
  ['TRUST_ASSET', trustees(senderId, recipientId, bob, bob), repeated],
  [
    'TRUST_ASSET',
    trustees(senderId, senderId, bob),
    `trustee in trustAsset should inclue recipientId ${recipientId}`,
  ],
  ['TRUST_ASSET', trustees(senderId, senderId, bob), repeated, onDunmore],
  [
    'TRUST_ASSET',
    trustees(recipientId, bob),
    `trustees in trustAsset should inclue senderId ${senderId}`,
    onDunmore,
  ],
  ['TRUST_ASSET', { numberOfSignFor: 0 }, 'numberOfSignFor 0 in trustAssetAsset is invalid'],
  ['TRUST_ASSET', { numberOfSignFor: 3 }, 'numberOfSignFor 3 in trustAsset should less than or equals to 2'],
  ['TRUST_ASSET', { numberOfSignFor: 4 }, undefined, onDunmore],
  [
    'TRUST_ASSET',
    { numberOfSignFor: 5 },
    'numberOfSignFor 5 in trustAsset should less than or equals to 4',
    onDunmore,
  ],
  ['TRUST_ASSET', { sourceChainName: '' }, 'sourceChainName in trustAssetAsset is required'],
  ['TRUST_ASSET', { sourceChainMagic: 'OTHER', sourceChainName: '' }],
  ['TRUST_ASSET', { amount: '00' }, 'amount 00 in trustAssetAsset should greater than 0'],
  [
    'TRUST_ASSET',
    {},
    'storage.value GOLD in storage and assetType COIN in trustAsset not match',
    { storage: { key: 'assetType', value: 'GOLD' } },
  ],

  ['SIGN_FOR_ASSET', {}],
  [
    'SIGN_FOR_ASSET',
    {},
    'transactionSignature ab in signForAssetAsset is invalid',
    {},
    { transactionSignature: 'ab' },
  ],
  ['SIGN_FOR_ASSET', {}, 'trustSenderId b in trustAsset is invalid', {}, { trustSenderId: 'b' }],
  [
    'SIGN_FOR_ASSET',
    {},
    `recipientId ${bob} in body should be trustRecipientId ${recipientId}`,
    { recipientId: bob },
  ],
  ['SIGN_FOR_ASSET', {}, 'params trustAsset lost', {}, { trustAsset: undefined }],
  ['SIGN_FOR_ASSET', trustees(senderId, bob), repeated],
  // Except on Dunmore, the copied trustees must include the sender and the recipient of the trust.
  ['SIGN_FOR_ASSET', trustees(senderId, bob, eve), repeated, {}, { trustSenderId: bob }],
  ['SIGN_FOR_ASSET', trustees(senderId, eve), undefined, onDunmore, { trustSenderId: bob }],
  [
    'SIGN_FOR_ASSET',
    trustees(bob, recipientId),
    `Permission denied at operation sign for asset ${signature}`,
    {},
    { trustSenderId: bob },
  ],
])('%s of %j: %s', async (key, trust, message, changes, record) => {
  // An omitted column is undefined, so the defaults of `sample` apply.
  expect(await samples.refusal(...sample(key, trust, changes, record))).toBe(message);
});

// Only the home chain's events have a `chainName` and a `frozenReason`.
it.each<[chain: Chain, assetInfo: object, reason: object]>([
  ['general', { magic: 'W2RHN', assetType: 'COIN' }, {}],
  ['dunmore', { magic: 'W2RHN', assetType: 'COIN' }, {}],
  ['homeChain', { chainName: 'ravelin', magic: 'RRJJO', assetType: 'COIN' }, { frozenReason: 'TRUST' }],
])(
  'on a %s chain, a trust is frozen for the number of signatures that it names',
  async (chain, assetInfo, reason) => {
    // The trust is frozen under the signature of its own transaction, and the `SIGN_FOR_ASSET`
    // sample names this same signature.
    const window = { minEffectiveHeight: 2, maxEffectiveHeight: 3, frozenId: signature };
    // `totalUnfrozenTimes` is the sample's `numberOfSignFor`, 2.
    const amount = { amount: '-50', sourceAmount: '50', totalUnfrozenTimes: 2 };
    expect(await changesOf(...sample('TRUST_ASSET', {}, { chain }))).toEqual([
      ['frozenAsset', { ...sender, assetInfo, ...amount, ...window, ...reason }],
    ]);

    // The event of a signature points to the frozen amount and its owner, without repeating the
    // amount.
    const frozen = { frozenId: signature, frozenAddress: senderId, recipientId };
    expect(await changesOf(...sample('SIGN_FOR_ASSET', {}, { chain }))).toEqual([
      ['signForAsset', { ...sender, assetInfo, ...frozen, ...reason }],
    ]);
  },
);

it.each<[Key, Chain]>([
  ['TRUST_ASSET', 'general'],
  ['SIGN_FOR_ASSET', 'homeChain'],
])('%s on a %s chain reads back and verifies, but not with a changed character', async (key, chain) => {
  const transaction = await samples.expectRoundTrip(...sample(key, {}, { chain }));
  const { config, transaction: core } = chains[chain].orvaneCore;
  // Signing counts the amount in the copied trust, so both types give 50.
  expect(core.getMoveAmount(transaction, { magic: config.magic, assetType: 'COIN' })).toBe('50');
});
