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
 * stays.
 */
@Injectable({ providedIn: 'root' })
export class QRCodeDecoderService {
  private readonly decoder = wrap<QRCodeDecoderWorker>(
    new Worker(new URL('./qr-decoder.worker', import.meta.url), { type: 'module' }),
  );

  /** Reads a code. The pixels move to the worker, so the image is empty afterwards. */
  decodeImageData(imageData: ImageData): Promise<QRCodeDecodeResult> {
    return this.decoder.decode(imageData);
  }
}
