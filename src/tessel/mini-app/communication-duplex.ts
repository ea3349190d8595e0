import { PromiseOut } from '#toolkit/deferred';

/** An error in the form in which it is sent to the other window. */
export interface DuplexErrorRecord {
  readonly code?: unknown;
  readonly details?: unknown;
  /** The translated message for the user, or the error's own if there is none. */
  readonly i18n_message?: string;
  readonly stack?: string;
}

/** An error from the other window's handler. */
export class DuplexError extends Error {
  readonly code: string;
  readonly details: unknown;
  readonly i18n_message: string;

  constructor({ code = '', details = '', i18n_message = '', stack }: DuplexErrorRecord) {
    super(`${code} ${i18n_message}`);
    this.code = String(code);
    this.details = details;
    this.i18n_message = i18n_message;
    if (stack) this.stack = stack;
  }

  static toJSON(error: unknown): DuplexErrorRecord {
    if (error === undefined || error === null) return {};
    if (typeof error !== 'object') return { code: error };
    const { code, CODE, details = '', i18n_message, message, stack } = error as Record<string, string>;
    const name = String(code || CODE || 'UNKNOWN_ERROR').replace(/^@@/, '');
    return { code: name, details, i18n_message: i18n_message || message, stack };
  }
}

export interface DuplexRequest {
  readonly cmd: string;
  /** Only requests have an id: they want a reply. */
  readonly req_id?: string;
  readonly message?: unknown;
}

export interface DuplexResponse {
  readonly success: boolean;
  readonly res_id: string;
  readonly result?: unknown;
  readonly error?: DuplexErrorRecord;
}

type CommandHandler = (message: unknown) => unknown;

/** Sends requests and notices between two windows, in both directions. */
export class CommunicationDuplex {
  private readonly pending = new Map<string, PromiseOut<unknown>>();
  private readonly commands = new Map<string, CommandHandler>();
  private readonly prefix = `"C-${(performance.now() + Math.random()).toString(32)}-`;
  private count = 0;

  /**
   * @param post sends a record to the other window
   * @param listen passes on all records from that window, and from no other
   */
  constructor(
    private readonly post: (record: DuplexRequest | DuplexResponse) => void,
    listen: (take: (data: unknown) => void) => void,
  ) {
    listen((data) => this.take(data));
  }

  /** Sets the handler of a command, and replaces an earlier one. */
  registryCMD(cmd: string, handle: CommandHandler): void {
    this.commands.set(cmd, handle);
  }

  request<Result>(cmd: string, message?: unknown): Promise<Result> {
    const req_id = `${this.prefix}${this.count++}`;
    const reply = new PromiseOut<unknown>();
    this.pending.set(req_id, reply);
    this.post({ cmd, req_id, message });
    return reply.promise as Promise<Result>;
  }

  /** Sends a notice, which gets no reply. */
  sendMessage(cmd: string, message?: unknown): void {
    this.post({ cmd, message });
  }

  private take(data: unknown): void {
    if (typeof data !== 'object' || data === null) return;
    const { cmd, res_id } = data as Partial<DuplexRequest & DuplexResponse>;
    if (cmd) void this.run(data as DuplexRequest);
    else if (res_id) this.settle(data as DuplexResponse);
  }

  private async run({ cmd, req_id: res_id, message }: DuplexRequest): Promise<void> {
    const handle = this.commands.get(cmd);
    if (!handle) return console.warn('CMD not found:', cmd);
    let reply: Omit<DuplexResponse, 'res_id'>;
    try {
      reply = { success: true, result: await handle(message) };
    } catch (error) {
      reply = { success: false, error: DuplexError.toJSON(error) };
    }
    if (res_id) this.post({ ...reply, res_id });
  }

  private settle({ res_id, success, result, error = {} }: DuplexResponse): void {
    const reply = this.pending.get(res_id);
    this.pending.delete(res_id);
    if (success) reply?.resolve(result);
    else reply?.reject(new DuplexError(error));
  }
}
