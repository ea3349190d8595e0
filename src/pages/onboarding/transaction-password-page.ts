/*
 * Takes a new transaction password for one address and sends the transaction that sets it.
 * Submitting first warns the user, then `send` loads what the payment sheet needs, has the user
 * confirm there, and creates and delivers the transaction. The new password stays in the form
 * until then, and the sheet supplies the passwords for the payment itself. What `send` returns
 * decides whether the page clears the form and goes back, or stays open with the input kept.
 */
import { Component, inject } from '@angular/core';
import { FormControl, FormGroup, Validators, type ValidatorFn } from '@angular/forms';
import { ChainService } from '#chains/chain-service';
import type { InternalChain } from '#chains/vocabulary/genesis-identities';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { PAYMENT_DETAILS_PAGE_STATUS, paySecretOf } from '#pages/shared/payment/payment-records';
import { PaymentFlow } from '#pages/shared/payment/payment-flow';
import { confirmPayment } from '#pages/shared/payment/transfer-payment-details-sheet';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { PasswordInputComponent } from '#pages/shared/wallet-form/password-input';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { FormValidator } from '#shell/framework/form-validators';
import { singleFlight } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';
import { Overlays } from '#ui-kit/overlays/overlays';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';

/**
 * Merges this page's path and query into the shared `PageQueries` interface. This affects types
 * alone and does nothing at run time.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/set-transaction-password': { chain: string; address: string; addressKey: AddressKey };
  }
}

/**
 * Sets or changes the transaction password of an address on an internal chain. Each payment from the address must then
 * be signed with it, too.
 */
@Component({
  selector: 'w-set-transaction-password-page',
  imports: [ActionButtonComponent, FormFieldComponent, PAGE_KIT, PasswordInputComponent],
  template: `
    <common-page contentSafeArea contentClass="pt-2" [contentHeaderArea]="false">
      <p class="text-text mb-5 text-sm" i18n="@@payPassword.introduction">
        Once it is set, every payment from this address also needs this password. If you forget it, you lose
        everything at this address, even if you have your mnemonic.
      </p>
      <w-form-field
        label="Transaction password"
        i18n-label="@@payment.payPasswordLabel"
        [controls]="form.controls"
        [inert]="!!onSubmit.running"
      >
        <w-password-input
          placeholder="No spaces"
          i18n-placeholder="@@payPassword.rule"
          [control]="form.controls.pwd"
        />
        <w-password-input
          class="mt-3"
          placeholder="Repeat the password"
          i18n-placeholder="@@walletForm.repeat"
          [control]="form.controls.cpwd"
        />
      </w-form-field>
      <button
        footer
        wAction
        [submits]="form"
        [waitFor]="onSubmit.running"
        i18n="@@payPassword.submit"
        (click)="onSubmit()"
      >
        Set password
      </button>
    </common-page>
  `,
})
export class SetTransactionPasswordPage extends PageBase {
  /**
   * The three query values are read when the form is submitted, not while the page is built.
   */
  @PageBase.QueryParam('chain') protected chain = '';
  @PageBase.QueryParam('address') protected address = '';
  @PageBase.QueryParam('addressKey') protected addressKey = '';

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly payments = inject(PaymentFlow);
  private readonly overlays = inject(Overlays);

  /**
   * Built while the page is constructed. The validator constant below the class exists by then,
   * because the whole module has been evaluated before a page is created.
   */
  @PageBase.State() protected readonly form = this.makeForm();

  private makeForm() {
    const validator = new FormValidator(this);
    // `required` is needed although there is a pattern: `unambiguousCharacters` also accepts an
    // empty text. The pattern refuses "pa ss", since the space comes just before "!" in ASCII and
    // so lies outside the range.
    const pwd = new FormControl('', {
      nonNullable: true,
      validators: [validator.whitespace, Validators.required, unambiguousCharacters],
    });
    // Created after `pwd`, because its validator compares it with that control.
    const cpwd = new FormControl('', {
      nonNullable: true,
      validators: [Validators.required, validator.equals(pwd)],
    });
    return new FormGroup({ pwd, cpwd });
  }

