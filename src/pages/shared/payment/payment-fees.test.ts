/*
 * Checks with exact figures how the fees of internal chains, Ethereum, BNB Smart Chain and Tron
 * come about. Apart from the random draw, which is tested directly, each test builds fee objects
 * over a small fake service, calls `settle` and then reads `units()` or `args()`. The objects keep
 * state between calls, so the order of steps within a test matters: a figure may build on an
 * earlier price, speed or receiver.
 */
import '@angular/localize/init';
import { afterEach, expect, test, vi } from 'vitest';
import type { InternalChainService } from '#chains/internal/internal-chain-service';
import type { BinanceChainService, EthereumChainService, TronChainService } from '#chains/outside/index';
import { PromiseOut } from '#toolkit/deferred';
import { drawFee, InternalFee, SpeedFee, TRANSFER_FEES, TronFee } from './payment-fees';

afterEach(() => void vi.restoreAllMocks());

const { draw, speeds } = TRANSFER_FEES;

// With factor 5, a minimum of 2000 and 0.9008 give 10,000 × 1.1888 = 11,888, which equals the
// limit and stays. With 0.901 it is 11,890, so the second number draws anew: 18,888 × 0.528,
// rounded down to 9972. The minimum of 20,000 gives 28,800, then 11,861, which is too little, so
// the minimum itself is used.
test.each([
  ['is between 1.44 and 6.44 times the minimum fee', 1000n, [0], 1440n],
  ['may reach the limit', 2000n, [0.9008], 11_888n],
  ['is drawn again if it exceeds the limit', 2000n, [0.901, 0], 9_972n],
  ['is never below the minimum fee', 20_000n, [0, 0.1], 20_000n],
])('a drawn fee %s', (_, least, random, fee) => {
  vi.spyOn(Math, 'random').mockImplementation(() => random.shift()!);
  expect(drawFee(least, draw)).toBe(fee);
});

test('refuses a fee below the least one of an internal chain, and raises the fee for a memo', async () => {
  const service = {
    config: { symbol: 'RVLN', decimals: 8 },
    getTransferTransactionMinFee: async (remark?: object) => (remark ? '90000' : '1000'),
  };
  const fee = new InternalFee(service as InternalChainService, draw);
  await fee.settle({ isToken: false });
  fee.larkspireUseFee.set(999n);
  await expect(fee.settle({ isToken: false })).rejects.toThrow('The fee must be at least 0.00001 RVLN');
  fee.larkspireUseFee.set(1000n);
  await fee.settle({ isToken: false, remark: { memo: 'thanks' } });
  expect(fee.args()).toEqual({ fee: '90000' });
});

test('keeps the first minimum fee, even if the chain answers differently later', async () => {
  // The two simultaneous calls share one request, which takes 1000. The drawn fee is then at most
  // 6440, so the first memo raises it to 20,000. The second memo has the same text and causes no
  // request: 30,000 stays in the list.
  const answers = ['1000', '20000', '30000'];
  const service = { getTransferTransactionMinFee: async () => answers.shift() };
  const fee = new InternalFee(service as InternalChainService, draw);
  await Promise.all([fee.settle({ isToken: false }), fee.settle({ isToken: false })]);
  expect(fee.larkspireDefaultFee()).toBe(1000n);
  for (const memo of ['thanks', 'thanks']) await fee.settle({ isToken: false, remark: { memo } });
  expect(fee.units()).toBe(20_000n);
});

