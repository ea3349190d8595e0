import { readFileSync } from 'node:fs';
import protobuf from 'protobufjs';

const source = readFileSync(new URL('./messages.proto', import.meta.url), 'utf8');

/** The messages of `messages.proto`, which another library reads and writes. */
export const schema = protobuf.parse(source, { keepCase: true }).root;

/** The message of a transaction whose asset has only the given field, or none. */
export function transactionMessage(name: string, assetField?: [key: string, model: string]): protobuf.Type {
  const asset = new protobuf.Type('Asset');
  if (assetField) {
    const [key, model] = assetField;
    if (!schema.get(model))
      throw new Error(`src/chain-core/model/testing/messages.proto lacks "message ${model}"`);
    asset.add(new protobuf.Field(key, 1, model));
  }
  const transaction = protobuf.Type.fromJSON(name, schema.lookupType(name).toJSON());
  scopes += 1;
  schema.define(`scope${scopes}`).add(asset).add(transaction);
  return transaction;
}

let scopes = 0;
