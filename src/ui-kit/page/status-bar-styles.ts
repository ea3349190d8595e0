import { inject, Injectable } from '@angular/core';
import { StatusBarPlugin, type StatusBarStyle } from '#shell/device/bars';
import { DEFAULT_STATUSBAR_STYLE } from '#shell/framework/theme-storage';

/** Chooses the style of the phone's status bar: that of the newest page, dialog or sheet. */
@Injectable({ providedIn: 'root' })
export class StatusBarStyleStack {
  readonly defaultStyle = inject(DEFAULT_STATUSBAR_STYLE, { optional: true }) ?? 'Light';
  /** Styles by their owners, the newest last. */
  private readonly styles = new Map<object, StatusBarStyle>();

  constructor() {
    this.apply();
  }

  /**
   * Sets an owner's style. Returns true for a new owner. A known one keeps its place in the order and, if `replace` is
   * false, its style.
   */
  push(owner: object, style: StatusBarStyle, replace = true): boolean {
    const isNew = !this.styles.has(owner);
    if (isNew || replace) this.set(owner, style);
    return isNew;
  }

  update(owner: object, style: StatusBarStyle): boolean {
    const isKnown = this.styles.has(owner);
    if (isKnown) this.set(owner, style);
    return isKnown;
  }

  pop(owner: object): boolean {
    const wasKnown = this.styles.delete(owner);
    if (wasKnown) this.apply();
    return wasKnown;
  }

  private set(owner: object, style: StatusBarStyle): void {
    this.styles.set(owner, style);
    if ([...this.styles.keys()].at(-1) === owner) this.apply();
  }

  private apply(): void {
    const style = [...this.styles.values()].at(-1) ?? this.defaultStyle;
    StatusBarPlugin.setStyle(style).catch(() => {}); // a phone that refuses keeps its own style
  }
}