test('shows fees before the server answers, then the most that the signed payment can cost', async () => {
  const service = {
    config: { symbol: 'ETH' },
    getGasInfo: async () => ({ generalGas: 21_000, contractGas: 60_000 }),
    getGasPrice: async () => '7000000000',
    prepareTransfer: async () => ({ gasLimit: 50_000, gasPrice: '8000000000' }),
  };
  const [fast, , slow] = speeds;
  const binance = new SpeedFee(service as unknown as BinanceChainService, false, speeds, 5_000_000_000n);
  expect(binance.units()).toBe((21_000n * 5_000_000_000n * 3n) / 2n);
  await binance.settle({ isToken: true });
  binance.onEthFeeClick(slow!);
  expect(binance.units()).toBe(60_000n * 7_000_000_000n);
  expect(binance.args()).toEqual({ gasPrice: '7000000000', fee: '420000000000000' });
  // A server that asks for more than a hundred times the usual fee may lie.
  const usual = 210_000n * 5_000_000_000n;
  expect([100n, 101n].map((times) => binance.isOutrageous(usual * times))).toEqual([false, true]);

  const ethereum = new SpeedFee(service as unknown as EthereumChainService, true, speeds, 5_000_000_000n);
  await ethereum.settle({ isToken: false });
  ethereum.onEthFeeClick(fast!);
  expect(ethereum.units()).toBe(21_000n * (2n * 7_000_000_000n + 3_000_000_000n));
  // A receiver with code needs more gas, and the price has risen.
  const transfer = { sendAddress: 'me', receiveAddress: 'code', amount: '1', assetType: 'ETH' };
  await ethereum.settleTransfer(transfer);
  // 50,000 gas at twice 8 gwei plus the tip reserve of 3 gwei makes 950,000 gwei. The tip itself
  // is only 2 gwei, because the reserve is larger than what is offered.
  expect(ethereum.args()).toEqual({ maxPriorityFeePerGas: '2000000000', fee: '950000000000000' });
  // The price of the fast speed still covers the risen one, so it stays: a payment of "all" has nothing left for a
  // higher price.
  for (const [speed, gasPrice] of [
    [fast!, '14000000000'],
    [slow!, '8000000000'],
  ] as const) {
    // The fast speed must come first. It offers 14 gwei, more than 8 gwei and a quarter, so the
    // price of 7 stays stored. The slow speed then offers only 7 and has to adopt 8. In the
    // reverse order, 8 would already be stored and the fast speed would pay 16.
    binance.onEthFeeClick(speed);
    await binance.settleTransfer(transfer);
    expect(binance.args().gasPrice).toBe(gasPrice);
  }
});

test('on Tron, the fee depends on the receiver; a late response about an earlier receiver is ignored', async () => {
  const answers = new Map([['new', new PromiseOut<boolean>()]]);
  let free = '600000';
  const service = {
    getAddressBandwidth: async () => free,
    isAddressActive: async (address: string) => answers.get(address)?.promise ?? true,
    hasToken: async (address: string, contract: string) => `${address} ${contract}` === 'known USDT',
  };
  const fee = new TronFee(service as unknown as TronChainService, 'me');
  // This request stays open until `resolve` below, when `settle` has already run for another
  // receiver. Its late "not active" must not add the activation to that receiver's fee.
  const first = fee.settle({ isToken: false, receiveAddress: 'new' });
  await fee.settle({ isToken: false, receiveAddress: 'known' });
  answers.get('new')!.resolve(false);
  await first;
  expect(fee.units()).toBe(0n);
  await fee.settle({ isToken: false, receiveAddress: 'new' });
  expect(fee.units()).toBe(1_100_000n);
  const transfers = [
    ['', 'USDT', 10_000_000n],
    ['known', 'USDT', 10_000_000n],
    ['new', 'USDT', 20_000_000n],
    ['known', 'USDC', 20_000_000n],
  ] as const;
  // The free 600,000 sun cover the 345,000 for a token's bandwidth, so these figures are energy
  // alone. Without a receiver, the lower energy is assumed.
  for (const [receiveAddress, contractAddress, units] of transfers) {
    await fee.settle({ isToken: true, contractAddress, receiveAddress });
    expect(fee.units()).toBe(units);
    expect(fee.tronAddressNotActive()).toBe(false);
  }
  // A token's transfer needs more bandwidth than one of TRX.
  free = '300000';
  await fee.settle({ isToken: true, contractAddress: 'USDT', receiveAddress: 'known' });
  expect(fee.units()).toBe(10_345_000n);
  await fee.settle({ isToken: false, receiveAddress: 'known' });
  expect(fee.units()).toBe(0n);
});
