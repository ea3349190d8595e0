/*
 * Maps URL paths to pages in three lists, each for its own parent path. Each route loads its
 * component with a dynamic import, so that a page's code is fetched only when something needs it.
 * Guards decide whether a navigation may go on, and resolvers fetch data before the page is shown.
 * The titles are localized as soon as this module is evaluated, so translations that are loaded at
 * run time must be in place before it is imported.
 */
import type { Routes } from '@angular/router';
import {
  IsLarkspireChainResolver,
  ScannerGuard,
  TabsGuard,
  tabsRouteResolve,
} from '#pages/onboarding/entry-guards';
import { walletListResolveMap } from '#pages/shared/wallet-directory';
import { ModifyAddressResolver } from './address-book/address-types';

/** The tab shell and the pages that it leads to: under "wallet". */
export const homeRoutes: Routes = [
  {
    path: 'tabs',
    title: $localize`:@@tabs.title:Tabs`,
    canActivate: [TabsGuard],
    resolve: tabsRouteResolve,
    // The import path is a literal here and in the other routes, because a bundler can split off a
    // page only if it can read the path. If the import fails, so does the navigation.
    loadComponent: async () => (await import('./tabs/tabs')).TabsComponent,
  },
  {
    path: 'home',
    title: $localize`:@@home.title:Home`,
    // The tabs' component imports this page statically for its first tab, so the code is already
    // there once the tabs have been loaded.
    loadComponent: async () => (await import('./home/home-page')).HomePage,
  },
  {
    path: 'trade',
    title: $localize`:@@tabs.trade:Trade`,
    // Shares a module with the settings page below, so loading either brings in both.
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
  {
    path: 'home-receive',
    title: $localize`:@@receive.title:Receive`,
    // The tabs load this module ahead when they have built their pages, so that this import also
    // works without a network.
    loadComponent: async () => (await import('./receive/home-receive-page')).HomeReceivePage,
  },
  {
    path: 'scanner',
    title: $localize`:@@scanner.routeTitle:Scanner`,
    canActivate: [ScannerGuard],
    loadComponent: async () => (await import('./scanner/scanner-page')).ScannerPage,
  },
  {
    path: 'home-add-token',
    title: $localize`:@@tokens.addTitle:Add Token`,
    // With the prefix "wallet/", the path is also the key under which the page declares its query
    // in `PageQueries`. A rename has to change both.
    loadComponent: async () => (await import('./tokens/home-add-token-page')).HomeAddTokenPage,
  },
  {
    path: 'home-token-info',
    title: $localize`:@@tokens.infoTitle:Token Detail`,
    loadComponent: async () => (await import('./tokens/home-token-info-page')).HomeTokenInfoPage,
  },
];

/** The Me tab's pages: under "wallet/mime". */
export const mimeRoutes: Routes = [
  {
    path: '',
    pathMatch: 'full',
    title: $localize`:@@tabs.me:Me`,
    // The same component also serves as a tab's page, where the tabs create it without the router.
    loadComponent: async () => (await import('./me/mime-page')).MimePage,
  },
  {
    path: 'mime-language',
    title: $localize`:@@me.languageTitle:language`,
    loadComponent: async () => (await import('./me/mime-language-page')).MimeLanguagePage,
  },
  {
    path: 'address-book',
    title: $localize`:@@addressBook.title:Address Book`,
    loadComponent: async () => (await import('./address-book/address-book-page')).AddressBookPage,
  },
  {
    path: 'modify-address',
    title: $localize`:@@addressBook.modifyTitle:Modify Address`,
    resolve: { address: ModifyAddressResolver },
    loadComponent: async () => (await import('./address-book/modify-address-page')).ModifyAddressPage,
  },
  {
    path: 'select-address-type',
    title: $localize`:@@addressBook.typeTitle:Select Address Type`,
    loadComponent: async () =>
      (await import('./address-book/select-address-type-page')).SelectAddressTypePage,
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
  {
    path: 'home-token-details',
    resolve: { isLarkspireChain: IsLarkspireChainResolver },
    // The resolved value reaches the page under the key `isLarkspireChain`. This route and the
    // next set no title of their own.
    loadComponent: async () => (await import('./history/home-token-details-page')).HomeTokenDetailsPage,
  },
  {
    path: 'home-token-transaction-details',
    loadComponent: async () =>
      (await import('./history/home-token-transaction-details-page')).HomeTokenTransactionDetailsPage,
  },
];
