/*
 * Supplies the order form with the terms of the time-limited swap into RVLN, and hands over the
 * signed payment together with the captcha answer. `loadTerms` fetches the supported assets,
 * prices and market, starts the countdown, and builds the lists and functions that the form uses.
 * The countdown goes on between loads through `refreshStage`, which renews only the market. Limits
 * depend on the paying address, so they are requested separately for each payer.
 */
import { inject, Injectable, signal } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME, NODE_CHAIN_NAME_TRANSFER } from '#chains/vocabulary/chain-names';
import { SwapPriceKeyType, SwapType } from '#chains/vocabulary/payment-types';
import type { CaptchaAnswer } from '#pages/shared/payment/captcha';
import type { SignedTransaction } from '#pages/shared/payment/payment-flow';
import { PAYMENT_DETAILS_PAGE_STATUS } from '#pages/shared/payment/payment-records';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import {
  divideFractions,
  multiplyFractions,
  parseDecimal,
  toFixedText,
  toFraction,
  trimZeros,
  type ExactFraction,
} from '#toolkit/exact-numbers';
import { InviteCodes } from '../client/invite-codes';
import { fractionOf, SwapService, type SwapMarket } from '../client/swap-service';
import { SwapHistoryPage } from '../history/swap-history-page';
import { StageCountdown } from '../swap/stage-countdown';
import type { OrderKind, OrderLimits, OrderReceiver, OrderTerms, SupportAsset } from './order-kind';
import { OutsideTokens } from './outside-tokens';

/**
 * Kept as the operator's text, so that it can be parsed exactly. Zero means that there is no
 * holding rule.
 */
interface LimitedAsset extends SupportAsset {
  readonly holdingRate: string;
}

/** Explains with an example how much the payer has to hold. Undefined if the asset has no such rule. */
export function holdingRule(paid?: SupportAsset) {
  // A missing asset, or one of another order kind, has no rate. It falls back to '0' and so gets
  // no rule.
  const { assetType, holdingRate = '0' } = (paid ?? {}) as Partial<LimitedAsset>;
  // The negated comparison also catches text that is not a number, because NaN > 0 is false.
  if (!(Number(holdingRate) > 0)) return undefined;
  const rate = parseDecimal(holdingRate);
  // Rounds down to two decimals. With a rate of 3, `needed` is 0.627 × 3 = 1.881, shown as 1.88,
  // and `most` is 15 / 3 = 5.
  const shown = (value: ExactFraction) => trimZeros(toFixedText(value, 2, 'floor'));
  return {
    assetType,
    rate: holdingRate,
    needed: shown(multiplyFractions(parseDecimal('0.627'), rate)),
    most: shown(divideFractions(toFraction(15n), rate)),
  };
}

/**
 * Gives RVLN on Ravelin for an asset of another chain: only at certain hours, and with daily limits for each invite
 * code and for all together.
 */
@Injectable()
export class LimitedSwapOrder implements OrderKind {
  readonly fromType = FROM_TYPE.INITIATESWAP;
  readonly status = PAYMENT_DETAILS_PAGE_STATUS.SwapDetails;
  readonly detailTitle = 'Swap Detail';
  readonly keepsPrices = true;
  readonly verifyBot = true;
  readonly defaultChains = { pay: CHAIN_NAME.Binance, receive: CHAIN_NAME.Ravelin };
  readonly history: OrderKind['history'] = {
    path: 'swap/history',
    query: { tabIndex: 0 },
    page: SwapHistoryPage,
  };

  /** The daily stages, which the rules show. */
  readonly stages = signal<SwapMarket['swapTimeInfos']>([]);

  private readonly swaps = inject(SwapService);
  private readonly codes = inject(InviteCodes);
  private readonly tokens = inject(OutsideTokens);
  private readonly countdown = inject(StageCountdown);

