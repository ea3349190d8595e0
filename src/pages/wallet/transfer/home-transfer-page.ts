/*
 * Collects the receiver, asset, amount and memo of a payment, then has it prepared, confirmed,
 * signed and delivered by `PaymentFlow`. Opening the page fixes the payer, subscribes to its
 * balances and selects an asset before it fills in anything from the query. The form's validators
 * read the payer, asset and balances afresh at each check, and an effect repeats the amount's
 * check when the fee or the state of the balance changes. Values from the asset list, the address
 * book and the scanner come back through page returns and go into the same form.
 */
import { Component, effect, inject, untracked } from '@angular/core';
import {
  FormControl,
  FormGroup,
  ReactiveFormsModule,
  Validators,
  type AsyncValidatorFn,
} from '@angular/forms';
import { distinctUntilChanged, map, NEVER, of } from 'rxjs';
import { ChainService, type ChainEntry } from '#chains/chain-service';
import { rowOf } from '#chains/vocabulary/chain-names';
import { isKnownSymbol } from '#chains/vocabulary/known-tokens';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { AssetAmountComponent } from '#pages/shared/asset-amount';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { failureText, showFailure } from '#pages/shared/failures';
import { AmountFieldComponent } from '#pages/shared/payment/amount-field';
import { amountField, fundsError, spendable, type Funds } from '#pages/shared/payment/amount-rules';
import { FeeChooserComponent } from '#pages/shared/payment/fee-chooser';
import { TRANSFER_FEES, type PaymentFee } from '#pages/shared/payment/payment-fees';
import { ALL, PaymentFlow } from '#pages/shared/payment/payment-flow';
import { confirmPayment } from '#pages/shared/payment/transfer-payment-details-sheet';
import { readScannedAddress } from '#pages/shared/scanned-text';
import { AddressInputComponent } from '#pages/shared/wallet-form/address-input';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { findContact } from '#pages/wallet/address-book/address-types';
import { AddressBookPage } from '#pages/wallet/address-book/address-book-page';
import { ScannerPage } from '#pages/wallet/scanner/scanner-page';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { FormValidator } from '#shell/framework/form-validators';
import { singleFlight } from '#shell/framework/pacing';
import { PageReturnController, ReturnValueSubject } from '#shell/framework/page-results';
import { FormValidationTopTipsComponent } from '#shell/framework/validation-top-tips';
import { IconComponent } from '#ui-kit/icons/icons';
import { Overlays } from '#ui-kit/overlays/overlays';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressAsset } from '#wallet/stores/wallet-records';
import { HomeSelectTokenPage } from './home-select-token-page';

declare module '#shell/framework/navigation' {
  // All three are optional. Without `assetType` the first asset of the address is selected; the
  // other two fill in their fields if they are not empty.
  interface PageQueries {
    'wallet/mnemonic/home-transfer': { assetType?: string; QR_address?: string; amount?: string };
  }
}

/** The asset that was sent, for the history that shows the payment next. */
export interface TransferResult {
  readonly assetType: string;
  readonly decimals: number;
  readonly addressKey: string;
  readonly chain: string;
  readonly fromTransaction: true;
}

/**
 * Set once while the page opens, so a later switch of the active wallet does not change who pays
 * here. `chain` is the whole chain entry, so its name is `chain.chain`.
 */
interface Payer {
  readonly address: string;
  readonly addressKey: string;
  readonly chain: ChainEntry;
  readonly fee: PaymentFee;
}

