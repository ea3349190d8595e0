import type { CameraDirection, MediaResult, MediaType } from '@capacitor/camera';
import type { QRCamera } from 'qr/dom.js';
import { sleep } from '#toolkit/deferred';
import { onPhone, openAppSettings, type RefusalQuestion } from './phone';

export interface TakePhotoOptions {
  quality?: number;
  saveToGallery?: boolean;
  cameraDirection?: CameraDirection;
}

/** Takes or picks photos. `webPath` is the address under which the web view can load one. */
export const CameraPlugin = {
  async takePhoto(options: TakePhotoOptions = {}): Promise<MediaResult> {
    const { Camera } = await import('@capacitor/camera');
    return Camera.takePhoto({ ...options, editable: 'no', webUseInput: true });
  },

  pickPhoto: async (quality = 90): Promise<MediaResult> => (await pick({ quality }))[0]!,
  pickPhotos: (quality = 90): Promise<MediaResult[]> => pick({ quality, allowMultipleSelection: true }),
};

async function pick(options: { quality: number; allowMultipleSelection?: boolean }): Promise<MediaResult[]> {
  if (!onPhone) return pickFiles(options.allowMultipleSelection);
  const { Camera } = await import('@capacitor/camera');
  return (await Camera.chooseFromGallery({ ...options, editable: 'no' })).results;
}

/** Lets the user pick pictures in a browser. Uses no plugin: a browser opens its dialog only right after a tap. */
function pickFiles(multiple = false): Promise<MediaResult[]> {
  const input = document.createElement('input');
  Object.assign(input, { type: 'file', accept: 'image/*', hidden: true, multiple });
  document.body.append(input); // otherwise, Safari may forget it
  const picked = new Promise<MediaResult[]>((resolve, reject) => {
    input.onchange = () =>
      resolve(
        Array.from(input.files!, (file) => ({
          type: 0 satisfies MediaType.Photo,
          saved: false,
          webPath: URL.createObjectURL(file),
        })),
      );
    input.oncancel = () => reject(new Error('cancelled'));
  });
  input.click();
  return picked.finally(() => input.remove());
}

export type ScanFormat = 'QR_CODE';
export type ScanCamera = 'BACK' | 'FRONT';

interface CameraView {
  readonly video: HTMLVideoElement;
  readonly facing: ScanCamera;
  camera: QRCamera;
}

let view: Promise<CameraView> | undefined;
let paused = false;

/**
 * Scans with the web view's own camera functions, on phones as in browsers. The picture lies behind the app, and shows
 * where the page is transparent.
 */
export const BarcodeScannerPlugin = {
  async prepare(_format: ScanFormat = 'QR_CODE', camera: ScanCamera = 'BACK'): Promise<void> {
    view ??= openView(camera);
    await view;
  },

  /** Returns the scanned text, or undefined if the scan was stopped. */
  async startScan(format?: ScanFormat, camera?: ScanCamera): Promise<string | undefined> {
    const opened = BarcodeScannerPlugin.prepare(format, camera);
    const scanned = view;
    await opened;
    const { QRCanvas } = await import('qr/dom.js');
    const canvas = new QRCanvas({}, { async: true });
    while (scanned && scanned === view) {
      const opened = await scanned;
      if (!paused && trackOf(opened)?.readyState !== 'live') {
        await reopen(opened);
        if (scanned !== view) opened.camera.stop(); // the scan was stopped meanwhile
        continue;
      }
      const text = paused ? undefined : await opened.camera.readFrame(canvas, true);
      if (typeof text === 'string') return text;
      await new Promise(requestAnimationFrame);
    }
    return undefined;
  },

  async pauseScanning(): Promise<void> {
    paused = true;
    (await view)?.video.pause();
  },

  async resumeScanning(): Promise<void> {
    paused = false;
    await (await view)?.video.play();
  },

  async stopScan(): Promise<void> {
    const stopped = view;
    view = undefined;
    paused = false;
    const opened = await stopped?.catch(() => undefined);
    opened?.camera.stop();
    opened?.video.remove();
  },

  /** Whether the app may use the camera. With `force`, asks users who have neither agreed nor refused for good. */
  async checkCameraPermission(force = false, refusalQuestion?: RefusalQuestion): Promise<boolean> {
    const state = await cameraPermission();
    if (state === 'granted') return true;
    if (state !== 'denied') return force && requestCamera();
    if (await refusalQuestion?.()) await openAppSettings();
    return false;
  },

  async toggleTorch(): Promise<void> {
    const torch = !(await BarcodeScannerPlugin.getTorchState());
    await (await cameraTrack())?.applyConstraints({ advanced: [{ torch } as MediaTrackConstraintSet] });
  },

  async getTorchState(): Promise<boolean> {
    const settings: { torch?: boolean } | undefined = (await cameraTrack())?.getSettings();
    return settings?.torch ?? false;
  },

  hideBackground: () => showView(true),
  showBackground: () => showView(false),
};

async function openView(facing: ScanCamera): Promise<CameraView> {
  const video = document.createElement('video');
  video.className = 'camera-view';
  const camera = await openCamera(video, facing);
  document.body.prepend(video);
  return { video, facing, camera };
}

async function openCamera(video: HTMLVideoElement, facing: ScanCamera): Promise<QRCamera> {
  const { rearCamera, selfieCamera } = await import('qr/dom.js');
  return (facing === 'FRONT' ? selfieCamera : rearCamera)(video);
}

/** Opens the camera again, for example after another app has taken it. If that fails, the next call tries again. */
async function reopen(opened: CameraView): Promise<void> {
  opened.camera.stop();
  opened.camera = await openCamera(opened.video, opened.facing).catch(async () => {
    await sleep(500);
    return opened.camera;
  });
}

async function showView(visible: boolean): Promise<void> {
  const opened = await view;
  opened?.video.classList.toggle('shown', visible);
}

async function cameraTrack(): Promise<MediaStreamTrack | undefined> {
  const opened = await view;
  return opened && trackOf(opened);
}

const trackOf = ({ video }: CameraView): MediaStreamTrack | undefined =>
  (video.srcObject as MediaStream | null)?.getVideoTracks()[0];

async function cameraPermission(): Promise<string> {
  if (onPhone) return (await (await import('@capacitor/camera')).Camera.checkPermissions()).camera;
  const name = 'camera' as PermissionName; // some browsers do not know the name, and can only ask
  return navigator.permissions.query({ name }).then(
    ({ state }) => state,
    () => 'prompt',
  );
}

async function requestCamera(): Promise<boolean> {
  if (onPhone) {
    const { Camera } = await import('@capacitor/camera');
    return (await Camera.requestPermissions({ permissions: ['camera'] })).camera === 'granted';
  }
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ video: true });
    for (const track of stream.getTracks()) track.stop();
    return true;
  } catch (error) {
    // If the camera is missing or busy, users can still open a picture of a code on the scanner page.
    return (error as DOMException).name !== 'NotAllowedError';
  }
}