  async loadTerms(): Promise<OrderTerms> {
    const [{ swapSupport }, prices, market] = await Promise.all([
      this.swaps.getSwapLimitedAssetTypeList(),
      this.swaps.getSwapLimitedPriceList({ type: SwapPriceKeyType.RVLN }),
      this.swaps.getSwapMarket({ type: SwapPriceKeyType.RVLN }),
    ]);
    this.stages.set(market.swapTimeInfos);
    // The callback follows the new market with the same callback, so the stages go on without
    // loading the terms again.
    this.countdown.follow(market, () => void this.refreshStage());

    const offered = Object.entries(swapSupport).flatMap(([tag, assets]) => {
      const chain = NODE_CHAIN_NAME_TRANSFER[tag];
      const enabled = Object.entries(assets).filter(([, { enable }]) => enable);
      return chain ? enabled.map(([assetType, entry]) => ({ chain, assetType, entry })) : [];
    });
    // Each promise gives a list of one asset, or an empty one if `read` finds nothing. `flat` then
    // removes the gaps and keeps the order.
    const payable = offered.map(async ({ chain, assetType, entry }): Promise<LimitedAsset[]> => {
      const asset = await this.tokens.read(chain, { ...entry, assetType });
      return asset ? [{ ...asset, holdingRate: entry.limitSwapAssetRate }] : [];
    });
    // RVLN is receivable as soon as one asset is enabled on a known chain, even if `read` finds
    // none of them. `closed` is passed on as a function, so drafts see the countdown's current
    // state.
    return {
      payable: (await Promise.all(payable)).flat(),
      receivable: offered.length > 0 ? [{ chain: CHAIN_NAME.Ravelin, assetType: 'RVLN' }] : [],
      closed: this.countdown.closed,
      // A price is the number of whole coins that cost one dollar.
      ratio: ({ assetType }) => {
        // `zuskScale` serves as the price of the bought RVLN here. With 50 against an
        // `originScale` of 2, one paid coin gives 25 RVLN. Without a row for the asset, both are
        // undefined.
        const { zuskScale, originScale } = prices[assetType.toUpperCase()] ?? {};
        const [bought, paid] = [fractionOf(zuskScale), fractionOf(originScale)];
        return bought.numerator && paid.numerator ? divideFractions(bought, paid) : undefined;
      },
      limits: (asset, payer) => this.limitsOf(asset as LimitedAsset, payer),
    };
  }

  /**
   * Nobody awaits this call, so a failed request is turned into undefined here. The market
   * followed so far then stays in place.
   */
  private async refreshStage(): Promise<void> {
    const market = await this.swaps.getSwapMarket({ type: SwapPriceKeyType.RVLN }).catch(() => undefined);
    if (market) this.countdown.follow(market, () => void this.refreshStage());
  }

  /** The limits for an address. Each invite code has its own limit for the day. */
  private async limitsOf(
    { chain, assetType, holdingRate }: LimitedAsset,
    payer: SelectWalletItem,
  ): Promise<OrderLimits> {
    // The code has to be known first, because the operator gives the range for a code, not for an
    // address.
    const code = await this.codes.of(chain, payer.address);
    const { max, limitMin } = await this.swaps.getSwapPayRange(code, chain, assetType);
    const rate = Number(holdingRate) > 0 ? parseDecimal(holdingRate) : undefined;
    // `BigInt` throws on fractions, so both ends are rounded inwards: 10.2 to 99.9 becomes 11 to
    // 99, and no amount outside the operator's range gets through.
    return { min: BigInt(Math.ceil(limitMin)), max: BigInt(Math.floor(max)), holdingRate: rate };
  }

  async place(
    { chain, created }: SignedTransaction,
    { wallet, asset }: OrderReceiver,
    captcha?: CaptchaAnswer,
  ): Promise<void> {
    const to = { chain: wallet.chain, address: wallet.address, assetType: asset.assetType };
    // Without a captcha answer, both fields are undefined.
    await this.swaps.initiateSwap(created.transaction, chain, to, SwapType.TIME_LIMITED_SWAP, {
      Ticket: captcha?.ticket,
      Randstr: captcha?.randstr,
    });
  }
}
