import { Directive, inject, InjectionToken, Input, type OnDestroy, Output } from '@angular/core';
import { BehaviorSubject } from 'rxjs';
import type { StatusBarStyle } from '#shell/device/bars';

export interface PageTheme {
  /** A named colour, or any CSS background. */
  readonly background: string;
  readonly statusbar: StatusBarStyle;
}

export const DEFAULT_STATUSBAR_STYLE = new InjectionToken<StatusBarStyle | undefined>(
  'default-statusbar-style',
);

/** Holds a page's theme. The page frame carries one; a page without a frame puts one on its own element. */
@Directive({ selector: '[wThemeStorage]' })
export class ThemeStorageDirective implements OnDestroy {
  @Output() readonly theme$ = new BehaviorSubject<PageTheme>({
    background: 'white',
    statusbar: inject(DEFAULT_STATUSBAR_STYLE, { optional: true }) ?? 'Default',
  });
  private next?: PageTheme;

  get theme(): PageTheme {
    return this.next ?? this.theme$.value;
  }

  @Input() set background(background: string) {
    this.change({ ...this.theme, background });
  }
  get background(): string {
    return this.theme.background;
  }

  @Input() set statusbar(statusbar: StatusBarStyle) {
    this.change({ ...this.theme, statusbar });
  }
  get statusbar(): StatusBarStyle {
    return this.theme.statusbar;
  }

  ngOnDestroy(): void {
    this.theme$.complete();
  }

  /** All changes of one step are announced as one theme. */
  private change(theme: PageTheme): void {
    if (theme.background === this.background && theme.statusbar === this.statusbar) return;
    if (!this.next) queueMicrotask(() => this.announce());
    this.next = theme;
  }

  private announce(): void {
    this.theme$.next(this.next!);
    this.next = undefined;
  }
}
