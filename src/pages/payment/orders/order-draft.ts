import type { ReceivedAsset } from '#pages/shared/payment/payment-records';
import { toBaseUnits, toBigInt, toFixedText, type ExactFraction } from '#toolkit/exact-numbers';
import { numberFormat } from '#ui-kit/pipes/display-texts';
import type { OrderTerms } from './order-kind';
import type { OrderPayer } from './order-payers';
import { ORDER_DECIMALS, receivedUnits } from './order-rules';
import type { OrderSides } from './order-sides';

/** An order as entered in the form: the payment, and what the user would get. */
export class OrderDraft {
  /** @param typed the amount in whole coins; undefined if it is not valid */
  constructor(
    private readonly terms: OrderTerms,
    readonly payer: OrderPayer,
    readonly receiver: OrderSides['receiver'],
    readonly typed?: string,
  ) {}

  private get ratio(): ExactFraction | undefined {
    return this.receiver.asset && this.terms.ratio(this.payer.asset, this.receiver.asset);
  }

  get ratioText(): string | undefined {
    return this.ratio && numberFormat(toFixedText(this.ratio, ORDER_DECIMALS, 'floor'));
  }

  /** The amount that the user gets, in units of 8 decimals, before `payoutFee` is deducted. */
  get receivedUnits(): bigint {
    const decimals = this.payer.holdings()?.decimals;
    if (this.typed === undefined || !this.ratio || decimals === undefined) return 0n;
    const units = receivedUnits(toBaseUnits(this.typed, decimals), decimals, this.ratio);
    // Amounts below the asset's smallest unit cannot be paid out.
    const missingDecimals = ORDER_DECIMALS - (this.receiver.asset?.decimals ?? ORDER_DECIMALS);
    return missingDecimals > 0 ? units - (units % 10n ** BigInt(missingDecimals)) : units;
  }

  get gift(): ReceivedAsset | undefined {
    return this.receiver.asset && this.terms.gift?.(this.receiver.asset);
  }

  get bonus(): string | undefined {
    return this.terms.bonus?.(this.payer.asset);
  }

  get received(): ReceivedAsset[] {
    const { chain, assetType, logoUrl } = this.receiver.asset!;
    const ordered = { chain, assetType, logoUrl, amount: String(this.receivedUnits) };
    return this.gift ? [ordered, this.gift] : [ordered];
  }

  /** The operator's fee, which is deducted from the payout. */
  get payoutFee(): string | undefined {
    return this.receiver.asset && this.terms.payoutFee?.(this.receiver.asset);
  }

  /**
   * Whether the payer would get the same asset back. Also true between two internal chains, because an identity has the
   * same address on all of them.
   */
  get isForItself(): boolean {
    const { payer, receiver } = this;
    const isSameAsset = payer.asset.assetType === receiver.asset?.assetType;
    return isSameAsset && payer.wallet.address === receiver.wallet.address;
  }

  /** Why nothing can be ordered now; undefined if orders are possible. */
  get closed(): string | undefined {
    return this.terms.closed?.();
  }

  /** Whether orders are possible now, balance and limits are known, and the payout exceeds the operator's fee. */
  get isComplete(): boolean {
    const { holdings, limits } = this.payer;
    const isKnown = !!holdings() && !!limits();
    return isKnown && !this.closed && this.receivedUnits > toBigInt(this.payoutFee ?? 0n);
  }

  /**
   * True only if the user gets at least as much as with an earlier draft, with the same gift and bonus, and pays to the
   * same address.
   */
  keeps(earlier: OrderDraft): boolean {
    const fixed = ({ payer: { asset }, gift, bonus }: OrderDraft) =>
      JSON.stringify([asset.contractAddress, asset.depositAddress, gift, bonus]);
    return (
      this.isComplete &&
      this.receivedUnits >= earlier.receivedUnits &&
      toBigInt(this.payoutFee ?? 0n) <= toBigInt(earlier.payoutFee ?? 0n) &&
      fixed(this) === fixed(earlier)
    );
  }
}
