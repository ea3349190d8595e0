/*
 * Draws one button for each label and reports a tap through the two-way index. The selection lives
 * in that index alone, so the parent can change it as well, for example after a swipe.
 */
import { Component, input, model } from '@angular/core';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { TabNavComponent, TAB_TYPE } from './tab-nav';

/** Tabs with a label each. An index without a tab selects none. */
@Component({
  selector: 'w-tab-bar',
  imports: [PAGE_KIT, TabNavComponent],
  template: `
    <ky-tab-nav
      tabBackgroundClass="!bg-[#c1c1c1]/25"
      [type]="labels().length > 1 ? TAB_TYPE.CIRCULAR : TAB_TYPE.NORMAL"
      [hideIndicator]="index() >= labels().length"
      [currentIndex]="index()"
      [tabNavAmount]="labels().length"
    >
      @for (label of labels(); track label) {
        <button
          voRippleButton
          role="tab"
          class="relative flex-1 rounded-full px-2 text-[min(0.875rem,4.4vw)] leading-tight -outline-offset-2"
          [class]="$index === index() ? 'text-title font-semibold' : 'text-title/75'"
          [attr.aria-selected]="$index === index()"
          (click)="index.set($index)"
        >
          {{ label }}
        </button>
      }
    </ky-tab-nav>
  `,
  host: { class: 'mx-5 mb-2 block shrink-0' },
})
export class TabBarComponent {
  /**
   * Labels also serve as the keys of the loop, so they should differ from each other.
   */
  readonly labels = input.required<readonly string[]>();
  /**
   * At or beyond the number of labels, no button is marked and the indicator is hidden.
   */
  readonly index = model(0);
  protected readonly TAB_TYPE = TAB_TYPE;
}
