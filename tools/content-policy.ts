import { createHash } from 'node:crypto';
import { serversOf, type BuildKind } from '#shell/framework/build-settings';

const INLINE_SCRIPT = /<script(?![^>]*\ssrc=)[^>]*>([^]*?)<\/script>/g;
const POLICY = /<meta http-equiv="Content-Security-Policy"[^>]*>/;

interface PolicySettings {
  readonly kind: BuildKind;
  /** On the Tessel platform, other apps and the modules of the host have addresses that no build knows. */
  readonly channel: string;
}

/** Where a packed app may fetch something from. New versions of it come from the web site. */
export function reachableHosts(): readonly string[] {
  const { api, swapPool, digitalProperty, webSite } = serversOf('production');
  return [api, swapPool, digitalProperty, webSite].map((url) => new URL(url).origin);
}

/**
 * Gives the pages of a site their content security policy: scripts come from the site or stand in one of the pages, and
 * the app talks to the hosts that its settings name. On an iPhone, one page takes the place of another: all have one policy.
 */
export function withPolicy(pages: readonly string[], { kind, channel }: PolicySettings): string[] {
  const scripts = pages.flatMap((page) => [...page.matchAll(INLINE_SCRIPT)].map(([, script]) => script));
  const hashes = scripts.map((script) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`);
  // In a test build, they are all on the page's own origin.
  const hosts = kind === 'production' ? reachableHosts() : [];
  const platform = channel.startsWith('tessel') ? ['https:', 'wss:', 'http:', 'ws:'] : [];
  const policy = Object.entries({
    'default-src': ["'self'"],
    'script-src': ["'self'", ...new Set(hashes)],
    'connect-src': ["'self'", 'data:', 'blob:', ...new Set(hosts), ...platform],
    // Issuers of tokens and digital property keep their pictures where they like.
    'img-src': ["'self'", 'data:', 'blob:', 'https:', ...platform.filter((scheme) => scheme === 'http:')],
    'font-src': ["'self'", 'data:', ...new Set(hosts)],
    // Angular adds the styles of a component with its first appearance.
    'style-src': ["'self'", "'unsafe-inline'"],
    'object-src': ["'none'"],
    'base-uri': ["'self'"],
    'form-action': ["'self'"],
  });
  const content = policy.map(([name, sources]) => `${name} ${sources.join(' ')}`).join('; ');
  const meta = `<meta http-equiv="Content-Security-Policy" content="${content}">`;
  return pages.map((page) => page.replace(POLICY, '').replace('<head>', () => `<head>\n    ${meta}`));
}
