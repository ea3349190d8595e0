/*
 * Checks which amounts a ticker books, and in which order, for both a chain with delegates and the
 * home chain. `tick` builds a small chain from the given blocks, resolves the ticker for the last
 * height and runs it against a recorder that logs the calls. The tests then compare that log with
 * amounts worked out by hand. Since rounds have two blocks, height 3 is a common block and height
 * 4 ends a round.
 */
import { expect, it } from 'vitest';
import type { AccountGetterHelper, BlockTickGetterHelper } from '#chain-core/host/host-modules';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import type { GenerationName } from '#chain-core/model/generation';
import { Resolve } from '#toolkit/module-store';
import { BlockTickerCore } from './block-ticker';
import { hostWith, sampleModules } from './testing/sample-chain';

const generatorPublicKeyBuffer = createKeypair('forger').publicKey;

/** Pays the rewards of the last block, and returns the host's calls in their order. Rounds have two blocks. */
async function tick(
  generation: GenerationName,
  blocks: readonly { readonly height: number; readonly totalFee: string; readonly reward?: string }[],
  host: object,
) {
  const books: [name: string, ...values: unknown[]][] = [];
  // Answers any method name with a function that logs the name and the arguments after the first,
  // which is the block or the height. The functions return undefined, so the round's figures add
  // nothing to the result of `tick`.
  const recorder = new Proxy({} as BlockTickGetterHelper, {
    get:
      (_, name: string) =>
      (_block: unknown, ...values: unknown[]) =>
        void books.push([name, ...values]),
  });
  // The fee goes into the block's transaction statistics, not onto the block directly, while the
  // ticker reads it as `totalFee` of the model.
  const { blocks: models, blockGetterHelper } = hostWith(
    generation,
    blocks.map(({ totalFee, ...block }) => ({
      ...block,
      generatorPublicKeyBuffer,
      transactionInfo: { statisticInfo: { totalFee } },
    })),
  );
  const modules = sampleModules(generation, {
    genesis: { blockPerRound: 2 },
    host: {
      blockGetterHelper: Object.assign(blockGetterHelper, host),
      accountGetterHelper: host as AccountGetterHelper,
      blockTickGetterHelper: recorder,
    },
  });
  const tickers = Resolve(BlockTickerCore, modules);
  const last = models.at(-1)!;
  const ticker = tickers.getBlockTickerFromHeight(last.height);
  // Resolving twice for the same height must hand out the same instance.
  expect(tickers.getBlockTickerFromHeight(last.height)).toBe(ticker);
  return { books, result: await ticker.tick(last) };
}

it('pays the voters first, then the forger with the remainder', async () => {
  // Three voters with equity 1 share 10 coins: 3 each, and 1 is left over. The forger gets the
  // other 7 plus that 1, hence 8n. `v2` has no equity and must not show up in the list at all.
  const voters = [1n, 1n, 0n, 1n].map((equity, i) => ({ address: `v${i}`, equity }));
  const block = { height: 3, totalFee: '0', reward: '17' }; // of which 60 percent are 10
  const { books } = await tick('general', [block], { getVoteForDelegate: () => voters });
  expect(books).toEqual([
    ['updateVotingAccount', { v0: 3n, v1: 3n, v3: 3n }],
    ['updateForgingAccount', 8n],
  ]);
  // Without voters nothing is split off: the forger gets 17 + 4 = 21.
  const alone = await tick('general', [{ ...block, totalFee: '4' }], { getVoteForDelegate: () => [] });
  expect(alone.books).toEqual([['updateForgingAccount', 21n]]);
  await expect(tick('general', [block], {})).rejects.toThrow(
    'getVoteForDelegate in blockGetterHelper is invalid',
  );
});

it('updates the equity for votes when a round of delegates ends', async () => {
  const merged: unknown[] = [];
  const { books, result } = await tick('general', [{ height: 4, totalFee: '1', reward: '0' }], {
    getVoteForDelegate: () => [],
    getVoteRecords: () => ({ first: { d: 10n }, second: { d: 20n } }),
    mergeAccountEquity: (...args: unknown[]) => void merged.push(...args),
  });
  // The votes for `d` add up to 10 + 20 = 30, which is merged. The returned figure adds the
  // running totals instead, 10 + 30 = 40.
  expect(merged).toEqual([4, { d: 30n }]);
  expect(result).toEqual({ equities: 40n });
  expect(books.map(([name]) => name)).toEqual([
    'updateForgingAccount',
    'saveVotingAccountEquity',
    'saveVotingAccountLastInfoAndEquity',
    'getMaxBeginBalanceAndMaxTxCountAndRate',
  ]);
});

// Row one: the pool is block 3's fee of 100, split 3 to 1, and 50 + 100 coins are issued. Row two:
// 60 - 50 leaves 10, split into 7 and 2, and the undivided coin isn't issued, hence 59. In row
// three nothing is left for the owners. A reward of 0 or a height inside the round also leaves
// them out.
it.each([
  // Height and reward of the last block, coins left to issue, the owners' parts, all newly issued coins
  [4, '50', 1000n, [75n, 25n], 150n],
  [4, '50', 60n, [7n, 2n], 59n],
  [4, '50', 50n, [], 50n],
  [4, '0', 1000n, [], 0n],
  [3, '50', 1000n, [], 50n],
])(
  'at height %i, issues the reward of %s, and for the owners no more than is left of %i',
  async (height, reward, issued, rewards, circulations) => {
    // The slice keeps block 3 alone for height 3 and both blocks for height 4, so the last one is
    // the block being paid.
    const blocks = [
      { height: 3, totalFee: '100', reward: '50' },
      { height: 4, totalFee: '7', reward },
    ].slice(0, height - 2);
    const { books } = await tick('homeChain', blocks, {
      getShareEntityHolders: () => [
        { address: 'a', numberOfShareEntities: 3 },
        { address: 'b', numberOfShareEntities: 1 },
      ],
      getAsset: () => ({ issuedAssetPrealnum: issued, circulatedAssetPrealnum: 0n }),
    });
    const fee = BigInt(blocks.at(-1)!.totalFee);
    const expected: unknown[] = [['updateForgingAccount', fee + BigInt(reward)]];
    const holders = rewards.map((share, i) => ({ address: 'ab'[i], rewards: share }));
    // The owners are booked ahead of the forger, and the issued coins come last. Empty or zero
    // amounts must leave no call behind.
    if (rewards.length) expected.unshift(['updateHoldingAccount', holders]);
    if (circulations) expected.push(['accumulateCirculations', 'RVDEH', 'RVLN', circulations]);
    expect(books).toEqual(expected);
  },
);
