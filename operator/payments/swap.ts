import { InternalChainName } from '#chains/vocabulary/chain-names';
import { SwapMode, SwapStatus, SwapType } from '#chains/vocabulary/payment-types';
import {
  divideFractions,
  multiplyByFraction,
  parseDecimal,
  toFixedText,
  toFraction,
  toFractionTexts,
  trimZeros,
  type Rounding,
} from '#toolkit/exact-numbers';
import type { OperatorChain } from '../chains/chain';
import { SWAP_FEE, type Market, type Price } from '../market';
import { demand, filled, get, post, read, record, Refusal, text, whole, type Route } from '../routes';
import { toTexts, type Counters } from './counters';
import { convert, demandRange, type Agreement, type CheckedPayment, type OrderDesk } from './order-desk';
import { outdated, type Quotes } from './quotes';
import { REWARDS } from './referrals';
import { isStageOpen, swapDay, swapTimeInfos } from './swap-stages';

const HOME = InternalChainName.RAVELIN;
const HOME_ASSET = 'RVLN';
const DOLLAR = { symbol: 'ZUSK', asset: '', decimals: 8, contract: '' };
const dollars = (whole: number) => BigInt(whole) * 10n ** 8n;

/** What may be paid in the limited-time swap, and how many times the amount a payer has to hold. */
const limitedAssets: readonly (readonly [chain: string, asset: string, rate: string])[] = [
  ['BSC', 'BNB', '2'],
  ['BSC', 'USDT', '2'],
  ['ETH', 'ETH', '2'],
  ['ETH', 'USDT', '2'],
  ['TRON', 'TRX', '2'],
  ['TRON', 'USDT', '2'],
  ['VIRELLE', 'VRLX', '2'],
];
/** In dollars a day: by one invite code, by everybody, and in one order at the least. */
const quotas = { code: dollars(1000), all: dollars(100_000), order: dollars(1) };
/** The least that a normal swap takes, of any coin. */
const NORMAL_MINIMUM = String(10n ** 7n);

const WEEK = 7 * 86_400_000;

type Prices = Readonly<Record<string, { numerator: string; denominator: string }>>;
interface Target {
  readonly chainName: string;
  readonly address: string;
  readonly assetType: string;
}

