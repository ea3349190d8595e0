/*
 * Takes an address and its chain from the page's query and offers the address in several forms.
 * The address is also put through the address check when the page opens. The shared picture is
 * only drawn on request.
 */
import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { ForeignAddressComponent } from '#pages/shared/foreign-address';
import { PosterSharing, type Poster } from '#pages/shared/poster/poster-sharing';
import { PageBase } from '#shell/framework/bases';
import { QrcodeComponent } from '#ui-kit/components/qrcode';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressCheck } from '#wallet/services/address-check';
import type { AddressKey } from '#wallet/stores/wallet-records';
import { drawReceivePoster } from './receive-poster';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-receive': { chain: string; address: string; addressKey: AddressKey; assetType: string };
  }
}

/** Shows an address to people who want to pay: as a QR code, as text to copy, or as a picture to share. */
@Component({
  selector: 'w-home-receive-page',
  imports: [ActionButtonComponent, ForeignAddressComponent, IconComponent, PAGE_KIT, QrcodeComponent],
  providers: [PosterSharing],
  templateUrl: './home-receive-page.html',
  styles: `
    /* White even without the picture, because scanners need a light margin. */
    ._qr-bg {
      border-radius: 8%;
      background: white url('/assets/images/address_qr_bg.svg') no-repeat center / 100% 100%;
    }
  `,
})
export class HomeReceivePage extends PageBase {
  /**
   * Has no default, unlike the other parameters: the chain's details cannot be looked up without
   * it, so whoever opens the page must pass it.
   */
  @PageBase.QueryParam('chain') protected chain!: CHAIN_NAME;
  @PageBase.QueryParam('address') protected address = '';
  @PageBase.QueryParam('addressKey') private readonly addressKey: AddressKey = '';
  @PageBase.QueryParam('assetType') protected assetType = '';

  private readonly chains = inject(ChainService);
  protected readonly check = inject(AddressCheck);
  protected readonly posters = inject(PosterSharing);

  @PageBase.OnInit()
  protected async checkAddress(): Promise<void> {
    // The three values describe the same wallet and are checked together, as the home page does
    // for its active wallet.
    const { chain, address, addressKey } = this;
    await this.check.confirm({ chain, address, addressKey });
  }

  /** The chain's token standard, for tokens only. Internal chains have their own name in its place. */
  protected get agreement(): string {
    const { symbol, agreement } = this.chains.getChainInfo(this.chain);
    // On Tron, whose symbol is TRX, an assetType of TRX gives an empty text, while USDT gives the
    // chain's agreement.
    return this.assetType === symbol ? '' : agreement;
  }

  protected get poster(): Poster {
    // Read once, so the text and the picture of one poster show the same address even if the
    // drawing starts later. Each access builds a new object, but nothing is drawn until draw is
    // called.
    const { address } = this;
    return { content: address, draw: async () => (await drawReceivePoster(address)).toDataURL() };
  }
}
