/*
 * Builds a small wallet out of the page frame, with made-up data and no server. start() boots an
 * Angular app whose outlet shows the page that the route table names, and the pages reach each
 * other through nav.routeTo or a wNavLink. What one page tells the next travels in the query,
 * whose shape is declared in PageQueries. Texts are chosen once, in the language the document has
 * when this module loads.
 */
import { Component, provideZonelessChangeDetection } from '@angular/core';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { bootstrapApplication } from '@angular/platform-browser';
import type { Routes } from '@angular/router';
import { setupSafeAreaStyles } from '#shell/device/bars';
import { BarcodeScannerPlugin } from '#shell/device/camera';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { AppComponentToken } from '#shell/framework/environment';
import { provideNavigation, type NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { CommonPagesOutlet, PAGES_PROVIDERS } from '#ui-kit/page/pages-outlet';

/**
 * Merges the queries of these pages into the navigation module's own interface. The keys are the
 * paths of the route table below, so a renamed path has to be changed in both places.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    transfer: { symbol: string; amount: string };
    history: { symbol: string };
    settings: NoQuery;
  }
}

/** Whether this sample, a small wallet of four pages in the page frame, is in Chinese, like the browser. */
const inChinese = document.documentElement.lang.startsWith('zh');
/**
 * Both texts are passed in, and the choice is made at the call. Texts kept in fields or in the
 * route table therefore do not follow a later change of the document's language.
 */
const say = (english: string, chinese: string) => (inChinese ? chinese : english);

/**
 * Amounts fall quickly down the list, which gives numbers of different widths: index 0 is divided
 * by 1 and gives 123456.7890, index 1 by 2 and gives 61728.3945, index 2 by 5 and gives
 * 24691.3578. They are strings, as the transfer query demands.
 */
const assets = [
  'RVLN',
  'ETH',
  'TRX',
  'BNB',
  'BTC',
  'OVT',
  'CLQ',
  'DNM',
  'PWZ',
  'VRLX',
  'USDT',
  'USDC',
  'ZUSK',
  'FIL',
].map((symbol, index) => ({ symbol, amount: (123456.789 / (index * index + 1)).toFixed(4) }));

/**
 * The list is tracked by symbol, so symbols must not repeat. A click passes the whole asset as the
 * query, which fits because an asset has just the symbol and amount that the transfer page's query
 * declares.
 */
@Component({
  selector: 'sample-home',
  imports: [PAGE_KIT],
  template: `
    <common-page
      headerTitle="Ravelin"
      titleColor="white"
      headerBackground="primary"
      headerButtonColor="light"
      contentBackground="env-2"
    >
      <button
        endMenu
        voRippleButton
        class="-mr-2 h-11 px-2 text-white"
        (click)="nav.routeTo('settings', {}, false, 'Y-AXIS')"
      >
        {{ text.settings }}
      </button>
      <section class="bg-primary px-5 pt-2 pb-14 text-white">
        <p class="text-sm opacity-80">{{ text.total }}</p>
        <p class="text-4xl font-semibold tabular-nums">$ 24,681.35</p>
      </section>
      <ul class="mx-5 -mt-8 rounded-2xl bg-white py-2 shadow-sm">
        @for (asset of assets; track asset.symbol) {
          <li>
            <button
              voRippleButton
              class="flex w-full items-center gap-3 px-4 py-3"
              (click)="nav.routeTo('transfer', asset)"
            >
              <span class="grid size-10 place-items-center rounded-full bg-env font-semibold text-primary">{{
                asset.symbol[0]
              }}</span>
              <span class="text-title font-medium">{{ asset.symbol }}</span>
              <span class="text-title ml-auto tabular-nums">{{ asset.amount }}</span>
            </button>
          </li>
        }
      </ul>
    </common-page>
  `,
})
class HomePage extends PageBase {
  protected readonly assets = assets;
  protected readonly text = { total: say('Total assets', '总资产'), settings: say('Settings', '设置') };
}

/**
 * The empty block of 600 pixels makes the content long enough to scroll beneath the translucent
 * header and footer. Two buttons carry the footer attribute, so the frame has to place more than
 * one element there.
 */
@Component({
  selector: 'sample-transfer',
  imports: [PAGE_KIT, ReactiveFormsModule],
  template: `
    <common-page
      [headerTitle]="text.title + ' ' + symbol"
      contentSafeArea
      headerTranslucent
      footerTranslucent
    >
      <button
        endMenu
        voRippleButton
        class="text-primary -mr-2 h-11 px-2"
        (click)="nav.routeTo('history', { symbol })"
      >
        {{ text.history }}
      </button>
      @for (field of fields; track field.label) {
        <label class="mt-5 block">
          <span class="text-text text-sm">{{ field.label }}</span>
          <input
            class="border-line focus:border-primary mt-1 block h-12 w-full rounded-xl border px-4 outline-none"
            [formControl]="field.control"
            [placeholder]="field.hint"
          />
        </label>
      }
      <p class="text-text mt-6 text-sm">{{ text.hint }}</p>
      <div class="h-[600px]"></div>
      <button
        footer
        voRippleButton
        class="bg-primary h-12 rounded-full font-medium text-white"
        (click)="send()"
      >
        {{ text.send }}
      </button>
      <button
        footer
        voRippleButton
        disabled
        class="border-line text-subtext h-12 rounded-full border font-medium"
      >
        {{ text.later }}
      </button>
    </common-page>
  `,
})
class TransferPage extends PageBase {
  /**
   * Empty unless the query brings a symbol. The title shows it, and both ways to the history page
   * pass it on.
   */
  @PageBase.QueryParam('symbol') symbol = '';
  protected readonly text = {
    title: say('Send', '转账'),
    history: say('History', '记录'),
    hint: say(
      'Transfers on the chain cannot be taken back. Check the address before you send.',
      '链上转账无法撤回，发送前请仔细核对收款地址。',
    ),
    send: say('Send', '确认转账'),
    later: say('Save for later', '稍后再说'),
  };
  /**
   * The template tracks the fields by label, so the labels must differ in either language.
   */
  protected readonly fields = [
    { label: say('To', '收款地址'), hint: say('Address', '请输入地址'), control: new FormControl('') },
    { label: say('Amount', '金额'), hint: '0.00', control: new FormControl('') },
  ];

  /**
   * Nothing is sent: the page shows a toast and moves on to the history. Neither promise is
   * awaited, so the change of page does not wait for the toast.
   */
  protected send(): void {
    void ToastPlugin.show(say('Sent', '已发送'), 'short');
    void this.nav.routeTo('history', { symbol: this.symbol }, true);
  }
}

/**
 * The buttons and the tab group share the selected index. A click sets it and moves the group, and
 * a change inside the group comes back through selectedIndexChange$ and recolours the buttons. The
 * page itself does not scroll; each list does, and min-h-0 lets the group shrink to the space left
 * instead of growing with its lists.
 */
@Component({
  selector: 'sample-history',
  imports: [PAGE_KIT],
  template: `
    <common-page
      [headerTitle]="text.title"
      titleTheme="large"
      headerClass="border-tiny border-line"
      contentBackground="env-2"
      noScroll
    >
      <div class="flex h-full flex-col">
        <nav class="flex gap-2 px-5 pt-4 pb-3">
          @for (tab of text.tabs; track tab; let index = $index) {
            <button
              voRippleButton
              class="h-9 rounded-full px-4 text-sm"
              [class]="selected === index ? 'bg-title text-white' : 'text-text bg-white'"
              (click)="selected = index"
            >
              {{ tab }}
            </button>
          }
        </nav>
        <div
          wTabGroup
          class="min-h-0 flex-1"
          [selectedIndex]="selected"
          (selectedIndexChange$)="selected = $event"
        >
          @for (tab of text.tabs; track tab) {
            <ul wTab class="overflow-auto px-5" [attr.aria-label]="tab">
              @for (day of days; track day) {
                <li voRippleButton class="mb-3 flex justify-between rounded-2xl bg-white p-4">
                  <span>{{ tab }}</span><span class="text-text tabular-nums">2027-01-{{ day }}</span>
                </li>
              }
            </ul>
          }
        </div>
      </div>
    </common-page>
  `,
})
class HistoryPage extends PageBase {
  /**
   * An index into text.tabs, so the page opens on the second tab, Received.
   */
  @PageBase.State() selected = 1;
  /**
   * Counts down from 30 to 11. The days all have two digits, so the template can put them straight
   * behind the month.
   */
  protected readonly days = Array.from({ length: 20 }, (_, index) => 30 - index);
  protected readonly text = {
    title: say('History', '交易记录'),
    tabs: [say('All', '全部'), say('Received', '转入'), say('Sent', '转出')],
  };
}

/**
 * The button shows the scanned text, or its label while the length is 0. The frame gets no
 * headerTitle here; the title stands in the route table instead.
 */
@Component({
  selector: 'sample-settings',
  imports: [PAGE_KIT],
  styles: 'p { letter-spacing: 1px; }',
  template: `
    <common-page contentBackground="env-2" contentSafeArea closeable>
      <p class="py-6 text-3xl font-bold" [voTextLinergradient]="gradient">Ravelin</p>
      <ng-container *wVar="scanned.length as length">
        <button
          voRippleButton
          animationType="complete"
          class="h-[100px] w-[200px] rounded-2xl bg-white text-primary"
          (click)="scan()"
        >
          {{ length ? scanned : text.scan }}
        </button>
      </ng-container>
      <a class="mt-6 block text-primary underline" href="/history" wNavLink="history">{{ text.history }}</a>
    </common-page>
  `,
})
class SettingsPage extends PageBase {
  /**
   * Set after an await, where an app without zones would not notice a change to a plain field. The
   * State decorator is there for such fields.
   */
  @PageBase.State() scanned = '';
  protected readonly gradient = { stepColors: ['#33d383', '#4469f8'], direction: 90 };
  protected readonly text = { scan: say('Scan', '扫一扫'), history: say('History', '交易记录') };

  /**
   * Without permission, the method ends before the camera starts and an earlier result stays. A
   * scan that yields nothing is stored as an empty text, which brings the label back.
   */
  protected async scan(): Promise<void> {
    if (!(await BarcodeScannerPlugin.checkCameraPermission(true))) return;
    this.scanned = (await BarcodeScannerPlugin.startScan()) ?? '';
    await BarcodeScannerPlugin.stopScan();
  }
}

const routes: Routes = [
  { path: '', component: HomePage },
  { path: 'transfer', component: TransferPage },
  { path: 'history', component: HistoryPage },
  { path: 'settings', component: SettingsPage, title: say('Settings', '设置') },
];

/**
 * An empty shell around the outlet. The host document needs a ravelin-app element for it to start
 * in.
 */
@Component({ selector: 'ravelin-app', imports: [CommonPagesOutlet], template: '<common-pages-outlet />' })
class Sample {}

/**
 * The safe area styles are set up before Angular draws the first page. The promise rejects if the
 * app cannot start. AppComponentToken gets the same class that is booted, so the two mentions of
 * Sample have to change together.
 */
export function start(): Promise<unknown> {
  setupSafeAreaStyles();
  return bootstrapApplication(Sample, {
    providers: [
      provideZonelessChangeDetection(),
      provideNavigation(routes),
      PAGES_PROVIDERS,
      { provide: AppComponentToken, useValue: Sample },
    ],
  });
}
