import { FadeInDirective, ListFadeInDirective } from '#shell/framework/animations';
import { BreakEvenlyDirective } from '#ui-kit/directives/break-evenly';
import { NavLinkDirective } from '#ui-kit/directives/nav-link';
import { ObSizeDirective } from '#ui-kit/directives/observed-size';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { TabDirective, TabGroupDirective } from '#ui-kit/directives/tab-group';
import { TextLinergradientDirective } from '#ui-kit/directives/text-linergradient';
import { VarDirective } from '#ui-kit/directives/var';
import { ClickToCopyDirective } from '#ui-kit/forms/click-to-copy';
import { InputDirective } from '#ui-kit/forms/input-directive';
import { CaseDefaultDirective, CaseKeyDirective, SwitchErrorsDirective } from '#ui-kit/forms/switch-errors';
import {
  CommonCardComponent,
  CommonCardTextBodyComponent,
  CommonCardTipFooterComponent,
  CommonConfirmFooterComponent,
} from '#ui-kit/overlays/cards';
import {
  CommonBottomSheetComponent,
  CommonSideSheetComponent,
  TemplateDialogOpenerComponent,
} from '#ui-kit/overlays/openers';
import { ColorPipe } from '#ui-kit/theme/colors';
import { CommonPageComponent } from './page-frame';

// Angular's compiler needs the members of `PAGE_KIT` exported from the same file.
export * from '#shell/framework/animations';
export * from '#ui-kit/directives/break-evenly';
export * from '#ui-kit/directives/nav-link';
export * from '#ui-kit/directives/observed-size';
export * from '#ui-kit/directives/ripple-button';
export * from '#ui-kit/directives/tab-group';
export * from '#ui-kit/directives/text-linergradient';
export * from '#ui-kit/directives/var';
export * from '#ui-kit/forms/click-to-copy';
export * from '#ui-kit/forms/input-directive';
export * from '#ui-kit/forms/switch-errors';
export * from '#ui-kit/overlays/cards';
export * from '#ui-kit/overlays/openers';
export * from '#ui-kit/theme/colors';
export * from './page-frame';

/** The kit for the templates of pages: `imports: [PAGE_KIT]`. */
export const PAGE_KIT = [
  CommonPageComponent,
  CommonBottomSheetComponent,
  CommonSideSheetComponent,
  TemplateDialogOpenerComponent,
  CommonCardComponent,
  CommonCardTextBodyComponent,
  CommonConfirmFooterComponent,
  CommonCardTipFooterComponent,

  RippleButtonDirective,
  NavLinkDirective,
  ObSizeDirective,
  TabGroupDirective,
  TabDirective,
  TextLinergradientDirective,
  VarDirective,
  BreakEvenlyDirective,
  FadeInDirective,
  ListFadeInDirective,

  InputDirective,
  ClickToCopyDirective,
  SwitchErrorsDirective,
  CaseKeyDirective,
  CaseDefaultDirective,

  ColorPipe,
] as const;
