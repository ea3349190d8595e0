import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { loadOnce } from '#chains/load-once';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { ToastPlugin } from '#shell/device/feedback';
import { FilesystemPlugin, SharePlugin } from '#shell/device/files';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { PermissionService } from '#shell/services/permission-service';
import { QrcodeComponent } from '#ui-kit/components/qrcode';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { drawReceivePoster } from './receive-poster';

/** An address for whoever wants to pay: to scan, to copy, or as a picture to hand on. */
@Component({
  selector: 'w-home-receive-page',
  imports: [ActionButtonComponent, IconComponent, PAGE_KIT, QrcodeComponent],
  templateUrl: './home-receive-page.html',
  styles: `
    ._qr-bg {
      background: url('/assets/images/address_qr_bg.svg') no-repeat center / 100% 100%;
    }
  `,
})
export class HomeReceivePage extends PageBase {
  @PageBase.QueryParam('chain') protected chain!: string;
  @PageBase.QueryParam('address') protected address = '';
  @PageBase.QueryParam('assetType') protected assetType = '';

  private readonly chains = inject(ChainService);
  private readonly permissions = inject(PermissionService);
  /** Drawn once, for sharing and saving. */
  private readonly _qrcodeImage = loadOnce(() => drawReceivePoster(this.address));
  private lastTask = Promise.resolve();

  /** The token standard, where the asset is not the chain's own. */
  protected get agreement(): string {
    const { symbol, agreement } = this.chains.getChainInfo(this.chain);
    return this.assetType === symbol ? '' : agreement;
  }

  protected readonly shareQrcode = singleFlight(() =>
    this.handOver(sharingFailed, async (imageData) => {
      const successMsg = $localize`:@@receive.shared:Shared Successfully`;
      const cancelMsg = $localize`:@@receive.shareCanceled:Share canceled`;
      // `share` tells the user itself how it went.
      await SharePlugin.share({ imageData }, { successMsg, cancelMsg, errorMsg: sharingFailed }).catch(
        (error: unknown) => this.console.warn(error),
      );
    }),
  );

  protected readonly saveQrcode = singleFlight(() =>
    this.handOver($localize`:@@receive.saveFailed:Save Failed`, async (imageData) => {
      const isSaved = await FilesystemPlugin.savePicture(imageData);
      // A developer's browser shows the download.
      if (!isSaved || this.environment.development) return;
      void ToastPlugin.show($localize`:@@receive.saved:Saved Successfully`);
    }),
  );

  /** One after the other: both ask for the same permission and want the same picture. */
  private handOver(failureText: string, take: (imageData: string) => Promise<void>): Promise<void> {
    this.lastTask = this.lastTask.then(async () => {
      try {
        if (!(await this.permissions.requestFilesystem())) return;
        await take((await this._qrcodeImage()).toDataURL());
      } catch (error) {
        this.console.error(error);
        void ToastPlugin.show(failureText);
      }
    });
    return this.lastTask;
  }
}

const sharingFailed = $localize`:@@receive.shareFailed:Sharing Failed`;
