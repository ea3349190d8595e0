/*
 * Builds the block classes of a generation: its flags select the fields of one base class, from
 * which each kind of block gets a subclass. `blockModels` keeps the finished registry, so a
 * generation's classes stay the same objects, which lookups by class depend on. A block travels in
 * a holder, which writes a type number and the encoded block, and decodes the block when it is
 * first read. Blocks from JSON and from bytes both pass through a step that removes genesis
 * parameters newer than their version.
 */
import { TypedMap } from '#toolkit/collections';
import { cacheGetter } from '#toolkit/members';
import { ensure } from '../errors/refusals';
import { BLOCK, BLOCK_TRANSACTION_INFO as SECTION, TYPED_BLOCK_HOLDER } from '../field-numbers';
import { GENERATIONS, type Generation, type GenerationName } from '../generation';
import { gainedParameters } from '../genesis-fields';
import { transactionModels } from '../transactions/transaction-models';
import { embedded } from '../wire/embedded';
import {
  bytes,
  computed,
  hex,
  hidden,
  list,
  map,
  message,
  optional,
  text,
  uint32,
  uint64,
  when,
} from '../wire/fields';
import { defineModel, MessageModel, type JsonOf, type ModelClass } from '../wire/message-model';
import type { WireReader } from '../wire/wire-format';
import { blockAssetModel } from './block-assets';
import { statisticInfoModels, type HomeChainStatisticInfoModel } from './statistics';

/**
 * A holder writes these numbers as its type. None of them is 0, the type of a new holder, so a
 * holder without a block finds no class.
 */
export enum BlockType {
  GENESIS = 1,
  COMMON = 2,
  ROUNDEND = 3,
}

/** The totals of a block's statistics. */
class Totals extends MessageModel {
  declare readonly statisticInfo?: { readonly totalAsset: string; readonly totalFee: string };

  /**
   * Missing statistics and an empty total both read as '0'. With the statistics `{ totalFee: '4'
   * }`, this is '0' and `totalFee` is '4'.
   */
  get totalAmount(): string {
    return this.statisticInfo?.totalAsset || '0';
  }

  get totalFee(): string {
    return this.statisticInfo?.totalFee || '0';
  }
}

/** The transaction section of a block. Its transactions stay encoded until they are read. */
function transactionInfoModel(generation: Generation) {
  const { TransactionInBlock } = transactionModels(generation.name);
  const StatisticInfoModel = statisticInfoModels[generation.name] as ModelClass<HomeChainStatisticInfoModel>;

  // `totalAmount` and `totalFee` have no field number, because the getters of `Totals` work them
  // out from `statisticInfo`.
  const fields = {
    startTindex: uint32(SECTION.startTindex),
    ...when(!generation.delegates, { offset: uint32(SECTION.offset) }),
    numberOfTransactions: uint32(SECTION.numberOfTransactions),
    payloadHashBuffer: hex(SECTION.payloadHashBuffer, 'payloadHash'),
    payloadLength: uint32(SECTION.payloadLength),
    blobSizeLong: uint64(SECTION.blobSizeLong, 'blobSize'),
    totalAmount: computed<string>(),
    totalFee: computed<string>(),
    transactionInBlockBufferList: list(
      embedded(SECTION.transactionInBlockBufferList, 'transactionInBlocks', TransactionInBlock),
    ),
    statisticInfo: optional(message(SECTION.statisticInfo, StatisticInfoModel)),
  };
  return defineModel('BlockTransactionInfoModel', fields, Totals);
}

