import { inject, Injectable } from '@angular/core';
import { BrowserPlugin } from '#shell/device/app';
import { nebrivoId } from '#shell/framework/build-settings';
import { Environment } from '#shell/framework/environment';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';

/** Nebrivo's key in the Tessel platform's list of apps. */
const APP_KEY = 'nebrivo';

interface AppList {
  readonly base_config: { readonly base_url: string; readonly app_path: string };
  /** The folders of each app's packages, by the platform's browser version, such as "tesselTarget3". */
  readonly applist: Readonly<Record<string, Readonly<Record<string, string>>>>;
}

/**
 * Nebrivo, the partner's application for digital property. On the Tessel platform, it is an app, elsewhere a web site.
 */
@Injectable({ providedIn: 'root' })
export class PartnerApp {
  private readonly environment = inject(Environment);
  private readonly platform = inject(TesselAppBridge, { optional: true });

  async goToNebrivo(): Promise<void> {
    const { platform } = this;
    if (!platform) return this.openSite();
    const mmid = this.environment.production ? nebrivoId : `alpha${nebrivoId}`;
    if ((await platform.canOpenUrl(mmid)).success) return platform.openApp(mmid);
    let address: string;
    try {
      address = await this.findPackage(platform);
    } catch {
      return this.openSite();
    }
    await platform.appVersionUpdate(address);
  }

  private openSite(): Promise<void> {
    return BrowserPlugin.open({ url: this.environment.NEBRIVO_URL });
  }

  private async findPackage(platform: TesselAppBridge): Promise<string> {
    const reply = await fetch(`${this.environment.TESSEL_APPS_URL}?time=${Date.now()}`);
    const { base_config, applist } = (await reply.json()) as AppList;
    const folder = applist[APP_KEY]![`tesselTarget${platform.getTesselBrowserVersion()}`];
    if (!folder) throw new Error('There is no package for this browser.');
    return `${base_config.base_url}${base_config.app_path}/${APP_KEY}/${folder}/metadata.json`;
  }
}
