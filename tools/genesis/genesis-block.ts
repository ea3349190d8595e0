/*
 * Builds the first block of a chain from its identity and parameters and, for development
 * accounts, fills it with signed transactions. Both exported functions start from `unsignedBlock`.
 * `DevelopmentBlock.complete` then makes the forgers, their transactions and the list for the next
 * round, and `sign` applies the transactions in order to new bookings, because the resulting
 * balances and statistics go into the block. The steps write into the same block object, so their
 * order matters: the block's own signature comes last.
 */
import { hexToBytes } from '@noble/hashes/utils.js';
import { CommonBlockVerify } from '#chain-core/blocks/block-checks';
import { BlockHelper } from '#chain-core/blocks/block-helper';
import { Payload, setPayload } from '#chain-core/blocks/payload';
import { StatisticsHelper } from '#chain-core/host/statistics-helper';
import {
  addressOf,
  createKeypair,
  detachedSign,
  type Keypair,
} from '#chain-core/model/accounts/account-keys';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import { ChainConfig, type GenesisBlock } from '#chain-core/model/config/chain-config';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { TransactionTypeCode } from '#chain-core/model/transactions/transaction-types';
import type { GenerationName } from '#chain-core/model/generation';
import { NextRoundDelegateModel, NextRoundGeneratorModel } from '#chain-core/model/genesis-fields';
import type { ApplyTransactionEvent } from '#chain-core/node';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import {
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { QueneEventEmitter } from '#toolkit/emitters';
import { ModuleStroge, Resolve } from '#toolkit/module-store';
import { Bookings } from '../../operator/node/bookings';
import { ChainState } from '../../operator/node/chain-state';
import { Store } from '../../operator/store';
import { parametersOf, shared } from './parameters';
import { DEVELOPMENT_SECRET } from './settings';

/**
 * Makes a chain's genesis block. Only that of a "dev" network has transactions and signatures: for networks that others
 * run, these come with the network's own document.
 */
export async function genesisBlock(
  chain: InternalChain,
  network: ChainNetwork,
  generation = genesisIdentities[chain].generation,
): Promise<BlockModel> {
  const block = unsignedBlock(chain, network, network, generation);
  if (network === 'dev') await new DevelopmentBlock(block, generation).complete();
  return block;
}

/**
 * Makes the genesis block of a local stand-in for a network that others run: with the network's name, but with the
 * accounts and parameters of "dev".
 */
export async function ownGenesisBlock(chain: InternalChain, network: ChainNetwork): Promise<BlockModel> {
  const { generation, dev } = genesisIdentities[chain];
  const block = unsignedBlock(chain, network, 'dev', generation);
  // The block gets signed with the generator key made from `DEVELOPMENT_SECRET`, so it must name
  // the public key of "dev". With the network's own key, the signature would not verify.
  block.generatorPublicKeyBuffer = hexToBytes(dev.generatorPublicKey!);
  await new DevelopmentBlock(block, generation).complete();
  return block;
}

function unsignedBlock(
  chain: InternalChain,
  network: ChainNetwork,
  parametersFrom: ChainNetwork,
  generation: GenerationName,
): BlockModel {
  const { [network]: identity } = genesisIdentities[chain];
  // Parameters of the chain override the shared ones of its generation. In `genesisAsset` below
  // they are spread last, so they also win over fields of the identity with the same name.
  const parameters: Record<string, unknown> = {
    ...shared[generation],
    ...parametersOf(chain, parametersFrom),
  };
  // The asset type DNM gives the label "velto", so a chain named "abc" would get the location name
  // "velto.abc". A type that isn't in this table is only put in lower case.
  const label = { DNM: 'velto', VRLX: 'vrl' }[identity.assetType] ?? identity.assetType.toLowerCase();
  return blockModels(generation)
    .KM.get(BlockType.GENESIS)!
    .fromObject({
      // In the generation `dunmore`, older versions of genesis blocks lack some of the parameters.
      version: generation === 'dunmore' ? 4 : 1,
      height: 1,
      generatorPublicKey: identity.generatorPublicKey,
      generatorEquity: '0',
      reward: parameters['basicRewards'] ?? '0',
      magic: identity.magic,
      blockParticipation: '0',
      asset: {
        genesisAsset: { ...identity, genesisLocationName: `${label}.${identity.chainName}`, ...parameters },
      },
      transactionInfo: {},
    }) as BlockModel;
}

interface Account {
  readonly keypair: Keypair;
  readonly address: string;
}

/**
 * Completes a genesis block with accounts, transactions and signatures. All keys are made from `DEVELOPMENT_SECRET`.
 */
class DevelopmentBlock {
  /**
   * The order of these fields matters: `source` and `account` read `genesis`, so it must be set
   * before them.
   */
  private readonly models = transactionModels(this.generation);
  private readonly genesis = this.block.asset.genesisAsset!;
  private readonly source = { sourceChainName: this.genesis.chainName, sourceChainMagic: this.genesis.magic };
  private readonly generator = this.account('');

  constructor(
    private readonly block: BlockModel,
    private readonly generation: GenerationName,
  ) {}

  async complete(): Promise<void> {
    const { genesis, generation } = this;
    // Makes twice as many forgers as a round has blocks, with the suffixes " 1", " 2" and so on.
    // Only the first half is entered for the next round: with 4 blocks per round, there would be 8
    // forgers, and the first 4 would be listed.
    const forgers = Array.from({ length: 2 * genesis.blockPerRound }, (_, i) => this.account(` ${i + 1}`));
    const firstRound = forgers.slice(0, genesis.blockPerRound);
    let introduced: Transaction[];
    // The generation decides how accounts get the right to forge: by owning "forge" entities, or
    // by registering as delegates. Either branch must fill in its next-round list before `sign`,
    // which makes the chain's configuration from the block and signs it.
    if (generation === 'homeChain') {
      introduced = this.generators(forgers);
      genesis.nextRoundGenerators = firstRound.map(
        ({ address }) => new NextRoundGeneratorModel({ address, numberOfForgeEntities: 0 }),
      );
    } else {
      introduced = this.delegates(forgers);
      genesis.nextRoundDelegates = firstRound.map(
        ({ address }) => new NextRoundDelegateModel({ address, equity: '0' }),
      );
    }
    // This order is the order in which the transactions are applied and numbered in the block.
    await this.sign([this.locationName(), ...introduced]);
  }

  /**
   * The genesis account is both sender and recipient, so it registers the chain's location name
   * for itself and pays the fee.
   */
  private locationName(): Transaction {
    const { genesisLocationName: name } = this.genesis;
    const asset = { locationName: { name, ...this.source, operationType: 0 } };
    return this.transaction(this.generator, 'LOCATION_NAME', asset, this.generator, ['name', name]);
  }

  /** Adds a transfer from the genesis account that pays exactly the fees of these transactions. */
  private funded(account: Account, transactions: readonly Transaction[]): Transaction[] {
    const { assetType } = this.genesis;
    // The fees are final here, because `transaction` has already settled them. With fees of 600,
    // 450 and 450, the account receives "1500" and ends with nothing. The transfer's own fee is
    // paid by the genesis account, and the transfer goes first so that the money is there before
    // it is spent.
    const amount = String(transactions.reduce((sum, { fee }) => sum + BigInt(fee), 0n));
    const asset = { transferAsset: { ...this.source, assetType, amount } };
    return [
      this.transaction(this.generator, 'TRANSFER_ASSET', asset, account, ['assetType', assetType]),
      ...transactions,
    ];
  }

  /**
   * Registers each account under an alias made of the chain's name and its number, counted from 1,
   * then makes it a delegate that accepts votes. The account sends all three itself, so `funded`
   * must cover all three fees.
   */
  private delegates(accounts: readonly Account[]): Transaction[] {
    return accounts.flatMap((account, i) => {
      const alias = `${this.genesis.chainName}${i + 1}`;
      return this.funded(account, [
        this.transaction(account, 'USERNAME', { username: { alias } }, undefined, ['alias', alias]),
        this.transaction(account, 'DELEGATE', {}),
        this.transaction(account, 'ACCEPT_VOTE', {}),
      ]);
    });
  }

  /** Makes the factories "forge" and "share", and gives each account "forge" entities: the right to make blocks. */
  private generators(accounts: readonly Account[]): Transaction[] {
    const factory = (factoryId: string, entityPrealnum: string) => ({
      ...this.source,
      factoryId,
      entityPrealnum,
      entityFrozenAssetPrealnum: '0',
      purchaseAssetPrealnum: '0',
    });
    // Kept in a variable because each entity below repeats the complete description of its
    // factory, not just the id.
    const forge = factory('forge', '1000');
    const factories = [forge, factory('share', '10000')].map((issueEntityFactory) =>
      this.transaction(this.generator, 'ISSUE_ENTITY_FACTORY_V1', { issueEntityFactory }, this.generator, [
        'factoryId',
        issueEntityFactory.factoryId,
      ]),
    );
    const entities = accounts.flatMap((account, i) =>
      this.funded(
        account,
        [1, 2, 3, 4].map((n) => {
          // Numbers the entities through all accounts, four for each, so that no id occurs twice:
          // the third account (i = 2) gets forge_forge0009 to forge_forge0012.
          const entityId = `forge_forge${String(4 * i + n).padStart(4, '0')}`;
          const issueEntity = {
            ...this.source,
            entityId,
            taxAssetPrealnum: '0',
            entityFactoryPossessor: this.generator.address,
            entityFactory: forge,
          };
          return this.transaction(account, 'ISSUE_ENTITY', { issueEntity }, account, ['entityId', entityId]);
        }),
      ),
    );
    // The factories come first, because the entities refer to one of them and the transactions are
    // applied in this order.
    return [...factories, ...entities];
  }

  /** Makes and signs a transaction with the least fee for its size. */
  private transaction(
    sender: Account,
    key: string,
    asset: object,
    recipient?: Account,
    [storageKey, storageValue]: readonly string[] = [],
  ): Transaction {
    const { assetType, chainName, magic, minTransactionFeePerByte } = this.genesis;
    // The code of a transaction type depends on the generation. It selects the model and also ends
    // the full type name, after the asset type and the chain's name in capitals.
    const baseType = TransactionTypeCode[this.generation][key];
    const transaction = this.models.getModel(baseType).fromObject({
      version: 1,
      type: `${assetType}-${chainName.toUpperCase()}-${baseType}`,
      senderId: sender.address,
      senderPublicKeyBuffer: sender.keypair.publicKey,
      recipientId: recipient?.address,
      fromMagic: magic,
      toMagic: magic,
      applyBlockHeight: 1,
      effectiveBlockHeight: 1,
      asset,
      storageKey,
      storageValue,
      signatureBuffer: new Uint8Array(64),
    });
    // A longer fee makes the transaction itself longer.
    for (let fee = '0'; fee !== transaction.fee;) {
      // Repeats until the fee fits the size that includes it. Say each digit takes a byte and the
      // price is 3 per byte: 332 bytes with "0" give 996, then 334 bytes give 1002, 335 bytes give
      // 1005, and 335 bytes give 1005 again, which ends the loop. The empty 64-byte signature
      // above holds the place of the real one, so that its size is paid for too.
      transaction.fee = fee;
      fee = String(transaction.getBytes().length * minTransactionFeePerByte.numerator);
    }
    // Must follow the loop, because the signature covers the fee.
    transaction.signatureBuffer = detachedSign(transaction.getBytes(true, true), sender.keypair.secretKey);
    return transaction;
  }

  /** Applies the transactions like every node, because the signed block includes the results. */
  private async sign(transactions: readonly Transaction[]): Promise<void> {
    const { block, genesis, generator, generation, models } = this;
    // Takes a snapshot of the block as it is now, so the genesis fields that the configuration
    // needs must be complete before this.
    const config = new ChainConfig(block.toJSON() as GenesisBlock, 'genesis', generation);
    const modules = new ModuleStroge([['config', config]]);
    const core = Resolve(TransactionCore, modules);
    const bookings = new Bookings(new ChainState(new Store(), config.magic), config);
    bookings.beginChain();
    const emitter = new QueneEventEmitter();
    const statistics = Resolve(StatisticsHelper, modules);
    const statistic = statistics.forceGetStatisticsInfoByBlock('genesis', 'signing');
    statistics.bindApplyTransactionEventEmiter(emitter, statistic);
    // Each event of a transaction reaches the bookings first and then the emitter, to which the
    // statistics listen.
    const emit = (name: string, event: object) => {
      bookings.apply(event as ApplyTransactionEvent);
      return emitter.emit(name, event);
    };

    const payload = new Payload();
    for (const [index, transaction] of transactions.entries()) {
      // Waits for each transaction before the next one, because the record below must hold the
      // balances right after this transaction.
      await core.getTransactionFactoryFromType(transaction.type).applyTransaction(transaction, { emit });
      // Some transactions, such as DELEGATE, have no recipient.
      const accounts = [transaction.senderId, transaction.recipientId].filter(
        (address) => address !== undefined,
      );
      // The sender gets account type 0 and the recipient 1. If both are the same address, the set
      // leaves one entry, with type 0. After a transfer of 1500 to a new account, its entry says
      // "1500".
      const record = new models.TransactionInBlock({
        tIndex: index,
        index,
        height: 1,
        transaction,
        transactionAssetChanges: [...new Set(accounts)].map((address, accountType) => ({
          accountType,
          sourceChainMagic: config.magic,
          assetType: config.assetType,
          assetPrealnum: String(bookings.balanceOf(address)),
        })),
      });
      // The generator signs the record while it has no signature. The second `getBytes` then
      // includes the signature in the payload.
      record.signatureBuffer = detachedSign(record.getBytes(), generator.keypair.secretKey);
      payload.add(record.getBytes(), 0);
    }
    setPayload(block, payload.records, {
      ...payload.digest(),
      numberOfTransactions: transactions.length,
      statisticInfo: statistic.toModel(),
    });
    // Only this generation records a hash of all balance changes. It can be calculated only after
    // the last transaction, and must be in the block before the size and the signature are made.
    if (generation === 'homeChain') {
      const hash = Resolve(BlockHelper, modules).calcAssetChangeHash(bookings.notes.assetsChange());
      genesis.assetChangeBuffer = hexToBytes(hash!);
    }
    block.blockSize = Resolve(CommonBlockVerify, modules).calcBlockSize(block);
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), generator.keypair.secretKey);
  }

  /**
   * The same suffix gives the same keys and address on every run, so a "dev" block can be made
   * again with the same content.
   */
  private account(suffix: string): Account {
    const keypair = createKeypair(DEVELOPMENT_SECRET + suffix);
    return { keypair, address: addressOf(keypair.publicKey, this.genesis.bnid) };
  }
}
