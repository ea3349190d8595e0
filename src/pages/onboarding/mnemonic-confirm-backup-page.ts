/*
 * Runs the quiz on the words that the backup page put into the query, then completes whatever the
 * backup was for. purposeOf reads that purpose from the same query. A first wallet goes to
 * IdentityCreation, and this page then neither sends a result nor routes back. For the other
 * purposes, finish first updates or creates the stored wallet, then the result is emitted, and
 * last the page routes back to backUrl. A failure at any of these steps is shown, and the steps
 * after it do not run.
 */
import { Component, inject, Output, viewChildren, type ElementRef } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { purposeOf, type BackupQuery } from '#pages/shared/backup-request';
import { showFailure } from '#pages/shared/failures';
import { SecretPage } from '#pages/shared/secret-page';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { IdentityCreation } from './identity-creation';
import { MnemonicQuiz } from './mnemonic-quiz';
import { MnemonicWordsComponent } from './mnemonic-words';
import { NewPhrase } from './new-phrase';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/mnemonic-confirm-backup': BackupQuery;
  }
}

/** The result for the page that opened the backup; true for a new wallet. */
export type BackupResult =
  | true
  | { readonly backupMain: true }
  | {
      readonly backupMain: false;
      readonly chain?: string;
      readonly address?: string;
      readonly notMainWalletKey: string;
    };

/** Lets the user prove that they have the phrase, by putting its words in order. Then finishes the backup. */
@Component({
  selector: 'w-mnemonic-confirm-backup-page',
  imports: [ActionButtonComponent, IconComponent, MnemonicWordsComponent, PAGE_KIT],
  templateUrl: './mnemonic-confirm-backup-page.html',
})
export class MnemonicConfirmBackupPage extends SecretPage {
  @Output() readonly returnValue$ = new ReturnValueSubject<BackupResult>();

  /**
   * Besides the words, the query carries what the last step needs: the wallet's key and address
   * for a stored wallet, or name, password and tip for a new one.
   */
  @PageBase.QueryParams() protected _data: BackupQuery = {};
  @PageBase.State() protected quiz!: MnemonicQuiz;
  private readonly choices = viewChildren<ElementRef<HTMLElement>>('choice');

  private readonly mnemonics = inject(MnemonicService);
  private readonly wallets = inject(WalletService);
  private readonly walletStore = inject(WalletDataStorageService);

  protected override isOnlyCopy(): boolean {
    // A missing mnemonicString means that the phrase is new, so no stored wallet holds it yet.
    return !this._data.mnemonicString;
  }

  @PageBase.OnInit()
  protected getWalletInfoAndMnemonic(): void {
    this.quiz = new MnemonicQuiz(this._data.mnemonicArr ?? []);
  }

  /** Offers testers to skip the quiz. Only test builds ask. */
  @PageBase.OnReady()
  protected async autoComplete(): Promise<void> {
    if (!this.environment.test) return;
    const headerTitle = '非正式版';
    if (!(await this.confirm({ headerTitle, bodyMessage: '是否需要自动补全助记词？' }))) return;
    // This changes a field inside the quiz and does not assign this.quiz itself, so the page is
    // asked to update afterwards.
    this.quiz.autoComplete();
    this.requestUpdate();
  }

  /** Removes a wrong word, and moves the focus to its button among the choices: the tapped element disappears. */
  protected takeBack(place: number): void {
    // The word must be read before btnClick1 empties its place; afterwards it could not be found
    // among the choices.
    const word = this.quiz.exhibitionnemonicArr[place];
    if (!word || !this.quiz.isWrong(place)) return;
    this.quiz.btnClick1(place);
    // The lookup relies on the template drawing one "choice" element for each word, in the order
    // of _configMnemonicArr. indexOf compares objects and not text, so a repeated word leads to
    // the very copy that was removed: if that copy is at index 4, the fifth button gets the focus.
    const { nativeElement } = this.choices()[this.quiz._configMnemonicArr.indexOf(word)]!;
    nativeElement.focus({ preventScroll: true });
  }

  /** Finishes the backup. Only creates a wallet if the phrase is new. */
  protected readonly createMainWallet = singleFlight(async () => {
    try {
      // The await matters: with a bare return, a rejected creation would bypass the catch below.
      if (purposeOf(this._data) === 'firstWallet')
        return await this.injectorForceGet(IdentityCreation).create(this._data, this.phrase());
      const result = await this.finish();
      // finish gives undefined for a purpose that it does not handle. Then nothing is emitted, but
      // the page still routes back.
      if (result) this.returnValue$.next(result);
      // The page may have been left while the wallet was being stored; routing back then would
      // move the user away from wherever they are now. For each purpose that gets here, the query
      // has to contain backUrl.
      if (!this.isDestroyed) await this.nav.routeBack(this._data.backUrl!);
    } catch (error) {
      showFailure(error);
    }
  });

  /**
   * Each case waits for the store before it returns its result, so a failed write never reports a
   * backup as done.
   */
  private async finish(): Promise<BackupResult | undefined> {
    const { notMainWalletKey = '', backupAddress = '', chain } = this._data;
    switch (purposeOf(this._data)) {
      case 'identityBackup':
        await this.walletStore.updateWalleterInfo({ skipBackup: false });
        return { backupMain: true };
      case 'walletBackup':
        // The key and the address together pick the wallet to change. The same two values go into
        // the result, so the opening page can tell which wallet is meant.
        await this.walletStore.changeNotMainWallet(notMainWalletKey, backupAddress, { skipBackup: false });
        return { backupMain: false, chain, address: backupAddress, notMainWalletKey };
      case 'furtherWallet':
        await this.createChainWallet(notMainWalletKey, chain as CHAIN_NAME);
        return true;
      default:
        return undefined;
    }
  }

  private async createChainWallet(notMainWalletKey: string, chain: CHAIN_NAME): Promise<void> {
    const { name = '', pwd = '', tip = '' } = this._data;
    const { symbol, coinId } = this.injectorForceGet(ChainService).getChainInfo(chain);
    await this.wallets.createNotMainWallet(notMainWalletKey, {
      name,
      password: pwd,
      passwordTips: tip,
      chain,
      symbol,
      coinId,
      notMainWalletKey,
      importPhrase: await this.phrase(),
      importType: 'mnemonic',
    });
    // Only reached once the wallet exists. If the creation fails, the phrase is kept, and the
    // words that the user has just written down stay valid for the next attempt. Once it is
    // forgotten, the next wallet gets a new phrase.
    this.injectorForceGet(NewPhrase).forget();
  }

  /**
   * Builds the phrase from the words in the query and not from those placed in the quiz, so the
   * wallet gets the words as the backup page passed them.
   */
  private phrase(): Promise<string> {
    return this.mnemonics.getMnemonicStr(this._data.mnemonicArr ?? []);
  }
}
