import { InjectionToken, type Type } from '@angular/core';
import { cacheGetter } from '#toolkit/members';
import { buildKind, servers, type BuildKind } from './build-settings';

declare const APP_CHANNEL: string | undefined;

/** Which build is running, its version, and where its servers are. One instance serves the whole app. */
export class AppEnvironment {
  /** The most fraction digits that `ChainRegistry.getMaxDecimalsRangeAmount` keeps. */
  readonly maxDecimals = 8;
  readonly storybook = 'storybook' in (globalThis.navigator ?? {});
  readonly development: boolean;
  readonly test: boolean;
  readonly production: boolean;
  readonly channel = 'production';
  readonly KETSWAP_SERVER_URL = servers.swapPool;
  readonly DP_SERVER_URL = servers.digitalProperty;
  readonly WEB_SITE_URL = servers.webSite;
  readonly NEBRIVO_URL = servers.nebrivo;
  readonly TESSEL_APPS_URL = servers.tesselApps;
  readonly MINI_APP_HOST_URL = servers.miniAppHost;
  #version = readSetting('version') || '0.0.1';

  constructor(kind: BuildKind = buildKind) {
    this.development = kind === 'development';
    this.test = kind === 'test';
    this.production = kind === 'production';
  }

  get APP_VERSION(): string {
    return this.#version;
  }
  set APP_VERSION(version: string) {
    globalThis.localStorage?.setItem('version', version);
    this.#version = version;
  }

  /** Whether this is a build for the Tessel platform. Its channels include "tessel-beta", but not "tessel-channel". */
  get TESSEL_APP(): boolean {
    const channel = releaseChannel();
    return channel.startsWith('tessel') && !channel.includes('channel');
  }

  /**
   * Whether this is a build for an app store. Stores refuse apps that install others, including their own new versions.
   */
  get STORE_APP(): boolean {
    return releaseChannel() === 'store';
  }

  /** In the chain's smallest unit. */
  @cacheGetter
  get binanceGasPrice(): number {
    return this.development ? 10_000_000_000 : 5_000_000_000;
  }

  /** Read once: a changed setting takes effect at the next start. */
  @cacheGetter
  get SERVER_URL(): string {
    return readSetting('SERVER_URL') || servers.api;
  }

  get DEV_WALLET_SERVER_URL(): string {
    return this.SERVER_URL.replace(/:\d+$/, ':4000');
  }

  LATEST_APP_VERSION_URL(language: string): string {
    return `${this.SERVER_URL}/version/{language}.json`.replaceAll('{language}', () => language);
  }
}

const releaseChannel = (): string => (typeof APP_CHANNEL === 'string' ? APP_CHANNEL : '');

function readSetting(key: string): string | null {
  return globalThis.localStorage?.getItem(key) ?? null;
}

/** The environment for code without injection. Everything else injects `Environment`. */
export const environment = new AppEnvironment();

export const Environment = new InjectionToken<AppEnvironment>('Environment', {
  providedIn: 'root',
  factory: () => environment,
});

/** The root component's class, by which the overlay container finds the app's root element. */
export const AppComponentToken = new InjectionToken<Type<unknown>>('AppComponent');
