import { inject, Injectable } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import { ApiUrl, FetchError, FetchService, type RequestHeaders } from '#shell/framework/fetch-service';
import { multiplyFractions, parseDecimal, toFixedText } from '#toolkit/exact-numbers';

/** A payment was refused because its fee is too low. */
export class FeeError extends FetchError {
  /**
   * A fee about a fifth above the one that the server asks for, because the minimum may rise before the next attempt.
   */
  readonly minFee: string;

  constructor({ errorMessage, code, reply }: FetchError, leastFee: string) {
    super(errorMessage, code, reply);
    this.minFee = toFixedText(
      multiplyFractions(parseDecimal(leastFee), { numerator: 12, denominator: 10 }),
      0,
    );
  }
}

/** A path with placeholders in double braces: "/api/v2/address/{{address}}". */
export class VariableUrl {
  constructor(readonly path: string) {}

  getUrl(values: Readonly<Record<string, unknown>>, query?: Readonly<Record<string, unknown>>): string {
    const path = Object.entries(values).reduce(
      (filled, [name, value]) => filled.replace(`{{${name}}}`, () => encode(value)),
      this.path,
    );
    if (!query) return path;
    return `${path}?${Object.entries(query)
      .map(([name, value]) => `${encode(name)}=${encode(value)}&`)
      .join('')}`;
  }
}

const encode = (value: unknown): string => encodeURIComponent(String(value));

/** Sends requests to the operator's wallet server, or to another server that the caller names. */
@Injectable({ providedIn: 'root' })
export class WalletFetchService {
  private readonly http = inject(FetchService);
  private readonly environment = inject(Environment);

  APP_URL(path: string, server?: string): ApiUrl {
    const { development, DEV_WALLET_SERVER_URL, SERVER_URL } = this.environment;
    const address = server ?? (development ? DEV_WALLET_SERVER_URL : SERVER_URL);
    if (!address) throw new Error('environment missing wallet server url configguration');
    return new ApiUrl(path, address);
  }

  VARIABLE_Url(template: string): VariableUrl {
    return new VariableUrl(template);
  }

  get<Payload>(url: ApiUrl, query?: object, timeout?: number, headers?: RequestHeaders): Promise<Payload> {
    return this.http.get<Payload>(url, query, headers, timeout).catch(explainFee);
  }

  post<Payload>(url: ApiUrl, body?: object, timeout?: number, headers?: RequestHeaders): Promise<Payload> {
    return this.http.post<Payload>(url, body, headers, timeout).catch(explainFee);
  }
}

function explainFee(error: unknown): never {
  const reply = error instanceof FetchError ? error.reply : undefined;
  const leastFee = String(reply?.minFee ?? '');
  if (reply?.error && /^\d+(\.\d+)?$/.test(leastFee)) throw new FeeError(error as FetchError, leastFee);
  throw error;
}
