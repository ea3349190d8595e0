import { inject, Injectable } from '@angular/core';
import type { Subscription } from 'rxjs';
import { AppPlugin } from '#shell/device/app';
import type { DirectiveBase } from './bases';
import { addLifecycleHooks } from './lifecycle';
import { NavController } from './navigation';

export interface BackButtonOptions {
  /** Milliseconds within which a second press closes the app, if neither press had anything else to do. */
  exitDebounceMs?: number;
  /** Called after the first such press, to warn the user. */
  onWillExit?: () => unknown;
}

/** Handles the phone's back button, which closes the top overlay, goes back a page, or leaves the app. */
@Injectable({ providedIn: 'root' })
export class BackButtonService {
  private readonly nav = inject(NavController);
  private exitUntil = -Infinity;

  /** Call this once for the whole app: each registration handles every press. */
  registry(options: BackButtonOptions = {}): Subscription {
    return AppPlugin.getBackButton$().subscribe(() => void this.press(options));
  }

  registryInComp(component: DirectiveBase, options?: BackButtonOptions): void {
    const presses = this.registry(options);
    addLifecycleHooks(component, 'ngOnDestroy', () => presses.unsubscribe());
  }

  /** Keeps the user from going back while the component exists, by the phone's button or the browser's. */
  registryInCompPrevent(component: DirectiveBase): void {
    addLifecycleHooks(component, 'ngOnDestroy', this.nav.hold());
  }

  private async press({ exitDebounceMs = 3000, onWillExit }: BackButtonOptions): Promise<void> {
    const isExit = performance.now() < this.exitUntil;
    this.exitUntil = -Infinity;
    const isHandled = this.nav.isHeld || this.nav.back() % 2 === 0;
    if (isHandled) return;
    if (isExit) return AppPlugin.exitApp();
    await onWillExit?.();
    this.exitUntil = performance.now() + exitDebounceMs;
  }
}
