import { booleanAttribute, Component, inject, input } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import { ThemeStorageDirective } from '#shell/framework/theme-storage';
import { ObSizeDirective } from '#ui-kit/directives/observed-size';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { CommonPageComponent } from '#ui-kit/page/page-frame';
import { ColorPipe } from '#ui-kit/theme/colors';
import { MappSdkService } from './mapp-sdk-service';

/** The frame of a page that is shown inside a host's page. Except in development, the host draws the header. */
@Component({
  selector: 'mapp-common-page',
  exportAs: 'page',
  imports: [ColorPipe, ObSizeDirective, RippleButtonDirective],
  hostDirectives: [ThemeStorageDirective],
  templateUrl: '../../ui-kit/page/page-frame.html',
  styleUrl: '../../ui-kit/page/page-frame.css',
  host: { '[style.background]': 'colors.transform(pageBackground() ?? "white")' },
})
export class MappCommonPageComponent extends CommonPageComponent {
  override readonly hideHeader = input(!inject(Environment).development, { transform: booleanAttribute });
  override readonly titleColor = input('black');

  constructor() {
    super();
    inject(MappSdkService);
  }
}
