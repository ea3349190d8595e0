import { OverlayContainer } from '@angular/cdk/overlay';
import { Location } from '@angular/common';
import {
  Directive,
  inject,
  Injectable,
  provideEnvironmentInitializer,
  signal,
  untracked,
  type EnvironmentProviders,
  type Provider,
} from '@angular/core';
import {
  EventType,
  NavigationCancellationCode,
  provideRouter,
  Router,
  RouterOutlet,
  RouteReuseStrategy,
  withInMemoryScrolling,
  withRouterConfig,
  type Event,
  type Navigation,
  type NavigationBehaviorOptions,
  type Params,
  type Routes,
} from '@angular/router';
import { BehaviorSubject, filter, firstValueFrom, Subject } from 'rxjs';
import { PromiseOut } from '#toolkit/deferred';
import { registerDevHandle } from './dev-registry';
import { StandardDialogs } from './dialogs';
import { LoggerService } from './logger';
import { explainMissingPage } from './missing-page';
import { NavHistory, type NavHistoryEntry } from './nav-history';
import { NavIdRouter, navIdOf, NavRouteReuseStrategy, type Addressed, type QueryTexts } from './nav-router';
import { OpenOverlays, RootOverlayContainer } from './overlays';

/**
 * Milliseconds to wait until the browser has finished a step through its history. Another press of "back" at the same
 * moment can swallow the step.
 */
const LONGEST_RETURN_MS = 1_000;

export type NavDirection = 'bootstrap' | 'forward' | 'replace' | 'back';
/** How the pages outlet changes the pages. */
export type NavAnimationType = 'X-AXIS' | 'Y-AXIS' | 'none';

/** Odd results mean that the press was not handled. */
export enum NavBackResult {
  wentBack = 2,
  nothingToDo = 3,
  closedSheet = 4,
  sheetStays = 5,
  closedDialog = 8,
  dialogStays = 9,
}

export interface PageActiveEvent {
  /** "activate" for a new page, "attachEvents" for one that was kept while others covered it. */
  readonly type: 'activate' | 'attachEvents' | 'deactivate';
  readonly target: object;
}

/**
 * The query parameters of each page, by its address. A page adds its own row, next to its class:
 *
 *     declare module '#shell/framework/navigation' {
 *       interface PageQueries {
 *         'wallet/friend': { name: string };
 *       }
 *     }
 */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- the pages add its rows
export interface PageQueries {}
export type PageAddress = keyof PageQueries;
/** The row of a page without query parameters. */
export type NoQuery = Record<string, never>;

/** The name of a query parameter of any page. */
export type QueryName = NamesIn<PageQueries[PageAddress]>;
type NamesIn<Query> = Query extends NoQuery ? never : keyof Query & string;

/** The arguments after the address. The query may only be left out if the page needs none of its parameters. */
type HowToOpen<Query> =
  Record<never, never> extends Query ? [query?: Query, ...rest: Rest] : [query: Query, ...rest: Rest];
type Rest = [replaceUrl?: boolean, animationType?: NavAnimationType];

/** The app's only stack of pages: knows where the user is, opens pages, and goes back. */
@Injectable({ providedIn: 'root' })
export class NavController {
  /** The direction of the current navigation, or of the last one. */
  direction: NavDirection = 'bootstrap';
  animationType: NavAnimationType = 'X-AXIS';
  readonly isNavigating$ = new BehaviorSubject(true);
  private readonly resolving = signal(false);
  readonly isResolving$ = this.resolving.asReadonly();
  private readonly fetching = signal(false);
  /** Whether the running navigation has had to load code. Stays true until the navigation ends. */
  readonly isFetching$ = this.fetching.asReadonly();
  readonly pageActiveState$ = new Subject<PageActiveEvent>();

