import { PromiseOut } from '#toolkit/deferred';
import { asks, pluginOf, read, type BasePlugin } from './module-client';

export enum BARCODE_FORMAT {
  QR_CODE = 'QR_CODE',
}

/** A code that the host found in a picture. The host may send more fields. */
export interface BarcodeResult {
  readonly data: string;
}

const search =
  (plugin: BasePlugin) =>
  (image: Blob, rotation = 0, formats = BARCODE_FORMAT.QR_CODE): Promise<BarcodeResult[]> =>
    plugin
      .fetchApi('/process', { method: 'POST', body: image, search: { rotation, formats } })
      .object<BarcodeResult[]>();

export const BarcodeScanningPlugin = pluginOf('barcode-scanning.sys.tessel', {
  stop: asks('/stop', read.boolean),
  /** The codes that were found in a picture. */
  processV2: search,
  /** Only the texts of the codes in a picture. */
  process:
    (plugin) =>
    async (...picture: Parameters<ReturnType<typeof search>>): Promise<string[]> =>
      (await search(plugin)(...picture)).map(({ data }) => data),
  /** A connection for many pictures, such as those of a camera. */
  createProcesser: (plugin) => async () => new BarcodeProcessor(await plugin.buildChannel('/process')),
});

/** Sends pictures to the host, which answers them in the order in which they come. */
export class BarcodeProcessor {
  private readonly waiting: PromiseOut<BarcodeResult[]>[] = [];

  constructor(private readonly channel: WebSocket) {
    channel.addEventListener('message', async ({ data }: MessageEvent<string | Blob>) => {
      const answer = this.waiting.shift();
      const text = typeof data === 'string' ? data : await data.text();
      try {
        answer?.resolve(JSON.parse(text) as BarcodeResult[]);
      } catch (error) {
        answer?.reject(error);
      }
    });
    channel.addEventListener('close', () => this.stop());
  }

  get isOpen(): boolean {
    return this.channel.readyState === WebSocket.OPEN;
  }

  setRotation(degrees: number): void {
    const message = new DataView(new ArrayBuffer(4));
    message.setInt32(0, degrees, true);
    this.channel.send(message);
  }

  process(image: Blob): Promise<BarcodeResult[]> {
    if (!this.isOpen) return Promise.reject(new Error('stop'));
    const answer = new PromiseOut<BarcodeResult[]>();
    this.waiting.push(answer);
    this.channel.send(image);
    return answer.promise;
  }

  stop(): void {
    this.channel.close();
    for (const answer of this.waiting.splice(0)) answer.reject(new Error('stop'));
  }
}
