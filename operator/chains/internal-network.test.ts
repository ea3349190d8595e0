/*
 * Takes each internal chain through three starts on each network: one that fails while forging,
 * one on the same store that resumes it, and one on the finished chain. In between, the ledger
 * makes blocks up to height 8. The checks then show whether the operator still holds the votes or
 * the forging rights.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import {
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { ChainNode } from '../node/chain-node';
import { Store } from '../store';
import { larkspireChain } from './internal-chain';
import { RIGHTS, startNetwork, ZUSK } from './internal-network';

const chains = Object.keys(genesisIdentities) as InternalChain[];
const networks: readonly ChainNetwork[] = ['pub', 'dev', 'self'];

it.each(chains)(
  'starts %s on each of its networks, also after an interrupted start, and keeps control of its blocks',
  async (chain) => {
    onTestFinished(() => void vi.useRealTimers());
    const complain = vi.spyOn(console, 'error');
    for (const network of networks) {
      const store = new Store();
      // Fails just the first `forge`. By then the start has already submitted its transactions,
      // which the next start must not repeat.
      vi.spyOn(ChainNode.prototype, 'forge').mockRejectedValueOnce(new Error('killed'));
      await expect(startNetwork(chain, network, store)).rejects.toThrow('killed');
      vi.setSystemTime(Date.now() + 1000);
      const { ledger } = await larkspireChain(chain, network, store);
      // Both calls share one block, so the height grows by one and the loop ends at exactly 8.
      while (ledger.lastBlock.height < 8) {
        // The operator's timer and a wallet may ask for a block at the same time.
        await Promise.all([ledger.forge(0), ledger.forge(0)]);
        // The operator's votes are in the block too, and do not wait for the next.
        expect(ledger.isIdle).toBe(true);
      }
      // Failed votes are only logged, so a silent console shows that they went through.
      expect(complain).not.toHaveBeenCalled();
      const { node, forgers } = await startNetwork(chain, network, store);
      const { blocks, config, host } = node;
      expect(config.magic).toBe(genesisIdentities[chain][network].magic);
      expect(node.supplyOf(ZUSK)).toBeGreaterThan(0n);

      for (const { equity } of blocks.last.asset.roundLastAsset!.nextRoundDelegates ?? [])
        expect(BigInt(equity)).toBeGreaterThan(BigInt(config.genesisAmount));
      for (const factory of config.generation.delegates ? [] : RIGHTS)
        expect(await host.accountGetterHelper.getEntityFactory(config.magic, factory, 8)).toMatchObject({
          remainEntityPrealnum: 0n,
        });
      // The third start adds no block, because the height is past 1. So the next one is 9.
      expect((await node.forge(forgers)).height).toBe(9);
    }
  },
);
