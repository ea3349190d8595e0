import { OverlayContainer } from '@angular/cdk/overlay';
import { inject, Injectable, reflectComponentType } from '@angular/core';
import { AppComponentToken } from './environment';

export type OverlayKind = 'dialog' | 'bottom-sheet' | 'side-sheet';

export interface OpenOverlay {
  readonly kind: OverlayKind;
  /** Whether the back button leaves the overlay open. The start of a navigation closes it anyway. */
  readonly disableClose?: boolean;
  close(): void;
}

/** Dialogs and sheets register here while they are open, so that navigation can close them. */
@Injectable({ providedIn: 'root' })
export class OpenOverlays {
  private readonly open = new Set<OpenOverlay>();

  /** Registers an overlay. Call the returned function when the overlay closes. */
  add(overlay: OpenOverlay): () => void {
    this.open.add(overlay);
    return () => this.open.delete(overlay);
  }

  /** The overlay that was opened last. */
  get top(): OpenOverlay | undefined {
    return [...this.open].at(-1);
  }

  has(kind: OverlayKind): boolean {
    return [...this.open].some((overlay) => overlay.kind === kind);
  }

  close(overlay: OpenOverlay): void {
    this.open.delete(overlay);
    overlay.close();
  }

  closeAll(): void {
    for (const overlay of [...this.open].reverse()) this.close(overlay);
  }
}

/** Puts overlays inside the app's root element, where they inherit its styles. */
@Injectable()
export class RootOverlayContainer extends OverlayContainer {
  private readonly root = findRootElement();

  protected override _createContainer(): void {
    super._createContainer();
    this.root.append(this._containerElement!);
  }
}

function findRootElement(): Element {
  const selector = reflectComponentType(inject(AppComponentToken))?.selector;
  const root = selector && document.querySelector(selector);
  if (!root) throw new Error('no found appliaction root component selector');
  root.classList.add('vorel-app', 'text-black', 'font-sans');
  return root;
}
