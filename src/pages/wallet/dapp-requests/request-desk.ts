import { DOCUMENT, inject, Injectable } from '@angular/core';
import { SecretPage } from '#pages/shared/secret-page';
import { ToastPlugin } from '#shell/device/feedback';
import { LoggerService } from '#shell/framework/logger';
import { NavController, type NoQuery } from '#shell/framework/navigation';
import { OpenOverlays } from '#shell/framework/overlays';
import { isAtWork, singleFlight } from '#shell/framework/pacing';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';
import { VersionUpgradeService } from '#shell/services/version-upgrade';
import { WALLET_AUTHORIZE_PATH } from '#tessel/request-paths';
import { PromiseOut, sleep } from '#toolkit/deferred';
import { isRecent } from '#toolkit/is-recent';
import { WalletService } from '#wallet/services/wallet-service';
import { describeCaller, type CallerInfo } from './caller-app';
import { SignatureJobs } from './signature-jobs';
import { readSignatureRequests, type SignatureRequest } from './signature-request';

declare module '#shell/framework/navigation' {
  // eslint-disable-next-line @typescript-eslint/consistent-indexed-object-style -- a record cannot join the other rows
  interface PageQueries {
    [request: `${WALLET_AUTHORIZE_PATH}/${number}`]: NoQuery;
  }
}

/** The most requests that can wait for the user. Further ones are refused. */
const MOST_WAITING = 12;
const MOST_OF_ONE_APP = 3;
/**
 * After this many refusals within a minute, an app is ignored for a minute. Otherwise, it could occupy the screen for
 * ever.
 */
const MOST_REFUSALS = 3;
const MINUTE = 60_000;

interface WaitingRequest {
  readonly eventId: string;
  readonly path: WALLET_AUTHORIZE_PATH;
  readonly query: URLSearchParams;
  readonly caller?: string;
}

/** The request that the user sees now. */
export interface ShownRequest {
  readonly eventId: string;
  readonly app: CallerInfo;
  readonly query: URLSearchParams;
  readonly signatures: readonly SignatureRequest[];
}

/**
 * Receives the requests of other apps, and answers each of them once. The user sees one at a time, and if the
 * application lock is on, only after signing in.
 */
@Injectable({ providedIn: 'root' })
export class RequestDesk {
  private readonly bridge = inject(TesselAppBridge);
  private readonly document = inject(DOCUMENT);
  private readonly nav = inject(NavController);
  private readonly overlays = inject(OpenOverlays);
  private readonly wallets = inject(WalletService);
  private readonly signatures = inject(SignatureJobs);
  private readonly upgrade = inject(VersionUpgradeService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'request-desk');

  private readonly waiting: WaitingRequest[] = [];
  /** The times of each app's last refusals. */
  private readonly refusals = new Map<string | undefined, readonly number[]>();
  private opened = new PromiseOut();
  private shown?: ShownRequest;
  /** Resolves when the user leaves the request's page; only set while that page is open. */
  private left?: PromiseOut<void>;

  /** Starts to listen for requests. Called once, when the app starts. */
  async start(): Promise<void> {
    await this.upgrade.needUpgradeApp.waitClose;
    await sleep(1_500);
    this.bridge.initAppOndrelEventListener((eventId, { pathname, searchParams: query }, caller) => {
      const path = Object.values(WALLET_AUTHORIZE_PATH).find((known) => pathname.endsWith(known));
      const ofApp = this.waiting.filter((request) => request.caller === caller).length;
      if (!path || ofApp >= MOST_OF_ONE_APP || this.waiting.length >= MOST_WAITING) {
        this.bridge.removeEventId(eventId);
        return;
      }
      this.waiting.push({ eventId, path, query, caller });
      void this.serve();
    });
  }

  /** Lets requests through. Call it only after the user has signed in. Returns a function that stops them again. */
  open(): () => void {
    this.opened.resolve();
    return () => (this.opened = new PromiseOut());
  }

  /** Returns the request for its page, which must call `leave` when it closes. */
  take(): ShownRequest {
    if (!this.shown) throw new Error('No app asks for anything now');
    this.left = new PromiseOut();
    return this.shown;
  }

  /** Called when the user has left the request's page. */
  leave(): void {
    this.left?.resolve();
  }

  private readonly serve = singleFlight(async () => {
    for (let request = this.waiting[0]; request; request = this.waiting[0]) {
      try {
        if (!this.isSilenced(request.caller)) await this.show(request);
      } catch (error) {
        this.console.warn(error);
        void ToastPlugin.show($localize`:@@dapp.refused:Ravelin rejected a request from another app`);
        this.noteRefusal(request.caller); // otherwise, an app could cause such messages for ever
      }
      const isRefused = this.bridge.removeEventId(request.eventId);
      if (isRefused && this.shown) this.noteRefusal(request.caller);
      this.shown = undefined;
      this.left = undefined;
      this.waiting.shift();
    }
  });

  private noteRefusal(app?: string): void {
    this.refusals.set(app, [...(this.refusals.get(app) ?? []), Date.now()].slice(-MOST_REFUSALS));
  }

  private isSilenced(app?: string): boolean {
    const times = this.refusals.get(app) ?? [];
    const last = times.at(-1)!;
    return times.length === MOST_REFUSALS && last - times[0]! < MINUTE && isRecent(last, MINUTE);
  }

  /**
   * Whether a new page would disturb the user. It would close all sheets and dialogs. It would also cover a page with a
   * secret, which could then not close when the user leaves the app. While the app is locked, such a page may be below.
   */
  private get isUserBusy(): boolean {
    const { instance, unlocked } = this.nav;
    return !!(unlocked || this.overlays.top) || isAtWork(this.document) || instance instanceof SecretPage;
  }

  private async show({ eventId, path, query }: WaitingRequest): Promise<void> {
    if (!(await this.wallets.initMainWallet())) return;
    await this.opened.promise;
    const signatures =
      path === WALLET_AUTHORIZE_PATH.signature ? readSignatureRequests(query.get('signaturedata') ?? '') : [];
    for (const request of signatures) await this.signatures.check(request);
    const app = describeCaller(await this.bridge.getCallerAppInfo(eventId));
    while (this.isUserBusy) await sleep(300);
    this.shown = { eventId, app, query, signatures };
    await this.nav.routeTo(`${path}/${Date.now()}`);
    // A guard may have opened another page instead. Waiting for the request's page would then block all later requests.
    await this.left?.promise;
  }
}
