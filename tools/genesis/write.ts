/*
 * Builds the documents one after another and writes each as JSON below `src` in the working
 * directory, so it must run from the project's root. An error ends the run, with the earlier
 * documents already replaced.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { genesisBlock } from './genesis-block';

// Writes the genesis documents of all chains and networks: `npx tsx tools/genesis/write.ts`.

for (const chain of Object.keys(genesisIdentities) as InternalChain[]) {
  for (const network of ['pub', 'dev', 'self'] satisfies ChainNetwork[]) {
    const file = `src${genesisDocumentPath(genesisIdentities[chain][network])}`;
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, JSON.stringify(await genesisBlock(chain, network)));
  }
}
