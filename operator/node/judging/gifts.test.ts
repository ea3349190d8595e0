/*
 * Plays gifts, grabs and trusts on chains of the generations and compares verdicts, balances and
 * state hashes. Functions such as gifts and trusts return steps as data: who sends what to whom,
 * which altered records must be refused with which text, and what a repetition must yield. A story
 * runs these steps in order, and later records take signatures and copies from earlier steps by
 * their label, so a step cannot move ahead of the one it refers to. The tests on starting and
 * expiring gifts forge blocks themselves, because their verdicts depend on the height.
 */
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, it, vi } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { NetType } from '#chain-core/model/config/chain-config';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { generations, Story, type Name, type Step } from './story';

const grabsOnce = 'Can not secondary grab asset';

/**
 * The gift carries the public key of the key pair made from this text, and grabs are made with the
 * text itself, so both must use the same constant.
 */
const secret = 'open sesame';

/** The record for grabbing the secret gift, as the chain core makes it for wallets. */
const grabAs = (name: Name) => async (story: Story) => {
  // The signatures exist once the gift has been made in the story, so the record is a function
  // that runs when its step is due, not a ready object.
  const { blockSignature } = await story.signatures('secret gift');
  const { transactionHelper } = story.chain.node.core.transaction;
  const grab = await transactionHelper.generateGrabAsset(
    story.transaction('secret gift') as TransactionOf<'GIFT_ASSET'>,
    hexToBytes(blockSignature),
    { mainSecret: name, grabId: story.address(name), grabSecret: secret },
  );
  return grab.toJSON() as object as Record<string, unknown>;
};

/** A gift pays calculated shares, once to each account that may grab the gift and knows its secret. */
function gifts({ address, chain }: Story): readonly Step[] {
  const { source, node } = chain;
  const gift = {
    ...source,
    cipherPublicKeys: [],
    assetType: node.config.assetType,
    amount: '300',
    totalGrabableTimes: 2,
    giftDistributionRule: 0,
  };
  // Twenty nines exceed the sender's balance by so much that the remainder still begins with -9,
  // which the refusals look for. With 1,000 coins it would be 1,000 - 99,999,999,999,999,999,999 =
  // -99,999,999,999,999,998,999.
  const poor = { amount: '9'.repeat(20) };
  return [
    { key: 'GIFT_ASSET', by: 'alice', as: 'gift', record: gift, wrong: [[poor, 'frozenAsset: -9']] },
    {
      key: 'GRAB_ASSET',
      by: 'bob',
      to: 'alice',
      // Under distribution rule 0 the 300 coins are split evenly over 2 grabs, so 150 is the
      // amount that passes. Asking for the whole 300 is among the wrong records.
      record: async ({ copy, signatures }) => ({
        ...(await signatures('gift')),
        amount: '150',
        giftAsset: copy('gift'),
      }),
      wrong: [
        [{ amount: '300' }, 'amount 300 in grabAsset should be 150'],
        [{ amount: '300', giftAsset: { totalGrabableTimes: 1 } }, 'not match'],
        [{ amount: '300', giftAsset: { amount: '600' } }, 'not match'],
        [{ giftAsset: { assetType: 'GOLD' } }, 'not match'],
        [{ giftAsset: { beginUnfrozenBlockHeight: 1 } }, 'beginUnfrozenBlockHeight'],
        [{ blockSignature: '0a'.repeat(64) }, 'not match'],
        [{ transactionSignature: '0a'.repeat(64) }, 'not exist or expired'],
        [{}, 'not match', { recipientId: address('carol') }],
      ],
      again: grabsOnce,
    },
    {
      key: 'GIFT_ANY',
      by: 'carol',
      as: 'any gift',
      record: { ...gift, parentAssetType: 5 },
      wrong: [[poor, 'frozenAsset: -9']],
    },
    {
      key: 'GRAB_ANY',
      by: 'bob',
      to: 'carol',
      record: async ({ copy, signatures }) => ({
        ...(await signatures('any gift')),
        amount: '150',
        giftAny: copy('any gift'),
      }),
      wrong: [
        [{ amount: '300', giftAny: { totalGrabableTimes: 1 } }, 'not match'],
        [{ amount: '1', giftAny: { parentAssetType: 1, assetType: 'ABCDEFG8', amount: '1' } }, 'not match'],
      ],
      again: grabsOnce,
    },
    {
      key: 'GIFT_ASSET',
      by: 'alice',
      as: 'secret gift',
      record: {
        ...gift,
        giftDistributionRule: 1,
        cipherPublicKeys: [bytesToHex(createKeypair(secret).publicKey)],
      },
      changes: { rangeType: 1, range: [address('bob'), address('carol')] },
    },
    {
      key: 'GRAB_ASSET',
      by: 'carol',
      to: 'alice',
      as: 'secret grab',
      record: grabAs('carol'),
      wrong: [
        [{ ciphertextSignature: undefined, giftAsset: { cipherPublicKeys: [] } }, 'not match'],
        [
          { ciphertextSignature: undefined, giftAsset: { cipherPublicKeys: [] } },
          'trsAsset: ',
          {},
          ['dunmore'],
        ],
      ],
      again: grabsOnce,
    },
  ];
}

