import { getFontEmbedCSS, toPng } from 'html-to-image';
import { sleep } from '#toolkit/deferred';

export interface ImageFont {
  readonly fontFamily: string;
  readonly weight: string | number;
  readonly url: string;
}

export interface HtmlToImageOptions {
  /** In CSS pixels. Without them the picture is as large as the element. */
  width?: number;
  height?: number;
  /** The picture's pixels for each CSS pixel; by default one. */
  pixelRatio?: number;
  /** Font files that the document itself does not use. */
  fonts?: readonly ImageFont[];
}

/** Milliseconds to wait for the fonts. After that, the picture is made without those that are missing. */
const FONT_TIME_LIMIT_MS = 10_000;

/** Chromium before 120 copies `background-clip: text` from an element, but only accepts it as "-webkit-…". */
const TEXT_GRADIENTS = '.text-linergradient { -webkit-background-clip: text !important; }';

/** Makes pictures of elements, for the share posters. */
export class HtmlToImage {
  /** The style rules of the loaded fonts, by the font's address. */
  protected readonly _fontMaps = new Map<string, string>();

  /** The element as it is on the screen, in a PNG's data address. Throws if a picture in it cannot be loaded. */
  async htmlToImage(element: HTMLElement, options: HtmlToImageOptions = {}): Promise<string> {
    if (options.fonts?.length) {
      // A picture with another font is better than none.
      const fonts = this._loadFonts(options.fonts).catch(() => {});
      await Promise.race([fonts, sleep(FONT_TIME_LIMIT_MS)]);
    }
    await Promise.all(Array.from(element.querySelectorAll('img'), (image) => image.decode()));
    const fontRules = [await getFontEmbedCSS(element), ...this._fontMaps.values()];
    return toPng(element, {
      width: options.width || element.scrollWidth,
      height: options.height || element.scrollHeight,
      pixelRatio: options.pixelRatio ?? 1,
      // Reset the element's position, so that it fills the picture wherever it stands on its page.
      style: { margin: '0', position: 'relative', inset: 'auto', transform: 'none' },
      fontEmbedCSS: [...fontRules, TEXT_GRADIENTS].join('\n'),
    });
  }

  /**
   * Downloads the fonts that are not loaded yet, and returns the style rules of all that were requested. The fonts are
   * added to the document, too, because the picture keeps the layout that the element has there.
   */
  async _loadFonts(fonts: readonly ImageFont[]): Promise<string> {
    const rules = fonts.map(async ({ fontFamily, weight, url }) => {
      const known = this._fontMaps.get(url);
      if (known) return known;
      const response = await fetch(url);
      if (!response.ok) throw new Error(`the font ${url} cannot be loaded: ${response.status}`);
      const source = `url('${await toDataUrl(response)}')`;
      document.fonts.add(await new FontFace(fontFamily, source, { weight: String(weight) }).load());
      const rule = `@font-face { font-family: ${fontFamily}; font-weight: ${weight}; src: ${source}; }`;
      this._fontMaps.set(url, rule);
      return rule;
    });
    return (await Promise.all(rules)).join('\n');
  }
}

async function toDataUrl(response: Response): Promise<string> {
  const file = await response.blob();
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('svg blob load error!'));
    reader.readAsDataURL(file);
  });
}
