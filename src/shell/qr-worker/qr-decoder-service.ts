import { Injectable } from '@angular/core';
import type { QRCodeDecodeResult, QRCodeDecoderWorker } from './qr-decoder';
import { transferHandlers, wrap } from './remote-calls';

transferHandlers.set('ImageData', {
  canHandle: (value) => value instanceof ImageData,
  serialize: ({ data, width, height }: ImageData) => [{ data, width, height }, [data.buffer]],
});

/** In pixels. The reader refuses pictures with a longer side. */
export const LONGEST_SIDE = 4096;

/**
 * Reads QR codes from pictures in a worker, so that the screen does not freeze. The worker starts with the service and
 * stays. If its code could not be loaded, the next picture starts another one.
 */
@Injectable({ providedIn: 'root' })
export class QRCodeDecoderService {
  private running? = this.start();

  /** Reads a code. The pixels move to the worker, so the image is empty afterwards. */
  decodeImageData(imageData: ImageData): Promise<QRCodeDecodeResult> {
    const { decoder, failure } = (this.running ??= this.start());
    return Promise.race([decoder.decode(imageData), failure]);
  }

  private start() {
    const worker = new Worker(new URL('./qr-decoder.worker', import.meta.url), { type: 'module' });
    const failure = new Promise<never>((_, reject) => {
      worker.onerror = () => {
        this.running = undefined;
        reject(new Error('the worker for QR codes has failed'));
      };
    });
    failure.catch(() => {}); // nobody may be waiting
    return { decoder: wrap<QRCodeDecoderWorker>(worker), failure };
  }
}
