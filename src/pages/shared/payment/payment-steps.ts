/*
 * Walks the user from a payment's details to a confirmed answer. `start` builds the list of
 * payers, and `next` runs the handler of the current `pageType`. `askFrom` picks the next payer
 * with a key, whose checked password goes back into the list, and the wallet's password comes
 * last. The list then leaves through `returnValue$`, after a captcha if one is asked for.
 * `pageType` also tells a check that has just finished whether the user is still on its step.
 */
import { afterNextRender, Component, effect, inject, input, Output } from '@angular/core';
import { FormControl, Validators } from '@angular/forms';
import { ChainService } from '#chains/chain-service';
import { PAYSECRET_CHECK_RESULT } from '#chains/chain-contract';
import type { InternalChain } from '#chains/vocabulary/genesis-identities';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { PasswordInputComponent } from '#pages/shared/wallet-form/password-input';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { OpenOverlays } from '#shell/framework/overlays';
import { singleFlight } from '#shell/framework/pacing';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressHiddenPipe } from '#ui-kit/pipes/pipes';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { CaptchaComponent, type CaptchaAnswer } from './captcha';
import {
  PAYMENT_DETAILS_PAGE_STATUS,
  type PayPasswordCheckEntry,
  type PaymentDetailInput,
  type PaymentDetailOutput,
} from './payment-records';

/**
 * The steps of a payment's sheet: the details (the projected content), the pay password of each payer that has one, the
 * wallet's password, and for some orders a captcha.
 */
@Component({
  selector: 'w-payment-steps',
  imports: [
    ActionButtonComponent,
    AddressHiddenPipe,
    CaptchaComponent,
    FormFieldComponent,
    IconComponent,
    PAGE_KIT,
    PasswordInputComponent,
  ],
  templateUrl: './payment-steps.html',
})
export class PaymentStepsComponent extends PageBase {
  readonly dataInfo = input.required<PaymentDetailInput>();
  readonly detailsTitle = input.required<string>();
  @Output() readonly returnValue$ = new ReturnValueSubject<PaymentDetailOutput>();

