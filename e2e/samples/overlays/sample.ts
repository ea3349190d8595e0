/*
 * Runs a home page with a list of buttons, each of which opens one kind of overlay or copies an
 * address. Dialogs from the base class and from services are awaited, while sheets and the rules
 * card open when a boolean field turns true. Most results end in `answer`, which the page prints
 * in its output element. The fee page serves as the content of two sheets, and also as the page
 * for unknown addresses.
 */
import { Component, inject, Output, provideZonelessChangeDetection } from '@angular/core';
import { FormControl, ReactiveFormsModule, Validators } from '@angular/forms';
import { bootstrapApplication } from '@angular/platform-browser';
import type { Routes } from '@angular/router';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { setupSafeAreaStyles } from '#shell/device/bars';
import { PageBase } from '#shell/framework/bases';
import { NamedDialogs } from '#shell/framework/dialogs';
import { AppComponentToken } from '#shell/framework/environment';
import {
  NavController,
  provideNavigation,
  type NoQuery,
  type PageAddress,
} from '#shell/framework/navigation';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PermissionService } from '#shell/services/permission-service';
import { RootDialogs } from '#shell/services/root-dialogs';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { CommonPagesOutlet } from '#ui-kit/page/pages-outlet';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { Walleter, WithTypedPassword } from '#wallet/stores/wallet-records';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    // Pages to which the shell's dialogs lead.
    'invite/my-invite-code': { backUrl?: PageAddress };
    recharge: NoQuery;
  }
}

/** Whether this sample, a small wallet with questions, warnings and choices, is in Chinese, like the browser. */
const inChinese = document.documentElement.lang.startsWith('zh');
/**
 * The language is read once, when the module loads, so a later change of `lang` has no effect
 * until a reload. 'zh-CN' gives the Chinese text, 'en' the English one.
 */
const say = (english: string, chinese: string) => (inChinese ? chinese : english);

/**
 * The Password entry saves this record before it asks, so that the question does not depend on a
 * wallet made earlier.
 */
const WALLETER: WithTypedPassword<Walleter> = {
  name: 'Ada',
  mnemonic: 'legal winner thank year wave sausage worth useful legal winner thank yellow',
  password: 'correct horse',
  passwordTips: '',
  lastWalletActivate: {
    name: 'Ada',
    chain: CHAIN_NAME.Ravelin,
    symbol: 'RVLN',
    address: '',
    addressKey: '',
    notMainWalletKey: '',
  },
};

/** Asks the user for a network fee, and returns the name of the chosen speed. */
@Component({
  selector: 'sample-fee',
  imports: [PAGE_KIT, ReactiveFormsModule],
  template: `
    <common-page [headerTitle]="text.title" contentSafeArea footerSpacerTheme="strict">
      @for (speed of text.speeds; track speed; let index = $index) {
        <button
          voRippleButton
          class="border-line mt-3 flex w-full items-center justify-between rounded-xl border px-4 py-3"
          [class.border-primary]="index === chosen"
          (click)="chosen = index"
        >
          <span>{{ speed }}</span><span class="text-text tabular-nums">0.00{{ index + 1 }} RVLN</span>
        </button>
      }
      <label class="my-5 block" [wSwitchErrors]="limit">
        <span class="text-text text-sm">{{ text.limit }}</span>
        <input
          class="border-line focus:border-primary mt-1 block h-12 w-full rounded-xl border px-4 outline-none"
          inputmode="numeric"
          [formControl]="limit"
        />
        <p *wCaseKey="'required'" class="text-error mt-1 text-sm">{{ text.required }}</p>
        <p *wCaseKey="'min'; let error = $error" class="text-error mt-1 text-sm">≥ {{ error.min }}</p>
        <p *wCaseDefault class="text-error mt-1 text-sm">{{ text.wrong }}</p>
      </label>
      <button
        footer
        voRippleButton
        class="bg-title h-12 rounded-full font-medium text-white"
        (click)="choose()"
      >
        {{ text.choose }}
      </button>
    </common-page>
  `,
})
class FeePage extends PageBase {
  /**
   * Being an output as well as a subject, it lets HomePage bind `(returnValue$)` on the element
   * and put the speed into `answer`.
   */
  @Output() readonly returnValue$ = new ReturnValueSubject<string>();
  /**
   * An index into `text.speeds`, set only from the loop over that list, so the lookup in choose()
   * finds an entry. The first value, 1, stands for 'Usual' and is shown with 0.002 RVLN, as the
   * template prints the index plus one.
   */
  @PageBase.State() protected chosen = 1;
  /**
   * An empty field reports only `required`, since the other two validators skip empty values.
   * '20000' fails `min`, and '21000.5' passes `min` but fails the pattern, which has no case of
   * its own in the template and so gets the default text, 'Digits only'.
   */
  protected readonly limit = new FormControl('21000', [
    Validators.required,
    Validators.min(21000),
    Validators.pattern(/^\d+$/),
  ]);
  protected readonly text = {
    title: say('Network fee', '矿工费'),
    speeds: [say('Slow', '慢'), say('Usual', '普通'), say('Fast', '快')],
    limit: say('Gas limit', 'Gas 上限'),
    required: say('Please enter a limit', '请输入上限'),
    wrong: say('Digits only', '只能输入数字'),
    choose: say('Use this fee', '使用该费用'),
  };