/** Dunmore's blocks have no transaction section, but contain most of its fields themselves. */
function blockModel(generation: Generation) {
  const { delegates, section } = generation;
  const { TransactionInBlock } = transactionModels(generation.name);
  const StatisticInfoModel = statisticInfoModels[generation.name] as ModelClass<HomeChainStatisticInfoModel>;

  // `section` decides where the transaction figures are. Without it they are fields of the block;
  // with it they are inside `transactionInfo`, and the getters defined after the class make them
  // readable from the block too.
  const fields = {
    version: uint32(BLOCK.version),
    height: uint32(BLOCK.height),
    blockSize: uint32(BLOCK.blockSize),
    timestamp: uint32(BLOCK.timestamp),
    signatureBuffer: hex(BLOCK.signatureBuffer, 'signature'),
    generatorPublicKeyBuffer: hex(BLOCK.generatorPublicKeyBuffer, 'generatorPublicKey'),
    ...when(delegates, { generatorEquity: text(BLOCK.generatorEquity) }),
    ...when(!section, {
      numberOfTransactions: uint32(BLOCK.numberOfTransactions),
      payloadHashBuffer: hex(BLOCK.payloadHashBuffer, 'payloadHash'),
      payloadLength: uint32(BLOCK.payloadLength),
    }),
    previousBlockSignature: text(BLOCK.previousBlockSignature),
    ...when(!section, { totalAmount: computed<string>(), totalFee: computed<string>() }),
    reward: text(BLOCK.reward),
    magic: text(BLOCK.magic),
    ...when(delegates, { blockParticipation: text(BLOCK.blockParticipation) }),
    ...when(!section, {
      transactionBufferList: list(embedded(BLOCK.transactionBufferList, 'transactions', TransactionInBlock)),
    }),
    remark: map(text(BLOCK.remark)),
    asset: message(BLOCK.asset, blockAssetModel(generation)),
    ...when(!section, { statisticInfo: optional(message(BLOCK.statisticInfo, StatisticInfoModel)) }),
    ...when(section, {
      transactionInfo: message(BLOCK.transactionInfo, transactionInfoModel(generation)),
    }),
    ...when(delegates, { roundOfflineGeneratersHashMap: map(text(BLOCK.roundOfflineGeneratersHashMap)) }),
    generatorSecondPublicKeyBuffer: optional(
      hex(BLOCK.generatorSecondPublicKeyBuffer, 'generatorSecondPublicKey'),
    ),
    signSignatureBuffer: optional(hex(BLOCK.signSignatureBuffer, 'signSignature')),
  };

  class BlockModel extends defineModel('BlockModel', fields, Totals) {
    /**
     * These three are only declared for the type checker. Their getters exist just for generations
     * with a section, so on other blocks they are undefined.
     */
    declare readonly startTindex: number;
    declare readonly offset: number;
    declare readonly blobSize: number;

    /** Changes of this map also change `remark`. */
    @cacheGetter
    get remarkMap(): TypedMap<string> {
      return new TypedMap(this.remark);
    }

    /**
     * The forgers who missed their slots between the previous block and this one, by window of the forging schedule.
     * Throws on the home chain, whose blocks don't record them.
     */
    get roundOfflineGeneratersReadonlyMap(): ReadonlyMap<number, readonly string[]> {
      // Each window's addresses are stored as one text with commas: `{ '2': 'a,b' }` gives the
      // entry 2 with ['a', 'b'].
      const passes = Object.entries(this.roundOfflineGeneratersHashMap);
      return new Map(passes.map(([pass, addresses]) => [parseInt(pass, 10), addresses.split(',')]));
    }

    get delay(): boolean {
      return Object.keys(this.roundOfflineGeneratersHashMap).length > 0;
    }

    /** @param transactions true leaves out the transactions; a list of encoded ones replaces them. */
    override getBytes(
      skipSignature = false,
      skipSignSignature = false,
      transactions: boolean | Uint8Array[] = false,
    ): Uint8Array {
      // An empty list is truthy, so it replaces the transactions with none. Only false keeps the
      // block's own.
      if (!transactions) return super.getBytes(skipSignature, skipSignSignature);
      const encoded = transactions === true ? [] : transactions;
      const changes: Partial<BlockModel> = {};
      // `with` gives a changed copy, so this block keeps its transactions.
      if (section)
        changes.transactionInfo = this.transactionInfo.with({ transactionInBlockBufferList: encoded });
      else changes.transactionBufferList = encoded;
      // In the general generation the count follows a replacing list: a block that says 9 is
      // written with 1 if one transaction is given. With `true` the count stays, so bytes without
      // transactions still state how many there are. Other generations keep their count in both
      // cases.
      if (generation.name === 'general' && transactions !== true) {
        changes.transactionInfo!.numberOfTransactions = encoded.length;
      }
      return this.with(changes as Partial<this>).getBytes(skipSignature, skipSignSignature);
    }

    static override read<M extends MessageModel>(this: ModelClass<M>, reader: WireReader, end: number): M {
      // The base method has to fill in the block first, because both the version and the asset are
      // needed to decide what to drop.
      const block = MessageModel.read.call(this, reader, end) as BlockModel;
      block.dropLaterParameters();
      return block as MessageModel as M;
    }

    override assign(record: Readonly<Record<string, unknown>>): void {
      super.assign(record);
      this.dropLaterParameters();
    }

    /** Drops parameters that the version of a genesis block doesn't have yet, because nobody has checked them. */
    private dropLaterParameters(): void {
      const genesisAsset = generation.name === 'dunmore' && this.asset?.genesisAsset;
      if (!genesisAsset) return;
      // A parameter gained in version 3 is dropped from blocks of versions 1 and 2, and kept from
      // version 3 on.
      const later = Object.entries(gainedParameters).filter(([, version]) => this.version < version);
      if (!later.length) return;
      const unknown = Object.fromEntries(later.map(([name]) => [name, undefined]));
      this.asset = this.asset.with({ genesisAsset: genesisAsset.with(unknown) });
    }
  }
  // The getters are on the prototype, so the subclass of each kind inherits them. `transactions`,
  // for example, reads `transactionInfo.transactionInBlocks`. They have no setters: a change has
  // to be made in `transactionInfo`, and assigning to the block's property throws.
  if (section) {
    for (const [name, source] of Object.entries(sectionViews)) {
      Object.defineProperty(BlockModel.prototype, name, {
        get(this: BlockModel) {
          return this.transactionInfo[source];
        },
      });
    }
  }
  return BlockModel;
}

