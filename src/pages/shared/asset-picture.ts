import { Component, computed, effect, input, linkedSignal, signal } from '@angular/core';
import { isLocalLogo } from '#chains/asset-logos';
import { ChainService } from '#chains/chain-service';
import { isInternalChain, type InternalChain } from '#chains/vocabulary/chain-names';
import { DirectiveBase } from '#shell/framework/bases';
import { whenSeen } from '#shell/framework/pacing';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';

/** An asset's logo, or the app's own icon of it, as high as the text there. */
@Component({
  selector: 'w-asset-picture',
  imports: [IconComponent],
  template: `
    @if (shownLogo() && shownLogo() !== missing()) {
      <!-- Strangers can send assets without end, each with a picture: one loads when it comes near. -->
      <img
        class="size-[1em] rounded-full"
        alt=""
        loading="lazy"
        [src]="shownLogo()"
        (error)="missing.set(shownLogo())"
      />
    } @else {
      <ky-icon [name]="icon()" />
    }
  `,
  host: { class: 'inline-grid shrink-0' },
})
export class AssetPictureComponent extends DirectiveBase {
  readonly assetType = input.required<string>();
  readonly chain = input.required<string>();
  readonly logoUrl = input<string>();
  /** What the chain has, where the page knows no logo. */
  private readonly ofChain = linkedSignal<string | undefined>(() => {
    void [this.assetType(), this.chain()]; // another asset has another one
    return undefined;
  });
  protected readonly shownLogo = computed(() => this.logoUrl() || this.ofChain());
  /** A logo that could not be loaded. */
  protected readonly missing = signal<string | undefined>(undefined);

  protected readonly icon = computed(() => {
    const [asset, chain] = [this.assetType(), this.chain()];
    return isLocalLogo(asset, chain) ? new ChainIconPipe().transform(asset, { chain }) : 'wallet';
  });

  constructor() {
    super();
    effect(() => {
      const [asset, chain] = [this.assetType(), this.chain()];
      if (this.logoUrl() || isLocalLogo(asset, chain) || !isInternalChain(chain)) return;
      this.askChain(chain, asset).catch((error: unknown) => this.console.warn(error));
    });
  }

  /** A drawn logo stands there until the chain has told whether it has another one. */
  private async askChain(chain: InternalChain, asset: string): Promise<void> {
    await whenSeen(this.hostElement);
    const show = (logo: string) => {
      if (logo && asset === this.assetType() && chain === this.chain()) this.ofChain.set(logo);
    };
    const { logoUrl, asyncQueryLogoUrl } = await this.injector
      .get(ChainService)
      .getAssetLogoUrl(chain, asset);
    show(logoUrl);
    show((await asyncQueryLogoUrl()).logoUrl);
  }
}
