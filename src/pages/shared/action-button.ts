import { booleanAttribute, Component, computed, input } from '@angular/core';
import { LoadingWrapperComponent } from '#ui-kit/components/loading-wrapper';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';

const LOOKS = {
  filled: 'bg-title text-white',
  outlined: 'border-title text-title border',
  text: 'text-text',
} as const;

/** A page's large button. While its task runs it shows dots: `<button wAction [waitFor]="save.running">`. */
@Component({
  selector: 'button[wAction]',
  imports: [LoadingWrapperComponent],
  hostDirectives: [RippleButtonDirective],
  template: `
    <vo-loading-wrapper loadingTheme="ellipsis" [waitFor]="waitFor()"><ng-content /></vo-loading-wrapper>
  `,
  host: {
    class: 'min-h-12 w-full rounded-2xl px-4 font-medium transition-colors',
    '[class]': 'look()',
    '[disabled]': 'disabled() || !!waitFor()',
  },
})
export class ActionButtonComponent {
  readonly wAction = input<keyof typeof LOOKS | ''>('');
  readonly disabled = input(false, { transform: booleanAttribute });
  readonly waitFor = input<Promise<unknown>>();

  protected readonly look = computed(() =>
    this.disabled() ? 'bg-line text-title/75' : LOOKS[this.wAction() || 'filled'],
  );
}
