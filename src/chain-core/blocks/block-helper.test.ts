/*
 * Tests the block helper, the milestones and the prefix map on small sample chains. A helper is
 * resolved from sample modules, whose options change the genesis config or supply host getters,
 * and stored blocks come from `hostWith`. Expected values are mostly literals worked out by hand,
 * so a change of rounding, byte order or rule height shows up as a wrong number. Cases that hold
 * for more than one generation run once per generation, since field names and rules differ between
 * them.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { createKeypair, detachedSign } from '#chain-core/model/accounts/account-keys';
import { BlockType } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import { Resolve } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { MilestonesHelper } from './milestones';
import { PrefixMap } from './prefix-map';
import { hostWith, sampleModules, type SampleOptions } from './testing/sample-chain';

/**
 * Resolves a new helper from its own set of modules, so config and host options given in one test
 * do not reach another.
 */
const helperOf = (generation: GenerationName, options?: SampleOptions) =>
  Resolve(BlockHelper, sampleModules(generation, options));

describe('rounds', () => {
  // With 50 blocks in a round, round 2 runs from height 51 to 100, which the rows below check on
  // both sides of the border.
  const helper = helperOf('general', { genesis: { blockPerRound: 50 } });
  it.each([
    // height, kind, round, first and last height, blocks still to come, round of the next block
    [1, BlockType.GENESIS, 1, 1, 50, 49, 1],
    [2, BlockType.COMMON, 1, 1, 50, 48, 1],
    [50, BlockType.ROUNDEND, 1, 1, 50, 0, 2],
    [51, BlockType.COMMON, 2, 51, 100, 49, 2],
    [100, BlockType.ROUNDEND, 2, 51, 100, 0, 3],
  ])('contain height %i at the right place', (height, kind, round, start, end, left, next) => {
    // One array for the six results lets a failed row show all of them at once. The last figure
    // differs from the round of the block itself at a round's end: height 50 is in round 1, but
    // the next block is in round 2.
    expect([
      helper.parseTypeByHeight(height),
      helper.calcRoundByHeight(height),
      helper.calcRoundStartHeightByHeight(height),
      helper.calcRoundEndHeightByHeight(height),
      helper.calcBlockNumberToRoundEnd(height),
      helper.calcBlockChainRoundByHeight(height),
    ]).toEqual([kind, round, start, end, left, next]);
    expect(helper.isRoundLastBlock(height)).toBe(left === 0);
  });

  it('begin with a genesis block, even if a round has only one block', () => {
    // Height 1 is here both the first block of the chain and the last of its round. The genesis
    // kind must win, and height 2 is then a plain round end.
    const single = helperOf('general', { genesis: { blockPerRound: 1 } });
    expect([1, 2].map((height) => single.parseTypeByHeight(height))).toEqual([
      BlockType.GENESIS,
      BlockType.ROUNDEND,
    ]);
    // This uses the helper with 50 blocks per round. The results fit the round of the next block,
    // which is 1 after height 1 and 2 after both 50 and 51. So the change comes with the last
    // block of a round, not with the first block of the next.
    expect([helper.isRoundChange(1, 50), helper.isRoundChange(50, 51)]).toEqual([true, false]);
  });
});

/**
 * Fills all 64 bytes with the height, so a signature tells which block it belongs to: height 7
 * gives `07` 64 times. A byte holds no more than 255, so heights must stay below 256.
 */
const signatureOf = (height: number) => new Uint8Array(64).fill(height);
/**
 * The same number must give the same key at each call, because the tests compare addresses made
 * from separate calls.
 */
const keyOf = (forger: number) => createKeypair(`forger ${forger}`).publicKey;

