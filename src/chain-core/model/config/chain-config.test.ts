/*
 * Checks how `ChainConfig` reads a chain's parameters from its genesis document and from the
 * changes of consensus versions laid over it. `documents` holds one sample per generation;
 * `configOf` wraps a sample in a small block and builds a new configuration, so a test can change
 * its own without disturbing the next. The first suite runs once per generation, and the rest
 * covers the order of versions, computed values and the fallbacks for absent or empty fields.
 */
import { describe, expect, it } from 'vitest';
import type { GenerationName } from '../generation';
import { ChainConfig, NetType, type GenesisBlock } from './chain-config';

/**
 * Later expectations are worked out from these values: 300 transactions per block times an
 * interval of 64 gives the Dunmore default of 19200 votes, and a round of 57 blocks returns once
 * no later version overrides it.
 */
const shared = {
  chainName: 'caltris',
  assetType: 'CLQ',
  magic: 'W2RHN',
  bnid: 'b',
  beginEpochTime: 1674223800000,
  genesisLocationName: 'clq.caltris',
  genesisAmount: '3145600000000000',
  minTransactionFeePerByte: { numerator: 3, denominator: 1 },
  maxTransactionSize: 409600,
  maxBlockSize: 838860800,
  maxTPSPerBlock: 300,
  consessusBeforeSyncBlockDiff: 7,
  maxGrabTimesOfGiftAsset: 100000,
  issueAssetMinChainAsset: '100000000000',
  registerChainMinChainAsset: '1000000000000',
  maxApplyAndConfirmedBlockHeightDiff: 40500,
  blockPerRound: 57,
  forgeInterval: 64,
};

/**
 * Dunmore uses this object as it is. The six fields that `general` adds below are left out here,
 * so the Dunmore configuration has to supply them itself.
 */
const withDelegates = {
  ...shared,
  maxDelegateTxsPerRound: 10,
  delegates: 114,
  whetherToAllowDelegateContinusElections: false,
  rewardPercent: {
    votePercent: { numerator: 6, denominator: 10 },
    forgePercent: { numerator: 4, denominator: 10 },
  },
  ports: { port: 22000, scan_peer_port: 22006 },
  rewardPerBlock: { heights: [10, 20], rewards: ['0', '5', '1'] },
  accountParticipationWeightRatio: { balanceWeight: 5000, numberOfTransactionsWeight: 1 },
  blockParticipationWeightRatio: { balanceWeight: 5000, numberOfTransactionsWeight: 1 },
  averageComputingPower: 125,
  tpowOfWorkExemptionBlocks: 1,
  transactionPowOfWorkConfig: {
    growthFactor: { numerator: '1418281828459045', denominator: '1000000000000000' },
    participationRatio: { numerator: 1, denominator: 1 },
  },
  newDelegates: [],
  maxBeginBalance: '0',
  maxTxCount: 0,
  nextRoundDelegates: [{ address: 'bSomebody', equity: '0' }],
  rate: '0',
};

/** The `genesisAsset` of a chain of each generation, and the number of parameters in its configuration. */
const documents: Record<GenerationName, { genesisAsset: object; parameters: number }> = {
  general: {
    genesisAsset: {
      ...withDelegates,
      maxMultipleOfAssetAndMainAsset: { numerator: '100000', denominator: '1' },
      issueEntityFactoryMinChainAsset: '100000',
      maxMultipleOfEntityAndMainAsset: { numerator: '1000', denominator: '1' },
      maxVotesPerBlock: 100,
      voteMinChainAsset: '1000',
      maxBlobSizePerTransaction: 10485760,
    },
    parameters: 37,
  },
  homeChain: {
    genesisAsset: {
      ...shared,
      maxSupply: '420000000000000000000',
      maxTransactionBlobSize: 10485760,
      maxBlockBlobSize: 4294967296,
      maxMultipleOfAssetAndMainAsset: { numerator: '100000', denominator: '1' },
      issueEntityFactoryMinChainAsset: '100000',
      maxMultipleOfEntityAndMainAsset: { numerator: '1000', denominator: '1' },
      whetherToAllowGeneratorContinusElections: false,
      basicRewards: '2000000000000',
      ports: { port: 28000 },
      nextRoundGenerators: [{ address: 'bSomebody', numberOfForgeEntities: 0 }],
    },
    parameters: 29,
  },
  dunmore: { genesisAsset: withDelegates, parameters: 37 },
};

/**
 * `changes` replaces whole top-level parameters, because the spread is shallow: a changed ratio
 * must bring both its numerator and its denominator. Nested objects are still shared with
 * `documents`, so code that wrote into them would disturb later tests.
 */
function configOf(generation: GenerationName, changes: object = {}): ChainConfig {
  const block = {
    version: 1,
    height: 1,
    magic: 'W2RHN',
    generatorPublicKey: 'ab',
    signature: 'cd',
    asset: { genesisAsset: { ...documents[generation].genesisAsset, ...changes } },
    transactionInfo: { transactionInBlocks: [] },
  };
  // The detour through `unknown` is needed because `genesisAsset` is typed as a plain `object` in
  // `documents`, which says nothing of the fields that `GenesisBlock` demands.
  return new ChainConfig(block as unknown as GenesisBlock, 'business', generation);
}

