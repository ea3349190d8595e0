import { Component, input, output } from '@angular/core';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** Something to choose, such as a wallet or an asset. */
export interface Choice<Item = unknown> {
  readonly item: Item;
  readonly assetType: string;
  readonly chain: string;
  readonly logoUrl?: string;
  readonly title: string;
  /** A note beside the title that distinguishes the choice from others. */
  readonly mark?: string;
  readonly detail: string;
  /** The balance, or dashes while it is unknown. Missing if the list shows no balances. */
  readonly amount?: string;
  readonly isChosen: boolean;
  /** Whether the choice is shown, but cannot be picked. */
  readonly isDisabled?: boolean;
}

/** A list of choices. The chosen one has a mark. */
@Component({
  selector: 'w-choice-list',
  imports: [AssetPictureComponent, IconComponent, PAGE_KIT],
  template: `
    <ul class="grid grid-cols-1">
      @for (choice of choices(); track $index) {
        @if (!chain() || choice.chain === chain()) {
          <li>
            <button
              voRippleButton
              class="flex min-h-16 w-full items-center gap-3 py-2 text-start disabled:opacity-50"
              [disabled]="choice.isDisabled"
              [attr.aria-current]="choice.isChosen"
              (click)="chosen.emit(choice.item)"
            >
              <w-asset-picture
                class="shrink-0 text-3xl"
                [assetType]="choice.assetType"
                [chain]="choice.chain"
                [logoUrl]="choice.logoUrl"
              />
              <span class="min-w-0 flex-1">
                <!-- The amount is beside the title: a long amount beside the detail would break it into two lines. -->
                <span class="flex flex-wrap items-baseline gap-x-3">
                  <span class="text-title min-w-0 font-medium wrap-anywhere">{{ choice.title }}</span>
                  <span class="text-title/75 text-xs">{{ choice.mark }}</span>
                  <span class="text-title/75 ml-auto min-w-0 text-end text-sm wrap-anywhere tabular-nums">{{
                    choice.amount
                  }}</span>
                </span>
                <span class="text-title/75 block text-xs wrap-anywhere">{{ choice.detail }}</span>
              </span>
              <ky-icon class="shrink-0 text-xl" name="checked" [class.invisible]="!choice.isChosen" />
            </button>
          </li>
        }
      }
    </ul>
  `,
})
export class ChoiceListComponent<Item> {
  readonly choices = input.required<readonly Choice<Item>[]>();
  /** Shows only the choices of this chain. If empty, shows all. */
  readonly chain = input('');
  readonly chosen = output<Item>();
}
