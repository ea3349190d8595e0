/*
 * Holds the parameters of genesis assets in layers, from those of a whole generation down to those
 * of a single network, and merges the chain's layers on request. `shared` gives one set for each
 * generation, and `parametersOf` joins a chain's `common` set with that of a network. The layers
 * meet in object spreads, so the later one wins, and a nested object such as `ports` or
 * `rewardPerBlock` is replaced as a whole, not field by field. The merged object is new, but the
 * nested ones still belong to the tables, so a caller must not change them.
 */
import type { PerGeneration } from '#chain-core/model/generation';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import type { ChainNetwork, InternalChain } from '#chains/vocabulary/genesis-identities';

/** Fields of a genesis asset. */
type Parameters = Readonly<Record<string, unknown>>;

/**
 * Writes a whole number as a fraction over 1, with both parts as strings: `whole(5000)` gives `{
 * numerator: '5000', denominator: '1' }`. The argument must be a safe integer, as a larger one can
 * lose digits before it becomes a string.
 */
const whole = (numerator: number) => ({ numerator: String(numerator), denominator: '1' });
/**
 * Both weight ratios in `general` point to this one object, so an edit here changes the two
 * together.
 */
const weights = { balanceWeight: 5000, numberOfTransactionsWeight: 1 };

/** Parameters that all chains share. */
const everywhere = {
  minTransactionFeePerByte: { numerator: 3, denominator: 1 },
  maxTransactionSize: 409600,
  maxBlockSize: 838860800,
  consessusBeforeSyncBlockDiff: 7,
};
/**
 * The generations `general` and `dunmore` share this object, so an edit reaches both. A round has
 * two delegates for each of its blocks (114 for 57), a ratio that the short rounds in
 * `parametersOf` keep with 8 for 4. The vote and forge shares, 6/10 and 4/10, add up to 1.
 */
const general = {
  ...everywhere,
  maxApplyAndConfirmedBlockHeightDiff: 40500,
  blockPerRound: 57,
  delegates: 114,
  whetherToAllowDelegateContinusElections: false,
  rewardPercent: {
    votePercent: { numerator: 6, denominator: 10 },
    forgePercent: { numerator: 4, denominator: 10 },
  },
  accountParticipationWeightRatio: weights,
  blockParticipationWeightRatio: weights,
  averageComputingPower: 125,
  transactionPowOfWorkConfig: {
    growthFactor: { numerator: '1418281828459045', denominator: '1000000000000000' },
    participationRatio: { numerator: 1, denominator: 1 },
  },
  maxBeginBalance: '0',
  maxTxCount: 0,
};
/**
 * Has a flag for generators where `general` has one for delegates, and no `delegates` or
 * `rewardPercent`. The two generations have only the fields of `everywhere` in common by
 * construction; a limit named in both, such as `blockPerRound`, has to be edited in each.
 */
const homeChain = {
  ...everywhere,
  maxBlockBlobSize: 4294967296,
  maxApplyAndConfirmedBlockHeightDiff: 5760,
  blockPerRound: 50,
  whetherToAllowGeneratorContinusElections: false,
};
/** The parameters of each generation. Those of a chain or of its network replace them. */
export const shared: PerGeneration<Parameters> = { general, homeChain, dunmore: general };

/** Parameters of each chain. Those of a network replace the `common` ones. */
type ChainParameters = Readonly<Record<'common' | Exclude<ChainNetwork, 'dev'>, Parameters>>;

/**
 * The second port follows from the first: `delegatePorts(19700)` gives 19700 and 19706. Leave that
 * sixth port after each base port free when choosing a new one.
 */
const delegatePorts = (port: number) => ({ port, scan_peer_port: port + 6 });

/**
 * The type demands all three sets for each chain, but the values are `unknown`, so the compiler
 * finds neither a misspelt parameter nor a wrong value. Amounts are strings because many, such as
 * 210000000000000000000, are above 2^53, where a number can no longer hold every integer. In
 * `rewardPerBlock`, `rewards` has one entry more than `heights`, with '0' at both ends: three
 * heights go with four rewards. Add or remove entries in both lists together.
 */
