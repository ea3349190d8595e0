import { Directive } from '@angular/core';
import { hideFromSwitcher } from '#shell/device/bars';
import { PageBase } from '#shell/framework/bases';
import { NavBackResult } from '#shell/framework/navigation';
import { OpenOverlays } from '#shell/framework/overlays';

/**
 * A page that shows a phrase or key, or leads to one. It closes when the app goes to the background (or hides, see
 * `isOnlyCopy`), so that the secret appears neither in the phone's app switcher nor to the next person with the phone.
 */
@Directive()
export abstract class SecretPage extends PageBase {
  /**
   * Whether the secret is not stored yet, like a new phrase. The page is then hidden, not closed: the user may be
   * copying the phrase to another app.
   */
  protected isOnlyCopy(): boolean {
    return false;
  }

  private readonly showInSwitcher = hideFromSwitcher();
  private isLeaving = false;

  @PageBase.OnDestroy()
  protected endCover(): void {
    this.showInSwitcher();
  }

  /**
   * Covers the page when it is on top in the background. A page below the lock gets there if the owner leaves the app
   * right after entering the password.
   */
  @PageBase.OnInit()
  protected coverInBackground(): void {
    this.takeUntilDestroy(this.pauseReasons$).subscribe((reasons) => {
      if (reasons.size === 0) this.uncover();
      else if (!reasons.has('nav')) this.cover();
    });
  }

  private cover(): void {
    this.hostElement.style.visibility = 'hidden';
    if (this.isOnlyCopy() || this.isLeaving) return;
    this.injector.get(OpenOverlays).closeAll(); // otherwise, `back` would only close the top one
    this.isLeaving = this.nav.back() === NavBackResult.wentBack;
  }

  private uncover(): void {
    if (!this.isLeaving) this.hostElement.style.visibility = '';
  }
}
