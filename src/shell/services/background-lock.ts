import { inject, Injectable, Injector } from '@angular/core';
import { distinctUntilChanged } from 'rxjs';
import { AppPlugin } from '#shell/device/app';
import { takeBackSecret } from '#shell/device/clipboard';
import { onPhone } from '#shell/device/phone';
import { Environment } from '#shell/framework/environment';
import { NavController } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { UnlockRequests } from '#shell/framework/unlock-requests';

const SIGN_IN = 'wallet/wallet-sign-in';

/**
 * Reads two clocks. The device's clock can be set back to keep the app open. The other clock cannot, but it may stop
 * while the device sleeps.
 */
const readClocks = (): readonly number[] => [Date.now(), performance.now()];

/** Milliseconds between two looks at the clocks. After its sleep, a laptop may stay unlocked until the next one. */
const TICK_MS = 1000;

/**
 * With the application lock on, opens the sign-in page after some minutes in the background, or after the computer has
 * slept that long. Also opens it when work has to wait for the owner.
 */
@Injectable({ providedIn: 'root' })
export class BackgroundLock {
  private readonly injector = inject(Injector);
  private readonly nav = inject(NavController);
  private readonly unlockRequests = inject(UnlockRequests);
  private readonly longestAbsence = inject(Environment).test ? 60_000 : 300_000;

  async watch(): Promise<void> {
    // When the app starts, it opens the sign-in page by itself.
    this.unlockRequests.subscribe(() => this.nav.url && void this.lock());
    let seen = readClocks();
    const look = () => {
      const now = readClocks();
      const absences = now.map((time, clock) => time - seen[clock]!);
      seen = now;
      // A long step back counts, too, because it could hide an absence. Devices correct their clocks by some seconds.
      if (absences.some((absence) => Math.abs(absence) >= this.longestAbsence)) void this.lock();
    };
    // If a laptop sleeps with the app in front, browsers may report no absence. But timers stop.
    if (!onPhone) setInterval(() => document.hidden || look(), TICK_MS);
    (await AppPlugin.getIsPaused$()).pipe(distinctUntilChanged()).subscribe((isPaused) => {
      if (isPaused) seen = readClocks();
      else look();
    });
  }

  private readonly lock = singleFlight(async (): Promise<void> => {
    if (this.isLockShown || !(await this.hasPasswordLock())) return;
    void takeBackSecret();
    const isAsked = await this.nav.lock(SIGN_IN, { backgroundVerification: true }).catch(() => false);
    // If the sign-in page cannot be opened, reload the app, which then starts at that page.
    if (!isAsked) location.reload();
  });

  /**
   * Whether the sign-in page is open as the lock. Pages can also open it to ask for a password; users can leave it
   * then.
   */
  private get isLockShown(): boolean {
    return this.nav.address === SIGN_IN && !('onlyPwd' in this.nav.getQueryParams());
  }

  private async hasPasswordLock(): Promise<boolean> {
    try {
      const { WalletService } = await import('#wallet/services/wallet-service');
      const wallets = this.injector.get(WalletService);
      return (await wallets.initMainWallet()) && (await wallets.getMainWalletInfo()).passwordLock === true;
    } catch {
      // An identity that cannot be read counts as locked.
      return true;
    }
  }
}
