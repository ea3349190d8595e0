import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject, Injectable, LOCALE_ID } from '@angular/core';
import { FormControl, Validators, type AsyncValidatorFn } from '@angular/forms';
import { ChainService } from '#chains/chain-service';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { phraseError, SecretFieldComponent } from '#pages/shared/wallet-form/secret-field';
import { ComponentBase } from '#shell/framework/bases';
import { StandardDialogs } from '#shell/framework/dialogs';
import { NavController } from '#shell/framework/navigation';
import { PermissionService } from '#shell/services/permission-service';
import { sleep } from '#toolkit/deferred';
import { CommonCardComponent, CommonConfirmFooterComponent } from '#ui-kit/overlays/cards';
import { Overlays } from '#ui-kit/overlays/overlays';
import { readPhrase } from '#wallet/keys/read-phrase';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { NewPhrase } from './new-phrase';

/**
 * Why all wallets are deleted: the user signs out, or restores the identity wallet because the password is forgotten,
 * the wallet cannot be read, or its key is lost.
 */
type Reason = 'deletion' | 'forgotten' | 'unreadable' | 'lost';

/**
 * Deletes all wallets from this device, after the user has confirmed it. Unless the key is lost, users first have to
 * prove that they are the owner.
 */
@Injectable({ providedIn: 'root' })
export class WalletRemoval {
  private readonly chains = inject(ChainService);
  private readonly dialogs = inject(StandardDialogs);
  private readonly list = new Intl.ListFormat(inject(LOCALE_ID));
  private readonly nav = inject(NavController);
  private readonly newPhrase = inject(NewPhrase);
  private readonly overlays = inject(Overlays);
  private readonly permissions = inject(PermissionService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly wallets = inject(WalletService);

  /** @param unlock closes the lock page, if it lies over other pages */
  async removeAll(reason: Reason, unlock = async () => {}): Promise<void> {
    const needsPhrase = reason === 'forgotten' || reason === 'unreadable';
    const word = needsPhrase ? await this.askForPhrase() : '';
    if (word === undefined || !(await this.isSure(reason))) return;
    if (reason === 'deletion' && !(await this.permissions.requestPassword())) return;
    await this.wallets.mainWalletSignOut();
    this.newPhrase.forget();
    await unlock();
    await this.nav.setPageRoot('wallet/mnemonic');
    if (reason !== 'deletion') await this.nav.routeTo('wallet/mnemonic/mnemonic-recover-wallet', { word });
  }

  /** Asks for the identity wallet's phrase, even while the app is locked. Returns undefined if the user cancels. */
  private async askForPhrase(): Promise<string | undefined> {
    const input = (text: string) => this.findOwners(text);
    const options = { input, overLock: true, disableClose: true };
    const answer = await (await this.overlays.openUnlocked('dialog', OwnersPhraseDialog, options)).answer;
    return typeof answer === 'string' ? answer : undefined;
  }

  /**
   * Returns the identity wallet's phrase if the text means that phrase, even if it is spelled differently. Works
   * without the key that decrypts the records.
   */
  private async findOwners(text: string): Promise<string | undefined> {
    const { phrase, others } = await readPhrase(text);
    const wallets = await this.walletStore.getAllChainMainWallet();
    // An update may have removed the wallet's internal chains. Wallets on new ones are only created when the phrase
    // can be read.
    const { chain, address } = wallets.find((wallet) => isInternalChain(wallet.chain)) ?? wallets[0];
    const { coinId } = this.chains.getChainInfo(chain);
    for (const found of phrase ? [phrase, ...others] : others) {
      const account = await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, found);
      if (account.address === address) return found;
    }
    return undefined;
  }

  private async isSure(reason: Reason): Promise<boolean> {
    const isDeletion = reason === 'deletion';
    const wallets = (await this.walletStore.getPublicNotMainWalletList()).flat();
    const namesOf = (isUnsaved: boolean) => {
      const meant = wallets.filter(({ skipBackup = false }) => skipBackup === isUnsaved);
      return this.list.format(meant.map(({ name }) => name));
    };
    const [unsaved, others] = [namesOf(true), namesOf(false)];
    const losses = [
      isDeletion &&
        $localize`:@@manage.identityDeletion:All wallet data will be dele after you delete your identity, Confirm to delete?`,
      unsaved &&
        $localize`:@@removal.unsaved:The following wallets were never backed up, so you will lose them for good: ${unsaved}:names:.`,
      unsaved &&
        reason === 'forgotten' &&
        $localize`:@@removal.oldPassword:If you remember your password after all, cancel, unlock the app with it, and back these wallets up first.`,
      others &&
        $localize`:@@removal.others:You can restore the following wallets only with their own mnemonic or private key: ${others}:names:.`,
    ];
    const question = {
      headerTitle: isDeletion
        ? $localize`:@@manage.hint:Hint`
        : $localize`:@@signIn.forgottenTitle:Delete all wallets on this device and restore the identity wallet?`,
      bodyMessage: losses.filter(Boolean).join('\n\n'),
      footerTheme: 'warn',
    };
    return this.dialogs.confirm(question, { overLock: !isDeletion });
  }
}

/** Milliseconds without typing before a wrong phrase is reported. */
const TYPING_MS = 400;

/**
 * Asks for the identity wallet's phrase, and accepts no other. After a mistake, the typed text stays, to be corrected.
 */
@Component({
  selector: 'w-owners-phrase-dialog',
  imports: [CommonCardComponent, CommonConfirmFooterComponent, SecretFieldComponent],
  template: `
    <common-card
      headerTitle="Enter the mnemonic of your identity wallet"
      i18n-headerTitle="@@unreadable.confirmTitle"
    >
      <w-secret-field
        label="Mnemonic"
        i18n-label="@@walletForm.mnemonic"
        placeholder="Enter the mnemonic, separated by spaces"
        i18n-placeholder="@@walletForm.enterMnemonic"
        [control]="text"
      />
      <!-- A tap on the grey button shows what is wrong. -->
      <common-confirm-footer
        footer
        [confirmDisabled]="!text.valid"
        [confirmValue]="phrase"
        (pointerdown)="text.markAsTouched()"
      />
    </common-card>
  `,
})
class OwnersPhraseDialog extends ComponentBase {
  private readonly findOwners = inject<(text: string) => Promise<string | undefined>>(DIALOG_DATA);
  @ComponentBase.State() protected phrase?: string;

  private readonly check: AsyncValidatorFn = async (field) => {
    const typed = field.value as string;
    await sleep(TYPING_MS);
    try {
      const phrase = await this.findOwners(typed);
      // A text with a mistake can take longer to check than the right one that the user typed after it: ignore late
      // results.
      if (field.value === typed) this.phrase = phrase;
      return phrase ? null : phraseError(typed);
    } catch {
      return { phrase: $localize`:@@unreadable.title:The wallet cannot be read right now` };
    }
  };

  @ComponentBase.State() protected readonly text = new FormControl('', {
    nonNullable: true,
    validators: Validators.required,
    asyncValidators: this.check,
  });
}
