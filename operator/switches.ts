import type { IncomingHttpHeaders } from 'node:http';
import type { OrderTrouble } from './payments/order-book';

/**
 * Faults that can be switched on: on the operator's page for all clients, or by JSON in the cookie or header
 * `operator-switches` for one client. So browser tests with different faults can run in parallel.
 */
export interface Switches {
  /**
   * Limits the faults to some paths: a regular expression that is matched from their beginning, such as
   * "/payment/(swap|recharge)$". In "a|b" without brackets, b matches anywhere in a path.
   */
  readonly paths?: string;
  /** Delay before each answer, in milliseconds. */
  readonly slow?: number;
  /** The connection breaks before the request is handled. */
  readonly offline?: boolean;
  /** The request is not handled, but refused with this message. */
  readonly refuse?: { readonly message: string; readonly code?: number; readonly minFee?: number };
  /** The request is handled, but not answered. Only a refusal is still sent. */
  readonly silent?: boolean;
  /** The operator cheats: these values replace the request's own arguments. */
  readonly request?: Readonly<Record<string, unknown>>;
  /**
   * The operator cheats: these values replace parts of the answer, each under its path ("transaction.txID"; "" is the
   * whole answer).
   */
  readonly result?: Readonly<Record<string, unknown>>;
  /** Makes this step fail in new payment orders. "payoutFails" also affects orders that the request retries. */
  readonly order?: OrderTrouble;
  /**
   * The operator's clock: a date or milliseconds since 1970, at which the clock stands still, or a difference to the
   * real time in milliseconds, such as "+3600000" or "-500".
   */
  readonly time?: string | number;
}

const NAME = 'operator-switches';

export function switchesOf(path: string, headers: IncomingHttpHeaders, common: Switches): Switches {
  const cookie = headers.cookie?.split('; ').find((entry) => entry.startsWith(`${NAME}=`));
  const own = headers[NAME] ?? (cookie && decodeURIComponent(cookie.slice(NAME.length + 1)));
  const switches = { ...common, ...(own && (JSON.parse(String(own)) as Switches)) };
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
