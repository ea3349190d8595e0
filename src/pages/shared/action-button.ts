import { afterNextRender, booleanAttribute, Component, input } from '@angular/core';
import type { AbstractControl } from '@angular/forms';
import { DirectiveBase } from '#shell/framework/bases';
import { LoadingWrapperComponent } from '#ui-kit/components/loading-wrapper';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';

const LOOKS = {
  filled: 'bg-title text-white',
  outlined: 'border-title text-title border',
  text: 'text-text',
} as const;

/**
 * A page's large button. It shows dots while its task runs: `<button wAction [waitFor]="save.running">`. With a form,
 * `<button wAction [submits]="form">`, it is grey until the form is valid, and a tap marks the wrong fields.
 */
@Component({
  selector: 'button[wAction]',
  imports: [LoadingWrapperComponent],
  hostDirectives: [RippleButtonDirective],
  template: `
    <vo-loading-wrapper loadingTheme="ellipsis" [waitFor]="waitFor()"><ng-content /></vo-loading-wrapper>
  `,
  host: {
    wAction: '', // for `isAtWork`: Angular sets no attribute for a bound `[wAction]`
    class: 'min-h-12 w-full rounded-2xl px-4 py-2 leading-tight font-medium text-balance transition-colors',
    '[class]': 'look',
    '[disabled]': 'disabled()',
    // A disabled button would lose the focus, and screen reader users their place.
    '[attr.aria-disabled]': 'isIncomplete || !!waitFor() || null',
  },
})
export class ActionButtonComponent extends DirectiveBase {
  readonly wAction = input<keyof typeof LOOKS | ''>('');
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly waitFor = input<Promise<unknown>>();
  /** The form. The page keeps it as `State`, so that the button is updated. */
  readonly submits = input<AbstractControl>();

  constructor() {
    super();
    // Capture the tap before the page's own handlers get it.
    this.hostElement.addEventListener('click', (tap) => this.check(tap), true);
  }

  protected get isIncomplete(): boolean {
    return this.submits()?.valid === false;
  }

  protected get look(): string {
    const isGrey = this.disabled() || this.isIncomplete;
    return isGrey ? 'bg-line text-title/75' : LOOKS[this.wAction() || 'filled'];
  }

  private check(tap: Event): void {
    if (!this.isIncomplete && !this.waitFor()) return;
    tap.stopImmediatePropagation();
    if (this.waitFor()) return;
    this.submits()!.markAllAsTouched();
    const page = this.hostElement.closest('common-page');
    afterNextRender(() => page?.querySelector<HTMLElement>('[aria-invalid=true]')?.focus(), {
      injector: this.injector,
    });
  }
}
