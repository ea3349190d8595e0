/*
 * Runs the payment services against a fake operator and checks both directions: what they send and
 * what they make of its answers. The injector replaces `AuthorizedFetchService` with an object
 * whose `get` and `post` are both `ask`, so a call ends up in `asked` as a path and its values,
 * and `answer` comes back as the response. A test therefore sets `answer`, calls a service, and
 * then looks at the result or at `asked`. Both variables are shared by the whole module, so the
 * tests rely on running one after another.
 */
import 'fake-indexeddb/auto';
import { beforeEach, expect, test } from 'vitest';
import { CHAIN_NAME, ExternalChainName, InternalChainName } from '#chains/vocabulary/chain-names';
import { SwapPriceKeyType, SwapType } from '#chains/vocabulary/payment-types';
import { rootInjector } from '#wallet/testing/root-injector';
import { AuthorizedFetchService } from './authorized-fetch-service';
import { RechargeService, RedemptionService } from './order-services';
import { PaymentService, type PoolPriceQuery } from './payment-service';
import { SwapService } from './swap-service';

/** The operator: the last request that it has received, and its next response. */
let asked: unknown[] = [];
let answer: unknown;
/**
 * Takes the first two arguments only, so options such as `PUBLIC` or `QUIETLY` leave no trace in
 * `asked`. Each request overwrites the one before it.
 */
const ask = async (path: string, values: unknown) => {
  asked = [path, values];
  return answer;
};
/**
 * `APP_URL` gives the path back unchanged and drops its second argument, which is why the tests
 * can expect bare paths.
 */
const services = rootInjector({
  provide: AuthorizedFetchService,
  useValue: { APP_URL: (path: string) => path, get: ask, post: ask },
});
const swaps = services.get(SwapService);
const recharges = services.get(RechargeService);

// Clears the request but not `answer`, which keeps the value from the previous test. Without the
// reset, the tests that expect no request would find an old one.
beforeEach(() => void (asked = []));

const signed = { txID: '1', signature: ['s'] };
// Each row holds the paying chain, its signed transaction and the envelope expected for it. The
// text for Ethereum and Binance is wrapped in `signTransData`, Tron's object goes in unchanged,
// and Ravelin's is joined by the chain's name.
test.each([
  [CHAIN_NAME.Ethereum, '0x1', { eth: { signTransData: '0x1' } }],
  [CHAIN_NAME.Binance, '0x1', { bsc: { signTransData: '0x1' } }],
  [CHAIN_NAME.Tron, signed, { trc20: signed }],
  [CHAIN_NAME.Ravelin, { fee: '1' }, { lsk: { chainName: 'RAVELIN', trJson: { fee: '1' } } }],
])('sends the payment for a swap from %s', async (chain, transaction, fromTrJson) => {
  const to = { chain: CHAIN_NAME.Ravelin, address: 'b', assetType: 'RVLN' };
  await swaps.initiateSwap(transaction, chain, to, SwapType.NORMAL_SWAP);
  const toTrInfo = { chainName: 'RAVELIN', address: 'b', assetType: 'RVLN' };
  const captcha = { token: '', Ticket: '', Randstr: '' };
  // `NORMAL_SWAP` travels as the number 3. The captcha was left out of the call, yet its three
  // fields are still sent with their defaults.
  expect(asked).toEqual(['/payment/swap', { fromTrJson, toTrInfo, swapType: 3, ...captcha }]);
});

