import type { Field, Fields, FieldTypes } from './fields';
import {
  emptyValue,
  layoutOf,
  mapRecord,
  readList,
  readMap,
  writeList,
  writeMap,
  type Layout,
  type PlainRecord,
  type Slot,
} from './layout';
import { malformed, WireReader, WireWriter } from './wire-format';

const writer = new WireWriter();

/** The base of all models: messages with a binary and a JSON form. `defineModel` adds the fields. */
export class MessageModel {
  /** The model's name in error messages: builds shorten the names of the classes. */
  static readonly modelName: string = 'MessageModel';
  static readonly fields: Fields = {};

  declare readonly layout: Layout;
  /** The field values in wire order: writing needs no names. Code that knows a field's name uses its property. */
  readonly values: unknown[];

  /** The bytes that a read-only message was decoded from, or first encoded to. */
  #knownBytes?: Uint8Array;

  constructor(properties?: object) {
    const { fallbacks, containers } = this.layout;
    this.values = fallbacks.slice();
    for (const slot of containers) this.values[slot.index] = emptyValue(slot);
    if (properties) this.assign(properties as PlainRecord);
  }

  static decode<M extends MessageModel>(this: ModelClass<M>, bytes: Uint8Array): M {
    return this.read(new WireReader(bytes), bytes.length);
  }

  /** Makes a model from its JSON form or another plain record. Returns an instance as it is. */
  static fromObject<M extends MessageModel>(this: ModelClass<M>, object: object): M {
    return object instanceof this ? object : new this(object);
  }

  static read<M extends MessageModel>(this: ModelClass<M>, reader: WireReader, end: number): M {
    const model = new this();
    const { values, layout } = model;
    while (reader.position < end) {
      const tag = reader.uint32();
      const slot = layout.byNumber[tag >>> 3];
      if (slot === undefined) {
        reader.skip(tag);
        continue;
      }
      const { form, index, name, kind } = slot;
      // Other programs may write each number of a list in its own field.
      const isElement = form === 'list' && (tag & 7) === kind.wireType;
      if (tag !== slot.tag && !isElement) throw malformed(`${name} has another type`, reader.position);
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
          readList(reader, tag, slot, values[index] as unknown[]);
          break;
        case 'map':
          readMap(reader, slot, values[index] as PlainRecord);
          break;
        default:
          values[index] = kind.read(reader);
      }
    }
    reader.finish(end);
    for (const { index, name } of layout.required) {
      if (values[index] === undefined) throw new Error(`${this.modelName} lacks its ${name}`);
    }
    return model;
  }

  get knownBytes(): Uint8Array | undefined {
    return this.#knownBytes;
  }

  set knownBytes(bytes: Uint8Array | undefined) {
    this.#knownBytes = bytes;
  }

  /**
   * The parameters leave out signatures, because each signature covers the message without itself and later signatures.
   */
  getBytes(skipSignature = false, skipSignSignature = false): Uint8Array {
    if (skipSignature || skipSignSignature) {
      const absent: PlainRecord = {};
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
    for (const slot of this.layout.inWireOrder) {
      const value = values[slot.index];
      const { tag } = slot;
      if (value === slot.fallback) continue;
      switch (slot.form) {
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
          writeList(writer, slot, value as unknown[]);
          break;
        case 'map':
          writeMap(writer, slot, value as PlainRecord);
          break;
        default:
          writer.uint32(tag);
          slot.kind.write(writer, value);
      }
    }
  }

  /** Returns a copy with other values in some fields. All other values are shared. */
  with(changes: Partial<this>): this {
    const copy = new (this.constructor as new () => this)();
    for (const [index, value] of this.values.entries()) copy.values[index] = value;
    return Object.assign(copy, changes);
  }

  /** Makes the message and everything in it read-only, except bytes, which JavaScript can't freeze. */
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
    for (const { key, rule, shown } of this.layout.inJsonOrder) {
      if (shown === 'never') continue;
      const value = (this as PlainRecord)[key];
      if (shown === 'always' && value === undefined)
        throw new Error(`${this.layout.modelName} lacks its ${key}`);
      if (shown === 'filled' ? !value : value === undefined) continue;
      json[key] = rule === 'map' ? mapRecord(value as PlainRecord, toPlain) : toPlain(value);
    }
    return json;
  }

  /**
   * Sets the fields that the record has, by the names of the fields or of their views. Ignores computed fields, null,
   * and empty texts for views.
   */
  assign(record: PlainRecord): void {
    const own = this as PlainRecord;
    for (const { name, key, view, rule, kind } of this.layout.inJsonOrder) {
      const [seen, given] = [view && record[key], record[name]];
      if (isGiven(seen) && seen !== '') own[key] = view!.parse(seen);
      else if (rule === 'computed' || !isGiven(given)) continue;
      else if (rule === 'list') own[name] = (given as unknown[]).map(kind.parse);
      else if (rule === 'map') own[name] = mapRecord(given as PlainRecord, kind.parse);
      else own[name] = kind.parse(given);
    }
  }
}

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function toPlain(value: unknown): unknown {
  if (value instanceof MessageModel) return value.toJSON();
  return Array.isArray(value) ? value.map(toPlain) : value;
}

