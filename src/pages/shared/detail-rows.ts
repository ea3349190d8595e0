import { NgComponentOutlet } from '@angular/common';
import { Component, input, type Type } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

export interface DetailRow {
  readonly label: string;
  readonly text: string;
  /** The text that the copy button copies, such as the whole address. Without it, there is no such button. */
  readonly copy?: string;
  /** Explains the fact. Shown beside the label. */
  readonly tips?: Type<unknown>;
}

/** A list of facts about one thing, each with a label. */
@Component({
  selector: 'w-detail-rows',
  imports: [IconComponent, NgComponentOutlet, PAGE_KIT],
  template: `
    <dl class="grid grid-cols-1 gap-4 rounded-2xl bg-white p-4 text-sm">
      @for (row of rows(); track row.label) {
        <div class="flex flex-wrap items-baseline gap-x-4 gap-y-1">
          <dt class="text-text flex items-center">
            {{ row.label }}
            <ng-container *ngComponentOutlet="row.tips ?? null" />
          </dt>
          <dd class="flex min-w-0 items-center" [class]="placeOf(row.text)">
            @if (isCode(row.text, 16)) {
              <span class="text-title min-w-0" [voBreakEvenly]="row.text"></span>
            } @else {
              <span class="text-title min-w-0 text-balance wrap-anywhere whitespace-pre-line">{{
                row.text
              }}</span>
            }
            @if (row.copy) {
              <button
                voRippleButton
                mode="icon"
                class="text-text -my-2 -mr-3 size-11 shrink-0 text-lg"
                aria-label="Copy"
                i18n-aria-label="@@transaction.copy"
                [wClickToCopy]="row.copy"
              >
                <ky-icon name="copy" />
              </button>
            }
          </dd>
        </div>
      }
    </dl>
  `,
})
export class DetailRowsComponent {
  readonly rows = input.required<readonly DetailRow[]>();

  /**
   * Whether the text looks like an address or a digest: long and without blanks. By default, a shortened address (21
   * characters) does not count, because it mostly fits a line.
   */
  protected readonly isCode = (text: string, shortest = 22) =>
    text.length >= shortest && /^[!-~]+$/.test(text);

  /**
   * An address breaks into lines beside its label, which saves a line. A long digest gets the full width below the
   * label.
   */
  protected placeOf(text: string): string {
    if (this.isCode(text, 100)) return 'basis-full justify-between';
    return `ml-auto justify-end text-end ${this.isCode(text) ? 'grow basis-36' : ''}`;
  }
}
