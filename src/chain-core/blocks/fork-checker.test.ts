/*
 * Checks which of two chains a node follows when a peer's block arrives. Chains are written as
 * strings of letters, and `decide` reduces a result to its plot, its height and the height of the
 * block it names. The last table skips the chains and compares two block summaries directly. One
 * checker serves all tests, since the chains are passed in with each call.
 */
import { describe, expect, it, vi } from 'vitest';
import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import { Resolve } from '#toolkit/module-store';
import { BlockForkChecker, BlockPlot } from './fork-checker';
import { BlockPlotChecker, type BlockSummary } from './plot-checker';
import { hostWith, sampleModules } from './testing/sample-chain';

const signatureOf = (name: string, height: number) => `${name}${height}`.padStart(128, '0');

/** One letter for each block: two chains have the same blocks up to the first letter that differs. */
function chainOf(letters: string, changes: object = {}): BlockGetterHelper {
  // Each signature contains all letters so far, so blocks after a split differ even where the
  // letters agree again.
  const names = [...letters].map((_, i) =>
    signatureOf(letters.slice(0, i + 1).replace(/[^a-f]/g, ''), i + 1),
  );
  // Every fourth block ends a round, and its hash is the signature of the block before it. Chains
  // that split after block 3 therefore still agree on the hash at 4, though their blocks at 4
  // differ, and the search must go one block further down to find 3.
  const { blockGetterHelper } = hostWith(
    'general',
    names.map((signature, i) => ({
      height: i + 1,
      timestamp: 10 * i,
      signature,
      previousBlockSignature: names[i - 1] ?? '',
      asset: (i + 1) % 4 ? {} : { roundLastAsset: { hash: names[i - 1] } },
      ...(i === letters.length - 1 ? changes : {}),
    })),
  );
  return blockGetterHelper;
}

/**
 * The limit of 10 separates two rows below: a split after block 3 is 9 blocks back from height 12
 * and gets compared, but 13 back from height 16, where the node keeps its chain.
 */
const checker = Resolve(
  BlockForkChecker,
  sampleModules('general', { genesis: { blockPerRound: 4, maxApplyAndConfirmedBlockHeightDiff: 10 } }),
);
const last = async (chain: BlockGetterHelper) => chain.getLastBlock();
const decide = async (ours: BlockGetterHelper, theirs: BlockGetterHelper, height?: number) => {
  const block = height ? (await theirs.getBlockByHeight(height))! : await last(theirs);
  const { plot, height: at, block: named } = await checker.checkNewBlock(block, theirs, ours);
  return [plot, at, named?.height];
};