  private readonly router = inject(NavIdRouter);
  private readonly reuse = inject(NavRouteReuseStrategy);
  private readonly overlays = inject(OpenOverlays);
  private readonly location = inject(Location);
  private readonly dialogs = inject(StandardDialogs);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'nav', {
    matchMode: 'strict',
    default: 'warn',
  });
  private readonly history = new NavHistory();
  /**
   * During a step through the browser's history: the distance from the current entry to the new one, negative after
   * "back". Otherwise 0. The browser is already at the new entry, so redirects start from there.
   */
  private moved = 0;
  /** The position in the history to which the browser is on its way. */
  private wanted?: number;
  /**
   * The timer that runs while the router returns the browser to the current page, because the app has refused the
   * browser's "back" or "forward" button.
   */
  private returning?: ReturnType<typeof setTimeout>;
  /** The `info` of the navigation that opened the last page. */
  private arrived?: NavigationInfo;
  private activated?: object;
  private readonly holders = new Set<object>();
  /** Resolves when the lock ends. Missing while the app is not locked. */
  private locked?: PromiseOut<void>;
  /**
   * Resolves when questions to the user may be shown again. It is set later than `locked`: a running step back has to
   * end first, and its guard may have to ask something.
   */
  unlocked?: Promise<void>;

  constructor() {
    registerDevHandle('nav', this);
    this.router.events.subscribe((event) => this.follow(event));
    this.pageActiveState$.subscribe(({ type, target }) => {
      if (type !== 'deactivate') this.activated = target;
      else if (this.activated === target) this.activated = undefined;
    });
  }

  get url(): string | undefined {
    return this.history.at(0)?.url;
  }
  get address(): PageAddress | undefined {
    return this.url === undefined ? undefined : addressOf(this.url);
  }
  get state(): NavHistoryEntry['state'] | undefined {
    return this.history.at(0)?.state;
  }
  get instance(): object | undefined {
    return this.history.at(0)?.instance;
  }
  get backUrl(): string | undefined {
    return this.history.at(-1)?.url;
  }
  get backState(): NavHistoryEntry['state'] | undefined {
    return this.history.at(-1)?.state;
  }
  get backInstance(): object | undefined {
    return this.history.at(-1)?.instance;
  }

  /** Merges the values into the state of the current history entry. */
  storeState(values: Record<string, unknown>): NavHistoryEntry['state'] | undefined {
    return this.state && Object.assign(this.state, values);
  }

  /**
   * Opens a page. Returns true if that page has opened, or another one that its guard chose instead. Throws if the page
   * cannot be loaded. The query stays in memory, because it may contain secrets.
   */
  routeTo<Address extends PageAddress>(
    address: Address,
    ...how: HowToOpen<PageQueries[Address]>
  ): Promise<boolean>;
  routeTo(
    address: string,
    query: Params = {},
    replaceUrl = false,
    animationType?: NavAnimationType,
  ): Promise<boolean> {
    return this.open(address, query, replaceUrl, { animationType });
  }

  /** Goes back to the last page with that address, or opens it if there is none. */
  async routeBack<Address extends PageAddress>(
    address: Address,
    ...how: HowToOpen<PageQueries[Address]>
  ): Promise<boolean> {
    while (this.obstacle) await this.obstacle;
    const distance = this.history.find((entry) => addressOf(entry.url) === address);
    if (distance === undefined || distance > 0) return this.routeTo(address, ...how);
    this.overlays.closeAll();
    if (distance < 0) this.goInBrowser(this.history.pos + distance);
    return true;
  }

  /** Opens a page as the only one: the user cannot go back to earlier pages. */
  setPageRoot(address: PageAddress): Promise<boolean> {
    return this.open(address, {}, true, NEW_ROOT);
  }

  /** Closes the top overlay if that allows it. Without an overlay, goes back one page. */
  back(): NavBackResult {
    if (this.locked || this.returning) {
      void this.obstacle!.then(() => this.back());
      return NavBackResult.wentBack;
    }
    const { top } = this.overlays;
    const isDialog = top?.kind === 'dialog';
    if (top?.disableClose) return isDialog ? NavBackResult.dialogStays : NavBackResult.sheetStays;
    if (top) {
      this.overlays.close(top);
      return isDialog ? NavBackResult.closedDialog : NavBackResult.closedSheet;
    }
    const previous = (this.wanted ?? this.history.pos) - 1;
    if (previous < 0) return NavBackResult.nothingToDo;
    this.goInBrowser(previous);
    return NavBackResult.wentBack;
  }

  /** Whether "back" can close the top dialog or, without a dialog, reach an earlier page. Open sheets do not count. */
  get canGoBack(): boolean {
    const { top } = this.overlays;
    return top?.kind === 'dialog' ? !top.disableClose : this.history.at(-1) !== undefined;
  }

  /**
   * Turns off the phone's and the browser's back buttons until the returned function is called. If there are several
   * callers, all must have called theirs. The page's own back button still works.
   */
  hold(): () => void {
    const holder = {};
    this.holders.add(holder);
    return () => this.holders.delete(holder);
  }

  get isHeld(): boolean {
    return this.holders.size > 0;
  }

  /**
   * Opens a page that locks the app. Returns true if that page has opened, or another one that its guard chose instead.
   * Throws if the page cannot be loaded. Pages below may still be working: their own navigations wait until the app is
   * unlocked.
   */
  async lock<Address extends PageAddress>(address: Address, query: PageQueries[Address]): Promise<boolean> {
    const release = this.hold();
    this.locked = new PromiseOut();
    try {
      // A step back that has already begun would leave the lock's page again.
      while (this.isUnderWay) await this.arrival();
      this.unlocked = this.locked.promise;
      return await this.navigate(address, query, false);
    } finally {
      release();
      if (this.address !== address) this.endLock();
    }
  }

  /** Goes back from the page that locks the app. */
  async unlock(): Promise<void> {
    if (this.returning) await this.arrival();
    this.goInBrowser(this.history.pos - 1);
    await this.arrival();
    this.endLock();
  }

  private endLock(): void {
    this.locked?.resolve();
    this.locked = this.unlocked = undefined;
  }

  get canGoForward(): boolean {
    return this.history.at(1) !== undefined;
  }

  /** Waits until no navigation is running. */
  arrival(): Promise<boolean> {
    return firstValueFrom(this.isNavigating$.pipe(filter((isNavigating) => !isNavigating)));
  }

  /** The parameters of the running navigation, for guards and resolvers; otherwise those of the current page. */
  getQueryParams(of?: Addressed): QueryTexts {
    const { routerState } = this.router;
    return this.router.parametersOf(of ?? this.navigation?.extractedUrl ?? routerState.snapshot.root);
  }

  /**
   * Resolves when the app is unlocked, or when the browser has finished its current step. Undefined if a new navigation
   * may begin at once.
   */
  private get obstacle(): Promise<unknown> | undefined {
    return this.locked?.promise ?? (this.isUnderWay ? this.arrival() : undefined);
  }

  private get isUnderWay(): boolean {
    return this.wanted !== undefined || this.returning !== undefined;
  }

  private goInBrowser(position: number): void {
    const from = this.wanted ?? this.history.pos;
    if (position !== from) this.location.historyGo(position - from);
    this.wanted = position;
    this.isNavigating$.next(true); // the router reports the step only when the browser begins it
  }

  private get navigation(): Navigation | null {
    return untracked(this.router.currentNavigation);
  }

  private async open(
    path: string,
    query: Params,
    replaceUrl: boolean,
    info: NavigationInfo,
  ): Promise<boolean> {
    while (this.obstacle) await this.obstacle;
    return this.navigate(path, query, replaceUrl, info);
  }

  private async navigate(
    path: string,
    query: Params,
    replaceUrl: boolean,
    info: NavigationInfo = {},
  ): Promise<boolean> {
    const url = this.router.parseUrl(path);
    url.queryParams = { ...url.queryParams, ...query };
    if (await this.router.navigateByUrl(url, { replaceUrl, info })) return true;
    // A redirected navigation continues as a new one.
    await this.arrival();
    return this.arrived === info;
  }

  private follow(event: Event): void {
    if ('url' in event) this.console.lazyLog(() => ['RRR', EventType[event.type], addressOf(event.url)]);
    switch (event.type) {
      case EventType.NavigationStart:
        return this.start(this.navigation!);
      case EventType.RoutesRecognized:
        return this.recognize(this.navigation!);
      case EventType.ResolveStart:
        return this.resolving.set(true);
      case EventType.ResolveEnd:
        return this.resolving.set(false);
      case EventType.RouteConfigLoadStart:
        return this.fetching.set(true);
      case EventType.NavigationEnd:
        try {
          this.end(this.navigation!, event.urlAfterRedirects);
        } finally {
          // The browser may have taken only the first of several steps.
          this.settle(this.wanted !== undefined && this.wanted < this.history.pos);
        }
        return;
      case EventType.NavigationCancel:
        // Another navigation follows a redirected or superseded one.
        if (event.code === NavigationCancellationCode.Redirect) return;
        if (event.code === NavigationCancellationCode.SupersededByNewNavigation) return;
        this.settle();
        if (event.code !== NavigationCancellationCode.Aborted) return;
        this.returning = setTimeout(() => this.answerPress(), LONGEST_RETURN_MS);
        return this.isNavigating$.next(true);
      case EventType.NavigationError:
        void explainMissingPage(addressOf(event.url), !this.history.at(0), this.dialogs);
        return this.stay();
      case EventType.NavigationSkipped:
        return this.returning ? this.answerPress() : this.settle();
    }
  }

  /**
   * Stays on the current page after a failure. If the next page's constructor has thrown, the router has already
   * detached the current page.
   */
  private stay(): void {
    const id = this.history.at(0)?.id;
    if (id === undefined || !this.reuse.has(id)) return this.settle();
    if (this.direction !== 'forward') {
      this.reuse.putBack(id);
      return this.settle();
    }
    // The router returns the browser to the current page.
    this.wanted = this.history.pos;
    this.settle(true);
  }

  /** After a refused press of the browser's buttons, closes the top overlay, as the phone's back button does. */
  private answerPress(): void {
    this.settle();
    if (!this.isHeld && this.overlays.top) this.back();
  }

  private start(navigation: Navigation): void {
    const { initialUrl, extras } = navigation;
    const fromBrowser = isFromBrowser(navigation);
    const isPress = fromBrowser && this.wanted === undefined;
    if (isPress && (this.isHeld || this.overlays.top)) return navigation.abort();

    const address = this.router.serializeUrl(initialUrl);
    const distance = fromBrowser ? this.history.find((entry) => entry.url === address) : this.moved;
    const isNumbered = fromBrowser ? distance !== undefined : this.router.isLatest(initialUrl);
    if (!isNumbered) {
      this.console.warn('should not happen: no found nav_id when NavigationStart, will replace urlTree');
      // An address from an earlier run, or from before `setPageRoot`. The data of its page is lost, so the app starts
      // at its first page.
      const isLost = fromBrowser || (!this.history.at(0) && navIdOf(initialUrl) > 0);
      if (isLost) void this.navigate('/', {}, true, NEW_ROOT);
      else void this.router.navigateByUrl(initialUrl, extras);
      return;
    }
    this.moved = distance!;
    this.activated = undefined;
    this.overlays.closeAll();

    const { newRoot, animationType } = infoOf(extras);
    if (newRoot || !this.history.at(0)) this.direction = 'bootstrap';
    else if (fromBrowser) this.direction = this.moved > 0 ? 'forward' : 'back';
    else this.direction = extras.replaceUrl ? 'replace' : 'forward';
    // Going back plays the transition with which the page came.
    this.animationType = (this.direction === 'back' ? this.state?.animationType : animationType) ?? 'X-AXIS';
    this.reuse.keepsPage = this.direction !== 'back';
    this.isNavigating$.next(true);
  }

  /** Numbers a navigation again if an absolute redirect in the route table has dropped the number. */
  private recognize(navigation: Navigation): void {
    const { finalUrl, extras } = navigation;
    if (isFromBrowser(navigation) || this.router.isLatest(finalUrl!)) return;
    void this.router.navigateByUrl(finalUrl!, extras);
  }

  private end(navigation: Navigation, url: string): void {
    const instance = this.activated;
    if (!instance) throw new Error('no found activated page, please check your [routerLink] config.');
    if (isFromBrowser(navigation)) return this.history.go(this.moved, instance);
    const id = navIdOf(navigation.initialUrl);
    this.arrived = infoOf(navigation.extras);
    const { animationType } = this.arrived;
    const entry = { id, url, state: { animationType }, instance };
    if (this.direction === 'bootstrap') this.history.put(-Infinity, entry);
    else this.history.put(this.moved + (this.direction === 'forward' ? 1 : 0), entry);
  }

  /** @param isOnItsWay whether the browser has further steps to go */
  private settle(isOnItsWay = false): void {
    const { entries, pos } = this.history;
    this.moved = 0;
    clearTimeout(this.returning);
    this.returning = undefined;
    // The browser may have dropped a step: do not wait for it for ever.
    const { wanted } = this;
    if (isOnItsWay)
      setTimeout(() => this.wanted === wanted && !this.navigation && this.settle(), LONGEST_RETURN_MS);
    else this.wanted = undefined;
    this.resolving.set(false);
    this.fetching.set(false);
    this.isNavigating$.next(isOnItsWay);
    this.router.keepOnly(new Set(entries.map(({ id }) => id)));
    this.reuse.keepOnly(new Set(entries.slice(0, pos + 1).map(({ id }) => id)));
  }
}

