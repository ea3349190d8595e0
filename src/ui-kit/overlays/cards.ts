/*
 * Builds the usual dialog from a frame, a text paragraph and a footer with one or two buttons,
 * nested in each other by the caller's template. The frame puts content marked with the `footer`
 * attribute at the bottom and everything else in its body. A footer injects the card around it and
 * passes the clicked button's value to the card's `returnValue$`, so it needs no output of its
 * own. Captions fall back to injected messages, and button classes to the table of themes.
 */
import { Component, inject, InjectionToken, input, Output, ViewEncapsulation } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { ColorPipe } from '#ui-kit/theme/colors';

/**
 * The content of a dialog: a title, the text, and a footer with the buttons. By default, the answer closes the dialog.
 */
@Component({
  selector: 'common-card',
  exportAs: 'card',
  imports: [ColorPipe],
  encapsulation: ViewEncapsulation.None,
  styleUrl: './cards.css',
  template: `
    @if (headerTitle()) {
      <h2 class="card-title text-balance" [style.color]="titleColor() | color">{{ headerTitle() }}</h2>
    }
    <div class="card-body" [class]="bodyClass()"><ng-content /></div>
    <div class="card-footer" [class]="footerClass()"><ng-content select="[footer]" /></div>
  `,
})
export class CommonCardComponent extends PageBase {
  /**
   * Undefined or empty leaves out the heading, and with it the title that `OpenedOverlay` would
   * read into the label for screen readers.
   */
  readonly headerTitle = input<string>();
  readonly titleColor = input('title');
  readonly bodyClass = input('');
  readonly footerClass = input('');

  @Output() readonly returnValue$ = new ReturnValueSubject<unknown>();
}

const ALIGNMENTS: Record<string, string> = {
  left: 'text-left',
  right: 'text-right',
  center: 'text-center text-balance',
};

/**
 * `OpenedOverlay` finds this element by its tag name when it collects the label for screen
 * readers, so a new selector must be changed there too.
 */
@Component({
  selector: 'common-card-text-body',
  template: `
    <p class="wrap-anywhere whitespace-pre-line" [class]="align()" [class.text-error]="theme() === 'error'">
      <ng-content />
    </p>
  `,
})
export class CommonCardTextBodyComponent {
  readonly theme = input<string>();
  /** "left", "right", "center" or a class. */
  readonly align = input(ALIGNMENTS['center'], {
    // "left" becomes "text-left", undefined is treated as "center", and an unknown word such as
    // "mt-2" passes through as a class. Angular does not transform the initial value, which is why
    // that is already looked up.
    transform: (align: string | undefined) => ALIGNMENTS[align ?? 'center'] ?? align,
  });
}

/** The default texts of the buttons. */
export const CONFIRM_MESSAGE = new InjectionToken('confirm-message', {
  providedIn: 'root',
  // Runs at the first injection and not when the module loads, so translations loaded at runtime
  // must be there by then.
  factory: () => ({
    cancelText: $localize`:@@dialog.cancel:Cancel`,
    confirmText: $localize`:@@dialog.confirm:Confirm`,
  }),
});
export const TIP_MESSAGE = new InjectionToken('tip-message', {
  providedIn: 'root',
  factory: () => ({ buttonText: $localize`:@@dialog.ok:Ok` }),
});

/** Classes of the buttons, by the theme of their footer. */
const LOOKS: Record<string, { confirm?: string; cancel?: string; tip?: string } | undefined> = {
  primary: { confirm: 'bg-title text-white', cancel: 'border-title', tip: 'border-title' },
  normal: { confirm: 'rounded-full bg-title text-white', cancel: 'rounded-full border-title' },
  'primary-2': { confirm: 'bg-title text-white' },
  // Where confirming can do harm, the other button is the prominent one.
  warn: { confirm: 'border-error text-error', cancel: 'bg-title text-white' },
  error: { confirm: 'border-error text-error', cancel: 'bg-title text-white' },
};

@Component({
  selector: 'common-confirm-footer',
  imports: [RippleButtonDirective],
  host: { '[class.joined]': 'btnClass()' },
  template: `
    <button
      voRippleButton
      [class]="btnClass() ?? cancelBtnClass() ?? look?.cancel"
      (click)="card.returnValue$.finally(cancelValue())"
    >
      {{ cancelText() ?? message.cancelText }}
    </button>
    <button
      voRippleButton
      [class]="
        confirmDisabled() ? 'bg-line text-title/75' : (btnClass() ?? confirmBtnClass() ?? look?.confirm)
      "
      [disabled]="confirmDisabled()"
      (click)="card.returnValue$.finally(confirmValue())"
    >
      {{ confirmText() ?? message.confirmText }}
    </button>
  `,
})
export class CommonConfirmFooterComponent {
  readonly cancelText = input<string>();
  readonly confirmText = input<string>();
  /**
   * False can be told from undefined, the answer of an overlay that closes without one.
   */
  readonly cancelValue = input<unknown>(false);
  readonly confirmValue = input<unknown>(true);
  readonly theme = input<string>();
  /** A class for both buttons, except a disabled one. Also removes the gap between them. */
  readonly btnClass = input<string>();
  /**
   * Used only while `btnClass` is undefined; an empty string there still wins.
   */
  readonly cancelBtnClass = input<string>();
  readonly confirmBtnClass = input<string>();
  /**
   * Replaces every other class of the confirm button by the grey look, even `btnClass`; cancelling
   * stays possible.
   */
  readonly confirmDisabled = input(false);

  /**
   * Required: a footer outside a `common-card` fails when it is created.
   */
  protected readonly card = inject(CommonCardComponent);
  protected readonly message = inject(CONFIRM_MESSAGE);

  /**
   * No theme means "primary"; an unknown one gives undefined, and the buttons then get no class
   * from the table.
   */
  protected get look() {
    return LOOKS[this.theme() ?? 'primary'];
  }
}

@Component({
  selector: 'common-card-tip-footer',
  imports: [RippleButtonDirective],
  template: `
    <button voRippleButton [class]="btnClass() ?? look?.tip" (click)="card.returnValue$.finally(true)">
      {{ buttonText() ?? message.buttonText }}
    </button>
  `,
})
export class CommonCardTipFooterComponent {
  readonly buttonText = input<string>();
  readonly theme = input<string>();
  readonly btnClass = input<string>();

  protected readonly card = inject(CommonCardComponent);
  protected readonly message = inject(TIP_MESSAGE);

  /**
   * Only "primary" has a `tip` entry, so with "warn", for example, the button's class comes from
   * `btnClass` alone.
   */
  protected get look() {
    return LOOKS[this.theme() ?? 'primary'];
  }
}
