import encodeQR, { type ErrorCorrection } from 'qr';

export interface QrCodeSvgOptions {
  readonly text: string;
  /** Width and height in pixels. */
  readonly size: number;
  readonly color: string;
  readonly background: string;
  /** The empty border, in modules. */
  readonly padding: number;
  /** How much of the code may be hidden or damaged: 7, 15, 25 or 30 %. */
  readonly ecl: keyof typeof LEVELS;
}

const LEVELS = { L: 'low', M: 'medium', Q: 'quartile', H: 'high' } as const satisfies Record<
  string,
  ErrorCorrection
>;

export function buildQrCodeSvg({ text, size, color, background, padding, ecl }: QrCodeSvgOptions): string {
  const border = 1; // the least that the encoder adds
  const modules = encodeQR(text, 'raw', { ecc: LEVELS[ecl], border });
  const side = modules.length - 2 * border + 2 * padding;
  const shift = padding - border;
  const dark = modules.flatMap((row, y) =>
    row.map((isDark, x) => (isDark ? `M${x + shift} ${y + shift}h1v1h-1z` : '')),
  );
  return (
    `<svg version="1.1" xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}">` +
    `<g transform="scale(${size / side})" shape-rendering="crispEdges">` +
    `<path fill="${escape(background)}" d="M0 0h${side}v${side}h-${side}z"/>` +
    `<path fill="${escape(color)}" d="${dark.join('')}"/></g></svg>`
  );
}

const escape = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
