import type { BlockGetterHelper, TransactionGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import { ensure } from '#chain-core/model/errors/refusals';
import { Inject, Injectable } from '#toolkit/module-store';
import type { BlockBody } from './block-checks';
import { BlockFactoryBase } from './block-factory';
import { compareField, ensureSame } from './chain-comparer';
import { checkGenesisAsset } from './genesis-checks';
import type { ByKind } from './services-by-kind';
import type { ReplayOptions } from './replay-block';
import { mismatch, replayWording } from './wordings';

type RoundLastAsset = NonNullable<BlockModel['asset']['roundLastAsset']>;
export type RoundFigures = Pick<RoundLastAsset, 'maxBeginBalance' | 'maxTxCount'>;

@Injectable('genesisBlockFactory')
export class GenesisBlockFactory extends BlockFactoryBase {
  protected readonly kind = BlockType.GENESIS;

  override verifyBlockBody(body: BlockBody, asset: object): void {
    super.verifyBlockBody(body, asset);
    if (this.config.generation.name === 'dunmore') checkGenesisAsset(this.baseHelper, body.version, asset);
  }
}

@Injectable('commonBlockFactory')
export class CommonBlockFactory extends BlockFactoryBase {
  protected readonly kind = BlockType.COMMON;

  protected override async compareAsset(
    { height, asset }: BlockModel,
    options: ReplayOptions,
  ): Promise<void> {
    if (this.config.generation.delegates) return;
    await this.checkAssetChangeHash(height, asset.commonAsset?.assetChangeHash, options);
  }
}

/** Makes and replays the last block of a round, which also lists the forgers of the next round. */
@Injectable('roundEndBlockFactory')
export class RoundEndBlockFactory extends BlockFactoryBase {
  protected readonly kind = BlockType.ROUNDEND;
  @Inject(HostHelpers) private readonly hosts!: HostHelpers;
  private readonly wording = replayWording(this.config.generation);

  override verifyBlockBody(body: BlockBody, asset: object): void {
    super.verifyBlockBody(body, asset);
    const { baseHelper: is, config } = this;
    const target = 'roundLastBlockAsset';
    const round = (asset as BlockModel['asset']).roundLastAsset;
    const check = (isValid: boolean, prop: string, type: string) =>
      ensure(isValid, 'PROP_IS_INVALID', { prop, type, target });
    const need = (prop: 'nextRoundDelegates' | 'newDelegates' | 'nextRoundGenerators') =>
      ensure(round?.[prop], 'PROP_IS_REQUIRE', { prop, target });
    const { roundHash } = this.blockHelper.rules;
    const checkHash = () => {
      const hash = round![roundHash];
      check(is.isValidChainOnChainHash(hash), `chainOnChainHash ${hash}`, 'chainOnChainHash');
    };
    if (!config.generation.delegates) {
      need('nextRoundGenerators');
      return checkHash();
    }
    need('nextRoundDelegates');
    need('newDelegates');
    const { maxBeginBalance, maxTxCount, rate } = round!;
    check(is.isValidAssetNumber(maxBeginBalance), 'maxBeginBalance', 'asset number');
    check(is.isNaturalNumber(maxTxCount), `maxTxCount ${maxTxCount}`, 'block maxTxCount');
    checkHash();
    check(is.isString(rate), `rate ${rate}`, 'rate');
  }

  protected override async compareAsset(block: BlockModel, options: ReplayOptions): Promise<void> {
    const { height } = block;
    const { blockGetterHelper } = options;
    const round = block.asset.roundLastAsset!;
    if (this.config.generation.delegates) {
      await this.checkBlockNewDelegates(height, round.newDelegates, options.transactionGetterHelper);
    } else await this.checkAssetChangeHash(height, round.assetChangeHash, options);
    await this.checkBlockChainOnChainHash(height, round[this.blockHelper.rules.roundHash], blockGetterHelper);
    await this.checkBlockNewForgingDelegates(block, blockGetterHelper);
  }

  /**
   * Returns the accounts that became delegates in this round. Refuses too many of them, and, in the first round, any
   * other number than the genesis block has.
   */
  async checkNewDelegates(height: number, given?: TransactionGetterHelper): Promise<string[]> {
    const getter = this.hosts.get('transactionGetterHelper', given);
    const registered = await getter.getRegisterNewDelegates(height);
    const { blockPerRound, delegates, maxDelegateTxsPerRound: limit } = this.config;
    const { length } = registered;
    if (height > blockPerRound) {
      ensure(length <= limit, 'PROP_SHOULD_LTE_FIELD', {
        prop: `delegateCount ${length}`,
        target: 'block',
        field: `maxDelegateTxsPerRound ${limit}`,
      });
    } else {
      ensure(length === delegates, 'PROP_SHOULD_EQ_FIELD', {
        prop: `number of newDelegates ${length}`,
        target: 'newDelegates',
        field: delegates,
      });
    }
    return registered;
  }

  async checkBlockNewDelegates(
    height: number,
    newDelegates: readonly string[],
    getter?: TransactionGetterHelper,
  ): Promise<void> {
    const registered = await this.checkNewDelegates(height, getter);
    compareField('number of new delegates', newDelegates.length, registered.length);
    for (const [i, address] of registered.entries()) compareField('new delegates', newDelegates[i], address);
  }

  async checkBlockChainOnChainHash(height: number, hash: string, getter?: BlockGetterHelper): Promise<void> {
    await this.comparer.compareRoundHash(height, hash, this.wording, getter);
  }

  async checkBlockNewForgingDelegates(block: BlockModel, getter?: BlockGetterHelper): Promise<void> {
    await this.comparer.compareNextRound(block, this.wording, getter);
  }

  checkMaxBeginBalanceAndMaxTxCount(block: BlockModel, expected: RoundFigures): void {
    compareFigures(block, expected, this.wording.nextRoundTarget);
  }
}

export function compareFigures({ asset }: BlockModel, expected: RoundFigures, target: string): void {
  const { maxBeginBalance, maxTxCount } = asset.roundLastAsset!;
  for (const [name, given, computed] of [
    ['maxBeginBalance', maxBeginBalance, expected.maxBeginBalance],
    ['maxTxCount', maxTxCount, expected.maxTxCount],
  ] as const) {
    ensureSame(given === computed, mismatch(`${name} ${given}`, `${name} ${computed}`, target));
  }
}

export const BlockFactoryRegistry: ByKind<BlockFactoryBase> = {
  [BlockType.GENESIS]: GenesisBlockFactory,
  [BlockType.COMMON]: CommonBlockFactory,
  [BlockType.ROUNDEND]: RoundEndBlockFactory,
};
