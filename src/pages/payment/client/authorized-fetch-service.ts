import { inject, Injectable } from '@angular/core';
import { ErrorCode } from '#chains/vocabulary/payment-types';
import { DevicePlugin } from '#shell/device/app';
import { Environment } from '#shell/framework/environment';
import {
  ApiUrl,
  FETCH_FAILURE,
  FetchError,
  FetchService,
  type RequestHeaders,
} from '#shell/framework/fetch-service';
import { singleFlight } from '#shell/framework/pacing';
import { IdentityVerificationService } from '#shell/services/identity-verification';
import { UserFacingError } from '#toolkit/user-facing-error';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import type { VerifyTokenInfo } from '#wallet/stores/wallet-records';

/**
 * Whether a request carries the device's token. With "quietly", the user is never asked to verify their identity: for
 * data that a page loads by itself.
 */
export type Authorisation = boolean | 'quietly';

/** Sends requests to the operator's payment and swap-pool servers, by default with the device's token. */
@Injectable({ providedIn: 'root' })
export class AuthorizedFetchService {
  private readonly http = inject(FetchService);
  private readonly environment = inject(Environment);
  private readonly authorisations = inject(KyvoDataStorageService);
  private readonly identity = inject(IdentityVerificationService);

  /**
   * A token that seemed to have expired when it arrived. This phone's clock may be fast: only the operator can tell
   * when the token really expires.
   */
  private untimedToken?: string;

  APP_URL(path: string, server?: 'ketswap'): ApiUrl {
    const { KETSWAP_SERVER_URL, SERVER_URL } = this.environment;
    return new ApiUrl(path, (server === 'ketswap' && KETSWAP_SERVER_URL) || SERVER_URL);
  }

  get<Answer>(
    url: ApiUrl,
    query: object = {},
    authorized: Authorisation = true,
    timeout?: number,
  ): Promise<Answer> {
    return this.send(authorized, (headers) => this.http.get<Answer>(url, query, headers, timeout));
  }

  post<Answer>(
    url: ApiUrl,
    body: object = {},
    authorized: Authorisation = true,
    timeout?: number,
  ): Promise<Answer> {
    return this.send(authorized, (headers) => this.http.post<Answer>(url, body, headers, timeout));
  }

  /**
   * The device's token with the invite codes of its addresses, renewed if necessary. If the operator does not recognise
   * the device, asks the user to verify their identity, and returns undefined. A function as parameter replaces that
   * question; with false, the call fails.
   */
  async getVerifyToken(
    onUnknownDevice: boolean | (() => Promise<unknown>) = true,
  ): Promise<VerifyTokenInfo | undefined> {
    try {
      return await this.currentToken();
    } catch (error) {
      if (onUnknownDevice === false || !isRefusal(error, ErrorCode.CAN_NOT_AUTH)) throw error;
      if (onUnknownDevice === true) void this.identity.openIdentityVerificationDialog();
      else await onUnknownDevice();
      return undefined;
    }
  }

  /** The device's token. While it is being renewed, all callers wait for the same request. */
  private readonly currentToken = singleFlight(async (): Promise<VerifyTokenInfo | undefined> => {
    const deviceId = await DevicePlugin.uuid();
    const stored = await this.authorisations.getAuthorized(deviceId);
    if (!stored)
      throw new UserFacingError(
        $localize`:@@failure.noAuthorisation:cannot get authorized info, please restart app!`,
      );
    const { authInfos, dirty, token } = stored;
    if (!dirty && (!isExpired(stored) || token === this.untimedToken)) return stored;
    const body = { deviceId, authInfos };
    const answer = await this.http.post<VerifyTokenInfo>(this.APP_URL('/payment/verify/token'), body);
    this.untimedToken = isExpired(answer) ? answer.token : undefined;
    return this.authorisations.renewAuthorized(deviceId, stored, answer);
  });

  private async send<Answer>(
    authorized: Authorisation,
    request: (headers?: RequestHeaders) => Promise<Answer>,
  ): Promise<Answer> {
    if (!authorized) return request();
    const bearer = () => this.bearer(authorized === true);
    try {
      return await request(bearer);
    } catch (error) {
      if (!isRefusal(error, ErrorCode.INVALID_AUTH)) throw error;
      // The operator no longer knows the token, or the phone's clock is slow. The request had no effect, so it can be
      // repeated.
      const deviceId = await DevicePlugin.uuid();
      // After a sign-out, there is no authorisation to renew, and nothing may be stored.
      if (!(await this.authorisations.getAuthorized(deviceId))) throw error;
      await this.authorisations.appendAuthorized(deviceId, { deviceId, authInfos: [], dirty: true });
      return request(bearer);
    }
  }

  private async bearer(asksUser: boolean): Promise<Record<string, string>> {
    const record = await this.getVerifyToken(asksUser);
    if (!record) throw new FetchError(FETCH_FAILURE.unknownDevice);
    return { Authorization: `Bearer ${record.token}` };
  }
}

const isExpired = ({ expiredTime = NaN }: VerifyTokenInfo): boolean =>
  Date.now() >= Number(new Date(expiredTime));

const isRefusal = (error: unknown, { code }: { readonly code: number }): boolean =>
  error instanceof FetchError && error.code === code;
