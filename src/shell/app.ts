import { Component } from '@angular/core';
import type { Routes } from '@angular/router';
import { PageBase } from '#shell/framework/bases';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { CommonPagesOutlet } from '#ui-kit/page/pages-outlet';

@Component({
  selector: 'w-welcome-page',
  imports: [PAGE_KIT],
  template: `
    <common-page contentBackground="env-2">
      <h1 class="p-8 text-3xl font-bold" i18n="@@shell.welcome">Welcome to Ravelin</h1>
    </common-page>
  `,
})
class WelcomePage extends PageBase {}

export const appRoutes: Routes = [{ path: '**', component: WelcomePage }];

@Component({
  selector: 'ravelin-app',
  imports: [CommonPagesOutlet],
  template: `<common-pages-outlet />`,
})
export class AppComponent {}
