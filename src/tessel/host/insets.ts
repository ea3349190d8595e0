export interface InsetsStyleOptions {
  readonly css_var_prefix?: string;
  readonly css_var_name?: string;
  /** Device pixels in one of the page's. */
  readonly density?: number;
  /** The cascade layer that the variables go into. */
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

  /** As variables of the whole page, in place of those that were set before. */
  effect(options: InsetsStyleOptions = {}): void {
    const { css_var_prefix: prefix, css_var_name: name, layer } = options;
    const id = prefix ? `${prefix}<<prefix` : name ? `${name}<<name` : 'default';
    const known = document.getElementById(id);
    const style = known ?? document.head.appendChild(Object.assign(document.createElement('style'), { id }));
    const text = `:root {${this.toCssText(options)}}`;
    style.textContent = layer ? `@layer ${layer} {${text}}` : text;
  }
}
