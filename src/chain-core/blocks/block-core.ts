import type { TransactionGetterHelper } from '#chain-core/host/host-modules';
import type { Keypair } from '#chain-core/model/accounts/account-keys';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { WireReader } from '#chain-core/model/wire/wire-format';
import { encodeBinaryToHex } from '#toolkit/bytes';
import { Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import type { BlockBody } from './block-checks';
import type { BlockEmitter } from './block-emitter';
import { BlockFactoryRegistry } from './block-factories';
import type { BlockFactoryBase } from './block-factory';
import { BlockHelper } from './block-helper';
import { serviceFor } from './services-by-kind';
import type { ReplayOptions } from './replay-block';
import type { TransactionSequence } from './transaction-passage';

/** Makes, replays and reads blocks for a host. */
@Injectable('blockCore', { dependencies: ['config', BlockHelper, ModuleStroge] })
export class BlockCore {
  private readonly models = blockModels(this.config.generation.name);

  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly moduleMap: ModuleStroge,
  ) {}

  getBlockFactory<Factory extends BlockFactoryBase>(factory: Class<Factory>): Factory {
    return Resolve(factory, this.moduleMap);
  }

  getBlockFactoryFromBaseType(type: BlockType): BlockFactoryBase {
    return serviceFor(BlockFactoryRegistry, type, this.moduleMap);
  }

  getBlockFactoryFromHeight(height: number): BlockFactoryBase {
    return this.getBlockFactoryFromBaseType(this.blockHelper.parseTypeByHeight(height));
  }

  /** @param factory decides the kind of the block. */
  async generateBlock(
    factory: Class<BlockFactoryBase>,
    body: BlockBody,
    asset: object,
    transactions: TransactionSequence,
    keypair: Keypair,
    secondKeypair?: Keypair,
    emitter?: BlockEmitter,
    transactionGetter?: TransactionGetterHelper,
  ): Promise<BlockModel> {
    const maker = this.getBlockFactory(factory);
    maker.verifyKeypair(keypair);
    if (secondKeypair) maker.verifyKeypair(secondKeypair);
    const whole = {
      ...body,
      generatorSecondPublicKey: secondKeypair && encodeBinaryToHex(secondKeypair.publicKey),
      remark: body.remark ?? {},
    };
    maker.verifyBlockBody(whole, asset);
    return maker.generateBlock(
      whole,
      asset,
      transactions,
      keypair,
      secondKeypair,
      emitter,
      transactionGetter,
    );
  }

  async replayBlock(
    block: BlockModel,
    transactions: TransactionSequence,
    emitter?: BlockEmitter,
    options: ReplayOptions = {},
  ): Promise<BlockModel> {
    const factory = this.getBlockFactoryFromHeight(block.height);
    factory.verifyBlockBody(block, block.asset);
    return factory.replayBlock(block, transactions, emitter, options);
  }

  async recombineBlock(json: Pick<BlockModel, 'height'>): Promise<BlockModel> {
    return this.getBlockFactoryFromHeight(json.height).fromJSON(json);
  }

  readonly fromJSON = this.recombineBlock.bind(this);

  /** Decodes the bytes as a common block, even if they are a genesis block or the last block of a round. */
  parseBytesToBlock(bytes: Uint8Array): BlockModel {
    return this.models.KM.get(BlockType.COMMON)!.decode(bytes) as BlockModel;
  }

  parseBytesToSomeBlock(bytes: Uint8Array, height = heightIn(bytes)): BlockModel {
    return this.getBlockModelConstructorFromHeight(height).decode(bytes) as BlockModel;
  }

  getBlockModelConstructorFromHeight(height: number) {
    return this.models.KM.get(this.blockHelper.parseTypeByHeight(height))!;
  }

  /** Despite its name, takes a height. */
  readonly getBlockModelConstructorFromBaseType = this.getBlockModelConstructorFromHeight.bind(this);

  /** @deprecated */
  getRoundLastBlockRemarkHash(...args: Parameters<BlockHelper['calcChainOnChainHash']>): Promise<string> {
    console.warn('@deprecated', '请直接使用blockHelper.getRoundLastBlockRemarkHash');
    return this.blockHelper.calcChainOnChainHash(...args);
  }
}

/** Reads the height of an encoded block, which begins with key and value of `version`, then those of `height`. */
function heightIn(bytes: Uint8Array): number {
  const reader = new WireReader(bytes);
  for (let i = 0; i < 3; i++) reader.uint32();
  return reader.uint32();
}
