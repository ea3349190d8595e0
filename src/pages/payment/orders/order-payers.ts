import { inject, Injectable, signal, type WritableSignal } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { failureText } from '#pages/shared/failures';
import { ORDER_FEES, type PaymentFee } from '#pages/shared/payment/payment-fees';
import { PaymentFlow, type Holdings } from '#pages/shared/payment/payment-flow';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { LoggerService } from '#shell/framework/logger';
import type { OrderLimits, OrderTerms, SupportAsset } from './order-kind';
import { isSameAsset, isSameWallet, type OrderSides } from './order-sides';

/** The paying wallet and asset, with what is known about them so far. Another wallet or asset gets a new record. */
export interface OrderPayer {
  readonly wallet: SelectWalletItem;
  readonly asset: SupportAsset;
  /** The chain's main asset, which pays the fee. */
  readonly symbol: string;
  readonly decimals: number;
  readonly fee: PaymentFee;
  readonly holdings: WritableSignal<Holdings | undefined>;
  readonly limits: WritableSignal<OrderLimits | undefined>;
  /** Why some of the payer's data could not be read, as a text for the user. */
  readonly problem: WritableSignal<string | undefined>;
  /** Tron only: whether the address has no account yet. */
  readonly isInactive: WritableSignal<boolean>;
}

/** Reads the balance of a payer, and the limits and the fee for the payment. */
@Injectable({ providedIn: 'root' })
export class OrderPayers {
  private readonly chains = inject(ChainService);
  private readonly payments = inject(PaymentFlow);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'order-payers');

  /**
   * Creates the record of a payer. If wallet and asset are the same as before, the record keeps the former balance and
   * limits until new ones are read.
   */
  create({ wallet, asset }: OrderSides['payer'], former?: OrderPayer): OrderPayer {
    const { chain, address } = wallet;
    const { symbol, decimals } = this.chains.getChainInfo(chain);
    const isWalletKnown = former && isSameWallet(wallet, former.wallet);
    const isKnown = isWalletKnown && isSameAsset(asset, former.asset);
    return {
      wallet,
      asset,
      symbol,
      decimals,
      fee: isWalletKnown ? former.fee : this.payments.feeOf(chain, address, ORDER_FEES),
      holdings: signal(isKnown ? former.holdings() : undefined),
      limits: signal(isKnown ? former.limits() : undefined),
      problem: signal(undefined),
      isInactive: signal(false),
    };
  }

  /**
   * Reads balance, limits and fee into the payer's record. A late balance for an earlier choice ends up in its old
   * record, which is no longer shown.
   *
   * @param remark the remark of a payment on an internal chain, which affects its fee
   */
  async read(payer: OrderPayer, terms: OrderTerms, remark: Promise<Record<string, string> | undefined>) {
    const { wallet, asset, symbol, fee } = payer;
    const { chain, address } = wallet;
    const { assetType, contractAddress, depositAddress: receiveAddress } = asset;
    const take = async <T>(answer: T | Promise<T>, set: (value: T) => void): Promise<void> => {
      try {
        set(await answer);
      } catch (error) {
        this.console.warn(error);
        payer.problem.set(failureText(error));
      }
    };
    const settleFee = async () =>
      fee.settle({
        isToken: assetType !== symbol,
        contractAddress,
        receiveAddress,
        remark: await remark,
      });
    await Promise.all([
      take(this.payments.getHoldings(chain, address, assetType, contractAddress), payer.holdings.set),
      take(terms.limits(asset, wallet), payer.limits.set),
      take(settleFee(), () => {}),
      chain === CHAIN_NAME.Tron &&
        take(this.chains.getChainService(chain).getAccountByAddress(address), ({ active }) =>
          payer.isInactive.set(active === false),
        ),
    ]);
  }
}