/** Reports the pages of its outlet to the controller. */
@Directive({ selector: 'router-outlet' })
export class NavRouterOutletDirective {
  constructor() {
    const outlet = inject(RouterOutlet);
    const { pageActiveState$ } = inject(NavController);
    const report = (type: PageActiveEvent['type']) => (target: unknown) =>
      pageActiveState$.next({ type, target: target as object });
    outlet.activateEvents.subscribe(report('activate'));
    outlet.attachEvents.subscribe(report('attachEvents'));
    outlet.deactivateEvents.subscribe(report('deactivate'));
  }
}

/**
 * Provides the router with numbered navigations and stored pages. The controller must exist before the first
 * navigation.
 */
export function provideNavigation(routes: Routes): (Provider | EnvironmentProviders)[] {
  return [
    provideRouter(
      routes,
      withInMemoryScrolling({ scrollPositionRestoration: 'enabled' }),
      // When a navigation is refused, the browser's history returns to the entry of the current page.
      withRouterConfig({ canceledNavigationResolution: 'computed' }),
    ),
    NavIdRouter,
    { provide: Router, useExisting: NavIdRouter },
    { provide: RouteReuseStrategy, useExisting: NavRouteReuseStrategy },
    { provide: OverlayContainer, useClass: RootOverlayContainer },
    provideEnvironmentInitializer(() => void inject(NavController)),
  ];
}

/** Data that belongs to a navigation, also after redirects, and never reaches the browser. */
interface NavigationInfo {
  readonly animationType?: NavAnimationType;
  /** The page becomes the only one in the history. */
  readonly newRoot?: boolean;
}

const NEW_ROOT: NavigationInfo = { newRoot: true, animationType: 'none' };

const isFromBrowser = ({ trigger }: Navigation): boolean => trigger !== 'imperative';
const infoOf = ({ info }: NavigationBehaviorOptions): NavigationInfo => (info ?? {}) as NavigationInfo;
/** The page's address, without the slash at its beginning and the query. */
const addressOf = (url: string): PageAddress => url.replace(/^\/|[?#].*$/gs, '') as PageAddress;
