/*
 * Takes swap requests of both kinds through one route and hands each to the agreement for its
 * type. The target comes in the request body, while the desk passes in the checked payment; the
 * two are compared before the agreement runs. The desk also supplies the routes for the swap
 * orders and their retries.
 */
import { SwapType } from '#chains/vocabulary/payment-types';
import { demand, filled, get, post, read, record, text, whole, type Route } from '../routes';
import { limitedSwap } from './limited-swap';
import { normalSwap } from './normal-swap';
import type { CheckedPayment, OrderDesk } from './order-desk';
import type { SwapAgreement, SwapDesk, SwapTarget } from './swap-prices';

export function swapRoutes(swaps: SwapDesk): Route[] {
  const { desk, market } = swaps;
  const [limited, normal] = [limitedSwap(swaps), normalSwap(swaps)];
  const agreements = new Map<number, SwapAgreement>([
    [SwapType.TIME_LIMITED_SWAP, limited.agreement],
    [SwapType.NORMAL_SWAP, normal.agreement],
  ]);

  return [
    ...limited.routes,
    ...normal.routes,
    post(
      '/payment/swap',
      { fromTrJson: record, toTrInfo: record, swapType: whole, 'Ticket?': text, 'Randstr?': text },
      async ({ fromTrJson, toTrInfo, swapType, Ticket, Randstr }, context) => {
        const target = read(toTrInfo, { chainName: filled, address: filled, assetType: filled });
        const agreement = agreements.get(swapType);
        demand(agreement, `No swap of type ${swapType} takes place`);
        // `Ticket` and `Randstr` are optional in the request's shape because only the limited-time
        // swap demands them.
        demand(agreement !== limited.agreement || (Ticket && Randstr), 'The captcha was not solved');
        // The callback joins the payment from the desk with the target and time of this request. A
        // mismatch throws before any agreement is made.
        await desk.accept('swap', { fromTrJson, toTrInfo, swapType }, context, (payment) => {
          demandSameTarget(payment, target, desk);
          return agreement(target, context.now)(payment);
        });
        market.storePrices(Date.now());
        return true;
      },
    ),
    ...desk.routes(
      'swap',
      { chain: 'fromChain', address: 'fromAddress' },
      { retryFromTxOnChain: 'paymentFailed', retryToTxOnChain: 'payoutFailed' },
    ),
    // The wallet's client also knows a daily swap, which the operator does not offer.
    get('/payment/swap/everydayRange', {}, (_, context) => {
      desk.devices.of(context);
      return { maxSwapNum: '0', alreadySwapNum: '0', decrease: '0', increase: '0', curSwapRate: '0' };
    }),
  ];
}

/**
 * Throws unless the payment's signed remark names the same receiver and asset. Payments on outside chains have no
 * remark.
 */
function demandSameTarget(
  { transfer: { remark } }: CheckedPayment,
  target: SwapTarget,
  { book }: OrderDesk,
): void {
  if (!remark) return;
  // The request's asset is raised to capitals but the remark's is not: a request for usdt matches
  // a remark with USDT. Both addresses go through `addressOf` first, so they are compared in the
  // form that it returns.
  const chain = book.chain(target.chainName);
  const isSame =
    remark['chainName'] === target.chainName &&
    remark['assetType'] === target.assetType.toUpperCase() &&
    chain.addressOf(String(remark['address'])) === chain.addressOf(target.address);
  demand(isSame, 'The payment was signed for another receiver');
}
