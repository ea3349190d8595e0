/*
 * Tests what accounts may change about themselves, on a chain of each generation. A shared list of
 * steps runs first, and the checks after it rely on the state that it leaves behind: Frank is
 * frozen and Dave is no delegate. The last part puts a transaction into the node without forging a
 * block, to see how it conflicts with a later one.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { generations, Story, type Step } from './story';

/**
 * The generations with delegates; steps about names, delegates and votes are limited to them.
 */
const elections = ['general', 'dunmore'] as const;

/** Freezes its sender's account. */
const factory: Step = {
  key: 'ISSUE_ENTITY_FACTORY',
  by: 'frank',
  to: 'bob',
  record: ({ chain: { source } }) => ({
    ...source,
    factoryId: 'smith',
    entityPrealnum: '10',
    entityFrozenAssetPrealnum: '5',
    purchaseAssetPrealnum: '7',
  }),
  again: 'was frozen',
};

/**
 * The order matters: Bob must be a delegate before he accepts votes, and must accept them before
 * Carol votes for him.
 */
const accounts: readonly Step[] = [
  // Amounts of the main asset that wait for somebody don't prevent the freezing of the account.
  {
    key: 'GIFT_ASSET',
    by: 'frank',
    record: ({ chain }) => ({
      ...chain.coins(5n),
      cipherPublicKeys: [],
      totalGrabableTimes: 1,
      giftDistributionRule: 0,
    }),
  },
  factory,
  { key: 'USERNAME', by: 'bob', only: elections, record: { alias: 'bobby' }, again: 'already exist' },
  {
    key: 'DELEGATE',
    by: 'bob',
    only: elections,
    again: 'already an delegate',
  },
  { key: 'ACCEPT_VOTE', by: 'bob', only: elections, again: 'already accept' },
  {
    key: 'VOTE',
    by: 'carol',
    to: 'bob',
    only: elections,
    record: { equity: '0' },
    wrong: [[{ equity: '9'.repeat(20) }, 'equity not enough']],
  },
  { key: 'REJECT_VOTE', by: 'bob', only: elections, again: 'already reject' },
  {
    key: 'SIGNATURE',
    by: 'alice',
    record: { publicKey: bytesToHex(createKeypair('pay').publicKey) },
    again: 'signSignature',
  },
];

it.each(generations)('checks what accounts change about themselves on a %s chain', async (generation) => {
  const story = await Story.begin(generation);
  await story.run(accounts);
  // Dave never registered in the steps above, unlike Bob.
  const vote: Step = { key: 'VOTE', by: 'carol', to: 'dave', record: { equity: '0' } };
  if (generation !== 'homeChain')
    expect(await story.verdict(await story.create(vote))).toContain('not an delegate');
  const record = { ...story.chain.source, dappid: 'ABCDEFG8', type: 1 };
  // Frank's account was frozen by the factory step, and this shows that a frozen account cannot
  // receive a DApp either.
  const gift = await story.create({ key: 'DAPP', by: 'carol', to: 'frank', record });
  expect(await story.verdict(gift)).toContain('was frozen');

  // Erin would lose the DApp that she gets with the same block.
  const { node } = story.chain;
  await node.accept(await story.create({ key: 'DAPP', by: 'carol', to: 'erin', record }));
  // Needs another id, because `smith` was issued in the steps.
  const freezing = await story.create({ ...factory, by: 'erin' }, { factoryId: 'baker' });
  await expect(node.accept(freezing)).rejects.toThrow('DApp id possessor');
});
