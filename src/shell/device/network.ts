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

  /** Starts with what the web view says, so that the first value needs no waiting. */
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
