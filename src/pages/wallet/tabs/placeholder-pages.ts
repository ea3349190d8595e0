/*
 * Two pages with fixed content and no logic of their own. The trade page puts the shared notice
 * into the common page frame, while the settings page shows a plain text in it.
 */
import { Component } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/**
 * Merges both paths into the navigation's list of pages. `NoQuery` marks them as pages that take
 * no parameters.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/trade': NoQuery;
    'wallet/settings': NoQuery;
  }
}

/** A placeholder for parts of the app that are still to come. */
@Component({
  selector: 'w-stay-tuned',
  template: `
    <img class="w-52" src="/assets/state-trade.png" alt="" />
    <p class="text-text mt-4" i18n="@@tabs.stayTuned">Stay Tuned</p>
  `,
  host: { class: 'grid h-full place-content-center justify-items-center' },
})
export class StayTunedComponent {}

@Component({
  selector: 'w-trade-page',
  imports: [PAGE_KIT, StayTunedComponent],
  template: `
    <common-page headerTitle="Trade" i18n-headerTitle="@@tabs.trade" contentBackground="env">
      <w-stay-tuned />
    </common-page>
  `,
})
export class TradePage extends PageBase {}

@Component({
  selector: 'w-settings-page',
  imports: [PAGE_KIT],
  template: `
    <!-- eslint-disable-next-line no-restricted-syntax -- nobody reads it yet -->
    <common-page contentSafeArea><p>settings works!</p></common-page>
  `,
})
export class SettingsPage extends PageBase {}
