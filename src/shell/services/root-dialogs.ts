import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject, Injectable, Injector, signal, type Type } from '@angular/core';
import {
  NamedDialogs,
  type ConfirmDialogInput,
  type DialogOpenOptions,
  type PromptDialogInput,
  type TipDialogInput,
} from '#shell/framework/dialogs';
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
    // These three must open without a network, too.
    tip: (options) => this.overlays.open('dialog', TipDialog, options).answer,
    confirm: (options) => this.overlays.open('dialog', ConfirmDialog, options).answer,
    input: (options) => this.overlays.open('dialog', PromptDialog, options).answer,

    checkVersionUpgrade: () => this.injector.get(VersionUpgradeService).offerUpgrade(),
    identityVerification: async (options) =>
      this.show((await import('./identity-verification')).IdentityVerificationPage, options),
    activityRechargeInvite: async (options) =>
      this.show((await import('./recharge-dialog')).RechargeDialogComponent, options),
  };

  override async openDialogByName(name: string, options?: DialogOpenOptions): Promise<unknown> {
    const open = this.dialogs[name];
    if (!open) throw new Error(`no dialog is named "${name}"`);
    return open(options);
  }

  private show(page: Type<unknown>, options?: DialogOpenOptions): void {
    this.overlays.open('dialog', page, options);
  }
}

/** The caller's looks of the buttons. */
interface ButtonClasses {
  readonly confirmBtnClass?: string;
  readonly cancelBtnClass?: string;
}

@Component({
  selector: 'w-tip-dialog',
  imports: [CommonCardComponent, CommonCardTextBodyComponent, CommonCardTipFooterComponent],
  template: `
    <common-card [headerTitle]="input.headerTitle">
      <common-card-text-body [theme]="input.bodyTheme" [align]="input.bodyAlign">
        {{ input.bodyMessage }}
      </common-card-text-body>
      <common-card-tip-footer
        footer
        [theme]="input.footerTheme"
        [buttonText]="input.buttonText"
        [btnClass]="input.confirmBtnClass"
      />
    </common-card>
  `,
})
class TipDialog {
  protected readonly input = inject<TipDialogInput & ButtonClasses>(DIALOG_DATA);
}

@Component({
  selector: 'w-confirm-dialog',
  imports: [CommonCardComponent, CommonCardTextBodyComponent, CommonConfirmFooterComponent],
  template: `
    <common-card [headerTitle]="input.headerTitle">
      <common-card-text-body [theme]="input.bodyTheme" [align]="input.bodyAlign">
        {{ input.bodyMessage }}
      </common-card-text-body>
      <common-confirm-footer
        footer
        [theme]="input.footerTheme"
        [cancelText]="input.cancelText"
        [confirmText]="input.confirmText"
        [cancelBtnClass]="input.cancelBtnClass"
        [confirmBtnClass]="input.confirmBtnClass"
      />
    </common-card>
  `,
})
class ConfirmDialog {
  protected readonly input = inject<ConfirmDialogInput & ButtonClasses>(DIALOG_DATA);
}

@Component({
  selector: 'w-prompt-dialog',
  imports: [CommonCardComponent, CommonConfirmFooterComponent, IconComponent, RippleButtonDirective],
  template: `
    <common-card #card="card" [headerTitle]="input.headerTitle">
      <div class="border-line focus-within:border-title flex h-12 items-center rounded-xl border">
        <input
          #field
          class="h-full min-w-0 flex-1 px-4 outline-none"
          autocomplete="off"
          autocapitalize="off"
          enterkeyhint="done"
          [type]="isVisible() ? 'text' : (input.type ?? 'text')"
          [placeholder]="input.placeholder ?? defaultPlaceholder"
          [attr.aria-label]="input.headerTitle"
          [value]="text()"
          (input)="text.set(field.value)"
          (keydown.enter)="card.returnValue$.return(text())"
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
      </div>
      <common-confirm-footer
        footer
        [theme]="input.footerTheme"
        [cancelText]="input.cancelText"
        [confirmText]="input.confirmText"
        [cancelBtnClass]="input.cancelBtnClass"
        [confirmBtnClass]="input.confirmBtnClass"
        [cancelValue]="null"
        [confirmValue]="text()"
      />
    </common-card>
  `,
})
class PromptDialog {
  protected readonly input = inject<PromptDialogInput & ButtonClasses>(DIALOG_DATA);
  protected readonly defaultPlaceholder = $localize`:@@dialog.placeholder:Please enter here`;
  protected readonly text = signal(this.input.value ?? '');
  protected readonly isVisible = signal(this.input.view_password ?? false);
}
