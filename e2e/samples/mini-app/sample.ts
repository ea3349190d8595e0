/*
 * Starts an app with a single page, which talks to its host through one injected service. When the
 * page starts, it sets up the host connection, sends a title, and then waits for the environment,
 * which it shows as JSON.
 */
import { Component, inject, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import { PageBase } from '#shell/framework/bases';
import { AppComponentToken } from '#shell/framework/environment';
import { provideNavigation } from '#shell/framework/navigation';
import { MappCommonPageComponent } from '#tessel/mini-app/mapp-common-page';
import { MappSdkService } from '#tessel/mini-app/mapp-sdk-service';
import { CommonPagesOutlet, PAGES_PROVIDERS } from '#ui-kit/page/pages-outlet';

/** An app inside a host's page. It sends the host a title, and shows what the host answers to `getEnv`. */
@Component({
  selector: 'sample-mini-page',
  imports: [MappCommonPageComponent],
  template: `<mapp-common-page headerTitle="Own title"
    ><output>{{ told }}</output></mapp-common-page
  >`,
})
class MiniPage extends PageBase {
  /**
   * Assigned after an await in an app without zones, where a plain field would not refresh the
   * template. It stays 'nothing' if `getEnv` rejects.
   */
  @PageBase.State() protected told = 'nothing';
  private readonly host = inject(MappSdkService);

  @PageBase.OnInit()
  protected async greet(): Promise<void> {
    this.host.bootstrap();
    // Differs from the template's "Own title", so the two can be told apart.
    this.host.setTitle('Apples');
    this.told = JSON.stringify(await this.host.getEnv());
  }
}

@Component({ selector: 'ravelin-app', imports: [CommonPagesOutlet], template: '<common-pages-outlet />' })
class Sample {}

export function start(): Promise<unknown> {
  return bootstrapApplication(Sample, {
    providers: [
      provideZonelessChangeDetection(),
      provideNavigation([{ path: '', component: MiniPage }]),
      PAGES_PROVIDERS,
      { provide: AppComponentToken, useValue: Sample },
    ],
  });
}
