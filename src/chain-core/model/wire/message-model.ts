import type { Field, Fields, FieldTypes } from './fields';
import { malformed, WireReader, WireWriter } from './wire-format';

/** Whatever the chain core writes as bytes or as JSON. The fields come from `defineModel`. */
export class MessageModel {
  /** Stands in messages and registries; the names of the classes themselves do not survive the build. */
  static readonly modelName: string = 'MessageModel';
  static readonly fields: Fields = {};

  declare readonly table: Table;
  /** The field values in the order of the wire: writing looks up no names. Everyone else uses the properties. */
  readonly values: unknown[];

  constructor(properties?: object) {
    const { fallbacks, containers } = this.table;
    this.values = fallbacks.slice();
    for (let i = 0; i < containers.length; i++) this.values[containers[i].index] = emptyValue(containers[i]);
    if (properties) this.assign(properties as PlainRecord);
  }

  static decode<M extends MessageModel>(this: ModelClass<M>, bytes: Uint8Array): M {
    return this.read(new WireReader(bytes), bytes.length);
  }

  static encode(model: MessageModel): Uint8Array {
    return model.getBytes();
  }

  /** From a JSON form or another plain record; an instance is returned as it is. */
  static fromObject<M extends MessageModel>(this: ModelClass<M>, object: object): M {
    return object instanceof this ? object : new this(object);
  }

  static read<M extends MessageModel>(this: ModelClass<M>, reader: WireReader, end: number): M {
    const model = new this();
    const { values, table } = model;
    while (reader.position < end) {
      const tag = reader.uint32();
      const column = table.byNumber[tag >>> 3];
      if (column === undefined) {
        reader.skip(tag);
        continue;
      }
      const { form, index, kind } = column;
      if (tag !== column.tag && form !== 'list')
        throw malformed(`${column.name} of another type`, reader.position);
      switch (form) {
        case 'text':
          values[index] = reader.text();
          break;
        case 'uint32':
          values[index] = reader.uint32();
          break;
        case 'bytes':
          values[index] = reader.bytes();
          break;
        case 'list':
          readElements(reader, tag, column, values[index] as unknown[]);
          break;
        case 'map':
          readEntry(reader, column, values[index] as PlainRecord);
          break;
        default:
          values[index] = kind.read(reader);
      }
    }
    if (reader.position !== end) throw malformed(`${this.modelName} runs over its end`, end);
    for (const { index, name } of table.required) {
      if (values[index] === undefined) throw new Error(`${this.modelName} lacks its field ${name}`);
    }
    return model;
  }

  /** What a signature covers is the message without the signatures that do not exist yet. */
  getBytes(skipSignature = false, skipSignSignature = false): Uint8Array {
    if (skipSignature || skipSignSignature) {
      const absent: Record<string, undefined> = {};
      if (skipSignature) absent['signatureBuffer'] = undefined;
      if (skipSignSignature) absent['signSignatureBuffer'] = undefined;
      return this.with(absent as Partial<this>).getBytes();
    }
    writer.begin();
    this.write(writer);
    return writer.finish();
  }

  write(writer: WireWriter): void {
    const { values } = this;
    const { columns } = this.table;
    for (let i = 0; i < columns.length; i++) {
      const value = values[i];
      const column = columns[i];
      const { form, tag, kind } = column;
      if (value === column.fallback) continue;
      switch (form) {
        case 'text':
          writer.uint32(tag);
          writer.text(value as string);
          break;
        case 'uint32':
          writer.uint32(tag);
          writer.uint32(value as number);
          break;
        case 'bytes':
          if ((value as Uint8Array).length === 0) break;
          writer.uint32(tag);
          writer.bytes(value as Uint8Array);
          break;
        case 'list':
          writeElements(writer, column, value as unknown[]);
          break;
        case 'map':
          writeEntries(writer, column, value as PlainRecord);
          break;
        default:
          writer.uint32(tag);
          kind.write(writer, value);
      }
    }
  }

  /** This message with other values in some of its fields; the rest is shared. */
  with(changes: Partial<this>): this {
    const copy = new (this.constructor as new () => this)();
    for (let i = 0; i < this.values.length; i++) copy.values[i] = this.values[i];
    return Object.assign(copy, changes);
  }

  /** Makes the message and all that it holds read-only, except bytes, which JavaScript cannot freeze. */
  freeze(): this {
    this.values.forEach(freezeValue);
    Object.freeze(this.values);
    return this;
  }

  get isFrozen(): boolean {
    return Object.isFrozen(this.values);
  }

