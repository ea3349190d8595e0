import {
  booleanAttribute,
  Component,
  computed,
  effect,
  inject,
  InjectionToken,
  input,
  signal,
} from '@angular/core';
import { Router } from '@angular/router';
import { DevicePlugin } from '#shell/device/app';
import type { StatusBarStyle } from '#shell/device/bars';
import { ComponentBase } from '#shell/framework/bases';
import type { NavBackResult } from '#shell/framework/navigation';
import { ThemeStorageDirective } from '#shell/framework/theme-storage';
import { ObSizeDirective, type ObservedSize } from '#ui-kit/directives/observed-size';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { ColorPipe, ColorService } from '#ui-kit/theme/colors';
import { CommonPageHeightCache } from './height-cache';
import { titlesOf } from './router-titles';

/** Sheets provide `true`: pages inside them have a close button instead of a back button. */
export const IN_BOTTOM_SHEET = new InjectionToken('in-bottom-sheet', {
  providedIn: 'root',
  factory: () => false,
});

const onIos = DevicePlugin.platform() === 'ios';

/** The frame of a page: a header with the way back, the scrolling content, a footer. */
@Component({
  selector: 'common-page',
  exportAs: 'page',
  imports: [ColorPipe, ObSizeDirective, RippleButtonDirective],
  hostDirectives: [ThemeStorageDirective],
  templateUrl: './page-frame.html',
  styleUrl: './page-frame.css',
  host: { '[style.background]': 'colors.transform(pageBackground() ?? "white")' },
})
export class CommonPageComponent extends ComponentBase {
  readonly hideHeader = input(false, { transform: booleanAttribute });
  /** Leaves the header to the page's own "[header]" content. */
  readonly customHeader = input(false, { transform: booleanAttribute });
  readonly headerClass = input('');
  readonly headerBackground = input('white');
  readonly headerOpacity = input<number>();
  readonly headerTranslucent = input(onIos, { transform: booleanAttribute });
  readonly hideHeaderLoading = input(false, { transform: booleanAttribute });
  readonly hideHeaderRightNav = input(false, { transform: booleanAttribute });

  /** The header's title; by default the router's. An empty text is a title, too. */
  readonly headerTitle = input<string>();
  readonly hideHeaderTitle = input(false, { transform: booleanAttribute });
  readonly titleClass = input('');
  readonly titleColor = input('title');
  readonly titleTheme = input<'center-aligned' | 'small' | 'medium' | 'large'>('center-aligned');

  readonly hideBackButton = input(false, { transform: booleanAttribute });
  /** True hides the back button. By default, it is hidden if there is no page to go back to, or to close. */
  readonly backButtonDisable = input<boolean>();
  readonly backButtonHref = input<string>();
  protected readonly isSheet = inject(IN_BOTTOM_SHEET);
  readonly closeable = input(this.isSheet, { transform: booleanAttribute });
  /** "dark", "light", or any other word for the primary colour. */
  readonly headerButtonColor = input('dark');

  readonly contentClass = input('');
  readonly contentBackground = input('white');
  readonly contentSafeArea = input(false, { transform: booleanAttribute });
  /** Whether the content extends behind the header. */
  readonly contentHeaderArea = input(true, { transform: booleanAttribute });
  /** Whether the content extends behind the footer. */
  readonly contentFooterArea = input(true, { transform: booleanAttribute });
  readonly noScroll = input(false, { transform: booleanAttribute });

  readonly footerClass = input('');
  readonly footerBackground = input<string>();
  readonly footerOpacity = input<number>();
  readonly footerTranslucent = input(onIos, { transform: booleanAttribute });
  readonly footerSafeArea = input(true, { transform: booleanAttribute });
  readonly footerSpacerTheme = input<'loose' | 'strict'>('loose');

  /** The background behind header, content and footer. */
  readonly pageBackground = input<string>();

  private readonly heights = inject(CommonPageHeightCache);
  private readonly pageName = this.hostElement.parentElement?.localName ?? '*';
  /**
   * The height of the header. It begins with the last known one, so that the page usually has the right offsets when it
   * is first drawn.
   */
  readonly headerHeight = signal(this.heights.getCacheHeight(`${this.pageName}::header`));
  readonly footerHeight = signal(this.heights.getCacheHeight(`${this.pageName}::footer`));

  routerTitle = '';
  private previousUrl?: string;
  private hasPrevious = false;

  protected readonly colors = inject(ColorService);

  readonly isLoading$ = computed(
    () => (this.nav.isResolving$() || this.nav.isFetching$()) && this.nav.direction !== 'back',
  );

  protected readonly headerPaint = computed(() =>
    this.colors.transform(
      this.headerBackground(),
      '--header-background-opacity',
      this.headerOpacity() ?? (this.headerTranslucent() ? 0.8 : undefined),
    ),
  );
  protected readonly footerPaint = computed(() =>
    this.colors.transform(
      this.footerBackground() ?? this.contentBackground(),
      '--footer-background-opacity',
      this.footerOpacity() ?? (this.footerTranslucent() ? 0 : undefined),
    ),
  );
  protected readonly buttonColor = computed(() => {
    const color = this.headerButtonColor();
    return this.colors.transform({ dark: 'title', light: 'white' }[color] ?? 'primary');
  });

  constructor() {
    super();
    const theme = inject(ThemeStorageDirective);
    effect(() => {
      theme.background = this.pageBackground() ?? this.gradient();
      theme.statusbar = this.statusBarStyle();
    });
  }

  get canGoBack(): boolean {
    const disabled = this.backButtonDisable();
    return disabled === undefined ? this.hasPrevious || this.closeable() : !disabled;
  }

  get backHref(): string {
    return this.backButtonHref() ?? this.previousUrl ?? '/';
  }

  goBack(): NavBackResult {
    return this.nav.back();
  }

  @ComponentBase.OnInit()
  protected readRouterTitle(): void {
    const [parent, own] = titlesOf(this.injectorForceGet(Router).routerState.snapshot.root);
    this.routerTitle = parent ?? own ?? '';
  }

  @ComponentBase.OnInit()
  protected readHistory(): void {
    this.previousUrl = this.nav.backUrl;
    this.hasPrevious = this.nav.canGoBack || this.previousUrl !== undefined;
  }

  protected keepHeight(part: 'header' | 'footer', { borderHeight }: ObservedSize): void {
    if (this.hostElement.offsetHeight === 0) return; // a hidden page does not show how high its parts are
    const height = `${borderHeight}px`;
    (part === 'header' ? this.headerHeight : this.footerHeight).set(height);
    this.heights.setCacheHeight(`${this.pageName}::${part}`, height);
  }

  private gradient(): string {
    const header = this.headerBackground();
    const content = this.contentBackground();
    const colors = [header, content, this.footerBackground() ?? content].map((name) =>
      this.colors.transform(name),
    );
    return `linear-gradient(to bottom, ${colors.join(', ')})`;
  }

  /**
   * Returns the style of the phone's status bar. Styles are named after the bar's background, so dark header buttons
   * need "Light". The Tessel platform names styles after the text.
   */
  private statusBarStyle(): StatusBarStyle {
    const color = this.headerButtonColor();
    if (color !== 'dark' && color !== 'light') return 'Default';
    return (color === 'dark') === this.environment.TESSEL_APP ? 'Dark' : 'Light';
  }
}
