import { Component, Directive, ElementRef, inject, Injectable, InjectionToken, Input } from '@angular/core';
import glyphTable from '../../assets/icons/icon-glyph-table.json';

/** One layer of an icon: a character of the icon font, or a blank with a picture behind it. */
export interface IconGlyphLayer {
  readonly char: string;
  readonly style: Readonly<Record<string, string | number>>;
}

/**
 * The layers of each icon, lowest first. Their colours, opacities and sizes go through style variables: an element
 * that sets `--color-2` recolours the second layer of the icons inside it.
 */
export type IconGlyphTable = Readonly<Record<string, readonly IconGlyphLayer[]>>;

export interface IconSetupConfig {
  readonly name: string;
  /** The class of every icon's element; by default "icon-" and the set's name. */
  readonly className?: string;
  readonly fontFaceSrc: string;
  readonly ICON_METADATAS: IconGlyphTable;
}

/** The app's icons, which `npx tsx tools/icons.ts` draws. */
export const WALLET_ICON_SET: IconSetupConfig = {
  name: 'ky',
  fontFaceSrc: `url('/assets/fonts/wallet-base-font-icon.woff') format('woff')`,
  ICON_METADATAS: glyphTable as IconGlyphTable,
};

export const IconSetup = new InjectionToken<IconSetupConfig>('icon-setup-config', {
  providedIn: 'root',
  factory: () => WALLET_ICON_SET,
});

/** Knows the icons by name, and brings their font and styles into the document. */
@Injectable({ providedIn: 'root' })
export class IconRegistry {
  private readonly config = inject(IconSetup);
  readonly fontFamily = `${this.config.name}-iconfont`;
  readonly className = this.config.className ?? `icon-${this.config.name}`;

  constructor() {
    const style = document.createElement('style');
    style.id = this.fontFamily;
    // In a cascade layer, so that a page's utility classes take precedence.
    style.textContent = `
      @font-face {
        font-family: ${this.fontFamily};
        font-style: normal;
        font-weight: normal;
        src: ${this.config.fontFaceSrc};
        font-display: block;
      }
      @layer components {
        .${this.className} {
          display: inline-grid;
          grid-template: 'icon' 1fr / 1fr;
          place-items: center;
          width: fit-content;
          height: fit-content;
        }
        .${this.className} .--icon {
          grid-area: icon;
          position: relative;
          top: 1.5%;
          font: normal 1em/1 ${this.fontFamily};
          text-transform: none;
          speak: never;
          -webkit-font-smoothing: antialiased;
          -moz-osx-font-smoothing: grayscale;
        }
      }`;
    document.head.append(style);
  }

  getIconMetadata(name: string, defaultName?: string): readonly IconGlyphLayer[] {
    const { ICON_METADATAS: icons } = this.config;
    const known = [name, defaultName].find((key) => key !== undefined && Object.hasOwn(icons, key));
    return known === undefined ? [] : icons[known]!;
  }
}

/**
 * Keeps the elements of icon layers for reuse: a list that draws other icons into its rows makes few new elements. A
 * destroyed icon keeps its elements, because its page may still be sliding out.
 */
@Injectable({ providedIn: 'root' })
export class IconDomCacheService {
  private readonly pools = new Map<IconGlyphLayer, HTMLElement[]>();

  alloc(layer: IconGlyphLayer): HTMLElement {
    return this.pools.get(layer)?.pop() ?? createElement(layer);
  }

  free(layer: IconGlyphLayer, element: HTMLElement): void {
    const pool = this.pools.get(layer);
    if (pool) pool.push(element);
    else this.pools.set(layer, [element]);
  }
}

function createElement({ char, style }: IconGlyphLayer): HTMLElement {
  const element = document.createElement('span');
  element.className = '--icon';
  element.ariaHidden = 'true';
  Object.assign(element.style, style);
  element.textContent = char;
  return element;
}

/** Draws an icon into its element, as high as the text there. */
@Directive({ selector: '[voIcon]', host: { '[class]': 'className' } })
export class IconDirective {
  private readonly registry = inject(IconRegistry);
  private readonly elements = inject(IconDomCacheService);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly className = this.registry.className;
  private drawn: [IconGlyphLayer, HTMLElement][] = [];

  /** The icon for unknown names. */
  @Input() defaultName?: string;

  /** The icon's name. Without one, the last icon stays. */
  @Input() set name(name: string | null | undefined) {
    if (name === null || name === undefined) return;
    for (const [layer, element] of this.drawn) {
      element.remove();
      this.elements.free(layer, element);
    }
    const layers = this.registry.getIconMetadata(name, this.defaultName);
    this.drawn = layers.map((layer) => [layer, this.elements.alloc(layer)]);
    this.host.append(...this.drawn.map(([, element]) => element));
  }
}

/** `<ky-icon name="copy" />` */
@Component({
  selector: 'ky-icon',
  template: '',
  hostDirectives: [{ directive: IconDirective, inputs: ['name'] }],
})
export class IconComponent {}
