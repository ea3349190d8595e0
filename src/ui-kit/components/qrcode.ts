/*
 * Merges the settings into one object, builds an SVG from it and shows that as an image through a
 * data URL. Both steps are computed, so the code is drawn anew when an input changes.
 */
import { Component, computed, input } from '@angular/core';
import { buildQrCodeSvg, type QrCodeSvgOptions } from '#ui-kit/images/qr-code-svg';

const DEFAULTS: QrCodeSvgOptions = {
  text: '',
  padding: 0,
  size: 200,
  color: '#000',
  background: '#FFF',
  ecl: 'L',
};

/** A text as a QR code, as wide as its element: `<vo-qrcode [text]="address" />`. */
@Component({
  selector: 'vo-qrcode',
  template: `<img [src]="svgImageData()" [alt]="settings().text" />`,
  styles: `
    :host {
      display: block;
      overflow: hidden;
    }
    img {
      display: block;
      width: 100%;
      height: auto;
      border-radius: var(--svg-border-radius);
    }
  `,
})
export class QrcodeComponent {
  /** Several settings at once; the single inputs take precedence. */
  readonly config = input<Partial<QrCodeSvgOptions>>({});
  readonly text = input<string>();
  readonly padding = input<number>();
  readonly ecl = input<QrCodeSvgOptions['ecl']>();
  /**
   * Affects the SVG alone; the styles stretch the image to the element's width.
   */
  readonly size = input<number>();
  readonly fill = input<string>();
  readonly background = input<string>();

  /**
   * Only null or undefined falls through to `config` and then to the defaults: a `padding` of 0
   * wins over 10 in `config`.
   */
  protected readonly settings = computed((): QrCodeSvgOptions => {
    const config = { ...DEFAULTS, ...this.config() };
    return {
      text: this.text() ?? config.text,
      padding: this.padding() ?? config.padding,
      size: this.size() ?? config.size,
      color: this.fill() ?? config.color,
      background: this.background() ?? config.background,
      ecl: this.ecl() ?? config.ecl,
    };
  });

  /**
   * Base64 keeps the `#` of a colour from cutting off the URL. `btoa` throws on characters above
   * U+00FF, so the markup must not contain them.
   */
  protected readonly svgImageData = computed(
    () => `data:image/svg+xml;base64,${btoa(buildQrCodeSvg(this.settings()))}`,
  );
}
