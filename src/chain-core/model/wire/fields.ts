import { decodeHexToBinary, encodeBinaryToHex } from '#toolkit/bytes';
import type { JsonOf, MessageModel, ModelClass } from './message-model';
import type { WireReader, WireWriter } from './wire-format';

/**
 * One row of a model's field table. The rows are in the order of the JSON keys. On the wire, the fields are in the
 * order of their numbers.
 */
export interface Field<T extends FieldTypes = FieldTypes> {
  readonly number: number;
  readonly kind: Kind;
  /**
   * When the field is written: "plain" unless it has its default, "optional" if it is set, "list" and "map" if they
   * have entries, "computed" never. A plain message has no default, so it is required. Empty bytes are written only in
   * lists.
   */
  readonly rule: 'plain' | 'optional' | 'list' | 'map' | 'computed';
  readonly view?: View;
  /** The model of a message field, or of bytes that contain a message. */
  readonly model?: ModelClass;
  /**
   * When JSON has the key. "set": if there is a value. "filled": if there is a value other than an empty text or the
   * number 0. The text "0" is shown.
   */
  readonly shown: 'always' | 'filled' | 'set' | 'never';
  /** Only for the type checker; never set. */
  readonly types?: T;
}

export type Fields = Readonly<Record<string, Field>>;

/** How one value is written, read, and made from JSON. */
export interface Kind<V = unknown> {
  /**
   * The name of a frequent kind, which models read and write inline. Only lists and maps call its `read` and `write`.
   */
  readonly common?: 'text' | 'bytes' | 'uint32';
  readonly wireType: 0 | 2 | 5;
  readonly fallback?: V;
  write(writer: WireWriter, value: V): void;
  read(reader: WireReader): V;
  parse(json: unknown): V;
}

/** A second property that shows the stored value in another form. JSON has this property instead of the field. */
export interface View<Stored = unknown, Seen = unknown> {
  readonly name: string;
  read(stored: Stored): Seen;
  write(seen: Seen): Stored;
  /** Makes the value of the view from its JSON form. */
  parse(json: unknown): Seen;
}

/** The types of a field: its stored value, its JSON value, and the name and value of its view. */
export interface FieldTypes {
  readonly stored: unknown;
  readonly json: unknown;
  readonly view: string | undefined;
  readonly seen: unknown;
  /** JSON may lack the key. */
  readonly conditional: boolean;
}

interface Typed<V, J = V, N extends string | undefined = undefined, S = undefined> extends FieldTypes {
  stored: V;
  json: J;
  view: N;
  seen: S;
  conditional: false;
}

function plain<V, J = V>(number: number, kind: Kind<V>): Field<Typed<V, J>> {
  return { number, kind: kind as Kind, rule: 'plain', shown: 'always' };
}

const scalar =
  <V>(kind: Kind<V>) =>
  (number: number) =>
    plain(number, kind);

export const text = scalar<string>({
  common: 'text',
  wireType: 2,
  fallback: '',
  write: (writer, value) => writer.text(value),
  read: (reader) => reader.text(),
  parse: textOf,
});

export const bytes = scalar<Uint8Array>({
  common: 'bytes',
  wireType: 2,
  fallback: new Uint8Array(0),
  write: (writer, value) => writer.bytes(value),
  read: (reader) => reader.bytes(),
  parse(json) {
    if (!(json instanceof Uint8Array)) throw new TypeError(`Bytes are expected, not ${typeof json}`);
    return json;
  },
});

export const uint32 = scalar<number>({
  common: 'uint32',
  wireType: 0,
  fallback: 0,
  write: (writer, value) => writer.uint32(value),
  read: (reader) => reader.uint32(),
  parse: unsignedNumber,
});

export const int32 = scalar<number>({
  wireType: 0,
  fallback: 0,
  write: (writer, value) => writer.int32(value),
  read: (reader) => reader.uint32() | 0,
  parse: wholeNumber,
});

export const fixed32 = scalar<number>({
  wireType: 5,
  fallback: 0,
  write: (writer, value) => writer.fixed32(value),
  read: (reader) => reader.fixed32(),
  parse: unsignedNumber,
});

export const bool = scalar<boolean>({
  wireType: 0,
  fallback: false,
  write: (writer, value) => writer.uint32(value ? 1 : 0),
  read: (reader) => reader.uint32() !== 0,
  parse: Boolean,
});

function textOf(json: unknown): string {
  if (typeof json === 'string' || typeof json === 'number' || typeof json === 'bigint') return String(json);
  throw new TypeError(`A text is expected, not ${JSON.stringify(json)}`);
}

function wholeNumber(json: unknown): number {
  const number = typeof json === 'object' ? NaN : Number(json);
  if (!Number.isInteger(number))
    throw new TypeError(`A whole number is expected, not ${JSON.stringify(json)}`);
  return number;
}

function unsignedNumber(json: unknown): number {
  const number = wholeNumber(json);
  if (number >>> 0 !== number) throw new TypeError(`An unsigned 32-bit number is expected, not ${number}`);
  return number;
}

