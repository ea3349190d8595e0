/*
 * Sends commands from a page to the service worker that controls it and turns the replies into
 * promises. A request waits in a map under its id until the message listener gets the reply with
 * that id and command, and the reply's code settles it. The listener works from construction until
 * `destroy`.
 */
import { isReply, isRequest, SW_RESULT_CODE } from './messages';

interface PendingRequest {
  readonly cmd: string;
  resolve(value: unknown): void;
  reject(reason: unknown): void;
}

/** The app's end of the request router's message protocol. */
export class ServiceWorkerChannel {
  private counter = (Date.now() * Math.random()) & 0xffff;
  private readonly pending = new Map<number, PendingRequest>();
  private readonly container: ServiceWorkerContainer | undefined = navigator.serviceWorker;

  readonly isInput = isRequest;
  readonly isOutput = isReply;

  constructor() {
    // Field initializers run before this body, so `onMessage` is already set although it is
    // declared further down.
    this.container?.addEventListener('message', this.onMessage);
  }

  checkSupport(): ServiceWorker {
    const router = this.container?.controller;
    if (!router) throw new Error('service worker no found.');
    return router;
  }

  async request(cmd: string, ...args: unknown[]): Promise<unknown> {
    const router = this.checkSupport();
    // Ids stay within 16 bits: after 65535 comes 0.
    this.counter = (this.counter + 1) & 0xffff;
    const id = this.counter;
    return new Promise((resolve, reject) => {
      this.pending.set(id, { cmd, resolve, reject });
      router.postMessage([id, cmd, ...args]);
    });
  }

  /** Sends a request. After any failure, such as a missing router or a late answer, returns the fallback's result. */
  async tryRequest<T>(items: [cmd: string, ...args: unknown[]], fallback: () => T, timeout?: number) {
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      const late = new Promise<never>((_, reject) => {
        // Without a finite timeout, `late` never settles, and the request alone decides the race.
        if (Number.isFinite(timeout)) timer = setTimeout(() => reject(new Error('time out')), timeout);
      });
      return await Promise.race([this.request(...items), late]);
    } catch {
      return fallback();
    } finally {
      clearTimeout(timer);
    }
  }

  async unregister(check = true): Promise<void> {
    // Without the check, this does nothing in a browser that has no service workers.
    if (check) this.checkSupport();
    await (await this.container?.ready)?.unregister();
  }

  destroy(): void {
    this.container?.removeEventListener('message', this.onMessage);
  }

  private readonly onMessage = ({ data }: MessageEvent): void => {
    if (!isReply(data)) return;
    const [id, cmd, code, value] = data;
    const request = this.pending.get(id);
    // For an unknown id, `request` is undefined, so the reply is dropped like one with another
    // command.
    if (request?.cmd !== cmd) return;
    this.pending.delete(id);
    if (code === SW_RESULT_CODE.SUCCESS) request.resolve(value);
    else request.reject(value);
  };
}
