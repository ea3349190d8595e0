import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocket, WebSocketServer, type ServerOptions } from 'ws';
import type { ChainChannelEndpoint } from '#chain-core/node';

/** A hundred transactions of the largest size, and some room. */
const LARGEST_MESSAGE = 64 * 1024 * 1024;
/** What waits for a peer that asks, but does not read. */
const MOST_UNSENT = 2 * LARGEST_MESSAGE;
const MOST_PEERS = 100;
/** One machine must not take all places, nor fill the memory with messages that it never ends. */
const MOST_OF_ONE_ADDRESS = 10;
const options = {
  maxPayload: LARGEST_MESSAGE,
  perMessageDeflate: false,
  // One message is worked on before the next is heard: limits would come too late for all that arrive together.
  allowSynchronousEvents: false,
  // Whoever is dropped need not agree.
  closeTimeout: 1000,
};
const PATIENCE = 10_000;

export type OnConnection = (endpoint: ChainChannelEndpoint, address: string) => void;

export interface Listener {
  readonly port: number;
  close(): Promise<void>;
}

/** Waits for peers. With 0, any free port will do. */
export async function listenForPeers(port: number, onConnection: OnConnection): Promise<Listener> {
  const server = serverFor(onConnection, { port });
  await once(server, 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      for (const socket of server.clients) socket.terminate();
      server.close();
      await once(server, 'close');
    },
  };
}

/** Where another server lets peers in, beside what else it does. */
export interface Entrance {
  /** Takes over a request that asks for a WebSocket. */
  admit(request: IncomingMessage, socket: Duplex, head: Buffer): void;
  close(): void;
}

export function openEntrance(onConnection: OnConnection): Entrance {
  const server = serverFor(onConnection, { noServer: true });
  return {
    admit: (request, socket, head) =>
      server.handleUpgrade(request, socket, head, (connection) =>
        server.emit('connection', connection, request),
      ),
    close() {
      for (const socket of server.clients) socket.terminate();
    },
  };
}

/** Turns away whom it has no place for before they can send anything. */
function serverFor(onConnection: OnConnection, place: ServerOptions): WebSocketServer {
  const addresses = new Map<WebSocket, string | undefined>();
  const server = new WebSocketServer({
    ...options,
    ...place,
    verifyClient({ req }, decide) {
      const ofSame = [...addresses.values()].filter((address) => address === req.socket.remoteAddress);
      decide(addresses.size < MOST_PEERS && ofSame.length < MOST_OF_ONE_ADDRESS, 503, 'Too many peers');
    },
  });
  return server.on('connection', (socket, { socket: { remoteAddress, remotePort } }) => {
    addresses.set(socket, remoteAddress);
    socket.once('close', () => addresses.delete(socket));
    onConnection(endpointOf(socket), `${remoteAddress}:${remotePort}`);
  });
}

export async function connectToPeer(url: string, onConnection: OnConnection): Promise<void> {
  const socket = new WebSocket(url, { ...options, handshakeTimeout: PATIENCE });
  // In the event itself: the peer's first message may come right after it.
  socket.once('open', () => onConnection(endpointOf(socket), url));
  await once(socket, 'open');
}

function endpointOf(socket: WebSocket): ChainChannelEndpoint {
  // An error is followed by the end of the connection. Without a listener it would end the process.
  let failure: Error | undefined;
  socket.on('error', (error) => (failure = error));
  return {
    postMessage(bytes) {
      if (socket.readyState !== WebSocket.OPEN) return;
      socket.send(bytes);
      if (socket.bufferedAmount > MOST_UNSENT) socket.terminate();
    },
    onMessage(handler) {
      socket.on('message', (data: Buffer) => {
        // Not as a buffer, whose parts would be views of this one.
        const bytes = new Uint8Array(data.buffer, data.byteOffset, data.length);
        if (socket.readyState === WebSocket.OPEN) handler(bytes);
      });
    },
    onClose(handler) {
      const hear = (_: number, reason: Buffer) => handler(failure ?? reason.toString());
      socket.on('close', hear);
      return () => socket.off('close', hear);
    },
    // A reason has room for 123 bytes.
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
