/*
 * Follows an asset called GOLD through its life on each generation of chains, and checks the
 * balances at the end. The steps build on each other, so changing an amount shifts the limits in
 * later steps and the final figures. A second test stakes twice under one id and checks that the
 * earlier height still holds.
 */
import { expect, it } from 'vitest';
import { bytesToHex } from '@noble/hashes/utils.js';
import { Story, type Step } from './story';

/** An asset is issued, transferred and destroyed. On the home chain, it is also increased and staked. */
function assets({ address, chain: { source, accounts } }: Story): readonly Step[] {
  const gold = (amount: string) => ({ ...source, assetType: 'GOLD', amount });
  // This and the next object replace fields around the record, to try a wrong recipient or a wrong
  // sender with an otherwise valid record.
  const toCarol = { recipientId: address('carol') };
  const byCarol = {
    senderId: address('carol'),
    senderPublicKey: bytesToHex(accounts.carol.keypair.publicKey),
  };
  // Several wrong amounts are just one above the limit on the home chain: Bob has 1500 when he
  // tries 1501, Carol has 400 when she tries 401, and Bob has 1200 when he tries to stake 1201.
  return [
    {
      key: 'ISSUE_ASSET',
      by: 'alice',
      to: 'bob',
      record: { ...source, assetType: 'GOLD', expectedIssuedAssets: '1000' },
      wrong: [[{ expectedIssuedAssets: '9'.repeat(24) }, 'should less than or equals to calc max assets']],
      again: 'was frozen',
    },
    {
      key: 'INCREASE_ASSET',
      by: 'bob',
      to: 'alice',
      only: ['homeChain'],
      record: {
        ...source,
        assetType: 'GOLD',
        increasedAssetPrealnum: '500',
        frozenMainAssetPrealnum: '7',
      },
      wrong: [
        [{ assetType: 'BRASS' }, 'Asset not exist'],
        [{}, 'not match', toCarol],
        [{}, 'not match', byCarol],
      ],
    },
    {
      key: 'TRANSFER_ASSET',
      by: 'bob',
      to: 'carol',
      record: gold('400'),
      wrong: [
        [{ amount: '1501' }, 'spendAsset: -1501'],
        [{ assetType: 'BRASS' }, 'asset with magic'],
        [{}, 'Transfer asset GOLD', { recipientId: address('alice') }, ['general', 'dunmore']],
      ],
    },
    {
      key: 'TRANSFER_ANY',
      by: 'carol',
      to: 'bob',
      record: { ...gold('100'), parentAssetType: 5 },
      wrong: [
        [{ amount: '401' }, 'spendAsset: -401'],
        [{ assetType: 'BRASS' }, 'asset with magic'],
      ],
    },
    {
      key: 'STAKE_ASSET',
      by: 'bob',
      only: ['homeChain'],
      record: { ...source, stakeId: 'mine', assetType: 'GOLD', assetPrealnum: '100', beginUnstakeHeight: 9 },
      wrong: [[{ assetPrealnum: '1201' }, 'frozenAsset: -1201']],
    },
    {
      key: 'DESTROY_ASSET',
      by: 'bob',
      to: 'alice',
      record: gold('50'),
      wrong: [
        [{}, 'should be asset apply account address', toCarol],
        [{ amount: '1151' }, 'spendAsset: -1151'],
      ],
    },
    {
      key: 'UNSTAKE_ASSET',
      by: 'bob',
      only: ['homeChain'],
      record: { ...source, stakeId: 'mine', assetType: 'GOLD', assetPrealnum: '60' },
      changes: { applyBlockHeight: 9 },
      wrong: [
        [{ assetPrealnum: '101' }, 'not enough'],
        [{ stakeId: 'other' }, 'not exist or expired'],
        [{ stakeId: '0a'.repeat(64) }, 'is invalid'],
      ],
    },
  ];
}

// Without the home chain's steps, Bob has 1000 - 400 + 100 - 50 = 650. On the home chain, he has
// 1500 - 400 + 100 - 100 - 50 + 60 = 1110, and 40 stay staked. Alice is not listed, because the 50
// that she receives are destroyed at once.
it.each([
  ['general', { bob: '650', carol: '300' }],
  ['homeChain', { bob: '1110', carol: '300' }],
  ['dunmore', { bob: '650', carol: '300' }],
] as const)('checks what accounts do with an asset on a %s chain', async (generation, balances) => {
  const story = await Story.begin(generation);
  await story.run(assets(story));
  expect(await story.balances('GOLD')).toEqual(balances);
});

it('an addition to a stake does not release the stake sooner', async () => {
  const story = await Story.begin('homeChain');
  const { create, chain, verdict } = story;
  const { assetType } = chain.node.config;
  const stake = { ...chain.source, stakeId: 'mine', assetType, assetPrealnum: '100' };
  // Both stakes share the id, account and asset, so the second is added to the first instead of
  // standing beside it.
  const stakeUntil = (beginUnstakeHeight: number) =>
    create({ key: 'STAKE_ASSET', by: 'bob', record: { ...stake, beginUnstakeHeight } });
  await chain.forge(await stakeUntil(100));
  // The second height must be the lower one: if it replaced the first, the stake could be released
  // soon, and the check below would fail.
  await chain.forge(await stakeUntil(chain.node.height + 1));
  const early = await create({ key: 'UNSTAKE_ASSET', by: 'bob', record: stake });
  expect(await verdict(early)).toContain('not begin to unfrozen yet');
});
