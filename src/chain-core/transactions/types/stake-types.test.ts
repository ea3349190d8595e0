/*
 * Checks the types that freeze, release and increase assets on the home chain. `sample` merges a
 * row's changes into a valid record and body, and its result is spread into the helpers that
 * create a transaction, return its refusal, list its events or send it through a round trip. The
 * cases cover refusals first, then the exact events, then reading back and the moved amount.
 */
import { expect, it } from 'vitest';
import * as samples from '../testing/sample-transactions';
import { chains, changesOf, recipientId, sender, senderId } from '../testing/sample-transactions';

type Key = 'STAKE_ASSET' | 'UNSTAKE_ASSET' | 'INCREASE_ASSET';

const source = { sourceChainName: 'ravelin', sourceChainMagic: 'RRJJO', assetType: 'COIN' };
const stake = { ...source, stakeId: 'my_stake', assetPrealnum: '500' };
const good = {
  STAKE_ASSET: { ...stake, beginUnstakeHeight: 9 },
  UNSTAKE_ASSET: { ...stake, assetPrealnum: '200' },
  INCREASE_ASSET: { ...source, increasedAssetPrealnum: '70', frozenMainAssetPrealnum: '0' },
};

/** A valid transaction, with changes to its record and its body. Only the home chain has these types. */
function sample(key: Key, record: object = {}, body: object = {}): Parameters<typeof samples.create> {
  // The stake types refuse a recipient, while an increase requires one. `body` is spread last, so
  // a row can remove the recipient again with `recipientId: undefined`.
  const recipient = key === 'INCREASE_ASSET' ? recipientId : undefined;
  return [key, { ...good[key], ...record }, { chain: 'homeChain', recipientId: recipient, ...body }];
}

// A row without a message must be accepted. Height 2 passes because it equals the block height in
// the body, and 1 is below it; 2.5 would be high enough, but fails the earlier check for an
// integer. The asset type `coin` is refused under the chain's own magic and accepted under
// `OTHER`.
it.each<[key: Key, record: object, message?: string, body?: object]>([
  ['STAKE_ASSET', { beginUnstakeHeight: 2 }],
  ['STAKE_ASSET', { beginUnstakeHeight: 1 }, 'beginUnstakeHeight 1 in stakeAssetAsset should greater than 2'],
  ['STAKE_ASSET', { beginUnstakeHeight: 2.5 }, 'beginUnstakeHeight 2.5 in stakeAssetAsset is invalid'],
  ['STAKE_ASSET', {}, 'recipientId in body should not exist', { recipientId, storage: undefined }],
  [
    'STAKE_ASSET',
    {},
    'storage.key assetType in storage should be stakeId',
    { storage: { key: 'assetType', value: 'COIN' } },
  ],
  ['STAKE_ASSET', { stakeId: '' }, 'stakeId  in stakeAssetAsset is invalid'],
  ['STAKE_ASSET', { assetType: 'coin' }, 'assetType coin in stakeAssetAsset is invalid'],
  ['STAKE_ASSET', { assetType: 'coin', sourceChainMagic: 'OTHER' }],
  ['STAKE_ASSET', { assetPrealnum: '0' }, 'assetPrealnum 0 in stakeAssetAsset should greater than 0'],
  ['STAKE_ASSET', {}, 'Unregistered Transaction type STAKE_ASSET', { chain: 'general' }],

  ['UNSTAKE_ASSET', {}],
  ['UNSTAKE_ASSET', { assetPrealnum: '-5' }, 'assetPrealnum -5 in unstakeAssetAsset is invalid'],
  [
    'UNSTAKE_ASSET',
    {},
    'storage.value other in storage and stakeId my_stake in unstakeAsset not match',
    { storage: { key: 'stakeId', value: 'other' } },
  ],

  ['INCREASE_ASSET', {}],
  ['INCREASE_ASSET', {}, 'recipientId in body is required', { recipientId: undefined }],
  [
    'INCREASE_ASSET',
    { sourceChainName: 'other', sourceChainMagic: 'OTHER' },
    'sourceChainName other in body should be local chain name',
  ],
  ['INCREASE_ASSET', { assetType: 'RVLN' }, 'assetType RVLN in body should not be local chain assetType'],
  [
    'INCREASE_ASSET',
    { increasedAssetPrealnum: '0' },
    'increasedAssetPrealnum in increaseAssetAsset should greater than 0',
  ],
  [
    'INCREASE_ASSET',
    { frozenMainAssetPrealnum: '' },
    'frozenMainAssetPrealnum in increaseAssetAsset is required',
  ],
])('%s with %j: %s', async (key, record, message, body) => {
  expect(await samples.refusal(...sample(key, record, body))).toBe(message);
});

/**
 * Events name the source chain by `chainName` and `magic`, unlike the records.
 */
const assetInfo = { chainName: 'ravelin', magic: 'RRJJO', assetType: 'COIN' };

it('freezes a stake under its id until the given height, and releases it to its owner', async () => {
  const frozen = { frozenId: 'my_stake', frozenReason: 'STAKE' };
  // The lower end is the record's `beginUnstakeHeight`; the upper end is the largest unsigned
  // 32-bit number, 4294967295.
  const window = { minEffectiveHeight: 9, maxEffectiveHeight: 2 ** 32 - 1 };
  // Freezing takes 500 from the sender, so `amount` is negative, while `sourceAmount` has no sign.
  expect(await changesOf(...sample('STAKE_ASSET'))).toEqual([
    ['frozenAsset', { ...sender, assetInfo, amount: '-500', sourceAmount: '500', ...window, ...frozen }],
  ]);
  // The release names the same `frozenId`, and its recipient is the sender. It returns 200 of the
  // 500, since a stake can be released in parts.
  expect(await changesOf(...sample('UNSTAKE_ASSET'))).toEqual([
    [
      'unfrozenAsset',
      { ...sender, assetInfo, amount: '200', sourceAmount: '200', recipientId: senderId, ...frozen },
    ],
  ]);
});

it('issues more of an asset, and pays the account that applied for it', async () => {
  const increase = { applyAddress: recipientId, sourceChainName: 'ravelin', frozenMainAssetPrealnum: '0' };
  // The frozen main asset belongs to the same chain and differs from the increased asset only in
  // its `assetType`.
  const mainAsset = { ...assetInfo, assetType: 'RVLN' };
  // The minus sign is put before the amount as text, so a frozen amount of 0 gives `-0`. The order
  // of the events counts, too, since `toEqual` compares arrays by position.
  expect(await changesOf(...sample('INCREASE_ASSET'))).toEqual([
    ['increaseAsset', { ...sender, ...increase, assetInfo, amount: '70', sourceAmount: '70' }],
    ['asset', { ...sender, assetInfo: mainAsset, amount: '-0', sourceAmount: '0' }],
    ['asset', { address: recipientId, assetInfo: mainAsset, amount: '0', sourceAmount: '0' }],
  ]);
});

it.each<[Key, moved: string]>([
  ['STAKE_ASSET', '500'],
  ['UNSTAKE_ASSET', '200'],
  ['INCREASE_ASSET', '70'],
])('%s reads back and verifies, but not with a changed character, and moves %s', async (key, moved) => {
  const { transaction: core } = chains.homeChain.orvaneCore;
  const transaction = await samples.expectRoundTrip(...sample(key));
  expect(core.getMoveAmount(transaction, { magic: 'RRJJO', assetType: 'COIN' })).toBe(moved);
  // Without a second argument, the chain's main asset is meant. These records move `COIN`, so no
  // entry matches and the result is `0`.
  expect(core.getMoveAmount(transaction)).toBe('0');
});
