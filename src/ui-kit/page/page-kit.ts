import { FadeInDirective, ListFadeInDirective } from '#shell/framework/animations';
import { NavLinkDirective } from '#ui-kit/directives/nav-link';
import { ObSizeDirective } from '#ui-kit/directives/observed-size';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { TabDirective, TabGroupDirective } from '#ui-kit/directives/tab-group';
import { TextLinergradientDirective } from '#ui-kit/directives/text-linergradient';
import { VarDirective } from '#ui-kit/directives/var';
import { ColorPipe } from '#ui-kit/theme/colors';
import { CommonPageComponent } from './page-frame';

// Angular's compiler looks for the members of a list where it found the list.
export * from '#shell/framework/animations';
export * from '#ui-kit/directives/nav-link';
export * from '#ui-kit/directives/observed-size';
export * from '#ui-kit/directives/ripple-button';
export * from '#ui-kit/directives/tab-group';
export * from '#ui-kit/directives/text-linergradient';
export * from '#ui-kit/directives/var';
export * from '#ui-kit/theme/colors';
export * from './page-frame';

/** What a page's template may use: `imports: [PAGE_KIT]`. */
export const PAGE_KIT = [
  CommonPageComponent,

  RippleButtonDirective,
  NavLinkDirective,
  ObSizeDirective,
  TabGroupDirective,
  TabDirective,
  TextLinergradientDirective,
  VarDirective,
  FadeInDirective,
  ListFadeInDirective,

  ColorPipe,
] as const;
