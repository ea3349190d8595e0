/*
 * Glyph layers and picture layers take separate paths from the artwork to the assets. The font
 * packs glyph shapes under their character codes, while pictures become SVG files or, through a
 * headless browser, PNG files. The JSON table joins both: it gives each name a list of styled
 * layers that hold either a font character or a background image. Font and table read the same
 * glyph data, so the characters in one match those in the other.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { chromium } from '@playwright/test';
import svg2ttf from 'svg2ttf';
import ttf2woff from 'ttf2woff';
import { NAMED_COLORS } from '#ui-kit/theme/named-colors';
import { drawLogo } from './app-logo';
import { ensureChromium } from './chromium';
import { aliases, type Glyph, glyphIcons, type Layer, pictures } from './icon-artwork';
import { toPath } from './icon-shapes';

// Draws the app's icons: the font, the pictures, and the table that maps an icon's name to them. All are committed, so
// run this (`npx tsx tools/icons.ts`) only after a change of the artwork or of its colours.

const ASSETS = 'src/assets';

/** Pictures that must be PNG. All others are SVG. */
const PNG_PICTURES = ['Pellor Chain-noxa'];

const extension = (picture: string) => (PNG_PICTURES.includes(picture) ? 'png' : 'svg');

async function main(): Promise<void> {
  for (const folder of ['fonts', 'icons', 'images']) mkdirSync(`${ASSETS}/${folder}`, { recursive: true });
  writeFileSync(`${ASSETS}/fonts/wallet-base-font-icon.woff`, font());
  writeFileSync(`${ASSETS}/icons/icon-glyph-table.json`, table());
  writeFileSync(`${ASSETS}/images/logo.svg`, drawLogo({ corner: 22 }));
  for (const [name, layers] of Object.entries(pictures)) {
    const file = `${ASSETS}/images/${name}.${extension(name)}`;
    writeFileSync(file, PNG_PICTURES.includes(name) ? await png(layers) : svg(layers));
  }
}

// The font

const EM = 1024;
const DESCENT = 128;

function font(): Uint8Array {
  const glyphs = new Map<number, string>();
  for (const [name, layers] of Object.entries(glyphIcons)) {
    for (const { char, shape } of layers) {
      // The scale is 1024 / 32 = 32, negative for y because font coordinates grow upwards. With
      // the offset 896, y = 0 lands on the ascent 896 and y = 32 on 896 - 1024 = -128, the
      // descent.
      const path = toPath(shape, EM / 32, -EM / 32, EM - DESCENT);
      // Icons may share a character if their paths are identical. A different path stops the run,
      // as the later shape would otherwise replace the earlier icon's.
      if ((glyphs.get(char) ?? path) !== path) {
        throw new Error(`"${name}" draws something else at U+${char.toString(16)} than an icon before it`);
      }
      glyphs.set(char, path);
    }
  }
  const rows = [...glyphs].map(
    ([char, path]) => `<glyph unicode="&#${char};" horiz-adv-x="${EM}" d="${path}"/>`,
  );
  const source = `<svg xmlns="http://www.w3.org/2000/svg"><defs><font id="ky-iconfont" horiz-adv-x="${EM}">
<font-face font-family="ky-iconfont" units-per-em="${EM}" ascent="${EM - DESCENT}" descent="${-DESCENT}"/>
<missing-glyph/>${rows.join('\n')}</font></defs></svg>`;
  // A fixed timestamp keeps the date of the run out of the committed font.
  const ttf = svg2ttf(source, { ts: 0, copyright: 'See icons/LICENSES.md' });
  return ttf2woff(ttf.buffer);
}

// The table

/** Writes one icon a line, so that diffs are readable. */
function table(): string {
  const icons = new Map<string, object[]>();
  for (const [name, layers] of Object.entries(glyphIcons)) icons.set(name, glyphLayers(layers));
  for (const name of Object.keys(pictures)) icons.set(name, pictureLayers(name));
  // Aliases come last because they look up entries set above, so each key must name a glyph icon
  // or a picture.
  for (const [icon, names] of Object.entries(aliases)) {
    for (const name of names) icons.set(name, icons.get(icon)!);
  }
  const lines = Array.from(icons, ([name, layers]) => `${JSON.stringify(name)}: ${JSON.stringify(layers)}`);
  return `{\n${lines.join(',\n')}\n}\n`;
}

function glyphLayers(layers: readonly Glyph[]): object[] {
  // Layers stack in array order, and their CSS variables count from 1. A first layer in #ff8000
  // gets `var(--color-1, rgb(255, 128, 0))`, so a page can override the colour. Without a colour,
  // the layer has no colour style of its own.
  return layers.map(({ char, color, opacity }, index) => ({
    char: String.fromCharCode(char),
    style: {
      zIndex: index,
      ...(color && { color: `var(--color-${index + 1}, ${toRgb(color)})` }),
      ...(opacity && { opacity: `var(--opacity-${index + 1}, ${opacity})` }),
    },
  }));
}

function pictureLayers(picture: string): object[] {
  // The address is not in quotes, so brackets would break the `url(…)`.
  const file = encodeURI(`${picture}.${extension(picture)}`)
    .replace('(', '%28')
    .replace(')', '%29');
  return [
    {
      char: ' ',
      style: {
        zIndex: 0,
        backgroundImage: `url(/assets/images/${file})`,
        backgroundRepeat: 'no-repeat',
        backgroundPosition: 'center',
        backgroundSize: '100%',
        width: 'var(--width-1, 1em)',
        height: 'var(--height-1, 1em)',
      },
    },
  ];
}

type Color = NonNullable<Layer['color']>;
const toHex = (color: Color) =>
  color.startsWith('#') ? color : NAMED_COLORS[color as keyof typeof NAMED_COLORS];

function toRgb(color: Color): string {
  // Takes the six digits after the "#" and ignores any alpha digits, so #ff800080 also gives 255,
  // 128, 0.
  const channels = toHex(color).slice(1, 7).match(/../g)!;
  return `rgb(${channels.map((channel) => parseInt(channel, 16)).join(', ')})`;
}

// The pictures

function svg(layers: readonly Layer[]): string {
  const paths = layers.map(({ shape, color, opacity }) => {
    // Unlike a glyph layer, a picture layer must have a colour: there is no fallback here.
    const look = `fill="${toHex(color!)}"` + (opacity ? ` fill-opacity="${opacity}"` : '');
    return `<path ${look} d="${toPath(shape)}"/>`;
  });
  return `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" viewBox="0 0 32 32">${paths.join('')}</svg>\n`;
}

async function png(layers: readonly Layer[]): Promise<Uint8Array> {
  const browser = await chromium.launch({ executablePath: ensureChromium() });
  // 64 CSS pixels at a scale factor of 3 give a PNG of 192 × 192 pixels.
  const page = await browser.newPage({ viewport: { width: 64, height: 64 }, deviceScaleFactor: 3 });
  await page.setContent(`<style>body{margin:0}svg{display:block}</style>${svg(layers)}`);
  // Leaves out the browser's white page, so uncovered areas stay transparent.
  const picture = await page.screenshot({ omitBackground: true });
  await browser.close();
  return picture;
}

await main();
