/*
 * Decides whether a payment may buy the home asset in the limited swap and on what terms, and
 * serves the routes that show prices, limits and hours. Prices are amounts of a coin per dollar,
 * so dollars times a price give coins, and one price divided by another gives an exchange ratio.
 * Agreement and routes both read the day's use from the shared counters through `leftOf`. The
 * agreement writes nothing itself: it returns the counter changes along with the payouts.
 */
import { SwapStatus, SwapType } from '#chains/vocabulary/payment-types';
import {
  divideFractions,
  multiplyByFraction,
  parseDecimal,
  toFraction,
  type Rounding,
} from '#toolkit/exact-numbers';
import { SWAP_FEE, type Price } from '../market';
import { demand, filled, get, Refusal, type Route } from '../routes';
import { toTexts } from './counters';
import { convert } from './order-desk';
import { outdated } from './quotes';
import { REWARDS } from './referrals';
import { ratioText, quotePrices, quotedPrice, type SwapAgreement, type SwapDesk } from './swap-prices';
import { isStageOpen, swapDay, swapTimeInfos } from './swap-stages';

const HOME = { chainName: 'RAVELIN', assetType: 'RVLN' };
/**
 * Lets `convert` treat the dollar like a coin, so that its results have the same 8 decimals as the
 * quotas.
 */
const DOLLAR = { decimals: 8 };
/**
 * Divided by a price, this gives the reverse: dollars per coin instead of coins per dollar.
 */
const ONE = toFraction(1n);
const WEEK = 7 * 86_400_000;

/** The coins that customers can pay with. Before the payment, their address has to hold `rate` times the amount. */
const payable: readonly (readonly [chain: string, asset: string, rate: string])[] = [
  ['BSC', 'BNB', '2'],
  ['BSC', 'USDT', '2'],
  ['ETH', 'ETH', '2'],
  ['ETH', 'USDT', '2'],
  ['TRON', 'TRX', '2'],
  ['TRON', 'USDT', '2'],
  ['VIRELLE', 'VRLX', '2'],
];

/**
 * One dollar is 100000000 in these units.
 */
const dollars = (whole: number) => BigInt(whole) * 10n ** 8n;
/** In dollars with 8 decimals: what one invite code and all codes together can swap in a day, and the least order. */
const quotas = { code: dollars(1000), all: dollars(100_000), order: dollars(1) };

/**
 * The limited-time swap: the operator sells the home chain's asset at the market's price, at certain hours and in
 * limited amounts.
 */
