/** Converts one kind of value before it is sent through a channel, and after it has arrived. */
export interface TransferHandler {
  canHandle?(value: unknown): boolean;
  serialize?(value: never): [data: unknown, transfer: Transferable[]];
  deserialize?(data: never): unknown;
}

type Kind = 'serialize' | 'deserialize' | 'both';

/** The kinds of handlers that a search in each mode finds, in this order. */
export const MODE_TRANSFER_TYPES_MAP = {
  any: ['deserialize', 'serialize', 'both'],
  deserializable: ['deserialize', 'both'],
  serializable: ['serialize', 'both'],
  deserializeonly: ['deserialize'],
  serializeonly: ['serialize'],
  bothonly: ['both'],
} as const satisfies Record<string, readonly Kind[]>;
export type Mode = keyof typeof MODE_TRANSFER_TYPES_MAP;

type Entry = [name: string, handler: TransferHandler];

/** Handlers by name. An end that only sends a kind of value, or only receives it, needs half a handler for it. */
export class TransferHandlerMap implements Iterable<Entry> {
  private readonly handlers = new Map<string, TransferHandler>();

  constructor(entries: Iterable<Entry> = []) {
    for (const [name, handler] of entries) this.set(name, handler);
  }

  get size(): number {
    return this.handlers.size;
  }

  getSize(mode: Mode): number {
    return [...this.entries(mode)].length;
  }

  set(name: string, handler: TransferHandler): this {
    this.handlers.delete(name);
    this.handlers.set(name, handler);
    return this;
  }

  get(name: string, mode: Mode = 'any'): TransferHandler | undefined {
    const handler = this.handlers.get(name);
    const kinds: readonly Kind[] = MODE_TRANSFER_TYPES_MAP[mode];
    return handler && kinds.includes(kindOf(handler)) ? handler : undefined;
  }

  has(name: string, mode?: Mode): boolean {
    return this.get(name, mode) !== undefined;
  }

  delete(name: string): boolean {
    return this.handlers.delete(name);
  }

  clear(): void {
    this.handlers.clear();
  }

  *entries(mode: Mode = 'any'): Generator<Entry> {
    for (const kind of MODE_TRANSFER_TYPES_MAP[mode]) {
      for (const entry of this.handlers) if (kindOf(entry[1]) === kind) yield entry;
    }
  }

  *keys(mode?: Mode): Generator<string> {
    for (const [name] of this.entries(mode)) yield name;
  }

  *values(mode?: Mode): Generator<TransferHandler> {
    for (const [, handler] of this.entries(mode)) yield handler;
  }

  [Symbol.iterator](): Generator<Entry> {
    return this.entries();
  }

  forEach(
    callback: (handler: TransferHandler, name: string, map: this) => void,
    context?: unknown,
    mode?: Mode,
  ): void {
    for (const [name, handler] of this.entries(mode)) callback.call(context, handler, name, this);
  }
}

function kindOf({ canHandle, deserialize }: TransferHandler): Kind {
  if (!canHandle) return 'deserialize';
  return deserialize ? 'both' : 'serialize';
}
