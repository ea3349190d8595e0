import { ErrorCode } from '#chains/vocabulary/payment-types';
import type { OrderTrouble } from './payments/order-book';

/** One path of the operator. GET paths take query parameters, POST paths a JSON body. */
export interface Route {
  readonly method: 'GET' | 'POST';
  readonly path: string;
  answer(args: Readonly<Record<string, unknown>>, context: RequestContext): unknown;
}

/** Further data of a request. */
export interface RequestContext {
  /** The operator's clock, in milliseconds since 1970. */
  readonly now: number;
  /** The token in the authorisation header, without "Bearer ". */
  readonly token?: string;
  /** The magic of the chain that the request is about, for paths that do not name a chain. */
  readonly magic?: string;
  readonly trouble?: OrderTrouble;
}

/** An error with a message for the client. If an internal chain's fee was too low, `minFee` is what it asks for. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code = 400,
    readonly minFee?: number,
  ) {
    super(message);
  }
}

/** Makes one of the refusals that have a code of their own. */
export function refusal(key: keyof typeof ErrorCode): Refusal {
  const { code, message } = ErrorCode[key];
  return new Refusal(message, code);
}

export function demand(condition: unknown, otherwise: string): asserts condition {
  if (!condition) throw new Refusal(otherwise);
}

/** Returns the function's result. If the function throws, refuses the request with this message. */
export function attempt<T>(read: () => T, otherwise: string): T {
  try {
    return read();
  } catch {
    throw new Refusal(otherwise);
  }
}

/** An answer that is sent as it is, without the usual envelope: JSON, or a text such as a page. */
export class Bare {
  constructor(readonly content: unknown) {}
}

/** Checks and converts a value from a request. Returns undefined for an invalid value. */
export type Reader<T> = (value: unknown) => T | undefined;

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined);
export const filled: Reader<string> = (value) => text(value) || undefined;
export const whole: Reader<number> = (value) =>
  value !== '' && value !== null && Number.isSafeInteger(Number(value)) ? Number(value) : undefined;
/** The size of a page of history. Refuses large pages, which would hold up all other requests. */
export const pageOfHistory: Reader<number> = (value) => {
  const size = whole(value) ?? 0;
  return size > 0 && size <= 200 ? size : undefined;
};
/** An amount in smallest units. */
export const amount: Reader<bigint> = (value) =>
  /^\d{1,78}$/.test(String(value)) ? BigInt(String(value)) : undefined;
export const record: Reader<Readonly<Record<string, unknown>>> = (value) =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined;
export const listOf =
  <T>(read: Reader<T>): Reader<T[]> =>
  (value) => {
    const items = Array.isArray(value) ? value.map(read) : [undefined];
    return items.includes(undefined) ? undefined : (items as T[]);
  };

export type Shape = Readonly<Record<string, Reader<unknown>>>;
/** The object that `read` returns for a shape. Names that end with "?" in the shape are optional. */
export type Read<S extends Shape> = {
  readonly [Name in keyof S as Name extends `${string}?` ? never : Name]: NonNullable<ReturnType<S[Name]>>;
} & {
  readonly [Name in keyof S as Name extends `${infer Plain}?` ? Plain : never]?: NonNullable<
    ReturnType<S[Name]>
  >;
};

export function read<S extends Shape>(args: Readonly<Record<string, unknown>>, shape: S): Read<S> {
  const result: Record<string, unknown> = {};
  for (const [key, reader] of Object.entries(shape)) {
    const name = key.replace('?', '');
    result[name] = reader(args[name]);
    if (result[name] === undefined && (name === key || (args[name] ?? '') !== '')) {
      throw new Refusal(`PARAMETER ERROR, ${name}`);
    }
  }
  return result as Read<S>;
}

type Answer<S extends Shape> = (args: Read<S>, context: RequestContext) => unknown;

const route =
  (method: Route['method']) =>
  <S extends Shape>(path: string, shape: S, answer: Answer<S>): Route => ({
    method,
    path,
    answer: (args, context) => answer(read(args, shape), context),
  });

export const get = route('GET');
export const post = route('POST');

/** Returns one page of a list, in a record that has it under `name`. */
export function paged(name: 'data' | 'dataList', items: readonly unknown[], page: number, pageSize: number) {
  const end = page * pageSize;
  const total = items.length;
  return { hasMore: total > end, page, pageSize, total, [name]: items.slice(end - pageSize, end) };
}
