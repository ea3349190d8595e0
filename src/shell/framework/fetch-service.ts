import { inject, Injectable } from '@angular/core';
import { Environment } from './environment';
import { FETCH_CACHE, type CacheableRequest } from './fetch-cache';

/** The form of replies from the operator's servers. */
export interface ApiEnvelope {
  /** Only `true` is a success. */
  readonly success?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message?: string; readonly code?: number };
  readonly message?: string;
  readonly code?: number;
  /** The lowest fee that would be accepted, in the chain's smallest unit, if the request failed because of its fee. */
  readonly minFee?: number;
}

/** Error messages for which pages show texts of their own. */
export const FETCH_FAILURE = {
  offline: 'network not connected',
  timeOut: 'time out',
  unknownDevice: 'verify token error',
} as const;

export class FetchError extends Error {
  override readonly name = 'FetchError';

  constructor(
    readonly errorMessage: string,
    readonly code?: number,
    /** The operator's refusal. If it is missing, the request may have succeeded: a payment may have been made. */
    readonly reply?: ApiEnvelope,
  ) {
    super(errorMessage);
  }
}

export class ApiUrl {
  private nextServer?: string;

  constructor(
    readonly path: string,
    readonly server_url: string,
  ) {}

  /** Sends only the next request to another server. */
  disposableServerUrl(server: string): this {
    this.nextServer = server;
    return this;
  }

  toString(query: object = {}): string {
    const url = new URL((this.nextServer ?? this.server_url) + this.path);
    this.nextServer = undefined;
    for (const [name, value] of Object.entries(query)) {
      if (value !== undefined) url.searchParams.set(name, String(value));
    }
    return url.href;
  }
}

/** Headers, or a function that is called only if there is no cached answer. */
export type RequestHeaders = Record<string, string> | (() => Promise<Record<string, string>>);

const TIMEOUT_MS = 10_000;

/**
 * The JSON client for the operator's services. Throws a `FetchError` if the operator refuses or does not answer. If the
 * reply is not JSON, the error may be the parser's own.
 */
@Injectable({ providedIn: 'root' })
export class FetchService {
  private readonly environment = inject(Environment);
  private readonly cache = inject(FETCH_CACHE);

  APP_URL(path: string): ApiUrl {
    return new ApiUrl(path, this.environment.SERVER_URL);
  }

  /** @param timeout in milliseconds; 0 means no limit */
  get<Payload>(
    url: ApiUrl,
    query?: object,
    headers?: RequestHeaders,
    timeout = TIMEOUT_MS,
  ): Promise<Payload> {
    return this.request({ method: 'GET', path: url.path, url: url.toString(query) }, headers, timeout);
  }

  post<Payload>(
    url: ApiUrl,
    body: object = {},
    headers?: RequestHeaders,
    timeout = TIMEOUT_MS,
  ): Promise<Payload> {
    return this.request(
      { method: 'POST', path: url.path, url: url.toString(), body: JSON.stringify(body) },
      headers,
      timeout,
    );
  }

  private async request<Payload>(
    { body, ...request }: Omit<CacheableRequest, 'variant'> & { body?: string },
    headers: RequestHeaders = {},
    timeout: number,
  ): Promise<Payload> {
    const { method, url } = request;
    const key = { ...request, variant: JSON.stringify([body, headers]) };
    const cached = this.cache.read(key);
    if (cached) return cached.payload as Payload;
    const payload = unwrap(
      await send(url, {
        method,
        body,
        headers: {
          accept: 'application/json, text/plain, */*',
          'content-type': 'application/json;charset=UTF-8',
          ...(typeof headers === 'function' ? await headers() : headers),
        },
        signal: timeout > 0 && timeout < Infinity ? AbortSignal.timeout(timeout) : null,
      }),
    );
    this.cache.save(key, payload);
    return payload as Payload;
  }
}

/** Returns the reply's JSON, whatever its status: the envelope tells whether the request has succeeded. */
async function send(url: string, init: RequestInit): Promise<unknown> {
  try {
    return await (await fetch(url, init)).json();
  } catch (error) {
    if (init.signal?.aborted) throw new FetchError(FETCH_FAILURE.timeOut);
    if (isOffline() || error instanceof TypeError) throw new FetchError(FETCH_FAILURE.offline);
    throw error;
  }
}

const isOffline = (): boolean => globalThis.navigator?.onLine === false;

function unwrap(reply: unknown): unknown {
  const envelope = Object(reply) as ApiEnvelope;
  if (envelope.success === true) return 'result' in envelope ? envelope.result : envelope;
  const { message, code } = envelope.error ?? envelope;
  // Gateways between the app and the operator have errors of their own, which say nothing about the request.
  const isRefusal = envelope.success === false || envelope.error?.message !== undefined;
  throw new FetchError(
    isOffline() ? FETCH_FAILURE.offline : (message ?? JSON.stringify(reply)),
    code,
    isRefusal ? envelope : undefined,
  );
}