/** JSON may contain the names of the members instead of their numbers. The default is the first member. */
export function enumeration<E extends number>(number: number, members: Readonly<Record<string, E | string>>) {
  const first = Object.keys(members).find((key) => Number.isNaN(Number(key)))!;
  return plain<E>(number, {
    wireType: 0,
    fallback: members[first] as E,
    write: (writer, value) => writer.int32(value),
    read: (reader) => (reader.uint32() | 0) as E,
    parse(json) {
      const named = members[String(json)];
      return typeof named === 'number' ? named : (wholeNumber(json) as E);
    },
  });
}

export function message<M extends MessageModel>(number: number, model: ModelClass<M>) {
  const field = plain<M, JsonOf<M>>(number, {
    wireType: 2,
    write(writer, value) {
      const mark = writer.open();
      value.write(writer);
      writer.close(mark);
    },
    read: (reader) => model.read(reader, reader.end()),
    parse: (json) => model.fromObject(json as object),
  });
  return { ...field, model };
}

/** Bytes with a view as hex text, which JSON also contains. */
export function hex<N extends string>(number: number, view: N) {
  return seenAs<Uint8Array, N, string>(bytes(number), {
    name: view,
    read: encodeBinaryToHex,
    write: decodeHexToBinary,
    parse: textOf,
  });
}

/** A 64-bit number with a view as a plain number. */
export function uint64<N extends string>(number: number, view: N) {
  const exact = plain<bigint>(number, {
    wireType: 0,
    fallback: 0n,
    write: (writer, value) => writer.uint64(value),
    read: (reader) => reader.uint64(),
    parse: (json) => BigInt(json as bigint),
  });
  return seenAs<bigint, N, number>(exact, { name: view, read: Number, write: BigInt, parse: wholeNumber });
}

export function seenAs<V, N extends string, S, J = S>(
  field: Field<Typed<V>>,
  view: View<V, S> & { readonly name: N },
): Field<Typed<V, J, N, S>> {
  return { ...field, view: view as View } as Field<Typed<V, J, N, S>>;
}

interface Optional<T extends FieldTypes> extends FieldTypes {
  stored: [T['stored']] extends [never] ? never : T['stored'] | undefined;
  json: T['json'];
  view: T['view'];
  seen: T['seen'] | undefined;
  conditional: true;
}

/** The view of missing or empty bytes is undefined. */
export function optional<T extends FieldTypes>(field: Field<T>, shown: 'filled' | 'set' = 'filled') {
  const { view } = field;
  return {
    ...field,
    rule: field.rule === 'computed' ? 'computed' : 'optional',
    shown,
    view: view && {
      ...view,
      read: (stored) => ((stored as Uint8Array | undefined)?.length ? view.read(stored) : undefined),
      write: (seen) => (seen === undefined ? undefined : view.write(seen)),
    },
  } as Field<Optional<T>>;
}

interface List<T extends FieldTypes> extends FieldTypes {
  /** A list with a view is read-only, because the view is made only once for each list. */
  stored: [T['view']] extends [string] ? readonly T['stored'][] : T['stored'][];
  json: readonly T['json'][];
  view: T['view'];
  seen: readonly T['seen'][];
  conditional: false;
}

export function list<T extends FieldTypes>(field: Field<T>) {
  const { view } = field;
  return {
    ...field,
    rule: 'list',
    view: view && {
      name: view.name,
      read: (stored) => listSeenIn(stored as unknown[], view),
      write: (seen) => (seen as unknown[]).map(view.write),
      parse: (json) => (json as unknown[]).map(view.parse),
    },
  } as Field<List<T>>;
}

const seenLists = new WeakMap<readonly unknown[], readonly unknown[]>();

/**
 * Returns the same list at every read. Otherwise, a loop over `block.transactions[i]` would make a new list for each
 * item.
 */
function listSeenIn(stored: readonly unknown[], view: View): readonly unknown[] {
  let seen = seenLists.get(stored);
  if (!seen) {
    // Frozen, because items that are added to the view would never reach the field.
    seen = Object.freeze(stored.map(view.read));
    seenLists.set(stored, seen);
  }
  return seen;
}

/** A record with texts as keys. Entries are written in the order of its keys. */
export function map<T extends FieldTypes>(field: Field<T>) {
  return { ...field, rule: 'map' } as Field<Typed<Record<string, T['stored']>, Record<string, T['json']>>>;
}

interface Computed<J> extends FieldTypes {
  stored: never;
  json: J;
  view: undefined;
  seen: undefined;
  conditional: false;
}

/** A field that isn't written. JSON has the value of the class's own property of this name. */
export function computed<J>() {
  return { ...text(0), rule: 'computed' } as Field<Computed<J>>;
}

interface Hidden<T extends FieldTypes> extends FieldTypes {
  stored: T['stored'];
  json: never;
  view: T['view'];
  seen: T['seen'];
  conditional: true;
}

/** A field that is written, but isn't in JSON. */
export function hidden<T extends FieldTypes>(field: Field<T>) {
  return { ...field, shown: 'never' } as Field<Hidden<T>>;
}

/**
 * Returns the fields only if the condition is true: for fields that some generations lack. Their type always has them.
 */
export function when<F extends object>(condition: boolean, fields: F): F {
  return condition ? fields : ({} as F);
}
