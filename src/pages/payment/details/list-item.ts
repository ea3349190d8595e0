/*
 * Shows one row of an order and converts its raw values for display. Most conversions happen in
 * `show`, each time the template reads `texts`. An address of Tron needs an asynchronous one, so
 * `convertAddress` stores its result in `tronAddress` during initialisation and `show` only reads
 * it from there. The copy button takes the converted first text, while the link to the explorer
 * takes the raw value and the chain from `remarks`.
 */
import { Component, inject, input, LOCALE_ID } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { showFailure } from '#pages/shared/failures';
import { BrowserPlugin } from '#shell/device/app';
import { ComponentBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed, dayFormat } from '#ui-kit/pipes/display-texts';
import { TEXT_TYPE, type DetailListRow, type DetailText } from './order-detail-rows';

/** One row of an order's details, such as an amount, an address, or the id of a transaction. */
@Component({
  selector: 'ky-list-item',
  imports: [AssetPictureComponent, IconComponent, PAGE_KIT],
  template: `
    @let shown = row();
    @if (shown.title) {
      <h2 class="text-title/75 flex items-center text-sm">
        {{ shown.title }}
        @if (shown.remarks; as transaction) {
          <button
            voRippleButton
            mode="icon"
            class="-my-2.5 size-11 text-lg"
            aria-label="View in the explorer"
            i18n-aria-label="@@orders.explorer"
            (click)="goScanDetail(transaction.chain, shown.texts[0]!.value)"
          >
            <ky-icon name="link" />
          </button>
        }
      </h2>
    }
    @if (shown.subTitle) {
      <p class="text-title/75 text-sm">{{ shown.subTitle }}</p>
    }
    <div class="flex min-h-8 items-center gap-2">
      @if (shown.prefixIcon; as icon) {
        <w-asset-picture
          class="text-2xl leading-none"
          [assetType]="icon.assetType"
          [chain]="icon.chain"
          [logoUrl]="icon.logoUrl"
        />
      }
      <p class="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-1.5 text-sm">
        @for (text of texts; track $index) {
          @if (shown.actionIcon) {
            <span class="min-w-0" [style]="text.style" [voBreakEvenly]="text.shown"></span>
          } @else {
            <span class="min-w-0 wrap-anywhere" [style]="text.style">{{ text.shown }}</span>
          }
        }
      </p>
      @if (shown.actionIcon) {
        <button
          voRippleButton
          mode="icon"
          class="text-title/75 -my-1.5 -mr-3 size-11 shrink-0 text-lg"
          aria-label="Copy"
          i18n-aria-label="@@transaction.copy"
          [wClickToCopy]="texts[0]!.shown"
        >
          <ky-icon [name]="shown.actionIcon" />
        </button>
      }
    </div>
  `,
  host: { class: 'grid gap-1' },
})
export class ListItemComponent extends ComponentBase {
  /**
   * Needs at least one entry in `texts`: `convertAddress` destructures the first one, and both
   * buttons refer to it.
   */
  readonly row = input.required<DetailListRow>();

  private readonly chains = inject(ChainService);
  private readonly locale = inject(LOCALE_ID);
  /** The address in Tron's usual form. The operator sends it in hex, which nobody recognises. */
  @ComponentBase.State() private tronAddress = '';

  /**
   * Keeps the order of the row's texts, so index 0 here and in `row().texts` means the same entry,
   * once converted and once raw.
   */
  protected get texts(): { readonly shown: string; readonly style: DetailText['style'] }[] {
    return this.row().texts.map((text) => ({ style: text.style, shown: this.show(text) }));
  }

  private show({ value, formatter }: DetailText): string {
    switch (formatter?.type) {
      case TEXT_TYPE.DATE:
        return dayFormat(value, undefined, this.locale);
      case TEXT_TYPE.DECIMAL_TEXT:
        // The value counts the smallest units: with 8 decimals, 150000000 stands for 1.5.
        return amountFixed(value, formatter.decimal, { removeZero: true, useGrouping: true });
      case TEXT_TYPE.TRANSFORM_TEXT:
        // Ignores `value`, so the hex form never appears, not even while the conversion is still
        // running. As there is one field for the whole component, a row can have only one such
        // text.
        return this.tronAddress;
      default:
        return String(value);
    }
  }

  @ComponentBase.OnInit()
  protected async convertAddress(): Promise<void> {
    // Only the first text is examined, so an address that needs converting has to stand there.
    // `addressRow` builds its rows that way, with the address as the single text.
    const [{ value, formatter }] = this.row().texts;
    if (formatter?.type !== TEXT_TYPE.TRANSFORM_TEXT) return;
    this.tronAddress = await this.chains.fromOperatorAddress(String(value));
  }

  protected async goScanDetail(chain: string, id: string | number): Promise<void> {
    try {
      // The URL is built inside the `try` as well, so an error from that step is shown to the user
      // like one from the browser. Without the `await`, a rejected `open` would escape the catch
      // block.
      await BrowserPlugin.open({ url: this.chains.getChainScanTransactionByIdURL(chain, String(id)) });
    } catch (error) {
      showFailure(error);
    }
  }
}
