/*
 * Declares the fields of a genesis block's asset for each generation, and derives from them the
 * type and the lists of its JSON keys, so that fields, type and lists can't drift apart.
 * `genesisFields` includes the fields of `roundFields`, and both pick fields by `delegates`.
 * Numbers come from `GENESIS`, while the order in which the fields are written here is the order
 * of the JSON keys. The key lists are computed when the module loads, by calling these functions,
 * so the small models used in them must be declared before the lists.
 */
import { GENESIS } from './field-numbers';
import { GENERATIONS, type Generation, type PerGeneration } from './generation';
import { Fraction, FractionBigIntModel } from './transactions/shared-models';
import {
  bool,
  computed,
  hex,
  list,
  message,
  optional,
  text,
  uint32,
  uint64,
  when,
  type Fields,
} from './wire/fields';
import { defineModel, type JsonOf, type ModelOf } from './wire/message-model';

/**
 * Extending the class that `defineModel` returns makes the name usable both as a type and as a
 * model. The numbers are written here because `field-numbers` has only the tables of models
 * without their own.
 */
export class RewardPercentModel extends defineModel('RewardPercentModel', {
  votePercent: message(1, Fraction),
  forgePercent: message(2, Fraction),
}) {}

export class PortsModel extends defineModel('PortsModel', {
  port: uint32(1),
  /** Not on the home chain. */
  scan_peer_port: optional(uint32(2)),
}) {}

/**
 * The rewards of all blocks except the first: `rewards[i]` applies up to and including `heights[i]`. The last reward
 * has no height, and must be "0".
 */
export class RewardPerBlockModel extends defineModel('RewardPerBlockModel', {
  heights: list(uint32(1)),
  rewards: list(text(2)),
}) {}

/**
 * Serves for two genesis fields: the ratio for accounts and the one for blocks.
 */
export class ParticipationWeightRatioModel extends defineModel('ParticipationWeightRatioModel', {
  balanceWeight: uint32(1),
  numberOfTransactionsWeight: uint32(2),
}) {}

export class TransactionPowOfWorkConfigModel extends defineModel('TransactionPowOfWorkConfigModel', {
  growthFactor: message(1, FractionBigIntModel),
  participationRatio: message(2, Fraction),
}) {}

/**
 * `equity` is text, so its size isn't bound to what a number can hold exactly.
 */
export class NextRoundDelegateModel extends defineModel('NextRoundDelegateModel', {
  address: text(1),
  equity: text(2),
}) {}

/**
 * The home chain's counterpart of `NextRoundDelegateModel`. Its list has another number in
 * `GENESIS`: 5 instead of 1.
 */
export class NextRoundGeneratorModel extends defineModel('NextRoundGeneratorModel', {
  address: text(1),
  numberOfForgeEntities: uint32(2),
}) {}

/**
 * Figures about a round, and the forgers of the next one. The last block of each round has these fields, and so has the
 * genesis block.
 */
export function roundFields({ delegates }: Generation) {
  // The two groups exclude each other. In the first, the order is not that of the numbers:
  // `nextRoundDelegates` is number 1 but comes fourth among the keys. `rate` is computed and has
  // no number.
  return {
    ...when(delegates, {
      newDelegates: list(text(GENESIS.newDelegates)),
      maxBeginBalance: text(GENESIS.maxBeginBalance),
      maxTxCount: uint32(GENESIS.maxTxCount),
      nextRoundDelegates: list(message(GENESIS.nextRoundDelegates, NextRoundDelegateModel)),
      rate: computed<string>(),
    }),
    ...when(!delegates, {
      nextRoundGenerators: list(message(GENESIS.nextRoundGenerators, NextRoundGeneratorModel)),
    }),
  };
}

