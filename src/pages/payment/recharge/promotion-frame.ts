/*
 * Lays out a promotion's page: a coloured band with the headline and a large number, named slots
 * for the menu, banner and footer, and the remaining content in a column that overlaps the band's
 * lower edge. The scroll directive on the band reports how much of it has gone, the handler stores
 * that in one field, and the header's opacity, its title and its button colour all follow from
 * this field.
 */
import { Component, input } from '@angular/core';
import { ComponentBase } from '#shell/framework/bases';
import { TextLinergradientDirective } from '#ui-kit/directives/text-linergradient';
import { CommonPageComponent } from '#ui-kit/page/page-frame';
import { ScrollFadeDirective } from './scroll-fade';

/** The frame of a promotion's main page. When the headline scrolls away, it appears in the header. */
@Component({
  selector: 'w-promotion-frame',
  imports: [CommonPageComponent, ScrollFadeDirective, TextLinergradientDirective],
  template: `
    <common-page
      headerTitle=""
      contentBackground="env-2"
      headerBackground="env-2"
      [headerTranslucent]="false"
      [headerOpacity]="headerOpacity"
      [headerButtonColor]="headerOpacity > 0.5 ? 'dark' : 'light'"
    >
      <span headerTitle aria-hidden="true" [style.opacity]="headerOpacity">{{ headline() }}</span>
      <ng-content select="[endMenu]" ngProjectAs="[endMenu]" />
      <section
        class="-mt-(--page-content-padding-top) bg-linear-to-br from-[#6f46f9] to-[#3403c7] px-5 pt-[calc(var(--page-content-padding-top)+0.5rem)] pb-16 text-center text-white"
        (wScrollFade)="headerOpacity = $event"
      >
        <h1 class="text-2xl font-bold break-keep">{{ headline() }}</h1>
        <!-- Limits how far the number grows with the phone's text size: it could get wider than the phone. -->
        <p
          class="mt-1 text-[min(2.25rem,10vw)] leading-tight font-extrabold wrap-anywhere tabular-nums [-webkit-text-size-adjust:100%]"
          data-spoken="10000000000"
        >
          <span
            class="block [&>span]:ml-[0.15em]"
            aria-hidden="true"
            [voTextLinergradient]="{ stepColors: ['#ffd8f0', '#ff7dd0'], direction: 'to bottom' }"
            >10<span>000</span><span>000</span><span>000</span></span
          >
        </p>
        <ng-content select="[banner]" />
      </section>
      <div class="relative -mt-10 grid grid-cols-1 gap-3 px-5 pb-6"><ng-content /></div>
      <ng-content select="[footer]" ngProjectAs="[footer]" />
    </common-page>
  `,
  host: { class: 'contents' },
})
export class PromotionFrameComponent extends ComponentBase {
  readonly headline = input.required<string>();
  /**
   * Starts at 0, so the header is clear until the directive first reports. The directive emits
   * tenths, rounded up: with 42% of the band gone it emits 0.5 and the buttons stay light, and
   * from 0.6 on they are dark.
   */
  @ComponentBase.State() protected headerOpacity = 0;
}