export function limitedSwap(swaps: SwapDesk): {
  readonly agreement: SwapAgreement;
  readonly routes: Route[];
} {
  const { desk, market, counters } = swaps;

  // The names of the counters contain the day, so a new day begins with full quotas and nothing
  // has to be reset. They must match the names in the agreement's `changes`, or swaps would no
  // longer use up the limit.
  const leftOf = (code: string, now: number) => ({
    code: quotas.code - counters.get(`limited ${swapDay(now)} ${code}`),
    all: quotas.all - counters.get(`limited ${swapDay(now)}`),
  });

  // Takes the request first and the payment second. A failed condition throws, so an order gets
  // its terms only if all of them hold.
  const agreement: SwapAgreement =
    ({ chainName, address, assetType }, now) =>
    (payment) => {
      const { device, chain, coin, transfer } = payment;
      const [, , rate] = payableAsset(chain.name, coin.symbol);
      demand(chainName === HOME.chainName && assetType === HOME.assetType, `Only ${HOME.assetType} is sold`);
      if (!isStageOpen(now)) throw new Refusal('The swap has not begun yet');
      const held = chain.ledger.balance(transfer.sender, transfer.asset);
      // A payment that the chain has already carried out has lowered the balance, so the rule
      // about holdings applies only before it. With rate 2, a transfer of 3 coins needs 6 at the
      // address.
      const isPaid = chain.receiptOf(transfer.id) !== undefined;
      const isHeld = isPaid || held >= multiplyByFraction(transfer.amount, parseDecimal(rate), 'ceil');
      demand(isHeld, `The address has to hold ${rate} times the amount`);

      const paid = quotedPrice(swaps, device, 'limited', coin.symbol);
      const got = quotedPrice(swaps, device, 'limited', HOME.assetType);
      const received = desk.payout(chainName, address, assetType);
      // The ratio is home coins per paid coin. At 1/500 BNB and 4 RVLN per dollar, it is 4 divided
      // by 1/500, so 1 BNB brings 2000 RVLN.
      const gainAt = (paidPrice: typeof paid, gotPrice: typeof got) =>
        convert(transfer.amount, coin, divideFractions(gotPrice, paidPrice), received.coin);
      const gain = gainAt(paid, got);
      // Refuses a quoted price that gives the payer more than the market does, by more than a swap's fee.
      const lost = gain - gainAt(market.price(coin.symbol), market.price(HOME.assetType));
      // If a quote gives 2000 and the market 1990, `lost` is 10, which is compared with the fee on
      // 2000. A quote that is worse for the payer makes `lost` negative and passes.
      if (lost > multiplyByFraction(gain, SWAP_FEE, 'floor')) throw outdated();

      const value = convert(transfer.amount, coin, divideFractions(ONE, paid), DOLLAR);
      // The quota belongs to the invite code of the paying address, so addresses with the same
      // code share it.
      const code = desk.devices.codeOf(transfer.sender)!;
      const left = leftOf(code, now);
      demand(value >= quotas.order, 'The amount is below the smallest of this swap');
      demand(value <= left.code && value <= left.all, "The amount is above what is left of today's limit");
      // The same value counts towards both the day's total and the code's share. The amounts
      // become texts because that is how orders store them.
      return {
        payouts: [received.leg(gain)],
        terms: { swapType: SwapType.TIME_LIMITED_SWAP, swapRatio: ratioText(divideFractions(got, paid)) },
        changes: toTexts({ [`limited ${swapDay(now)}`]: value, [`limited ${swapDay(now)} ${code}`]: value }),
        worth: String(value),
      };
    };

  const routes = [
    get('/payment/swap/market', {}, (_, { now }) => {
      const { ledger, treasury, coins } = desk.book.chain(HOME.chainName);
      const [{ asset }] = coins;
      const issued = ledger.total(asset);
      // Coins of the treasury and the bank do not count as sold. With 1000 issued, 300 in the
      // treasury and 200 in the bank, 500 remain.
      const kept = ledger.balance(treasury, asset) + ledger.balance(ledger.bank, asset);
      // Only the total is needed here, and it does not depend on the code.
      const left = leftOf('', now).all;
      // Less than the smallest order counts as fully claimed: with half a dollar left, no order
      // could pass. Outside the hours, the answer below ignores this status.
      const status = left < quotas.order ? SwapStatus.FULLY_CLAIMED : SwapStatus.SWAPPING_IN_PROGRESS;
      const swapInfo = payable.map(([, coin]) => {
        const price = market.price(coin);
        const info = {
          eachCodeSwapPerDay: inCoin(quotas.code, price),
          alreaySwap: inCoin(quotas.all - left, price),
          swapPerDay: inCoin(quotas.all, price),
        };
        return [coin, info];
      });
      return {
        swapStatus: isStageOpen(now) ? status : SwapStatus.NOT_BEGIN,
        serverTime: now,
        swapTimeInfos,
        swapInfo: Object.fromEntries(swapInfo),
        issuedAssetPrealnum: String(issued),
        remainAssetPrealnum: String(issued - kept),
      };
    }),
    get('/payment/swap/trend', {}, (_, { now }) => {
      const { poolId } = market.pools.find(({ anchorCoinsName }) => anchorCoinsName === HOME.assetType)!;
      // The last argument is one day in milliseconds, the step between candles over the past week.
      return { list: market.candles(poolId, now - WEEK, now, WEEK / 7) };
    }),
    get('/payment/swap/limitedRewards', {}, () => ({ rewards: REWARDS })),
    get('/payment/swap/limitedAssetTypeList', {}, (_, context) => {
      desk.devices.of(context);
      const swapSupport: Record<string, Record<string, object>> = {};
      for (const [chainName, asset, limitSwapAssetRate] of payable) {
        const { coins, treasury } = desk.book.chain(chainName);
        const { contract } = coins.find(({ symbol }) => symbol === asset)!;
        const entry = { enable: true, contract, depositAddress: [treasury], limitSwapAssetRate, icon: '' };
        // The first coin of a chain creates the chain's entry and later ones join it, so ETH and
        // USDT both end up under `ETH`.
        (swapSupport[chainName] ??= {})[asset] = entry;
      }
      return { swapSupport };
    }),
    get('/payment/swap/limitedSwapPrice', {}, (_, context) =>
      quotePrices(swaps, desk.devices.of(context), 'limited', [
        HOME.assetType,
        ...payable.map(([, coin]) => coin),
      ]),
    ),
    get(
      '/payment/swap/range',
      { inviteCode: filled, assetType: filled, chainName: filled },
      ({ inviteCode, assetType, chainName }, context) => {
        // Checks the code before anything is calculated, so that a device cannot read the use of
        // somebody else's quota.
        desk.devices.demandCode(context, inviteCode);
        // Continues with the symbol from the table, because the request may have it in small
        // letters.
        const [, coin] = payableAsset(chainName, assetType);
        // The limits use the quoted price, as the swap itself does.
        const price = quotedPrice(swaps, desk.devices.of(context), 'limited', coin);
        const left = leftOf(inviteCode, context.now);
        // The minimum is rounded up, so that paying it is worth a full dollar. At 1/3 coin per
        // dollar it is 33333334, since 33333333 would be worth slightly less. What remains is
        // rounded down, so that it never promises too much.
        return {
          min: inCoin(quotas.order, price, 'ceil'),
          eachAddSwapPerDay: inCoin(quotas.code, price),
          alreadySwapValue: inCoin(quotas.code - left.code, price, 'ceil'),
          todayRemainingSwap: inCoin(left.all, price),
        };
      },
    ),
  ];
  return { agreement, routes };
}

/** Converts dollars into a coin, with 8 decimals. */
const inCoin = (value: bigint, price: Price, rounding: Rounding = 'floor'): string =>
  String(multiplyByFraction(value, price, rounding));

/**
 * Finds the table's entry or refuses. The symbol may be in any case, so `bnb` finds `BNB`, but the
 * chain's name has to match exactly.
 */
function payableAsset(chainName: string, symbol: string) {
  const found = payable.find(([chain, asset]) => chain === chainName && asset === symbol.toUpperCase());
  demand(found, `${symbol} on ${chainName} is not taken for this swap`);
  return found;
}
