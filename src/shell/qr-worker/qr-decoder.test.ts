/*
 * Decodes a blank picture without a worker: finding nothing must be a result, not an exception.
 */
import { expect, it, vi } from 'vitest';
import { QRCodeDecoderWorker } from './qr-decoder';

it('returns an empty text for a picture without a code', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // Four bytes a pixel, all 255: opaque white.
  const image = { data: new Uint8ClampedArray(64 * 64 * 4).fill(255), width: 64, height: 64 };
  expect(new QRCodeDecoderWorker().decode(image)).toEqual({ text: '', resultPoints: [] });
  expect(warn).toHaveBeenCalledOnce();
});
