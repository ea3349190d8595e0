import { BarcodeScanningPlugin, type BarcodeProcessor } from './barcode-scanning';
import { CloseWatcher } from './close-watcher';
import { ElementBase, register } from './elements';

export enum SCAN_PERMISSION {
  UserReject = 'UserReject',
  UserAgree = 'UserAgree',
  UserError = 'UserError',
}

export interface ScanOptions {
  /** In degrees. */
  readonly rotation?: number;
  readonly direction?: 'user' | 'environment';
  readonly width?: number;
  readonly height?: number;
}

export interface ScanResult {
  readonly hasContent: boolean;
  readonly content: readonly string[];
  /** Or what went wrong. */
  readonly permission: unknown;
}

const layout = `
  <style>
    dialog { inset: 0; width: 100vw; height: 100dvh; max-width: none; max-height: none; margin: 0; padding: 0; border: 0; background: black; }
    dialog[open] { display: grid; }
    dialog::backdrop { background: rgb(0 0 0 / 50%); backdrop-filter: blur(20px); pointer-events: none; }
    video { width: 100%; height: 100%; object-fit: cover; }
    button { position: fixed; top: max(8px, env(safe-area-inset-top)); right: 8px; width: 44px; height: 44px; border: 0; border-radius: 50%; background: rgb(0 0 0 / 50%); color: white; font-size: 20px; }
  </style>
  <dialog><video muted playsinline autoplay></video><button>✕</button></dialog>`;

/** Shows the camera over the whole screen, and hands its pictures to the host until one of them holds a code. */
class BarcodeScanningElement extends ElementBase {
  private readonly dialog: HTMLDialogElement;
  private readonly video: HTMLVideoElement;
  private processor?: BarcodeProcessor;
  /** Ends the scan that runs. */
  private scan?: AbortController;

  constructor() {
    super();
    const view = this.attachShadow({ mode: 'open' });
    view.innerHTML = layout;
    this.dialog = view.querySelector('dialog')!;
    this.video = view.querySelector('video')!;
    this.dialog.addEventListener('close', () => this.stopScanning());
    this.dialog.addEventListener('dblclick', () => this.stopScanning());
    view.querySelector('button')!.addEventListener('click', () => this.stopScanning());
  }

  disconnectedCallback(): void {
    this.stopScanning();
    this.processor?.stop();
  }

  /** Never fails: whoever closes the dialog or refuses the camera has no content. */
  async startScanning(options: ScanOptions = {}): Promise<ScanResult> {
    this.scan?.abort();
    const scan = (this.scan = new AbortController());
    let permission: unknown = SCAN_PERMISSION.UserAgree;
    let content: readonly string[] = [];
    try {
      if (await this.openCamera(options, scan.signal)) content = await this.findCode(options, scan.signal);
      else permission = SCAN_PERMISSION.UserError;
    } catch (error) {
      if (!scan.signal.aborted) {
        console.error('startScanning error', error);
        permission = error;
      }
    }
    if (this.scan === scan) this.stopScanning();
    return { hasContent: content.length > 0, content, permission };
  }

  stopScanning(): void {
    this.scan?.abort();
    this.scan = undefined;
    const { srcObject: camera } = this.video;
    if (camera) {
      void BarcodeScanningPlugin.stop().catch((error: unknown) => console.warn(error));
      for (const track of (camera as MediaStream).getTracks()) track.stop();
      this.video.srcObject = null;
    }
    this.dialog.close();
  }

  private async openCamera(options: ScanOptions, signal: AbortSignal): Promise<boolean> {
    const { mediaDevices } = navigator as Partial<Navigator>;
    if (!mediaDevices) {
      console.error('Your browser does not support scanning code!');
      return false;
    }
    const { direction = 'environment', width, height } = options;
    const camera = await mediaDevices.getUserMedia({
      audio: false,
      video: {
        // A device with one camera uses that one.
        facingMode: direction,
        width: { min: 1280, ideal: width ?? innerWidth * devicePixelRatio, max: 1920 },
        height: { min: 720, ideal: height ?? innerHeight * devicePixelRatio, max: 1080 },
      },
    });
    if (signal.aborted) for (const track of camera.getTracks()) track.stop();
    signal.throwIfAborted();
    this.video.srcObject = camera;
    this.show();
    await this.video.play();
    return true;
  }

  private show(): void {
    this.dialog.showModal();
    const watcher = new CloseWatcher();
    watcher.onclose = () => this.dialog.close();
    this.dialog.addEventListener('close', () => void watcher.close(), { once: true });
  }

  /** One picture is under way at a time. */
  private async findCode({ rotation }: ScanOptions, signal: AbortSignal): Promise<readonly string[]> {
    if (!this.processor?.isOpen) this.processor = await BarcodeScanningPlugin.createProcesser();
    if (rotation) this.processor.setRotation(rotation);
    for (;;) {
      await new Promise(requestAnimationFrame);
      signal.throwIfAborted();
      const found = await this.processor.process(await this.takePicture());
      if (found.length) return found.map(({ data }) => data);
    }
  }

  private takePicture(): Promise<Blob> {
    const { videoWidth, videoHeight } = this.video;
    const canvas = new OffscreenCanvas(videoWidth, videoHeight);
    canvas.getContext('2d')!.drawImage(this.video, 0, 0);
    return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.8 });
  }
}

register('tessel-barcode-scanning', BarcodeScanningElement);
