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
 * A page's large button. While its task runs it shows dots: `<button wAction [waitFor]="save.running">`. With a form,
 * `<button wAction [submits]="form">`, it is grey until that is complete; a tap then marks what is missing.
 */
@Component({
  selector: 'button[wAction]',
  imports: [LoadingWrapperComponent],
  hostDirectives: [RippleButtonDirective],
  template: `
    <vo-loading-wrapper loadingTheme="ellipsis" [waitFor]="waitFor()"><ng-content /></vo-loading-wrapper>
  `,
  host: {
    class: 'min-h-12 w-full rounded-2xl px-4 py-2 leading-tight font-medium text-balance transition-colors',
    '[class]': 'look',
    '[disabled]': 'disabled()',
    // Truly disabled, it would lose the focus, and with it the place of who listens to the page.
    '[attr.aria-disabled]': 'isIncomplete || !!waitFor() || null',
  },
})
export class ActionButtonComponent extends DirectiveBase {
  readonly wAction = input<keyof typeof LOOKS | ''>('');
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly waitFor = input<Promise<unknown>>();
  /** Held by the page as `State`, so that the button follows it. */
  readonly submits = input<AbstractControl>();

  constructor() {
    super();
    // Before the page hears of the tap.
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