describe('a block from another chain', () => {
  const common = 'aaaaaaaaaaaa';

  it.each([
    ['that is already the last one of this chain', 'aaaaaa', 'aaaaaa', ['MERGE', 6, 6]],
    ['that comes next', 'aaaaaa', 'aaaaaaa', ['MERGE', 7, 7]],
    ['that is further on', 'aaaaaa', 'aaaaaaaaaa', ['MERGE', 10, 10]],
    ['of a chain that split off in this round', 'aaaaaa', 'aaaaabbb', ['FORK', 5, 5]],
    ['of a chain that split off in an earlier round', common, 'aaabbbbbbbbbbb', ['FORK', 3, 3]],
    [
      'of the same height with another parent and the greater signature',
      common,
      'aaabbbbbbbbb',
      ['FORK', 3, 3],
    ],
    [
      'of the same height with another parent and the smaller signature',
      'aaabbbbbbbbb',
      common,
      ['KEEP', 12, 12],
    ],
    [
      'of the same height, but of a chain that split off too long ago',
      'a'.repeat(16),
      `aaa${'b'.repeat(13)}`,
      ['KEEP', 16, 16],
    ],
  ])('%s', async (_, ours, theirs, result) => {
    expect(await decide(chainOf(ours), chainOf(theirs))).toEqual(result);
  });

  it('that is lower is accepted if known, else ignored', async () => {
    expect(await decide(chainOf('aaaaaa'), chainOf('aaaaaa'), 4)).toEqual(['MERGE', 4, 4]);
    // This chain has another block at 4, and a lower block can't replace its end, so the result
    // names the end at 6.
    expect(await decide(chainOf('aaaaaa'), chainOf('aabb'), 4)).toEqual(['KEEP', 6, 6]);
  });

  it('with the same parent wins if it is earlier', async () => {
    const [early, late] = [chainOf('aaab', { timestamp: 25 }), chainOf('aaac', { timestamp: 29 })];
    // The later block has the greater signature, but time is compared first. The result goes back
    // to the parent at 3, and names no block because 3 is not the end of this chain.
    expect(await decide(late, early)).toEqual(['FORK', 3, undefined]);
    expect(await decide(early, late)).toEqual(['KEEP', 4, 4]);
  });

  it('loses a tie against the block that this node is making', async () => {
    const own = chainOf('aaa');
    const [made] = hostWith('general', [
      { height: 4, timestamp: 30, previousBlockSignature: signatureOf('aaa', 3) },
    ]).blocks;
    const busy = { ...own, getCurrentGenerateBlock: () => made };
    // The height is 3 and not 4 because KEEP reports the last finished block, not the one in the
    // making.
    expect(await decide(busy, chainOf('aaaf'))).toEqual(['KEEP', 3, 3]);
  });

  it('of a chain with another genesis block is refused', async () => {
    // Block 1 differs already, so the search down from 3 ends there with an error.
    await expect(decide(chainOf('aaaa'), chainOf('bbbbbb'))).rejects.toThrow('GenesisBlock not match');
  });

  it('that is accepted during a replay makes its peer a source of blocks', async () => {
    const [own, theirs] = [chainOf('aaa'), chainOf('aaaa')];
    const addChainChannels = vi.fn();
    const replay = {
      currentBlock: await last(own),
      blockGetterHelper: own,
      chainChannelGroup: { addChainChannels },
    };
    const channel = { toBlockGetterHelper: () => theirs };
    const busy = { ...own, getCurrentReplayingBlockInfo: () => replay };
    const { plot } = await checker.checkNewBlockFromChainChannel(await last(theirs), channel, busy);
    expect([plot, addChainChannels.mock.calls]).toEqual([BlockPlot.MERGE, [[channel]]]);
  });
});

const summary: BlockSummary = {
  height: 5,
  timestamp: 50,
  previousBlockSignature: 'p',
  blockParticipation: '5',
  numberOfTransactions: 5,
  totalFee: '5',
  signature: 'b',
};

// The changes apply to the other block, and the result is for the node that holds `summary`.
// Several rows let a later criterion point the other way, to pin the order of comparison.
// Participation '10' must beat '5', which fails if the values are compared as text.
it.each<[keyof typeof BlockPlot, Partial<BlockSummary>]>([
  ['KEEP', { timestamp: 51, totalFee: '9' }],
  ['FORK', { timestamp: 49, previousBlockSignature: 'q' }],
  ['FORK', { previousBlockSignature: 'q', blockParticipation: '1' }],
  ['KEEP', { blockParticipation: '4', numberOfTransactions: 9 }],
  ['FORK', { blockParticipation: '10', numberOfTransactions: 1 }],
  ['KEEP', { numberOfTransactions: 4, totalFee: '9' }],
  ['KEEP', { numberOfTransactions: 6, totalFee: '4' }],
  ['FORK', { totalFee: '6', signature: 'a' }],
  ['KEEP', { signature: 'a' }],
  ['FORK', { signature: 'c' }],
  ['MERGE', {}],
])('decides to %s against a block of the same height with %o', (plot, changes) => {
  const theirs = new BlockPlotChecker({ ...summary, ...changes });
  expect(checker.checkSameHeightBlockPlot_(new BlockPlotChecker(summary), theirs)).toBe(plot);
});
