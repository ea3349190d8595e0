/*
 * Checks blocks, their holder and their statistics, mostly by building a model from JSON, writing
 * its bytes and reading them back. The tests share one sample block and spread it into variants,
 * so that each changes just the parts it is about. The genesis documents from the assets directory
 * take the same round trip.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { gainedParameters } from '../genesis-fields';
import { blockModels, BlockType, type BlockModel } from './block-models';
import { HomeChainStatisticInfoModel, StatisticInfoModel, TypeStatisticModel } from './statistics';

const mark = {
  type: 'CLQ-CALTRIS-EXT-00',
  asset: { mark: { content: 'c', action: 'a', dapp: { dappid: 'd' } } },
};
const entries = [0, 1].map((tIndex) => ({ tIndex, height: 7, transaction: mark }));

/**
 * The count of 9 differs from the two entries, which makes it visible whether encoding rewrites
 * the count or keeps it.
 */
const block = {
  version: 1,
  height: 7,
  signature: 'aa',
  signSignature: 'bb',
  remark: {},
  asset: {},
  transactionInfo: {
    startTindex: 3,
    offset: 2,
    numberOfTransactions: 9,
    payloadHash: 'cc',
    payloadLength: 5,
    blobSize: 6,
    statisticInfo: { totalFee: '4' },
    transactionInBlocks: entries,
  },
  roundOfflineGeneratersHashMap: { '2': 'a,b' },
};

const model = (generation: 'general' | 'homeChain' | 'dunmore', type = BlockType.COMMON) =>
  blockModels(generation).KM.get(type)!;

describe('a block', () => {
  it.each(['general', 'homeChain'] as const)(
    'of the %s generation is signed without transactions',
    (generation) => {
      const Block = model(generation);
      const whole = Block.fromObject(block);
      const { transactionInBlocks, ...section } = block.transactionInfo;
      const bare = Block.fromObject({ ...block, signature: '', signSignature: '', transactionInfo: section });
      // Leaving out the signatures and transactions has to give the same bytes as a block that
      // never had them. The count stays 9 in both.
      expect(whole.getBytes(true, true, true)).toEqual(bare.getBytes());

      const { transactionInfo } = Block.decode(
        whole.getBytes(false, false, [whole.transactionBufferList[0]]),
      );
      // The list has one transaction: the general generation writes its length, the home chain
      // keeps the original 9.
      expect(transactionInfo.numberOfTransactions).toBe(generation === 'general' ? 1 : 9);
      expect(transactionInfo.transactionInBlocks.map(({ height }) => height)).toEqual([7]);
      // Encoding with another list must not change the block itself.
      expect(whole.transactions).toHaveLength(transactionInBlocks.length);
    },
  );

  it('of Dunmore contains its transactions itself, and only the parameters of its version', () => {
    // Only the presence of the parameters is counted below, so many of them can be empty objects.
    const genesisAsset = {
      maxMultipleOfAssetAndMainAsset: { numerator: '1', denominator: '2' },
      maxMultipleOfEntityAndMainAsset: { numerator: '3', denominator: '4' },
      issueEntityFactoryMinChainAsset: '5',
      maxVotesPerBlock: 6,
      voteMinChainAsset: '7',
      minTransactionFeePerByte: {},
      rewardPercent: { votePercent: {}, forgePercent: {} },
      ports: {},
      rewardPerBlock: {},
      accountParticipationWeightRatio: {},
      blockParticipationWeightRatio: {},
      transactionPowOfWorkConfig: { growthFactor: {}, participationRatio: {} },
    };
    const transactions = entries.map(({ tIndex, transaction }) => ({ index: tIndex, transaction }));
    const flat = { ...block, numberOfTransactions: 2, transactions, asset: { genesisAsset } };
    const Genesis = model('dunmore', BlockType.GENESIS);
    const later = Object.keys(gainedParameters);
    const heldBy = (block: BlockModel) =>
      Object.keys(block.asset.genesisAsset!.toJSON()).filter((key) => later.includes(key));
    const current = Genesis.fromObject({ ...flat, version: 4 });
    // Each pair is a version and how many of the later parameters a block of that version keeps:
    // none in 1, one in 3, five in 4.
    for (const [version, count] of [
      [1, 0],
      [3, 1],
      [4, 5],
    ]) {
      expect(heldBy(Genesis.fromObject({ ...flat, version }))).toHaveLength(count);
      // A peer may send parameters that the version doesn't have.
      expect(heldBy(Genesis.decode(current.with({ version }).getBytes()))).toHaveLength(count);
    }

    // The transactions are left out of the bytes, but the count of 2 is still written.
    const bare = Genesis.decode(Genesis.fromObject(flat).getBytes(false, false, true));
    expect([bare.numberOfTransactions, bare.transactions]).toEqual([2, []]);
  });

  it('shows totals, and the forgers who missed their slots', () => {
    const { totalFee, totalAmount, delay, roundOfflineGeneratersReadonlyMap } =
      model('general').fromObject(block);
    // The sample's statistics have a fee but no `totalAsset`, so the amount falls back to '0'.
    expect([totalFee, totalAmount, delay]).toEqual(['4', '0', true]);
    expect([...roundOfflineGeneratersReadonlyMap]).toEqual([[2, ['a', 'b']]]);
    expect(model('general').fromObject({}).delay).toBe(false);
  });

  // The division is between whole numbers, so 7 / 2 gives 3. A count of 0 is replaced by 1, which
  // gives 7 instead of a division by zero.
  it.each([
    [7, 2, '3'],
    [7, 0, '7'],
  ])('divides the round figures %i and %i into the rate %s', (maxBeginBalance, maxTxCount, rate) => {
    const roundLastAsset = { maxBeginBalance, maxTxCount };
    expect(model('general').fromObject({ asset: { roundLastAsset } }).asset.roundLastAsset!.rate).toBe(rate);
  });
});

