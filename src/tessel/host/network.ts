import { defineElement } from './elements';
import { EventPluginBase } from './event-plugin';

export interface ConnectionStatus {
  readonly connected: boolean;
  readonly connectionType: 'wifi' | 'cellular' | 'none' | 'unknown' | '2g' | '3g' | '4g' | '5g' | '6g';
}

interface NetworkEvents {
  onLine: Event;
  offLine: Event;
  change: ConnectionStatus;
}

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

/** Reports the state of the network from what the web view knows, without asking the host. */
class NetworkPlugin extends EventPluginBase<NetworkEvents> {
  constructor() {
    super();
    globalThis.addEventListener?.('online', () => this.report('onLine'));
    globalThis.addEventListener?.('offline', () => this.report('offLine'));
  }

  private report(event: 'onLine' | 'offLine'): void {
    this.notifyListeners(event, new Event(event));
    this.notifyListeners('change', statusOf(event === 'onLine'));
  }

  onLine = (): boolean => navigator.onLine;
  getStatus = async (): Promise<ConnectionStatus> => statusOf(navigator.onLine);
}

function statusOf(connected: boolean): ConnectionStatus {
  return { connected, connectionType: connected ? connectionType() : 'none' };
}

/** The connection's type takes precedence over its speed, because Wi-Fi may report "4g" as its speed. */
function connectionType(): ConnectionStatus['connectionType'] {
  const { connection } = navigator as { connection?: Connection };
  const kind = connection?.type || connection?.effectiveType || '';
  return Object.hasOwn(kinds, kind) ? kinds[kind]! : 'unknown';
}

export const TesselNetworkPlugin = new NetworkPlugin();
defineElement('tessel-network', () => TesselNetworkPlugin);
