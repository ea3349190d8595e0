import { BehaviorSubject } from 'rxjs';
import { loadOnce, once } from '#toolkit/call-once';
import { onPhone } from './phone';

export interface NetworkStatus {
  readonly online: boolean;
  readonly connectionType: string;
}

export const NetworkPlugin = {
  getNetworkStatus$: loadOnce(async (): Promise<BehaviorSubject<NetworkStatus>> => {
    const { Network } = await import('@capacitor/network');
    const status$ = new BehaviorSubject(toStatus(await Network.getStatus()));
    await Network.addListener('networkStatusChange', (status) => status$.next(toStatus(status)));
    return status$;
  }),

  /**
   * Whether the device is online. The first value comes from the web view, so that nobody has to wait for it. In a
   * browser, the changes do, too: without a network, the plugin's code could not be loaded.
   */
  getOnlineStatus$: once((): BehaviorSubject<boolean> => {
    const online$ = new BehaviorSubject(navigator.onLine ?? true);
    const report = (online: boolean) => online$.value !== online && online$.next(online);
    if (onPhone) {
      void NetworkPlugin.getNetworkStatus$().then((status$) =>
        status$.subscribe(({ online }) => report(online)),
      );
    } else {
      addEventListener('online', () => report(true));
      addEventListener('offline', () => report(false));
    }
    return online$;
  }),
};

const toStatus = (status: { connected: boolean; connectionType: string }): NetworkStatus => ({
  online: status.connected,
  connectionType: status.connectionType,
});
