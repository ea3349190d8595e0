export interface InsetsStyleOptions {
  readonly css_var_prefix?: string;
  readonly css_var_name?: string;
  /** How many device pixels make one pixel of the page. */
  readonly density?: number;
  /** The cascade layer for the style variables. */
  readonly layer?: string;
}

/** How far the host's own surfaces reach into the window, in device pixels. */
export class Insets {
  constructor(
    readonly left = 0,
    readonly top = 0,
    readonly right = 0,
    readonly bottom = 0,
  ) {}

  toCss({
    css_var_name: name,
    css_var_prefix: prefix = name ? `--${name}-inset-` : '--inset-',
    density = devicePixelRatio,
  }: InsetsStyleOptions = {}): [name: string, value: string][] {
    const { left, top, right, bottom } = this;
    return Object.entries({ left, top, right, bottom }).map(([side, distance]) => [
      prefix + side,
      `${distance / density}px`,
    ]);
  }

  toCssText(options?: InsetsStyleOptions): string {
    return this.toCss(options)
      .map(([variable, value]) => `${variable}:${value};`)
      .join(' ');
  }

  setStyle(style: CSSStyleDeclaration, options?: InsetsStyleOptions): void {
    for (const [variable, value] of this.toCss(options)) style.setProperty(variable, value);
  }

  /** Writes the insets into style variables of the whole page. Replaces the earlier values of the same variables. */
  effect(options: InsetsStyleOptions = {}): void {
    const { css_var_prefix: prefix, css_var_name: name, layer } = options;
    const id = prefix ? `${prefix}<<prefix` : name ? `${name}<<name` : 'default';
    const known = document.getElementById(id);
    const style = known ?? document.head.appendChild(Object.assign(document.createElement('style'), { id }));
    const text = `:root {${this.toCssText(options)}}`;
    style.textContent = layer ? `@layer ${layer} {${text}}` : text;
  }
}
