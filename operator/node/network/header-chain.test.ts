/*
 * Feeds headers 2 to 30 of a longer chain to a node that starts with only the first block, some of
 * them twice, and passes if no `add` throws.
 */
import { expect, it } from 'vitest';
import { startNode } from '../chain-node';
import { firstBlockOf, FundedChain } from '../testing/funded-chain';
import { HeaderChain } from './header-chain';

it('accepts headers that several peers send at once, or that come again once the node has their blocks', async () => {
  const genesis = await firstBlockOf('homeChain');
  const { node, forgers } = new FundedChain(await startNode(genesis, 'homeChain'), []);
  while (node.height < 30) await node.forge(forgers);
  const newcomer = await startNode(genesis, 'homeChain');
  const headers = new HeaderChain(newcomer, newcomer.blocks.last);
  const give = async (from: number, to: number) => {
    for (let height = from; height <= to; height++) await headers.add(node.blocks.byHeight(height)!);
  };
  // Both runs wait at each header, so they interleave, and one can find that the other has added a
  // header during its own check.
  await Promise.all([give(2, 20), give(2, 20)]);
  while (newcomer.height < 20) await newcomer.replay(node.blocks.byHeight(newcomer.height + 1)!);
  await give(21, 25);
  await give(3, 18);
  await expect(give(26, 30)).resolves.toBeUndefined();
});