describe.each(['general', 'homeChain', 'dunmore'] as const)('the blocks of a %s chain', (generation) => {
  const roundHash = new Uint8Array(32).fill(99);
  // The index is the height minus one. Forger 1 makes blocks 2 and 4, both in the first round, so
  // a list of that round's forgers has a duplicate to drop.
  const forgers = [0, 1, 2, 1, 3, 4, 5, 6];
  // Index 3 is height 4, the last block of the first round, and it alone gets a round asset. The
  // same bytes go into both hash fields because the generations read different ones.
  const { blocks, blockGetterHelper } = hostWith(
    generation,
    forgers.map((forger, i) => ({
      height: i + 1,
      signatureBuffer: signatureOf(i + 1),
      generatorPublicKeyBuffer: keyOf(forger),
      asset: {
        roundLastAsset: i === 3 ? { hashBuffer: roundHash, chainOnChainBuffer: roundHash } : undefined,
      },
    })),
  );
  const helper = helperOf(generation, { host: { blockGetterHelper } });

  it('are found, or named in the error if they are missing', async () => {
    expect(await helper.forceGetBlockByHeight(3)).toBe(blocks[2]);
    // Both ends of this range are included.
    expect((await helper.forceGetBlockListByHeightRange(5, 6)).map(({ height }) => height)).toEqual([5, 6]);
    // Unlike the `forceGet` methods, this lookup does not throw for blocks that are not there.
    const heights = async (min: number, max: number) =>
      (await helper.getBlocksByRange(min, max)).map(({ height }) => height);
    // Equal bounds give an empty list, and a range that runs past the last block is cut to the
    // blocks that exist, here 7 and 8.
    expect([await heights(5, 5), await heights(7, 20)]).toEqual([[], [7, 8]]);
    await expect(helper.forceGetBlockByHeight(9)).rejects.toThrow('height:9 in blocks not exist');
    await expect(helper.forceGetBlockListByHeightRange(6, 5)).rejects.toThrow('min and max out of range');
    // Without host getters, a forced lookup names the missing getter. The spelling in the message
    // is part of the expected text.
    await expect(helperOf(generation).forceGetBlockByHeight(1)).rejects.toThrow(
      'blockGetterHelper in moduleStroge not exist',
    );
    // Without host getters this lookup gives undefined and does not throw, unlike the one above.
    expect(await helperOf(generation).getCurrentProcessingBlockPlotChecker()).toBeUndefined();
  });

  it('list each forger of a round once, and read only keys and signatures if the host has getters for these', async () => {
    // Blocks 1 to 4 were made by forgers 0, 1, 2 and 1, so three addresses are expected, in order
    // of first appearance.
    const addresses = [0, 1, 2].map((forger) => helper.addressOf(keyOf(forger)));
    expect(await helper.forceGetBlockGeneratorAddressByRound(1)).toEqual(addresses);
    // These getters answer with forger 7 and signature 7, while block 1 has forger 0 and signature
    // 1. The results below therefore prove that the block itself was not used.
    const quick = {
      ...blockGetterHelper,
      getBlockGeneratorPublicKeyBufferByHeight: () => keyOf(7),
      getBlockSignatureByHeight: () => signatureOf(7),
    };
    expect(await helper.forceGetBlockGeneratorAddressByHeight(1, quick)).toBe(helper.addressOf(keyOf(7)));
    expect(await helper.forceGetBlockSignatureByHeight(1, quick)).toBe('07'.repeat(64));
  });

  it('are linked by the hash of each round', async () => {
    const digest = (...parts: Uint8Array[]) => bytesToHex(sha256(concatBytes(...parts)));
    const signatures = (...heights: number[]) => heights.map(signatureOf);
    // The first round has no round before it, so the digest covers the signatures of blocks 1 to
    // 3. Block 4's own signature is left out.
    expect(await helper.calcChainOnChainHash(4)).toBe(digest(...signatures(1, 2, 3)));
    // The second round starts with the hash stored in block 4, then takes the signatures from
    // block 4 up to block 7. Block 4 thus counts twice, through its hash and through its
    // signature.
    expect(await helper.calcChainOnChainHash(8)).toBe(digest(roundHash, ...signatures(4, 5, 6, 7)));
  });

  it('need two signatures if the forger has a second key', async () => {
    const [first, second] = [createKeypair('first'), createKeypair('second')];
    // The keys are set before signing, since changing a signed block would make its signature
    // fail, as the case with another height shows.
    const block = blocks[1].with({
      generatorPublicKeyBuffer: first.publicKey,
      generatorSecondPublicKeyBuffer: second.publicKey,
    });
    // The flags must match those that `verifyBlockSignature` passes to `getBytes`: the first is
    // true for the generator's key and false for the second key.
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), first.secretKey);
    // The first signature is valid here, yet a block that names a second key is refused until it
    // has the second signature as well.
    await expect(helper.verifyBlockSignature(block)).rejects.toThrow('Invalid Block miss signSignature');
    block.signSignatureBuffer = detachedSign(block.getBytes(false, true, true), second.secretKey);
    await helper.verifyBlockSignature(block);
    // A second signature that is present but wrong gives another message than a missing one.
    await expect(
      helper.verifyBlockSignature(block.with({ signSignatureBuffer: signatureOf(1) })),
    ).rejects.toThrow('Invalid Block signSignature');
    // Another height changes the signed bytes. The error names the first signature, so that one is
    // checked first, and `taskLabel` takes the place of `Block` in the text.
    await expect(helper.verifyBlockSignature(block.with({ height: 3 }), { taskLabel: 'X' })).rejects.toThrow(
      'Invalid X signature',
    );
    expect(() => helper.verifyBlockVersion({ version: 2 })).toThrow('blockChain version 1');
  });
});