const toBitcoin = { chain: CHAIN_NAME.Bitcoin, address: 'b', assetType: 'BTC' };
const deposit = { transaction: signed, assetType: 'USDT', mainAssetType: 'TRX' };
const credited = { chainName: InternalChainName.RAVELIN, address: 'b' };
// The orders are functions, so that each one starts inside its own test and not while the table is
// built.
test.each<[string, () => Promise<unknown>, string]>([
  [
    'a swap to a chain that the operator does not serve',
    () => swaps.initiateSwap('0x1', CHAIN_NAME.Ethereum, toBitcoin, SwapType.NORMAL_SWAP),
    'Unable to apply for transmission of Bitcoin',
  ],
  [
    'a redemption from a chain that the operator does not serve',
    () => services.get(RedemptionService).initiateRedemption({}, CHAIN_NAME.Tamsin),
    'Unable to apply for transmission of Tamsin',
  ],
  [
    'a deposit without a signature',
    () =>
      recharges.initiateRecharge(credited, {
        ...deposit,
        chain: CHAIN_NAME.Tron,
        transaction: { txID: '1', signature: [] },
      }),
    'broadcast transaction:1 need sign',
  ],
  [
    'a deposit on an internal chain',
    () => recharges.initiateRecharge(credited, { ...deposit, chain: CHAIN_NAME.Ravelin }),
    'no deposits are taken on Ravelin',
  ],
])('never sends %s', async (_, order, message) => {
  // `rejects` needs a promise, so an order has to fail by rejecting, not by throwing straight
  // away. The message only has to contain the given text.
  await expect(order()).rejects.toThrow(message);
  expect(asked).toEqual([]);
});

test('marks deposits of TRX and of other tokens on Tron differently', async () => {
  await recharges.initiateRecharge(credited, { ...deposit, chain: CHAIN_NAME.Tron, assetType: 'TRX' });
  // A deposit of TRX goes under `tron`, whereas the swap from Tron above puts the same signed
  // object under `trc20`.
  expect(asked[1]).toEqual({ fromTrJson: { tron: signed }, toTrInfo: credited });
});

test('cuts prices off, and never rounds them up', async () => {
  const [RVLN, VRLX] = [
    { numerator: 0.5, denominator: '1.5' },
    { numerator: 1, denominator: 6 },
  ];
  // RVLN is 0.5 / 1.5, a third, which is cut to 0.33 before it serves as the reference. Dividing
  // by the uncut prices gives 0.33 / (1/3) = 0.99 and 0.33 / (1/6) = 1.98. NEW has no fraction, so
  // its scale is 0 and nothing is divided by zero.
  answer = { RVLN, VRLX, NEW: {} };
  const list = await swaps.getSwapLimitedPriceList({ type: SwapPriceKeyType.RVLN });
  expect(Object.values(list).map(({ scale }) => scale)).toEqual([0.99, 1.98, 0]);
  // Two thirds are cut after 8 decimals, where rounding would end in 7. The missing second factor
  // becomes 0.
  answer = { depositId: 2, depositFactor: { mainRewardFactor: { numerator: 2, denominator: 3 } } };
  expect(await recharges.getMintCurrentRuleConfig()).toEqual({ depositId: 2, main: 0.66666666, zusk: 0 });
});

test('the minimum is never above what can still be paid today', async () => {
  // The code has 100 - 40 = 60 left, which is less than the 80 left for the day, so `max` is 60.
  // The operator's minimum of 70 is lowered to that, and `limitMin` keeps the 70.
  answer = { eachAddSwapPerDay: 100, alreadySwapValue: 40, todayRemainingSwap: 80, min: 70 };
  const range = await swaps.getSwapPayRange('CODE', CHAIN_NAME.Binance, 'USDT');
  expect(range).toEqual({ max: 60, min: 60, limitMin: 70 });
  expect(asked[1]).toEqual({ inviteCode: 'CODE', assetType: 'USDT', chainName: 'BSC' });
});

test.each([
  [0.015, '1.5%'],
  ['0.57', '57%'],
  [1e-7, '0%'],
])('shows the part %s as %s', async (decrease, shown) => {
  answer = { maxSwapNum: '5', alreadySwapNum: '2', decrease, increase: 0, curSwapRate: '0.5' };
  const range = await swaps.getSwapEverydayRange('a', CHAIN_NAME.Ravelin, 'RVLN');
  expect(range).toEqual({ max: 3, decrease: shown, increase: '0%', curSwapRate: 0.5 });
});

