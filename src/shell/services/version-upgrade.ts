import { inject, Injectable, LOCALE_ID, signal } from '@angular/core';
import { DevicePlugin } from '#shell/device/app';
import { servers, versionKey } from '#shell/framework/build-settings';
import { Environment } from '#shell/framework/environment';
import { FETCH_FAILURE, FetchError } from '#shell/framework/fetch-service';
import { NavController } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { PromiseOut } from '#toolkit/deferred';
import { Overlays, type OpenedOverlay } from '#ui-kit/overlays/overlays';

/** The operator's file about the newest version, one per language. */
export interface LatestVersionInfo {
  /** "v1.5.2" or "1.5.2"; a fourth part may follow. */
  readonly version: string;
  /** Whether the user has to install it. */
  readonly force?: boolean;
  // Ways to the new version: the Tessel platform's own, a web site, a package to install
  readonly tesselUrl?: string;
  readonly officialUrl?: string;
  readonly fileUrl?: string;
  readonly title?: string;
  readonly description?: string;
  /** The digest of the package, as hex. */
  readonly sha256?: string;
  /**
   * The signature from `tools/sign-version.ts`. Without it, the addresses above count only if they lead to the
   * operator's own hosts.
   */
  readonly signature?: string;
}

/** How the user gets the new version. Apps that cannot install it open a page. */
export type UpgradeWay =
  | { readonly kind: 'tessel'; readonly url: string }
  | { readonly kind: 'page'; readonly url: string }
  | { readonly kind: 'package'; readonly url: string; readonly sha256: string };

/** The dialog's texts, and how its button gets the new version. */
export type UpgradeOffer = Pick<LatestVersionInfo, 'force' | 'title' | 'description'> & { way: UpgradeWay };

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
    /** Whether the last check found a newer version to offer. */
    hasNeed: this.hasNeed.asReadonly(),
    /** Resolves when the check at start is over and its dialog is closed. */
    waitClose: this.firstOffer.promise,
  };

  /** Offers a newer version. Returns false if there is none to offer, and throws if the check fails. */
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

  private async show(input: UpgradeOffer): Promise<OpenedOverlay> {
    const { VersionUpgradePage } = await import('./version-upgrade-page');
    // A navigation closes every dialog. So wait until none is running, and show a forced update again after later ones.
    await this.nav.arrival();
    const { force: disableClose } = input;
    const dialog = this.overlays.open('dialog', VersionUpgradePage, {
      input,
      disableClose,
      autoFocus: 'dialog', // a focused button would scroll the notes to their end
    });
    if (disableClose) void dialog.closed.then(() => this.show(input));
    return dialog;
  }

  /** The newer version to offer, if there is one. */
  private async checkUpdate(language: string): Promise<UpgradeOffer | undefined> {
    let newer: UpgradeOffer | undefined;
    try {
      const latest = await this.getLatestVersionInfo(language);
      const { development, TESSEL_APP, STORE_APP, APP_VERSION } = this.environment;
      const isOffered =
        !development && // it has no version to compare
        localStorage.getItem('UPDATE_APP') !== 'disabled' &&
        (!TESSEL_APP || Boolean(latest.tesselUrl));
      if (isOffered && isNewer(latest.version, APP_VERSION)) {
        const installsPackages = DevicePlugin.platform() === 'android' && !STORE_APP;
        newer = { ...latest, way: await wayTo(latest, { isTessel: TESSEL_APP, installsPackages }) };
      }
    } finally {
      this.hasNeed.set(newer !== undefined);
    }
    return newer;
  }

  private async getLatestVersionInfo(language: string): Promise<LatestVersionInfo> {
    // The address is new each time, so that no cache on the way answers.
    const url = `${this.environment.LATEST_APP_VERSION_URL(language)}?t=${Date.now()}`;
    const reply = await fetch(url, { signal: AbortSignal.timeout(10_000) }).catch(() => {
      throw new FetchError(FETCH_FAILURE.offline);
    });
    if (!reply.ok) throw new FetchError(`no version information: ${reply.status}`);
    return (await reply.json()) as LatestVersionInfo;
  }
}

interface UpgradeAbilities {
  readonly isTessel?: boolean;
  readonly installsPackages?: boolean;
}

/**
 * How to get the new version. Accepts only addresses that the signature covers or that are our own: a forged file must
 * not lead to an installer or another site.
 */
export async function wayTo(
  info: LatestVersionInfo,
  { isTessel, installsPackages }: UpgradeAbilities,
  publicKey = versionKey,
): Promise<UpgradeWay> {
  const { isSigned } = await import('./version-signature');
  const { tesselUrl, officialUrl, fileUrl, sha256 } = info;
  const isTrusted = isSigned(info, publicKey);
  if (isTrusted && isTessel && tesselUrl) return { kind: 'tessel', url: tesselUrl };
  if (officialUrl && (isTrusted || isOwnAddress(officialUrl))) return { kind: 'page', url: officialUrl };
  if (isTrusted && installsPackages && fileUrl && sha256) return { kind: 'package', url: fileUrl, sha256 };
  return { kind: 'page', url: servers.webSite };
}

const isOwnAddress = (url: string): boolean =>
  URL.canParse(url) &&
  [servers.webSite, servers.api].some((own) => new URL(own).origin === new URL(url).origin);

const partsOf = (version: string): number[] => {
  const parts = version.replace('v', '').split('.');
  return Array.from({ length: 4 }, (_, index) => Number.parseInt(parts[index] ?? '') || 0);
};

/** Compares versions part by part, as numbers: 1.10.0 is newer than 1.9.5. */
export function isNewer(version: string, than: string): boolean {
  const older = partsOf(than);
  const difference = partsOf(version).map((part, index) => part - older[index]!);
  return (difference.find((part) => part !== 0) ?? 0) > 0;
}
