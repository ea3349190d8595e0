import { Component, computed, effect, input, linkedSignal, signal } from '@angular/core';
import { isLocalLogo } from '#chains/asset-logos';
import { ChainService } from '#chains/chain-service';
import { isInternalChain, type InternalChain } from '#chains/vocabulary/chain-names';
import { isNamedTruly } from '#chains/vocabulary/known-tokens';
import { DirectiveBase } from '#shell/framework/bases';
import { whenSeen } from '#shell/framework/pacing';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';

/** An asset's logo, or else an icon of the app. Pages set its size with a text size, such as `text-4xl`. */
@Component({
  selector: 'w-asset-picture',
  imports: [IconComponent],
  template: `
    @if (shownLogo() && shownLogo() !== missing()) {
      <!-- Strangers can send any number of assets with pictures, so each loads only when it is about to be seen. -->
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
  /** The token's contract; ignored on internal chains. Anybody can issue a token with a well-known asset's name. */
  readonly contract = input<string>();
  /** The logo for pages that know none. */
  private readonly chainLogo = linkedSignal<string | undefined>(() => {
    void [this.assetType(), this.chain()]; // reading both resets the logo when the asset changes
    return undefined;
  });
  protected readonly shownLogo = computed(() => this.logoUrl() || this.chainLogo());
  /** The address of a logo that could not be loaded. */
  protected readonly missing = signal<string | undefined>(undefined);

  protected readonly icon = computed(() => {
    const [asset, chain] = [this.assetType(), this.chain()];
    const contract = this.contract();
    const isReal = !contract || isInternalChain(chain) || isNamedTruly(chain, contract, asset);
    return isReal && isLocalLogo(asset, chain) ? new ChainIconPipe().transform(asset, { chain }) : 'wallet';
  });

  constructor() {
    super();
    effect(() => {
      const [asset, chain] = [this.assetType(), this.chain()];
      if (this.logoUrl() || isLocalLogo(asset, chain) || !isInternalChain(chain)) return;
      this.askChain(chain, asset).catch((error: unknown) => this.console.warn(error));
    });
  }

  /**
   * Shows a stored or generated logo as soon as the picture is seen. Then asks the chain for the asset's own logo and
   * shows it, unless the chain has answered that before.
   */
  private async askChain(chain: InternalChain, asset: string): Promise<void> {
    await whenSeen(this.hostElement);
    const show = (logo: string) => {
      if (logo && asset === this.assetType() && chain === this.chain()) this.chainLogo.set(logo);
    };
    const { logoUrl, asyncQueryLogoUrl } = await this.injector
      .get(ChainService)
      .getAssetLogoUrl(chain, asset);
    show(logoUrl);
    show((await asyncQueryLogoUrl()).logoUrl);
  }
}