function freezeValue(value: unknown): void {
  if (value instanceof MessageModel) value.freeze();
  else if (typeof value === 'object' && value !== null && !(value instanceof Uint8Array)) {
    Object.values(value).forEach(freezeValue);
    Object.freeze(value);
  }
}

/**
 * Makes a model's class from its field table. The class has all methods of `Base`, but only those of its fields that
 * are also in the table.
 */
export function defineModel<F extends Fields, B extends MessageModel = MessageModel>(
  modelName: string,
  fields: F,
  Base: ModelClass<B> = MessageModel as ModelClass<B>,
): ModelOf<F, B> {
  class Model extends (Base as typeof MessageModel) {
    static override readonly modelName = modelName;
    static override readonly fields = fields;
  }
  const { prototype } = Model;
  const inherited = (prototype.layout as Layout | undefined)?.inWireOrder ?? [];
  const layout = layoutOf(modelName, fields);
  Object.defineProperty(prototype, 'layout', { value: layout });
  for (const { name, key } of inherited) {
    // Hides the accessors of the base's fields that are missing here: they could read the value of another field.
    if (name in fields) continue;
    for (const lost of new Set([name, key])) Object.defineProperty(prototype, lost, { value: undefined });
  }
  for (const slot of layout.inWireOrder) {
    if (inherited[slot.index]?.name !== slot.name) defineProperties(prototype, slot);
  }
  return Model as ModelOf<F, B>;
}

function defineProperties(prototype: MessageModel, slot: Slot): void {
  const { name, index, view } = slot;
  Object.defineProperty(prototype, name, {
    get(this: MessageModel) {
      return this.values[index];
    },
    set(this: MessageModel, value: unknown) {
      this.values[index] = value ?? emptyValue(slot);
    },
  });
  if (!view) return;
  Object.defineProperty(prototype, view.name, {
    get(this: MessageModel) {
      return view.read(this.values[index]);
    },
    set(this: MessageModel, value: unknown) {
      this.values[index] = view.write(value) ?? emptyValue(slot);
    },
  });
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
  [K in keyof F as JsonKey<K, TypesOf<F[K]>, false>]: TypesOf<F[K]>['json'];
} & { [K in keyof F as JsonKey<K, TypesOf<F[K]>, true>]?: TypesOf<F[K]>['json'] };

type JsonKey<K, T extends FieldTypes, Conditional> = [T['json'], T['conditional']] extends [never, unknown]
  ? never
  : T['conditional'] extends Conditional
    ? T['view'] extends string
      ? T['view']
      : K
    : never;