  toJSON(): object {
    const json: PlainRecord = {};
    for (const { key, shown } of this.table.rows) {
      if (shown === 'never') continue;
      const value = (this as unknown as PlainRecord)[key];
      if (shown === 'always' && value === undefined)
        throw new Error(`${this.table.modelName} lacks its ${key}`);
      if (shown === 'filled' ? value : value !== undefined) json[key] = toPlain(value);
    }
    return json;
  }

  /** Takes what a record has under the names of the fields and of their views. */
  assign(record: PlainRecord): void {
    const own = this as unknown as PlainRecord;
    for (const { name, key, view, rule, kind } of this.table.rows) {
      if (rule === 'computed') continue;
      const seen = view && record[key];
      const given = record[name];
      if (seen !== undefined && seen !== null && seen !== '') own[key] = view!.parse(seen);
      else if (given === undefined || given === null) continue;
      else if (rule === 'list') own[name] = (given as unknown[]).map(kind.parse);
      else if (rule === 'map') own[name] = mapRecord(given as PlainRecord, new TextKeyed(), kind.parse);
      else own[name] = kind.parse(given);
    }
  }
}

/** A model's class, made from its field table. `Base` lends it methods; its fields must stand in the table too. */
export function defineModel<F extends Fields, B extends MessageModel = MessageModel>(
  modelName: string,
  fields: F,
  Base: ModelClass<B> = MessageModel as ModelClass<B>,
): ModelOf<F, B> {
  class Model extends (Base as typeof MessageModel) {
    static override readonly modelName = modelName;
    static override readonly fields = fields;
  }
  const table = tableOf(modelName, fields);
  const { prototype } = Model;
  const inherited = prototype.table?.columns ?? [];
  Object.defineProperty(prototype, 'table', { value: table });
  for (const { name, key } of inherited) {
    // A property of the base that has no field here must not reach into another one's value.
    if (!(name in fields))
      for (const lost of [name, key]) Object.defineProperty(prototype, lost, { value: undefined });
  }
  for (const column of table.columns) {
    if (inherited[column.index]?.name !== column.name) defineProperties(prototype, column);
  }
  return Model as unknown as ModelOf<F, B>;
}

export type ModelClass<M extends MessageModel = MessageModel> = ModelStatics &
  (new (properties?: object) => M);

export type ModelOf<F extends Fields, B extends MessageModel = MessageModel> = ModelStatics & {
  readonly fields: F;
  new (properties?: object): { toJSON(): Json<F>; readonly _json?: Json<F> } & Stored<F> & Seen<F> & B;
};

/** The JSON form of a model, for the type checker. */
export type JsonOf<M> = M extends { readonly _json?: infer J } ? NonNullable<J> : object;

type ModelStatics = Omit<typeof MessageModel, 'prototype'>;
type TypesOf<F> = F extends Field<infer T extends FieldTypes> ? T : never;
type Stored<F extends Fields> = {
  [K in keyof F as [TypesOf<F[K]>['stored']] extends [never] ? never : K]: TypesOf<F[K]>['stored'];
};
type Seen<F extends Fields> = { [K in keyof F as TypesOf<F[K]>['view'] & string]: TypesOf<F[K]>['seen'] };
type Json<F extends Fields> = {
  [K in keyof F as TypesOf<F[K]>['conditional'] extends false ? JsonKey<K, F[K]> : never]: TypesOf<
    F[K]
  >['json'];
} & {
  [K in keyof F as TypesOf<F[K]>['conditional'] extends true ? JsonKey<K, F[K]> : never]?: TypesOf<
    F[K]
  >['json'];
};
type JsonKey<K, F> = [TypesOf<F>['json']] extends [never]
  ? never
  : TypesOf<F>['view'] extends string
    ? TypesOf<F>['view']
    : K;

type PlainRecord = Record<string, unknown>;

const writer = new WireWriter();

/** A field as the codec needs it. */
interface Column extends Field {
  readonly name: string;
  /** The JSON key: the view's name, where there is a view. */
  readonly key: string;
  readonly index: number;
  readonly tag: number;
  readonly form: 'text' | 'uint32' | 'bytes' | 'list' | 'map' | 'other';
  /** What the field holds while it is not set. */
  readonly fallback: unknown;
}

interface Table {
  readonly modelName: string;
  /** In the order of the wire. */
  readonly columns: readonly Column[];
  /** In the order of the JSON keys. */
  readonly rows: readonly Column[];
  readonly byNumber: readonly (Column | undefined)[];
  readonly required: readonly Column[];
  readonly containers: readonly Column[];
  readonly fallbacks: readonly unknown[];
}

