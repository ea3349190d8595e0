import { bytes, seenAs } from './fields';
import type { JsonOf, MessageModel, ModelClass } from './message-model';

/**
 * Messages by their bytes. An `embedded` message is decoded only when it is read, so blocks can be passed on without
 * decoding their transactions. The messages here are read-only, so their bytes stay valid.
 */
const models = new WeakMap<Uint8Array, MessageModel>();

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

/** Encodes a read-only model at most once, and any other model at each call. */
export function encodeOnce(model: MessageModel): Uint8Array {
  if (model.knownBytes) return model.knownBytes;
  const encoded = model.getBytes();
  if (model.isFrozen) remember(encoded, model);
  return encoded;
}

function remember(encoded: Uint8Array, model: MessageModel): void {
  models.set(encoded, model);
  model.knownBytes = encoded;
}

export function embedded<M extends MessageModel, N extends string>(
  number: number,
  name: N,
  model: ModelClass<M>,
) {
  const field = seenAs<Uint8Array, N, M, JsonOf<M>>(bytes(number), {
    name,
    read: (encoded) => decodeOnce(encoded, (fresh) => model.decode(fresh)),
    write: encodeOnce,
    parse: (json) => model.fromObject(json as object),
  });
  return { ...field, model };
}
