/*
 * Maps the path of the invite code page to its component, which is loaded on demand.
 */
import type { Routes } from '@angular/router';

/** The referral programme: under "invite". */
export const inviteRoutes: Routes = [
  {
    path: 'my-invite-code',
    title: $localize`:@@invite.myCode:My Invite Code`,
    loadComponent: async () => (await import('./my-invite-code-page')).MyInviteCodePage,
  },
];
