/*
 * Shows the words that the route's resolver has prepared and passes them on to the quiz. The query
 * tells whether the phrase belongs to a stored wallet and whose it is, but the words on the screen
 * come from the resolver in both cases. A thin element below the last word sets isSeenWhole as
 * soon as it comes into view, and confirmClick goes on only after that.
 */
import { Component, viewChild, type ElementRef } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import type { BackupQuery } from '#pages/shared/backup-request';
import { SecretPage } from '#pages/shared/secret-page';
import { SecretViewComponent } from '#pages/shared/secret-views';
import { PageBase } from '#shell/framework/bases';
import { LazyDirective } from '#ui-kit/components/lazy';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import type { ShownMnemonic } from './entry-guards';
import { MnemonicWordsComponent } from './mnemonic-words';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/mnemonics-backup': BackupQuery;
  }
}

/** Shows a phrase, for the user to write down. */
@Component({
  selector: 'w-mnemonics-backup-page',
  imports: [ActionButtonComponent, LazyDirective, MnemonicWordsComponent, PAGE_KIT, SecretViewComponent],
  template: `
    <common-page headerTitle="" contentSafeArea [contentFooterArea]="false">
      <w-secret-view
        heading="Backup Mnemonic"
        i18n-heading="@@backup.title"
        caption="Your Mnemonic"
        i18n-caption="@@backup.yours"
        note="This is your mnemonic.Get the mnemonic to own the wallet asset! Please write it down on paper and keep it in a safe place."
        i18n-note="@@backup.note"
      >
        <p class="text-title mb-2 text-sm font-medium wrap-anywhere">{{ owner }}</p>
        <w-mnemonic-words [words]="mnemonicArr">
          @for (word of mnemonicArr; track $index) {
            <span class="bg-env-2 justify-start pl-[min(8vw-23px,8px)]"
              ><small class="w-[2ch] shrink-0 text-end tabular-nums">{{ $index + 1 }}</small> {{ word }}</span
            >
          }
        </w-mnemonic-words>
        <div #end wLazy [debunceTime]="0" class="h-px" (lazyStateChange)="isSeenWhole = true"></div>
      </w-secret-view>
      <button footer wAction="text" isSecret [wClickToCopy]="mnemonicString" i18n="@@backup.copy">
        Copy The Mnemonic
      </button>
      <button footer wAction i18n="@@backup.done" (click)="confirmClick()">Confirm Backed Up</button>
    </common-page>
  `,
})
export class MnemonicsBackupPage extends SecretPage {
  /** The phrase of a stored wallet; missing for a new one. */
  @PageBase.QueryParam('mnemonicString') private readonly storedPhrase: string = '';
  @PageBase.QueryParam('name') private readonly name: string = '';
  @PageBase.QueryParam('chain') private readonly chain: string = '';
  /**
   * The same phrase in two forms: the text is what the copy button takes, and the list below is
   * what the template numbers and the quiz receives.
   */
  @PageBase.State() protected mnemonicString = '';
  @PageBase.State() protected mnemonicArr: readonly string[] = [];
  /**
   * Compared with the text 'true' when the quiz is opened, so a missing value counts as false.
   */
  @PageBase.QueryParam('export') protected export?: string;
  /** Whether the last word has been on the screen. */
  @PageBase.State() protected isSeenWhole = false;
  private readonly end = viewChild.required<ElementRef<HTMLElement>>('end');

  /** The wallet's name, for the user to write down with the phrase: other wallets may have other phrases. */
  protected get owner(): string {
    // The parts between colons name the placeholders for translators and are not shown. With the
    // chain "ETH" and the name "Savings" the result is "ETH: Savings"; without a chain it is
    // "Identity Wallet: Savings".
    const { chain, name } = this;
    return chain
      ? $localize`:@@backup.chainWallet:${chain}:chain:: ${name}:name:`
      : $localize`:@@backup.identityWallet:Identity Wallet: ${name}:name:`;
  }

  protected override isOnlyCopy(): boolean {
    // Looks at the query and not at mnemonicString, which is filled for new and stored wallets
    // alike.
    return !this.storedPhrase;
  }

  @PageBase.OnInit()
  protected initMnemonicArr(): void {
    // The key must be the one under which the route lists its resolver. The cast is unchecked, so
    // a change to what the resolver returns has to be made here too.
    const { mnemonicString, mnemonicArr } = this.resolveData['mnemonic'] as ShownMnemonic;
    this.mnemonicString = mnemonicString;
    this.mnemonicArr = mnemonicArr;
  }

  /** Goes on to the quiz. If the last word has not been on the screen yet, only scrolls to it. */
  protected confirmClick(): void {
    // If the whole phrase fits on the screen, the flag is set without scrolling and the first tap
    // goes on. Otherwise the first tap scrolls to the end, which sets the flag, and the next tap
    // goes on.
    if (!this.isSeenWhole) {
      this.end().nativeElement.scrollIntoView({ block: 'end', behavior: 'smooth' });
      return;
    }
    // The original query travels along, because the quiz page needs its other fields to finish the
    // backup. The word list comes last, so it replaces any list that the query already had.
    const query = { ...this.nav.getQueryParams(), mnemonicArr: this.mnemonicArr };
    void this.nav.routeTo('wallet/mnemonic/mnemonic-confirm-backup', query, this.export === 'true');
  }
}
