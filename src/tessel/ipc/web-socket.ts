import { sleep } from '#toolkit/deferred';
import { textToBytes, type Bytes } from './bytes';
import type { IpcRemote } from './endpoint';
import { IPC_ROLE } from './messages';
import { StreamIpc } from './stream-ipc';
import { PushReadableStream } from './streams';

/** Bytes that may wait in a socket before more is written. Sockets have no event for when their bytes have left. */
const FULL_SOCKET = 2 ** 22;

/** Opens a socket. Throws if the connection fails. */
export function openSocket(address: string | URL, binaryType: BinaryType = 'blob'): Promise<WebSocket> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(address);
    socket.binaryType = binaryType;
    socket.addEventListener('open', () => resolve(socket));
    for (const end of ['error', 'close']) {
      socket.addEventListener(end, () => reject(new Error(`no connection to ${socket.url}`)));
    }
  });
}

export async function connectIpc(address: string | URL, remote: IpcRemote): Promise<StreamIpc> {
  return socketIpc(await openSocket(address, 'arraybuffer'), remote);
}

/** An endpoint over a socket, whose messages may cut the frames in any way. */
export function socketIpc(socket: WebSocket, remote: IpcRemote, role = IPC_ROLE.CLIENT): StreamIpc {
  const ipc = new StreamIpc(remote, role);
  const income = new PushReadableStream<Bytes>();
  socket.addEventListener('message', ({ data }: MessageEvent<string | ArrayBuffer>) =>
    income.enqueue(typeof data === 'string' ? textToBytes(data) : new Uint8Array(data)),
  );
  socket.addEventListener('error', () => income.error(new Error(`the connection to ${socket.url} failed`)));
  socket.addEventListener('close', () => income.close());
  ipc.bindIncomeStream(income.stream).catch((error: unknown) => console.warn(error));
  void pass(ipc.stream, socket);
  return ipc;
}

async function pass(frames: ReadableStream<Bytes>, socket: WebSocket): Promise<void> {
  const reader = frames.getReader();
  for (let step = await reader.read(); !step.done; step = await reader.read()) {
    socket.send(step.value);
    while (socket.bufferedAmount > FULL_SOCKET && socket.readyState === WebSocket.OPEN) await sleep(1);
  }
  socket.close();
}
