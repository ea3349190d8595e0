/*
 * Draws one choice as a button and, on a tap, opens a sheet from which another can be picked. The
 * parent owns the choice: it passes `current` in, hears of a pick through `chosen`, and has to
 * pass a new `current` before the button changes. A tap runs `open`, which calls the parent's
 * `load`. A list handed to its `show` callback replaces `choices`, unless a newer opening has
 * begun, and the sheet's tabs and rows follow from that signal.
 */
import { Component, computed, input, output, signal } from '@angular/core';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { showFailure } from '#pages/shared/failures';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { ChoiceListComponent, type Choice } from './choice-list';

/** Shows the current choice. Unless `isFixed` is set, a tap opens a sheet with all choices. */
@Component({
  selector: 'w-choice-sheet',
  imports: [AssetPictureComponent, ChoiceListComponent, IconComponent, PAGE_KIT, SpinnerComponent],
  template: `
    @let shown = current();
    <button
      voRippleButton
      class="flex min-h-14 w-full items-center gap-3 rounded-xl py-2 text-start"
      [disabled]="isFixed()"
      (click)="open()"
    >
      <span class="sr-only">{{ headerTitle() }}: </span>
      <w-asset-picture
        class="shrink-0 text-3xl"
        [assetType]="shown.assetType"
        [chain]="shown.chain"
        [logoUrl]="shown.logoUrl"
      />
      <span class="min-w-0 flex-1">
        <span class="flex flex-wrap items-baseline gap-x-3">
          <span class="text-title min-w-0 font-medium wrap-anywhere">{{ shown.title }}</span>
          <span class="text-title/75 text-xs">{{ shown.mark }}</span>
        </span>
        <span class="text-title/75 block text-xs wrap-anywhere">{{ shown.detail }}</span>
      </span>
      @if (!isFixed()) {
        <ky-icon class="text-title/50 shrink-0" name="right" />
      }
    </button>

    <common-bottom-sheet panelClass="h-2/3" [isOpen]="isOpen()" (isOpenChange)="isOpen.set($event)">
      <ng-template>
        <common-page contentSafeArea [headerTitle]="headerTitle()">
          @if (chains().length > 1) {
            <div class="-mx-5 flex gap-2 overflow-x-auto px-5 pb-2" role="tablist">
              @for (chain of ['', ...chains()]; track chain) {
                <button
                  voRippleButton
                  role="tab"
                  class="min-h-11 shrink-0 rounded-full px-4 text-sm"
                  [class]="chain === shownChain() ? 'bg-title text-white' : 'bg-env-2 text-title'"
                  [attr.aria-selected]="chain === shownChain()"
                  (click)="shownChain.set(chain)"
                >
                  @if (chain) {
                    {{ chain }}
                  } @else {
                    <ng-container i18n="@@orders.allChains">All</ng-container>
                  }
                </button>
              }
            </div>
          }
          @if (choices(); as choices) {
            <w-choice-list [choices]="choices" [chain]="shownChain()" (chosen)="choose($event)" />
          } @else {
            <vo-spinner class="mx-auto block w-fit pt-12 text-3xl" role="status" />
          }
        </common-page>
      </ng-template>
    </common-bottom-sheet>
  `,
})
export class ChoiceSheetComponent<Item> {
  readonly headerTitle = input.required<string>();
  readonly current = input.required<Choice<Item>>();
  /** If set, no sheet opens, because there is no other choice. */
  readonly isFixed = input(false);
  /** Called when the sheet opens. Passes the choices to `show`, and again when more is known about them. */
  readonly load = input.required<(show: (choices: readonly Choice<Item>[]) => void) => Promise<void>>();
  readonly chosen = output<Item>();

  protected readonly isOpen = signal(false);
  /**
   * Undefined means that no list has arrived yet, and shows the spinner; an empty array counts as
   * loaded. The value survives closing, so a reopened sheet shows the earlier list until `load`
   * passes a new one.
   */
  protected readonly choices = signal<readonly Choice<Item>[] | undefined>(undefined);
  /**
   * The empty string stands for the "All" tab, and the list then applies no filter.
   */
  protected readonly shownChain = signal('');
  /**
   * Keeps the order of first occurrence: choices on Tron, Binance and Tron give two chains, so
   * there are three tabs with "All". A single chain gives no tabs, nor does a missing list,
   * because `new Set(undefined)` is empty.
   */
  protected readonly chains = computed(() => [...new Set(this.choices()?.map(({ chain }) => chain))]);
  private opening?: object;

  protected async open(): Promise<void> {
    // A tab left from an earlier opening could name a chain that the new list lacks, which would
    // show no rows and no selected tab.
    this.shownChain.set('');
    this.isOpen.set(true);
    // Each `{}` is a distinct object, so the comparison below holds only for the latest opening.
    const opening = (this.opening = {});
    try {
      // A late response belongs to the list that was open when it was requested. By now, another wallet's list may be
      // open.
      await this.load()((choices) => opening === this.opening && this.choices.set(choices));
    } catch (error) {
      // `load` can fail after a first list was shown. The sheet stays open and keeps that list.
      showFailure(error);
    }
  }

  protected choose(item: Item): void {
    this.isOpen.set(false);
    this.chosen.emit(item);
  }
}
