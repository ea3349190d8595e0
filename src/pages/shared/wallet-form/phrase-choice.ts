import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject, Injectable, Output } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { Overlays } from '#ui-kit/overlays/overlays';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { readPhrase } from '#wallet/keys/read-phrase';

interface Reading {
  readonly phrase: string;
  /** The part of the phrase that shows how it differs from the others. */
  readonly excerpt: string;
  readonly address: string;
}

/** Finds out which phrase the user means with a typed text. */
@Injectable({ providedIn: 'root' })
export class PhraseChoice {
  private readonly chains = inject(ChainService);
  private readonly overlays = inject(Overlays);

  /**
   * Returns the phrase that opens the user's wallet on the chain. If the text could mean several phrases, or looks like
   * a mistyped one, the user decides. Undefined if they go back to the text.
   */
  async choose(text: string, chain: CHAIN_NAME): Promise<string | undefined> {
    const { phrase, isExact, problem, others } = await readPhrase(text);
    const typed = isExact ? phrase! : text.trim();
    // The phrase comes first: users who type numbers or line breaks between its words rarely mean them as a part of it.
    const phrases = [...new Set([phrase ?? typed, typed, ...others])];
    if (phrases.length === 1 && problem !== 'mistyped') return typed;
    const { coinId } = this.chains.getChainInfo(chain);
    const addresses = await Promise.all(
      phrases.map((one) => this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, one)),
    );
    const excerpts = excerptsOf(phrases);
    const input = phrases.map((one, i): Reading => ({
      phrase: one,
      excerpt: excerpts[i],
      address: addresses[i].address,
    }));
    const sheet = await this.overlays.openUnlocked('bottom-sheet', PhraseChoicePage, { input });
    return (await sheet.answer) as string | undefined;
  }

  /**
   * Like `choose`, for text that must be a phrase; returns undefined for other text. First writes the phrase as in the
   * word list, so that only the Chinese script may be left to ask about.
   */
  async chooseScript(text: string, chain: CHAIN_NAME): Promise<string | undefined> {
    const { phrase } = await readPhrase(text);
    return phrase && this.choose(phrase, chain);
  }
}

/**
 * Phrases that differ within this many characters are shown from the start, others usually from the first different
 * word.
 */
const SEEN_AT_ONCE = 16;

function excerptsOf(phrases: readonly string[]): string[] {
  const lines = phrases.map((phrase) => phrase.replaceAll('\n', ' '));
  const [first] = lines;
  let same = 0;
  while (same < first.length && lines.every((line) => line[same] === first[same])) same++;
  const isSeen = same < SEEN_AT_ONCE || same === first.length;
  const start = isSeen ? 0 : first.lastIndexOf(' ', same - 1) + 1;
  return phrases.map((phrase) => (start ? '… ' : '') + phrase.slice(start).replaceAll('\n', '↵'));
}

@Component({
  selector: 'w-phrase-choice-page',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <common-page contentSafeArea contentClass="pb-8" [headerTitle]="title">
      <p class="text-text text-sm">{{ text }}</p>
      <ul class="mt-2">
        @for (reading of readings; track reading.phrase) {
          <li class="border-line not-last:border-b">
            <button
              voRippleButton
              class="flex w-full items-center gap-3 py-3 text-start"
              [attr.aria-current]="$first"
              (click)="returnValue$.return(reading.phrase)"
            >
              <span class="min-w-0 flex-1">
                <b class="block truncate font-medium whitespace-pre">{{ reading.excerpt }}</b>
                <span class="text-text block text-sm" [voBreakEvenly]="reading.address"></span>
              </span>
              @if ($first && readings.length > 1) {
                <ky-icon class="text-xl" name="language-selected" />
              }
            </button>
          </li>
        }
      </ul>
    </common-page>
  `,
})
class PhraseChoicePage extends PageBase {
  /** The most likely one comes first. */
  protected readonly readings = inject<readonly Reading[]>(DIALOG_DATA);
  @Output() readonly returnValue$ = new ReturnValueSubject<string>();

  protected readonly title =
    this.readings.length > 1
      ? $localize`:@@walletForm.whichMnemonic:Which one is your mnemonic?`
      : $localize`:@@walletForm.isMnemonic:Is this your mnemonic?`;
  protected readonly text =
    this.readings.length > 1
      ? $localize`:@@walletForm.lookAlike:They look alike, but each belongs to a different wallet.`
      : $localize`:@@walletForm.mayBeWrong:A word may be wrong or missing. If so, you would import a different, empty wallet.`;
}
