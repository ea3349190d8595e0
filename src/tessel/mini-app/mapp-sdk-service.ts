import { inject, Injectable } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import { LoggerService } from '#shell/framework/logger';
import { CommunicationDuplex } from './communication-duplex';

/** For an app that a host's page shows in a frame: its link to that page. */
@Injectable({ providedIn: 'root' })
export class MappSdkService {
  private readonly host = inject(Environment).MINI_APP_HOST_URL;
  private readonly console = inject(LoggerService).createLoggerForService(this, 'CommunicationDuplex');
  private readonly link = new CommunicationDuplex(
    (record) => {
      this.console.log('send: %o', record);
      if (parent !== window) parent.postMessage(record, this.host);
    },
    (take) =>
      // Any page can show this one in a frame: only the host's own is listened to.
      addEventListener('message', ({ source, origin, data }) => {
        if (source === parent && parent !== window && origin === this.host) take(data);
      }),
  );

  /** What the host says of itself. */
  async getEnv(): Promise<unknown> {
    const environment = await this.link.request('getEnv');
    this.console.log('getEnv: %o', environment);
    return environment;
  }

  bootstrap(): void {
    this.link.sendMessage('bootstrap', { start: true });
  }

  /** The host shows the title in place of the page's own header. */
  setTitle(title: string): void {
    this.link.sendMessage('setTitle', title);
  }
}
