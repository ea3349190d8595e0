import decodeQR, { type FinderPoint, type FinderPoints, type Image } from 'qr/decode.js';

export interface QRCodeDecodeResult {
  /** Empty when the picture holds no code that can be read. */
  text: string;
  format?: 'qr_code';
  /** The centres of the patterns that the reader found, and the size of a module there, in pixels. */
  resultPoints: { x: number; y: number; size: number }[];
}

/** Milliseconds for repeated attempts at one picture. They may take that long, because they run in the worker. */
const TIME_LIMIT_MS = 1500;

/** The part of the reader that runs in the worker. */
export class QRCodeDecoderWorker {
  decode(image: Image): QRCodeDecodeResult {
    try {
      let points: FinderPoints | undefined;
      const text = decodeQR(image, {
        effort: Infinity,
        timeLimit: TIME_LIMIT_MS,
        pointsOnDetect: (found) => (points = found),
      });
      return { text, format: 'qr_code', resultPoints: points ? toResultPoints(points) : [] };
    } catch (error) {
      console.warn('QRCodeDecoderWorker decode fail:', error);
      return { text: '', resultPoints: [] };
    }
  }
}

function toResultPoints({ bl, tl, tr, aligners }: FinderPoints): QRCodeDecodeResult['resultPoints'] {
  return [bl, tl, tr, ...aligners].map(({ x, y, moduleSize }: FinderPoint) => ({ x, y, size: moduleSize }));
}
