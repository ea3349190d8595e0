import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { isIPv6 } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocket, WebSocketServer } from 'ws';
import type { ChainChannelEndpoint } from '#chain-core/node';

/** Bytes of the largest message: a hundred transactions of the largest size, and some room. */
const LARGEST_MESSAGE = 64 * 1024 * 1024;
/** The most bytes that may wait for one peer, which may send requests but not read the answers. */
const MOST_UNSENT = 2 * LARGEST_MESSAGE;
const MOST_UNSENT_TO_ALL = 4 * MOST_UNSENT;
const MOST_PEERS = 100;
/**
 * The most connections from one machine: a single machine must not use up `MOST_PEERS`, nor fill the memory with
 * unfinished messages.
 */
const MOST_OF_ONE_MACHINE = 10;
const options = {
  maxPayload: LARGEST_MESSAGE,
  perMessageDeflate: false,
  // Delivers each message in a turn of its own. Otherwise, limits would come too late for messages that arrive
  // together.
  allowSynchronousEvents: false,
  // Milliseconds that a peer has to confirm the end of the connection.
  closeTimeout: 1000,
};
/** Milliseconds for opening a connection. */
const PATIENCE = 10_000;
/**
 * Milliseconds of silence after which the system asks the other machine for a sign of life: that machine may be gone
 * without having closed the connection.
 */
const SILENCE = 30_000;

export type OnConnection = (endpoint: ChainChannelEndpoint, address: string) => void;

/** Accepts connections of peers at an HTTP server that may also serve other things. */
export interface Entrance {
  /** Handles a request that asks for a WebSocket. */
  admit(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  close(): void;
}

/** Opens an entrance, which refuses connections beyond the limits before they can send messages. */
export function openEntrance(onConnection: OnConnection): Entrance {
  const machines = new Map<WebSocket, string>();
  const server = new WebSocketServer({
    ...options,
    noServer: true,
    verifyClient({ req }, decide) {
      const machine = machineOf(req.socket.remoteAddress);
      const ofSame = [...machines.values()].filter((other) => other === machine);
      decide(machines.size < MOST_PEERS && ofSame.length < MOST_OF_ONE_MACHINE, 503, 'Too many peers');
    },
  });
  return {
    admit: (request, line, head) =>
      server.handleUpgrade(request, line, head, (socket) => {
        const { remoteAddress, remotePort } = request.socket.setKeepAlive(true, SILENCE);
        machines.set(socket, machineOf(remoteAddress));
        socket.once('close', () => machines.delete(socket));
        onConnection(endpointOf(socket), `${remoteAddress}:${remotePort}`);
      }),
    close() {
      for (const socket of server.clients) socket.terminate();
    },
  };
}

/**
 * The part of an address that identifies a machine. With IPv6, a machine can choose the second half freely, so only the
 * first half counts.
 */
function machineOf(address = ''): string {
  if (!isIPv6(address) || address.includes('.')) return address;
  const [start, end = []] = address.split('::').map((part) => part.split(':'));
  const zeros = Array<string>(8 - start.length - end.length).fill('0');
  return [...start, ...zeros, ...end].slice(0, 4).join(':');
}

export async function connectToPeer(url: string, onConnection: OnConnection): Promise<void> {
  const socket = new WebSocket(url, { ...options, handshakeTimeout: PATIENCE });
  socket.once('upgrade', ({ socket: line }) => line.setKeepAlive(true, SILENCE));
  // Calls `onConnection` inside the event, not after `await`: the peer's first message could come before that.
  socket.once('open', () => onConnection(endpointOf(socket), url));
  await once(socket, 'open');
}

const connections = new Set<WebSocket>();

/** Ends the connections with the most unsent bytes, until all others are within the limits. */
function endSlowest(): void {
  const slowest = [...connections].sort((one, other) => other.bufferedAmount - one.bufferedAmount);
  let unsent = slowest.reduce((sum, { bufferedAmount }) => sum + bufferedAmount, 0);
  for (const socket of slowest) {
    if (socket.bufferedAmount <= MOST_UNSENT && unsent <= MOST_UNSENT_TO_ALL) break;
    unsent -= socket.bufferedAmount;
    connections.delete(socket);
    socket.terminate();
  }
}

function endpointOf(socket: WebSocket): ChainChannelEndpoint {
  connections.add(socket);
  socket.once('close', () => connections.delete(socket));
  // An error is always followed by the end of the connection. Without a listener, it would end the process.
  let failure: Error | undefined;
  socket.on('error', (error) => (failure = error));
  return {
    postMessage(bytes) {
      if (socket.readyState !== WebSocket.OPEN) return;
      socket.send(bytes);
      if (socket.bufferedAmount > LARGEST_MESSAGE / MOST_PEERS) endSlowest();
    },
    onMessage(handler) {
      socket.on('message', (data: Buffer) => {
        // A plain Uint8Array, because `slice` of a Buffer copies nothing.
        const bytes = new Uint8Array(data.buffer, data.byteOffset, data.length);
        if (socket.readyState === WebSocket.OPEN) handler(bytes);
      });
    },
    onClose(handler) {
      const hear = (_: number, reason: Buffer) => handler(failure ?? reason.toString());
      socket.on('close', hear);
      return () => socket.off('close', hear);
    },
    // The protocol allows 123 bytes for the reason.
    close: (reason) =>
      socket.close(
        1000,
        Buffer.from(reason)
          .subarray(0, 123)
          .toString()
          .replace(/\uFFFD+$/, ''),
      ),
  };
}