/** Sends an amount of one asset from the active wallet to another address of its chain. */
@Component({
  selector: 'w-home-transfer-page',
  imports: [
    ActionButtonComponent,
    AddressInputComponent,
    AmountFieldComponent,
    AssetAmountComponent,
    AssetPictureComponent,
    FeeChooserComponent,
    FormFieldComponent,
    FormValidationTopTipsComponent,
    IconComponent,
    PAGE_KIT,
    ReactiveFormsModule,
  ],
  templateUrl: './home-transfer-page.html',
})
export class HomeTransferPage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<TransferResult>();

  @PageBase.QueryParams() protected query: { assetType?: string; QR_address?: string; amount?: string } = {};

  /** The active wallet. */
  @PageBase.State() protected payer?: Payer;
  /**
   * Undefined until `selectAsset` has read the wallet store. The code that runs earlier has to
   * allow for that.
   */
  @PageBase.State() protected asset?: ChainAddressAsset;
  /** The payer's balances, by asset. */
  @PageBase.State() protected currentAddressAssets: Readonly<Record<string, string>> = {};
  /** The amount that "All" has filled in, as long as the field contains it. */
  private allAmount?: string;

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly wallets = inject(WalletService);
  private readonly payments = inject(PaymentFlow);
  private readonly overlays = inject(Overlays);

  /**
   * Declared above `form`, because field initialisers run in order and the form takes this
   * function as a value. Angular calls it only after the synchronous validators pass, so an empty
   * address never reaches it. The text of the error becomes the value under the key `address`;
   * null means valid.
   */
  private readonly checkAddress: AsyncValidatorFn = async ({ value }) => {
    const address = await this.addressError(value as string);
    return address ? { address } : null;
  };

  /**
   * The amount's callbacks look up `asset` and `funds` at each check, so they follow a change of
   * asset. While the funds are unknown, the funds check reports no error; the asynchronous
   * validator that the constructor adds then keeps the amount from counting as valid.
   */
  @PageBase.State() protected readonly form = new FormGroup({
    address: new FormControl('', {
      nonNullable: true,
      validators: [Validators.required, new FormValidator(this).whitespace],
      asyncValidators: this.checkAddress,
    }),
    amount: amountField(
      this,
      () => this.asset?.decimals ?? 0,
      (units) => this.funds && fundsError(units, this.funds),
    ),
    memo: new FormControl('', { nonNullable: true, validators: Validators.maxLength(24) }),
  });

  private readonly assetReturn = new PageReturnController(this, HomeSelectTokenPage);
  private readonly addressReturn = new PageReturnController(this, AddressBookPage);
  private readonly scannerReturn = new PageReturnController(this, ScannerPage, true);

  constructor() {
    super();
    // While the balance is unknown, it may or may not cover the amount: keep the control pending.
    this.form.controls.amount.addAsyncValidators(() => (this.missingBalance ? NEVER : of(null)));
    // Adding a validator does not run it, so this effect also brings about the first check with
    // it. When the balance becomes known, the recheck replaces the check that was left pending on
    // `NEVER`, which would not end by itself.
    effect(() => {
      void [this.payer?.fee.units(), this.missingBalance]; // reading both runs the effect again when one changes
      // The recheck reads the asset, the balances and the form, and may write the amount.
      // Untracked, those reads do not become further triggers of the effect.
      untracked(() => this.recheckAmount());
    });
  }

  // Opening

  @PageBase.OnInit()
  protected async initChainInfo(): Promise<void> {
    // The wallet that this window shows. The stored one may have been chosen in another window.
    const active = this.wallets.lastWalletActivate_subject.value;
    // Nothing below works without a payer. The throw ends the opening here, after the page has
    // been told to go back.
    if (!active) {
      this.nav.back();
      throw new Error('not find mainWalleter.');
    }
    const { address, addressKey, chain } = active;
    // This one fee object is shared: the effect and `funds` read it, `settleFee` updates it, and
    // `onSubmit` passes it on to the payment.
    const fee = this.payments.feeOf(chain, address, TRANSFER_FEES);
    this.payer = { address, addressKey, fee, chain: this.chains.getChainInfo(chain) };
    this.takeUntilDestroy(this.chains.getChainBalanceSubject(chain)).subscribe((balances) => {
      // An address without an entry gets an empty record, so its balances count as unknown and not
      // as zero.
      this.currentAddressAssets = balances[address] ?? {};
      void this.settleFee(); // the server may not have answered before
    });
    const { assetType, QR_address, amount } = this.query;
    // This has to finish before the fields are filled, because selecting an asset resets the
    // amount. An amount from the query would be wiped if it were set first. When the asset is
    // missing, the alert is awaited, so the page goes back only after it.
    if (!(await this.selectAsset(assetType))) return void this.nav.back();
    if (QR_address) this.fillIn('address', QR_address);
    if (amount) this.fillIn('amount', amount);
  }

  /**
   * Selects an asset, or the first one if none is named. If the payer does not have it, tells the user and returns
   * false.
   */
  private async selectAsset(assetType?: string): Promise<boolean> {
    const { assets } = await this.walletStore.getPublicAddressInfo(this.payer!.addressKey);
    // With no name, the condition holds for the first asset, so `find` returns that one. An
    // address without assets gives undefined even then, and leads to the alert.
    const asset = assets.find((asset) => !assetType || asset.assetType === assetType);
    if (asset) {
      this.asset = asset;
      // An amount entered for the former asset must not carry over to one with other decimals or
      // another balance. The new asset is already set here, so the validators that the reset runs
      // use its decimals.
      this.form.controls.amount.reset();
      void this.settleFee();
    } else {
      await this.alert({
        headerTitle: hintTitle,
        // A scanned code may contain any text, even a whole sentence: show only symbols that the app knows.
        bodyMessage: isKnownSymbol(assetType)
          ? $localize`:@@transfer.missingAsset:The current address does not have ${assetType}:asset: assets and cannot be transferred.`
          : $localize`:@@transfer.missingUnknownAsset:The current address does not have the requested asset and cannot transfer it.`,
        buttonText: $localize`:@@transfer.back:Back`,
      });
    }
    return asset !== undefined;
  }

  private fillIn(name: 'address' | 'amount', text: string): void {
    const control = this.form.controls[name];
    // `setValue` leaves a control pristine. Marking it dirty makes a filled-in value count like a
    // typed one.
    control.markAsDirty();
    control.setValue(text);
  }

  // Receiving address

  private async addressError(receiveAddress: string): Promise<string | undefined> {
    // Without a payer there is no chain to check against, so no error is reported.
    if (!this.payer) return undefined;
    const { addressKey, chain } = this.payer;
    try {
      // The checks go from the format, to the payer's own address, to `receiverError`. The first
      // one that fails supplies the text.
      if (!(await chain.service.isAddress(receiveAddress))) {
        return $localize`:@@transfer.wrongAddress:Incorrect Wallet Address`;
      }
      if (await this.isOwn(receiveAddress)) return ownAddressText;
      return await this.payments.receiverError({ chain: chain.chain, addressKey, receiveAddress });
    } catch (error) {
      // A check that throws counts as an error of the address, so the address does not become
      // valid without having been checked.
      return failureText(error);
    }
  }

  /** Whether the address is the payer's, however it is spelled. */
  private isOwn(address: string): Promise<boolean> {
    return this.chains.isAddressEqual(this.payer!.chain.chain, address, this.payer!.address);
  }

  /** On Tron the fee depends on the receiver. */
  @PageBase.OnInit()
  protected watchReceiver(): void {
    // Follows the status and not the value, because the validity is known only after the
    // asynchronous check. Replacing valid address A by B gives A, then an empty text while B is
    // pending, then B. `distinctUntilChanged` drops repeats, such as one invalid text after
    // another.
    const receiver$ = this.form.controls.address.statusChanges.pipe(
      map(() => this.receiver),
      distinctUntilChanged(),
    );
    this.takeUntilDestroy(receiver$).subscribe(() => void this.settleFee());
  }

  /**
   * The address once it has passed all checks. It is empty while the check is pending or has
   * failed, so the fee is not settled for a half-typed address.
   */
  private get receiver(): string {
    const { valid, value } = this.form.controls.address;
    return valid ? value : '';
  }

  private async settleFee(): Promise<void> {
    const { payer, asset, receiver: receiveAddress } = this;
    // Balances, asset and receiver arrive in no fixed order, and each calls this method. Calls
    // that come before both payer and asset are set do nothing, and `selectAsset` calls again when
    // it has set the asset.
    if (!payer || !asset) return;
    const { assetType, contractAddress } = asset;
    // The asset named like the chain's symbol is the chain's own; all others are tokens.
    const isToken = assetType !== payer.chain.symbol;
    // A failure is only logged, so callers need not handle it. The next balances, asset or
    // receiver start another attempt.
    await payer.fee
      .settle({ isToken, contractAddress, receiveAddress })
      .catch((error: unknown) => this.console.warn(error));
  }

  protected get tronAddressNotActive(): boolean {
    const fee = this.payer?.fee;
    // The test of `family` also narrows the type, since the method is called only on a Tron fee.
    return fee?.family === 'tron' && fee.tronAddressNotActive();
  }

  protected get enterAddressPlaceholder(): string {
    return $localize`:@@transfer.enterAddress:Enter the address of ${this.payer!.chain.chain}:chain:`;
  }

  protected goSelectAddress(): void {
    const { chain, symbol } = this.payer!.chain;
    void this.nav.routeTo('wallet/mime/address-book', { chain, symbol });
  }

  protected routeToScanner(): void {
    void this.nav.routeTo('wallet/scanner', { scanType: 'QR_CODE', cameraDirection: 'BACK' });
  }

  /**
   * Subscribes once for all visits to the three pages. From the asset list only the type is used:
   * the decimals are read from the store again, and the balance comes from this page's own
   * subscription.
   */
  @PageBase.OnInit()
  protected watchToPageReturn(): void {
    this.assetReturn.pageReturn$.subscribe(({ assetType }) => void this.selectAsset(assetType));
    this.addressReturn.pageReturn$.subscribe(({ selectAddress }) => this.fillIn('address', selectAddress));
    this.scannerReturn.pageReturn$.subscribe((scanned) => void this.takeScanned(scanned));
  }

  /**
   * Checks the whole code before it changes the address or the amount, so a rejected scan leaves
   * both as they were.
   */
  private async takeScanned(scanned: unknown): Promise<void> {
    const { chain } = this.payer!;
    const code = readScannedAddress(scanned);
    // Undefined if there is no code, if it names no chain, or if it names the payer's chain. Only
    // a different name goes on to the checks below.
    const otherChain = code?.chainName === chain.chain ? undefined : code?.chainName;
    // The alert repeats the scanned name only if `rowOf` finds such a chain. An unknown name falls
    // through to the general message below, so foreign text is not shown.
    if (otherChain && rowOf(otherChain)) {
      return this.alert({
        headerTitle: hintTitle,
        bodyMessage: $localize`:@@transfer.otherChain:The current wallet does not belong to the ${otherChain}:chain:.`,
        buttonText: $localize`:@@transfer.confirm:Confirm`,
      });
    }
    if (!code || otherChain || !(await chain.service.isAddress(code.address))) {
      return ToastPlugin.show(
        $localize`:@@transfer.noAddressScanned:Scan results do not match address rules`,
      );
    }
    if (await this.isOwn(code.address)) return ToastPlugin.show(ownAddressText);
    // Comes before both fields are filled, because it resets the amount. If the payer lacks the
    // asset, the user has already been told, and the scan ends without filling in the address.
    if (code.assetType && !(await this.selectAsset(code.assetType))) return;
    this.fillIn('address', code.address);
    if (code.amount) this.fillIn('amount', code.amount);
  }

  // Asset and amount

  protected goSelectAsset(): void {
    const { addressKey, chain } = this.payer!;
    void this.nav.routeTo('wallet/mnemonic/home-select-token', { addressKey, chain: chain.chain });
  }

  /**
   * What the amount rules need, or undefined as long as the payer, the asset or its balance is
   * missing. Callers have to treat undefined as "not known yet", not as "no money".
   */
  private get funds(): Funds | undefined {
    const { payer, asset, currentAddressAssets: balances } = this;
    if (!payer || !asset || this.missingBalance) return undefined;
    const { symbol } = payer.chain;
    // The entry exists, because `missingBalance` was empty above. `BigInt` accepts whole numbers
    // only, so balances are kept in units without a decimal point.
    const balance = BigInt(balances[asset.assetType]!);
    // Falls back to zero only for a token payment: for the chain's own asset, this is the same
    // entry as the one above.
    const mainBalance = BigInt(balances[symbol] || 0);
    return { balance, mainBalance, isToken: asset.assetType !== symbol, symbol, fee: payer.fee };
  }

  /** Tells the user why the balance of the chosen asset is unknown, if it is. */
  private get missingBalance(): string | undefined {
    // A balance of "0" is known and gives undefined here. Other code also uses the result as a yes
    // or no, so the texts below must not be empty in any translation.
    if (!this.asset || this.currentAddressAssets[this.asset.assetType] !== undefined) return undefined;
    return this.wallets.isOutdated()
      ? $localize`:@@home.unanswered:Balances could not be updated. Trying again…`
      : $localize`:@@list.loading:Loading…`;
  }

  protected fullAssets(): void {
    const { funds } = this;
    if (!funds) return;
    // Remembered before the field is filled: `setValue` notifies `watchAmount` at once, which then
    // finds both texts equal and keeps the mark.
    this.allAmount = amountFixed(spendable(funds), this.asset!.decimals, { removeZero: true });
    this.fillIn('amount', this.allAmount);
  }

  /** Forgets the amount of "All" when the field changes, so that it is no longer adapted to the fee and the balance. */
  @PageBase.OnInit()
  protected watchAmount(): void {
    this.takeUntilDestroy(this.form.controls.amount.valueChanges).subscribe((amount) => {
      if (amount !== this.allAmount) this.allAmount = undefined;
    });
  }

  private recheckAmount(): void {
    const { amount } = this.form.controls;
    // If "All" filled in 5 and the fee then rises, the amount is worked out again and may shrink.
    // A 5 that the user typed stays, and is only validated again.
    if (amount.value && amount.value === this.allAmount) this.fullAssets();
    else amount.updateValueAndValidity();
  }

  // The payment

  protected readonly onSubmit = singleFlight(async () => {
    // The form's values, the payer and the asset are read before the first `await`, so changes
    // made during the payment do not affect it.
    const { address: receiveAddress, amount, memo } = this.form.getRawValue();
    const { addressKey, chain, fee } = this.payer!;
    const { assetType, decimals } = this.asset!;
    try {
      // An amount that still stems from "All" is passed as the marker `ALL` instead of the text in
      // the field. An empty memo gives no remark at all.
      const payment = await this.payments.prepare({
        chain: chain.chain,
        addressKey,
        assetType,
        receiveAddress,
        fee,
        amount: amount === this.allAmount ? ALL : amount,
        remark: memo ? { memo } : undefined,
      });
      const contact = await findContact(this.chains, this.walletStore, chain.chain, receiveAddress);
      // The page may have closed during the steps above. Then no confirmation opens, and nothing
      // is signed.
      if (this.isDestroyed) return;
      const detail = { ...payment.detail, contact: contact?.name, memo };
      const passwords = await confirmPayment(this.overlays, detail);
      // Closing the confirmation without passwords gives a falsy value, which skips the signing.
      // The next line then ends quietly, with the form left as it was.
      const signed = passwords && (await this.payments.sign(payment, passwords[0]));
      if (!signed) return;
      // From here on the payment is out of the page's hands. A closed page skips only the
      // navigation, while the refresh and the message still follow. A result that is not accepted
      // also leaves the page, but without the success message.
      const isAccepted = await this.payments.deliver(signed);
      void this.wallets.getActivateWalletAssets(); // so that the next payment begins with the new balance
      if (!this.isDestroyed) await this.leave({ assetType, decimals, addressKey, chain: chain.chain });
      if (isAccepted) void ToastPlugin.show(sentText);
    } catch (error) {
      showFailure(error);
    }
  });

  /** Opens the asset's history. If that cannot be loaded, goes back: users would send a form again that stays open. */
  private async leave(asset: Omit<TransferResult, 'fromTransaction'>): Promise<void> {
    // Returned before the navigation, so the result goes out even if the history cannot be loaded.
    this.returnValue$.return({ ...asset, fromTransaction: true });
    try {
      await this.nav.routeBack('wallet/mnemonic/home-token-details', asset, true);
    } catch {
      this.nav.back();
    }
  }
}

/**
 * These texts are translated once, when the module loads. They may stand below the class because
 * its methods read them only later.
 */
const hintTitle = $localize`:@@transfer.hint:Hint`;
const ownAddressText = $localize`:@@transfer.ownAddress:Receive cannot be the same`;
const sentText = $localize`:@@payment.sent:Transaction sent successfully`;
