/*
 * Prices swaps between assets of internal chains and tells the wallet which assets it can swap and
 * at what price. The price route and the agreement both work with the device's 'normal' quotes,
 * and the agreement hands the quoted prices to the market. The market's counter changes are
 * returned with the payout, and the order book applies them in the transaction that stores the
 * order. The agreement goes to the caller, as no route here accepts an order.
 */
import { InternalChainName } from '#chains/vocabulary/chain-names';
import { SwapMode, SwapType } from '#chains/vocabulary/payment-types';
import { toFractionTexts } from '#toolkit/exact-numbers';
import { SWAP_FEE } from '../market';
import { demand, get, type Route } from '../routes';
import { toTexts } from './counters';
import { ratioText, quotePrices, quotedPrice, type SwapAgreement, type SwapDesk } from './swap-prices';

/** The least amount for a swap: a tenth of a coin. All coins of internal chains have 8 decimals. */
const MINIMUM = 10n ** 7n;

/** The normal swap: exchanges assets of internal chains through the market's pools, at any time. */
export function normalSwap(swaps: SwapDesk): { readonly agreement: SwapAgreement; readonly routes: Route[] } {
  const { desk, market } = swaps;
  // `in` looks at the enum's keys, so this relies on chain names that equal those keys.
  const internal = desk.chains.filter(({ name }) => name in InternalChainName);
  const demandInternal = (asset: string, chain: string) =>
    demand(
      internal.some(({ name }) => name === chain),
      `${asset} on ${chain} is swapped at certain hours only`,
    );

  const agreement: SwapAgreement =
    ({ chainName, address, assetType }) =>
    ({ device, chain, coin, transfer: { amount } }) => {
      demandInternal(coin.symbol, chain.name);
      demandInternal(assetType, chainName);
      const received = desk.payout(chainName, address, assetType);
      // `payout` ignores the case of the requested symbol, so the checks below use the coin's own
      // spelling. Only symbols are compared: the same asset on another chain is refused, too.
      const { symbol } = received.coin;
      demand(symbol !== coin.symbol, `${symbol} cannot be swapped for itself`);
      demand(amount >= MINIMUM, `The amount of ${coin.symbol} is too small`);
      const prices = {
        paid: quotedPrice(swaps, device, 'normal', coin.symbol),
        got: quotedPrice(swaps, device, 'normal', symbol),
      };
      const { gain, rate, changes } = market.exchange(coin.symbol, symbol, amount, prices);
      return {
        payouts: [received.leg(gain)],
        terms: { swapType: SwapType.NORMAL_SWAP, swapRatio: ratioText(rate) },
        changes: toTexts(changes),
      };
    };

  const routes = [
    get('/payment/swap/normalAssetTypeList', {}, (_, context) => {
      desk.devices.of(context);
      const entries = internal.map(({ name, coins, treasury }) => {
        const assets = coins.map(({ symbol }) => {
          // `unableToAsset` names the asset itself, which matches the agreement's refusal to swap
          // a symbol for itself.
          const entry = {
            enable: true,
            swapMode: SwapMode.BOTH,
            unableToAsset: [symbol],
            recipientAddress: treasury,
            minFrom: String(MINIMUM),
            icon: '',
          };
          return [symbol, entry];
        });
        return [name, Object.fromEntries(assets)];
      });
      return { swapSupport: Object.fromEntries(entries) };
    }),
    get('/payment/swap/normalSwapPrice', {}, (_, context) => ({
      price: quotePrices(swaps, desk.devices.of(context), 'normal', market.coins),
      feePercent: toFractionTexts(SWAP_FEE),
    })),
  ];
  return { agreement, routes };
}
