import { createHash } from 'node:crypto';
import { serversOf, type BuildKind } from '#shell/framework/build-settings';

const INLINE_SCRIPT = /<script(?![^>]*\ssrc=)[^>]*>([^]*?)<\/script>/g;
const POLICY = /<meta http-equiv="Content-Security-Policy"[^>]*>/;

interface PolicySettings {
  readonly kind: BuildKind;
  /** "tessel…" allows connections to any host: other apps of that platform have addresses unknown at build time. */
  readonly channel: string;
}

/**
 * The origins to which the pages of every release may connect, besides their own. The web site is one of them, for new
 * versions.
 */
export function reachableHosts(): readonly string[] {
  const { api, swapPool, digitalProperty, webSite } = serversOf('production');
  return [api, swapPool, digitalProperty, webSite].map((url) => new URL(url).origin);
}

/**
 * Adds the content security policy to the pages of a site. It allows only scripts of the site or inside these pages.
 * Except on Tessel, `fetch` reaches only the site itself and, in releases, `reachableHosts`. All pages have the same
 * policy, because in the phone apps one page replaces another.
 */
export function withPolicy(pages: readonly string[], { kind, channel }: PolicySettings): string[] {
  const scripts = pages.flatMap((page) => [...page.matchAll(INLINE_SCRIPT)].map(([, script]) => script));
  const hashes = scripts.map((script) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`);
  // In a test build, all servers are on the page's own origin.
  const hosts = kind === 'production' ? reachableHosts() : [];
  const platform = channel.startsWith('tessel') ? ['https:', 'wss:', 'http:', 'ws:'] : [];
  const policy = Object.entries({
    'default-src': ["'self'"],
    'script-src': ["'self'", ...new Set(hashes)],
    'connect-src': ["'self'", 'data:', 'blob:', ...new Set(hosts), ...platform],
    // Pictures of tokens and digital property can be on any host.
    'img-src': ["'self'", 'data:', 'blob:', 'https:', ...platform.filter((scheme) => scheme === 'http:')],
    'font-src': ["'self'", 'data:', ...new Set(hosts)],
    // Angular adds a component's styles to the page when it first appears.
    'style-src': ["'self'", "'unsafe-inline'"],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
    'form-action': ["'self'"],
  });
  const content = policy.map(([name, sources]) => `${name} ${sources.join(' ')}`).join('; ');
  const meta = `<meta http-equiv="Content-Security-Policy" content="${content}">`;
  return pages.map((page) => page.replace(POLICY, '').replace('<head>', () => `<head>\n    ${meta}`));
}
