import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import type { GenesisDocument, TransactionJson } from '#chain-core/node';
import {
  TransactionCreatorBase,
  type TransactionBodyOptions,
} from '#chain-core/transactions/transaction-creator';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { Injectable, Resolve } from '#toolkit/module-store';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { Forgers } from '../node/block-loop';
import { startNode, type ChainNode } from '../node/chain-node';
import type { Store } from '../store';

/** The operator's dollar coin exists on every one of these chains. */
export const ZUSK = 'ZUSK';
const ZUSK_SUPPLY = 10n ** 17n;

/** A node of the chain, and the keys of all who can forge there. */
export async function startNetwork(
  chain: InternalChain,
  network: ChainNetwork,
  store: Store,
): Promise<{ node: ChainNode; forgers: Forgers }> {
  const { generation } = genesisIdentities[chain];
  const node = await startNode(await firstBlock(chain, network), generation, store);
  const forgers = forgersOf(node);
  if (node.height === 1) await issueDollars(node, forgers);
  return { node, forgers };
}

/** Only "dev" networks have accounts to which we hold the keys. Of the others, a block of our own stands in for the first. */
export async function firstBlock(chain: InternalChain, network: ChainNetwork): Promise<GenesisDocument> {
  if (network === 'dev') {
    const file = join(import.meta.dirname, '../../src', genesisDocumentPath(genesisIdentities[chain].dev));
    return JSON.parse(await readFile(file, 'utf8'));
  }
  const { ownGenesisBlock } = await import('../../tools/genesis/genesis-block');
  return JSON.parse(JSON.stringify(await ownGenesisBlock(chain, network)));
}

export function forgersOf({ core }: ChainNode): Forgers {
  const keypairs = Array.from({ length: 8 }, (_, i) => createKeypair(`${DEVELOPMENT_SECRET} ${i + 1}`));
  return new Map(keypairs.map((keypair) => [core.blockHelper.addressOf(keypair.publicKey), keypair]));
}

/** Whoever applies for an asset has its account frozen, so it is not the bank, which gets the whole issue. */
async function issueDollars(node: ChainNode, forgers: Forgers): Promise<void> {
  const { core, bundle, config } = node;
  const { magic, chainName, assetType, genesisAmount } = config;
  const addressOf = (secret: string) => core.accountBaseHelper.getAddressFromSecret(secret);
  const issuer = `${DEVELOPMENT_SECRET} ${ZUSK}`;
  const options = { fee: 'AUTO', applyBlockHeight: 1 };
  const deposit = { sourceChainMagic: magic, assetType, amount: String(BigInt(genesisAmount) / 100n) };
  const transactions = [
    await bundle.transactionController.createTransferTransactionJSON({
      secrets: { mainSecret: DEVELOPMENT_SECRET },
      transaction: { ...options, recipientId: await addressOf(issuer) },
      assetInfo: deposit,
    }),
    await Resolve(AssetIssuer, core.moduleMap).issue(
      issuer,
      { ...options, recipientId: await addressOf(DEVELOPMENT_SECRET) },
      {
        sourceChainName: chainName,
        sourceChainMagic: magic,
        assetType: ZUSK,
        expectedIssuedAssets: String(ZUSK_SUPPLY),
      },
    ),
  ];
  for (const json of transactions) await node.accept(await core.transaction.recombineTransaction(json));
  await node.forge(forgers);
}

@Injectable('assetIssuer')
class AssetIssuer extends TransactionCreatorBase {
  issue(mainSecret: string, options: TransactionBodyOptions, issueAsset: object): Promise<TransactionJson> {
    return this.createJSON('ISSUE_ASSET', { mainSecret }, options, { issueAsset });
  }
}
