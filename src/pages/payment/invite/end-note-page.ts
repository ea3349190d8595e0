/*
 * Shows a fixed notice in place of the referral programme. The page loads nothing and keeps no
 * state of its own. The one action is the header button, which leads to the history, where the
 * notice sends users who still want to withdraw rewards.
 */
import { Component } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { HeaderButtonComponent } from '../frame/header-button';

/**
 * Registers the route for type checks alone. NoQuery says that it takes no parameters, so a caller
 * has nothing to pass.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'invite/end-note': NoQuery;
  }
}

/** Tells the user that the operator has ended the referral programme. */
@Component({
  selector: 'ky-end-note',
  imports: [HeaderButtonComponent, IconComponent, PAGE_KIT],
  template: `
    <common-page headerTitle="" contentBackground="env" headerBackground="env">
      <button endMenu wHeaderButton="history" i18n="@@orders.history" (click)="nav.routeTo('history')">
        History
      </button>
      <div class="grid min-h-full content-center justify-items-center gap-2 px-8 pb-24 text-center">
        <ky-icon class="text-8xl" name="no-data" />
        <p class="text-title/75 text-sm" i18n="@@invite.ended">Oops,the event has ended.</p>
        <p class="text-title/75 text-sm" i18n="@@invite.nextTime">Come earlier next time!~</p>
        <p class="mt-4 font-bold" i18n="@@invite.withdrawalEnds">
          Withdrawal for referral rewards will close on March 1,2024.If you haven't withdrawn yet,click the
          ICON in the top right corner of this page to do so.
        </p>
      </div>
    </common-page>
  `,
})
export class EndNotePage extends PageBase {}
