import { inject, Injectable, Injector } from '@angular/core';

export interface DialogOpenOptions<Input = unknown> {
  input?: Input;
  panelClass?: string;
  autoFocus?: boolean | string;
  restoreFocus?: boolean;
  /** Neither the backdrop, the escape key nor the back button closes the dialog. */
  disableClose?: boolean;
  notHFull?: boolean;
}

/** Named dialogs live in the kit, a floor higher: its service is provided under this class when the app starts. */
export abstract class NamedDialogs {
  abstract openDialogByName(name: string, options?: DialogOpenOptions): Promise<unknown>;
}

export interface AlertInput {
  headerTitle?: string;
  bodyMessage?: string;
  bodyTheme?: string;
  bodyAlign?: string;
  footerTheme?: string;
  buttonText?: string;
}
export interface ConfirmInput extends Omit<AlertInput, 'buttonText'> {
  confirmText?: string;
  cancelText?: string;
}
export interface PromptInput extends Pick<
  ConfirmInput,
  'headerTitle' | 'footerTheme' | 'confirmText' | 'cancelText'
> {
  placeholder?: string;
  type?: string;
  value?: string;
}

const filledAndOutlined = {
  confirmBtnClass: 'bg-title text-white',
  cancelBtnClass: '!border-title text-title',
};

/** The three questions that every page and service may put to the user. */
@Injectable({ providedIn: 'root' })
export class StandardDialogs {
  private readonly injector = inject(Injector);

  async alert(input: AlertInput, options?: DialogOpenOptions): Promise<void> {
    await this.open('tip', { ...input, confirmBtnClass: '!border-title border-tiny text-title' }, options);
  }

  confirm(input: ConfirmInput, options?: DialogOpenOptions): Promise<boolean> {
    return this.open('confirm', { ...input, ...filledAndOutlined }, options) as Promise<boolean>;
  }

  /** Null when the user cancelled. */
  prompt(input: PromptInput, options?: DialogOpenOptions): Promise<string | null> {
    return this.open('input', { ...input, ...filledAndOutlined }, options) as Promise<string | null>;
  }

  private open(name: string, input: object, options?: DialogOpenOptions): Promise<unknown> {
    return this.injector.get(NamedDialogs).openDialogByName(name, { ...options, input });
  }
}
