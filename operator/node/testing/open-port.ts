/*
 * Gives a test its own local WebSocket endpoint, by passing the upgrade requests of a temporary
 * HTTP server to an entrance.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import { openEntrance, type OnConnection } from '../network/websocket-connections';

/** Accepts peers at a free port until the test ends. Returns the address. */
export async function listenForPeers(onConnection: OnConnection): Promise<string> {
  const { admit, close } = openEntrance(onConnection);
  const server = createServer().on('upgrade', admit);
  onTestFinished(async () => {
    close();
    server.close();
    // The event comes only after the server's connections have ended.
    await once(server, 'close');
  });
  // Port 0 lets the system choose, so the number is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