  /**
   * Emits the speed only after a yes; after a refusal nothing is returned and `chosen` keeps its
   * value. The result is the label in the user's language, not an index: with `chosen` at 2 it is
   * 'Fast' or '快'.
   */
  protected async choose(): Promise<void> {
    const question = say('Faster transfers cost more. Use this fee?', '转账越快费用越高，确定使用该费用吗？');
    if (await this.confirm({ bodyMessage: question }))
      this.returnValue$.return(this.text.speeds[this.chosen]!);
  }
}

@Component({
  selector: 'sample-home',
  imports: [PAGE_KIT, FeePage],
  template: `
    <common-page headerTitle="Ravelin" contentBackground="env-2" contentSafeArea>
      <div class="mt-4 grid gap-3">
        @for (entry of entries; track entry.name) {
          <button voRippleButton class="rounded-2xl bg-white px-4 py-3.5 text-left" (click)="entry.open()">
            {{ entry.name }}
          </button>
        }
        <button voRippleButton class="rounded-2xl bg-white px-4 py-3.5 text-left" [wClickToCopy]="address">
          {{ text.copy }}
        </button>
        <output class="text-text px-4" data-testid="answer">{{ answer }}</output>
      </div>

      <common-bottom-sheet panelClass="h-2/3" [(isOpen)]="isFeeOpen">
        <ng-template><sample-fee (returnValue$)="answer = $event" /></ng-template>
      </common-bottom-sheet>

      <common-bottom-sheet [(isOpen)]="isMenuOpen">
        <ng-template>
          <ul class="px-5 pt-8 pb-12">
            @for (item of text.actions; track item) {
              <li>
                <button voRippleButton class="w-full rounded-xl py-4" (click)="choose(item)">
                  {{ item }}
                </button>
              </li>
            }
          </ul>
        </ng-template>
      </common-bottom-sheet>

      <common-side-sheet [(isOpen)]="isSideOpen">
        <ng-template><sample-fee (returnValue$)="answer = $event" /></ng-template>
      </common-side-sheet>

      <common-template-dialog-opener [(isOpen)]="isRuleOpen">
        <ng-template>
          <common-card [headerTitle]="text.rules" (returnValue$)="answer = $event">
            @for (paragraph of text.paragraphs; track $index) {
              <common-card-text-body align="left" class="mb-3 block">{{ paragraph }}</common-card-text-body>
            }
            <common-card-tip-footer footer />
          </common-card>
        </ng-template>
      </common-template-dialog-opener>
    </common-page>
  `,
})
class HomePage extends PageBase {
  /**
   * Typed as unknown because it takes results of different kinds: a text, the outcome of a
   * confirm, or whatever a named dialog resolves to.
   */
  @PageBase.State() protected answer: unknown = '';
  /**
   * This flag and the next three are bound both ways: true opens the overlay, and the overlay can
   * write false back when it closes. Without the way back, a second click would set true on a
   * field that is true already, and nothing would change.
   */
  @PageBase.State() protected isFeeOpen = false;
  @PageBase.State() protected isMenuOpen = false;
  @PageBase.State() protected isSideOpen = false;
  @PageBase.State() protected isRuleOpen = false;

