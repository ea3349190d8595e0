import type {
  AccountGetterHelper,
  BlockGetterHelper,
  TransactionGetterHelper,
} from '#chain-core/host/host-modules';
import type { Keypair } from '#chain-core/model/accounts/account-keys';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { blockModels, type BlockModel, type BlockType } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { encodeBinaryToHex } from '#toolkit/bytes';
import { Inject } from '#toolkit/module-store';
import { CommonBlockVerify, type BlockBody } from './block-checks';
import type { BlockEmitter } from './block-emitter';
import { BlockHelper } from './block-helper';
import { ChainComparer } from './chain-comparer';
import { GenerateBlockCore } from './generate-block';
import { logStep } from './log';
import { ReplayBlockCore, type ReplayOptions } from './replay-block';
import type { TransactionSequence } from './transaction-passage';
import { VerifyBlockCore } from './verify-block';

/** Makes and replays the blocks of one kind. Kinds differ in their assets. */
export abstract class BlockFactoryBase {
  protected abstract readonly kind: BlockType;
  @Inject('config') protected readonly config!: ChainConfig;
  @Inject(BaseHelper) protected readonly baseHelper!: BaseHelper;
  @Inject(BlockHelper) protected readonly blockHelper!: BlockHelper;
  @Inject(ChainComparer) protected readonly comparer!: ChainComparer;
  @Inject(CommonBlockVerify) protected readonly commonBlockVerify!: CommonBlockVerify;
  @Inject(VerifyBlockCore) protected readonly verifyBlockCore!: VerifyBlockCore;
  @Inject(GenerateBlockCore) protected readonly generateBlockCore!: GenerateBlockCore;
  @Inject(ReplayBlockCore) protected readonly replayBlockCore!: ReplayBlockCore;

  // Making

  async generateBlock(
    body: BlockBody,
    asset: object,
    transactions: TransactionSequence,
    keypair: Keypair,
    secondKeypair?: Keypair,
    emitter?: BlockEmitter,
    transactionGetter?: TransactionGetterHelper,
    config: ChainConfig = this.config,
  ): Promise<BlockModel> {
    logStep('begin generateBlock');
    await this.generateBlockCore.generateBlockBefore(body, asset, transactions, emitter);
    const block = this._generateBlock(body, asset);
    await this.generateBlockCore.generateBlockAfter(
      block,
      transactions,
      keypair,
      secondKeypair,
      emitter,
      transactionGetter,
      config,
    );
    logStep('finish generateBlock');
    return block;
  }

  _generateBlock(body: BlockBody, asset: object): BlockModel {
    const reward = this.commonBlockVerify.expectedReward(body.height) ?? this.config.basicRewards;
    return this.modelOf({ ...body, asset, reward, transactionInfo: {}, statisticInfo: {} });
  }

  async fromJSON(
    json: object,
    { verify = false, config = this.config }: { verify?: boolean; config?: ChainConfig } = {},
  ): Promise<BlockModel> {
    const block = this.modelOf(json);
    if (verify) await this.verify(block, config);
    return block;
  }

  transactionInBlockFromJSON(json: object): TransactionInBlock {
    return transactionModels(this.config.generation.name).TransactionInBlock.fromObject(json);
  }

  private modelOf(json: object): BlockModel {
    return blockModels(this.config.generation.name).KM.get(this.kind)!.fromObject(json) as BlockModel;
  }

  // Replaying

  async replayBlock(
    block: BlockModel,
    transactions: TransactionSequence,
    emitter?: BlockEmitter,
    options: ReplayOptions = {},
    config: ChainConfig = this.config,
  ): Promise<BlockModel> {
    await this.replayBlockCore.replayBlock(block, transactions, emitter, options, config);
    if (options.verifyAsset) await this.compareAsset(block, options);
    return block;
  }

  /** After the replay, compares `block.asset` with the chain's state. Some kinds of blocks have nothing to compare. */
  protected async compareAsset(_block: BlockModel, _options: ReplayOptions): Promise<void> {}

  // Checking

  verifyKeypair(keypair: Keypair): void {
    ensure(keypair, 'PARAM_LOST', { param: 'keypair' });
    const target = 'keypair';
    const { publicKey, secretKey } = keypair;
    ensure(publicKey, 'PROP_IS_REQUIRE', { prop: 'publicKey', target });
    const key = encodeBinaryToHex(publicKey);
    ensure(this.baseHelper.isValidPublicKey(key), 'PROP_IS_INVALID', { prop: `publicKey ${key}`, target });
    ensure(secretKey, 'PROP_IS_REQUIRE', { prop: 'secretKey', target });
    const isSecretKey = this.baseHelper.isValidSecretKey(encodeBinaryToHex(secretKey));
    ensure(isSecretKey, 'PROP_IS_INVALID', { prop: 'secretKey', target });
  }

  verifyBlockBody(body: BlockBody, asset: object): void {
    this.commonBlockVerify.verifyBlockBody(body, asset);
  }

  async verify(block: BlockModel, config: ChainConfig = this.config): Promise<void> {
    await this.verifyBlockCore.verify(block, config);
  }

  generateSignature(block: BlockModel): string {
    return this.blockHelper.generateSignature(block);
  }

  async isBlockAlreadyExist(
    signature: string,
    height: number,
    blockGetterHelper?: BlockGetterHelper,
  ): Promise<void> {
    await this.commonBlockVerify.isBlockAlreadyExist(signature, height, blockGetterHelper);
  }

  /** Only blocks of the home chain have an `assetChangeHash`. */
  async checkAssetChangeHash(
    height: number,
    assetChangeHash: string | undefined,
    { accountGetterHelper }: { accountGetterHelper?: AccountGetterHelper } = {},
  ): Promise<void> {
    await this.comparer.compareAssetChange(height, assetChangeHash, accountGetterHelper);
  }
}
