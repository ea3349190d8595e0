import { Directive } from '@angular/core';
import { hideFromSwitcher } from '#shell/device/bars';
import { PageBase, type PauseReason } from '#shell/framework/bases';
import { NavBackResult } from '#shell/framework/navigation';

/**
 * A page with a phrase or a key, or a step before one, past the password. When the app goes to the background, it leaves:
 * neither the system's picture of the app nor whoever picks the phone up later shows the secret.
 */
@Directive()
export abstract class SecretPage extends PageBase {
  /** A new phrase stands nowhere but here, and may just be on its way into another app: it is covered meanwhile. */
  protected isOnlyCopy(): boolean {
    return false;
  }

  private readonly showInSwitcher = hideFromSwitcher();
  private isLeaving = false;

  @PageBase.OnDestroy()
  protected endCover(): void {
    this.showInSwitcher();
  }

  @PageBase.OnPause()
  protected cover(reasons: ReadonlySet<PauseReason>): void {
    if (!reasons.has('app')) return;
    this.hostElement.style.visibility = 'hidden';
    this.isLeaving = !this.isOnlyCopy() && this.nav.back() === NavBackResult.wentBack;
  }

  @PageBase.OnResume()
  protected uncover(): void {
    if (!this.isLeaving) this.hostElement.style.visibility = '';
  }
}
