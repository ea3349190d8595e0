import { CdkDialogContainer, Dialog, DialogRef, type DialogConfig } from '@angular/cdk/dialog';
import { hasModifierKey } from '@angular/cdk/keycodes';
import { CdkPortalOutlet } from '@angular/cdk/portal';
import {
  afterNextRender,
  Component,
  inject,
  Injectable,
  ViewEncapsulation,
  type TemplateRef,
  type Type,
} from '@angular/core';
import { firstValueFrom } from 'rxjs';
import {
  AnimationTiming,
  catchSecondTap,
  prefersReducedMotion,
  PageTransitionTiming,
} from '#shell/framework/animations';
import { raiseToasts } from '#shell/device/feedback';
import type { PageBase } from '#shell/framework/bases';
import type { DialogOpenOptions } from '#shell/framework/dialogs';
import { addLifecycleHooks } from '#shell/framework/lifecycle';
import { NavController } from '#shell/framework/navigation';
import { OpenOverlays, type OverlayKind } from '#shell/framework/overlays';
import { PageBridgeDirective, type ReturningPage } from '#shell/framework/page-results';
import { PromiseOut } from '#toolkit/deferred';
import { EnvKeyboardDirective } from '#ui-kit/directives/scrolling';
import { IN_BOTTOM_SHEET } from '#ui-kit/page/page-frame';
import { StatusBarStyleStack } from '#ui-kit/page/status-bar-styles';

export interface OverlayOptions extends DialogOpenOptions {
  /** Whether the overlay closes once the `returnValue$` of every page inside has completed; by default it does. */
  readonly autoCloseAfterReturn?: boolean;
}

/** The position or size from which each kind of overlay enters, and to which it leaves. */
const AWAY: Record<OverlayKind, Keyframe> = {
  dialog: { opacity: 0, transform: 'scale(0.92)' },
  'bottom-sheet': { transform: 'translateY(100%)' },
  'side-sheet': { transform: 'translateX(110%)' },
};

/** Opens dialogs and sheets. */
@Injectable({ providedIn: 'root' })
export class Overlays {
  private readonly dialog = inject(Dialog);
  private readonly openOverlays = inject(OpenOverlays);
  private readonly nav = inject(NavController);

  /** Opens an overlay. If the app is locked, first waits until the owner has unlocked it, unless `overLock` is set. */
  async openUnlocked(
    kind: OverlayKind,
    content: Type<unknown>,
    options: OverlayOptions = {},
  ): Promise<OpenedOverlay> {
    while (this.nav.unlocked && !options.overLock) await this.nav.unlocked;
    return this.open(kind, content, options);
  }

  /**
   * Opens a template, or a component that can inject `options.input` as `DIALOG_DATA`. Throws if a sheet of the same
   * kind is open.
   */
  open(
    kind: OverlayKind,
    content: Type<unknown> | TemplateRef<unknown>,
    options: OverlayOptions = {},
  ): OpenedOverlay {
    if (kind !== 'dialog' && this.openOverlays.has(kind))
      throw new Error(`a ${kind.replace('-', ' ')} already exists!`);
    const config: OverlayConfig = {
      kind,
      options,
      data: options.input,
      container: OpenedOverlay,
      providers: (_dialog, _config, overlay) => [
        { provide: OpenedOverlay, useValue: overlay },
        { provide: PageBridgeDirective, useValue: (overlay as OpenedOverlay).bridge },
        { provide: IN_BOTTOM_SHEET, useValue: kind !== 'dialog' },
      ],
      // A field in focus would open the keyboard, which hides the choices of a sheet.
      autoFocus: options.autoFocus ?? (kind === 'dialog' ? 'first-tabbable' : 'dialog'),
      restoreFocus: options.restoreFocus ?? true,
      backdropClass: `cdk-overlay-${kind === 'side-sheet' ? 'transparent' : 'dark'}-backdrop`,
      // The CDK's own ways to close would skip the motion with which the surface leaves.
      disableClose: true,
      closeOnNavigation: false,
    };
    return this.dialog.open(content as Type<unknown>, config).containerInstance as OpenedOverlay;
  }
}

interface OverlayConfig extends Partial<DialogConfig<unknown, DialogRef>> {
  readonly kind: OverlayKind;
  readonly options: OverlayOptions;
}

/** An open dialog or sheet: the surface on which its content stands. The content may inject it, to close it. */
@Component({
  selector: 'vo-overlay',
  imports: [CdkPortalOutlet],
  hostDirectives: [EnvKeyboardDirective],
  encapsulation: ViewEncapsulation.None,
  styleUrl: './overlays.css',
  template: `
    <ng-template cdkPortalOutlet />
    @if (kind === 'bottom-sheet' && !disableClose) {
      <div class="grip" (pointerdown)="drag($event)"></div>
    }
  `,
  host: { '[class]': 'classes' },
})
export class OpenedOverlay extends CdkDialogContainer<DialogConfig & OverlayConfig> {
  readonly kind = this._config.kind;
  readonly disableClose = this._config.options.disableClose === true;
  protected readonly classes = [
    this.kind,
    this.kind === 'dialog' && !this._config.options.notHFull ? 'h-full' : '',
    this._config.options.panelClass,
  ].join(' ');
  private isClosing = false;

