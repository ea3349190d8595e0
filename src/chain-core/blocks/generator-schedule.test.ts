/*
 * Checks the forger schedule on small sample chains. scheduleOf builds a chain from a list of
 * forgers and slots, and returns the schedule, the last block and functions that translate between
 * forger numbers and addresses. take then reads a limited number of slots. With four blocks per
 * round and ten seconds per slot, a window lasts 40 seconds, which explains the times expected in
 * the cases.
 */
import { describe, expect, it } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import type { GenerationName } from '#chain-core/model/generation';
import { Resolve } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { BlockGeneratorCalculator, type GeneratorSlot } from './generator-schedule';
import { addressKey, assignSlots, windowOf, windowStart } from './slots';
import { hostWith, sampleModules } from './testing/sample-chain';

it('divides the time after a round into windows', () => {
  const grid = { reference: 100, blockPerRound: 4, forgeInterval: 10 };
  // Window 0 covers the slots 110 to 140, and the reference time 100 counts as part of it too.
  // Window 2 starts at 110 + 2 * 40 = 190.
  const times = [100, 110, 140, 150, 180, 190];
  expect(times.map((time) => windowOf(time, grid))).toEqual([0, 0, 0, 1, 1, 2]);
  expect([0, 1, 2].map((window) => windowStart(window, grid))).toEqual([110, 150, 190]);
});

it('orders the forgers of a window by their numbers', () => {
  expect(['xABC', 'xABD', 'xCBA'].map((address) => addressKey(address, 1000, true))).toEqual([112, 88, 112]);
  // The character codes of A, B and C add up to 198, which is multiplied by the seed 1000. A sum
  // ignores the order of the letters, so xABC and xCBA share a number above.
  expect(addressKey('xABC', 1000, false)).toBe(198_000);
  const keys: Record<string, number> = { a: 3, b: 1, c: 3, d: 0 };
  // The list is cut to three before it is sorted. Forgers with equal numbers keep their order.
  expect(assignSlots(['c', 'b', 'a', 'd'], 3, (address) => keys[address])).toEqual(['b', 'c', 'a']);
});

/**
 * Forger numbers in the tests are indexes into this list. Numbers 0 to 3 are elected. Number 7
 * makes the genesis block, which therefore uses up no elected forger's turn.
 */
const keys = Array.from({ length: 8 }, (_, i) => createKeypair(`forger ${i}`).publicKey);

/**
 * Rounds of four blocks, a slot every 10 seconds. The genesis block and the last block of each round name the first
 * four forgers.
 * @param forgers of the blocks from height 2 on, each with the slot in which it was made.
 */
function scheduleOf(
  generation: GenerationName,
  forgers: [forger: number, slot: number, changes?: object][] = [],
  genesis: object = {},
) {
  const addressOf = (forger: number) =>
    Resolve(BlockHelper, sampleModules(generation)).addressOf(keys[forger]);
  const elected = [0, 1, 2, 3].map((forger) => ({ address: addressOf(forger) }));
  const round = { nextRoundDelegates: elected, nextRoundGenerators: elected };
  const { blocks, blockGetterHelper } = hostWith(
    generation,
    [[7, 0] as const, ...forgers].map(([forger, slot, changes], i) => ({
      height: i + 1,
      timestamp: 10 * slot,
      generatorPublicKeyBuffer: keys[forger],
      signatureBuffer: new Uint8Array(64).fill(i + 1),
      asset: i % 4 === 3 ? { roundLastAsset: round } : {},
      ...changes,
    })),
  );
  const changes = { blockPerRound: 4, forgeInterval: 10, ...round, ...genesis };
  const modules = sampleModules(generation, { genesis: changes, host: { blockGetterHelper } });
  blocks[0].asset.genesisAsset = {
    nextRoundDelegates: elected,
    nextRoundGenerators: elected,
  } as never;
  const schedule = Resolve(BlockGeneratorCalculator, modules);
  const last = blocks.at(-1)!;
  const forgerOf = ({ address }: { address: string }) =>
    keys.findIndex((_, forger) => addressOf(forger) === address);
  return { schedule, last, forgerOf, addressOf };
}

