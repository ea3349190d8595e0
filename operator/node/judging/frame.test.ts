/*
 * Puts unusual or unaffordable transactions before a chain of each generation and compares the
 * verdicts with expected pieces of text. One test goes through a table of changed fields, the
 * other through a table of transactions that cost more than Frank has. Both begin a story of their
 * own, build a transaction with its create method and pass the result to its verdict method. The
 * second test first forges blocks in a fixed order, so that Frank's lack of coins is what the
 * verdict reports.
 */
import { expect, it } from 'vitest';
import { generations, Story, type Name, type Step } from './story';

type Fields = Readonly<Record<string, unknown>>;

/** Transfers that are valid in form, each with the node's verdict. */
const transfers: readonly (readonly [changes: Fields, refusal: string, record?: Fields])[] = [
  [{}, 'accepted'],
  [{ version: 99 }, 'version 99'],
  [{ applyBlockHeight: 50, effectiveBlockHeight: 60 }, 'must less than currntBlockHeight'],
  [{ applyBlockHeight: 1, effectiveBlockHeight: 1 }, 'must greate than or equal to'],
  [{ timestamp: 4_000_000_000 }, 'Transaction timestamp in future'],
  [{ fee: '1' }, 'Transaction fee is not enough'],
  [{ dappid: 'AAAAAAAA' }, 'not exist'],
  [{ lns: 'constructor.there' }, 'not exist'],
  [{}, 'asset with magic A\nB', { sourceChainMagic: 'A\nB' }],
];

it.each(generations)('checks the fields that all transactions of a %s chain have', async (generation) => {
  const story = await Story.begin(generation);
  const { chain } = story;
  const transfer: Step = { key: 'TRANSFER_ASSET', by: 'alice', to: 'bob', record: chain.coins(5n) };
  for (const [changes, refusal, record] of transfers) {
    const { lns } = changes as { lns?: string };
    // The table cannot know the chain's name, so 'there' is replaced by it here. The result is
    // spread after the changes, because it has to win over the table's own value.
    const local = lns ? { lns: lns.replace('there', chain.node.config.chainName) } : {};
    const made = await story.create(transfer, record, { ...changes, ...local });
    expect(await story.verdict(made), JSON.stringify(changes).slice(0, 100)).toContain(refusal);
  }
  const gift: Step = {
    key: 'GIFT_ASSET',
    by: 'alice',
    record: { ...chain.coins(5n), cipherPublicKeys: [], totalGrabableTimes: 1, giftDistributionRule: 0 },
  };
  // With rangeType 2 the entries of the range are taken as DApp ids, as the refusal shows, so an
  // id that nobody has issued spoils the gift.
  const forUsers = await story.create(gift, {}, { rangeType: 2, range: ['AAAAAAAA'] });
  expect(await story.verdict(forUsers)).toContain('DAppid is not exist, dappid AAAAAAAA');
});

/** Transactions that Frank cannot pay for, because he has few coins. */
const poor: readonly (readonly [Step['key'], Fields | undefined, to?: Name])[] = [
  ['ISSUE_ASSET', { assetType: 'GOLD', expectedIssuedAssets: '1' }, 'bob'],
  [
    'ISSUE_ENTITY_FACTORY_V1',
    { factoryId: 'smith', entityPrealnum: '1', entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' },
    'bob',
  ],
  [
    'ISSUE_ENTITY_FACTORY',
    { factoryId: 'smith', entityPrealnum: '1', entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' },
    'bob',
  ],
  ['VOTE', { equity: '0' }, 'bob'],
];

it.each(generations)(
  'refuses transactions on a %s chain if their sender has too few coins for them',
  async (generation) => {
    const story = await Story.begin(generation);
    const { chain } = story;
    // No delegates can register in the first round.
    while (chain.node.height < chain.node.config.blockPerRound) await chain.forge();
    const balances = await story.balances(chain.node.config.assetType);
    // Takes off the transfer's fee of 100,000, which is set below, and the 10,000,500 that Frank
    // is to keep. Everything else goes to Bob.
    const rest = BigInt(balances['frank'] as string) - 100_000n - 10_000_500n;
    await chain.forge(
      await story.create(
        { key: 'TRANSFER_ASSET', by: 'frank', to: 'bob', record: chain.coins(rest) },
        {},
        { fee: '100000' },
      ),
      ...(generation === 'homeChain' ? [] : [await story.create({ key: 'DELEGATE', by: 'bob' })]),
    );
    // This needs a block of its own after the one with Bob's DELEGATE. Without both, Frank's vote
    // for Bob could fail for another reason than his coins.
    if (generation !== 'homeChain') await chain.forge(await story.create({ key: 'ACCEPT_VOTE', by: 'bob' }));
    for (const [key, record, to] of poor) {
      // On a homeChain Bob has not been made a delegate above, so there is nobody to vote for.
      if (key === 'VOTE' && generation === 'homeChain') continue;
      const made = await story.create({ key, by: 'frank', to, record: { ...chain.source, ...record } });
      expect(await story.verdict(made), key).toMatch(/not enough|remain/i);
    }
  },
);
