/*
 * Feeds apply events to the statistics of a block and checks the resulting model, then how long
 * the helper keeps those statistics. `block` wires the parts together: it creates the statistics
 * under the key 'block' with the reason 'making it', binds them to a new emitter, and hands back
 * `apply`, which emits one event. Counting tests call `apply` and read `toModel()`; lifetime tests
 * add and release reasons and ask the helper what is left.
 */
import { expect, it } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { DunmoreStatisticInfoModel, StatisticInfoModel } from '#chain-core/model/blocks/statistics';
import type { GenerationName } from '#chain-core/model/generation';
import { QueneEventEmitter } from '#toolkit/emitters';
import { Resolve } from '#toolkit/module-store';
import { StatisticsHelper } from './statistics-helper';

/** A block in the making, and a function that applies one event of one of its transactions. */
function block(generation: GenerationName, source?: object) {
  const store = sampleModules(generation);
  const helper = Resolve(StatisticsHelper, store);
  const { magic, assetType } = store.get<{ magic: string; assetType: string }>('config')!;
  const emitter = new QueneEventEmitter();
  const info = helper.forceGetStatisticsInfoByBlock('block', 'making it', source);
  expect(helper.bindApplyTransactionEventEmiter(emitter, info)).toBe(true);
  // The second call finds the statistics in the emitter's set and returns before it adds
  // listeners. Without that check, a fee of 7 would be added twice.
  expect(helper.bindApplyTransactionEventEmiter(emitter, info)).toBeUndefined();
  // The asset defaults to the chain's own, so a test names one only where it differs.
  // `sourceAmount` is the amount without its sign: '-5' gives '5'.
  const apply = (signature: string, event: string, address: string, amount: string, asset = assetType) =>
    emitter.emit(event, {
      type: event,
      transaction: { signature, type: 'X-CHAIN-AST-02' },
      applyInfo: {
        address,
        assetInfo: { magic, assetType: asset },
        amount,
        sourceAmount: amount.replace('-', ''),
      },
    });
  return { helper, info, apply, magic, assetType };
}

// The number is the transaction count expected for `OTHER`. Its events share the signature 'a'
// with the fee, so two generations count that transaction under the fee's asset alone, while
// Dunmore counts it under both.
it.each([
  ['general', 0],
  ['homeChain', 0],
  ['dunmore', 1],
] as const)('count what a transfer of another asset moves on a %s chain', (generation, transactionCount) => {
  const { info, apply, magic, assetType } = block(generation);
  apply('a', 'fee', 'sender', '-7');
  if (generation === 'homeChain') apply('a', 'count', '', '');
  apply('a', 'asset', 'sender', '-5', 'OTHER');
  apply('a', 'asset', 'recipient', '5', 'OTHER');
  const { totalFee, totalAsset, totalChainAsset, totalAccount, ...rest } = JSON.parse(
    JSON.stringify(info.toModel()),
  );
  // The fee of 7 and the debit of 5 make 12. The recipient's 5 adds nothing, because `asset`
  // counts debits, and the chain's own asset moved only as the fee.
  expect([totalFee, totalAsset, totalChainAsset, totalAccount]).toEqual(['7', '12', '7', 2]);
  const fee = { changeAmount: '7', changeCount: 1, moveAmount: '7', transactionCount: 1 };
  // Changes add up without their signs, 5 + 5 = 10 in two events, while the moved amount is the
  // debit of 5.
  const moved = { changeAmount: '10', changeCount: 2, moveAmount: '5', transactionCount };
  const of = (counters: object) => ({ total: counters, typeStatisticHashMap: { 'AST-02': counters } });
  if (generation === 'dunmore') {
    // Dunmore numbers assets in the order in which they first appear, so the fee's asset gets 0
    // and `OTHER` gets 1.
    expect(rest.assetStatisticHashMap).toEqual({
      0: { magic, assetType, index: 0, ...of(fee) },
      1: { magic, assetType: 'OTHER', index: 1, ...of(moved) },
    });
  } else {
    expect(rest.magicAssetTypeTypeStatisticHashMap[magic].assetTypeTypeStatisticHashMap).toEqual({
      [assetType]: of(fee),
      OTHER: of(moved),
    });
    expect(rest.numberOfTransactionsHashMap).toEqual(
      generation === 'homeChain' ? { 'AST-02': 1 } : undefined,
    );
  }
});

it('use another configuration if one is given, until the last `unref`', () => {
  const { helper } = block('general');
  const own = helper.getConfig();
  // A separate object matters here, since `getConfig` compares configurations by identity, not by
  // content.
  const other = sampleModules('general').get<typeof own>('config')!;
  const info = helper.forceGetStatisticsInfoByBlock('trial', 'trying it', undefined, other);
  expect(helper.getConfig()).toBe(other);
  info.unref('trying it');
  expect(helper.getConfig()).toBe(own);
});

it('count issued and released amounts as moved, and add new accounts to the earlier total', () => {
  // The earlier 5 accounts plus `x` and `y` make 7; `x` occurs in two events but counts once.
  // Issued 100 and released 3 make 103, and the credit of 9 to `y` is left out.
  const { info, apply } = block('general', new StatisticInfoModel({ totalAccount: 5 }));
  apply('a', 'issueAsset', 'x', '100', 'NEW');
  apply('b', 'unfrozenAsset', 'x', '3');
  apply('c', 'asset', 'y', '9');
  expect(info.toModel()).toMatchObject({
    totalFee: '',
    totalAsset: '103',
    totalChainAsset: '3',
    totalAccount: 7,
  });
});

it('live until the last `unref`', () => {
  const { helper, info } = block('general');
  expect(helper.forceGetStatisticsInfoByBlock('block', 'another')).toBe(info);
  info.unref('making it');
  expect(helper.getStatisticsInfoByBlock('block')).toBe(info);
  info.unref('another');
  expect(helper.getStatisticsInfoByBlock('block')).toBeUndefined();
});

it('refuse a new asset on Dunmore if the numbers of the known assets have a gap', () => {
  const asset = (index: number) => ({ magic: 'M', assetType: `A${index}`, index });
  // Two assets are known, so the next one is to get the number 2, which `A2` already holds.
  // Throwing keeps the counters of `A2` from being mixed up with those of another asset.
  const source = DunmoreStatisticInfoModel.fromObject({
    assetStatisticHashMap: { 0: asset(0), 2: asset(2) },
  });
  const { apply } = block('dunmore', source);
  expect(() => apply('a', 'asset', 'x', '1')).toThrow('AssetStatistic index: 2 already in use');
});
