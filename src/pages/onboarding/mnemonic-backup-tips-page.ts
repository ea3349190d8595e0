/*
 * Stands between the request for a backup and the page that shows the words. The query that opened
 * the page is kept whole and handed on along one of two paths: goToBackup passes it to the backup
 * page, while askSkipBackup passes it to IdentityCreation once the user has confirmed. While
 * askSkipBackup runs, the template disables the back button and the backup button, so that the
 * user cannot start the other path halfway through. The phrase for a skipped backup comes from
 * NewPhrase, so words already shown for the same length and language stay the words of the wallet.
 */
import { Component, inject } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import type { BackupQuery, BackupRequest } from '#pages/shared/backup-request';
import { showFailure } from '#pages/shared/failures';
import { SecretPage } from '#pages/shared/secret-page';
import { SecretWarningComponent } from '#pages/shared/secret-views';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { isStorageKept } from '#wallet/stores/database';
import { IdentityCreation } from './identity-creation';
import { NewPhrase } from './new-phrase';

/**
 * Declaration merging: this adds the page's path and its query type to PageQueries for the
 * compiler, and has no effect at run time.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/mnemonic-backup-tips': BackupRequest;
  }
}

const LONGEST_WAIT_MS = 2000;

/** Warns the user before a phrase is shown. For a new identity wallet, the user can skip the backup. */
@Component({
  selector: 'w-mnemonic-backup-tips-page',
  imports: [ActionButtonComponent, PAGE_KIT, SecretWarningComponent],
  template: `
    <common-page
      headerTitle=""
      contentSafeArea
      footerTranslucent
      [backButtonDisable]="askSkipBackup.running && true"
      [footerOpacity]="0.85"
    >
      <w-secret-warning
        picture="/assets/images/icon_mnemonic.svg"
        heading="Please backup your wallet now"
        i18n-heading="@@backup.now"
        text="In the next step you can see the mnemonic (12 words) used to restore the wallet. In order to ensure the security of the wallet, please be sure to complete the backup of the mnemonic phrase as soon as possible."
        i18n-text="@@backup.nextStep"
        [hints]="hints"
      />
      <div footer role="group" class="grid gap-2" aria-label="Page footer" i18n-aria-label="@@secret.footer">
        <button wAction [disabled]="!!askSkipBackup.running" i18n="@@backup.start" (click)="goToBackup()">
          Backup Your Mnemonic Now
        </button>
        @if (skipBackup === 'true') {
          <button
            wAction="text"
            [waitFor]="askSkipBackup.running"
            i18n="@@backup.skip"
            (click)="askSkipBackup()"
          >
            Skip Backup
          </button>
        }
      </div>
    </common-page>
  `,
})
export class MnemonicBackupTipsPage extends SecretPage {
  private readonly identity = inject(IdentityCreation);
  private readonly newPhrase = inject(NewPhrase);

  /**
   * The template compares this with the text 'true', so the skip button stays hidden for any other
   * value, a missing one included.
   */
  @PageBase.QueryParam('skipBackup') protected skipBackup?: string;
  @PageBase.QueryParams() protected _data: BackupQuery = {};

  protected readonly hints = [
    $localize`:@@backup.loss:If you lose your mnemonic phrase, your assets are lost forever.`,
    $localize`:@@backup.secrecy:Do not disclose or share the mnemonic phrase with others.`,
  ];

  /** For a new wallet, the page does not know the phrase yet, so it need not close in the background. */
  protected override isOnlyCopy(): boolean {
    return !this._data.mnemonicString;
  }

  protected goToBackup(): void {
    void this.nav.routeTo('wallet/mnemonic/mnemonics-backup', this._data, true);
  }

  /**
   * The dialog and the creation both happen inside this one call, so its running state covers the
   * whole time from the tap to the finished wallet.
   */
  protected readonly askSkipBackup = singleFlight(async () => {
    // Some browsers ask the user whether to keep the storage. Don't wait long for an answer.
    const isKept = await Promise.race([isStorageKept(), sleep(LONGEST_WAIT_MS)]);
    // Conditions that do not hold leave false in the list, which filter(Boolean) drops below. With
    // a phrase already shown and storage that is kept, only the first paragraph remains; with
    // neither, there are three. wasShown has to be asked before newPhrase.get runs, because get
    // makes the phrase, and from then on wasShown is true for this choice.
    const bodyMessage = [
      $localize`:@@backup.skipBody:If it not backed up, the wallet cannot be restored, and asset loss may result.`,
      !this.newPhrase.wasShown(this._data) &&
        $localize`:@@backup.skipOldWords:This is a new wallet: words that you wrote down before cannot restore it.`,
      !isKept && $localize`:@@backup.skipBrowser:This browser may delete the wallet when space runs out.`,
    ];
    const isSure = await this.confirm({
      headerTitle: $localize`:@@backup.skipTitle:Are you sure you want to skip backup?`,
      bodyMessage: bodyMessage.filter(Boolean).join('\n\n'),
      bodyTheme: 'error',
      confirmText: $localize`:@@backup.giveUp:Give Up Backup`,
      cancelText: $localize`:@@backup.cancel:Cancel`,
      footerTheme: 'error',
    });
    // After a refusal nothing has changed: this method has not asked for a phrase yet.
    if (!isSure) return;
    try {
      // The phrase is passed on as a promise, not as text. Awaiting the creation here lets its
      // failure reach the catch below.
      await this.identity.create(this._data, this.newPhrase.get(this._data), true);
    } catch (error) {
      showFailure(error);
    }
  });
}
