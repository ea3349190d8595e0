import { InjectionToken } from '@angular/core';
import { internalChains } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { isRecent } from '#toolkit/is-recent';

/** "once" keeps an answer until the app closes, "time" for half a minute, the interval at which balances are polled. */
type CacheKind = 'once' | 'time';
export type CacheRules = Record<'GET' | 'POST', Record<string, CacheKind>>;

const ofInternalChains = (path: string) =>
  internalChains.map((chain) => `/wallet/${chainTable[chain].serverWord}/${path}`);
const rule = (kind: CacheKind, ...paths: string[]) => Object.fromEntries(paths.map((path) => [path, kind]));

/**
 * Requests whose answers are kept for a while, because they change slowly or are repeated often. Balances of single
 * addresses are missing here: the chain services keep them, and can be forced to ask again.
 */
export const HttpCacheRules: CacheRules = {
  GET: {
    ...rule('once', '/payment/swap/trend', '/payment/swap/price', '/payment/swap/assetTypeList'),
    ...rule(
      'time',
      '/wallet/bsc/baseGas',
      '/wallet/bsc/gasPrice',
      '/wallet/eth/baseGas',
      '/wallet/eth/gasPrice',
    ),
  },
  POST: {
    ...rule('once', ...ofInternalChains('assets')),
    ...rule('time', ...ofInternalChains('blockAveFee')),
    ...rule('time', '/wallet/chainData/multiGetAssetInfo'),
  },
};

export interface CacheableRequest {
  readonly method: 'GET' | 'POST';
  /** The path on its server; the rules hold for all servers. */
  readonly path: string;
  readonly url: string;
  /** The body, and the headers if they are known before the request, as one text. */
  readonly variant: string;
}

const KEPT_MS = 30_000;

export class FetchCacheTools {
  private readonly answers = new Map<
    string,
    { readonly payload: unknown; readonly kind: CacheKind; readonly time: number }
  >();

  constructor(private readonly rules: CacheRules) {}

  /** Each caller gets a copy, since it may change the answer. */
  read(request: CacheableRequest): { readonly payload: unknown } | undefined {
    const answer = this.answers.get(keyOf(request));
    if (!answer) return undefined;
    const isFresh = answer.kind === 'once' || isRecent(answer.time, KEPT_MS);
    return isFresh ? { payload: structuredClone(answer.payload) } : undefined;
  }

  save(request: CacheableRequest, payload: unknown): void {
    const kind = this.rules[request.method][request.path];
    if (!kind) return;
    this.answers.set(keyOf(request), { payload: structuredClone(payload), kind, time: Date.now() });
  }
}

const keyOf = ({ method, url, variant }: CacheableRequest): string => `${method} ${url} ${variant}`;

export const FETCH_CACHE = new InjectionToken<FetchCacheTools>('fetch.service.expansion-tools', {
  providedIn: 'root',
  factory: () => new FetchCacheTools(HttpCacheRules),
});
