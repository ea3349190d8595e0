import { inject, Injectable } from '@angular/core';
import { Environment } from '#shell/framework/environment';
import { LoggerService } from '#shell/framework/logger';
import { CommunicationDuplex } from './communication-duplex';

/** The connection to the host's page, for an app that is shown in a frame there. */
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
      // Any site can show this page in a frame, so only messages of the host's own page are accepted.
      addEventListener('message', ({ source, origin, data }) => {
        if (source === parent && parent !== window && origin === this.host) take(data);
      }),
  );

  /** Information about the host. */
  async getEnv(): Promise<unknown> {
    const environment = await this.link.request('getEnv');
    this.console.log('getEnv: %o', environment);
    return environment;
  }

  bootstrap(): void {
    this.link.sendMessage('bootstrap', { start: true });
  }

  /** Sends the title to the host, which shows it in place of the page's own header. */
  setTitle(title: string): void {
    this.link.sendMessage('setTitle', title);
  }
}
