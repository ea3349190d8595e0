import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { InfiniteScrollDirective, InfiniteScrollSpinnerComponent } from '#ui-kit/lists/infinite-scroll';
import { PullToRefreshDirective, PullToRefreshSpinnerComponent } from '#ui-kit/lists/pull-to-refresh';
import { BorderLinergradientComponent } from './border-linergradient';
import { ItemSlidingComponent } from './item-sliding';
import { LazyDirective } from './lazy';
import { LoadingWrapperComponent } from './loading-wrapper';
import { QrcodeComponent } from './qrcode';
import { StrokeTextComponent } from './stroke-text';
import { ToggleComponent } from './toggle';

// Angular's compiler needs the members of `KIT_COMPONENTS` exported from the same file.
export * from '#ui-kit/directives/ripple-button';
export * from '#ui-kit/lists/infinite-scroll';
export * from '#ui-kit/lists/pull-to-refresh';
export * from './border-linergradient';
export * from './item-sliding';
export * from './lazy';
export * from './loading-wrapper';
export * from './qrcode';
export * from './stroke-text';
export * from './toggle';

/** The building blocks of a page's content: `imports: [KIT_COMPONENTS]`. */
export const KIT_COMPONENTS = [
  BorderLinergradientComponent,
  InfiniteScrollDirective,
  InfiniteScrollSpinnerComponent,
  ItemSlidingComponent,
  LazyDirective,
  LoadingWrapperComponent,
  PullToRefreshDirective,
  PullToRefreshSpinnerComponent,
  QrcodeComponent,
  RippleButtonDirective,
  StrokeTextComponent,
  ToggleComponent,
] as const;
