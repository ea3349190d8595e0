import { Component, computed, input, signal } from '@angular/core';
import { isLocalLogo } from '#chains/asset-logos';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';

/** An asset's logo, or the app's own icon of it, as high as the text there. */
@Component({
  selector: 'w-asset-picture',
  imports: [IconComponent],
  template: `
    @if (logoUrl() && logoUrl() !== missing()) {
      <!-- Strangers can send assets without end, each with a picture: one loads when it comes near. -->
      <img
        class="size-[1em] rounded-full"
        alt=""
        loading="lazy"
        [src]="logoUrl()"
        (error)="missing.set(logoUrl())"
      />
    } @else {
      <ky-icon [name]="icon()" />
    }
  `,
  host: { class: 'inline-grid shrink-0' },
})
export class AssetPictureComponent {
  readonly assetType = input.required<string>();
  readonly chain = input.required<string>();
  readonly logoUrl = input<string>();
  /** A logo that could not be loaded. */
  protected readonly missing = signal<string | undefined>(undefined);

  protected readonly icon = computed(() => {
    const [asset, chain] = [this.assetType(), this.chain()];
    return isLocalLogo(asset, chain) ? new ChainIconPipe().transform(asset, { chain }) : 'wallet';
  });
}
