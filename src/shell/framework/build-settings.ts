import type { ChainNetwork } from '#chains/vocabulary/genesis-identities';

/**
 * The purpose of a build. `test` is production code on the chains' "dev" networks, with its `servers` on the page's own
 * origin.
 */
export type BuildKind = 'production' | 'development' | 'test';

export interface ServerSettings {
  /** The operator's API server: wallet, payment and version paths. */
  readonly api: string;
  readonly swapPool: string;
  readonly digitalProperty: string;
  readonly webSite: string;
  /** The server of Nebrivo, the partner's application for digital property. */
  readonly nebrivo: string;
  /** The Tessel platform's list of apps, Nebrivo among them. */
  readonly tesselApps: string;
  /** If the app is shown in a frame, it exchanges messages only with this site. */
  readonly miniAppHost: string;
}

declare const BUILD_KIND: BuildKind | undefined;

/** The build replaces `BUILD_KIND`; scripts that run from source count as development. */
export const buildKind: BuildKind = typeof BUILD_KIND === 'string' ? BUILD_KIND : 'development';

const pageOrigin = (globalThis as { location?: { origin?: string } }).location?.origin;
const local = pageOrigin && pageOrigin !== 'null' ? pageOrigin : 'http://localhost:4600';

/** The local operator answers on the page's own origin, under a path that the request router leaves alone. */
const operator = `${local}/operator`;

const ownOrigin: ServerSettings = {
  api: operator,
  swapPool: operator,
  digitalProperty: operator,
  webSite: local,
  nebrivo: `${local}/nebrivo`,
  tesselApps: `${local}/tessel-browser-apps/tessel-apps-test/applist.json`,
  miniAppHost: local,
};

/**
 * The servers of a release. Replace all values with `.example` in this file before you pack one; the build lists those
 * that are left. Apart from pictures and the captcha, the app connects to no other hosts, except on Tessel.
 */
const released: ServerSettings = {
  api: 'https://api.ravelin.example',
  swapPool: 'https://pool.ravelin.example',
  digitalProperty: 'https://property.ravelin.example',
  webSite: 'https://ravelin.example',
  nebrivo: 'https://nebrivo.example',
  tesselApps: 'https://nebrivo.example/tessel-browser-apps/tessel-apps/applist.json',
  miniAppHost: 'https://host.ravelin.example',
};

/** The explorers of the internal chains, by network. */
export const explorers: Readonly<Record<ChainNetwork, string>> = {
  pub: 'https://tracker.ravelin.example',
  dev: 'https://test-tracker.ravelin.example',
  self: 'http://localhost:4700',
};

/** The id of Nebrivo on the Tessel platform. */
export const nebrivoId = 'nebrivo.example.tessel';

/** The captcha vendor's script, and the number under which the vendor knows this app. */
export interface CaptchaSettings {
  readonly script: string;
  readonly appId: string;
}

/** In all builds but releases, the local operator stands in for the captcha's vendor. */
export const captcha: CaptchaSettings =
  buildKind === 'production'
    ? { script: 'https://turing.captcha.qcloud.com/TJCaptcha.js', appId: 'captcha-number.example' }
    : { script: `${operator}/captcha.js`, appId: 'stand-in' };

export const serversOf = (kind: BuildKind): ServerSettings => (kind === 'production' ? released : ownOrigin);

export const servers = serversOf(buildKind);

/**
 * The public key, as hex, that checks the signatures of new versions. `tools/sign-version.ts` makes it. The secret key
 * for test builds is in `src/shell/services/testing/version-key.ts`.
 */
export const versionKey =
  buildKind === 'production'
    ? 'version-key.example'
    : 'cafecfaacd0592ee886862f1b55288050fd52652b53007254115ad56962d08a3';
