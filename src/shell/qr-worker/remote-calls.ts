import { TransferHandlerMap } from './transfer-handlers';

/** A worker, a worker's own scope, or a port. */
export interface Endpoint {
  postMessage(message: unknown, transfer: Transferable[]): void;
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
  removeEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
  start?(): void;
}

export enum RPC_MESSAGE_TYPE {
  GET,
  SET,
  APPLY,
  CONSTRUCT,
  ENDPOINT,
  RELEASE,
}

export enum WIRE_VALUE_TYPE {
  RAW = 0,
  /** Encoded by the handler that `name` names. */
  HANDLER = 3,
  RAW_ARRAY = 4,
}

export interface WireValue {
  readonly type: WIRE_VALUE_TYPE;
  readonly value: unknown;
  readonly name?: string;
}

export interface WorkerRpcRequest {
  readonly id: string;
  readonly type: RPC_MESSAGE_TYPE;
  /** The names that lead from the exposed object to the target. */
  readonly path?: readonly string[];
  readonly value?: WireValue;
  readonly argumentList?: readonly WireValue[];
}

// The caller's end

/** The type of a handle: each member of the exposed object, with its result as a promise. */
export type Remote<T> = {
  readonly [Key in keyof T]: T[Key] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : Promise<Awaited<T[Key]>>;
} & { [createEndpoint](): Promise<MessagePort>; [releaseProxy](): Promise<void> };

export const createEndpoint = Symbol('createEndpoint');
export const releaseProxy = Symbol('releaseProxy');

/** A handle on the object that the other end exposes. */
export function wrap<T>(endpoint: Endpoint): Remote<T> {
  return createProxy(endpoint, [], { released: false }) as Remote<T>;
}

type Name = string | typeof createEndpoint | typeof releaseProxy;

/** Makes a handle. All handles from the same `wrap` are released together. */
function createProxy(endpoint: Endpoint, path: readonly Name[], state: { released: boolean }): unknown {
  const request = async (
    type: RPC_MESSAGE_TYPE,
    target: readonly Name[] = path,
    message: Partial<WorkerRpcRequest> = {},
    transfer?: Transferable[],
  ) =>
    fromWireValue(
      await requestResponseMessage(endpoint, { type, path: target.map(String), ...message }, transfer),
    );
  const call = (type: RPC_MESSAGE_TYPE, args: readonly unknown[]) => {
    const [argumentList, transfer] = processArguments(args);
    return request(type, path, { argumentList }, transfer);
  };
  const checkReleased = () => {
    if (state.released) throw new Error('Proxy has been released and is not useable');
  };

  return new Proxy(function () {}, {
    get(_, name: Name) {
      checkReleased();
      if (name !== 'then') return createProxy(endpoint, [...path, name], state);
      // Awaiting a handle reads its value; awaiting the handle from `wrap` returns the handle itself.
      if (path.length === 0) return undefined;
      const value = request(RPC_MESSAGE_TYPE.GET);
      return value.then.bind(value);
    },
    set(_, name: Name, newValue) {
      checkReleased();
      const [value, transfer] = toWireValue(newValue);
      void request(RPC_MESSAGE_TYPE.SET, [...path, name], { value }, transfer);
      return true;
    },
    apply(_, _this, args: unknown[]) {
      checkReleased();
      switch (path.at(-1)) {
        case createEndpoint:
          return request(RPC_MESSAGE_TYPE.ENDPOINT, []);
        case releaseProxy:
          return request(RPC_MESSAGE_TYPE.RELEASE, path.slice(0, -1)).then(() => {
            if (endpoint instanceof MessagePort) endpoint.close();
            state.released = true;
          });
        case 'bind':
          return createProxy(endpoint, path.slice(0, -1), state);
        case 'apply': {
          // The list is encoded element by element, so that each may have its handler.
          const [receiver, receiverTransfer] = toWireValue(args[0]);
          const [list, transfer] = processArguments(args[1] as unknown[]);
          const argumentList = [receiver, { type: WIRE_VALUE_TYPE.RAW_ARRAY, value: list }];
          return request(RPC_MESSAGE_TYPE.APPLY, path, { argumentList }, [...transfer, ...receiverTransfer]);
        }
        default:
          return call(RPC_MESSAGE_TYPE.APPLY, args);
      }
    },
    construct(_, args: unknown[]) {
      checkReleased();
      return call(RPC_MESSAGE_TYPE.CONSTRUCT, args);
    },
  });
}

/** Sends a request and waits for the reply of the same id. There is no time limit. */
export function requestResponseMessage(
  endpoint: Endpoint,
  message: Omit<WorkerRpcRequest, 'id'>,
  transfer: Transferable[] = [],
): Promise<WireValue> {
  return new Promise((resolve) => {
    const id = Array.from({ length: 4 }, () =>
      Math.floor(Math.random() * Number.MAX_SAFE_INTEGER).toString(16),
    ).join('-');
    endpoint.addEventListener(
      'message',
      function listener({ data }: MessageEvent<WireValue & { id?: string }>) {
        if (data?.id !== id) return;
        endpoint.removeEventListener('message', listener);
        resolve(data);
      },
    );
    endpoint.start?.();
    endpoint.postMessage({ id, ...message }, transfer);
  });
}