  protected readonly address = 'b7Qe9XfU2mVtR4kLp8SzWc3YhNdJa6Gx1B';
  /**
   * The place of the first action matters: choose() compares with `actions[0]` to open the fee
   * sheet. Labels must also differ from each other, since the template tracks the actions by their
   * text.
   */
  protected readonly text = {
    copy: say('Copy the address', '复制地址'),
    rules: say('Rules', '规则'),
    actions: [say('Change the fee', '修改矿工费'), say('Rename', '重命名'), say('Export', '导出')],
    paragraphs: Array.from({ length: 14 }, (_, index) =>
      say(
        `${index + 1}. The reward grows from day to day, and is paid out when the term ends.`,
        `${index + 1}. 收益逐日增长，到期后一次性发放。`,
      ),
    ),
  };

  /**
   * start() provides this token with `useExisting`, so it is the same object as RootDialogs and
   * not a second instance.
   */
  private readonly dialogs = inject(NamedDialogs);
  /**
   * The template tracks entries by name, so names must be unique in both languages. The openers
   * are arrow functions, which keep `this` when the template calls them on the entry.
   */
  protected readonly entries = [
    {
      name: say('Tip', '提示'),
      open: async () => {
        // 'ended' is written only after the alert's promise resolves, so the output tells when the
        // alert is over.
        await this.alert({ bodyMessage: say('This is the latest version', '当前已是最新版本') });
        this.answer = 'ended';
      },
    },
    {
      name: say('Confirm', '确认'),
      open: async () => {
        const headerTitle = say('Delete the wallet', '删除钱包');
        const bodyMessage = say(
          'Make sure that you have a backup: without it, nobody can restore the wallet.',
          '请确认您已备份助记词，否则钱包将无法恢复。',
        );
        // Shows the raw outcome, whereas FeePage only tests whether it is truthy.
        this.answer = await this.confirm({ headerTitle, bodyMessage });
      },
    },
    {
      name: say('Name', '名称'),
      open: async () => (this.answer = await this.prompt({ headerTitle: say('Wallet name', '钱包名称') })),
    },
    {
      name: say('Password', '密码'),
      open: async () => {
        // Saving comes first and is awaited, so the record is stored before the password is
        // requested. Both services are looked up on the click, not when the page is made.
        await this.injectorForceGet(WalletDataStorageService).saveWalleterInfo(WALLETER);
        const record = await this.injectorForceGet(PermissionService).requestPassword();
        // Without a record, the empty result itself becomes the answer, and `name` is not read
        // from it.
        this.answer = record && record.name;
      },
    },
    { name: say('Rules', '规则'), open: () => (this.isRuleOpen = true) },
    { name: say('Actions', '操作'), open: () => (this.isMenuOpen = true) },
    { name: say('Fee sheet', '矿工费'), open: () => (this.isFeeOpen = true) },
    { name: say('Side sheet', '侧边栏'), open: () => (this.isSideOpen = true) },
    { name: say('Identity', '身份'), open: () => this.dialogs.openDialogByName('identityVerification') },
    { name: say('Recharge', '充值'), open: () => this.dialogs.openDialogByName('activityRechargeInvite') },
    {
      name: say('Version', '版本'),
      // Unlike the identity and recharge entries, this one waits for the dialog and shows its
      // result.
      open: async () => (this.answer = await this.dialogs.openDialogByName('checkVersionUpgrade')),
    },
  ];

  /**
   * Closes the menu for each action, and opens the fee sheet for the first alone. 'Rename' leaves
   * both closed with 'Rename' as the answer; 'Change the fee' swaps the menu for the sheet, whose
   * speed later replaces the answer.
   */
  protected choose(action: string): void {
    this.answer = action;
    this.isMenuOpen = false;
    this.isFeeOpen = action === this.text.actions[0];
  }
}

/**
 * The router takes the first match, so the wildcard must stay last. It also catches the pages
 * declared above for the shell's dialogs, which have no routes of their own here.
 */
const routes: Routes = [
  { path: '', component: HomePage },
  { path: '**', component: FeePage },
];

@Component({ selector: 'ravelin-app', imports: [CommonPagesOutlet], template: '<common-pages-outlet />' })
class Sample {
  constructor() {
    // Lets a script in the page navigate without a button for it.
    Object.assign(globalThis, { nav: inject(NavController) });
  }
}

export function start(): Promise<unknown> {
  setupSafeAreaStyles();
  return bootstrapApplication(Sample, {
    providers: [
      provideZonelessChangeDetection(),
      provideNavigation(routes),
      { provide: AppComponentToken, useValue: Sample },
      { provide: NamedDialogs, useExisting: RootDialogs },
    ],
  });
}
