import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { GenesisDocument } from '#chain-core/node';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { Forgers } from '../node/block-loop';
import { startNode, type ChainNode } from '../node/chain-node';
import type { Store } from '../store';

/** The operator's dollar coin, which exists on every internal chain. */
export const ZUSK = 'ZUSK';
const ZUSK_SUPPLY = 10n ** 17n;

/** Factories on home chains. Owners of their entities may make blocks, or receive part of the rewards. */
export const RIGHTS: readonly string[] = ['forge', 'share'];

/** Starts a node of the chain. Also returns the keys of the operator's accounts that forge there. */
export async function startNetwork(
  chain: InternalChain,
  network: ChainNetwork,
  store: Store,
): Promise<{ node: ChainNode; forgers: Forgers }> {
  const { generation } = genesisIdentities[chain];
  const node = await startNode(await firstBlock(chain, network), generation, store);
  const forgers = forgersOf(node);
  // Skips finished steps, because an earlier start may have been interrupted. `ahead` also sees waiting transactions.
  if (!(await node.ahead(({ assets }) => assets.get(node.config.magic, ZUSK)))) await issueDollars(node);
  if (!node.config.generation.delegates) await takeRights(node, forgers);
  if (node.height === 1) await node.forge(forgers);
  return { node, forgers };
}

/**
 * Returns the first block of a network. The operator has keys only for accounts of "dev" networks, so it replaces the
 * real first block of any other network by a block with these accounts.
 */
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

/**
 * Issues ZUSK, all of it to the bank. Issuing an asset freezes the account that applies for it, so another account than
 * the bank does that.
 */
async function issueDollars(node: ChainNode): Promise<void> {
  const { core, config } = node;
  const { magic, chainName, assetType, genesisAmount } = config;
  const addressOf = (secret: string) => core.accountBaseHelper.getAddressFromSecret(secret);
  const issuer = `${DEVELOPMENT_SECRET} ${ZUSK}`;
  const source = { sourceChainName: chainName, sourceChainMagic: magic };
  const deposit = { ...source, assetType, amount: String(BigInt(genesisAmount) / 100n) };
  const issue = { ...source, assetType: ZUSK, expectedIssuedAssets: String(ZUSK_SUPPLY) };
  await submit(node, 'TRANSFER_ASSET', await addressOf(issuer), { transferAsset: deposit });
  await submit(node, 'ISSUE_ASSET', await addressOf(DEVELOPMENT_SECRET), { issueAsset: issue }, issuer);
}

/**
 * Issues all entities that are left in the factories of `RIGHTS` to the operator's forgers. Otherwise, anybody could
 * have them free of charge, and in the turn of an owner who does not forge, no block is made.
 */
async function takeRights(node: ChainNode, forgers: Forgers): Promise<void> {
  const { core, host } = node;
  const { magic: sourceChainMagic, chainName: sourceChainName } = node.config;
  const source = { sourceChainName, sourceChainMagic };
  const free = { entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' };
  const entityFactoryPossessor = await core.accountBaseHelper.getAddressFromSecret(DEVELOPMENT_SECRET);
  for (const factoryId of RIGHTS) {
    const factory = await node.ahead(() =>
      host.accountGetterHelper.getEntityFactory(sourceChainMagic, factoryId, node.height),
    );
    const { entityPrealnum, remainEntityPrealnum: left } = factory!;
    const entityFactory = { ...source, factoryId, entityPrealnum: String(entityPrealnum), ...free };
    const mark = Date.now();
    const entities = Array.from({ length: Number(left) }, (_, i) => ({
      entityId: `m_${factoryId}_${mark}x${i}`,
      taxAssetPrealnum: '0',
    }));
    const part = Math.ceil(entities.length / forgers.size);
    for (const forger of forgers.keys()) {
      const entityStructList = entities.splice(0, part);
      const issueEntityMulti = { ...source, entityFactoryPossessor, entityFactory, entityStructList };
      if (entityStructList.length) await submit(node, 'ISSUE_ENTITY_MULTI', forger, { issueEntityMulti });
    }
  }
}

/**
 * Where delegates make the blocks, lets the bank vote for the operator's own delegates. Without that, a few votes of
 * somebody else would win a round.
 */
export async function voteFor(forgers: Forgers, node: ChainNode): Promise<void> {
  const { config, core, host } = node;
  if (!config.generation.delegates) return;
  const bank = await core.accountBaseHelper.getAddressFromSecret(DEVELOPMENT_SECRET);
  const left = await node.ahead(
    async () => (await host.accountGetterHelper.getAccountInfo(bank))!.equityInfo!.equity,
  );
  const equity = String(BigInt(left) / BigInt(forgers.size));
  if (equity === '0') return;
  for (const forger of forgers.keys()) await submit(node, 'VOTE', forger, { vote: { equity } });
}

/** Signs one of the operator's own transactions, and adds it to the transactions that wait for a block. */
async function submit(
  node: ChainNode,
  key: TransactionTypeKey,
  recipientId: string,
  asset: object,
  mainSecret = DEVELOPMENT_SECRET,
): Promise<void> {
  const options = { fee: 'AUTO', applyBlockHeight: node.height, recipientId };
  const { transactionController: create } = node.bundle;
  await node.accept(await create._createSomeTransaction(key, { mainSecret }, options, asset));
}
