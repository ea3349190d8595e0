import { CdkConnectedOverlay, type ConnectedPosition } from '@angular/cdk/overlay';
import {
  ChangeDetectorRef,
  Component,
  effect,
  ElementRef,
  inject,
  input,
  model,
  signal,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { AbstractControl } from '@angular/forms';
import { skip } from 'rxjs';
import { FadeInDirective } from './animations';
import { NavController } from './navigation';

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
      [cdkConnectedOverlayOpen]="open() && !isCovered()"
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

  /** The tip lies over all pages, but belongs to one. */
  protected readonly isCovered = signal(false);

  constructor() {
    const view = inject(ChangeDetectorRef);
    inject(NavController)
      .isNavigating$.pipe(skip(1), takeUntilDestroyed())
      .subscribe((isNavigating) => {
        this.isCovered.set(isNavigating || !this.origin.nativeElement.isConnected);
        view.detectChanges(); // a covered page is not drawn any more
      });
    effect((onCleanup) => {
      const statuses = this.tipControl()?.statusChanges.subscribe((status) => {
        if (status === 'INVALID' || status === 'VALID') this.open.set(status === 'INVALID');
      });
      onCleanup(() => statuses?.unsubscribe());
    });
  }
}