it.each(generations)('checks gifts and who grabs them on a %s chain', async (generation) => {
  const story = await Story.begin(generation);
  await story.run(gifts(story));
  // Dave's grab is made with the right secret, so what stops him is the range, which names Bob and
  // Carol. It can be built only after the run, when the secret gift exists.
  const stranger: Step = { key: 'GRAB_ASSET', by: 'dave', to: 'alice', record: grabAs('dave') };
  expect(await story.verdict(await story.create(stranger))).toContain('should be giftAssetTransaction.range');
});

it.each(generations)('nobody grabs a DApp on a %s chain before the gift begins', async (generation) => {
  const story = await Story.begin(generation);
  const { create, verdict, signatures, copy } = story;
  const { source, node } = story.chain;
  const begin = 8;
  const gift = { parentAssetType: 1, assetType: 'ABCDEFG8', amount: '1', totalGrabableTimes: 1 };
  const grab: Step = {
    key: 'GRAB_ANY',
    by: 'carol',
    to: 'alice',
    record: async () => ({ ...(await signatures('gift')), amount: '1', giftAny: copy('gift') }),
  };
  await story.run([
    { key: 'DAPP', by: 'bob', to: 'alice', record: { ...source, dappid: 'ABCDEFG8', type: 1 } },
    {
      key: 'GIFT_ANY',
      by: 'alice',
      as: 'gift',
      record: { ...source, ...gift, cipherPublicKeys: [], beginUnfrozenBlockHeight: begin },
    },
  ]);
  // Makes a new grab for every call, so that it takes up the chain's present height and the given
  // changes.
  const tryGrab = async (changes = {}) => verdict(await create(grab, {}, changes));
  const [isDunmore, tooEarly] = [generation === 'dunmore', 'not begin to unfrozen yet'];
  expect(await tryGrab()).toContain(tooEarly);
  // Early blocks of Dunmore's main net have grabs that don't match their gift.
  const mainNet = vi.spyOn(node.config, 'netType', 'get').mockReturnValue(NetType.MAINNET);
  expect(await tryGrab()).toContain(isDunmore ? 'accepted' : tooEarly);
  // Without this the Dunmore chain would go on as main net, and the last check, which expects a
  // refusal there, would accept the early grab.
  mainNet.mockRestore();

  // Stops at height 7, since the next block is number 8, the first in which the gift may be
  // grabbed. One block less and the grab below would come too early.
  while (node.height < begin - 1) await story.chain.forge();
  expect(await tryGrab()).toBe('accepted');
  // On Dunmore, the height counts from which the grab is valid, not that of the block.
  expect(await tryGrab({ applyBlockHeight: begin - 1 })).toContain(isDunmore ? tooEarly : 'accepted');
});