describe.each(Object.keys(documents) as GenerationName[])('the configuration of a %s chain', (generation) => {
  const { genesisAsset, parameters } = documents[generation];

  it('has every parameter of its genesis document', () => {
    const config = configOf(generation);
    for (const [key, value] of Object.entries(genesisAsset)) {
      // The key stands on both sides so that a failure names the parameter, not just two differing
      // values.
      expect([key, config[key as keyof ChainConfig]]).toEqual([key, value]);
    }
    const record = Object.entries(config.toJSON());
    // The count is not the size of the sample: it includes `version` and `miniUnit`, and leaves
    // out fields that `toJSON` doesn't list. The general sample has 40 fields, but only 35 of the
    // 37 entries come from genesis keys.
    expect(record.length).toBe(parameters);
    // An entry is undefined if its key is listed but has neither a genesis field nor a reading.
    // For Dunmore, this proves that all six omitted fields get a default.
    expect(record.filter(([, value]) => value === undefined)).toEqual([]);
    expect(record.slice(0, 4).map(([key]) => key)).toEqual(['version', 'miniUnit', 'chainName', 'assetType']);
    expect([config.generatorPublicKey, config.genesisAccountPublicKey, config.signature]).toEqual([
      'ab',
      'ab',
      'cd',
    ]);
    expect([config.initials, config.netType]).toEqual(['b', NetType.MAINNET]);
    expect(configOf(generation, { bnid: 'c' }).netType).toBe(NetType.TESTNET);
  });

  it('applies the changes of a consensus version, and removes them at a rollback', () => {
    const config = configOf(generation);
    // The document is kept as text, because comparing the object with itself later could not
    // reveal a change made in place.
    const [document, before] = [JSON.stringify(config.genesisBlock), config.toJSON()];
    const heard: object[] = [];
    config.events.on('hookGenesisBlockApply', (record) => heard.push(record));

    // Names one port only. Where the sample has a `scan_peer_port` too, merging in depth leaves it
    // alone.
    config.setHookGenesisBlock(2, { asset: { genesisAsset: { ports: { port: 7 }, blockPerRound: 9 } } });
    const changed = { ...before, version: 2, blockPerRound: 9, ports: { ...config.ports, port: 7 } };
    expect(config.toJSON()).toEqual(changed);
    // The event carries the state after the merge, so a listener needn't read the configuration
    // again.
    expect(heard).toEqual([changed]);

    config.rollBackHookGenesisBlock(2);
    expect([config.toJSON(), JSON.stringify(config.genesisBlock)]).toEqual([before, document]);
    // The version is already gone, so this call must not emit: two events remain, one for the
    // change and one for the first rollback.
    config.rollBackHookGenesisBlock(2);
    expect(heard.length).toBe(2);
  });
});

describe('changes of consensus versions', () => {
  const changes = (blockPerRound: number) => ({ asset: { genesisAsset: { blockPerRound } } });

  it('apply in the order of the versions, even below the version of the genesis block', () => {
    const config = configOf('general');
    // Version 10 is set before 9 on purpose. The versions must be sorted as numbers: in the order
    // of insertion, or as text, 9 would be applied last and win.
    config.setHookGenesisBlock(10, changes(10));
    config.setHookGenesisBlock(9, changes(9));
    // Version 0 lies below the genesis block's version 1, whose 57 is laid over it. The 0
    // therefore never shows, not even after the changes of 10 and 9 are gone.
    config.setHookGenesisBlock(0, changes(0));
    expect([config.version, config.blockPerRound]).toEqual([10, 10]);
    config.rollBackHookGenesisBlock(10);
    expect([config.version, config.blockPerRound]).toEqual([9, 9]);
    // An empty change replaces the earlier one of version 9 instead of adding to it. The 9 blocks
    // per round disappear, but the version number stays.
    config.setHookGenesisBlock(9, {});
    expect([config.version, config.blockPerRound]).toEqual([9, 57]);
  });
});

it('computes what no genesis document says', () => {
  const config = configOf('general');
  // 100 times the 10485760 bytes allowed per transaction.
  expect(config.maxBlobSizePerBlock).toBe(1048576000);
  expect(config.blobFeeMultipleRatio).toEqual({
    numerator: 3145600000000000n,
    denominator: 3145600000000000n,
  });
  const document = config.genesisBlock;
  // Before any version change, the merged block is the genesis document itself, so the setter must
  // work on a copy. The total is then 100 + 10 × 0 + 10 × 5 = 150; the third reward lies beyond
  // the last height and isn't counted.
  config.genesisAmount = '100';
  expect([config.totalMainAssets, document.asset.genesisAsset.genesisAmount]).toEqual([
    150n,
    '3145600000000000',
  ]);
  expect(configOf('general', { voteMinChainAsset: undefined }).voteMinChainAsset).toBe('0');
});

it('knows the defaults of older Dunmore documents', () => {
  // The 5 has no effect, since Dunmore's blob limit is a constant.
  const config = configOf('dunmore', { maxBlobSizePerTransaction: 5, issueEntityFactoryMinChainAsset: '' });
  expect(config.toJSON()).toMatchObject({
    maxVotesPerBlock: 19200,
    voteMinChainAsset: '0',
    maxBlobSizePerTransaction: 10485760,
    issueEntityFactoryMinChainAsset: '10000000000000',
    maxMultipleOfAssetAndMainAsset: { numerator: '19999600008175832963412690', denominator: '1' },
    maxMultipleOfEntityAndMainAsset: { numerator: '100000', denominator: '1' },
  });
  // Zero is a valid limit here: only an absent value leads to the computed 19200.
  expect(configOf('dunmore', { maxVotesPerBlock: 0 }).maxVotesPerBlock).toBe(0);
  const ratio = { numerator: 5000, denominator: 1 };
  expect(
    configOf('dunmore', { maxMultipleOfAssetAndMainAsset: ratio }).maxMultipleOfAssetAndMainAsset,
  ).toEqual(ratio);
});
