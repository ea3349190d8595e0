import type { ChainChannelEndpoint } from '../channel-engine';

/** Decides when, and whether, a message gets to the other side. */
export type Carrier = (deliver: () => void, bytes: Uint8Array) => void;

export interface LinkedEndpoint extends ChainChannelEndpoint {
  /** What its owner sent. */
  readonly sent: Uint8Array[];
}

/** The two ends of a connection inside one process. */
export function linkedEndpoints(
  carry: Carrier = (deliver) => queueMicrotask(deliver),
): [LinkedEndpoint, LinkedEndpoint] {
  const closing = new Set<(reason: unknown) => void>();
  let isClosed = false;
  const receivers: ((bytes: Uint8Array) => unknown)[] = [];
  const end = (own: number): LinkedEndpoint => ({
    sent: [],
    postMessage(bytes) {
      if (isClosed) return;
      this.sent.push(bytes);
      carry(() => !isClosed && receivers[1 - own]?.(bytes), bytes);
    },
    onMessage: (handler) => (receivers[own] = handler),
    onClose(handler) {
      closing.add(handler);
      return () => closing.delete(handler);
    },
    close(reason) {
      if (isClosed) return;
      isClosed = true;
      for (const handler of [...closing]) handler(reason);
    },
  });
  return [end(0), end(1)];
}