async function take(slots: AsyncIterable<GeneratorSlot>, count: number): Promise<GeneratorSlot[]> {
  const taken: GeneratorSlot[] = [];
  // Without toTimestamp the schedule never ends, so the break is needed. A schedule that ends
  // earlier gives fewer slots than count.
  for await (const slot of slots) if (taken.push(slot) === count) break;
  return taken;
}

describe.each(['general', 'homeChain', 'dunmore'] as const)('the schedule of a %s chain', (generation) => {
  it('gives each elected forger one slot in the first window', async () => {
    const { schedule, last, forgerOf } = scheduleOf(generation);
    const slots = await take(schedule.calcGenerateBlockDelegateGenerator(last), 9);
    expect(slots.map(({ timestamp }) => timestamp)).toEqual([10, 20, 30, 40, 50, 60, 70, 80, 90]);
    expect(slots.slice(0, 4).map(forgerOf).sort()).toEqual([0, 1, 2, 3]);
    expect(slots.slice(4, 8).map(forgerOf)).toEqual(slots.slice(0, 4).map(forgerOf));

    const skipping = schedule.calcGenerateBlockDelegateGenerator(last, { toTimestamp: 70, yieldSkip: 3 });
    // Slots 10 and 20 are skipped, then 40 and 50. 70 is returned although it is only one step
    // after 60, because it is toTimestamp, and the schedule ends there.
    expect((await take(skipping, 9)).map(({ timestamp }) => timestamp)).toEqual([30, 60, 70]);
  });

  it('leaves out those who forged in the window, and works for a block that is not stored yet', async () => {
    const { schedule, last, forgerOf } = scheduleOf(generation, [
      [2, 1],
      [0, 3],
    ]);
    const [slot] = await take(schedule.calcGenerateBlockDelegateGenerator(last), 1);
    // Forgers 2 and 0 have had their turns in window 0, which leaves 1 and 3 for its last slot at
    // 40.
    expect([1, 3]).toContain(forgerOf(slot));
    expect((await schedule.calcNextBlockGenerator(last)).address).toBe(slot.address);
    // Height 4 ends a round, so the next forgers are read from this block itself, handed over
    // through blockCache. Without roundLastAsset there is no list, and the call fails.
    const unstored = last.with({ height: 4, asset: last.asset.with({ roundLastAsset: undefined }) });
    await expect(schedule.calcNextBlockGenerator(unstored)).rejects.toThrow();
  });

  it('finds the same forger by the fast method', async () => {
    const { schedule, last } = scheduleOf(generation, [[2, 1]]);
    // The last block is at 10. 20 and 40 lie in window 0, 50 starts window 1, and 130 starts
    // window 3, to which the fast method jumps directly.
    for (const toTimestamp of [20, 40, 50, 130]) {
      const { address } = await schedule.calcGenerateBlockDelegate(last, { toTimestamp });
      const short = await schedule.fastCalcGenerateBlockDelegate(last, { toTimestamp });
      expect(short).toEqual({ address, timestamp: toTimestamp });
    }
    const now = await schedule.fastCalcGenerateBlockGenerator(last, { nowTimestamp: 27 });
    expect(now.timestamp).toBe(30);
    // 25 lies between the slots 20 and 30, so the search ends without a match.
    await expect(schedule.calcGenerateBlockGenerator(last, { toTimestamp: 25 })).rejects.toThrow();
    await expect(schedule.fastCalcGenerateBlockDelegate(last, { toTimestamp: 10 })).rejects.toThrow(
      'lastblock timestamp(10) should not be greater than toTimestamp(10)',
    );
    const endless = schedule.calcGenerateBlockGeneratorIterator(last, { ignoreOfflineGeneraters: true });
    await expect(take(endless, 1)).rejects.toThrow(RangeError);
  });

  it('fails if nobody can forge', async () => {
    const nobody = { nextRoundDelegates: [], nextRoundGenerators: [] };
    const empty = scheduleOf(generation, [], nobody);
    empty.last.asset.genesisAsset = nobody as never;
    const slots = empty.schedule.calcGenerateBlockDelegateGenerator(empty.last);
    await expect(take(slots, 1)).rejects.toThrow('nobody can forge in window 0 after height 1');
  });
});

