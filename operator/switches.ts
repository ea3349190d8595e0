import type { IncomingHttpHeaders } from 'node:http';
import type { OrderTrouble } from './payments/order-book';

/**
 * Troubles on demand. They hold for everyone when set on the operator's page, and for one client when they stand as JSON
 * in its cookie or header `operator-switches`: browser tests with different troubles can run side by side.
 */
export interface Switches {
  /** Only paths that begin so are troubled; a regular expression, as in "/payment/(swap|recharge)$". */
  readonly paths?: string;
  /** Milliseconds before each answer. */
  readonly slow?: number;
  /** The connection breaks before anything happens. */
  readonly offline?: boolean;
  /** Nothing happens, and this comes back. */
  readonly refuse?: { readonly message: string; readonly code?: number; readonly minFee?: number };
  /** What was asked for happens, but no answer ever comes. */
  readonly silent?: boolean;
  /** The operator cheats: it takes these for the request's own arguments. */
  readonly request?: Readonly<Record<string, unknown>>;
  /** The operator cheats: these stand in the answer, each under its path ("transaction.txID"; "" is the whole answer). */
  readonly result?: Readonly<Record<string, unknown>>;
  /** What goes wrong with a payment order after it was accepted, until the step is taken again. */
  readonly order?: OrderTrouble;
  /**
   * What the operator's clock says: a date or milliseconds since 1970, at which it stands still, or how far it is ahead,
   * as in "+3600000" or "-500".
   */
  readonly time?: string | number;
}

const NAME = 'operator-switches';

export function switchesOf(path: string, headers: IncomingHttpHeaders, everyone: Switches): Switches {
  const cookie = headers.cookie?.split('; ').find((entry) => entry.startsWith(`${NAME}=`));
  const own = headers[NAME] ?? (cookie && decodeURIComponent(cookie.slice(NAME.length + 1)));
  const switches = { ...everyone, ...(own && (JSON.parse(String(own)) as Switches)) };
  return new RegExp(`^${switches.paths ?? ''}`).test(path) ? switches : {};
}

export function clockOf({ time = Date.now() }: Switches): number {
  const ahead = typeof time === 'string' && /^[+-]\d+$/.test(time);
  return ahead ? Date.now() + Number(time) : new Date(time).getTime();
}

export function tamperedResult(result: unknown, changes: Switches['result']): unknown {
  if (!changes) return result;
  const holder = JSON.parse(JSON.stringify({ result }));
  for (const [path, value] of Object.entries(changes)) {
    const keys = ['result', ...path.split('.').filter(Boolean)];
    const last = keys.pop()!;
    keys.reduce((place, key) => (place[key] ??= {}), holder)[last] = value;
  }
  return holder.result;
}
