import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject, Injectable, Injector, signal, type Type } from '@angular/core';
import {
  NamedDialogs,
  type ConfirmDialogInput,
  type DialogOpenOptions,
  type PromptDialogInput,
  type TipDialogInput,
} from '#shell/framework/dialogs';
import { NavController } from '#shell/framework/navigation';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';
import {
  CommonCardComponent,
  CommonCardTextBodyComponent,
  CommonCardTipFooterComponent,
  CommonConfirmFooterComponent,
} from '#ui-kit/overlays/cards';
import { Overlays } from '#ui-kit/overlays/overlays';
import { VersionUpgradeService } from './version-upgrade';

/** The dialogs that pages and services open by name. */
@Injectable({ providedIn: 'root' })
export class RootDialogs extends NamedDialogs {
  private readonly overlays = inject(Overlays);
  private readonly injector = inject(Injector);

  private readonly dialogs: Record<string, (options?: DialogOpenOptions) => Promise<unknown>> = {
    tip: (options) => this.ask('tip', options),
    confirm: (options) => this.ask('confirm', options),
    input: (options) => this.ask('input', options),
    checkVersionUpgrade: () => this.injector.get(VersionUpgradeService).offerUpgrade(),
    identityVerification: async (options) => {
      const { IdentityVerificationPage } = await import('./identity-verification');
      await this.injector.get(NavController).arrival(); // a navigation closes every dialog
      return this.show(IdentityVerificationPage, options);
    },
    activityRechargeInvite: async (options) =>
      this.show((await import('./recharge-dialog')).RechargeDialogComponent, options),
  };

  override async openDialogByName(name: string, options?: DialogOpenOptions): Promise<unknown> {
    const open = this.dialogs[name];
    if (!open) throw new Error(`no dialog is named "${name}"`);
    return open(options);
  }

  private async ask(question: Question, options?: DialogOpenOptions): Promise<unknown> {
    const input = { ...(options?.input as object), question };
    return (await this.overlays.openUnlocked('dialog', QuestionDialog, { ...options, input })).answer;
  }

  /** Opens a dialog that gives no answer. Resolves when it has closed. */
  private async show(page: Type<unknown>, options?: DialogOpenOptions): Promise<unknown> {
    return (await this.overlays.openUnlocked('dialog', page, options)).closed;
  }
}

type Question = 'tip' | 'confirm' | 'input';

interface QuestionInput extends TipDialogInput, ConfirmDialogInput, PromptDialogInput {
  readonly question: Question;
  readonly confirmBtnClass?: string;
  readonly cancelBtnClass?: string;
}

/** A message with one button or two, or a field to fill in. */
@Component({
  selector: 'w-question-dialog',
  imports: [
    CommonCardComponent,
    CommonCardTextBodyComponent,
    CommonCardTipFooterComponent,
    CommonConfirmFooterComponent,
    IconComponent,
    RippleButtonDirective,
  ],
  template: `
    <common-card #card="card" [headerTitle]="input.headerTitle">
      @if (isPrompt) {
        <form
          class="border-line focus-within:border-title flex min-h-12 items-center rounded-xl border"
          (submit)="$event.preventDefault(); card.returnValue$.return(text())"
        >
          <input
            #field
            class="min-w-0 flex-1 self-stretch pl-4 outline-none placeholder:text-[min(1em,3.9vw)]"
            autocomplete="off"
            autocapitalize="off"
            autocorrect="off"
            enterkeyhint="done"
            [type]="isVisible() ? 'text' : (input.type ?? 'text')"
            [placeholder]="input.placeholder ?? defaultPlaceholder"
            [attr.aria-label]="input.headerTitle"
            [value]="text()"
            (input)="text.set(field.value)"
          />
          @if (input.type === 'password') {
            <button
              voRippleButton
              mode="icon"
              class="text-text size-11 text-xl"
              aria-label="Show the text"
              i18n-aria-label="@@dialog.showPassword"
              [attr.aria-pressed]="isVisible()"
              (click)="isVisible.set(!isVisible())"
            >
              <ky-icon [name]="isVisible() ? 'visible' : 'hidden'" />
            </button>
          }
        </form>
      } @else {
        <common-card-text-body [theme]="input.bodyTheme" [align]="input.bodyAlign">
          {{ input.bodyMessage }}
        </common-card-text-body>
      }
      @if (input.question === 'tip') {
        <common-card-tip-footer
          footer
          [theme]="input.footerTheme"
          [buttonText]="input.buttonText"
          [btnClass]="input.confirmBtnClass"
        />
      } @else {
        <common-confirm-footer
          footer
          [theme]="input.footerTheme"
          [cancelText]="input.cancelText"
          [confirmText]="input.confirmText"
          [cancelBtnClass]="input.cancelBtnClass"
          [confirmBtnClass]="input.confirmBtnClass"
          [cancelValue]="isPrompt ? null : false"
          [confirmValue]="isPrompt ? text() : true"
        />
      }
    </common-card>
  `,
})
class QuestionDialog {
  protected readonly input = inject<QuestionInput>(DIALOG_DATA);
  protected readonly isPrompt = this.input.question === 'input';
  protected readonly defaultPlaceholder = $localize`:@@dialog.placeholder:Please enter here`;
  protected readonly text = signal(this.input.value ?? '');
  protected readonly isVisible = signal(this.input.view_password ?? false);
}
