import type { Routes } from '@angular/router';
import { beginAtSignIn } from './onboarding/entry-guards';
import { accountRoutes, entryRoutes, lockRoutes } from './onboarding/routes';
import { inviteRoutes as invitePages } from './payment/invite/routes';
import { assetRoutes, homeRoutes, mimeRoutes } from './wallet/routes';

/** Everything under "wallet". A path that nothing matches ends at the sign-in page, whose guard sends the user on. */
export const walletRoutes: Routes = [
  {
    path: '',
    canActivateChild: [beginAtSignIn],
    children: [
      ...entryRoutes,
      ...homeRoutes,
      { path: 'mnemonic', children: [...accountRoutes, ...assetRoutes] },
      { path: 'mime', children: [...mimeRoutes, ...lockRoutes] },
      { path: '**', redirectTo: 'wallet-sign-in' },
    ],
  },
];

/** Everything under "invite". */
export const inviteRoutes: Routes = [{ path: '', canActivateChild: [beginAtSignIn], children: invitePages }];