it('keeps one summary for each stored block, and adds up those of consecutive blocks', () => {
  const helper = helperOf('general');
  const { blocks } = hostWith('general', [
    { height: 7, timestamp: 70, blockParticipation: '5', signature: 'aa', previousBlockSignature: 'x' },
    { height: 8, timestamp: 80, blockParticipation: '6', signature: 'bb', previousBlockSignature: 'y' },
  ]);
  const run = blocks.map((block) => helper.parseBlockToPlotChecker(block));
  // `toBe` compares identity: the second call must return the same object, not an equal one.
  expect(helper.parseBlockToPlotChecker(blocks[0])).toBe(run[0]);
  expect(helper.getBlockFromPlotChecker(run[0])).toBe(blocks[0]);
  // A run takes height and timestamp from its last block and the previous signature from its
  // first. Participations are added, 5 + 6 = 11, and signatures are joined in order.
  expect(helper.parseBlockPlotCheckerListToPlotChecker(run)).toMatchObject({
    height: 8,
    timestamp: 80,
    blockParticipation: 11n,
    totalFee: 0n,
    signature: 'aabb',
    previousBlockSignature: 'x',
  });

  // Spreading the checker copies its fields into a plain object without the signature. The two
  // amounts are then set again as text.
  const { signature, ...body } = run[0];
  const unsigned = { ...body, totalFee: '0', blockParticipation: '0' };
  expect(signature).toBe('aa');
  // A summary with no signature gets 64 bytes of `ff` in its place.
  expect(helper.parseNewBlockToPlotChecker(unsigned).signature).toBe('ff'.repeat(64));
  expect(helper.parseNewBlockToPlotChecker(blocks[0].with({ signature: '' })).signature).toBe('');
});

it('hashes changed balances in the same way, whatever their order', () => {
  const helper = helperOf('homeChain');
  // The addresses `a` and `B` differ in case on purpose: sorting by character code puts `B` first,
  // while an alphabetical sort would not.
  const changes = { a: { M1: { XYZ: -5n, ABC: 3n } }, B: { M1: { ABC: 1n } } };
  // The parts are joined with no separator between entries. The double hyphen before 5 is the
  // separator followed by the minus sign.
  const expected = bytesToHex(sha256(utf8ToBytes('B-M1-ABC-1a-M1-ABC-3a-M1-XYZ--5')));
  expect(helper.calcAssetChangeHash(changes)).toBe(expected);
  expect(helper.calcAssetChangeHash({ B: changes.B, a: { M1: { ABC: 3n, XYZ: -5n } } })).toBe(expected);
  // An address without any change leaves nothing to hash, so there is no digest at all.
  expect(helper.calcAssetChangeHash({ a: {} })).toBeUndefined();
});