  /**
   * While this runs, the template makes the fields inert. That matters because `send` reads the
   * new password late, after the payment sheet has closed: it must still be the one that was
   * submitted.
   */
  protected readonly onSubmit = singleFlight(async () => {
    const isSure = await this.confirm({
      headerTitle: $localize`:@@payPassword.remember:Please keep in mind after setting the transaction password`,
      bodyMessage: $localize`:@@payPassword.lost:Once the password is lost, it cannot be retrieved!`,
      bodyTheme: 'error',
    });
    if (!isSure) return;
    try {
      // On false, the typed password stays in the form and the page stays open, so the user can
      // try again.
      if (!(await this.send())) return;
      // Both controls are `nonNullable`, so they return to an empty text and not to null.
      this.form.reset();
      await sleep(880);
      // The user may have left during the pause. Going back then would close another page.
      if (!this.isDestroyed) this.nav.back();
    } catch (error) {
      // Receives errors from loading, from the sheet and from creating the transaction. Those of
      // `deliver` are handled in `send`.
      showFailure(error);
    }
  });

  /**
   * Asks the user to confirm, and sends the transaction that sets the password. Returns false if nothing was sent, or if
   * `deliver` has thrown.
   */
  private async send(): Promise<boolean> {
    const { chain, address: senderAddress } = this;
    const { symbol, decimals, service } = this.chains.getChainInfo(chain as InternalChain);
    // The four requests run at the same time. If one fails, the whole step fails, and `onSubmit`
    // reports it before the sheet opens, so nothing has been sent.
    const [{ mnemonic }, larkspirePasswordPublicKey, mainBalance, fee] = await Promise.all([
      this.walletStore.getChainAddressInfo(this.addressKey),
      this.payments.getPayPasswordKey(chain, senderAddress),
      service.getAddressBalance(senderAddress),
      service.getSignatureTransactionMinFee(),
    ]);
    // Without this check, the sheet would open over another page if the user left while the data
    // was loading.
    if (this.isDestroyed) return false;
    const passwords = await confirmPayment(this.overlays, {
      status: PAYMENT_DETAILS_PAGE_STATUS.TransactionPassword,
      chain,
      senderAddress,
      fee,
      symbol,
      decimals,
      mainBalance,
      mnemonic,
      larkspirePasswordPublicKey,
    });
    // Without passwords from the sheet, the method ends before a transaction is created.
    if (!passwords) return false;
    // Two sources of passwords meet here: the form holds the one to be set, and `passwords[0]` is
    // what the user entered in the sheet. The fee is the same one that the sheet has shown. The
    // spread comes last, so its fields would win over equal names above.
    const created = await service.createPasswordTransaction({
      newPaySecret: this.form.controls.pwd.value,
      mainSecret: mnemonic,
      fee,
      ...paySecretOf(passwords[0]),
    });
    const sent = this.payments.deliver({ chain, senderAddress, created });
    // There are three outcomes. A true answer shows the toast. A false answer shows the alert, yet
    // counts as sent. A rejection goes to `showFailure` first, then shows the alert as well.
    const isAccepted = await sent.catch(showFailure);
    if (isAccepted) void ToastPlugin.show($localize`:@@payment.sent:Transaction sent successfully`);
    // The transaction may still arrive, even if it was refused. A user who believes that it failed would not remember
    // the password.
    else await this.alert({ bodyMessage: mayBeSetText });
    // Compares with undefined instead of testing for true, so that a refused transaction also
    // returns true and closes the page. After an exception, the page stays open.
    return isAccepted !== undefined;
  }
}

/**
 * Says "may" because it is shown both after a refusal and after an exception, when the outcome on
 * the chain is not known.
 */
const mayBeSetText = $localize`:@@payPassword.mayBeSet:Your new transaction password may already be set, so remember it. If you forget it, you lose everything at this address, even if you have your mnemonic.`;

/**
 * Allows only visible ASCII characters. Others may be full-width or consist of two codes: another keyboard would type
 * another password, and the coins of the address could never be moved again.
 */
const unambiguousCharacters: ValidatorFn = ({ value }) =>
  /^[!-~]*$/.test(value as string)
    ? null
    : { signs: $localize`:@@payPassword.signs:Only English letters, digits and symbols like ! or #` };
