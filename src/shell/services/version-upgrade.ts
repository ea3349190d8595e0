import { inject, Injectable, LOCALE_ID, signal } from '@angular/core';
import { servers, versionKey } from '#shell/framework/build-settings';
import { Environment } from '#shell/framework/environment';
import { FetchError } from '#shell/framework/fetch-service';
import { NavController } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { PromiseOut } from '#toolkit/deferred';
import { Overlays, type OpenedOverlay } from '#ui-kit/overlays/overlays';

/** The operator's file about the newest version, one per language. */
export interface LatestVersionInfo {
  /** "v1.5.2" or "1.5.2"; a fourth part may follow. */
  readonly version: string;
  /** The user cannot decline. */
  readonly force?: boolean;
  /** Three ways to the new version: the Tessel platform's own, a web site, a package to install. */
  readonly tesselUrl?: string;
  readonly officialUrl?: string;
  readonly fileUrl?: string;
  readonly title?: string;
  readonly description?: string;
  /** Of the package, as hex. */
  readonly sha256?: string;
  /** `tools/sign-version.ts` makes it. Without it the file announces a version, and leads to the operator's own hosts alone. */
  readonly signature?: string;
}

/** Asks the operator for a newer version, and offers it. */
@Injectable({ providedIn: 'root' })
export class VersionUpgradeService {
  private readonly environment = inject(Environment);
  private readonly locale = inject(LOCALE_ID);
  private readonly nav = inject(NavController);
  private readonly overlays = inject(Overlays);

  private readonly hasNeed = signal(false);
  private readonly firstOffer = new PromiseOut<unknown>();
  readonly needUpgradeApp = {
    /** What the last check found. */
    hasNeed: this.hasNeed.asReadonly(),
    /** Settles when the check at start is over, and its dialog closed. */
    waitClose: this.firstOffer.promise,
  };

  /** False when there is nothing newer. Fails when nobody could tell. */
  readonly offerUpgrade = singleFlight(async (): Promise<boolean> => {
    let closed: Promise<unknown> | undefined;
    try {
      const input = await this.checkUpdate(this.locale);
      if (!input) return false;
      ({ closed } = await this.show(input));
      return true;
    } finally {
      this.firstOffer.resolve(closed);
    }
  });

  private async show(input: LatestVersionInfo): Promise<OpenedOverlay> {
    const { VersionUpgradePage } = await import('./version-upgrade-page');
    // A navigation closes every dialog: the one at start must be over, and after each later one the user is asked again.
    await this.nav.arrival();
    const { force: disableClose } = input;
    const dialog = this.overlays.open('dialog', VersionUpgradePage, { input, disableClose });
    if (disableClose) void dialog.closed.then(() => this.show(input));
    return dialog;
  }

  /** The newer version, if there is one. */
  private async checkUpdate(language: string): Promise<LatestVersionInfo | undefined> {
    let newer: LatestVersionInfo | undefined;
    try {
      const latest = await this.getLatestVersionInfo(language);
      const isOffered =
        !this.environment.development && // it has no version to compare
        localStorage.getItem('UPDATE_APP') !== 'disabled' &&
        (!this.environment.TESSEL_APP || Boolean(latest.tesselUrl));
      if (isOffered && isNewer(latest.version, this.environment.APP_VERSION))
        newer = await trustedPart(latest);
    } finally {
      this.hasNeed.set(newer !== undefined);
    }
    return newer;
  }

  private async getLatestVersionInfo(language: string): Promise<LatestVersionInfo> {
    // A new address each time: caches on the way must not answer.
    const url = `${this.environment.LATEST_APP_VERSION_URL(language)}?t=${Date.now()}`;
    const reply = await fetch(url, { signal: AbortSignal.timeout(10_000) }).catch(() => {
      throw new FetchError('network not connected');
    });
    if (!reply.ok) throw new FetchError(`no version information: ${reply.status}`);
    return (await reply.json()) as LatestVersionInfo;
  }
}

/** What the app may act on: nothing else of a forged file must reach an installer or a browser. */
export async function trustedPart(
  info: LatestVersionInfo,
  publicKey = versionKey,
): Promise<LatestVersionInfo> {
  const { isSigned } = await import('./version-signature');
  const { fileUrl: _fileUrl, tesselUrl, officialUrl, ...announcement } = info;
  if (!isSigned(info, publicKey)) {
    return { ...announcement, officialUrl: isOwnAddress(officialUrl) ? officialUrl : undefined };
  }
  return info.sha256 ? info : { ...announcement, tesselUrl, officialUrl };
}

const isOwnAddress = (url = ''): boolean =>
  URL.canParse(url) &&
  [servers.webSite, servers.api].some((own) => new URL(own).origin === new URL(url).origin);

const partsOf = (version: string): number[] => {
  const parts = version.replace('v', '').split('.');
  return Array.from({ length: 4 }, (_, index) => Number.parseInt(parts[index] ?? '') || 0);
};

/** The parts count one after another, as numbers: 1.10.0 is newer than 1.9.5. */
export function isNewer(version: string, than: string): boolean {
  const older = partsOf(than);
  const difference = partsOf(version).map((part, index) => part - older[index]!);
  return (difference.find((part) => part !== 0) ?? 0) > 0;
}