// Rows hold the better candidate first. More votes beat higher productivity, forging entities beat
// votes on the home chain, and in the Dunmore row the lower public key wins.
it.each([
  ['general', { vote: 2n }, { vote: 1n, productivity: 1 }],
  ['general', { vote: 1n, productivity: 0.5 }, { vote: 1n, productivity: 0.4 }],
  ['homeChain', { numberOfForgeEntities: 2 }, { numberOfForgeEntities: 1, vote: 9n }],
  ['homeChain', { producedblocks: 2 }, { producedblocks: 1 }],
  ['dunmore', { publicKey: 'a' }, { publicKey: 'b' }],
] as const)('ranks the candidates of a %s chain', (generation, better, worse) => {
  const helper = helperOf(generation);
  // Both input orders are tried, because a comparison that left the list as it was, or just
  // reversed it, would pass one of them.
  expect(helper.sortInRankAccountInfoList([worse, better])).toEqual([better, worse]);
  expect(helper.sortInRankAccountInfoList([better, worse])).toEqual([better, worse]);
});

describe('weights', () => {
  const weights = { balanceWeight: 5, numberOfTransactionsWeight: 3 };
  const genesis = { accountParticipationWeightRatio: weights, blockParticipationWeightRatio: weights };

  it('count balances and transactions', () => {
    const helper = helperOf('general', { genesis });
    // One is added to the number of transactions before weighing: (2 + 1) * 10 = 30.
    expect(helper.calcTpowParticipation(2, 10)).toBe(30n);
    // 100 * 5 for the balance and 2 * 3 for the transactions make 506.
    expect(helper.calcAccountRoundEquity(2, '100')).toBe('506');
    expect(helper.calcBlockParticipation({ totalChainAsset: '100', numberOfTransactions: 1 })).toBe('503');
  });

  // In the first row alone the transactions are multiplied by the rate: 500 + 2 * 3 * 2 = 512. One
  // block later, with another `bnid` or on another chain, the rate no longer counts and the result
  // is 506.
  it.each([
    ['orvane', 'b', 345989, '512'],
    ['orvane', 'b', 345990, '506'],
    ['orvane', 'c', 7, '506'],
    ['velto', 'b', 7, '506'],
  ])('on Dunmore %s %s at height %i give %s', (chainName, bnid, height, equity) => {
    const helper = helperOf('dunmore', { genesis: { ...genesis, chainName, bnid } });
    // The rate is not given here but follows from the round asset. The expected 512 needs a rate
    // of 2, which fits 9 / 4 rounded down.
    const [block] = hostWith('dunmore', [
      { height, asset: { roundLastAsset: { maxBeginBalance: '9', maxTxCount: 4 } } },
    ]).blocks;
    expect(helper.calcAccountRoundEquity(2, '100', block)).toBe(equity);
  });
});

describe('rewards', () => {
  const votePercent = { numerator: 6, denominator: 10 };
  const genesis = { rewardPercent: { votePercent, forgePercent: { numerator: 4, denominator: 10 } } };
  const block = { magic: 'W2RHN', height: 188613, totalFee: '9', reward: '101' };

  // Fee and reward are split separately and the voters' parts rounded down: 6/10 of 9 is 5 and of
  // 101 is 60, so voters get 65 and the forger 45. Splitting 110 at once would give them 66.
  // Without the fee the parts are 60 and 41. At height 1, or with no equity, the forger gets
  // everything.
  it.each([
    // The generation, changes to `block`, the total equity of the voters, the forger's part, the voters' part
    ['general', {}, 3n, 45n, 65n],
    ['general', { height: 188614 }, 3n, 41n, 60n],
    ['dunmore', { height: 188614 }, 3n, 45n, 65n],
    ['general', { magic: 'ZKPQ4', height: 1 }, 3n, 101n, 0n],
    ['general', {}, 0n, 110n, 0n],
  ] as const)('of a %s block with %o and equity %i', (generation, changes, equity, reward, vrewards) => {
    const split = helperOf(generation, { genesis }).calcRewardsForForginAndVoting(
      { ...block, ...changes },
      equity,
    );
    expect(split).toMatchObject({ reward, vrewards });
    // The forger's part is also reported by source, and the two figures must add up to it.
    expect(split.blockFee + split.blockReward).toBe(reward);
  });

  it('are divided among the voters in whole units', () => {
    const voters = [
      { address: 'a', equity: 1n },
      { address: 'b', equity: 2n },
    ];
    // Shares are rounded down: 10 * 1 / 3 gives 3 and 10 * 2 / 3 gives 6. The unit left over is
    // reported, not given to a voter.
    expect(helperOf('general').calcBlockVotesRewards(voters, 3n, 10n)).toEqual({
      voteRewardList: { a: 3n, b: 6n },
      vrewardsRemaining: 1n,
    });
  });

  // Shares are rounded down, so 10 over 3 and 4 entities gives 4 and 5, and the supply grows by 50
  // + 9 = 59, without the lost unit. A holder with no entities gets no entry. With a reward of 0
  // the pool is not paid out either.
  it.each([
    ['50', 100n, [3, 1], [75n, 25n], 150n],
    ['50', 10n, [3, 4], [4n, 5n], 59n],
    ['50', 10n, [0, 4], [10n], 60n],
    ['0', 10n, [3, 4], [], 0n],
    ['50', 0n, [3, 4], [], 50n],
  ])('of %s with a pool of %i for the entities %o', (reward, pool, entities, rewards, circulations) => {
    const holders = entities.map((numberOfShareEntities, i) => ({ address: `${i}`, numberOfShareEntities }));
    const total = entities.reduce((sum, number) => sum + number, 0);
    const split = helperOf('homeChain').calcForginAndHoldingRewards(
      { totalFee: '7', reward },
      pool,
      total,
      holders,
    );
    expect(split.holdingRewardsList.map((share) => share.rewards)).toEqual(rewards);
    // The fee of 7 goes to the forger but is not part of `circulations`, which counts the reward
    // and the shares paid.
    expect([split.forgingRewards, split.circulations]).toEqual([BigInt(reward) + 7n, circulations]);
  });
});

