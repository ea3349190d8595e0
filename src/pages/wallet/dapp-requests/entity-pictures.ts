/*
 * Shows the text that another app sends along with its entities, and lets the user page through
 * their pictures in a bottom sheet. The text is a button that opens the sheet at the first
 * picture, and is disabled if there are none. One signal holds both the open state and the
 * position: -1 means closed, and closing the sheet sets it back. The paging buttons are disabled
 * at both ends, which keeps the index within the pictures.
 */
import { Component, computed, input, signal } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { pictureAddress, visibleText } from './outside-text';
import type { EntityDetail } from './signature-request';

/** The other app's text and pictures for its entities. */
@Component({
  selector: 'w-entity-pictures',
  imports: [IconComponent, PAGE_KIT],
  template: `
    @if (content()) {
      <p class="text-title/75 text-xs" i18n="@@dapp.appSays">The app says (not verified)</p>
      <button
        class="text-title min-h-11 text-start text-sm wrap-anywhere whitespace-pre-line enabled:underline"
        [disabled]="!pictures().length"
        (click)="shown.set(0)"
      >
        {{ content() }}
      </button>
    }
    <common-bottom-sheet panelClass="h-2/3" [isOpen]="shown() >= 0" (isOpenChange)="$event || shown.set(-1)">
      <ng-template>
        <common-page
          contentSafeArea
          headerTitle="The app says (not verified)"
          i18n-headerTitle="@@dapp.appSays"
        >
          <img
            class="mx-auto max-h-[40vh] object-contain"
            alt=""
            referrerpolicy="no-referrer"
            [src]="pictures()[shown()]"
          />
          @if (pictures().length > 1) {
            <div footer class="flex items-center justify-center gap-6">
              <button
                voRippleButton
                mode="icon"
                class="size-11 rotate-180 text-2xl disabled:opacity-30"
                aria-label="Previous"
                i18n-aria-label="@@dapp.previous"
                [disabled]="shown() === 0"
                (click)="shown.set(shown() - 1)"
              >
                <ky-icon name="right" />
              </button>
              <span class="tabular-nums">{{ shown() + 1 }}/{{ pictures().length }}</span>
              <button
                voRippleButton
                mode="icon"
                class="size-11 text-2xl disabled:opacity-30"
                aria-label="Next"
                i18n-aria-label="@@payment.next"
                [disabled]="shown() === pictures().length - 1"
                (click)="shown.set(shown() + 1)"
              >
                <ky-icon name="right" />
              </button>
            </div>
          }
        </common-page>
      </ng-template>
    </common-bottom-sheet>
  `,
})
export class EntityPicturesComponent {
  /**
   * May be empty: then there is neither text nor picture, and only the closed sheet remains.
   */
  readonly details = input.required<readonly EntityDetail[]>();

  /**
   * Only the text of the first entity is shown. If it is empty, the button is missing too, and
   * with it the way to the pictures.
   */
  protected readonly content = computed(() => visibleText(this.details()[0]?.content ?? ''));
  /**
   * Links that pictureAddress turns down are dropped, because an empty array adds nothing in
   * flatMap. So the positions here can differ from those in details: if the first of three links
   * is dropped, index 0 is the second entity's picture, and the counter ends at 2.
   */
  protected readonly pictures = computed(() =>
    this.details().flatMap(({ imgLink }) => pictureAddress(imgLink) ?? []),
  );
  /** The index of the open picture, or -1. */
  protected readonly shown = signal(-1);
}