test('writes and reads Tron addresses as the operator does', async () => {
  const hex = '41a614f803b6fd780986a42c78ec9c7f77e6ded13c';
  const shown = 'TR7NHqjeKQxGTCi8q8ZY4pL8otSzgjLj6t';
  const query = { walletAddress: shown, walletChain: ExternalChainName.TRON, page: 1, pageSize: 10 };
  await recharges.getRechargeRecords(query);
  expect(asked[1]).toEqual({ ...query, walletAddress: hex });
  // The same text stays as it is for BSC: the chain decides about the conversion, not the look of
  // the address.
  await recharges.getRechargeRecords({ ...query, walletChain: ExternalChainName.BSC });
  expect(asked[1]).toMatchObject({ walletAddress: shown });

  answer = [{ contractAddress: hex, assetType: 'USDT', decimals: 6 }];
  const { TRON } = ExternalChainName;
  const [asset] = await services.get(RedemptionService).getRedemptionAssetTypeList(TRON, CHAIN_NAME.Tron);
  expect(asset).toMatchObject({ contractAddress: shown, chain: 'Tron', nodeChain: 'TRON' });

  // The operator does not say to which chain these addresses belong.
  const ofEthereum = hex.replace('41', '0x');
  // `replace` changes only the first 41, so both entries have the same 20 bytes and differ in
  // their prefix. That prefix is all that `getAddressByCode` can go by.
  answer = [hex, ofEthereum];
  const addresses = await services.get(PaymentService).getAddressByCode('CODE');
  expect(addresses).toEqual([shown, ofEthereum]);
});

test.each([{ orderId: '1', swapRatio: '2' }, { result: { orderId: '1', swapRatio: '2' } }])(
  'reads an order, whether it is wrapped once more or not',
  async (given) => {
    answer = given;
    expect(await swaps.getSwapDetail({ orderId: '1' })).toEqual({ orderId: '1', swapRatio: '2' });
  },
);

// For the pools, `null` and `{}` fail at `filter` and end in the catch block, while `[null]` and
// `[{}]` pass through it and lose their nameless entry. For the prices, none of the four has a
// `list` to spread, so all end in the catch block.
test.each([null, {}, [null], [{}]])('has no pools and prices if the operator answers %j', async (given) => {
  answer = given;
  const payments = services.get(PaymentService);
  expect(await payments.getLiquidityPoolListRemote()).toEqual([]);
  expect(await payments.getChartsDataRemote({} as PoolPriceQuery)).toEqual([]);
});

test('reads lists that the operator sends as null when they are empty', async () => {
  const payments = services.get(PaymentService);
  answer = null;
  const lists = [
    payments.getInviteTopList(),
    payments.getInviteLevelRewardInfo('CODE'),
    payments.getMyInviteCodeAddress(),
    payments.getAddressByCode('CODE'),
    services.get(RedemptionService).getRedemptionAssetTypeList(ExternalChainName.ETH, CHAIN_NAME.Ethereum),
  ];
  // All calls have to finish here, before `answer` changes for the next case.
  expect(await Promise.all(lists)).toEqual(lists.map(() => []));
  answer = { inviteRewardRecords: null };
  expect(await payments.getInviteRewardInfo('CODE')).toEqual({ inviteRewardRecords: [] });
  answer = [{ inviteCode: 'CODE', addresses: null }];
  expect(await payments.getMyInviteCodeAddress()).toEqual([{ inviteCode: 'CODE', addresses: [] }]);
  answer = { swapStatus: 1, swapTimeInfos: null };
  const market = await swaps.getSwapMarket({ type: SwapPriceKeyType.RVLN });
  expect(market).toEqual({ swapStatus: 1, swapTimeInfos: [] });
  answer = { swapSupport: null };
  expect(await swaps.getSwapLimitedAssetTypeList()).toEqual({ swapSupport: {} });
  // Covers a null list, an empty one and two missing chains at once. The result has all four keys
  // regardless.
  answer = { eth: null, lsk: [] };
  const pools = await recharges.getContractPoolInfo(InternalChainName.RAVELIN);
  expect(pools).toEqual({ eth: [], bsc: [], tron: [], lsk: [] });
});
