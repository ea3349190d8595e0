/*
 * Maps paths to pages in three exported lists, each meant for its own parent path. Every page is
 * loaded with a dynamic import, so its code is fetched only when it is needed. The list
 * secretRoutes is not exported: accountRoutes takes it in and gives each entry the guard
 * openedByApp. A new page that shows a secret therefore gets the guard just by being put into that
 * list. The guard replaces any canActivate that such an entry sets itself.
 */
import type { Route, Routes } from '@angular/router';
import { MnemonicResolver, openedByApp, WalletSignInGuard } from './entry-guards';

/** Signing in, and adding wallets: under "wallet". */
export const entryRoutes: Routes = [
  {
    path: 'wallet-sign-in',
    title: $localize`:@@onboarding.title.signIn:Sign in`,
    canActivate: [WalletSignInGuard],
    // The only entry of this list with a guard, which can refuse the page or redirect before it
    // opens.
    loadComponent: async () => (await import('./wallet-sign-in-page')).WalletSignInPage,
  },
  {
    path: 'home-add-wallets',
    title: $localize`:@@wallets.add:Add Wallet`,
    loadComponent: async () => (await import('./add-wallet/home-add-wallets-page')).HomeAddWalletsPage,
  },
  {
    path: 'home-import-wallet',
    title: $localize`:@@addWallet.importRoute:Import Wallet`,
    loadComponent: async () => (await import('./add-wallet/home-import-wallet-page')).HomeImportWalletPage,
  },
  {
    path: 'home-create-wallet',
    title: $localize`:@@onboarding.create:Create Wallet`,
    loadComponent: async () => (await import('./add-wallet/home-create-wallet-page')).HomeCreateWalletPage,
  },
  {
    path: 'home-one-step-create-wallet',
    title: $localize`:@@onboarding.create:Create Wallet`,
    // The title shares its message id with the route above and with the button on the first page,
    // so one translation serves all of them and their source texts have to stay the same.
    loadComponent: async () =>
      (await import('./add-wallet/home-one-step-create-wallet-page')).HomeOneStepCreateWalletPage,
  },
];

/** They show a phrase or a key, or lead to it. */
const secretRoutes: Routes = [
  {
    path: 'mnemonic-backup-tips',
    // No title here: Angular then uses the title of the nearest parent route that has one. The
    // full path is "wallet/mnemonic/mnemonic-backup-tips", which is the key that the page adds to
    // PageQueries, so a new path must be changed in both places.
    loadComponent: async () => (await import('./mnemonic-backup-tips-page')).MnemonicBackupTipsPage,
  },
  {
    path: 'mnemonics-backup',
    resolve: { mnemonic: MnemonicResolver },
    // Angular waits for the resolver before it opens the page, so the words are there when the
    // page starts. The page looks them up by the name "mnemonic".
    loadComponent: async () => (await import('./mnemonics-backup-page')).MnemonicsBackupPage,
  },
  {
    path: 'mnemonic-confirm-backup',
    // Needs no resolver, because the page before it passes the words in the query.
    loadComponent: async () => (await import('./mnemonic-confirm-backup-page')).MnemonicConfirmBackupPage,
  },
  {
    path: 'export-private-key-tips',
    title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
    // This page and the three after it come from one module, which is loaded once and then reused
    // for the others.
    loadComponent: async () => (await import('./management/secret-pages')).ExportPrivateKeyTipsPage,
  },
  {
    path: 'export-private-key',
    title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
    loadComponent: async () => (await import('./management/secret-pages')).ExportPrivateKeyPage,
  },
  {
    path: 'address-password-tips',
    title: $localize`:@@addressPassword.export:Export Address Password`,
    loadComponent: async () => (await import('./management/secret-pages')).AddressPasswordTipsPage,
  },
  {
    path: 'address-password-backup',
    title: $localize`:@@addressPassword.export:Export Address Password`,
    loadComponent: async () => (await import('./management/secret-pages')).AddressPasswordBackupPage,
  },
];

/** First run, backup, passwords and the management of a wallet: under "wallet/mnemonic". */
export const accountRoutes: Routes = [
  { path: '', pathMatch: 'full', loadComponent: async () => (await import('./mnemonic-page')).MnemonicPage },
  {
    path: 'unreadable-wallet',
    // The empty path above matches only the bare parent path, because of pathMatch 'full'; longer
    // paths are left to this entry and the ones below.
    loadComponent: async () => (await import('./unreadable-wallet-page')).UnreadableWalletPage,
  },
  {
    path: 'mnemonic-create-wallet',
    title: $localize`:@@onboarding.title.create:Mnemonic create wallet`,
    loadComponent: async () => (await import('./mnemonic-create-wallet-page')).MnemonicCreateWalletPage,
  },
  {
    path: 'mnemonic-recover-wallet',
    // Can be opened with a phrase in the query parameter "word", which the page then fills in.
    loadComponent: async () => (await import('./mnemonic-recover-wallet-page')).MnemonicRecoverWalletPage,
  },
  {
    path: 'user-agreement',
    title: $localize`:@@onboarding.title.agreement:User agreement`,
    loadComponent: async () => (await import('./user-agreement-page')).UserAgreementPage,
  },
  {
    path: 'manage',
    title: $localize`:@@manage.title:Manage`,
    loadComponent: async () => (await import('./management/manage-page')).ManagePage,
  },
  {
    path: 'manage-identity-wallet',
    title: $localize`:@@manage.identityTitle:Manage Identity Wallet`,
    loadComponent: async () =>
      (await import('./management/manage-identity-wallet-page')).ManageIdentityWalletPage,
  },
  {
    path: 'change-password',
    title: $localize`:@@manage.changePassword:Change Password`,
    loadComponent: async () => (await import('./management/password-pages')).ChangePasswordPage,
  },
  {
    path: 'reset-password',
    title: $localize`:@@manage.resetPassword:Reset Password`,
    // Comes from the same module as the page for changing the password, so after a visit to either
    // page the other needs no further download.
    loadComponent: async () => (await import('./management/password-pages')).ResetPasswordPage,
  },
  {
    path: 'set-transaction-password',
    title: $localize`:@@payment.setPassword:Set Transaction Password`,
    loadComponent: async () => (await import('./transaction-password-page')).SetTransactionPasswordPage,
  },
  ...secretRoutes.map((route): Route => ({ ...route, canActivate: [openedByApp] })),
];

/** The application lock: under "wallet/mime". */
export const lockRoutes: Routes = [
  {
    path: 'verify-fingerprint',
    title: $localize`:@@fingerprint.title:Verify Fingerprint`,
    // Like the other lists, this one holds paths relative to its parent, so the prefix
    // "wallet/mime" must not be repeated here.
    loadComponent: async () => (await import('./verify-fingerprint-page')).VerifyFingerprintPage,
  },
  {
    path: 'application-lock',
    title: $localize`:@@onboarding.title.lock:Application lock`,
    loadComponent: async () => (await import('./application-lock-page')).ApplicationLockPage,
  },
];
