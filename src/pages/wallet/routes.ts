import type { Routes } from '@angular/router';

/** The tab shell and the pages that it leads to: under "wallet". */
export const homeRoutes: Routes = [];

/** Tokens, transfers and histories: under "wallet/mnemonic". */
export const assetRoutes: Routes = [];