describe('milestones', () => {
  // There is one more reward than there are heights: the last one holds after the last height.
  const helperWith = (heights: number[], rewards: string[]) =>
    Resolve(
      MilestonesHelper,
      sampleModules('general', { genesis: { rewardPerBlock: { heights, rewards }, genesisAmount: '1000' } }),
    );

  it('set the reward of a block and the supply', () => {
    const helper = helperWith([10, 20], ['5', '3', '0']);
    const heights = [1, 2, 10, 11, 20, 21];
    // A milestone height still has the old reward: 10 gives 5 and 11 gives 3. The genesis block
    // has none.
    expect(heights.map((height) => helper.calcReward(height))).toEqual(['0', '5', '5', '3', '3', '0']);
    const supplies = [1, 7, 10, 15, 20, 99].map((height) => helper.calcSupply(height));
    // Height 7 adds six blocks of 5 to 1000, which gives 1030. Height 15 adds nine of 5 and five
    // of 3, which gives 1060. After height 20 nothing is added.
    expect(supplies).toEqual(['1000', '1030', '1045', '1060', '1075', '1075']);
    expect(helper.calcAllSupply()).toBe('1075');
    for (const height of [0, -1, 1.5]) {
      expect(() => helper.calcReward(height)).toThrow('height in {target} is invalid');
      expect(() => helper.calcSupply(height)).toThrow('height in {target} is invalid');
    }
  });

  it('may begin with the genesis block, and must be in order', () => {
    // The first reward covers just the genesis block, so blocks 2 to 4 add 7 each: height 3 gives
    // 1014 and height 4 gives 1021.
    const helper = helperWith([1, 4], ['0', '7', '0']);
    expect([1, 3, 4, 5].map((height) => helper.calcSupply(height))).toEqual(['1000', '1014', '1021', '1021']);
    // The order is checked while the helper is built, so the error comes before any calculation.
    expect(() => helperWith([4, 1], ['0', '7', '0'])).toThrow('milestones in config is invalid');
  });
});

it('adds a prefix to copied keys', () => {
  const map = PrefixMap.fromPrefix<number>('1/', [['a', 1]]);
  // Merging changes the map itself and returns a map to chain on. The second merge replaces the
  // value of `1/a`, which keeps its first place because a Map orders keys by first insertion.
  map.mergeWithPrefix('1/', new Map([['b', 2]])).mergeWithPrefix('1/', new Map([['a', 3]]));
  expect([...map]).toEqual([
    ['1/a', 3],
    ['1/b', 2],
  ]);
});
