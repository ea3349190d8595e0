import type { Routes } from '@angular/router';
import { MnemonicResolver, WalletSignInGuard } from './entry-guards';

/** Signing in, and adding wallets: under "wallet". */
export const entryRoutes: Routes = [
  {
    path: 'wallet-sign-in',
    title: $localize`:@@onboarding.title.signIn:Sign in`,
    canActivate: [WalletSignInGuard],
    loadComponent: async () => (await import('./wallet-sign-in-page')).WalletSignInPage,
  },
];

/** First run, backup, passwords and the management of a wallet: under "wallet/mnemonic". */
export const accountRoutes: Routes = [
  { path: '', pathMatch: 'full', loadComponent: async () => (await import('./mnemonic-page')).MnemonicPage },
  {
    path: 'mnemonic-create-wallet',
    title: $localize`:@@onboarding.title.create:Mnemonic create wallet`,
    loadComponent: async () => (await import('./mnemonic-create-wallet-page')).MnemonicCreateWalletPage,
  },
  {
    path: 'mnemonic-recover-wallet',
    loadComponent: async () => (await import('./mnemonic-recover-wallet-page')).MnemonicRecoverWalletPage,
  },
  {
    path: 'mnemonic-backup-tips',
    loadComponent: async () => (await import('./mnemonic-backup-tips-page')).MnemonicBackupTipsPage,
  },
  {
    path: 'mnemonics-backup',
    resolve: { mnemonic: MnemonicResolver },
    loadComponent: async () => (await import('./mnemonics-backup-page')).MnemonicsBackupPage,
  },
  {
    path: 'mnemonic-confirm-backup',
    loadComponent: async () => (await import('./mnemonic-confirm-backup-page')).MnemonicConfirmBackupPage,
  },
  {
    path: 'user-agreement',
    title: $localize`:@@onboarding.title.agreement:User agreement`,
    loadComponent: async () => (await import('./user-agreement-page')).UserAgreementPage,
  },
  {
    path: 'set-transaction-password',
    title: $localize`:@@payment.setPassword:Set Transaction Password`,
    loadComponent: async () => (await import('./transaction-password-page')).SetTransactionPasswordPage,
  },
];

/** The application lock: under "wallet/mime". */
export const lockRoutes: Routes = [
  {
    path: 'verify-fingerprint',
    title: $localize`:@@fingerprint.title:Verify Fingerprint`,
    loadComponent: async () => (await import('./verify-fingerprint-page')).VerifyFingerprintPage,
  },
  {
    path: 'application-lock',
    title: $localize`:@@onboarding.title.lock:Application lock`,
    loadComponent: async () => (await import('./application-lock-page')).ApplicationLockPage,
  },
];
