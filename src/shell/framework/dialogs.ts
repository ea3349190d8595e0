import { inject, Injectable, Injector } from '@angular/core';

export interface DialogOpenOptions {
  input?: unknown;
  panelClass?: string;
  autoFocus?: boolean | string;
  restoreFocus?: boolean;
  /** Whether the backdrop, the escape key and the back button leave the dialog open. */
  disableClose?: boolean;
  /** Whether the dialog is only as high as its content. */
  notHFull?: boolean;
  /** Whether the dialog may open over the lock, instead of waiting until the app is unlocked. */
  overLock?: boolean;
}

/**
 * Opens dialogs by name. The app provides `RootDialogs` for this class, because a file of this layer cannot import it.
 */
export abstract class NamedDialogs {
  /** Opens a dialog. If it is a question, returns the answer, or undefined if the user dismissed it. */
  abstract openDialogByName(name: string, options?: DialogOpenOptions): Promise<unknown>;
}

export interface TipDialogInput {
  headerTitle?: string;
  bodyMessage?: string;
  bodyTheme?: string;
  bodyAlign?: string;
  footerTheme?: string;
  buttonText?: string;
}

export interface ConfirmDialogInput extends Omit<TipDialogInput, 'buttonText'> {
  cancelText?: string;
  confirmText?: string;
}

export interface PromptDialogInput {
  headerTitle?: string;
  placeholder?: string;
  type?: string;
  value?: string;
  view_password?: boolean;
  footerTheme?: string;
  cancelText?: string;
  confirmText?: string;
}

const OUTLINED = { confirmBtnClass: '!border-title border-tiny text-title' };
const FILLED = { confirmBtnClass: 'bg-title text-white', cancelBtnClass: '!border-title text-title' };
/** Themes for questions to which a "yes" can do harm. The footer then makes the other button the prominent one. */
const DESTROYING: readonly (string | undefined)[] = ['warn', 'error'];

/** The three questions that every page and service may put to the user. */
@Injectable({ providedIn: 'root' })
export class StandardDialogs {
  private readonly injector = inject(Injector);

  async alert(input: TipDialogInput, options?: DialogOpenOptions): Promise<void> {
    await this.open('tip', { ...input, ...OUTLINED }, options);
  }

  async confirm(input: ConfirmDialogInput, options?: DialogOpenOptions): Promise<boolean> {
    const look = DESTROYING.includes(input.footerTheme) ? input : { ...input, ...FILLED };
    return (await this.open('confirm', look, options)) === true;
  }

  /** Asks for a text. Returns null if the user cancelled. */
  async prompt(input: PromptDialogInput, options?: DialogOpenOptions): Promise<string | null> {
    const answer = await this.open('input', { ...input, ...FILLED }, options);
    return typeof answer === 'string' ? answer : null;
  }

  private open(name: string, input: object, options?: DialogOpenOptions): Promise<unknown> {
    return this.injector.get(NamedDialogs).openDialogByName(name, { ...options, input });
  }
}