const chains: Readonly<Record<InternalChain, ChainParameters>> = {
  [CHAIN_NAME.OrvaneV2]: {
    common: {
      maxTPSPerBlock: 300,
      maxDelegateTxsPerRound: 100,
      maxGrabTimesOfGiftAsset: 100000,
      issueAssetMinChainAsset: '1000000000000',
      registerChainMinChainAsset: '10000000000000',
      issueEntityFactoryMinChainAsset: '1000000',
      voteMinChainAsset: '3000000000000',
      maxBlobSizePerTransaction: 10485760,
      tpowOfWorkExemptionBlocks: 1000000,
      maxMultipleOfAssetAndMainAsset: whole(100000),
    },
    self: {
      genesisAmount: '29570000000000000',
      maxVotesPerBlock: 19200,
      ports: delegatePorts(19700),
      rewardPerBlock: {
        heights: [1, 29291, 53844916, 53844917],
        rewards: ['0', '3000000000', '4500000000', '300000000', '0'],
      },
    },
    pub: {
      genesisAmount: '29595893784590000',
      maxVotesPerBlock: 1000,
      ports: delegatePorts(25000),
      rewardPerBlock: {
        heights: [1, 29295, 53841611, 53841612],
        rewards: ['0', '3000000000', '4500000000', '2500000000', '0'],
      },
    },
  },
  [CHAIN_NAME.Caltris]: {
    common: {
      genesisAmount: '10000000000000000',
      maxTPSPerBlock: 1000,
      maxDelegateTxsPerRound: 10,
      maxGrabTimesOfGiftAsset: 100000,
      registerChainMinChainAsset: '1000000000000',
      issueEntityFactoryMinChainAsset: '100000',
      voteMinChainAsset: '1000',
    },
    self: {
      issueAssetMinChainAsset: '100000000',
      maxVotesPerBlock: 64000,
      maxBlobSizePerTransaction: 1073741824,
      tpowOfWorkExemptionBlocks: 100000000,
      ports: delegatePorts(19000),
      rewardPerBlock: { heights: [1, 9855000, 40145000], rewards: ['0', '4000000000', '2000000000', '0'] },
    },
    pub: {
      issueAssetMinChainAsset: '100000000000',
      maxVotesPerBlock: 100,
      maxBlobSizePerTransaction: 10485760,
      tpowOfWorkExemptionBlocks: 1,
      maxMultipleOfAssetAndMainAsset: whole(100000),
      ports: delegatePorts(22000),
      rewardPerBlock: {
        heights: [48703, 9855000, 40242406],
        rewards: ['0', '4000000000', '2000000000', '0'],
      },
    },
  },
  [CHAIN_NAME.Dunmore]: {
    common: {
      genesisAmount: '100000000000000000000',
      maxTPSPerBlock: 300,
      maxDelegateTxsPerRound: 100,
      maxGrabTimesOfGiftAsset: 50000,
      issueAssetMinChainAsset: '5000000000000',
      registerChainMinChainAsset: '50000000000000',
      issueEntityFactoryMinChainAsset: '5000000',
      voteMinChainAsset: '500000000000000',
      maxVotesPerBlock: 1000,
      maxBlobSizePerTransaction: 10485760,
      maxMultipleOfAssetAndMainAsset: whole(5000),
      rewardPerBlock: {
        heights: [
          1, 1478250, 2463750, 3449250, 4434750, 5420250, 6405750, 7391250, 8376750, 39420000, 39420001,
        ],
        rewards: [
          '0',
          '38000000000000',
          '19000000000000',
          '9500000000000',
          '4750000000000',
          '2375000000000',
          '1187500000000',
          '593750000000',
          '296875000000',
          '214865012925',
          '15993750',
          '0',
        ],
      },
    },
    self: { ports: delegatePorts(19900) },
    pub: { tpowOfWorkExemptionBlocks: 1000000, ports: delegatePorts(27000) },
  },
  [CHAIN_NAME.Virelle]: {
    common: {
      genesisAmount: '200000000000000000000',
      maxTPSPerBlock: 300,
      maxDelegateTxsPerRound: 100,
      maxGrabTimesOfGiftAsset: 100000,
      issueAssetMinChainAsset: '10000000000000',
      registerChainMinChainAsset: '100000000000000',
      issueEntityFactoryMinChainAsset: '10000000',
      voteMinChainAsset: '1000000000000000',
      maxBlobSizePerTransaction: 10485760,
      maxMultipleOfAssetAndMainAsset: whole(10000),
      rewardPerBlock: {
        heights: [1, 985500, 1971000, 2956500, 3942000, 4927500, 5913000, 39420000, 39420001],
        rewards: [
          '0',
          '76000000000000',
          '38000000000000',
          '19000000000000',
          '9500000000000',
          '4750000000000',
          '2375000000000',
          '1568168994538',
          '15234000',
          '0',
        ],
      },
    },
    self: { maxVotesPerBlock: 19200, ports: delegatePorts(19600) },
    pub: { maxVotesPerBlock: 1000, tpowOfWorkExemptionBlocks: 1000000, ports: delegatePorts(24000) },
  },
  [CHAIN_NAME.Ravelin]: {
    common: {
      genesisAmount: '210000000000000000000',
      maxSupply: '420000000000000000000',
      basicRewards: '2000000000000',
      maxGrabTimesOfGiftAsset: 1000000,
      issueAssetMinChainAsset: '100000000',
      registerChainMinChainAsset: '1000000000000',
      issueEntityFactoryMinChainAsset: '100000',
      maxMultipleOfAssetAndMainAsset: whole(100000),
    },
    self: { maxTPSPerBlock: 1000, maxTransactionBlobSize: 1073741824, ports: { port: 19800 } },
    pub: { maxTPSPerBlock: 300, maxTransactionBlobSize: 10485760, ports: { port: 28000 } },
  },
  [CHAIN_NAME.Tamsin]: {
    common: {
      genesisAmount: '100000000000000000',
      maxSupply: '2100000000000000000',
      basicRewards: '80000000000',
      maxTPSPerBlock: 1000,
      maxGrabTimesOfGiftAsset: 100000,
      issueAssetMinChainAsset: '100000000000',
      registerChainMinChainAsset: '1000000000000',
      issueEntityFactoryMinChainAsset: '10000000',
      maxMultipleOfAssetAndMainAsset: whole(1000000),
      maxTransactionBlobSize: 10485760,
    },
    self: { ports: { port: 19900 } },
    pub: { ports: { port: 30000 } },
  },
  [CHAIN_NAME.Pellor]: {
    common: {
      genesisAmount: '2000000000000000000',
      maxSupply: '4000000000000000000',
      basicRewards: '10000000000',
      issueAssetMinChainAsset: '100000000000',
      registerChainMinChainAsset: '1000000000000',
      issueEntityFactoryMinChainAsset: '10000000',
      maxMultipleOfAssetAndMainAsset: whole(1000000),
      maxTransactionBlobSize: 10485760,
    },
    self: { maxTPSPerBlock: 5000, maxGrabTimesOfGiftAsset: 1000000, ports: { port: 19500 } },
    pub: { maxTPSPerBlock: 300, maxGrabTimesOfGiftAsset: 100000, ports: { port: 23000 } },
  },
};

/**
 * A "dev" network has the parameters of a self-hosted one, and from the public one those that are missing there. Its
 * rounds are short, which keeps its document small.
 */
export function parametersOf(chain: InternalChain, network: ChainNetwork): Parameters {
  const { pub, self } = chains[chain];
  // This limit comes from the chain table, so that the genesis block and the rest of the program
  // use the same number of entities per coin.
  const maxMultipleOfEntityAndMainAsset = whole(chainTable[chain].entitiesPerCoin);
  // The derived limit comes after the spread and would replace an entry of that name in `common`;
  // a network's own set, spread later, could still replace it.
  const common = { ...chains[chain].common, maxMultipleOfEntityAndMainAsset };
  // The check also narrows the type: the table has no "dev" entry, so `network` can be an index
  // only after "dev" is ruled out.
  if (network !== 'dev') return { ...common, ...chains[chain][network] };
  // The order matters: `self` comes after `pub` and wins wherever both have a value. For Caltris,
  // `maxVotesPerBlock` is thus 64000 and not 100, while `maxMultipleOfAssetAndMainAsset`, which
  // only `pub` has, stays. The round's length comes last, so that no table can replace it.
  return { ...common, ...pub, ...self, blockPerRound: 4, delegates: 8 };
}
