import { readFile } from 'node:fs/promises';
import { bytesToHex } from '@noble/hashes/utils.js';
import { setPayload } from '#chain-core/blocks/payload';
import { createKeypair, detachedSign, type Keypair } from '#chain-core/model/accounts/account-keys';
import { blockModels, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { GenesisDocument } from '#chain-core/node';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { genesisDocumentPath, genesisIdentities } from '#chains/vocabulary/genesis-identities';
import { genesisBlock } from '../../../tools/genesis/genesis-block';
import { DEVELOPMENT_SECRET } from '../../../tools/genesis/settings';
import type { Store } from '../../store';
import { forgersOf } from '../../chains/internal-network';
import { startNode, type ChainNode } from '../chain-node';

const COIN = 10n ** 8n;

export interface FundedAccount {
  readonly secret: string;
  readonly keypair: Keypair;
  readonly address: string;
}

/**
 * The first block of a "dev" network. No real chain is of the Dunmore generation any more, so its document is made
 * here.
 */
export async function firstBlockOf(generation: GenerationName): Promise<GenesisDocument> {
  if (generation === 'dunmore') {
    return JSON.parse(JSON.stringify(await genesisBlock(CHAIN_NAME.Caltris, 'dev', generation)));
  }
  const chain = generation === 'homeChain' ? CHAIN_NAME.Ravelin : CHAIN_NAME.Caltris;
  const path = genesisDocumentPath(genesisIdentities[chain].dev);
  return JSON.parse(await readFile(new URL(`../../../src${path}`, import.meta.url), 'utf8'));
}

/** A node of a "dev" network, in memory unless a store is given. On a new chain, `names` get a million coins each. */
export async function fundedChain<const Name extends string = 'alice' | 'bob' | 'carol'>(
  generation: GenerationName,
  { names = ['alice', 'bob', 'carol'] as never, store }: { names?: readonly Name[]; store?: Store } = {},
): Promise<FundedChain<Name>> {
  const document = await firstBlockOf(generation);
  const funded = new FundedChain(await startNode(document, generation, store), names);
  if (funded.node.height > 1) return funded;
  const gifts = names.map((name) =>
    funded.create('genesis', 'TRANSFER_ASSET', funded.coins(1_000_000n * COIN), {
      recipientId: funded.accounts[name].address,
    }),
  );
  await funded.forge(...(await Promise.all(gifts)));
  return funded;
}

export class FundedChain<Name extends string> {
  readonly accounts: Readonly<Record<Name | 'genesis', FundedAccount>>;

  constructor(
    readonly node: ChainNode,
    names: readonly Name[],
  ) {
    const secrets = [['genesis', DEVELOPMENT_SECRET], ...names.map((name) => [name, name])];
    const accounts = secrets.map(([name, secret]) => {
      const keypair = createKeypair(secret);
      return [name, { secret, keypair, address: node.core.blockHelper.addressOf(keypair.publicKey) }];
    });
    this.accounts = Object.fromEntries(accounts);
  }

  /** The keys of all accounts that can forge on a "dev" network, and of the test's accounts, which may be elected. */
  get forgers(): ReadonlyMap<string, Keypair> {
    const elected = Object.values<FundedAccount>(this.accounts);
    return new Map([
      ...this.initialForgers,
      ...elected.map(({ address, keypair }) => [address, keypair] as const),
    ]);
  }
  private readonly initialForgers = forgersOf(this.node);

  /** Makes the next block by all rules, then throws if that has refused a transaction. */
  async forge(...transactions: Transaction[]): Promise<BlockModel> {
    const { block, refused } = await this.forgeAccepted(transactions);
    const reasons = [...refused.values()];
    if (reasons.length) throw new AggregateError(reasons, `Refused: ${reasons.join('; ')}`);
    return block;
  }

  /**
   * Makes the next block from the waiting transactions and these. Returns the block, and the reasons for refusing some
   * of them, by signature.
   */
  async forgeAccepted(transactions: readonly Transaction[]) {
    const { node, forgers } = this;
    const refused = new Map<string, unknown>();
    const all = new Map([...node.pool, ...transactions.map((one) => [one.signature, one] as const)]);
    const block = await node.forge(forgers, {
      transactions: all.values(),
      onRefused: ({ signature }, reason) => void refused.set(signature, reason),
    });
    return { block, refused };
  }

  /** The fields with which the records of many types begin. */
  get source() {
    const { chainName: sourceChainName, magic: sourceChainMagic } = this.node.config;
    return { sourceChainName, sourceChainMagic };
  }

  /** The record of a transfer of the main asset. */
  coins(amount: bigint) {
    return { ...this.source, assetType: this.node.config.assetType, amount: String(amount) };
  }

  /**
   * Signs a transaction for the next block.
   * @param record the type's own data; some types have none
   * @param changes values that replace the defaults of the fields around the record
   * @param payKeys the keys of the account's pay password, if it has one
   */
  async create(
    sender: Name | 'genesis',
    key: TransactionTypeKey,
    record?: object,
    changes: object = {},
    payKeys?: Keypair,
  ): Promise<Transaction> {
    const { core, config, height } = this.node;
    const { keypair, address } = this.accounts[sender];
    const type = core.transaction.getTransactionFactory(key);
    const asset = record ? { [type.recordName]: record } : {};
    return core.transaction.createTransaction(
      key,
      {
        version: 1,
        senderId: address,
        senderPublicKey: bytesToHex(keypair.publicKey),
        rangeType: 0,
        range: [],
        fee: '100000',
        timestamp: height * config.forgeInterval,
        fromMagic: config.magic,
        toMagic: config.magic,
        applyBlockHeight: height + 1,
        effectiveBlockHeight: height + 100,
        remark: {},
        storage: type.storageOf(asset),
        ...changes,
      },
      asset,
      keypair,
      payKeys,
    );
  }

  /** Adds the transactions to the chain with its next block, without checking them. */
  async apply(...transactions: Transaction[]): Promise<BlockModel> {
    const { node } = this;
    const { keypair } = this.accounts.genesis;
    const { generation } = node.config;
    const height = node.height + 1;
    const { TransactionInBlock } = transactionModels(generation.name);
    const records = transactions.map(
      (transaction, i) => new TransactionInBlock({ tIndex: i, index: i, height, transaction }),
    );
    const fees = transactions.reduce((sum, { fee }) => sum + BigInt(fee), 0n);
    const { last } = node.blocks;
    const Block = blockModels(generation.name).KM.get(node.core.blockHelper.parseTypeByHeight(height))!;
    const block = Block.fromObject({
      version: 1,
      height,
      timestamp: last.timestamp + node.config.forgeInterval,
      previousBlockSignature: last.signature,
      generatorPublicKeyBuffer: keypair.publicKey,
      reward: '0',
      magic: node.config.magic,
      asset: node.core.blockHelper.isRoundLastBlock(height) ? { roundLastAsset: {} } : {},
      transactionInfo: {},
    }) as BlockModel;
    const info = { numberOfTransactions: records.length, statisticInfo: { totalFee: String(fees) } };
    setPayload(
      block,
      records.map((record) => record.getBytes()),
      info,
    );
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), keypair.secretKey);
    await node.applyBlock(block);
    return block;
  }
}