const documents = new URL('../../../assets/genesis/', import.meta.url);

it.each(readdirSync(documents))('reads and writes the genesis block %s without a change', (name) => {
  const document = JSON.parse(readFileSync(new URL(name, documents), 'utf8'));
  // The document doesn't name its generation, so the presence of `maxSupply` selects it.
  const Genesis = model(
    'maxSupply' in document.asset.genesisAsset ? 'homeChain' : 'general',
    BlockType.GENESIS,
  );
  const read = Genesis.decode(Genesis.fromObject(document).getBytes());
  // Comparing the texts also checks the order of the keys, which `toEqual` would ignore.
  expect(JSON.stringify(read)).toBe(JSON.stringify(document));
});

describe('a block holder', () => {
  const { TypedBlockHolder } = blockModels('general');

  // The JSON has no type, so the holder has to find it from the block. The sample has height 7 and
  // an empty remark, so each row's change alone decides the kind.
  it.each<[string, object, BlockType]>([
    ['the asset of a round', { asset: { roundLastAsset: {} } }, BlockType.ROUNDEND],
    ['a hash in the remark', { remark: { hash: 'x' } }, BlockType.ROUNDEND],
    ['neither', {}, BlockType.COMMON],
    ['height 1', { height: 1 }, BlockType.GENESIS],
  ])('knows the kind of a block by %s', (_, changes, type) => {
    const holder = TypedBlockHolder.fromObject({ block: { ...block, ...changes } });
    const { block: read } = TypedBlockHolder.decode(holder.getBytes());
    expect(read).toBeInstanceOf(model('general', type));
    expect(read.toJSON()).toEqual(holder.block.toJSON());
  });

  it('returns the same block object that was set, and refuses one of another generation', () => {
    const holder = new TypedBlockHolder();
    expect(() => holder.block).toThrow('Invalid block type: 0');
    const put = model('general').fromObject(block);
    holder.block = put;
    // The setter refuses the foreign class before it stores anything, so the earlier block must
    // still be there afterwards.
    expect(() => (holder.block = model('homeChain').fromObject(block))).toThrow('Invalid block constructor');
    expect(holder.block).toBe(put);
  });
});

it('writes statistics that were set through the map views', () => {
  const info = StatisticInfoModel.fromObject({ magicAssetTypeTypeStatisticHashMap: { W2RHN: {} } });
  const chain = info.magicAssetTypeTypeStatisticMap.get('W2RHN')!;
  chain.assetTypeTypeStatisticMap.set('CLQ', TypeStatisticModel.fromObject({ total: { changeCount: 3 } }));
  // `format` works down from chains to assets to types, and puts the values of each map view into
  // the record that is written.
  const read = StatisticInfoModel.decode(info.format().getBytes()).magicAssetTypeTypeStatisticMap.get(
    'W2RHN',
  );
  expect(read?.assetTypeTypeStatisticMap.get('CLQ')?.total.changeCount).toBe(3);
  // A missing `total` is filled with an empty counter, so it can be read without a check.
  expect(TypeStatisticModel.fromObject({}).total.changeCount).toBe(0);

  const counted = HomeChainStatisticInfoModel.fromObject({
    numberOfTransactionsHashMap: { 'AST-02': 3, 'AST-03': 4 },
  });
  // The number is the sum over the types, 3 + 4 = 7, and 0 for a model without entries.
  expect([counted.numberOfTransactions, new HomeChainStatisticInfoModel().numberOfTransactions]).toEqual([
    7, 0,
  ]);
});
