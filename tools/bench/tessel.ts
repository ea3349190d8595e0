/*
 * Measures how fast a page in Chromium reads about 20 MB from a server in this process, as a
 * stream over the IPC or as plain WebSocket messages. The server chooses by the path of the
 * connection: "/" sends bare chunks, while the others answer a fetch with a stream.
 */
import { chromium } from '@playwright/test';
import type { AddressInfo } from 'node:net';
import { WebSocketServer } from 'ws';
import { servePage } from '../../e2e/support/page-bundle';
import type { Streams } from '../../e2e/support/stream-page';
import { remoteOf } from '#tessel/ipc/endpoint';
import { socketIpc } from '#tessel/ipc/web-socket';
import { ensureChromium } from '../chromium';
import type { BenchRow } from './bench-row';

/** The streams have about 20 MB, in chunks of 64 kB. */
const CHUNK = new Uint8Array(65_536).fill(7);
/**
 * 320 * 65,536 bytes are 20,971,520 bytes.
 */
const CHUNKS = 320;

/**
 * Port 0 lets the system choose a free port, which `address` reads below.
 */
const platform = new WebSocketServer({ port: 0 });
platform.on('connection', async (socket, { url }) => {
  if (url === '/') {
    for (let sent = 0; sent < CHUNKS; sent++) await new Promise((resolve) => socket.send(CHUNK, resolve));
    socket.close();
    return;
  }
  // Counts for each connection separately. The stream pulls when it has room: 320 pulls give a
  // chunk, and the next one closes it.
  let left = CHUNKS;
  const pull = (controller: ReadableStreamDefaultController) => {
    if (left-- > 0) controller.enqueue(CHUNK);
    else controller.close();
  };
  socket.binaryType = 'arraybuffer';
  const remote = remoteOf('bench.tessel', '', url === '/cbor');
  socketIpc(socket as unknown as WebSocket, remote).onFetch(() => ({ body: new ReadableStream({ pull }) }));
});

const site = await servePage('e2e/support/stream-page.ts');
const browser = await chromium.launch({ executablePath: ensureChromium() });
const page = await browser.newPage();
await page.goto(site.url);
const address = `ws://localhost:${(platform.address() as AddressInfo).port}`;

/**
 * These functions exist only in the page. `evaluate` sends its callback there as text, so the
 * address has to go along as an argument.
 */
declare const readStream: Streams['readStream'];
declare const readSocket: Streams['readSocket'];
const bare = () => page.evaluate((address) => readSocket(address), address);

export const rows: readonly BenchRow[] = [
  {
    name: '20 MB as a stream, in JSON / over the bare socket',
    // The flag and the path must name the same encoding, as each sets it for one end.
    ours: () => page.evaluate((address) => readStream(address, false), `${address}/json`),
    bare,
    atMost: 2,
  },
  {
    name: 'the same, in CBOR',
    ours: () => page.evaluate((address) => readStream(address, true), `${address}/cbor`),
    bare,
    atMost: 2,
  },
];

export async function close(): Promise<void> {
  // The browser goes first, because closing a `WebSocketServer` doesn't end its open connections.
  await browser.close();
  site.close();
  platform.close();
}
