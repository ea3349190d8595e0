/*
 * Decides whether a block may join the chain, by comparing it with the stored blocks, the
 * generator's account and the forging slots. `BlockLogicVerifierCore` picks the verifier for a
 * height: all kinds share the base checks, common blocks add the slot check, and round ends also
 * compare the round asset. A refusal is a thrown error, so a method that returns has passed the
 * block. The checks of the asset, the round figures and the transactions are separate methods,
 * which `verify` does not call. Comparisons with the chain go through `ChainComparer`, with error
 * wording that depends on the generation.
 */
import type { AccountInfo, BlockGetterHelper, TransactionGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import { Inject, Injectable, ModuleStroge, Resolve, type Class } from '#toolkit/module-store';
import { CommonBlockVerify } from './block-checks';
import { BlockCore } from './block-core';
import { compareFigures, type RoundFigures } from './block-factories';
import { BlockHelper } from './block-helper';
import { ChainComparer, ensureSame } from './chain-comparer';
import { serviceFor, type ByKind } from './services-by-kind';
import { logStep } from './log';
import { mismatch, verifierWording } from './wordings';

/** Why a block is checked. */
export enum BlockVerifyMode {
  /** The block came from a peer, or this node puts it back after removing it. */
  REPLAY = 'replay',
  /** The chain is being rebuilt from its own blocks, so the block exists already. */
  REBUILD = 'rebuild',
  /** This node has made the block. */
  GENERATEBLOCK = 'generateBlock',
}

/** Checks a block against the chain to which it will be added. */
export abstract class BlockLogicVerifierBase {
  @Inject('config') protected readonly configHelper!: ChainConfig;
  @Inject(TimeHelper) protected readonly timeHelper!: TimeHelper;
  @Inject(BlockHelper) protected readonly blockHelper!: BlockHelper;
  @Inject(BlockCore) protected readonly blockCore!: BlockCore;
  @Inject(CommonBlockVerify) protected readonly commonBlockVerify!: CommonBlockVerify;
  @Inject(ChainComparer) protected readonly comparer!: ChainComparer;
  @Inject(HostHelpers) protected readonly hosts!: HostHelpers;
  /**
   * Reads the injected config while the object is being built, so create verifiers through
   * `Resolve`, as `BlockLogicVerifierCore` does.
   */
  protected readonly wording = verifierWording(this.configHelper.generation);

  /** @param generator the generator's account, as the host has it. */
  async verify(
    block: BlockModel,
    mode: BlockVerifyMode,
    generator: AccountInfo | undefined,
    transactionGetter?: TransactionGetterHelper,
    blockGetter?: BlockGetterHelper,
  ): Promise<true> {
    // Subclasses extend `verify` and call it first, so these shared checks come before their own.
    await this.verifyBlockBase(block, mode, generator, transactionGetter, blockGetter);
    return true;
  }

  async verifyBlockBase(
    block: BlockModel,
    mode: BlockVerifyMode,
    generator: AccountInfo | undefined,
    transactionGetter?: TransactionGetterHelper,
    blockGetter?: BlockGetterHelper,
  ): Promise<void> {
    this.blockHelper.verifyBlockVersion(block, this.configHelper);
    // The results of these two lookups are not used. A lookup that fails does so here, before
    // anything is read from the chain. Chains without delegates don't need the transaction getter.
    if (this.configHelper.generation.delegates) this.hosts.get('transactionGetterHelper', transactionGetter);
    this.hosts.get('blockGetterHelper', blockGetter);
    // During a rebuild the block is already stored, so this check would refuse it. The other two
    // modes both need it.
    if (mode !== BlockVerifyMode.REBUILD) {
      await this.isBlockAlreadyExist(block.signature, block.height, blockGetter);
    }
    this.checkBlockTimestamp(block);
    // The genesis block has no block before it to compare with.
    if (block.height !== 1) await this.checkPreviousBlock(block, blockGetter);
    await this.checkSecondPublicKey(block, generator);
  }

  /**
   * Refuses a block if its round has too many new delegates. The home chain has no delegates.
   * `RoundEndBlockLogicVerifier` also compares the block's asset with the chain.
   */
  async verifyBlockAsset(
    { height }: BlockModel,
    transactionGetter?: TransactionGetterHelper,
    _blockGetter?: BlockGetterHelper,
  ): Promise<void> {
    if (this.configHelper.generation.delegates) await this.checkNewDelegates(height, transactionGetter);
  }

  /** Does nothing, except in `RoundEndBlockLogicVerifier`. */
  checkMaxBeginBalanceAndMaxTxCount(_block: BlockModel, _expected: RoundFigures): void {}

  async isBlockAlreadyExist(signature: string, height: number, getter?: BlockGetterHelper): Promise<void> {
    await this.commonBlockVerify.isBlockAlreadyExist(signature, height, getter);
  }

  /** Only logs a block from the future, because clocks differ. */
  checkBlockTimestamp({ timestamp }: BlockModel): void {
    const { timeHelper } = this;
    const now = timeHelper.getTimestamp();
    // Slots are compared, not timestamps: a block a little ahead of this node's clock but in the
    // same slot is not even logged.
    const [slot, slotNow] = [timestamp, now].map((time) => timeHelper.getSlotNumberByTimestamp(time));
    if (slot <= slotNow) return;
    logStep(
      'Block timestamp in future. Block time is ahead of the time on the server, ' +
        `block timestamp ${timestamp}, block timestamp slot ${slot}, ` +
        `blockChain now timestamp ${now}, blockChain now timestamp slot ${slotNow}`,
    );
  }

  /** A generator with a second key must sign with both keys. */
  async checkSecondPublicKey(block: BlockModel, generator: AccountInfo | undefined): Promise<void> {
    // The address comes from the block's own key and is used for the error texts. The account
    // itself is passed in by the caller, so it must belong to this key.
    const generatorAddress = this.blockHelper.addressOf(block.generatorPublicKeyBuffer);
    const forger = this.configHelper.generation.delegates ? 'delegate' : 'generator';
    const prop = `${forger} with address ${generatorAddress}`;
    // Must come before the second key is read, since a generator unknown to the chain has no
    // account.
    ensure(generator, 'NOT_EXIST', { prop, target: 'blockChain' });
    const { signature, height, generatorSecondPublicKey, signSignature } = block;
    const detail = { signature, generatorAddress, height };
    const { secondPublicKey: expected } = generator;
    // The account decides, not the block: once it has a second key, the block must carry both that
    // key and a second signature. This method checks their presence and compares the key. It does
    // not verify the signature.
    if (expected) {
      const isSigned = generatorSecondPublicKey && signSignature;
      ensure(isSigned, 'BLOCK_SIGN_SIGNATURE_IS_REQUIRED', detail);
      // A block with another second key than the account has now is refused, even if its signature
      // fits the key it carries.
      const isSame = generatorSecondPublicKey === expected;
      ensure(isSame, 'BLOCK_GENERATOR_SECOND_PUBLICKEY_ALREADY_CHANGE', detail);
    } else {
      // Without a second key on the account, neither field may be set, so a stray key or signature
      // is refused too.
      ensure(!generatorSecondPublicKey, 'BLOCK_SHOULD_NOT_HAVE_GENERATOR_SECOND_PUBLICKEY', detail);
      ensure(!signSignature, 'BLOCK_SHOULD_NOT_HAVE_SIGN_SIGNATURE', detail);
    }
  }

  async checkPreviousBlock(block: BlockModel, given?: BlockGetterHelper): Promise<void> {
    const getter = this.hosts.blockGetterWith('chainBlockFork', given);
    const before = block.height - 1;
    const previous = await getter.getBlockByHeight(before);
    // Gaps are refused: the block directly below must be stored already.
    ensure(previous, 'NOT_EXIST', { prop: `Block with height ${before}`, target: 'blockChain' });
    await this.comparer.comparePrevious(block, previous, this.wording, getter);
  }

  /**
   * Refuses a block in another forger's slot. On chains with delegates, the block must also list the forgers who missed
   * their slots since the last block.
   */
  async isValidBlockSlot(block: BlockModel, given?: BlockGetterHelper): Promise<void> {
    const getter = this.hosts.get('blockGetterHelper', given);
    // The same check is used in two places: the comparer can call it while it works out the slot,
    // and the loop below runs it on the windows returned.
    const checkWindow = (window: number, offline: readonly string[]) => checkOffline(block, window, offline);
    const last = await getter.getLastBlock();
    const slot = await this.comparer.compareGenerator(block, last, this.wording, checkWindow, getter);
    // The map can be absent, in which case there is nothing more to compare.
    for (const [window, offline] of slot.roundOfflineGeneratersReadonlyMap ?? [])
      checkWindow(window, offline);
  }

  /**
   * Returns the round's new delegates, and throws if there are too many. The first round also has those of the genesis
   * block.
   */
  async checkNewDelegates(height: number, given?: TransactionGetterHelper): Promise<string[]> {
    const getter = this.hosts.get('transactionGetterHelper', given);
    // `delegates` is a number here, while `generation.delegates` elsewhere in this class serves as
    // a yes or no.
    const { maxDelegateTxsPerRound, delegates } = this.configHelper;
    const isFirst = this.blockHelper.calcRoundByHeight(height) === 1;
    // With a maximum of 5 per round and 4 delegates, the first round may have 9 new delegates and
    // later rounds 5. Reaching the limit exactly is allowed.
    const limit = maxDelegateTxsPerRound + (isFirst ? delegates : 0);
    const registered = await getter.getRegisterNewDelegates(height);
    ensure(registered.length <= limit, 'PROP_SHOULD_LTE_FIELD', {
      prop: `delegateCount ${registered.length}`,
      target: 'block',
      field: `maxDelegateTxsPerRound ${limit}`,
    });
    // The list is returned so that `isValidNewDelegates` can compare it without asking the host
    // again.
    return registered;
  }

  async verifyBlockWithTransactions(block: BlockModel, mode: BlockVerifyMode): Promise<void> {
    // Blocks made by this node are not checked again with their transactions. Blocks from replay
    // and rebuild are.
    if (mode === BlockVerifyMode.GENERATEBLOCK) return;
    await this.blockCore.getBlockFactoryFromHeight(block.height).verify(block);
  }
}

/** Refuses a block unless it lists the forgers who missed their slots in this window. Their order doesn't matter. */
function checkOffline(block: BlockModel, window: number, offline: readonly string[]): void {
  // The map holds one text per window, with the addresses joined by commas.
  const { roundOfflineGeneratersHashMap, height, signature } = block;
  const name = 'roundOfflineGeneratersHashMap';
  const place = `block with height ${height}, signature ${signature}`;
  const same = (isSame: boolean, to: string, be: string) =>
    ensureSame(isSame, mismatch(to, be, 'calcGenerateBlockDelegate', place));
  const entry = roundOfflineGeneratersHashMap[window];
  // Nobody missed a slot and the block lists nobody. If it does list someone, the comparison of
  // lengths below refuses it, because splitting a text gives at least one part.
  if (offline.length === 0 && !entry) return;
  same(!!entry, name, name);
  // A shortcut for equal lists in the same order. Other orders go through the slower comparison
  // below.
  if (entry === offline.join(',')) return;
  const given = entry.split(',');
  same(
    given.length === offline.length,
    `calcRoundOfflineGeneraters.length: ${offline.length}`,
    `blockRoundOfflineGeneraters.length: ${given.length}`,
  );
  // With equal lengths and distinct expected addresses, finding each of them is enough. `b,a`
  // passes for a and b, while `a,a` fails because b is missing.
  const missing = offline.find((address) => !given.includes(address));
  ensure(!missing, 'NOT_EXIST', {
    prop: `offlineGenerater ${missing}`,
    target: `block.${name} with height ${height}, signature ${signature}`,
  });
}

/**
 * Adds nothing to the base, so a genesis block is not checked against the forging slots.
 */
@Injectable('genesisBlockLogicVerifier')
export class GenesisBlockLogicVerifier extends BlockLogicVerifierBase {}

@Injectable('commonBlockLogicVerifier')
export class CommonBlockLogicVerifier extends BlockLogicVerifierBase {
  override async verify(...args: Parameters<BlockLogicVerifierBase['verify']>): Promise<true> {
    // The base checks come first, so the slot is worked out only for a block that fits the one
    // before it.
    await super.verify(...args);
    // Skips the mode, the generator and the transaction getter. The positions must follow the
    // parameters of `verify`.
    const [block, , , , blockGetter] = args;
    await this.isValidBlockSlot(block, blockGetter);
    return true;
  }
}

/**
 * Inherits the slot check of common blocks, since the last block of a round is forged in a slot
 * like the others.
 */
@Injectable('roundEndBlockLogicVerifier')
export class RoundEndBlockLogicVerifier extends CommonBlockLogicVerifier {
  /**
   * Does not call the base method. The limit on new delegates still holds, because
   * `isValidNewDelegates` gets its list from `checkNewDelegates`.
   */
  override async verifyBlockAsset(
    block: BlockModel,
    transactionGetter?: TransactionGetterHelper,
    blockGetter?: BlockGetterHelper,
  ): Promise<void> {
    const { height, asset } = block;
    // The block must already have its round asset. Without one, the reads below throw a plain
    // TypeError, not a refusal.
    const round = asset.roundLastAsset!;
    const { delegates } = this.configHelper.generation;
    // Chains without delegates compare the changes of balances here, and those with delegates
    // compare the new delegates below. The other two checks run on both.
    if (!delegates) await this.checkAssetChangeHash(height, round.assetChangeHash);
    // The rules give the name of the field, as generations store this hash under different names.
    await this.checkChainOnChainHash(height, round[this.blockHelper.rules.roundHash], blockGetter);
    if (delegates) await this.isValidNewDelegates(height, round.newDelegates, transactionGetter);
    await this.checkNewForgingDelegates(block, blockGetter);
  }

  override checkMaxBeginBalanceAndMaxTxCount(block: BlockModel, expected: RoundFigures): void {
    // On a chain without delegates this does nothing, as in the base class.
    if (this.configHelper.generation.delegates) compareFigures(block, expected, this.wording.nextRoundTarget);
  }

  async checkAssetChangeHash(height: number, assetChangeHash: string | undefined): Promise<void> {
    await this.comparer.compareAssetChange(height, assetChangeHash);
  }

  async checkChainOnChainHash(height: number, hash: string, getter?: BlockGetterHelper): Promise<void> {
    await this.comparer.compareRoundHash(height, hash, this.wording, getter);
  }

  /** Compares the new delegates. Their order doesn't matter. */
  async isValidNewDelegates(
    height: number,
    given: readonly string[],
    getter?: TransactionGetterHelper,
  ): Promise<void> {
    // Also throws if the chain itself has too many new delegates for the round, before the lists
    // are compared.
    const expected = await this.checkNewDelegates(height, getter);
    const same = (isSame: boolean, to: string | number, be: string | number) =>
      ensureSame(isSame, mismatch(`newDelegates ${to}`, `newDelegates ${be}`, 'block', 'blockChain'));
    const lengths = [given, expected].map(({ length }) => `length ${length}`);
    // Lengths go first: the loop below would not notice an expected address that the block leaves
    // out.
    same(given.length === expected.length, lengths[0], lengths[1]);
    const missing = new Set(expected);
    // `delete` returns true once per address, so a repeated one is refused: for a and b, the list
    // a, a fails at its second entry.
    for (const address of given) same(missing.delete(address), JSON.stringify(expected), address);
  }

  async checkNewForgingDelegates(block: BlockModel, getter?: BlockGetterHelper): Promise<void> {
    await this.comparer.compareNextRound(block, this.wording, getter);
  }
}

/**
 * One class per kind of block. A new kind needs an entry here before a verifier can be found for
 * it.
 */
const verifiers: ByKind<BlockLogicVerifierBase> = {
  [BlockType.GENESIS]: GenesisBlockLogicVerifier,
  [BlockType.COMMON]: CommonBlockLogicVerifier,
  [BlockType.ROUNDEND]: RoundEndBlockLogicVerifier,
};

@Injectable('blockLogicVerifier', { dependencies: [BlockHelper, ModuleStroge] })
export class BlockLogicVerifierCore {
  constructor(
    private readonly blockHelper: BlockHelper,
    private readonly moduleMap: ModuleStroge,
  ) {}

  /**
   * For callers that need a certain class, whatever the height. The other two methods choose it
   * from the table above.
   */
  getBlockLogicVerifier<Verifier extends BlockLogicVerifierBase>(verifier: Class<Verifier>): Verifier {
    return Resolve(verifier, this.moduleMap);
  }

  getBlockLogicVerifierFromBaseType(type: BlockType): BlockLogicVerifierBase {
    return serviceFor(verifiers, type, this.moduleMap);
  }

  /**
   * Goes from height to kind to verifier. With 50 blocks in a round, height 1 gives the genesis
   * verifier, 50 the one for round ends and 51 the common one.
   */
  getBlockLogicVerifierFromHeight(height: number): BlockLogicVerifierBase {
    return this.getBlockLogicVerifierFromBaseType(this.blockHelper.parseTypeByHeight(height));
  }
}
