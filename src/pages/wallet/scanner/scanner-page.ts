import { Component, inject, Output, viewChild, type ElementRef } from '@angular/core';
import { parseScannedText } from '#pages/shared/scanned-text';
import { BarcodeScannerPlugin, CameraPlugin, type ScanCamera, type ScanFormat } from '#shell/device/camera';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { NavController } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { LONGEST_SIDE, QRCodeDecoderService } from '#shell/qr-worker/qr-decoder-service';
import { sleep } from '#toolkit/deferred';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/scanner': { scanType?: ScanFormat; cameraDirection?: ScanCamera; text?: string };
  }
}

/** After this many seconds without a result, asks the user whether to continue. */
const _exitSeconds = 60;

/**
 * Emits only when the user is back on the opening page. Any earlier, the navigation would close the dialogs that the
 * opening page shows for the result.
 */
class ScannerAnswer extends ReturnValueSubject {
  private readonly nav = inject(NavController);
  private scanned: unknown;

  override next(value: unknown): void {
    this.scanned = value;
  }

  /** Called when the scanner has closed and the user is on the way back. */
  override complete(): void {
    void this.nav.arrival().then(() => {
      if (this.scanned !== undefined) super.next(this.scanned);
      super.complete();
    });
  }
}

/** Scans a QR code and returns its content, for `readScannedAddress` and `readScannedInviteCode`. */
@Component({
  selector: 'w-scanner-page',
  imports: [PAGE_KIT],
  templateUrl: './scanner-page.html',
  styleUrl: './scanner-page.css',
})
export class ScannerPage extends PageBase {
  @Output() readonly returnValue$ = new ScannerAnswer();
  readonly specificReturnPages = new Set<object>();

  @PageBase.QueryParam('scanType') private readonly scanType: ScanFormat = 'QR_CODE';
  @PageBase.QueryParam('cameraDirection') private readonly cameraDirection: ScanCamera = 'BACK';
  /** The hint below the frame for the code. */
  @PageBase.QueryParam('text') protected text = $localize`:@@scanner.tip:Scan to transfer`;

  @PageBase.State() protected contentBackground = 'black';
  @PageBase.State() protected showCanvas = false;
  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('canvas');
  private readonly decoder = inject(QRCodeDecoderService);
  protected readonly tesselScanner = this.environment.TESSEL_APP
    ? (document.createElement('tessel-barcode-scanning') as TesselScanner)
    : undefined;
  private exitTimer?: ReturnType<typeof setTimeout>;

  @PageBase.OnReady()
  protected start(): void {
    if (this.tesselScanner) this.hostElement.append(this.tesselScanner);
    else this._resetExitTimeout();
    void this._startScanner();
  }

  private readonly _startScanner = singleFlight(async () => {
    try {
      const text = await (this.tesselScanner ? scanOnTessel(this.tesselScanner) : this.scanWithCamera());
      if (text) await this._handleScanRes(text);
    } catch (error) {
      this.console.error(error);
      if (this.tesselScanner) this._exitPage();
      else await BarcodeScannerPlugin.stopScan(); // the user can still choose a picture from the album
    }
  });

  private async scanWithCamera(): Promise<string | undefined> {
    const { scanType, cameraDirection } = this;
    await BarcodeScannerPlugin.prepare(scanType, cameraDirection);
    await sleep(500); // the first frames are dark
    if (this.isDestroyed) return undefined;
    await BarcodeScannerPlugin.hideBackground();
    this.contentBackground = 'transparent';
    return BarcodeScannerPlugin.startScan(scanType, cameraDirection);
  }

  private async _handleScanRes(text: string): Promise<void> {
    clearTimeout(this.exitTimer);
    await sleep(150);
    this.returnValue$.next(parseScannedText(text));
    this._exitPage();
  }

  /** Does nothing if the user has left the page already: `back` would then close another page. */
  private _exitPage(): void {
    if (!this.isDestroyed) this.nav.back();
  }

  // Pictures from the album

  protected async openPhotoLibrary(): Promise<void> {
    clearTimeout(this.exitTimer);
    // Pause the camera, because its result would win over the picture. Don't wait for the camera, which may still be
    // starting: browsers open the album only right after the tap.
    void BarcodeScannerPlugin.pauseScanning();
    const problem = await this.readPhoto();
    if (problem) await this._exitPageConfirm(problem);
    else await BarcodeScannerPlugin.resumeScanning();
  }

  /** Returns the problem with the picture, if there was one. */
  private async readPhoto(): Promise<string | undefined> {
    const photo = await CameraPlugin.pickPhoto().catch(() => undefined); // usually cancelled
    if (!photo?.webPath) return undefined;
    this.showCanvas = true;
    try {
      const { text } = await this.decoder.decodeImageData(await this.drawPhoto(photo.webPath));
      if (text) return void (await this._handleScanRes(text));
      void ToastPlugin.show(codeNotFound);
      return codeNotFound;
    } catch (error) {
      this.console.error(error);
      void ToastPlugin.show($localize`:@@scanner.pictureFailed:Scan error from image`);
      return $localize`:@@scanner.pictureUnreadable:Error parsing image`;
    } finally {
      await sleep(500);
      this.showCanvas = false;
    }
  }

  private async drawPhoto(address: string): Promise<ImageData> {
    const image = new Image();
    image.src = address;
    await image.decode();
    const scale = Math.min(1, LONGEST_SIDE / Math.max(image.width, image.height));
    const [width, height] = [image.width, image.height].map((side) => Math.max(1, Math.floor(side * scale)));
    const canvas = Object.assign(this.canvas().nativeElement, { width, height });
    const context = canvas.getContext('2d')!;
    context.drawImage(image, 0, 0, width, height);
    return context.getImageData(0, 0, width, height);
  }

  // Leaving without a result

  @PageBase.OnResume()
  protected _resetExitTimeout(): void {
    clearTimeout(this.exitTimer);
    this.exitTimer = setTimeout(() => {
      if (this.nav.canGoBack) void this._exitPageConfirm(codeNotFound);
    }, _exitSeconds * 1000);
  }

  private readonly _exitPageConfirm = singleFlight(async (message: string) => {
    await BarcodeScannerPlugin.pauseScanning();
    const goesOn = await this.confirm({
      bodyMessage: message,
      confirmText: $localize`:@@scanner.again:Scan again`,
      cancelText: $localize`:@@scanner.exit:Exit`,
    });
    if (goesOn) {
      await BarcodeScannerPlugin.resumeScanning();
      this._resetExitTimeout();
      void this._startScanner();
    } else {
      await sleep(100);
      this._exitPage();
    }
  });

  @PageBase.OnDestroy()
  protected recover(): void {
    clearTimeout(this.exitTimer);
    this.tesselScanner?.stopScanning();
    void BarcodeScannerPlugin.stopScan();
  }
}

const codeNotFound = $localize`:@@scanner.notFound:QR code not found`;

/** The scanner for the Tessel platform, which opens its own dialog. `tessel/host/scanner-element.ts` defines it. */
interface TesselScanner extends HTMLElement {
  startScanning(): Promise<{ readonly hasContent: boolean; readonly content: readonly string[] }>;
  stopScanning(): void;
}

async function scanOnTessel(scanner: TesselScanner): Promise<string | undefined> {
  const { hasContent, content } = await scanner.startScanning();
  return hasContent ? content[0] : undefined;
}