/** The fields of `genesisAsset` in a genesis document, in its order. The type has the fields of all generations. */
export function genesisFields(generation: Generation) {
  const { delegates } = generation;
  // Kept apart because their place differs: without delegates, they follow
  // `issueAssetMinChainAsset`; with delegates, they come after the round's fields. Their numbers
  // are the same in both places.
  const ratios = {
    maxMultipleOfAssetAndMainAsset: optional(
      message(GENESIS.maxMultipleOfAssetAndMainAsset, FractionBigIntModel),
    ),
    issueEntityFactoryMinChainAsset: optional(text(GENESIS.issueEntityFactoryMinChainAsset)),
    maxMultipleOfEntityAndMainAsset: optional(
      message(GENESIS.maxMultipleOfEntityAndMainAsset, FractionBigIntModel),
    ),
  };
  // Moving a line changes the order of the JSON keys. A second argument such as 'beginEpochTime'
  // is the name in JSON, where it differs from the name in the message.
  return {
    chainName: text(GENESIS.chainName),
    assetType: text(GENESIS.assetType),
    magic: text(GENESIS.magic),
    bnid: text(GENESIS.bnid),
    beginEpochTimeLong: uint64(GENESIS.beginEpochTimeLong, 'beginEpochTime'),
    genesisLocationName: text(GENESIS.genesisLocationName),
    genesisAmount: text(GENESIS.genesisAmount),
    ...when(!delegates, { maxSupply: text(GENESIS.maxSupply) }),
    minTransactionFeePerByte: message(GENESIS.minTransactionFeePerByte, Fraction),
    maxTransactionSize: uint32(GENESIS.maxTransactionSize),
    ...when(!delegates, {
      maxTransactionBlobSizeLong: uint64(GENESIS.maxTransactionBlobSizeLong, 'maxTransactionBlobSize'),
    }),
    maxBlockSize: uint32(GENESIS.maxBlockSize),
    ...when(!delegates, { maxBlockBlobSizeLong: uint64(GENESIS.maxBlockBlobSizeLong, 'maxBlockBlobSize') }),
    maxTPSPerBlock: uint32(GENESIS.maxTPSPerBlock),
    consessusBeforeSyncBlockDiff: uint32(GENESIS.consessusBeforeSyncBlockDiff),
    ...when(delegates, { maxDelegateTxsPerRound: uint32(GENESIS.maxDelegateTxsPerRound) }),
    maxGrabTimesOfGiftAsset: uint32(GENESIS.maxGrabTimesOfGiftAsset),
    issueAssetMinChainAsset: text(GENESIS.issueAssetMinChainAsset),
    ...when(!delegates, ratios),
    registerChainMinChainAsset: text(GENESIS.registerChainMinChainAsset),
    maxApplyAndConfirmedBlockHeightDiff: uint32(GENESIS.maxApplyAndConfirmedBlockHeightDiff),
    blockPerRound: uint32(GENESIS.blockPerRound),
    ...when(delegates, {
      delegates: uint32(GENESIS.delegates),
      whetherToAllowDelegateContinusElections: bool(GENESIS.whetherToAllowDelegateContinusElections),
    }),
    ...when(!delegates, {
      whetherToAllowGeneratorContinusElections: bool(GENESIS.whetherToAllowGeneratorContinusElections),
    }),
    forgeInterval: uint32(GENESIS.forgeInterval),
    ...when(delegates, { rewardPercent: message(GENESIS.rewardPercent, RewardPercentModel) }),
    ...when(!delegates, { basicRewards: text(GENESIS.basicRewards) }),
    ports: message(GENESIS.ports, PortsModel),
    ...when(delegates, {
      rewardPerBlock: message(GENESIS.rewardPerBlock, RewardPerBlockModel),
      accountParticipationWeightRatio: message(
        GENESIS.accountParticipationWeightRatio,
        ParticipationWeightRatioModel,
      ),
      blockParticipationWeightRatio: message(
        GENESIS.blockParticipationWeightRatio,
        ParticipationWeightRatioModel,
      ),
      averageComputingPower: uint32(GENESIS.averageComputingPower),
      tpowOfWorkExemptionBlocks: uint32(GENESIS.tpowOfWorkExemptionBlocks),
      transactionPowOfWorkConfig: message(
        GENESIS.transactionPowOfWorkConfig,
        TransactionPowOfWorkConfigModel,
      ),
    }),
    ...roundFields(generation),
    ...when(!delegates, { assetChangeBuffer: optional(hex(GENESIS.assetChangeBuffer, 'assetChangeHash')) }),
    ...when(delegates, {
      ...ratios,
      maxVotesPerBlock: optional(uint32(GENESIS.maxVotesPerBlock), 'set'),
      voteMinChainAsset: optional(text(GENESIS.voteMinChainAsset)),
    }),
    ...when(generation.name === 'general', {
      maxBlobSizePerTransaction: optional(uint32(GENESIS.maxBlobSizePerTransaction)),
    }),
  };
}

/** Parameters that were added to Dunmore's genesis blocks, with the block version that added them. */
export const gainedParameters = {
  maxMultipleOfAssetAndMainAsset: 2,
  maxVotesPerBlock: 4,
  voteMinChainAsset: 4,
  issueEntityFactoryMinChainAsset: 4,
  maxMultipleOfEntityAndMainAsset: 4,
} as const;

/** The values of `genesisAsset` in a genesis document. */
export type GenesisParameters = Readonly<
  Required<JsonOf<InstanceType<ModelOf<ReturnType<typeof genesisFields>>>>>
>;

/**
 * Returns the names used in JSON, not those in the message: `beginEpochTimeLong` gives
 * `beginEpochTime`, and a field without a separate JSON name keeps the message's name. The order
 * of the fields is kept.
 */
function keysOf(fields: Fields): (keyof GenesisParameters)[] {
  return Object.entries(fields).map(([name, { view }]) => (view?.name ?? name) as keyof GenesisParameters);
}

/** All keys that `genesisAsset` can have, in any generation. */
export const allKeys = [
  ...new Set(Object.values(GENERATIONS).flatMap((generation) => keysOf(genesisFields(generation)))),
];

/** Only the parameters, without the fields about the first round and the genesis block itself. */
function parameterKeys(generation: Generation) {
  // For delegates, this removes five round fields, `rate` among them; for the home chain,
  // `nextRoundGenerators` and the hash. The hash is listed by its JSON name, as `keysOf` returns
  // it. Where a generation lacks it, the entry has no effect.
  const others = [...keysOf(roundFields(generation)), 'assetChangeHash'];
  return keysOf(genesisFields(generation)).filter((key) => !others.includes(key));
}

/**
 * Worked out once, when the module loads. `PerGeneration` demands an entry for each generation, so
 * a new one can't be forgotten.
 */
export const genesisKeys: PerGeneration<readonly (keyof GenesisParameters)[]> = {
  general: parameterKeys(GENERATIONS.general),
  homeChain: parameterKeys(GENERATIONS.homeChain),
  // This generation has the parameters of `general`, even `maxBlobSizePerTransaction`, which its documents lack.
  dunmore: parameterKeys(GENERATIONS.general),
};
