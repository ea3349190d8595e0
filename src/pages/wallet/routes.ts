import { Component } from '@angular/core';
import type { Routes } from '@angular/router';
import { TabsGuard, tabsRouteResolve } from '#pages/onboarding/entry-guards';
import { PageBase } from '#shell/framework/bases';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

@Component({ selector: 'w-tabs', imports: [PAGE_KIT], template: '<common-page headerTitle="Ravelin" />' })
class TabsComponent extends PageBase {}

/** The tab shell and the pages that it leads to: under "wallet". */
export const homeRoutes: Routes = [
  {
    path: 'tabs',
    component: TabsComponent,
    canActivate: [TabsGuard],
    resolve: tabsRouteResolve,
  },
];

/** Tokens, transfers and histories: under "wallet/mnemonic". */
export const assetRoutes: Routes = [];
