/*
 * Tests that an account can leave for a neighbour chain with its balance and that an amount can
 * arrive from there. The steps run in order: the neighbour is registered first, then alice leaves,
 * then carol sends in a certificate made on the neighbour. On the home chain the neighbour is
 * registered directly, before the story runs.
 */
import { expect, it } from 'vitest';
import { Neighbour } from './neighbour';
import { generations, Story, type Step } from './story';

const FEE = 10_000_000n;

/** One account moves to another chain, and one arrives from there. */
function migrations({ generation }: Story, neighbour: Neighbour): readonly Step[] {
  const leaving = (amount: bigint) => neighbour.leaving('alice', amount);
  // Made once, so each call of `record` below yields this same certificate, whereas `leaving`
  // makes a new one per call.
  const arriving = neighbour.arriving(500n);
  return [
    {
      key: 'REGISTER_CHAIN',
      by: 'erin',
      only: ['general', 'dunmore'],
      record: () => neighbour.registration(),
      again: 'was frozen',
    },
    {
      key: 'EMIGRATE_ASSET',
      by: 'alice',
      to: 'dave',
      // The fee comes out of the same balance, so the total to move is 99,999,990,000,000. One
      // unit less is refused.
      record: () => leaving(10n ** 14n - FEE),
      changes: { toMagic: neighbour.magic },
      wrong: [
        [() => leaving(10n ** 14n - FEE - 1n), 'Need emigrate total asset'],
        [() => neighbour.leaving('alice', 1n, 1), 'You can only migrate main asset'],
      ],
      again: generation === 'homeChain' ? 'Need emigrate total asset' : 'was frozen',
    },
    {
      key: 'IMMIGRATE_ASSET',
      by: 'carol',
      to: 'dave',
      record: () => arriving,
      changes: { fromMagic: neighbour.magic },
      wrong: [[() => neighbour.arriving(500n, 'mallory'), 'not match']],
      again: 'already migration',
    },
  ];
}

it.each(generations)('checks moves of accounts from and to a %s chain', async (generation) => {
  const story = await Story.begin(generation);
  const neighbour = await Neighbour.of(story.chain);
  if (generation === 'homeChain') neighbour.register();
  await story.run(migrations(story, neighbour));
  const { assetType } = neighbour.there.node.config;
  expect(await story.balances(assetType, neighbour.magic)).toEqual({ dave: '500' });
});