describe('forgers who were offline', () => {
  it('are recorded by window, and get no second turn in it', async () => {
    const first = scheduleOf('general');
    // 60 is the second slot of window 1. Four forgers missed 10 to 40, and one missed 50.
    const slot = await first.schedule.calcGenerateBlockDelegate(first.last, { toTimestamp: 60 });
    const record = slot.roundOfflineGeneratersHashMap!;
    expect(Object.entries(record).map(([window, list]) => [window, list.split(',').length])).toEqual([
      ['0', 4],
      ['1', 1],
    ]);
    const offline = first.forgerOf({ address: record[1] });
    const forger = first.forgerOf(slot);

    const second = scheduleOf('general', [[forger, 6, { roundOfflineGeneratersHashMap: record }]]);
    const slots = await take(second.schedule.calcGenerateBlockDelegateGenerator(second.last), 3);
    // After the block at 60, window 1 has the slots 70 and 80 left for the two who had no turn.
    // The third slot is 90, where window 2 begins.
    expect(slots.slice(0, 2).map(second.forgerOf).sort()).toEqual(
      [0, 1, 2, 3].filter((other) => other !== offline && other !== forger),
    );
    expect(slots[2].timestamp).toBe(90);
  });

  it('are not counted up to a forged timestamp in the far future', async () => {
    const { schedule, last } = scheduleOf('general');
    const passed: number[] = [];
    const onWindowPassed = (window: number, offline: readonly string[]) => {
      passed.push(window, offline.length);
      throw new Error('no such record');
    };
    // At 40 seconds a window, this end is 100 million windows away. The error from the callback
    // stops the search after the first.
    const far = { toTimestamp: 4_000_000_000, onWindowPassed };
    await expect(schedule.calcGenerateBlockDelegate(last, far)).rejects.toThrow('no such record');
    expect(passed).toEqual([0, 4]);

    // The home chain records no missed slots, so its search starts with the last window and
    // doesn't call onWindowPassed.
    const homeChain = scheduleOf('homeChain');
    expect(
      homeChain.forgerOf(await homeChain.schedule.calcGenerateBlockDelegate(homeChain.last, far)),
    ).toBeLessThan(4);
  });
});

it('continues a late round with the forgers of the round before, on chains with delegates', async () => {
  // These make the blocks 2 to 8. Round 2 has only three different forgers, 4, 5 and 6, where four
  // are needed. The elected 0 to 3 are therefore appended, and the cut to four leaves 4, 5, 6 and
  // 0.
  const forgers = [0, 1, 2, 4, 5, 6, 4].map((forger, i): [number, number] => [forger, i + 1]);
  const late = async (generation: GenerationName) => {
    const { schedule, last, forgerOf } = scheduleOf(generation, forgers);
    const slots = await take(schedule.calcGenerateBlockDelegateGenerator(last), 8);
    return slots.slice(4).map(forgerOf).sort();
  };
  expect(await late('general')).toEqual([0, 4, 5, 6]);
  expect(await late('homeChain')).toEqual([0, 1, 2, 3]);
});

it('changes the order on Dunmore at the height of version 4, and back again below it', () => {
  const { schedule } = scheduleOf('dunmore', [], { chainName: 'orvane', bnid: 'b' });
  // Each call makes a new map, so a number computed for one height can't appear at another.
  const keyAt = (height: number) => schedule.getAddressSeedMap(1000, height).forceGet('xABC');
  expect([345989, 345990, 345989].map(keyAt)).toEqual([198_000, 112, 198_000]);
});
