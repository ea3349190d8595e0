/*
 * Supplies the order form with the terms of swaps between internal chains, and hands over the
 * signed payment. `loadTerms` turns the operator's support list and prices into one flat list of
 * assets, and returns functions over it that need no further request. Each asset carries the
 * operator's entry along, which `fits` and `limits` read back. Once a payment is signed, `place`
 * sends it with the receiving address.
 */
import { inject, Injectable } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME, isInternalChain, NODE_CHAIN_NAME_TRANSFER } from '#chains/vocabulary/chain-names';
import { SwapMode, SwapType } from '#chains/vocabulary/payment-types';
import type { SignedTransaction } from '#pages/shared/payment/payment-flow';
import { PAYMENT_DETAILS_PAGE_STATUS } from '#pages/shared/payment/payment-records';
import {
  divideFractions,
  multiplyFractions,
  subtractFractions,
  toBigInt,
  toFraction,
} from '#toolkit/exact-numbers';
import { fractionOf, SwapService, type SwapNormalAsset } from '../client/swap-service';
import { SwapHistoryPage } from '../history/swap-history-page';
import type { OrderKind, OrderReceiver, OrderTerms, SupportAsset } from './order-kind';

/**
 * The casts to this type hold only for assets from this order's own lists; others have no `entry`.
 */
interface SwappedAsset extends SupportAsset {
  readonly entry: SwapNormalAsset;
}

/** Swaps an asset of an internal chain for another one, on the same or another internal chain, at any time. */
@Injectable({ providedIn: 'root' })
export class InternalSwapOrder implements OrderKind {
  readonly fromType = FROM_TYPE.INTERNALSWAP;
  readonly status = PAYMENT_DETAILS_PAGE_STATUS.SwapDetails;
  readonly detailTitle = 'Swap Detail';
  /**
   * Lets the form skip the last renewal of the terms in `onSubmit`, as long as it holds the latest
   * ones loaded on this device.
   */
  readonly keepsPrices = true;
  readonly defaultChains = { pay: CHAIN_NAME.Caltris, receive: CHAIN_NAME.Caltris };
  readonly history: OrderKind['history'] = {
    path: 'swap/history',
    query: { tabIndex: 2 },
    page: SwapHistoryPage,
  };

  private readonly swaps = inject(SwapService);

  async loadTerms(): Promise<OrderTerms> {
    const [{ swapSupport }, { price, feePercent }] = await Promise.all([
      this.swaps.getSwapNormalAssetTypeList(),
      this.swaps.getSwapNormalPrice(),
    ]);
    // The support list is nested: chain tag, then asset type, then entry. Tags without a known
    // internal chain are dropped with all their assets.
    const assets = Object.entries(swapSupport).flatMap(([tag, entries]) => {
      const chain = NODE_CHAIN_NAME_TRANSFER[tag];
      if (!chain || !isInternalChain(chain)) return [];
      return Object.entries(entries)
        .filter(([, { enable }]) => enable)
        .map(([assetType, entry]): SwappedAsset => {
          const { icon: logoUrl, recipientAddress: depositAddress } = entry;
          return { chain, assetType, logoUrl, depositAddress, entry };
        });
    });
    // The share left after the fee: a fee fraction of 3/1000 leaves 997/1000.
    const rest = subtractFractions(toFraction(1n), fractionOf(feePercent));
    // An asset whose mode is neither of these two is in both lists.
    return {
      payable: assets.filter(({ entry }) => entry.swapMode !== SwapMode.TO_ONLY),
      receivable: assets.filter(({ entry }) => entry.swapMode !== SwapMode.FROM_ONLY),
      // Without `unableToAsset`, every pair fits. Its entries have to be in upper case to match.
      fits: (pay, receive) =>
        !(pay as SwappedAsset).entry.unableToAsset?.includes(receive.assetType.toUpperCase()),
      // A price is the number of whole coins that cost one dollar.
      ratio: (pay, receive) => {
        // At 2 paid coins and 10 bought coins per dollar, one paid coin buys 10 / 2 = 5, and 4.985
        // after a fee of 3/1000.
        const [paid, bought] = [pay, receive].map(({ assetType }) =>
          fractionOf(price[assetType.toUpperCase()]),
        );
        // A zero price would mean a division by zero or a payout of nothing. Undefined makes the
        // draft incomplete instead.
        if (!paid.numerator || !bought.numerator) return undefined;
        return multiplyFractions(divideFractions(bought, paid), rest);
      },
      limits: (pay) => ({ min: toBigInt((pay as SwappedAsset).entry.minFrom ?? 0) }),
    };
  }

  async place({ chain, created }: SignedTransaction, { wallet, asset }: OrderReceiver): Promise<void> {
    const to = { chain: wallet.chain, address: wallet.address, assetType: asset.assetType };
    await this.swaps.initiateSwap(created.transaction, chain, to, SwapType.NORMAL_SWAP);
  }
}
