import { cacheGetter } from '#toolkit/members';
import { BLOCK_ASSET, GENESIS } from '../field-numbers';
import { GENERATIONS, type Generation } from '../generation';
import { genesisFields, roundFields } from '../genesis-fields';
import { hex, message, optional, when } from '../wire/fields';
import { defineModel } from '../wire/message-model';

/** Figures about a round, and the accounts that forge in the next one. */
export class RoundLastAssetModel extends defineModel(
  'RoundLastAssetModel',
  roundFields(GENERATIONS.general),
) {
  @cacheGetter
  get nextRoundDelegateAddressList(): string[] {
    return this.nextRoundDelegates.map(({ address }) => address);
  }

  @cacheGetter
  get nextRoundDelegateEquitieMap(): Map<string, string> {
    return new Map(this.nextRoundDelegates.map(({ address, equity }) => [address, equity]));
  }

  @cacheGetter
  get nextRoundGeneratorAddressList(): string[] {
    return this.nextRoundGenerators.map(({ address }) => address);
  }

  @cacheGetter
  get rate(): string {
    return String(BigInt(this.maxBeginBalance) / BigInt(this.maxTxCount || 1));
  }
}

/** The asset of a common block on the home chain: a hash over the block's changes of balances, without rewards. */
export class CommonBlockAssetModel extends defineModel('CommonBlockAssetModel', {
  assetChangeBuffer: optional(hex(GENESIS.assetChangeBuffer, 'assetChangeHash')),
}) {}

/** The asset of a generation's blocks. Each kind of block sets at most one of its members. */
export function blockAssetModel(generation: Generation) {
  const { delegates } = generation;
  const RoundEndBlockAssetModel = defineModel(
    'RoundEndBlockAssetModel',
    {
      ...when(delegates, { hashBuffer: hex(GENESIS.hashBuffer, 'hash') }),
      ...when(!delegates, { chainOnChainBuffer: hex(GENESIS.hashBuffer, 'chainOnChainHash') }),
      ...roundFields(generation),
      ...when(!delegates, CommonBlockAssetModel.fields),
    },
    RoundLastAssetModel,
  );
  const GenesisAssetModel = defineModel('GenesisAssetModel', genesisFields(generation), RoundLastAssetModel);
  return defineModel('BlockAssetModel', {
    genesisAsset: optional(message(BLOCK_ASSET.genesisAsset, GenesisAssetModel)),
    roundLastAsset: optional(message(BLOCK_ASSET.roundLastAsset, RoundEndBlockAssetModel)),
    ...when(!delegates, { commonAsset: optional(message(BLOCK_ASSET.commonAsset, CommonBlockAssetModel)) }),
  });
}
