/*
 * Starts a node of an internal chain from its first block and its own data folder, then loops once
 * a second until the process is stopped. Each round connects to the operator if the network's
 * group is empty, and prints the height if it differs from the last one shown. The loop itself
 * adds no blocks: it only reads the state of the `node` that it shares with `network`.
 */
import { LEADING_CHAIN, internalChains, isInternalChain, rowOf } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { genesisIdentities } from '#chains/vocabulary/genesis-identities';
import { sleep } from '#toolkit/deferred';
import { firstBlock } from './chains/internal-network';
import { startNode } from './node/chain-node';
import { assetKey } from './node/chain-state';
import { NodeNetwork } from './node/network/node-network';
import { connectToPeer } from './node/network/websocket-connections';
import { readCommandLine } from './options';
import { Store } from './store';

const HELP = `npx tsx operator/join.ts [options]
Runs a second node of one of the operator's internal chains. It judges every block itself, and after a stop it catches up.
  --chain ${LEADING_CHAIN}                      its name
  --address c…                         one whose balance is shown with each block
  --operator ws://localhost:4600       where the operator runs
  --data .data/second-node             the folder of the chain`;

const values = readCommandLine(HELP, {
  chain: { type: 'string', default: LEADING_CHAIN },
  operator: { type: 'string', default: 'ws://localhost:4600' },
  data: { type: 'string', default: '.data/second-node' },
  address: { type: 'string' },
});
const { chain } = values;
// An unknown name and a known chain that is not internal both end here, before the store is
// created.
if (!rowOf(chain) || !isInternalChain(chain)) {
  console.error(`"${chain}" is no internal chain. There are: ${internalChains.join(', ')}`);
  process.exit(1);
}
const operatorTag = chainTable[chain].operatorTag ?? chain.toUpperCase();
const node = await startNode(
  await firstBlock(chain, 'dev'),
  genesisIdentities[chain].generation,
  new Store(values.data),
);
const network = new NodeNetwork(node);
const { magic, assetType } = node.config;

let shownHeight = 0;
for (;;) {
  // A failed attempt is only logged, so the next round tries again after the pause. The same check
  // reconnects once a lost peer has left the group.
  if (!network.group.size) {
    await connectToPeer(`${values.operator}/operator/peers/${operatorTag}`, (endpoint) =>
      network.add(endpoint, values.operator),
    ).catch(({ message }: Error) => console.log(`No connection: ${message}`));
  }
  // Several blocks within one second give a single line with the newest height.
  if (node.height !== shownHeight) {
    shownHeight = node.height;
    const balance = values.address && node.account(values.address).assets.get(assetKey(magic, assetType));
    console.log(`Block ${shownHeight}`, values.address ? `${values.address} has ${balance ?? 0}` : '');
  }
  await sleep(1000);
}
