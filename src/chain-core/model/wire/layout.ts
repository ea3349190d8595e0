import type { Field, Fields } from './fields';
import type { WireReader, WireWriter } from './wire-format';

export type PlainRecord = Record<string, unknown>;

/** A field, and where a model stores its value. */
export interface Slot extends Field {
  readonly name: string;
  /** The JSON key: the view's name, where there is a view. */
  readonly key: string;
  /** The place of the value among the model's values; -1 for a computed field. */
  readonly index: number;
  /** The first number of the field on the wire: its field number and wire type. */
  readonly tag: number;
  readonly form: 'text' | 'uint32' | 'bytes' | 'list' | 'map' | 'other';
  /** The field's default, if it has one. A field with this value isn't written. */
  readonly fallback: unknown;
}

export interface Layout {
  readonly modelName: string;
  readonly inWireOrder: readonly Slot[];
  readonly inJsonOrder: readonly Slot[];
  readonly byNumber: readonly (Slot | undefined)[];
  readonly required: readonly Slot[];
  readonly containers: readonly Slot[];
  readonly fallbacks: readonly unknown[];
}

export function layoutOf(modelName: string, fields: Fields): Layout {
  const numbers = Object.values(fields)
    .filter(({ rule }) => rule !== 'computed')
    .map(({ number }) => number)
    .sort((a, b) => a - b);
  if (new Set(numbers).size < numbers.length) throw new Error(`${modelName} has two fields of one number`);

  const inJsonOrder = Object.entries(fields).map(([name, field]): Slot => {
    const { number, rule, kind, view } = field;
    const isContainer = rule === 'list' || rule === 'map';
    return {
      ...field,
      name,
      key: view?.name ?? name,
      index: numbers.indexOf(number),
      tag: tagOf(number, isContainer ? 2 : kind.wireType),
      form: isContainer ? rule : (kind.common ?? 'other'),
      fallback: rule === 'plain' ? kind.fallback : undefined,
    };
  });
  const inWireOrder = numbers.map((_, index) => inJsonOrder.find((slot) => slot.index === index)!);
  const byNumber: Slot[] = [];
  for (const slot of inWireOrder) byNumber[slot.number] = slot;
  return {
    modelName,
    inWireOrder,
    inJsonOrder,
    byNumber,
    required: inWireOrder.filter(({ rule, fallback }) => rule === 'plain' && fallback === undefined),
    containers: inWireOrder.filter(({ form }) => form === 'list' || form === 'map'),
    fallbacks: inWireOrder.map(({ fallback }) => fallback),
  };
}

function tagOf(number: number, wireType: number): number {
  return 8 * number + wireType;
}

/** The value of a field that isn't set. Lists and maps start empty, so that entries can be added. */
export function emptyValue({ form, fallback }: Slot): unknown {
  return form === 'list' ? [] : form === 'map' ? new TextKeyed() : fallback;
}

/** A record that inherits nothing, so that a key from outside, such as "constructor", is an ordinary entry. */
export const TextKeyed = function () {} as unknown as new () => PlainRecord;
TextKeyed.prototype = Object.create(null);

export function mapRecord(record: PlainRecord, change: (value: unknown) => unknown): PlainRecord {
  const changed = new TextKeyed();
  for (const key of Object.keys(record)) changed[key] = change(record[key]);
  return changed;
}

/** Writes all numbers of a list in one field, and every other element in its own field. */
export function writeList(writer: WireWriter, { tag, kind }: Slot, elements: readonly unknown[]): void {
  if (kind.wireType === 2) {
    for (const element of elements) {
      writer.uint32(tag);
      kind.write(writer, element);
    }
  } else if (elements.length > 0) {
    writer.uint32(tag);
    const mark = writer.open();
    for (const element of elements) kind.write(writer, element);
    writer.close(mark);
  }
}

export function readList(reader: WireReader, tag: number, { kind }: Slot, elements: unknown[]): void {
  if ((tag & 7) === kind.wireType) {
    elements.push(kind.read(reader));
    return;
  }
  const end = reader.end();
  while (reader.position < end) {
    reader.count();
    elements.push(kind.read(reader));
  }
  reader.finish(end);
}

const KEY = tagOf(1, 2);

export function writeMap(writer: WireWriter, { tag, kind }: Slot, map: PlainRecord): void {
  for (const key of Object.keys(map)) {
    writer.uint32(tag);
    const mark = writer.open();
    writer.uint32(KEY);
    writer.text(key);
    writer.uint32(tagOf(2, kind.wireType));
    kind.write(writer, map[key]);
    writer.close(mark);
  }
}

/** Reads one entry. Other programs may leave out an empty key or value. */
export function readMap(reader: WireReader, { kind }: Slot, map: PlainRecord): void {
  let key = '';
  let value = kind.fallback;
  const end = reader.end();
  while (reader.position < end) {
    const tag = reader.uint32();
    if (tag === KEY) key = reader.text();
    else if (tag === tagOf(2, kind.wireType)) value = kind.read(reader);
    else reader.skip(tag);
  }
  reader.finish(end);
  map[key] = value;
}
