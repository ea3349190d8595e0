/*
 * Checks the limits on connections and on unsent bytes, and the keep-alive setting, with real
 * WebSockets on this machine. The tests rely on the constants of the module under test: ten
 * connections per machine, 128 MiB unsent per peer and 512 MiB for all.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { Socket, type AddressInfo } from 'node:net';
import { expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { ChainChannelEndpoint } from '#chain-core/node';
import { listenForPeers } from '../testing/open-port';
import { connectToPeer, openEntrance } from './websocket-connections';

it('counts all IPv6 addresses that one machine can choose as one machine', async () => {
  const entrance = openEntrance(() => undefined);
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  let remoteAddress = '';
  server.on('upgrade', (request, socket, head: Buffer) => {
    // Hides the real address, which is the same for all clients here. It must happen before
    // `admit`, which reads it.
    Object.defineProperty(socket, 'remoteAddress', { value: remoteAddress });
    entrance.admit(request, socket, head);
  });
  const knockFrom = async (address: string) => {
    remoteAddress = address;
    await once(new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`), 'open');
  };
  for (let i = 1; i <= 9; i++) await knockFrom(`2001:db8::${i}`);
  await knockFrom('2001:db8:0:0:1:2:3:4');
  // The eleventh from `2001:db8:0:0`, after nine short addresses and one written in full.
  await expect(knockFrom('2001:db8::a:b:c:d')).rejects.toThrow('503');
  await knockFrom('2001:db8:0:1::1');
  // IPv4 addresses in this form count whole, so these are eleven machines.
  for (let i = 1; i <= 11; i++) await knockFrom(`::ffff:10.0.0.${i}`);
  entrance.close();
  server.close();
});

it('disconnects some of many peers that read nothing, before unsent messages fill the memory', async () => {
  const endpoints: ChainChannelEndpoint[] = [];
  const closed: number[] = [];
  const url = await listenForPeers((endpoint) => {
    const index = endpoints.push(endpoint) - 1;
    endpoint.onClose(() => closed.push(index));
  });
  for (let i = 0; i < 10; i++) {
    const socket = new WebSocket(url);
    await once(socket, 'open');
    socket.pause();
  }
  const message = new Uint8Array(60 * 1024 * 1024);
  for (const endpoint of endpoints.slice(1)) endpoint.postMessage(message);
  // Nine messages of 60 MiB make 540 MiB, which is over the total limit, though each peer is below
  // its own. Peer 0 has 1 MiB less waiting, so others must go first, even though its message comes
  // last.
  endpoints[0].postMessage(message.subarray(1024 * 1024));
  await vi.waitFor(() => expect(closed.length).toBeGreaterThan(0));
  expect(closed.length).toBeLessThan(5);
  expect(closed).not.toContain(0);
});

it('lets the system detect on both sides that the other machine is gone', async () => {
  const keepAlive = vi.spyOn(Socket.prototype, 'setKeepAlive');
  const url = await listenForPeers(() => undefined);
  await connectToPeer(url, () => undefined);
  // One call for each end, as both are in this process.
  expect(keepAlive.mock.calls).toEqual([
    [true, 30_000],
    [true, 30_000],
  ]);
});
