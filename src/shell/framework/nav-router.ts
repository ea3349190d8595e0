import { inject, Injectable, type ComponentRef } from '@angular/core';
import {
  ChildrenOutletContexts,
  destroyDetachedRouteHandle,
  PRIMARY_OUTLET,
  Router,
  UrlTree,
  type ActivatedRoute,
  type ActivatedRouteSnapshot,
  type DetachedRouteHandle,
  type NavigationBehaviorOptions,
  type Params,
  type RouteReuseStrategy,
} from '@angular/router';
import { registerDevHandle } from './dev-registry';

/** Query parameters as a page receives them: texts, or a list of texts for a parameter given several times. */
export type QueryTexts = Record<string, string | string[]>;

/** The only query parameter that is visible in an address. */
const NAV_ID = '__nav_id__';

export interface Addressed {
  readonly queryParams: Params;
}

/** The navigation's number, or NaN. */
export const navIdOf = ({ queryParams }: Addressed): number => Number(queryParams[NAV_ID]);

/**
 * Numbers each navigation that the app starts, and puts the number into the address in place of the page's parameters.
 * These may be secrets: they stay in memory, and never reach the address bar, the browser's history or a log.
 */
@Injectable()
export class NavIdRouter extends Router {
  private count = 0;
  private readonly parameters = new Map<number, QueryTexts>();

  override navigateByUrl(url: string | UrlTree, extras: NavigationBehaviorOptions = {}): Promise<boolean> {
    const { root, queryParams, fragment } = typeof url === 'string' ? this.parseUrl(url) : url;
    const id = ++this.count;
    this.parameters.set(id, toTexts(queryParams));
    return super.navigateByUrl(new UrlTree(root, { [NAV_ID]: String(id) }, fragment), extras);
  }

  parametersOf(address: Addressed): QueryTexts {
    return { ...this.parameters.get(navIdOf(address)) };
  }

  isLatest(address: Addressed): boolean {
    return navIdOf(address) === this.count;
  }

  keepOnly(ids: ReadonlySet<number>): void {
    for (const id of this.parameters.keys()) if (!ids.has(id)) this.parameters.delete(id);
  }
}

function toTexts(query: Params): QueryTexts {
  const given = Object.entries(query).filter(([name, value]) => name !== NAV_ID && value != null);
  return Object.fromEntries(
    given.map(([name, value]) => [name, Array.isArray(value) ? value.map(String) : String(value)]),
  );
}

/** The members of Angular's `DetachedRouteHandle`, which its type does not declare. */
interface RouteHandle {
  readonly componentRef: ComponentRef<unknown>;
  readonly route: { readonly value: ActivatedRoute };
}

/** Keeps pages alive while others cover them, each under the number of its navigation. */
@Injectable({ providedIn: 'root' })
export class NavRouteReuseStrategy implements RouteReuseStrategy {
  /**
   * Whether to keep the page that the user leaves. Even a replaced page is kept until the next page has been created.
   */
  keepsPage = false;
  private readonly pages = new Map<number, DetachedRouteHandle>();
  private readonly outlets = inject(ChildrenOutletContexts);

  constructor() {
    registerDevHandle('rrs', this);
  }

  shouldDetach(): boolean {
    return this.keepsPage;
  }

  store(route: ActivatedRouteSnapshot, page: DetachedRouteHandle | null): void {
    if (page) this.pages.set(navIdOf(route), page);
    else this.pages.delete(navIdOf(route));
  }

  shouldAttach(route: ActivatedRouteSnapshot): boolean {
    return route.component !== null && this.pages.has(navIdOf(route));
  }

  retrieve(route: ActivatedRouteSnapshot): DetachedRouteHandle | null {
    return this.pages.get(navIdOf(route)) ?? null;
  }

  /** Each navigation opens a page of its own, even at the same path. Only the routes around pages are reused. */
  shouldReuseRoute(future: ActivatedRouteSnapshot, current: ActivatedRouteSnapshot): boolean {
    const names = Object.keys(future.params);
    return (
      future.routeConfig === current.routeConfig &&
      names.length === Object.keys(current.params).length &&
      names.every((name) => future.params[name] === current.params[name]) &&
      (!future.routeConfig || future.firstChild !== null || navIdOf(future) === navIdOf(current))
    );
  }

  has(id: number): boolean {
    return this.pages.has(id);
  }

  /** Shows a kept page again, without a navigation. Pages contain no outlets, so nothing else has to be restored. */
  putBack(id: number): void {
    const { componentRef, route } = this.pages.get(id) as RouteHandle;
    this.pages.delete(id);
    this.outlets.getContext(PRIMARY_OUTLET)!.outlet!.attach(componentRef, route.value);
  }

  /** Destroys all other pages. If the user goes forward to one of them, it is created again. */
  keepOnly(ids: ReadonlySet<number>): void {
    for (const [id, page] of [...this.pages].reverse()) {
      if (ids.has(id)) continue;
      this.pages.delete(id);
      destroyDetachedRouteHandle(page);
    }
  }
}