/** Properties of the transaction section that can be read from the block itself. */
const sectionViews = {
  startTindex: 'startTindex',
  offset: 'offset',
  numberOfTransactions: 'numberOfTransactions',
  payloadHash: 'payloadHash',
  payloadLength: 'payloadLength',
  blobSize: 'blobSize',
  statisticInfo: 'statisticInfo',
  transactions: 'transactionInBlocks',
  transactionBufferList: 'transactionInBlockBufferList',
} as const;

export type BlockModelClass = ReturnType<typeof blockModel>;
export type BlockModel = InstanceType<BlockModelClass>;

/** The block classes of one generation by kind of block, and the holder in which any block is sent. */
export class BlockModelRegistry {
  readonly KM = new Map<BlockType, BlockModelClass>();
  readonly MK = new Map<BlockModelClass, BlockType>();
  readonly TypedBlockHolder: ReturnType<typeof holderModel>;

  constructor(generation: Generation) {
    const BlockModel = blockModel(generation);
    const kinds = {
      GenesisBlockModel: BlockType.GENESIS,
      CommonBlockModel: BlockType.COMMON,
      RoundEndBlockModel: BlockType.ROUNDEND,
    };
    // The kinds have the same fields but separate classes, so that a block's constructor alone
    // tells its type when a holder looks it up in `MK`.
    for (const [name, type] of Object.entries(kinds)) {
      const model = defineModel(name, BlockModel.fields, BlockModel);
      this.KM.set(type, model);
      this.MK.set(model, type);
    }
    this.TypedBlockHolder = holderModel(this);
  }
}

/**
 * One registry per generation: a second one would have different classes, and its holder would
 * refuse the blocks made with the first.
 */
const registries: Partial<Record<GenerationName, BlockModelRegistry>> = {};

/** Made at the first call, like the transaction models. */
export function blockModels(generation: GenerationName): BlockModelRegistry {
  return (registries[generation] ??= new BlockModelRegistry(GENERATIONS[generation]));
}

/**
 * Decoded blocks by their bytes: each is decoded only once, and a block that was put into a holder stays the same
 * object.
 */
const heldBlocks = new WeakMap<Uint8Array, BlockModel>();

function holderModel(models: BlockModelRegistry) {
  return class TypedBlockHolder extends defineModel('TypedBlockHolder', {
    type: hidden(uint32(TYPED_BLOCK_HOLDER.type)),
    bytes: hidden(bytes(TYPED_BLOCK_HOLDER.bytes)),
    block: computed<JsonOf<BlockModel>>(),
  }) {
    get block(): BlockModel {
      const { type, bytes } = this;
      // The key is the array object, not its contents, so equal bytes in another array are decoded
      // separately.
      let block = heldBlocks.get(bytes);
      if (!block) {
        const model = models.KM.get(type);
        ensure(model, 'INVALID_BLOCK_TYPE', { type });
        block = model.decode(bytes) as BlockModel;
        heldBlocks.set(bytes, block);
      }
      return block;
    }

    /**
     * Accepts only instances of this registry's three classes. The check comes before any change,
     * so a refused block leaves the holder as it was. The bytes are made here, so a block that is
     * changed later has to be set again for the change to be written.
     */
    set block(block: BlockModel) {
      const model = block.constructor as BlockModelClass;
      const type = models.MK.get(model);
      ensure(type, 'INVALID_BLOCK_CONSTRUCTOR', { name: model.modelName });
      this.type = type;
      this.bytes = block.getBytes();
      heldBlocks.set(this.bytes, block);
    }

    /**
     * A given block is set last, so it decides the type and bytes even if the record also has
     * those. A model is kept as the same object, while JSON first becomes an instance of the class
     * that `kindOf` selects.
     */
    override assign(record: Readonly<Record<string, unknown>>): void {
      super.assign(record);
      const block = record['block'] as BlockModel | undefined;
      if (block)
        this.block = block instanceof MessageModel ? block : models.KM.get(kindOf(block))!.fromObject(block);
    }
  };
}

/** Finds out the kind of a block from its JSON, because the length of the chain's rounds isn't known here. */
function kindOf({ height, asset, remark }: Partial<BlockModel>): BlockType {
  // Height comes first, so a genesis block that also has the asset of a round isn't taken for the
  // end of a round.
  if (height === 1) return BlockType.GENESIS;
  return asset?.roundLastAsset || Object.hasOwn(remark ?? {}, 'hash') ? BlockType.ROUNDEND : BlockType.COMMON;
}
