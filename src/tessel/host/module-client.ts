import { openSocket } from '../ipc/web-socket';
import { readable, type Reply } from '../ipc/replies';

/** The host serves the page at "www…", its modules beside it at "api…", and other apps at "external…". */
export const api_url = location.origin.replace('//www', '//api');
export const external_url = api_url.replace('://api', '://external');

export const socketUrl = (url: string): string => url.replace(/^http/, 'ws');

export type Query = URLSearchParams | string | Readonly<Record<string, unknown>>;

export interface PluginRequestInit extends RequestInit {
  readonly search?: Query;
  readonly base?: string;
  /** Replaces the module's id at the beginning of the path. */
  readonly pathPrefix?: string;
  /** For channels: the form in which binary messages arrive. */
  readonly binaryType?: BinaryType;
}

/** The client of one of the host's modules. */
export class BasePlugin {
  constructor(readonly mmid: string) {}

  private urlOf(path: string, { base = api_url, pathPrefix = this.mmid, search }: PluginRequestInit): URL {
    const url = new URL(base);
    url.pathname = pathPrefix + path;
    for (const [name, value] of parametersOf(search)) url.searchParams.append(name, value);
    return url;
  }

  fetchApi(path: string, init: PluginRequestInit = {}): Reply {
    const url = this.urlOf(path, init);
    return readable(url.href, fetch(url, init));
  }

  /** Opens a socket to one of the module's operations. */
  buildChannel(path: string, init: PluginRequestInit = {}): Promise<WebSocket> {
    return openSocket(socketUrl(this.urlOf(path, init).href), init.binaryType);
  }
}

/** Converts a record into query parameters: missing values are left out, and lists and records are written as JSON. */
function parametersOf(search: Query = {}): URLSearchParams {
  if (search instanceof URLSearchParams) return search;
  if (typeof search === 'string') return new URLSearchParams(search);
  const given = Object.entries(search).filter(([, value]) => value !== undefined && value !== null);
  return new URLSearchParams(
    given.map(([name, value]) => [name, typeof value === 'object' ? JSON.stringify(value) : String(value)]),
  );
}

/** An operation of a module: usually one request, and how its answer is read. */
export type Operation<Options, Result> = (plugin: BasePlugin) => (options: Options) => Promise<Result>;

/** @param query the names of the options to send, or a function that makes the query from them */
export function asks<Result>(path: string, read: (reply: Reply) => Promise<Result>): Operation<void, Result>;
export function asks<Result, Options>(
  path: string,
  read: (reply: Reply) => Promise<Result>,
  query: readonly (keyof Options & string)[] | ((options: Options) => Query),
): Operation<Options, Result>;
export function asks<Result, Options>(
  path: string,
  read: (reply: Reply) => Promise<Result>,
  query: readonly (keyof Options & string)[] | ((options: Options) => Query) = [],
): Operation<Options, Result> {
  const pick = (options: Options) =>
    typeof query === 'function'
      ? query(options)
      : Object.fromEntries(query.map((name) => [name, options[name]]));
  return (plugin) => (options) => read(plugin.fetchApi(path, { search: pick(options) }));
}

type Operations = Readonly<Record<string, Operation<never, unknown>>>;
type Bound<Rows extends Operations> = { readonly [Name in keyof Rows]: ReturnType<Rows[Name]> };

/** Makes a module's client from a table of its operations. */
export function pluginOf<Rows extends Operations>(mmid: string, operations: Rows): BasePlugin & Bound<Rows> {
  const plugin = new BasePlugin(mmid);
  const bound = Object.entries(operations).map(([name, operation]) => [name, operation(plugin)]);
  return Object.assign(plugin, Object.fromEntries(bound) as Bound<Rows>);
}

// How an answer is read

export const read = {
  object: <T = unknown>(reply: Reply): Promise<T> => reply.object<T>(),
  boolean: (reply: Reply): Promise<boolean> => reply.boolean(),
  /** Waits for the answer and ignores its content. */
  nothing: async (reply: Reply): Promise<void> => void (await reply),
};
