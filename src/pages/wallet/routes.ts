import type { Routes } from '@angular/router';
import { TabsGuard, tabsRouteResolve } from '#pages/onboarding/entry-guards';
import { walletListResolveMap } from '#pages/shared/wallet-directory';

/** The tab shell and the pages that it leads to: under "wallet". */
export const homeRoutes: Routes = [
  {
    path: 'tabs',
    title: $localize`:@@tabs.title:Tabs`,
    canActivate: [TabsGuard],
    resolve: tabsRouteResolve,
    loadComponent: async () => (await import('./tabs/tabs')).TabsComponent,
  },
  {
    path: 'home',
    title: $localize`:@@home.title:Home`,
    loadComponent: async () => (await import('./home/home-page')).HomePage,
  },
  {
    path: 'trade',
    title: $localize`:@@tabs.trade:Trade`,
    loadComponent: async () => (await import('./tabs/placeholder-pages')).TradePage,
  },
  {
    path: 'settings',
    title: $localize`:@@tabs.settings:Settings`,
    loadComponent: async () => (await import('./tabs/placeholder-pages')).SettingsPage,
  },
  {
    path: 'home-manage-wallets',
    title: $localize`:@@wallets.manageTitle:Manage Wallet`,
    resolve: walletListResolveMap,
    loadComponent: async () => (await import('./wallets/wallet-pages')).HomeManageWalletsPage,
  },
];

/** The Me tab's pages: under "wallet/mime". */
export const mimeRoutes: Routes = [
  {
    path: '',
    pathMatch: 'full',
    title: $localize`:@@tabs.me:Me`,
    loadComponent: async () => (await import('./me/mime-page')).MimePage,
  },
  {
    path: 'mime-language',
    title: $localize`:@@me.languageTitle:language`,
    loadComponent: async () => (await import('./me/mime-language-page')).MimeLanguagePage,
  },
];

/** Tokens, transfers and histories: under "wallet/mnemonic". */
export const assetRoutes: Routes = [
  {
    path: 'home-transfer',
    title: $localize`:@@transfer.title:Transfer`,
    loadComponent: async () => (await import('./transfer/home-transfer-page')).HomeTransferPage,
  },
  {
    path: 'home-select-token',
    title: $localize`:@@transfer.selectAsset:Select Asset`,
    loadComponent: async () => (await import('./transfer/home-select-token-page')).HomeSelectTokenPage,
  },
];
