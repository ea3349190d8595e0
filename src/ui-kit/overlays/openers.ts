import { Component, contentChild, Directive, effect, input, output, TemplateRef } from '@angular/core';
import { ComponentBase } from '#shell/framework/bases';
import type { OverlayKind } from '#shell/framework/overlays';
import { type OpenedOverlay, Overlays } from './overlays';

/** Shows the template inside it while its flag is set: `<common-bottom-sheet [(isOpen)]="choosing">`. */
@Directive({ host: { class: 'contents' } })
abstract class OverlayOpener extends ComponentBase {
  readonly isOpen = input<boolean>();
  readonly panelClass = input<string>();
  readonly autoFocus = input<boolean | string>();
  readonly restoreFocus = input<boolean>();
  readonly disableClose = input<boolean>();
  readonly autoCloseAfterReturn = input<boolean>();
  readonly notHFull = input<boolean>();

  /** True when the overlay has opened; false when it has left the screen, or could not open. */
  readonly isOpenChange = output<boolean>();
  readonly closed$ = output();

  protected abstract readonly kind: OverlayKind;
  private readonly template = contentChild(TemplateRef);

  constructor() {
    super();
    effect((onCleanup) => {
      if (!this.isOpen()) return;
      let overlay: OpenedOverlay | undefined;
      let isWanted = true;
      // Wait a moment, until a sheet that closes in the same task has gone: only one sheet of each kind can be open.
      queueMicrotask(() => {
        if (isWanted) overlay = this.open();
      });
      onCleanup(() => {
        isWanted = false;
        overlay?.close();
      });
    });
  }

  private open(): OpenedOverlay | undefined {
    try {
      const template = this.template();
      if (!template) throw new Error(`no template inside ${this.hostElement.localName}`);
      const overlay = this.injectorForceGet(Overlays).open(this.kind, template, {
        panelClass: this.panelClass(),
        autoFocus: this.autoFocus(),
        restoreFocus: this.restoreFocus(),
        disableClose: this.disableClose(),
        autoCloseAfterReturn: this.autoCloseAfterReturn(),
        notHFull: this.notHFull(),
      });
      void overlay.closed.then(() => this.tell(false));
      this.tell(true);
      void this.leaveWithPage(overlay);
      return overlay;
    } catch (error) {
      this.console.error(error);
      this.tell(false);
      return undefined;
    }
  }

  /**
   * Closes the overlay if the user navigates away. A navigation closes open overlays at its beginning, but this one may
   * have opened while the next page was still loading.
   */
  private async leaveWithPage(overlay: OpenedOverlay): Promise<void> {
    await this.nav.arrival();
    if (!this.hostElement.isConnected) overlay.close();
  }

  private tell(isOpen: boolean): void {
    if (this.isDestroyed) return;
    this.isOpenChange.emit(isOpen);
    if (!isOpen) this.closed$.emit();
  }
}

@Component({ selector: 'common-template-dialog-opener', template: '<ng-content />' })
export class TemplateDialogOpenerComponent extends OverlayOpener {
  protected readonly kind = 'dialog';
}

@Component({ selector: 'common-bottom-sheet', template: '<ng-content />' })
export class CommonBottomSheetComponent extends OverlayOpener {
  protected readonly kind = 'bottom-sheet';
}

@Component({ selector: 'common-side-sheet', template: '<ng-content />' })
export class CommonSideSheetComponent extends OverlayOpener {
  protected readonly kind = 'side-sheet';
}
