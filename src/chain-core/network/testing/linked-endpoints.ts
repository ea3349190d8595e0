import type { ChainChannelEndpoint } from '../channel-engine';

/** Decides when, and whether, a message gets to the other side. */
export type Carrier = (deliver: () => void, bytes: Uint8Array) => void;

/** The two ends of a connection inside one process. */
export function linkedEndpoints(
  carry: Carrier = (deliver) => queueMicrotask(deliver),
): [ChainChannelEndpoint, ChainChannelEndpoint] {
  const closing = new Set<(reason: unknown) => void>();
  let isClosed = false;
  const receivers: ((bytes: Uint8Array) => unknown)[] = [];
  const end = (own: number): ChainChannelEndpoint => ({
    postMessage(bytes) {
      if (!isClosed) carry(() => !isClosed && receivers[1 - own]?.(bytes), bytes);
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
