import { CdkConnectedOverlay, type ConnectedPosition } from '@angular/cdk/overlay';
import { Component, effect, ElementRef, inject, input, model } from '@angular/core';
import type { AbstractControl } from '@angular/forms';
import { FadeInDirective } from './animations';

/** A tip that drops from the top of the page while a form control is invalid, or while the page says so. */
@Component({
  selector: 'w-form-validation-top-tips',
  imports: [CdkConnectedOverlay, FadeInDirective],
  host: { class: 'block' },
  template: `
    <ng-template
      cdkConnectedOverlay
      cdkConnectedOverlayPanelClass="w-full"
      [cdkConnectedOverlayOrigin]="origin"
      [cdkConnectedOverlayPositions]="positions"
      [cdkConnectedOverlayOpen]="open()"
    >
      <p
        fadeInDown
        role="alert"
        class="mx-auto w-full max-w-screen-sm rounded-b-lg py-2 text-sm text-white"
        style="
          margin-top: var(--page-safe-area-inset-top);
          padding-left: var(--page-safe-area-inset-left);
          padding-right: var(--page-safe-area-inset-right);
        "
        [class]="backgroundClass()"
      >
        {{ tips() }}
      </p>
    </ng-template>
  `,
})
export class FormValidationTopTipsComponent {
  readonly tips = input('');
  readonly backgroundClass = input('bg-error');
  readonly open = model(false);
  readonly tipControl = input<AbstractControl>();

  protected readonly origin = inject<ElementRef<HTMLElement>>(ElementRef);
  protected readonly positions: ConnectedPosition[] = [
    { originX: 'start', originY: 'top', overlayX: 'start', overlayY: 'top' },
  ];

  constructor() {
    effect((onCleanup) => {
      const statuses = this.tipControl()?.statusChanges.subscribe((status) => {
        if (status === 'INVALID' || status === 'VALID') this.open.set(status === 'INVALID');
      });
      onCleanup(() => statuses?.unsubscribe());
    });
  }
}
