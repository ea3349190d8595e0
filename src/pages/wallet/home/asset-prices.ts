import { inject, Injectable, signal } from '@angular/core';
import { isLocalLogo } from '#chains/asset-logos';
import { isInternalChain, rowOf } from '#chains/vocabulary/chain-names';
import { isPossibleFigure, knownToken } from '#chains/vocabulary/known-tokens';
import { VOREL_SWAP_COIN_NAME } from '#chains/vocabulary/payment-types';
import { PaymentService, type PoolSnapshot } from '#pages/payment/client/payment-service';
import { fractionOf, SwapService, type OperatorFraction } from '#pages/payment/client/swap-service';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { divideFractions, toFixedText, toFraction, type ExactFraction } from '#toolkit/exact-numbers';
import { numberFormat } from '#ui-kit/pipes/display-texts';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressAsset } from '#wallet/stores/wallet-records';

/** The value of assets in dollars, with ZUSK counted as one. The pools are stored on the device, for the next start. */
@Injectable({ providedIn: 'root' })
export class AssetPrices {
  private readonly paymentServer = inject(PaymentService);
  private readonly swaps = inject(SwapService);
  private readonly storage = inject(KyvoDataStorageService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'AssetPrices');

  /** The pools by their coin's name, in capitals. */
  private readonly pools = signal<ReadonlyMap<string, PoolSnapshot>>(new Map());
  /** How many coins of an asset cost one dollar, not how many smallest units. */
  private readonly market = signal<Readonly<Record<string, OperatorFraction>>>({});

  /** Reads the stored pools, then loads the current ones. Their prices only count for assets without a market price. */
  async refreshPools(): Promise<void> {
    await this.readPools();
    for (const pool of await this.paymentServer.getLiquidityPoolListRemote()) {
      if (pool.quoteCoinsName !== VOREL_SWAP_COIN_NAME.ZUSK) continue;
      await this.storage.savePoolInfo(pool.anchorCoinsName, pool);
    }
    await this.readPools();
  }

  private async readPools(): Promise<void> {
    const stored = await this.storage.getAllPoolInfo<PoolSnapshot>();
    const pools = stored.filter(
      (pool) => isPossibleFigure(pool.anchorCoinsAmount) && isPossibleFigure(pool.quoteCoinsAmount),
    );
    this.pools.set(new Map(pools.map((pool) => [pool.anchorCoinsName.toUpperCase(), pool])));
  }

  /** The pool that trades a coin for ZUSK, if there is one. */
  poolOf(coin: string): PoolSnapshot | undefined {
    return this.pools().get(coin.toUpperCase());
  }

  /** Loads the current prices. If the request fails, the last ones stay. */
  readonly refreshMarket = singleFlight(async (): Promise<void> => {
    try {
      this.market.set(await this.swaps.getAssetsPrice());
    } catch (error) {
      this.console.warn(error);
    }
  });

  /**
   * Returns a text such as "$1,234.50". Undefined if the app does not know the asset, its amount or a pool for it, or if
   * the price is invalid.
   */
  valueOf(asset: ChainAddressAsset, chain: string): string | undefined {
    const { assetType, amount, decimals } = asset;
    const pool = this.poolOf(assetType);
    if (!pool || amount === undefined || !isKnown(asset, chain)) return undefined;
    const ofPool = { numerator: pool.anchorCoinsAmount, denominator: pool.quoteCoinsAmount };
    try {
      const unitsPerDollar = fractionOf(this.market()[assetType] ?? ofPool);
      if (unitsPerDollar.numerator === 0n) return undefined;
      return dollarText(divideFractions(toFraction(amount, 10n ** BigInt(decimals)), unitsPerDollar));
    } catch {
      return undefined; // an unreadable price must not break the page
    }
  }
}

/** Anybody can issue a token and call it ETH: a price belongs to an asset of one chain, never to a name. */
function isKnown({ assetType, contractAddress = '' }: ChainAddressAsset, chain: string): boolean {
  if (assetType === rowOf(chain)?.symbol) return true;
  return isInternalChain(chain)
    ? isLocalLogo(assetType, chain)
    : knownToken(chain, contractAddress)?.symbol === assetType;
}

const DOLLARS = { style: 'currency', currency: 'USD', currencyDisplay: 'narrowSymbol' } as const;

function dollarText(value: ExactFraction): string {
  const cents = toFixedText(value, 2, 'floor');
  const isDust = value.numerator > 0n && Number(cents) === 0;
  return isDust
    ? `< ${numberFormat('0.01', DOLLARS)}`
    : numberFormat(cents, { ...DOLLARS, minimumFractionDigits: 2 });
}
