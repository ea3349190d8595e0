import { BehaviorSubject } from 'rxjs';
import { once } from '#toolkit/call-once';

export interface NetworkStatus {
  readonly online: boolean;
  readonly connectionType: string;
}

export const NetworkPlugin = {
  getNetworkStatus$: once(async (): Promise<BehaviorSubject<NetworkStatus>> => {
    const { Network } = await import('@capacitor/network');
    const status$ = new BehaviorSubject(toStatus(await Network.getStatus()));
    await Network.addListener('networkStatusChange', (status) => status$.next(toStatus(status)));
    return status$;
  }),

  /** Whether the device is online. The first value comes from the web view, so that nobody has to wait for it. */
  getOnlineStatus$: once((): BehaviorSubject<boolean> => {
    const online$ = new BehaviorSubject(navigator.onLine ?? true);
    void NetworkPlugin.getNetworkStatus$().then((status$) =>
      status$.subscribe(({ online }) => online$.value !== online && online$.next(online)),
    );
    return online$;
  }),
};

const toStatus = (status: { connected: boolean; connectionType: string }): NetworkStatus => ({
  online: status.connected,
  connectionType: status.connectionType,
});