it('returns at most 10,000 expired gifts with a block, and nobody can claim the others meanwhile', async () => {
  const story = await Story.begin('homeChain');
  const { chain, create, address, verdict } = story;
  const { node, source } = chain;
  const { magic, chainName } = node.config;
  const name = `shop.${chainName}`;
  const item = { parentAssetType: 2, assetType: name, amount: '1' };
  const gift = { ...source, ...item, cipherPublicKeys: [], totalGrabableTimes: 1, giftDistributionRule: 0 };
  // The gift has to outlast the run, so that the first grab is accepted, yet be expired after one
  // more block. Extra blocks before that grab would call for a larger number here.
  const changes = { effectiveBlockHeight: node.height + 3 };
  await story.run([
    { key: 'LOCATION_NAME', by: 'alice', to: 'alice', record: { ...source, name, operationType: 0 } },
    { key: 'GIFT_ANY', by: 'alice', as: 'gift', record: gift, changes },
  ]);
  const grab = async () => {
    const record = { ...(await story.signatures('gift')), amount: '1', giftAny: story.copy('gift') };
    return verdict(await create({ key: 'GRAB_ANY', by: 'carol', to: 'alice', record }));
  };
  expect(await grab()).toBe('accepted');

  // Gifts of Bob that have expired earlier.
  const [store, bob] = [node['store'], address('bob')];
  // Counts from 1 to the given number inclusive: the recursion adds a row while n is below it, so
  // 3 gives 1, 2 and 3. One statement can thus insert thousands of rows.
  const upTo = (most: number) =>
    `WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < ${most})`;
  store.run(
    `INSERT INTO state_possession ${upTo(10_000)}
      SELECT ?, 'DApp', ?, n, ?, ?, ?, NULL, 17, 'x', 1, NULL, '{}' FROM c`,
    ...[magic, magic, chainName, bob, bob],
  );
  // One row more than a block may return. The first block therefore leaves one of Bob's amounts as
  // well as Alice's name frozen, and the second block clears both.
  store.run(
    `INSERT INTO state_frozen ${upTo(10_001)} SELECT ?, ?, n, 'GOLD', ?, ?, '5', 1, 1, NULL FROM c`,
    ...[magic, bob, magic, chainName],
  );
  const frozen = () => node.host.accountGetterHelper.isFrozenAsset(bob);
  const status = async () => (await node.host.accountGetterHelper.getLocationName(magic, name, 0))?.status;
  await chain.forge();
  // The gift has expired but has not been returned yet. In this gap Carol's grab must fail, while
  // the name keeps status 17 and Bob still has something frozen.
  expect([await grab(), await status(), await frozen()]).toEqual([
    expect.stringContaining('frozenId'),
    17,
    true,
  ]);
  await chain.forge();
  const hash = node.stateHash();
  expect([await status(), await frozen()]).toEqual([0, false]);
  // The block has to be taken before the rollback, after which it is no longer the chain's last.
  // Undoing it must freeze the name again, and replaying it must lead to the same state hash as
  // before.
  const { last } = node.blocks;
  await node.rollBack();
  expect(await status()).toBe(17);
  await node.replay(last);
  expect([node.stateHash(), await status()]).toEqual([hash, 0]);
});

/** An amount held in trust is paid to its recipient when enough trustees have signed, each of them once. */
function trusts({ address, chain }: Story): readonly Step[] {
  const [alice, bob, carol, dave] = (['alice', 'bob', 'carol', 'dave'] as const).map(address);
  // Three trustees, of whom two must sign: Carol signs first, and Alice's signature as the second
  // one releases the 500 coins to Bob.
  const trust = {
    ...chain.source,
    trustees: [alice, bob, carol],
    numberOfSignFor: 2,
    assetType: chain.node.config.assetType,
    amount: '500',
  };
  // Both signing steps share this record. It repeats the trust's sender, recipient and content,
  // and a copy that differs in any of the ways listed below is refused.
  const signing = ({ copy, signature }: Story) => ({
    transactionSignature: signature('trust'),
    trustSenderId: alice,
    trustRecipientId: bob,
    trustAsset: copy('trust'),
  });
  return [
    {
      key: 'TRUST_ASSET',
      by: 'alice',
      to: 'bob',
      as: 'trust',
      record: trust,
      wrong: [
        [{ amount: '9'.repeat(20) }, 'frozenAsset: -9'],
        [{ assetType: 'GOLD' }, 'main asset'],
      ],
    },
    {
      key: 'SIGN_FOR_ASSET',
      by: 'carol',
      to: 'bob',
      record: signing,
      wrong: [
        [{ trustAsset: { amount: '600' } }, 'not match'],
        [{ trustAsset: { numberOfSignFor: 1 } }, 'not match'],
        [{ trustAsset: { trustees: [alice, bob, carol, dave] } }, 'not match'],
        [{ trustSenderId: carol }, 'should be', {}, ['general', 'homeChain']],
        [{ trustSenderId: carol }, 'not exist or expired', {}, ['dunmore']],
      ],
      again: 'Can not secondary sign for asset',
    },
    { key: 'SIGN_FOR_ASSET', by: 'alice', to: 'bob', as: 'last', record: signing },
  ];
}

it.each(generations)('checks trusts and their trustees on a %s chain', async (generation) => {
  const story = await Story.begin(generation);
  const before = await mainBalance(story, 'bob');
  await story.run(trusts(story));
  // Bob sends none of the steps and so pays no fees, which is why his balance grows by exactly the
  // amount of the trust. A step sent by him would break this sum.
  expect((await mainBalance(story, 'bob')) - before).toBe(500n);
});

async function mainBalance(story: Story, name: Name): Promise<bigint> {
  const balances = await story.balances(story.chain.node.config.assetType);
  return BigInt(balances[name] as string);
}