function tableOf(modelName: string, fields: Fields): Table {
  const order = Object.values(fields)
    .filter(({ rule }) => rule !== 'computed')
    .map(({ number }) => number)
    .sort((a, b) => a - b);
  const rows = Object.entries(fields).map(([name, field]): Column => {
    const { number, rule, kind, view } = field;
    const entries = rule === 'list' || rule === 'map';
    return {
      ...field,
      name,
      key: view?.name ?? name,
      index: order.indexOf(number),
      tag: 8 * number + (entries ? 2 : kind.wireType),
      form: entries ? rule : (kind.common ?? 'other'),
      fallback: rule === 'plain' ? kind.fallback : undefined,
    };
  });
  const columns = rows.filter(({ rule }) => rule !== 'computed').sort((a, b) => a.index - b.index);
  if (new Set(order).size < order.length) throw new Error(`${modelName} has two fields of one number`);
  const byNumber: Column[] = [];
  for (const column of columns) byNumber[column.number] = column;
  return {
    modelName,
    columns,
    rows,
    byNumber,
    required: columns.filter(({ rule, fallback }) => rule === 'plain' && fallback === undefined),
    containers: columns.filter(({ rule }) => rule === 'list' || rule === 'map'),
    fallbacks: columns.map(({ fallback }) => fallback),
  };
}

function defineProperties(prototype: MessageModel, column: Column): void {
  const { name, index, view } = column;
  Object.defineProperty(prototype, name, {
    get(this: MessageModel) {
      return this.values[index];
    },
    set(this: MessageModel, value: unknown) {
      this.values[index] = value ?? emptyValue(column);
    },
  });
  if (!view) return;
  Object.defineProperty(prototype, view.name, {
    get(this: MessageModel) {
      return view.read(this.values[index]);
    },
    set(this: MessageModel, value: unknown) {
      this.values[index] = view.write(value) ?? emptyValue(column);
    },
  });
}

function emptyValue({ form, fallback }: Column): unknown {
  return form === 'list' ? [] : form === 'map' ? new TextKeyed() : fallback;
}

/** A record that inherits nothing: a key from outside never meets a method or a prototype. */
const TextKeyed = function () {} as unknown as new () => PlainRecord;
TextKeyed.prototype = Object.create(null);

/** Numbers stand packed in one part, everything else each in a field of its own. */
function writeElements(writer: WireWriter, { tag, kind }: Column, elements: readonly unknown[]): void {
  if (elements.length === 0) return;
  const packed = kind.wireType !== 2;
  if (packed) writer.uint32(tag);
  const mark = packed ? writer.open() : 0;
  for (const element of elements) {
    if (!packed) writer.uint32(tag);
    kind.write(writer, element);
  }
  if (packed) writer.close(mark);
}

function readElements(reader: WireReader, tag: number, { kind }: Column, elements: unknown[]): void {
  if ((tag & 7) === kind.wireType) elements.push(kind.read(reader));
  else for (const end = reader.end(); reader.position < end;) elements.push(kind.read(reader));
}

const KEY_TAG = 8 * 1 + 2;

function writeEntries(writer: WireWriter, { tag, kind }: Column, map: PlainRecord): void {
  for (const key of Object.keys(map)) {
    writer.uint32(tag);
    const mark = writer.open();
    writer.uint32(KEY_TAG);
    writer.text(key);
    writer.uint32(8 * 2 + kind.wireType);
    kind.write(writer, map[key]);
    writer.close(mark);
  }
}

/** Other writers leave an empty key or value out. */
function readEntry(reader: WireReader, { kind }: Column, map: PlainRecord): void {
  let key = '';
  let value = kind.fallback;
  for (const end = reader.end(); reader.position < end;) {
    const tag = reader.uint32();
    if (tag === KEY_TAG) key = reader.text();
    else if (tag === 8 * 2 + kind.wireType) value = kind.read(reader);
    else reader.skip(tag);
  }
  map[key] = value;
}

function mapRecord(from: PlainRecord, to: PlainRecord, change: (value: unknown) => unknown): PlainRecord {
  for (const key of Object.keys(from)) to[key] = change(from[key]);
  return to;
}

function toPlain(value: unknown): unknown {
  if (value instanceof MessageModel) return value.toJSON();
  if (Array.isArray(value)) return value.map(toPlain);
  return value instanceof TextKeyed ? mapRecord(value, new TextKeyed(), toPlain) : value;
}

function freezeValue(value: unknown): void {
  if (value instanceof MessageModel) value.freeze();
  else if (typeof value === 'object' && value !== null && !(value instanceof Uint8Array)) {
    Object.values(value).forEach(freezeValue);
    Object.freeze(value);
  }
}
