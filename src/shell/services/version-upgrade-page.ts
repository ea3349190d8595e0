import { DIALOG_DATA } from '@angular/cdk/dialog';
import { Component, inject } from '@angular/core';
import { BrowserPlugin } from '#shell/device/app';
import { ToastPlugin } from '#shell/device/feedback';
import { FileOpenerPlugin } from '#shell/device/files';
import { ComponentBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { CommonCardComponent, CommonCardTextBodyComponent } from '#ui-kit/overlays/cards';
import { OpenedOverlay } from '#ui-kit/overlays/overlays';
import { FileDownloadService, type FileDownload } from './file-download';
import { PermissionService } from './permission-service';
import { TesselAppBridge } from './tessel-app-bridge';
import type { UpgradeOffer } from './version-upgrade';

/** Offers a newer version of the app, and leads the user to it in one of three ways. */
@Component({
  selector: 'w-version-upgrade-page',
  imports: [CommonCardComponent, CommonCardTextBodyComponent, RippleButtonDirective],
  template: `
    <common-card [headerTitle]="title">
      <common-card-text-body align="whitespace-pre-line">{{ description }}</common-card-text-body>
      @if (download; as download) {
        <div role="progressbar" class="bg-env-2 mt-4 h-1.5 overflow-hidden rounded-full">
          <div class="bg-primary h-full transition-[width]" [style.width.%]="100 * download.progress()"></div>
        </div>
      }
      <button
        voRippleButton
        class="text-primary mx-auto mt-3 block"
        i18n="@@upgrade.webSite"
        (click)="gotoWebsite()"
      >
        Visit our website
      </button>
      <div footer>
        @if (!info.force) {
          <button voRippleButton i18n="@@upgrade.later" (click)="overlay.close()">Later</button>
        }
        <button
          voRippleButton
          class="bg-title text-white disabled:opacity-50"
          i18n="@@upgrade.start"
          [disabled]="versionUpgrade.running"
          (click)="versionUpgrade()"
        >
          Update now
        </button>
      </div>
    </common-card>
  `,
})
export class VersionUpgradePage extends ComponentBase {
  protected readonly info = inject<UpgradeOffer>(DIALOG_DATA);
  protected readonly overlay = inject(OpenedOverlay);
  protected readonly title = this.info.title || $localize`:@@upgrade.title:Update`;
  protected readonly description =
    this.info.description || $localize`:@@upgrade.description:Update description`;
  @ComponentBase.State() protected download?: FileDownload;
  /** The downloaded package. A forced update's dialog stays open, and the user may tap its button again. */
  private packagePath?: string;

  protected readonly versionUpgrade = singleFlight(async () => {
    const { way, force } = this.info;
    try {
      if (way.kind === 'page') return await BrowserPlugin.open(way);
      if (way.kind === 'tessel') {
        if (!(await this.injectorForceGet(TesselAppBridge).appVersionUpdate(way.url))) return;
      } else {
        if (!(await this.injectorForceGet(PermissionService).requestFilesystem())) return;
        this.packagePath ??= await this.fetchPackage(way.url, way.sha256);
        await FileOpenerPlugin.open(this.packagePath);
      }
      // The user may still decline in the system's own dialog.
      if (!force) this.overlay.close();
    } catch (error) {
      this.console.error(error);
      void ToastPlugin.show($localize`:@@upgrade.failed:The update failed. Please try again.`);
    } finally {
      this.download = undefined;
    }
  });

  private fetchPackage(url: string, sha256: string): Promise<string> {
    this.download = this.injectorForceGet(FileDownloadService).download(url, sha256);
    return this.download.filePath;
  }

  protected gotoWebsite(): void {
    void BrowserPlugin.open({ url: this.environment.WEB_SITE_URL });
  }
}
