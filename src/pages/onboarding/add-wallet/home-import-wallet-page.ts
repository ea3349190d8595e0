import { AsyncPipe } from '@angular/common';
import { Component, inject } from '@angular/core';
import { FormControl, FormGroup, type AsyncValidatorFn } from '@angular/forms';
import { ChainService } from '#chains/chain-service';
import { PrivateKeySizeError } from '#chains/chain-contract';
import { isInternalChain, type CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AuthorizedFetchService } from '#pages/payment/client/authorized-fetch-service';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { PhraseChoice } from '#pages/shared/wallet-form/phrase-choice';
import { phraseError, SecretFieldComponent, wrongPhraseText } from '#pages/shared/wallet-form/secret-field';
import { WalletFormComponent } from '#pages/shared/wallet-form/wallet-form';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { FormValidator } from '#shell/framework/form-validators';
import { singleFlight } from '#shell/framework/pacing';
import { FormValidationTopTipsComponent } from '#shell/framework/validation-top-tips';
import { sleep } from '#toolkit/deferred';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { IsInvalidPipe } from '#ui-kit/pipes/pipes';
import { readPhrase } from '#wallet/keys/read-phrase';
import { WalletService } from '#wallet/services/wallet-service';
import { NewPhrase } from '../new-phrase';
import { importTypeLabel, newWalletControls, type NewWallet } from './new-wallet';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-import-wallet': NewWallet;
  }
}

/** Milliseconds without typing before a wrong text is reported. */
const TYPING_MS = 400;

/** Adds an existing wallet to one chain, by its phrase or private key. */
@Component({
  selector: 'w-home-import-wallet-page',
  imports: [
    ActionButtonComponent,
    AsyncPipe,
    FormValidationTopTipsComponent,
    IsInvalidPipe,
    PAGE_KIT,
    SecretFieldComponent,
    WalletFormComponent,
  ],
  template: `
    <common-page
      headerTitle="Import Wallet ({{ wallet.symbol }})"
      i18n-headerTitle="@@addWallet.importTitle"
      contentSafeArea
    >
      @let isWrong = !!(form.controls.importValue | isInvalid: 'phrase' | async);
      <w-form-validation-top-tips class="absolute inset-x-0 top-12" [tips]="mneTip" [open]="isWrong" />
      <w-wallet-form
        class="mt-3 transition-[padding]"
        passwordNotice
        [class.pt-9]="isWrong"
        [fields]="form.controls"
      >
        <w-secret-field
          first
          [label]="importTypeLabel"
          [placeholder]="importValuePlaceholder"
          [control]="form.controls.importValue"
        />
      </w-wallet-form>
      <button
        footer
        wAction
        [submits]="form"
        [waitFor]="onSubmit.running"
        i18n="@@addWallet.submitImport"
        (click)="onSubmit()"
      >
        Import
      </button>
    </common-page>
  `,
})
export class HomeImportWalletPage extends PageBase {
  @PageBase.QueryParams() protected readonly wallet!: NewWallet;
  private readonly chains = inject(ChainService);
  private readonly phrases = inject(PhraseChoice);
  private readonly wallets = inject(WalletService);
  private readonly device = inject(AuthorizedFetchService);
  private readonly newPhrase = inject(NewPhrase);

  /**
   * Checks the typed secret. Errors never quote the secret. Most of them have no text, because the page already shows a
   * tip for a wrong secret.
   */
  private readonly checkSecret: AsyncValidatorFn = async ({ value }) => {
    await sleep(TYPING_MS);
    const secret = (value as string).trim();
    try {
      if (this.isKey) await this.chains.getChainAddressByPrivateKey(secret, this.wallet.chain);
      // Internal chains accept any text as a phrase.
      else if (!this.isLarkspireChain && !(await readPhrase(secret)).phrase) return phraseError(secret, '');
      return null;
    } catch (error) {
      if (!(error instanceof PrivateKeySizeError)) return { phrase: '' };
      return { phrase: $localize`:@@addWallet.keySize:Private must be ${error.bytes}:count: bytes long` };
    }
  };

  @PageBase.State() protected readonly form = new FormGroup({
    importValue: new FormControl('', {
      nonNullable: true,
      // An internal chain would also accept blanks, but anybody could guess that key.
      validators: new FormValidator(this).trimRequired,
      asyncValidators: this.checkSecret,
    }),
    ...newWalletControls(this),
  });

  private get isKey(): boolean {
    return this.wallet.type === 'privateKey';
  }

  private get isLarkspireChain(): boolean {
    return isInternalChain(this.wallet.chain);
  }

  protected get importTypeLabel(): string {
    return importTypeLabel(this.isKey ? 'privateKey' : 'mnemonic', this.isLarkspireChain);
  }

  protected get importValuePlaceholder(): string {
    return this.isKey
      ? $localize`:@@addWallet.enterKey:Enter plaintext private Key`
      : $localize`:@@walletForm.enterMnemonic:Enter the mnemonic, separated by spaces`;
  }

  protected get mneTip(): string {
    return this.isKey ? $localize`:@@addWallet.wrongKey:PrivateKey input error` : wrongPhraseText;
  }

  @PageBase.OnInit()
  protected proposeName(): void {
    this.form.controls.name.setValue(this.wallet.walletName);
  }

  private async readSecret(text: string, chain: CHAIN_NAME): Promise<string | undefined> {
    if (this.isKey) return text.trim();
    return this.isLarkspireChain ? this.phrases.choose(text, chain) : this.phrases.chooseScript(text, chain);
  }

  protected readonly onSubmit = singleFlight(async () => {
    const { importValue, name, pwd, tip } = this.form.getRawValue();
    const { notMainWalletKey, backUrl } = this.wallet;
    try {
      const { chain, symbol, coinId } = this.chains.getChainInfo(this.wallet.chain);
      const importPhrase = await this.readSecret(importValue, chain);
      if (!importPhrase) return;
      await this.wallets.createNotMainWallet(notMainWalletKey, {
        chain,
        symbol,
        coinId,
        notMainWalletKey,
        name: name.trim(),
        password: pwd,
        passwordTips: tip.trim(),
        importPhrase,
        importType: this.isKey ? 'privateKey' : 'mnemonic',
      });
      this.newPhrase.forget(); // it may be the one that the user has written down and imported
      void ToastPlugin.show($localize`:@@manage.success:success`);
      this.form.reset();
      if (!this.isDestroyed) await this.nav.routeBack(backUrl);
      // The operator may recognise this device again once it knows the address.
      this.device.getVerifyToken().catch((error: unknown) => this.console.warn(error));
    } catch (error) {
      showFailure(error);
    }
  });
}
