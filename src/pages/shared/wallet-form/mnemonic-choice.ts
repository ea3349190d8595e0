/*
 * Shows the chosen language and word count on two buttons, and one bottom sheet that either button
 * fills with its own options. Opening sets the sheet's title, list and open flag together; a tap
 * on an option goes to `getChange`, which puts it into the `mnemonicInfo` model and closes the
 * sheet. The parent gets the choice through that model; no phrase is made here.
 */
import { Component, model } from '@angular/core';
import type { MnemonicInfo } from '#pages/shared/backup-request';
import { ComponentBase } from '#shell/framework/bases';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';
import { CommonBottomSheetComponent } from '#ui-kit/overlays/openers';
import { CommonPageComponent } from '#ui-kit/page/page-frame';
import { MnemonicLanguage } from '#wallet/keys/mnemonic-service';

/**
 * `type` is also the name of the field in `MnemonicInfo` that the option sets. The template relies
 * on this when it compares `option.value` with `mnemonicInfo()[option.type]` to mark the current
 * choice.
 */
type MnemonicSheetOption =
  | { readonly type: 'language'; readonly text: string; readonly value: MnemonicLanguage }
  | { readonly type: 'length'; readonly text: string; readonly value: number };

/** Each name is written in its own language, so it is never translated. */
const LANGUAGES: readonly MnemonicSheetOption[] = [
  { type: 'language', text: 'English', value: MnemonicLanguage.english },
  { type: 'language', text: '中文（简体）', value: MnemonicLanguage.chineseSimplified },
  { type: 'language', text: '中文（繁體）', value: MnemonicLanguage.chineseTraditional },
];
const wordCount = (count: number) => $localize`:@@walletForm.words:${count}:count: words`;

/**
 * `text` must be the name that `LANGUAGES` gives to `language`: the button shows the one, while
 * the mark in the sheet depends on the other.
 */
export const DEFAULT_MNEMONIC: MnemonicInfo = {
  length: 12,
  language: MnemonicLanguage.english,
  text: 'English',
};

/** Lets the user choose the language and the length of a new phrase. Both choices share one sheet. */
@Component({
  selector: 'w-mnemonic-choice',
  imports: [CommonBottomSheetComponent, CommonPageComponent, IconComponent, RippleButtonDirective],
  template: `
    <p class="mb-2 font-medium" i18n="@@walletForm.mnemonic">Mnemonic</p>
    <div
      class="grid grid-cols-2 gap-3"
      role="group"
      aria-label="Mnemonic"
      i18n-aria-label="@@walletForm.mnemonic"
    >
      <button voRippleButton [class]="buttonClass" (click)="selectLanguage()">
        {{ mnemonicInfo().text }} <ky-icon class="text-subtext" name="expand" />
      </button>
      <button voRippleButton [class]="buttonClass" (click)="selectLength()">
        {{ wordCount(mnemonicInfo().length) }} <ky-icon class="text-subtext" name="expand" />
      </button>
    </div>

    <common-bottom-sheet
      [isOpen]="mnemonicBottomSheetInfo.open"
      (isOpenChange)="mnemonicBottomSheetInfo = { ...mnemonicBottomSheetInfo, open: $event }"
    >
      <ng-template>
        <common-page contentSafeArea contentClass="pb-8" [headerTitle]="mnemonicBottomSheetInfo.title">
          @for (option of mnemonicBottomSheetInfo.data; track option.value) {
            <button
              voRippleButton
              class="border-line flex min-h-13 w-full items-center justify-between not-last:border-b"
              (click)="getChange(option)"
            >
              {{ option.text }}
              @if (option.value === mnemonicInfo()[option.type]) {
                <ky-icon class="text-xl" name="language-selected" />
              }
            </button>
          }
        </common-page>
      </ng-template>
    </common-bottom-sheet>
  `,
  host: { class: 'block' },
})
export class MnemonicChoiceComponent extends ComponentBase {
  /**
   * Starts as the shared default object, so a change must replace the object, as `getChange` does,
   * and not write into it.
   */
  readonly mnemonicInfo = model(DEFAULT_MNEMONIC);
  /**
   * Closing changes `open` alone, so title and options stay as they are until the next opening.
   */
  @ComponentBase.State() protected mnemonicBottomSheetInfo = {
    title: '',
    data: LANGUAGES,
    open: false,
  };

  /**
   * Templates reach only members of the class, hence this reference to the module's function.
   */
  protected readonly wordCount = wordCount;
  protected readonly buttonClass =
    'border-line flex min-h-12 items-center justify-between gap-1 rounded-xl border px-3 text-left';

  protected selectLanguage(): void {
    this.mnemonicBottomSheetInfo = {
      title: $localize`:@@walletForm.chooseLanguage:Select mnemonic language`,
      data: LANGUAGES,
      open: true,
    };
  }

  protected selectLength(): void {
    // Text and value come from the same number, so 18 is shown as "18 words" and stored as 18.
    this.mnemonicBottomSheetInfo = {
      title: $localize`:@@walletForm.chooseLength:Select number of mnemonics`,
      data: [12, 15, 18, 21, 24, 36].map((value) => ({ type: 'length', text: wordCount(value), value })),
      open: true,
    };
  }

  protected getChange(option: MnemonicSheetOption): void {
    // Although taken apart, `type` and `value` stay linked for the compiler: the check below
    // narrows `value` to a number or a language.
    const { type, text, value } = option;
    // Changes one choice and keeps the other: picking 18 while English is set gives length 18,
    // still with English. `text` is copied for a language only, as "18 words" would otherwise
    // replace the language's name on the first button.
    this.mnemonicInfo.update((info) =>
      type === 'length' ? { ...info, length: value } : { ...info, language: value, text },
    );
    this.mnemonicBottomSheetInfo = { ...this.mnemonicBottomSheetInfo, open: false };
  }
}
