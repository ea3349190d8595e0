import { Directive, ElementRef, inject, InjectionToken, Input, type OnDestroy, Output } from '@angular/core';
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

const themes = new WeakMap<Element, ThemeStorageDirective>();

/** Holds a page's theme. The page frame carries one; a page without a frame can put one on its own element. */
@Directive({ selector: '[wThemeStorage]', host: { class: 'page-theme' } })
export class ThemeStorageDirective implements OnDestroy {
  /** Finds a page's theme directive, on the page's own element or on an element inside. */
  static of(page: Element): ThemeStorageDirective | undefined {
    const element = page.matches('.page-theme') ? page : page.querySelector('.page-theme');
    return element ? themes.get(element) : undefined;
  }

  @Output() readonly theme$ = new BehaviorSubject<PageTheme>({
    background: 'white',
    statusbar: inject(DEFAULT_STATUSBAR_STYLE, { optional: true }) ?? 'Default',
  });
  private next?: PageTheme;

  constructor() {
    themes.set(inject<ElementRef<Element>>(ElementRef).nativeElement, this);
  }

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

  /** Changes the theme. Changes without an `await` in between are announced as one. */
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
