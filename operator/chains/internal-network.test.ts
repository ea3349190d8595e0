import { expect, it } from 'vitest';
import {
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { Store } from '../store';
import { startNetwork, ZUSK } from './internal-network';

const chains = Object.keys(genesisIdentities) as InternalChain[];
const networks: readonly ChainNetwork[] = ['pub', 'dev', 'self'];

it.each(chains)('starts %s on each of its networks, and goes on where it stopped', async (chain) => {
  for (const network of networks) {
    const store = new Store();
    const { node } = await startNetwork(chain, network, store);
    expect(node.config.magic).toBe(genesisIdentities[chain][network].magic);
    expect(node.supplyOf(ZUSK)).toBeGreaterThan(0n);
    const { node: again, forgers } = await startNetwork(chain, network, store);
    expect((await again.forge(forgers)).height).toBe(node.height + 1);
  }
});
