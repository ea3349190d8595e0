/*
 * Maps heights to rounds by plain arithmetic on `config.blockPerRound`, and reads blocks through a
 * `BlockGetterHelper`. Heights and rounds both count from 1, so the arithmetic needs no chain
 * access and can be used for blocks that don't exist yet. The reading methods first settle which
 * getter to use, then either refuse a missing block or, in `getBlocksByRange`, stop at it.
 * Higher-level reads such as a round's forgers are built from the single-block reads, so they fail
 * in the same way. Nothing is cached here: each call asks the getter again.
 */
import { addressOf } from '#chain-core/model/accounts/account-keys';
import type { BlockGetterHelper, Found, ReplayingBlockInfo } from '#chain-core/host/host-modules';
import { BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { encodeBinaryToHex } from '#toolkit/bytes';
import type { HostHelpers } from '#chain-core/host/host-helpers';

/**
 * Finds blocks in the host's chain, and the place of a height in its round. Methods called `force…` throw if the host
 * has no such block. A getter that the caller passes replaces the host's own.
 */
export abstract class BlockLookup {
  constructor(
    protected readonly config: ChainConfig,
    private readonly hosts: HostHelpers,
  ) {}

  // Rounds

  parseTypeByHeight(height: number): BlockType {
    // Tested before the modulo, so height 1 stays the genesis block even with one block per round.
    // With `blockPerRound` 2, heights 1 to 4 give GENESIS, ROUNDEND, COMMON, ROUNDEND.
    if (height === 1) return BlockType.GENESIS;
    return height % this.config.blockPerRound === 0 ? BlockType.ROUNDEND : BlockType.COMMON;
  }

  calcRoundByHeight(height: number): number {
    // Rounding up keeps a round's last block in its own round: with 10 blocks per round, height 10
    // gives 1 and height 11 gives 2.
    return Math.ceil(height / this.config.blockPerRound);
  }

  calcRoundStartHeight(round: number): number {
    // Inverse of `calcRoundByHeight` for a round's first block: with 10 blocks per round, round 3
    // starts at 2 * 10 + 1 = 21 and ends at 30.
    return (round - 1) * this.config.blockPerRound + 1;
  }

  calcRoundEndHeight(round: number): number {
    return round * this.config.blockPerRound;
  }

  calcRoundStartHeightByHeight(height: number): number {
    return this.calcRoundStartHeight(this.calcRoundByHeight(height));
  }

  calcRoundEndHeightByHeight(height: number): number {
    return this.calcRoundEndHeight(this.calcRoundByHeight(height));
  }

  /** How many blocks of the round come after this height. */
  calcBlockNumberToRoundEnd(height: number): number {
    // With 10 blocks per round, height 13 gives 20 - 13 = 7, and the last block itself gives 0.
    return this.calcRoundEndHeightByHeight(height) - height;
  }

  /** The round of the next block. */
  calcBlockChainRoundByHeight(height: number): number {
    // Differs from `calcRoundByHeight` just at a round's last block: with 10 blocks per round,
    // height 10 gives 2 here and 1 there.
    return this.calcRoundByHeight(height + 1);
  }

  isRoundLastBlock(height: number): boolean {
    return height % this.config.blockPerRound === 0;
  }

  /** Despite its name, true if both heights are in the same round. */
  isRoundChange(from: number, to: number): boolean {
    return this.calcRoundByHeight(from) === this.calcRoundByHeight(to);
  }

  // Blocks

  get blockGetterHelper(): BlockGetterHelper | undefined {
    // May be undefined, which the two `getCurrent…` methods accept. The other reads go through
    // `getter()` instead.
    return this.hosts.find('blockGetterHelper');
  }

  async forceGetBlockByHeight(height: number, getter?: BlockGetterHelper): Promise<BlockModel> {
    const block = await this.getter(getter).getBlockByHeight(height);
    return existing(block, `height:${height}`, 'blocks');
  }

  async forceGetBlockBySignature(signature: string, getter?: BlockGetterHelper): Promise<BlockModel> {
    const block = await this.getter(getter).getBlockBySignature(signature);
    return existing(block, `signature: ${signature}`, 'blockChain');
  }

  /** Returns the blocks from `min` to `max`, both included. */
  async forceGetBlockListByHeightRange(
    min: number,
    max: number,
    getter?: BlockGetterHelper,
  ): Promise<BlockModel[]> {
    const detail = { variable: 'min and max', message: `min: ${min} max: ${max}` };
    // Equal bounds pass and give one block. Reversed bounds are refused rather than answered with
    // an empty list.
    ensure(min <= max, 'OUT_OF_RANGE', detail);
    const blocks: BlockModel[] = [];
    for (let height = min; height <= max; height++) {
      // Reads one height after the other, so the list is in ascending order. The first missing
      // height rejects the whole call, and no partial list comes back.
      blocks.push(await this.forceGetBlockByHeight(height, getter));
    }
    return blocks;
  }

  /** Returns the blocks from `min` up to the one before `max`, or to the end of the chain. */
  async getBlocksByRange(min: number, max: number, given?: BlockGetterHelper): Promise<BlockModel[]> {
    const getter = this.getter(given);
    // A getter that can't read single blocks must answer the range itself, and its result is
    // returned unchecked against the bounds.
    if (!(getter as Partial<BlockGetterHelper>).getBlockByHeight) return getter.getBlocksByRange(min, max);
    const blocks: BlockModel[] = [];
    for (let height = min; height < max; height++) {
      const block = await getter.getBlockByHeight(height);
      // A missing block ends the list without an error, so callers can get fewer blocks than asked
      // for. For `min` 5 and `max` 8 with a chain that ends at 6, the result is blocks 5 and 6.
      if (!block) break;
      blocks.push(block);
    }
    return blocks;
  }

  async forceGetBlockGeneratorAddressByHeight(height: number, given?: BlockGetterHelper): Promise<string> {
    const getter = this.getter(given);
    // Prefers the getter's optional method for the key alone, and loads the whole block otherwise.
    // The fallback passes on the getter already chosen, so both ways read from the same source.
    const publicKey = getter.getBlockGeneratorPublicKeyBufferByHeight
      ? await getter.getBlockGeneratorPublicKeyBufferByHeight(height)
      : (await this.forceGetBlockByHeight(height, getter)).generatorPublicKeyBuffer;
    return this.addressOf(existing(publicKey, `height:${height}`, 'generatorPublicKey'));
  }

  async forceGetBlockSignatureBufferByHeight(height: number, given?: BlockGetterHelper): Promise<Uint8Array> {
    const getter = this.getter(given);
    const signature = getter.getBlockSignatureByHeight
      ? await getter.getBlockSignatureByHeight(height)
      : (await this.forceGetBlockByHeight(height, getter)).signatureBuffer;
    return existing(signature, `height:${height}`, 'signature');
  }

  async forceGetBlockSignatureByHeight(height: number, getter?: BlockGetterHelper): Promise<string> {
    return encodeBinaryToHex(await this.forceGetBlockSignatureBufferByHeight(height, getter));
  }

  /** Returns the forgers of the round, in the order of their first blocks. */
  async forceGetBlockGeneratorAddressByRound(round: number, getter?: BlockGetterHelper): Promise<string[]> {
    // A set keeps the order of first insertion and drops repeats, so blocks forged by A, B, A give
    // [A, B]. The list can therefore be shorter than the round. The round must be complete, since
    // a missing block throws.
    const addresses = new Set<string>();
    const end = this.calcRoundEndHeight(round);
    for (let height = this.calcRoundStartHeight(round); height <= end; height++) {
      addresses.add(await this.forceGetBlockGeneratorAddressByHeight(height, getter));
    }
    return [...addresses];
  }

  async getLastBlock(getter?: BlockGetterHelper): Promise<BlockModel> {
    return this.getter(getter).getLastBlock();
  }

  /**
   * Gives undefined if there is no helper or if it lacks this optional method. Passing undefined
   * explicitly also selects the host's own helper.
   */
  async getCurrentGenerateBlock(getter = this.blockGetterHelper): Promise<BlockModel | undefined> {
    return getter?.getCurrentGenerateBlock?.();
  }

  async getCurrentReplayingBlockInfo(
    getter = this.blockGetterHelper,
  ): Promise<ReplayingBlockInfo | undefined> {
    return getter?.getCurrentReplayingBlockInfo?.();
  }

  addressOf(publicKey: Uint8Array | string): string {
    return addressOf(publicKey, this.config.initials);
  }

  private getter(given?: BlockGetterHelper): BlockGetterHelper {
    return this.hosts.get('blockGetterHelper', given);
  }
}

/**
 * Turns a getter's possibly missing result into a plain `T`. `prop` and `target` end up in the
 * NOT_EXIST refusal, so they should name what was looked up.
 */
function existing<T>(found: Awaited<Found<T>>, prop: string, target: string): T {
  ensure(found, 'NOT_EXIST', { prop, target });
  return found;
}
