import { remoteOf } from '#tessel/ipc/endpoint';
import { connectIpc, openSocket } from '#tessel/ipc/web-socket';

/** For `tools/bench/tessel.ts`: reads a stream of the platform to its end, or all data of a plain socket. */
const streams = {
  async readStream(address: string, isCbor: boolean): Promise<void> {
    const ipc = await connectIpc(address, remoteOf('bench.tessel', '', isCbor));
    const reader = (await ipc.request('http://bench.tessel/')).body.stream().getReader();
    while (!(await reader.read()).done);
    ipc.close();
  },
  async readSocket(address: string): Promise<void> {
    const socket = await openSocket(address, 'arraybuffer');
    await new Promise((resolve) => socket.addEventListener('close', resolve));
  },
};
export type Streams = typeof streams;
Object.assign(globalThis, streams);
