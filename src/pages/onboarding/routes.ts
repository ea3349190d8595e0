import type { Routes } from '@angular/router';

/** Signing in, and adding wallets: under "wallet". */
export const entryRoutes: Routes = [];

/** First run, backup, passwords and the management of a wallet: under "wallet/mnemonic". */
export const accountRoutes: Routes = [];
