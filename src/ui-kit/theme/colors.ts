import { inject, Injectable, InjectionToken, Pipe, type PipeTransform } from '@angular/core';
import { PipeBase } from '#shell/framework/bases';
import { NAMED_COLORS } from './named-colors';

export const NamedColors = new InjectionToken<Readonly<Record<string, string>>>('named_color', {
  providedIn: 'root',
  factory: () => NAMED_COLORS,
});

/** Colours by their names in the theme. Any other text, such as a CSS colour, is returned unchanged. */
@Injectable({ providedIn: 'root' })
export class ColorService {
  readonly NAMED_COLORS = inject(NamedColors);

  /** The CSS value of a named colour. `cssVariable` names a style variable that can override `opacity`. */
  transform(name?: unknown, cssVariable?: string, opacity?: number): string {
    if (name === undefined || name === null) return 'unset';
    if (typeof name !== 'string' || !Object.hasOwn(this.NAMED_COLORS, name)) return String(name);
    const value = this.NAMED_COLORS[name]!;
    return opacity === undefined ? value : this.$toRGB(value, cssVariable, opacity);
  }

  /** The colour with an opacity, which replaces an alpha value that it may already have. */
  $toRGB(value: string, cssVariable?: string, opacity = 1): string {
    const pairs = value
      .match(/\w\w/g)
      ?.slice(0, 3)
      .map((pair) => parseInt(pair, 16));
    if (!pairs) return value;
    return `rgba(${pairs.join()}, ${cssVariable ? `var(${cssVariable}, ${opacity})` : opacity})`;
  }
}

@Pipe({ name: 'color' })
export class ColorPipe extends PipeBase implements PipeTransform {
  private readonly colors = inject(ColorService);

  transform(name?: unknown, cssVariable?: string, opacity?: number): string {
    return this.colors.transform(name, cssVariable, opacity);
  }
}
