/*
 * Checks the QR drawing from the outside: the SVG is painted into pixels, which an independent
 * decoder must read back to the same text. A second test looks at the markup itself.
 */
import decodeQR from 'qr/decode.js';
import { expect, it } from 'vitest';
import { buildQrCodeSvg } from './qr-code-svg';

const look = { size: 200, color: '#000', background: '#FFF', padding: 4, ecl: 'M' } as const;

/** Converts the drawing into pixels, 5 for the width of a module. */
function paint(svg: string) {
  const side = Number(/d="M0 0h(\d+)/.exec(svg)![1]);
  const width = side * 5;
  const data = new Uint8ClampedArray(width * width * 4).fill(255);
  // Only dark modules match this pattern; the background's path has longer sides. With a side of
  // 29, module 4,4 fills pixels 20 to 24 both ways.
  for (const [, x, y] of svg.matchAll(/M(\d+) (\d+)h1v1h-1z/g)) {
    for (let row = 0; row < 5; row++) {
      const start = ((Number(y) * 5 + row) * width + Number(x) * 5) * 4;
      for (let pixel = 0; pixel < 5; pixel++) data.set([0, 0, 0, 255], start + pixel * 4);
    }
  }
  return { data, width, height: width };
}

it('draws readable codes for any text', () => {
  const address = JSON.stringify({ protocal: 'address', address: 'b7Qe9'.repeat(40), chainName: '测试' });
  for (const text of ['1', address]) expect(decodeQR(paint(buildQrCodeSvg({ ...look, text })))).toBe(text);
});

it('draws a code in the given size, and escapes its colours', () => {
  // One letter fits the smallest code, 21 modules wide, so no padding leaves a side of 21.
  const svg = buildQrCodeSvg({ ...look, text: 'x', color: '"/><script>', padding: 0 });
  expect(svg).toContain('width="200" height="200" viewBox="0 0 200 200"');
  expect(svg).toContain('M0 0h21v21');
  expect(svg).not.toContain('<script');
});
