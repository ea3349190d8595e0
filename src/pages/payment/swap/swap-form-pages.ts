/*
 * Defines two order pages that share the form, the frame and the base class, and differ in the
 * order kind they hand to the form. The limited-time swap adds a dialog with its rules, whose
 * start times come from the kind's stages and whose figures come from the asset chosen in the
 * form. A setting in local storage remembers that the dialog has been closed once, so that it
 * opens by itself only until then.
 */
import { Component, computed, inject, LOCALE_ID } from '@angular/core';
import type { NoQuery } from '#shell/framework/navigation';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { HeaderButtonComponent } from '../frame/header-button';
import { PaymentFrameComponent } from '../frame/payment-frame';
import { InternalSwapOrder } from '../orders/internal-swap-order';
import { holdingRule, LimitedSwapOrder } from '../orders/limited-swap-order';
import { OrderFormComponent } from '../orders/order-form';
import { OrderPage } from '../orders/order-page';
import { StageCountdown } from './stage-countdown';

/**
 * Adds the two routes to the navigation's own type by declaration merging. NoQuery marks them as
 * routes without parameters.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'swap/initiate-swap': NoQuery;
    'swap/internal-swap': NoQuery;
  }
}

/** "true" once the user has read how the swap works. */
const RULES_SETTING = 'rvln_swap_rate';

/** The limited-time swap: users pay with an asset of another chain, and receive RVLN. */
@Component({
  selector: 'ky-initiate-swap-page',
  imports: [HeaderButtonComponent, OrderFormComponent, PAGE_KIT, PaymentFrameComponent],
  providers: [LimitedSwapOrder, StageCountdown],
  template: `
    <w-payment-frame>
      <button endMenu wHeaderButton="history" i18n="@@orders.history" (click)="gotoHistory()">History</button>
      <w-order-form #form submitText="Swap" i18n-submitText="@@orders.swap" [kind]="kind">
        <button
          voRippleButton
          class="text-title min-h-11 -ml-1 justify-self-start px-1 text-sm underline underline-offset-2"
          i18n="@@swap.rules"
          (click)="isRulesOpen = true"
        >
          How the limited-&NoBreak;time swap works
        </button>
      </w-order-form>
    </w-payment-frame>
    <common-template-dialog-opener
      [isOpen]="isRulesOpen && startTimes() !== '' && !!form.paying"
      (closed$)="closeRules()"
    >
      <ng-template>
        <common-card headerTitle="How the limited-&NoBreak;time swap works" i18n-headerTitle="@@swap.rules">
          <ul class="grid gap-3 text-sm">
            <li i18n="@@swap.ruleTimes">Swaps open every day at {{ startTimes() }} (UTC+8).</li>
            <li i18n="@@swap.ruleLimit">
              There is a daily limit for each invite code, and one for all users together.
            </li>
            @if (holdingRule(form.paying?.asset); as rule) {
              <li i18n="@@swap.ruleRate">
                The paying wallet has to hold {{ rule.rate }} times the amount that it pays.
              </li>
              <li>
                <ng-container i18n="@@swap.ruleAsset"
                  >How much {{ rule.assetType }} you can pay depends on the {{ rule.assetType }} in that
                  wallet:</ng-container
                >
                <ul class="mt-1 list-disc pl-5">
                  <li i18n="@@swap.ruleCounted">Only {{ rule.assetType }} counts, no other token.</li>
                  <li i18n="@@swap.ruleNeeded">
                    To pay 0.627 {{ rule.assetType }}, it has to hold about {{ rule.needed }}
                    {{ rule.assetType }}.
                  </li>
                  <li i18n="@@swap.ruleMost">
                    With 15 {{ rule.assetType }}, you can pay up to {{ rule.most }} {{ rule.assetType }}.
                  </li>
                </ul>
              </li>
            }
          </ul>
          <common-card-tip-footer footer />
        </common-card>
      </ng-template>
    </common-template-dialog-opener>
  `,
})
export class InitiateSwapPage extends OrderPage {
  /**
   * Provided by this component together with StageCountdown, so each page has its own instances,
   * which go away with it.
   */
  protected readonly kind = inject(LimitedSwapOrder);
  /**
   * A template can only reach members of its class, so the imported function needs a field.
   */
  protected readonly holdingRule = holdingRule;
  /** The rules open by themselves the first time. */
  @OrderPage.State() protected isRulesOpen = localStorage.getItem(RULES_SETTING) !== 'true';

  /**
   * A field initializer runs in the injection context, so inject works here; inside the computed
   * below it could fail. The narrow style joins the times in the way of the user's language.
   */
  private readonly list = new Intl.ListFormat(inject(LOCALE_ID), { style: 'narrow' });
  /** For example "9:05, 21:30"; empty until the operator has answered. */
  protected readonly startTimes = computed(() =>
    this.list.format(
      this.kind
        .stages()
        .map(({ startTime: { hours, minutes } }) => `${hours}:${String(minutes).padStart(2, '0')}`),
    ),
  );

  /**
   * Stores the setting on closing, not on opening, so a user who leaves the page before that sees
   * the rules again next time. The link in the form can still open them later, since it sets only
   * isRulesOpen.
   */
  protected closeRules(): void {
    this.isRulesOpen = false;
    // Has to be exactly this text, because the initial value of isRulesOpen compares with it;
    // anything else, or no entry, opens the dialog.
    localStorage.setItem(RULES_SETTING, 'true');
  }
}

/** Swaps assets of the internal chains. */
@Component({
  selector: 'ky-internal-swap-page',
  imports: [HeaderButtonComponent, OrderFormComponent, PAGE_KIT, PaymentFrameComponent],
  template: `
    <w-payment-frame>
      <button endMenu wHeaderButton="history" i18n="@@orders.history" (click)="gotoHistory()">History</button>
      <w-order-form submitText="Swap" i18n-submitText="@@orders.swap" [kind]="kind" />
    </w-payment-frame>
  `,
})
export class InternalSwapPage extends OrderPage {
  /**
   * Unlike the kind of the limited swap, this one is not among the component's own providers, so
   * it comes from an injector further out.
   */
  protected readonly kind = inject(InternalSwapOrder);
}
