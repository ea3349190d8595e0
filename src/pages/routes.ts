import type { Routes } from '@angular/router';
import { accountRoutes, entryRoutes } from './onboarding/routes';
import { assetRoutes, homeRoutes } from './wallet/routes';

/** Everything under "wallet". A path that nothing matches ends at the sign-in page, whose guard sends the user on. */
export const walletRoutes: Routes = [
  ...entryRoutes,
  ...homeRoutes,
  { path: 'mnemonic', children: [...accountRoutes, ...assetRoutes] },
  { path: '**', redirectTo: 'wallet-sign-in' },
];