  @PageBase.State() protected pageType:
    'paymentDetails' | 'larkspirePassword' | 'walletPassword' | 'captcha' = 'paymentDetails';
  /** The payers. Those whose pay password has passed the check have it, with the result. */
  private larkspirePasswordPublicKeyList: PayPasswordCheckEntry[] = [];
  /** The index of the payer whose pay password is being asked for. */
  @PageBase.State() protected active = 0;
  /**
   * `askFrom` empties this field for each payer. The wallet's `password` is emptied only by
   * `back`, so it is still filled in after a failed captcha.
   */
  @PageBase.State() protected readonly larkspirePassword = textField();
  @PageBase.State() protected readonly password = textField();

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);

  constructor() {
    super();
    // If the sheet has shown the details, the phone's back button returns to them before it closes the sheet.
    const overlays = inject(OpenOverlays);
    // The cleanup removes the overlay entry before the effect runs again and when the component is
    // destroyed, so this sheet has at most one entry at a time.
    effect((onCleanup) => {
      if (this.canStepBack) onCleanup(overlays.add({ kind: 'bottom-sheet', close: () => this.back() }));
    });
  }

  /**
   * Runs on init because a required input has no value yet in the constructor, and again from
   * `back` to drop the results of earlier checks.
   */
  @PageBase.OnInit()
  protected start(): void {
    const {
      chain,
      senderAddress: address,
      mnemonic,
      larkspirePasswordPublicKey: keys = '',
    } = this.dataInfo();
    // A single key becomes a list with the sender as its one payer. An array is copied because
    // checked entries are replaced by index, which must not change the caller's array.
    this.larkspirePasswordPublicKeyList =
      typeof keys === 'string' ? [{ chain, address, mnemonic, larkspirePasswordPublicKey: keys }] : [...keys];
    if (this.startsWithPasswords) this.askFrom(0);
  }

  protected get startsWithPasswords(): boolean {
    return this.dataInfo().status === PAYMENT_DETAILS_PAGE_STATUS.InputPassword;
  }

  protected get pageTitle(): string {
    if (this.pageType === 'paymentDetails') return this.detailsTitle();
    if (this.pageType === 'walletPassword') return $localize`:@@payment.password:Password`;
    if (this.pageType === 'captcha') return $localize`:@@payment.captcha:Verification`;
    return $localize`:@@payment.payPassword:${this.payer.chain}:chain: Trading Password`;
  }

  /**
   * Valid only while `active` is below the list's length. After the last pay password `active`
   * equals the length, and there is no payer.
   */
  protected get payer(): PayPasswordCheckEntry {
    return this.larkspirePasswordPublicKeyList[this.active]!;
  }

  protected get canStepBack(): boolean {
    return this.pageType !== 'paymentDetails' && !this.startsWithPasswords;
  }

  /**
   * On the captcha step this reads the pay password field, which `askFrom` has emptied, so the
   * result is false.
   */
  protected get canGoOn(): boolean {
    if (this.pageType === 'paymentDetails') return true;
    return (this.pageType === 'walletPassword' ? this.password : this.larkspirePassword).value !== '';
  }

  /** Asks for the next pay password from this index on, or for the wallet's password after the last one. */
  private askFrom(index: number): void {
    const list = this.larkspirePasswordPublicKeyList;
    // Payers with an empty key are skipped but stay in the list, without a status. With the keys
    // "a", "" and "c", `askFrom(0)` stops at 0, `askFrom(1)` at 2, and `askFrom(3)` goes on to the
    // wallet's password.
    while (index < list.length && !list[index]!.larkspirePasswordPublicKey) index++;
    this.active = index;
    this.larkspirePassword.reset();
    this.pageType = index < list.length ? 'larkspirePassword' : 'walletPassword';
    // The new step's input exists only after the next render. The injector is passed because this
    // runs outside an injection context.
    afterNextRender(() => this.hostElement.querySelector('input')?.focus(), { injector: this.injector });
  }

  /**
   * Goes one step further. Taps during the check of a password join it. If the user steps back meanwhile, the result of
   * the check is ignored.
   */
  protected readonly next = singleFlight(async () => {
    try {
      if (this.pageType === 'paymentDetails') return this.leaveDetails();
      // Without `await` here, a rejected check would bypass the `catch` below and no failure would
      // be shown.
      if (this.pageType === 'larkspirePassword') return await this.checkLarkspirePassword();
      await this.checkWalletPassword();
    } catch (error) {
      showFailure(error);
    }
  });

  private leaveDetails(): void {
    const { status, mainBalance, fee, symbol } = this.dataInfo();
    // Compared as numbers, since as texts "900" would count as more than "1000". With these as
    // balance and fee, the toast appears and the details stay open; a balance equal to the fee is
    // enough.
    if (status === PAYMENT_DETAILS_PAGE_STATUS.TransactionPassword && BigInt(mainBalance) < BigInt(fee)) {
      void ToastPlugin.show($localize`:@@payment.lowBalance:Insufficient balance in ${symbol}:symbol:`);
    } else this.askFrom(0);
  }

  private async checkLarkspirePassword(): Promise<void> {
    const { chain, larkspirePasswordPublicKey, mnemonic } = this.payer;
    if (!mnemonic) throw new Error('lack mnemonic');
    const paysecret = this.larkspirePassword.value;
    const service = this.chains.getChainService(chain as InternalChain);
    const status = await service.verifySecondPassphrase(mnemonic, paysecret, larkspirePasswordPublicKey);
    // `back` has rebuilt the list by now if the user left this step. A late result would otherwise
    // be written into the new list and move the sheet forward again.
    if (this.pageType !== 'larkspirePassword') return;
    if (status === PAYSECRET_CHECK_RESULT.FAIL) {
      return this.larkspirePassword.setErrors({ password: wrongPassword });
    }
    // The status is kept with the password because `paySecretOf` needs both to choose the version
    // for the transaction.
    this.larkspirePasswordPublicKeyList[this.active] = { ...this.payer, status, paysecret };
    this.askFrom(this.active + 1);
  }

  private async checkWalletPassword(): Promise<void> {
    const wallet = await this.getWallet();
    const isRight = await this.walletStore.verifyWalletPassword(wallet, this.password.value);
    if (this.pageType !== 'walletPassword') return;
    // The captcha comes only after a right password. The wallet's password itself is not part of
    // the answer.
    if (!isRight) this.password.setErrors({ pwdErr: wrongPassword });
    else if (this.dataInfo().verifyBot && !this.environment.development) this.pageType = 'captcha';
    else this.returnValue$.return({ passwords: this.larkspirePasswordPublicKeyList });
  }

  /** If the captcha was not solved, the user can try again without typing the passwords again. */
  protected takeCaptcha(captcha?: CaptchaAnswer): void {
    if (captcha) this.returnValue$.return({ passwords: this.larkspirePasswordPublicKeyList, captcha });
    else this.pageType = 'walletPassword';
  }

  private getWallet() {
    const { chain, senderAddress } = this.dataInfo();
    return this.walletStore.getChainWalletInfoByChainAndAddress(chain, senderAddress);
  }

  /** Returns to the details. The passwords then have to be entered again. */
  protected back(): void {
    this.password.reset();
    this.start();
    this.pageType = 'paymentDetails';
  }

  protected async resetPassword(): Promise<void> {
    try {
      const { importType, notMainWalletKey } = await this.getWallet();
      const { chain, senderAddress: address } = this.dataInfo();
      // The wallet is read before this answer, so if reading it fails, the sheet is still open and
      // shows the failure. The payment then counts as canceled before the page changes.
      this.returnValue$.return(false);
      await this.nav.routeTo('wallet/mnemonic/reset-password', {
        importType,
        chain,
        address,
        notMainWalletKey,
      });
    } catch (error) {
      showFailure(error);
    }
  }
}

/**
 * `nonNullable` makes `reset` restore the empty text instead of null, which `canGoOn` relies on
 * when it compares with ''.
 */
const textField = () => new FormControl('', { nonNullable: true, validators: Validators.required });
const wrongPassword = $localize`:@@permission.wrongPassword:password input error`;
