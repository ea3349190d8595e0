import { PromiseOut } from '#toolkit/deferred';
import { BarcodeScanningPlugin, type BarcodeProcessor } from './barcode-scanning';
import { CloseWatcher } from './close-watcher';
import { ElementBase, register } from './elements';

export enum SCAN_PERMISSION {
  UserReject = 'UserReject',
  UserAgree = 'UserAgree',
  UserError = 'UserError',
}

export interface ScanOptions {
  /** Rotation of the pictures, in degrees. */
  readonly rotation?: number;
  readonly direction?: 'user' | 'environment';
  readonly width?: number;
  readonly height?: number;
}

export interface ScanResult {
  readonly hasContent: boolean;
  readonly content: readonly string[];
  /** `UserAgree`, unless the scan has failed: then `UserError` if the browser has no camera, otherwise the error. */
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

/** Shows the camera over the whole screen, and has the host look for codes in its pictures. */
class BarcodeScanningElement extends ElementBase {
  private readonly dialog: HTMLDialogElement;
  private readonly video: HTMLVideoElement;
  private processor?: BarcodeProcessor;
  /** The rotation of the picture in degrees. A scan without a rotation, or with 0, keeps that of the last scan. */
  private rotation = 0;
  /** Ends the running scan. */
  private scan?: AbortController;
  private capture?: PromiseOut<readonly string[]>;
  /** Reports that the user wants to close the dialog; set while the dialog is open. */
  private watcher?: InstanceType<typeof CloseWatcher>;

  readonly process = BarcodeScanningPlugin.createProcesser;
  readonly stop = BarcodeScanningPlugin.stop;

  constructor() {
    super();
    const view = this.attachShadow({ mode: 'open' });
    view.innerHTML = layout;
    this.dialog = view.querySelector('dialog')!;
    this.video = view.querySelector('video')!;
    this.dialog.addEventListener('close', () => {
      // This event comes late: since the dialog closed, another scan may have begun.
      if (this.watcher && !this.dialog.open) this.stopScanning();
    });
    this.dialog.addEventListener('dblclick', () => this.stopScanning());
    view.querySelector('button')!.addEventListener('click', () => this.stopScanning());
  }

  /** The element that holds the camera's picture. */
  get getView(): HTMLElement {
    return this.dialog;
  }

  disconnectedCallback(): void {
    this.stopScanning();
    this.processor?.stop();
  }

  /**
   * Scans until a code is found. Never throws: if the user closes the dialog or refuses the camera, nothing is found.
   */
  async startScanning(options: ScanOptions = {}): Promise<ScanResult> {
    this.scan?.abort();
    const scan = (this.scan = new AbortController());
    this.rotation = options.rotation || this.rotation;
    let permission: unknown = SCAN_PERMISSION.UserAgree;
    let content: readonly string[] = [];
    try {
      if (await this.openCamera(options, scan.signal)) content = await this.taskPhoto();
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
    this.capture?.resolve([]);
    this.capture = undefined;
    if (this.video.srcObject) this.stop().catch((error: unknown) => console.warn(error));
    this.setCamera(null);
    if (this.watcher) this.watcher.onclose = null;
    void this.watcher?.close();
    this.watcher = undefined;
    this.dialog.close();
  }

  private setCamera(camera: MediaStream | null): void {
    for (const track of (this.video.srcObject as MediaStream | null)?.getTracks() ?? []) track.stop();
    this.video.srcObject = camera;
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
    this.setCamera(camera);
    await this.requestFullscreen();
    await this.video.play();
    return true;
  }

  /** Shows the dialog, which the user can also close with the phone's back gesture. */
  override async requestFullscreen(): Promise<void> {
    if (this.dialog.open) return;
    this.dialog.showModal();
    this.watcher = new CloseWatcher();
    this.watcher.onclose = () => this.stopScanning();
  }

  /** Waits for the next code that the camera sees. All callers get the same code; after a stop, the list is empty. */
  taskPhoto(): Promise<readonly string[]> {
    if (this.capture) console.warn('already running taskPhoto');
    else void this.findCode((this.capture = new PromiseOut()));
    return this.capture.promise;
  }

  /** Sends the camera's pictures one at a time, until a code is found or the scan ends. */
  private async findCode(capture: PromiseOut<readonly string[]>): Promise<void> {
    try {
      if (!this.processor?.isOpen) this.processor = await BarcodeScanningPlugin.createProcesser();
      if (this.rotation) this.processor.setRotation(this.rotation);
      while (!capture.is_finished) {
        await new Promise(requestAnimationFrame);
        if (!this.video.videoWidth) continue;
        const found = await this.processor.process(await this.takePicture());
        if (found.length) capture.resolve(found.map(({ data }) => data));
      }
    } catch (error) {
      capture.reject(error);
    }
    if (this.capture === capture) this.capture = undefined;
  }

  private takePicture(): Promise<Blob> {
    const { videoWidth, videoHeight } = this.video;
    const canvas = new OffscreenCanvas(videoWidth, videoHeight);
    canvas.getContext('2d')!.drawImage(this.video, 0, 0);
    return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.8 });
  }
}

register('tessel-barcode-scanning', BarcodeScanningElement);