// The answering end

/** Answers the requests that arrive at the endpoint, by default those to the worker that calls this. */
export function expose(object: unknown, endpoint: Endpoint = globalThis as Endpoint): void {
  endpoint.addEventListener('message', async function listener({ data }: MessageEvent<WorkerRpcRequest>) {
    if (!data) return;
    const answer = (value: unknown) => {
      const [wire, transfer] = toWireValue(value);
      endpoint.postMessage({ ...wire, id: data.id }, transfer);
    };
    try {
      answer(await carryOut(object, data));
    } catch (failure) {
      answer(new Thrown(failure));
    }
    if (data.type !== RPC_MESSAGE_TYPE.RELEASE) return;
    endpoint.removeEventListener('message', listener as (event: MessageEvent) => void);
    if (endpoint instanceof MessagePort) endpoint.close();
  });
  endpoint.start?.();
}

type Members = Record<string, unknown>;
type Constructor = new (...args: unknown[]) => object;

function carryOut(object: unknown, { type, path = [], value, argumentList = [] }: WorkerRpcRequest): unknown {
  const args = argumentList.map(fromWireValue);
  const walk = (names: readonly string[]) =>
    names.reduce((parent, name) => (parent as Members)[name], object);
  const parent = walk(path.slice(0, -1));
  switch (type) {
    case RPC_MESSAGE_TYPE.GET:
      return walk(path);
    case RPC_MESSAGE_TYPE.SET:
      (parent as Members)[path.at(-1)!] = fromWireValue(value!);
      return true;
    case RPC_MESSAGE_TYPE.APPLY:
      return Reflect.apply(walk(path) as () => unknown, parent, args);
    case RPC_MESSAGE_TYPE.CONSTRUCT:
      return proxy(Reflect.construct(walk(path) as Constructor, args));
    case RPC_MESSAGE_TYPE.ENDPOINT: {
      const { port1, port2 } = new MessageChannel();
      expose(object, port1);
      return transfer(port2, [port2]);
    }
    case RPC_MESSAGE_TYPE.RELEASE:
      return undefined;
  }
}

// Values on the wire

const transferLists = new WeakMap<object, Transferable[]>();
const remoteObjects = new WeakSet<object>();

/** Says which buffers and ports move with the value instead of being copied. */
export function transfer<T extends object>(value: T, transferList: Transferable[]): T {
  transferLists.set(value, transferList);
  return value;
}

/** Marks an object: when it is sent by itself, the other end gets a handle on it instead of a copy. */
export function proxy<T extends object>(object: T): T {
  remoteObjects.add(object);
  return object;
}

/** A failure on its way to the caller, where it is thrown again. */
class Thrown {
  constructor(readonly value: unknown) {}
}

type ThrownData =
  { isError: true; value: Pick<Error, 'message' | 'name' | 'stack'> } | { isError: false; value: unknown };

export const transferHandlers = new TransferHandlerMap([
  [
    'proxy',
    {
      canHandle: (value) => remoteObjects.has(value as object),
      serialize(object: object) {
        const { port1, port2 } = new MessageChannel();
        expose(object, port1);
        return [port2, [port2]];
      },
      deserialize: (port: MessagePort) => wrap(port),
    },
  ],
  [
    'throw',
    {
      canHandle: (value) => value instanceof Thrown,
      serialize({ value }: Thrown): [ThrownData, Transferable[]] {
        if (!(value instanceof Error)) return [{ isError: false, value }, []];
        const { message, name, stack } = value;
        return [{ isError: true, value: { message, name, stack } }, []];
      },
      deserialize({ isError, value }: ThrownData): never {
        throw isError ? Object.assign(new Error(value.message), value) : value;
      },
    },
  ],
]);

export function toWireValue(value: unknown): [WireValue, Transferable[]] {
  for (const [name, { canHandle, serialize }] of transferHandlers.entries('serializable')) {
    if (!canHandle!(value)) continue;
    const [data, transferList] = serialize!(value as never);
    return [{ type: WIRE_VALUE_TYPE.HANDLER, name, value: data }, transferList];
  }
  return [{ type: WIRE_VALUE_TYPE.RAW, value }, transferLists.get(value as object) ?? []];
}

export function fromWireValue({ type, name = '', value }: WireValue): unknown {
  if (type === WIRE_VALUE_TYPE.RAW) return value;
  if (type === WIRE_VALUE_TYPE.RAW_ARRAY) return (value as WireValue[]).map(fromWireValue);
  const handler = transferHandlers.get(name, 'deserializable');
  if (!handler) throw new Error(`this end has no handler for values of the kind "${name}"`);
  return handler.deserialize!(value as never);
}

export function processArguments(args: readonly unknown[]): [WireValue[], Transferable[]] {
  const encoded = args.map(toWireValue);
  return [encoded.map(([value]) => value), encoded.flatMap(([, transferList]) => transferList)];
}