  /** Pages inside the overlay register here. */
  readonly bridge = new PageBridgeDirective();
  private readonly pages = new Set<object>();
  private readonly firstAnswer = new PromiseOut<unknown>();
  /** The first value that a page inside returns, or undefined if the overlay closes without an answer. */
  readonly answer = this.firstAnswer.promise;

  private readonly dialogs = inject(Dialog);
  private readonly dialog = inject(DialogRef);
  /** Resolves when the overlay has left the screen. */
  readonly closed = firstValueFrom(this.dialog.closed);

  private readonly statusBar = inject(StatusBarStyleStack);
  private readonly leaveOpen = inject(OpenOverlays).add({
    kind: this.kind,
    disableClose: this.disableClose,
    close: () => this.close(),
  });

  constructor() {
    super();
    this.statusBar.push(this, 'Dark');
    this.bridge.instance$.subscribe((page) => this.follow(page as PageBase & ReturningPage));
    if (!this.disableClose) {
      this.dialog.backdropClick.subscribe(() => this.close());
      this.dialog.keydownEvents.subscribe((event) => {
        if (event.key === 'Escape' && !hasModifierKey(event)) this.close();
      });
    }
    const { ENTER_DURATION, ENTER_EASING } = this.kind === 'dialog' ? AnimationTiming : PageTransitionTiming;
    this.move({ ...AWAY[this.kind], offset: 0 }, { duration: ENTER_DURATION, easing: ENTER_EASING });
    afterNextRender(() => {
      catchSecondTap(this.dialog.overlayRef.hostElement);
      this.coverOthers();
      raiseToasts();
      // Screen readers read these texts when the overlay opens. Otherwise, they would read the buttons without the
      // question.
      const texts = this.element.querySelectorAll('h1, .card-title, common-card-text-body');
      this.element.ariaLabel = Array.from(texts, ({ textContent }) => textContent.trim()).join('. ');
    });
  }

  /** Moves the overlay off the screen, and then removes it. It accepts no more answers. */
  close(): void {
    if (this.isClosing) return;
    this.isClosing = true;
    this.leaveOpen();
    this.statusBar.pop(this);
    this.firstAnswer.resolve(undefined);
    this.element.inert = true;
    this.coverOthers();
    catchSecondTap(this.dialog.overlayRef.hostElement);
    this.dialog.overlayRef.detachBackdrop();
    const { LEAVE_DURATION: duration, LEAVE_EASING: easing } = AnimationTiming;
    this.move({ ...AWAY[this.kind], offset: 1 }, { duration, easing, fill: 'forwards' });
    setTimeout(() => this.dialog.close(), duration);
  }

  /** Lets users and screen readers reach only the overlay in front. */
  private coverOthers(): void {
    const open = this.dialogs.openDialogs
      .map(({ containerInstance }) => containerInstance as OpenedOverlay)
      .filter(({ isClosing }) => !isClosing);
    for (const overlay of open) overlay.element.inert = overlay !== open.at(-1);
  }

  private get element(): HTMLElement {
    return this._elementRef.nativeElement;
  }

  /** Animates the overlay from the key frame to its place, or back. */
  private move(frame: Keyframe, timing: KeyframeAnimationOptions): void {
    if (!prefersReducedMotion()) this.element.animate([frame], timing);
  }

  private follow(page: PageBase & ReturningPage): void {
    const { returnValue$ } = page;
    // When a page without answers is destroyed, its sheet closes, but a dialog stays open.
    if (!returnValue$ && this.kind === 'dialog') return;
    this.pages.add(page);
    const leave = () => {
      this.pages.delete(page);
      if (this.pages.size === 0 && this._config.options.autoCloseAfterReturn !== false) this.close();
    };
    if (returnValue$) returnValue$.subscribe({ next: this.firstAnswer.resolve, complete: leave });
    else addLifecycleHooks(page, 'ngOnDestroy', leave);
  }

  /**
   * Moves the sheet with the finger. Closes the sheet if the user pulls it down by a third of its height, or flicks it
   * down.
   */
  protected drag(down: PointerEvent): void {
    const grip = down.target as HTMLElement;
    let distance = 0;
    grip.setPointerCapture(down.pointerId);
    grip.onpointermove = ({ clientY }) => {
      distance = Math.max(clientY - down.clientY, 0);
      this.element.style.translate = `0 ${distance}px`;
    };
    grip.onlostpointercapture = ({ timeStamp }) => {
      grip.onpointermove = null;
      const speed = distance / (timeStamp - down.timeStamp);
      if (distance > this.element.offsetHeight / 3 || speed > 0.5) return this.close();
      const { ENTER_DURATION: duration, ENTER_EASING: easing } = AnimationTiming;
      this.move({ translate: this.element.style.translate, offset: 0 }, { duration, easing });
      this.element.style.translate = '';
    };
  }
}
