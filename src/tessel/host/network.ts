import { EventEmitter } from '#toolkit/emitters';
import { defineElement } from './elements';

export interface ConnectionStatus {
  readonly connected: boolean;
  readonly connectionType: 'wifi' | 'cellular' | 'none' | 'unknown' | '2g' | '3g' | '4g' | '5g' | '6g';
}

interface NetworkEvents {
  onLine: [Event];
  offLine: [Event];
  change: [ConnectionStatus];
}
type NetworkListener<Name extends keyof NetworkEvents> = (...args: NetworkEvents[Name]) => void;

interface Connection {
  readonly type?: string;
  readonly effectiveType?: string;
}

const kinds: Readonly<Record<string, ConnectionStatus['connectionType']>> = {
  bluetooth: 'cellular',
  cellular: 'cellular',
  none: 'none',
  ethernet: 'wifi',
  wifi: 'wifi',
  wimax: 'wifi',
  'slow-2g': '2g',
  '2g': '2g',
  '3g': '3g',
  '4g': '4g',
  '5g': '5g',
  '6g': '6g',
};

/** What the web view itself knows of the network: the host is not asked. */
class NetworkPlugin {
  private readonly emitter = new EventEmitter<NetworkEvents>();

  constructor() {
    globalThis.addEventListener?.('online', () => this.report('onLine'));
    globalThis.addEventListener?.('offline', () => this.report('offLine'));
  }

  private report(event: 'onLine' | 'offLine'): void {
    this.emitter.emit(event, new Event(event));
    this.emitter.emit('change', statusOf(event === 'onLine'));
  }

  /** The answer takes the registration back. */
  addEventListener = async <Name extends keyof NetworkEvents>(
    event: Name,
    listener: NetworkListener<Name>,
  ) => {
    this.emitter.on(event, listener);
    return { remove: () => this.removeEventListener(event, listener) };
  };

  removeEventListener = <Name extends keyof NetworkEvents>(
    event: Name,
    listener: NetworkListener<Name>,
  ): void => void this.emitter.off(event, listener);

  onLine = (): boolean => navigator.onLine;
  getStatus = async (): Promise<ConnectionStatus> => statusOf(navigator.onLine);
}

function statusOf(connected: boolean): ConnectionStatus {
  return { connected, connectionType: connected ? connectionType() : 'none' };
}

/** The kind of connection wins over its speed: Wi-Fi may be as fast as "4g". */
function connectionType(): ConnectionStatus['connectionType'] {
  const { connection } = navigator as { connection?: Connection };
  return kinds[connection?.type || connection?.effectiveType || ''] ?? 'unknown';
}

export const TesselNetworkPlugin = new NetworkPlugin();
defineElement('tessel-network', () => ({
  getStatus: TesselNetworkPlugin.getStatus,
  onLine: TesselNetworkPlugin.onLine,
}));