/** Swaps at the market's prices: among internal assets at any time, into the home chain's at certain hours. */
export function swapRoutes(desk: OrderDesk, market: Market, counters: Counters, quotes: Quotes): Route[] {
  const internal = desk.chains.filter(({ name }) => name in InternalChainName);

  const normal =
    (target: Target): Agreement =>
    (payment) => {
      const { device, chain, coin, transfer } = payment;
      demand(internal.includes(chain), `${coin.symbol} on ${chain.name} is swapped at certain hours only`);
      const received = desk.payout(target.chainName, target.address, target.assetType);
      demand(received.coin.symbol !== coin.symbol, `${coin.symbol} cannot be swapped for itself`);
      demandRange(transfer.amount, coin, NORMAL_MINIMUM, String(transfer.amount));
      const told = quotes.told<Prices>(device, 'swap');
      const [paid, got] = [coin, received.coin].map(({ symbol }) => {
        return told[symbol] ? fractionOf(told[symbol]) : market.price(symbol);
      });
      const { gain, rate, changes } = market.exchange(
        coin.symbol,
        received.coin.symbol,
        transfer.amount,
        paid,
        got,
      );
      return {
        payouts: [received.leg(gain)],
        terms: { swapType: SwapType.NORMAL_SWAP, swapRatio: ratioText(rate) },
        changes: toTexts(changes),
      };
    };

  const limited =
    (target: Target, now: number): Agreement =>
    (payment) => {
      const { device, chain, coin, transfer } = payment;
      const [, , rate] = limitedAsset(chain.name, coin.symbol);
      demand(
        target.chainName === HOME && target.assetType === HOME_ASSET,
        `Only ${HOME_ASSET} is swapped now`,
      );
      if (!isStageOpen(now)) throw new Refusal('The swap has not begun yet');
      const held = chain.ledger.balance(transfer.sender, transfer.asset);
      const isPaid = chain.receiptOf(transfer.id) !== undefined;
      const isHeld = isPaid || held >= multiplyByFraction(transfer.amount, parseDecimal(rate), 'ceil');
      demand(isHeld, `The address has to hold ${rate} times the amount`);

      const current = { paid: market.price(coin.symbol), got: market.price(HOME_ASSET) };
      const told = quotes.told<Prices>(device, 'limited');
      const paid = told[coin.symbol] ? fractionOf(told[coin.symbol]!) : current.paid;
      const got = told[HOME_ASSET] ? fractionOf(told[HOME_ASSET]!) : current.got;
      const received = desk.payout(HOME, target.address, HOME_ASSET);
      const gained = (price: typeof current) =>
        convert(transfer.amount, coin, divideFractions(price.got, price.paid), received.coin);
      const gain = gained({ paid, got });
      // A price that the payer was told holds while the market has moved by less than a swap costs.
      const lost = gain - gained(current);
      if (lost > multiplyByFraction(gain, SWAP_FEE, 'floor')) throw outdated();

      const value = convert(transfer.amount, coin, divideFractions(toFraction(1n), paid), DOLLAR);
      const code = desk.devices.codeOf(transfer.sender)!;
      const left = leftOf(code, now);
      demand(value >= quotas.order, 'The amount is below the smallest of this swap');
      demand(value <= left.code && value <= left.all, "The amount is above what is left of today's limit");
      return {
        payouts: [received.leg(gain)],
        terms: {
          swapType: SwapType.TIME_LIMITED_SWAP,
          swapRatio: ratioText(divideFractions(got, paid)),
        },
        worth: String(value),
        changes: toTexts({ [`limited ${swapDay(now)}`]: value, [`limited ${swapDay(now)} ${code}`]: value }),
      };
    };

  const leftOf = (code: string, now: number) => ({
    code: quotas.code - counters.get(`limited ${swapDay(now)} ${code}`),
    all: quotas.all - counters.get(`limited ${swapDay(now)}`),
  });
  /** So many dollars in a coin, with 8 decimals. */
  const inCoin = (value: bigint, coin: string, rounding: Rounding = 'floor') =>
    String(multiplyByFraction(value, market.price(coin), rounding));

  const agreements = new Map<number, (target: Target, now: number) => Agreement>([
    [SwapType.NORMAL_SWAP, normal],
    [SwapType.TIME_LIMITED_SWAP, limited],
  ]);

  return [
    post(
      '/payment/swap',
      { fromTrJson: record, toTrInfo: record, swapType: whole, 'Ticket?': text, 'Randstr?': text },
      async ({ fromTrJson, toTrInfo, swapType, Ticket, Randstr }, ask) => {
        const target = read(toTrInfo, { chainName: filled, address: filled, assetType: filled });
        const agreement = agreements.get(swapType);
        demand(agreement, `No swap of type ${swapType} takes place`);
        const isHuman = swapType !== Number(SwapType.TIME_LIMITED_SWAP) || (Ticket && Randstr);
        demand(isHuman, 'The captcha was not solved');
        await desk.take('swap', { fromTrJson, toTrInfo, swapType }, ask, (payment) => {
          demandSameTarget(payment, target, desk.book.chain(target.chainName));
          return agreement(target, ask.now)(payment);
        });
        market.note(Date.now());
        return true;
      },
    ),
    ...desk.routes(
      'swap',
      { chain: 'fromChain', address: 'fromAddress' },
      { retryFromTxOnChain: 'paymentFailed', retryToTxOnChain: 'payoutFailed' },
    ),

    get('/payment/swap/market', {}, (_, { now }) => {
      const { ledger, treasury, coins } = desk.book.chain(HOME);
      const [{ asset }] = coins;
      const issued = ledger.total(asset);
      const kept = ledger.balance(treasury, asset) + ledger.balance(ledger.bank, asset);
      const left = leftOf('', now).all;
      const status = left < quotas.order ? SwapStatus.FULLY_CLAIMED : SwapStatus.SWAPPING_IN_PROGRESS;
      const swapInfo = limitedAssets.map(([, coin]) => {
        const info = {
          eachCodeSwapPerDay: inCoin(quotas.code, coin),
          alreaySwap: inCoin(quotas.all - left, coin),
          swapPerDay: inCoin(quotas.all, coin),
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
      const { poolId } = market.pools.find(({ anchorCoinsName }) => anchorCoinsName === HOME_ASSET)!;
      return { list: market.candles(poolId, now - WEEK, now, WEEK / 7) };
    }),
    // This kind of swap does not take place here.
    get('/payment/swap/everydayRange', {}, (_, ask) => {
      desk.devices.of(ask);
      return { maxSwapNum: '0', alreadySwapNum: '0', decrease: '0', increase: '0', curSwapRate: '0' };
    }),
    get('/payment/swap/limitedRewards', {}, () => ({ rewards: REWARDS })),
    get('/payment/swap/limitedAssetTypeList', {}, (_, ask) => {
      desk.devices.of(ask);
      const swapSupport: Record<string, Record<string, object>> = {};
      for (const [chainName, asset, limitSwapAssetRate] of limitedAssets) {
        const { coins, treasury } = desk.book.chain(chainName);
        const { contract } = coins.find(({ symbol }) => symbol === asset)!;
        const entry = { enable: true, contract, depositAddress: [treasury], limitSwapAssetRate, icon: '' };
        (swapSupport[chainName] ??= {})[asset] = entry;
      }
      return { swapSupport };
    }),
    get('/payment/swap/limitedSwapPrice', {}, (_, ask) => {
      const coins = [HOME_ASSET, ...limitedAssets.map(([, coin]) => coin)];
      const prices = Object.fromEntries(
        Object.entries(market.prices).filter(([coin]) => coins.includes(coin)),
      );
      quotes.tell(desk.devices.of(ask), 'limited', prices);
      return prices;
    }),
    get(
      '/payment/swap/range',
      { inviteCode: filled, assetType: filled, chainName: filled },
      ({ inviteCode, assetType, chainName }, ask) => {
        desk.devices.of(ask);
        const [, coin] = limitedAsset(chainName, assetType);
        const left = leftOf(inviteCode, ask.now);
        return {
          min: inCoin(quotas.order, coin),
          eachAddSwapPerDay: inCoin(quotas.code, coin),
          alreadySwapValue: inCoin(quotas.code - left.code, coin, 'ceil'),
          todayRemainingSwap: inCoin(left.all, coin),
        };
      },
    ),

    get('/payment/swap/normalAssetTypeList', {}, (_, ask) => {
      desk.devices.of(ask);
      const entries = internal.map(({ name, coins, treasury }) => {
        const assets = coins.map(({ symbol }) => {
          const entry = {
            enable: true,
            swapMode: SwapMode.BOTH,
            unableToAsset: [symbol],
            recipientAddress: treasury,
            minFrom: NORMAL_MINIMUM,
            icon: '',
          };
          return [symbol, entry];
        });
        return [name, Object.fromEntries(assets)];
      });
      return { swapSupport: Object.fromEntries(entries) };
    }),
    get('/payment/swap/normalSwapPrice', {}, (_, ask) => {
      const price = market.prices;
      quotes.tell(desk.devices.of(ask), 'swap', price);
      return { price, feePercent: toFractionTexts(SWAP_FEE) };
    }),
  ];
}

function limitedAsset(chainName: string, symbol: string) {
  const found = limitedAssets.find(([chain, asset]) => chain === chainName && asset === symbol.toUpperCase());
  demand(found, `${symbol} on ${chainName} is not taken for this swap`);
  return found;
}

/** On internal chains the payer has signed for whom the swap is, too. */
function demandSameTarget(
  { transfer: { remark } }: CheckedPayment,
  target: Target,
  chain: OperatorChain,
): void {
  if (!remark) return;
  const isSame =
    remark['chainName'] === target.chainName &&
    remark['assetType'] === target.assetType.toUpperCase() &&
    chain.addressOf(String(remark['address'])) === chain.addressOf(target.address);
  demand(isSame, 'The payment was signed for another receiver');
}

function fractionOf({ numerator, denominator }: Prices[string]): Price {
  return toFraction(numerator, denominator);
}

/** As the wallet's form shows it. */
function ratioText(ratio: Price): string {
  return trimZeros(toFixedText(ratio, 6, 'floor'));
}
