/*
 * Takes a typed phrase together with the name, password and tip for the wallet, and creates the
 * identity wallet from them. The phrase is checked twice: checkPhrase decides while typing whether
 * the form is valid, and on submit PhraseChoice settles which phrase is meant. A phrase that came
 * with the query is filled in at the start and, if left unchanged, skips that second step. While
 * onSubmit runs, the back button is disabled and the submit button shows that it is waiting.
 */
import { Component, inject } from '@angular/core';
import { FormControl, FormGroup, Validators, type AsyncValidatorFn } from '@angular/forms';
import { LEADING_CHAIN } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { AgreementBoxComponent } from '#pages/shared/wallet-form/agreement-box';
import { PhraseChoice } from '#pages/shared/wallet-form/phrase-choice';
import { phraseError, SecretFieldComponent } from '#pages/shared/wallet-form/secret-field';
import { walletControls } from '#pages/shared/wallet-form/wallet-controls';
import { WalletFormComponent } from '#pages/shared/wallet-form/wallet-form';
import { KeyboardPlugin } from '#shell/device/keyboard';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { readPhrase } from '#wallet/keys/read-phrase';
import { IdentityCreation } from './identity-creation';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/mnemonic-recover-wallet': { word?: string };
  }
}

/** Restores the identity wallet from its phrase. */
@Component({
  selector: 'w-mnemonic-recover-wallet-page',
  imports: [
    ActionButtonComponent,
    AgreementBoxComponent,
    PAGE_KIT,
    SecretFieldComponent,
    WalletFormComponent,
  ],
  template: `
    <common-page
      headerTitle="Restore your wallet"
      i18n-headerTitle="@@onboarding.restoreTitle"
      contentSafeArea
      [backButtonDisable]="onSubmit.running && true"
      [titleTheme]="keyboard.value.height ? 'center-aligned' : 'large'"
    >
      <p class="text-text text-sm" i18n="@@onboarding.restoreIntroduction">
        Use the words that you wrote down to restore your wallet on every network.
      </p>
      <w-wallet-form class="mt-4" [fields]="form.controls">
        <w-secret-field
          first
          label="Mnemonic"
          i18n-label="@@walletForm.mnemonic"
          placeholder="Enter the mnemonic, separated by spaces"
          i18n-placeholder="@@walletForm.enterMnemonic"
          [control]="form.controls.word"
        />
      </w-wallet-form>
      <w-agreement-box footer [control]="form.controls.checked" />
      <button
        footer
        wAction
        [submits]="form"
        [waitFor]="onSubmit.running"
        i18n="@@onboarding.restoreWallet"
        (click)="onSubmit()"
      >
        Restore wallet
      </button>
    </common-page>
  `,
})
export class MnemonicRecoverWalletPage extends PageBase {
  private readonly phrases = inject(PhraseChoice);
  private readonly identity = inject(IdentityCreation);

  /**
   * Has to be declared above form, because class fields are initialised in order and the form
   * reads this one. Angular runs asynchronous validators only after the synchronous ones have
   * passed, so an empty field does not get here.
   */
  private readonly checkPhrase: AsyncValidatorFn = async ({ value }) => {
    // A rejection counts as "no phrase", so the user sees an error at the field and the form does
    // not stay pending.
    const read = await readPhrase(value as string).catch(() => undefined);
    // For Angular, null means valid; anything else is the error to show.
    return read?.phrase ? null : phraseError(value as string);
  };

  @PageBase.State() protected readonly keyboard = KeyboardPlugin.getKeyboardInfo$();
  /**
   * nonNullable makes reset() put the empty string back into the word field and not null, so the
   * field keeps its type.
   */
  @PageBase.State() protected readonly form = new FormGroup({
    word: new FormControl('', {
      nonNullable: true,
      validators: Validators.required,
      asyncValidators: this.checkPhrase,
    }),
    ...walletControls(this),
  });

  /** The phrase, if the user has already typed it to have the old wallets deleted. */
  @PageBase.QueryParam('word') private readonly known: string = '';

  @PageBase.OnInit()
  protected fillIn(): void {
    // Setting the value also starts the validators, so a phrase from the query is checked like a
    // typed one.
    if (this.known) this.form.controls.word.setValue(this.known);
  }

  protected readonly onSubmit = singleFlight(async () => {
    const { word, name, pwd, tip } = this.form.getRawValue();
    try {
      // If the query brought a phrase and the field still holds exactly that, it is used as it is.
      // If even one character was edited, chooseScript decides again.
      const phrase = word === this.known ? word : await this.phrases.chooseScript(word, LEADING_CHAIN);
      // Without a phrase there is nothing to create. The second check covers a page that was left
      // while the choice was still open.
      if (!phrase || this.isDestroyed) return;
      // create expects a promise, because other pages pass a phrase that is still being made; here
      // it is known already and only wrapped. Just the tip is trimmed: name and password are
      // passed on exactly as the form holds them.
      await this.identity.create({ name, pwd, tip: tip.trim() }, Promise.resolve(phrase));
      // Empties the phrase and the password out of the form, but only after success. After a
      // failure, the input stays for another attempt.
      this.form.reset();
    } catch (error) {
      showFailure(error);
    }
  });
}
