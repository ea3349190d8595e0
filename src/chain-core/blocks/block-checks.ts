import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { Inject, Injectable } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { MilestonesHelper } from './milestones';

/** Finished blocks fit this type, too. */
export type BlockBody = Pick<BlockModel, 'version' | 'height' | 'timestamp' | 'previousBlockSignature'> &
  Partial<
    Pick<BlockModel, 'generatorPublicKey' | 'generatorSecondPublicKey' | 'generatorEquity' | 'remark'>
  > & { readonly roundOfflineGeneratersHashMap?: Readonly<Record<string, string>> };

/** Encoded bytes of a signature: a key, a length, and 64 bytes. */
const SIGNATURE_FIELD = 66;

/** Checks of a block. Only `isBlockAlreadyExist` needs the chain's state. */
@Injectable('commonBlockVerify', {
  dependencies: ['config', BlockHelper, BaseHelper, TransactionCore, HostHelpers],
})
export class CommonBlockVerify {
  @Inject(MilestonesHelper) private readonly milestonesHelper!: MilestonesHelper;

  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly baseHelper: BaseHelper,
    private readonly transactionCore: TransactionCore,
    private readonly hosts: HostHelpers,
  ) {}

  /** Whether the node allows transactions of this type in blocks. */
  readonly canInsertTransaction = (type: string): boolean =>
    this.transactionCore.transactionHelper.isTransactionInFilter(type);

  verifyBlockBody(body: BlockBody, asset: object): void {
    ensure(body, 'PARAM_LOST', { param: 'body' });
    ensure(asset, 'PARAM_LOST', { param: 'asset' });
    const { baseHelper: is } = this;
    const target = 'body';
    const check = (isValid: boolean, prop: string, type?: string) =>
      ensure(isValid, 'PROP_IS_INVALID', { prop, type, target });
    const { version, height, timestamp, remark } = body;
    check(is.isPositiveInteger(version), `version ${version}`, 'positive integer');
    check(is.isPositiveInteger(height), `height ${height}`, 'positive integer');
    const hasPrevious = height === 1 || body.previousBlockSignature;
    ensure(hasPrevious, 'PROP_IS_REQUIRE', { prop: 'previousBlockSignature', target });
    check(is.isNaturalNumber(timestamp), `timestamp ${timestamp}`, 'positive integer or 0');
    const hasEquity = !this.config.generation.delegates || is.isValidAccountEquity(body.generatorEquity);
    check(hasEquity, 'generatorEquity', 'account equity');
    ensure(remark, 'PROP_IS_REQUIRE', { prop: 'remark', target });
    check(is.isObject(remark) && Object.values(remark).every(is.isString), 'remark');
  }

  /** The reward of a block at this height. Undefined for the home chain's genesis block, whose reward isn't checked. */
  expectedReward(height: number): string | undefined {
    if (this.config.generation.delegates) return this.milestonesHelper.calcReward(height);
    return height === 1 ? undefined : this.config.basicRewards;
  }

  verifyBlockReward({ height, reward }: Pick<BlockModel, 'height' | 'reward'>): void {
    const expected = this.expectedReward(height);
    ensure(expected === undefined || reward === expected, 'NOT_MATCH', {
      to_compare_prop: `blockReward ${reward}`,
      be_compare_prop: `expectedReward ${expected}`,
      to_target: 'block',
      be_target: 'calculate',
    });
  }

  verifyBlockSize(block: BlockModel, transactions?: Uint8Array[]): void {
    const size = this.calcBlockSize(block, transactions);
    ensure(block.blockSize === size, 'NOT_MATCH', {
      to_compare_prop: `blockSize ${block.blockSize}`,
      be_compare_prop: `blockSize ${size}`,
      to_target: this.config.generation.name === 'dunmore' ? 'body' : 'block',
      be_target: 'calculate',
    });
    if (!this.config.generation.delegates) this.verifyLimit('block size', size, this.config.maxBlockSize);
  }

  /** Checks only blocks of the home chain. */
  verifyBlockBlobSize({ blobSize }: Pick<BlockModel, 'blobSize'>): void {
    if (!this.config.generation.delegates)
      this.verifyLimit('block blob size', blobSize, this.config.maxBlockBlobSize);
  }

  private verifyLimit(prop: string, size: number, limit: number): void {
    const detail = { prop: `${prop} ${size}`, target: 'block', field: limit };
    ensure(size <= limit, 'PROP_SHOULD_LTE_FIELD', detail);
  }

  async verifySignature(block: BlockModel): Promise<void> {
    await this.blockHelper.verifyBlockSignature(block);
  }

  /**
   * Counts two signatures, even if the block has only one or none yet, so that signing doesn't change the size.
   * Also counts the bytes of the field `blockSize` itself.
   * @param transactions replace those in the block.
   */
  calcBlockSize(block: BlockModel, transactions?: Uint8Array[]): number {
    let size = block.getBytes(false, false, transactions).length;
    if (!block.signatureBuffer.length) size += SIGNATURE_FIELD;
    if (block.generatorPublicKeyBuffer.length && !block.signSignatureBuffer?.length) size += SIGNATURE_FIELD;
    if (size === block.blockSize) return size;
    let counted = sizeFieldLength(block.blockSize);
    for (let needed = sizeFieldLength(size); needed !== counted; needed = sizeFieldLength(size)) {
      size += needed - counted;
      counted = needed;
    }
    return size;
  }

  async isBlockAlreadyExist(signature: string, height: number, given?: BlockGetterHelper): Promise<void> {
    const getter = this.hosts.blockGetterWith('getCountBlock', given);
    ensure(!((await getter.getCountBlock({ signature })) > 0), 'ALREADY_EXIST', {
      prop: `Block with signature ${signature}`,
      target: 'blockChain',
      errorId: `Block already exists: ${signature} height: ${height}`,
    });
  }
}

/** The encoded length of the field `blockSize`, which is left out at 0. */
function sizeFieldLength(size: number): number {
  let length = size === 0 ? 0 : 2;
  for (let rest = size >>> 7; rest > 0; rest >>>= 7) length++;
  return length;
}
