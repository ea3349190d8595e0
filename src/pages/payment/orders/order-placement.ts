import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { isInternalChain, LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { DETAIL_ORDER_TYPE } from '#chains/vocabulary/payment-types';
import { foreignAddressText } from '#pages/shared/foreign-address';
import { PaymentFlow, type SignedTransaction } from '#pages/shared/payment/payment-flow';
import { confirmOrder } from '#pages/shared/payment/swap-payment-details-sheet';
import { UserFacingError } from '#toolkit/user-facing-error';
import { LoggerService } from '#shell/framework/logger';
import { Overlays } from '#ui-kit/overlays/overlays';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import {
  amountText,
  DETAIL_TYPE,
  PROGRESS_NOTES,
  orderDetailRows,
  type TransactionDetailQuery,
} from '../details/order-detail-rows';
import type { OrderDraft } from './order-draft';
import type { OrderKind, OrderReceiver } from './order-kind';
import { ORDER_DECIMALS } from './order-rules';

/** The result of an order whose payment was signed. */
export interface PlacedOrder {
  /** False if it is unknown whether the operator has the order. The history will show it. */
  readonly isAccepted: boolean;
  readonly detail: TransactionDetailQuery;
}

/**
 * Places orders of all kinds: prepares the payment, and has it confirmed and signed. The operator then sends it to its
 * chain.
 */
@Injectable({ providedIn: 'root' })
export class OrderPlacement {
  private readonly chains = inject(ChainService);
  private readonly payments = inject(PaymentFlow);
  private readonly overlays = inject(Overlays);
  private readonly wallets = inject(WalletService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly check = inject(AddressCheck);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'orders');

  /**
   * Returns undefined if the user cancels the order. Throws if it cannot be placed.
   *
   * @param form the form with the order; until the app begins to sign the payment, leaving the form cancels the order
   * @param checkTerms throws if the order's terms have changed; called before and after the signature, because that may
   *   happen while the user types a password or decides whether to pay twice
   */
  async place(
    kind: OrderKind,
    draft: OrderDraft,
    form: { readonly isDestroyed: boolean },
    checkTerms: () => Promise<void>,
  ): Promise<PlacedOrder | undefined> {
    const { payer, receiver, typed, received, payoutFee } = draft;
    const { wallet, asset, fee } = payer;
    const { chain, addressKey } = wallet;
    const { assetType, contractAddress, depositAddress = '', logoUrl } = asset;
    if (!(await this.chains.getChainService(chain).isAddress(depositAddress))) {
      throw new UserFacingError(
        $localize`:@@orders.notTaken:${assetType}:asset: on ${chain}:chain: is not accepted at present`,
      );
    }
    if (!(await this.check.confirm(receiver.wallet))) throw new UserFacingError(foreignAddressText);
    const payment = await this.payments.prepare({
      chain,
      addressKey,
      assetType,
      receiveAddress: depositAddress,
      remark: await this.remarkOf(draft),
      fee,
      amount: typed!,
      order: { contractAddress, decimals: payer.holdings()!.decimals },
    });
    if (form.isDestroyed) return undefined;
    const confirmation = await confirmOrder(this.overlays, {
      ...payment.detail,
      status: kind.status,
      verifyBot: kind.verifyBot,
      logoUrl,
      received,
      receiver: receiver.wallet.address,
      importedReceiver: receiver.wallet.isMain ? undefined : receiver.wallet.name,
      payoutFee,
      bonus: draft.bonus,
    });
    if (!confirmation) return undefined;
    await checkTerms();
    if (form.isDestroyed) return undefined;
    const signed = await this.payments.sign(payment, confirmation.passwords[0]);
    if (!signed) return undefined;
    await checkTerms();
    const isAccepted = await this.payments.deliver(signed, async (sent) => {
      await kind.place(sent, receiver as OrderReceiver, confirmation.captcha);
      return true;
    });
    void this.listReceived(receiver as OrderReceiver);
    return { isAccepted, detail: detailOf(kind, draft, signed) };
  }

  /**
   * Adds the received asset to the wallet's list, which may not have it yet. On an internal chain, the app maintains
   * the list until the user edits it, and would remove an asset that has not arrived yet.
   */
  private async listReceived({ wallet, asset }: OrderReceiver): Promise<void> {
    const { chain, assetType, contractAddress, logoUrl } = asset;
    try {
      const { isCustomAssets } = await this.walletStore.getPublicAddressInfo(wallet.addressKey);
      if (isInternalChain(chain) && !isCustomAssets) return;
      const { decimals } = await this.payments.getHoldings(chain, wallet.address, assetType, contractAddress);
      await this.wallets.listToken(wallet.addressKey, { assetType, decimals, logoUrl, contractAddress });
    } catch (error) {
      this.console.warn(error); // the order does not depend on this
    }
  }

  /** On an internal chain, the payment's remark tells the operator who gets the payout. */
  async remarkOf({ payer, receiver }: OrderDraft): Promise<Record<string, string> | undefined> {
    if (!receiver.asset || !isInternalChain(payer.wallet.chain)) return undefined;
    const { chain, address } = receiver.wallet;
    return {
      chainName: LOCAL_TO_NODE_CHAIN_NAME[chain]!,
      address: await this.chains.toOperatorAddress(address, chain),
      assetType: receiver.asset.assetType.toUpperCase(),
    };
  }
}

function detailOf(
  { detailTitle }: OrderKind,
  draft: OrderDraft,
  { created, note }: SignedTransaction,
): TransactionDetailQuery {
  const { payer, receiver, payoutFee, ratioText } = draft;
  const { wallet, asset, symbol, decimals, holdings } = payer;
  const receive = receiver.asset!;
  const paid = { ...asset, amount: note!.amount, decimals: holdings()!.decimals, txHash: created.txId };
  const rows = orderDetailRows(detailTitle, {
    paid,
    received: draft.received.map((leg) => ({ ...leg, decimals: ORDER_DECIMALS })),
    bonus: draft.bonus,
    fee: [{ value: '≈' }, amountText(note!.fee, decimals), { value: symbol }],
    payoutFee,
    ratio: ratioText,
    created: Date.now(),
    from: wallet.address,
    to: receiver.wallet.address,
    contractAddress: asset.contractAddress ?? receive.contractAddress,
    isRecorded: false,
  });
  return {
    headerTitle: detailTitle,
    listData: JSON.stringify(rows),
    status: DETAIL_TYPE.PENDING,
    note: PROGRESS_NOTES.PENDING,
    orderState: DETAIL_ORDER_TYPE.INIT,
    chainName: wallet.chain,
  };
}
