import type { PlainRecord } from './layout';
import { MessageModel, type ModelClass } from './message-model';

/**
 * Returns a plain record without its empty optional fields that JSON leaves out, nested records included. A model could
 * write them into its bytes, and a signature of these bytes would be invalid for everybody who receives the JSON.
 * Transactions inside the record stay as they are.
 */
export function withoutBlanks<T>(record: T, model: ModelClass): T {
  if (typeof record !== 'object' || record === null || record instanceof MessageModel) return record;
  if (Array.isArray(record)) return record.map((entry: unknown) => withoutBlanks(entry, model)) as T;
  const kept = { ...record } as PlainRecord;
  for (const slot of (model.prototype as MessageModel).layout.inJsonOrder) {
    const { key, rule, shown } = slot;
    if (!(key in kept)) continue;
    if (rule === 'optional' && shown === 'filled' && !kept[key]) delete kept[key];
    else if (slot.model) kept[key] = withoutBlanks(kept[key], slot.model);
  }
  return kept as T;
}
