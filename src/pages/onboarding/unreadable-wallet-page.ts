/*
 * Tells the user that the wallet cannot be read, and offers to try again or to restore it. Opening
 * the page starts the first attempt at once, and its error decides what is shown. Each failed
 * attempt is sorted into an error with advice, a permanent loss or an unknown failure, and the
 * template picks its texts and buttons from `reason`, `loss` and `failures`. A successful attempt
 * leads to the sign-in page, while restoring hands over to `WalletRemoval`.
 */
import { Component, inject } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { showFailure } from '#pages/shared/failures';
import { SecretWarningComponent } from '#pages/shared/secret-views';
import { SplashScreenPlugin } from '#shell/device/bars';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { UserFacingError } from '#toolkit/user-facing-error';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletService } from '#wallet/services/wallet-service';
import { SecretsLostError } from '#wallet/stores/protected-records';
import { WalletRemoval } from './wallet-removal';

/**
 * The page takes no query, so it is not told what went wrong: it finds out by trying again itself.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/unreadable-wallet': NoQuery;
  }
}

/**
 * After this many failures for unknown reasons, including the one when the page opens, the page offers to restore the
 * wallet. The first failures may be temporary.
 */
const FAILURES_TO_RESTORE = 3;

/**
 * The page that opens if the device cannot read its wallet. To delete the wallet here, the user needs its phrase,
 * unless its key is known to be lost.
 */
@Component({
  selector: 'w-unreadable-wallet-page',
  imports: [ActionButtonComponent, PAGE_KIT, SecretWarningComponent],
  template: `
    <common-page headerBackground="transparent" contentSafeArea [backButtonDisable]="true">
      @if (loss) {
        <w-secret-warning
          picture="/assets/images/icon_mnemonic.svg"
          [heading]="losses[loss].heading"
          [text]="losses[loss].text"
          [hints]="hints"
        />
      } @else {
        <h1 class="mt-24 text-center text-2xl font-semibold text-balance" i18n="@@unreadable.title">
          The wallet cannot be read right now
        </h1>
        @if (reason) {
          <p class="text-text mt-3 text-center text-sm">{{ reason }}</p>
        } @else {
          <p class="text-text mt-3 text-center text-sm" i18n="@@unreadable.text">
            Nothing has been changed. Close other windows of the app, make sure that the device has free
            storage, and try again.
          </p>
        }
      }
      <div footer class="grid gap-3">
        <button
          [class.order-last]="loss"
          [wAction]="loss ? 'text' : ''"
          [waitFor]="retry.running"
          i18n="@@unreadable.retry"
          (click)="retry()"
        >
          Try again
        </button>
        @if (loss || failures >= FAILURES_TO_RESTORE) {
          <button
            [wAction]="loss ? '' : 'text'"
            [waitFor]="restore.running"
            i18n="@@unreadable.restore"
            (click)="restore()"
          >
            Restore from the mnemonic
          </button>
        }
      </div>
    </common-page>
  `,
})
export class UnreadableWalletPage extends PageBase {
  /** Why trying again does not help. */
  @PageBase.State() protected loss?: SecretsLostError['cause'];
  /**
   * Counts failures that came without advice for the user. The attempt on opening makes it 1, and
   * two failed taps make it 3, which brings up the restore button.
   */
  @PageBase.State() protected failures = 0;
  /** The error's text, if it tells the user what to do. */
  @PageBase.State() protected reason = '';
  /**
   * Templates can reach members of the class, but not constants of the module.
   */
  protected readonly FAILURES_TO_RESTORE = FAILURES_TO_RESTORE;
  /**
   * The keys are the possible values of `loss`, which the template uses as an index. A new cause
   * therefore needs an entry here.
   */
  protected readonly losses = {
    'lost key': {
      heading: $localize`:@@unreadable.lostTitle:The wallets on this device can no longer be read`,
      text: $localize`:@@unreadable.lostText:The data needed to decrypt them is gone from this device. Your assets are still on the blockchain: restore the wallet from its mnemonic.`,
    },
    'damaged record': {
      heading: $localize`:@@unreadable.damagedTitle:The identity wallet on this device can no longer be read`,
      text: $localize`:@@unreadable.damagedText:Its data is damaged, but your assets are still on the blockchain. If you restore it, all wallets on this device are deleted first.`,
    },
  };
  /**
   * Shown with both kinds of loss, but not while the failure may be temporary.
   */
  protected readonly hints = [
    $localize`:@@unreadable.hintMnemonic:Without the mnemonic, nobody can restore the wallet.`,
    $localize`:@@unreadable.hintImported:Your other wallets must be imported again with their own mnemonic or private key. Those that were never backed up are lost for good.`,
  ];

  private readonly removal = inject(WalletRemoval);
  private readonly wallets = inject(WalletService);

  /**
   * Opening the sign-in page is part of the attempt, so an error there is treated like a failed
   * read.
   */
  protected readonly retry = singleFlight(async (): Promise<void> => {
    try {
      await this.wallets.initMainWallet();
      await this.nav.setPageRoot('wallet/wallet-sign-in');
    } catch (error) {
      // An error with a cause says only that the phone refuses its key, perhaps for good.
      this.reason = error instanceof UserFacingError && !error.cause ? error.message : '';
      // Leaves before counting: an error that the user can act on does not bring the restore
      // button closer. `loss` also keeps its value.
      if (this.reason) return;
      this.failures++;
      // Set anew after each counted failure, so a later error of another kind takes the loss view
      // away again.
      this.loss = error instanceof SecretsLostError ? error.cause : undefined;
      // The page already shows the first failure.
      if (!this.loss && this.failures > 1)
        void ToastPlugin.show($localize`:@@unreadable.title:The wallet cannot be read right now`);
    }
  });

  protected readonly restore = singleFlight(async (): Promise<void> => {
    try {
      // With "lost", the removal asks for confirmation but not for the phrase. A damaged record
      // and an unknown failure both become "unreadable", for which the user has to enter the
      // phrase. If the user cancels, `removeAll` returns without an error and this page stays.
      await this.removal.removeAll(this.loss === 'lost key' ? 'lost' : 'unreadable');
    } catch (error) {
      showFailure(error);
    }
  });

  /**
   * Neither call is awaited, so the page appears while the first attempt is still running. Until
   * that fails, the template shows its general text, because `loss` and `reason` are still empty.
   */
  @PageBase.OnInit()
  protected findCause(): void {
    void SplashScreenPlugin.hide();
    void this.retry();
  }
}
