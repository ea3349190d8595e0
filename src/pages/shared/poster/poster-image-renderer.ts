import { ApplicationRef, createComponent, inject, Injectable, LOCALE_ID, type Type } from '@angular/core';
import { HtmlToImage, type ImageFont } from '#ui-kit/images/html-to-image';

/** With these fonts, posters look alike on all devices. `tools/poster-fonts.ts` creates them. */
const POSTER_FONTS = [
  { fontFamily: 'Poster Latin', file: 'latin' },
  { fontFamily: 'Poster Han', file: 'zh-Hans' },
  { fontFamily: 'Poster Han', file: 'zh-Hant' },
];

/**
 * The theme's sizes, in pixels instead of rem. Otherwise, the user's own text size would change the picture that others
 * get, and push the QR code over the edge of its card.
 */
const FIXED_SIZES = `font-size: 16px; --spacing: 4px; --text-xs: 12px; --text-sm: 14px; --text-base: 16px; --text-lg: 18px;
  --text-xl: 20px; --text-2xl: 24px; --text-3xl: 30px; --text-5xl: 48px`;

/** Pixels of the picture for each CSS pixel. */
const PIXEL_RATIO = 2;

/** Draws components as pictures, without showing them on the screen. */
@Injectable({ providedIn: 'root' })
export class PosterImageRenderer {
  private readonly app = inject(ApplicationRef);
  private readonly locale = inject(LOCALE_ID);
  private readonly images = new HtmlToImage();

  /** The component's first element is the poster. Returns a data URL. */
  async draw(poster: Type<unknown>, inputs: Readonly<Record<string, unknown>> = {}): Promise<string> {
    const component = createComponent(poster, { environmentInjector: this.app.injector });
    for (const [name, value] of Object.entries(inputs)) component.setInput(name, value);
    const host = component.location.nativeElement as HTMLElement;
    host.ariaHidden = 'true';
    host.style.cssText = `position: fixed; top: 0; left: 200vw; font-family: 'Poster Latin', 'Poster Han', var(--font-sans); ${FIXED_SIZES}`;
    this.app.attachView(component.hostView);
    document.body.append(host);
    try {
      component.changeDetectorRef.detectChanges();
      const element = host.firstElementChild as HTMLElement;
      return await this.images.htmlToImage(element, { fonts: this.fonts, pixelRatio: PIXEL_RATIO });
    } finally {
      component.destroy();
    }
  }

  private get fonts(): ImageFont[] {
    return POSTER_FONTS.filter(({ file }) => file === 'latin' || file === this.locale).flatMap(
      ({ fontFamily, file }) =>
        [400, 700].map((weight) => ({
          fontFamily,
          weight,
          url: `/assets/fonts/poster/${file}-${weight}.woff2`,
        })),
    );
  }
}
