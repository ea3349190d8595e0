import { bytes, seenAs, type View } from './fields';
import type { JsonOf, MessageModel } from './message-model';

/**
 * Messages that others hold as bytes and decode only when asked: a block is checked and passed on without looking
 * into its transactions. What was decoded is read-only, so that it can be handed out again and its bytes reused.
 */
const models = new WeakMap<Uint8Array, MessageModel>();
const encodings = new WeakMap<MessageModel, Uint8Array>();

export function decodeOnce<M extends MessageModel>(
  encoded: Uint8Array,
  decode: (encoded: Uint8Array) => M,
): M {
  const known = models.get(encoded);
  if (known) return known as M;
  const model = decode(encoded).freeze();
  remember(encoded, model);
  return model;
}

/** A model that may still change is encoded anew each time. */
export function encodeOnce(model: MessageModel): Uint8Array {
  const known = encodings.get(model);
  if (known) return known;
  const encoded = model.getBytes();
  if (model.isFrozen) remember(encoded, model);
  return encoded;
}

function remember(encoded: Uint8Array, model: MessageModel): void {
  models.set(encoded, model);
  encodings.set(model, encoded);
}

/** Where the embedded model comes from: a model class, or whoever finds the class by what the message says. */
export interface Source<M extends MessageModel> {
  decode(encoded: Uint8Array): M;
  fromObject(object: object): M;
}

export function embedded<M extends MessageModel, N extends string>(
  number: number,
  name: N,
  source: Source<M>,
) {
  return seenAs<Uint8Array, N, M, JsonOf<M>>(bytes(number), {
    name,
    read: (encoded) => decodeOnce(encoded, (fresh) => source.decode(fresh)),
    write: encodeOnce,
    parse: (json) => source.fromObject(json as object),
  });
}
