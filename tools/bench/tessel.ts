import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { WebSocketServer } from 'ws';
import { remoteOf } from '#tessel/ipc/endpoint';
import { connectIpc, openSocket, socketIpc } from '#tessel/ipc/web-socket';
import type { BenchRow } from './bench-row';

/** 20 MB, in pieces as a file is read in. */
const CHUNK = new Uint8Array(65_536).fill(7);
const CHUNKS = 320;

const other = (cbor: boolean) => remoteOf('bench.tessel', '', cbor);

/** The other side runs in a thread of its own: within one, a stream is read without being sent. */
async function serve(): Promise<void> {
  const server = new WebSocketServer({ port: 0 });
  server.on('connection', async (socket, { url }) => {
    if (url !== '/') {
      let left = CHUNKS;
      const pull = (controller: ReadableStreamDefaultController) => {
        if (left-- > 0) controller.enqueue(CHUNK);
        else controller.close();
      };
      socket.binaryType = 'arraybuffer';
      socketIpc(socket as unknown as WebSocket, other(url === '/cbor')).onFetch(() => ({
        body: new ReadableStream({ pull }),
      }));
      return;
    }
    for (let sent = 0; sent < CHUNKS; sent++) await new Promise((resolve) => socket.send(CHUNK, resolve));
    socket.close();
  });
  await new Promise((resolve) => server.on('listening', resolve));
  parentPort!.postMessage((server.address() as { port: number }).port);
}

async function startServer(): Promise<string> {
  const worker = new Worker(new URL(import.meta.url));
  worker.unref();
  return `ws://localhost:${await new Promise((resolve) => worker.once('message', resolve))}`;
}

const address = isMainThread ? await startServer() : (await serve(), '');

async function overIpc(language: 'json' | 'cbor'): Promise<void> {
  const ipc = await connectIpc(`${address}/${language}`, other(language === 'cbor'));
  const reader = (await ipc.request('http://bench.tessel/')).body.stream().getReader();
  while (!(await reader.read()).done);
  ipc.close();
}

async function overSocket(): Promise<void> {
  const socket = await openSocket(address, 'arraybuffer');
  await new Promise((resolve) => socket.addEventListener('close', resolve));
}

/** The platform speaks JSON, with bytes in base64. Web views write that themselves; Node does behind `--js-base-64`. */
export const rows: readonly BenchRow[] = [
  {
    name: '20 MB as a stream, in JSON / over the bare socket',
    ours: () => overIpc('json'),
    bare: overSocket,
    atMost: 2,
  },
  { name: 'the same, in CBOR', ours: () => overIpc('cbor'), bare: overSocket, atMost: 2 },
];
