import { decodeHexToBinary } from '#toolkit/bytes';
import { TypedMap } from '#toolkit/collections';
import { cacheGetter } from '#toolkit/members';
import { GENERATIONS, type Generation } from '../generation';
import {
  computed,
  fixed32,
  hex,
  hidden,
  list,
  map,
  message,
  optional,
  text,
  uint32,
  when,
  type Field,
} from '../wire/fields';
import { defineModel, type JsonOf, type MessageModel } from '../wire/message-model';
import { TransactionBaseStorageModel } from './shared-models';

/** The fields of every transaction, around the asset of its type. */
export function transactionFields<Asset extends Field>({ delegates }: Generation, asset: Asset) {
  // The home chain has no nonce, so the fields after it have lower numbers there.
  const next = delegates ? 19 : 18;
  return {
    version: uint32(1),
    type: text(2),
    senderId: text(3),
    senderPublicKeyBuffer: hex(4, 'senderPublicKey'),
    rangeType: uint32(7),
    range: list(text(8)),
    fee: text(9),
    timestamp: uint32(10),
    fromMagic: text(14),
    toMagic: text(15),
    applyBlockHeight: uint32(16),
    effectiveBlockHeight: uint32(17),
    signatureBuffer: hex(next, 'signature'),
    remark: map(text(next + 3)),
    asset,
    ...when(delegates, { nonce: fixed32(18) }),
    recipientId: optional(text(6)),
    dappid: optional(text(11)),
    lns: optional(text(12)),
    sourceIP: optional(text(13)),
    senderSecondPublicKeyBuffer: optional(hex(5, 'senderSecondPublicKey')),
    signSignatureBuffer: optional(hex(next + 2, 'signSignature')),
    storage: hidden(optional(message(next + 1, TransactionBaseStorageModel))),
    storageKey: optional(computed<string>()),
    storageValue: optional(computed<string>()),
  };
}

/**
 * A transaction as it is signed, sent and stored in blocks. This class has only the fields that all types have in
 * common. The typed classes of `transactionModels` also have the `asset` and a JSON form.
 */
export class Transaction extends defineModel(
  'Transaction',
  transactionFields(GENERATIONS.general, computed<object>()),
) {
  /** The type code of a typed class, such as "AST-02". */
  static readonly baseType: string = '';
  declare asset: MessageModel;

  get storageKey(): string | undefined {
    return this.storage?.key;
  }

  get storageValue(): string | undefined {
    return this.storage?.value;
  }

  /** Changes of this map also change `remark`, and make the signatures invalid. */
  @cacheGetter
  get remarkMap(): TypedMap<string> {
    return new TypedMap(this.remark);
  }

  /** The blobs that the remark refers to. Later changes of the remark don't change this map. */
  @cacheGetter
  get blobMap(): TypedMap<BlobEntry> {
    const blobs = new TypedMap<BlobEntry>({});
    for (const [key, value] of Object.entries(this.remark)) {
      const [, hash, size] = BLOB_REFERENCE.exec(value) ?? [];
      if (hash) blobs.set(key, ['SHA256', hash, decodeHexToBinary(hash), Number(size)]);
    }
    return blobs;
  }

  get blobSize(): number {
    return this.getBlobSize();
  }

  /** The size of this transaction's blobs. Unless `ownOnly`, it includes the blobs of carried transactions. */
  getBlobSize(ownOnly = false): number {
    let total = 0;
    if (Object.keys(this.remark).length > 0) {
      for (const [, , , size] of this.blobMap.values()) total += size;
    }
    for (const carried of ownOnly ? [] : this.carried) total += carried.getBlobSize();
    return total;
  }

  /** Returns this transaction, or one that it carries, if it has the type of the class and the signature. */
  as<T extends Transaction>(
    model: { new (): T; readonly baseType: string },
    signature?: string,
  ): T | undefined {
    const matches = baseTypeOf(this.type) === model.baseType && (!signature || signature === this.signature);
    if (matches) return this as unknown as T;
    for (const carried of this.carried) {
      const found = carried.as(model, signature);
      if (found) return found;
    }
    return undefined;
  }

  /** The fields that are specific to the type: the only entry of the asset. Some types have none. */
  get record(): MessageModel | undefined {
    return (this.asset as MessageModel | undefined)?.values[0] as MessageModel | undefined;
  }

  /** The transactions inside this one that take effect together with it. */
  get carried(): readonly Transaction[] {
    return (this.record as TransactionHolder | undefined)?.carried ?? [];
  }

  /** The transaction inside this one that doesn't take effect with it: a promised one, or the template of a macro. */
  get kept(): Transaction | undefined {
    return (this.record as TransactionHolder | undefined)?.kept;
  }

  override assign(record: Readonly<Record<string, unknown>>): void {
    super.assign(record);
    const { storageKey: key, storageValue: value } = record;
    if (!this.storage && typeof key === 'string' && typeof value === 'string') {
      this.storage = new TransactionBaseStorageModel({ key, value });
    }
  }
}

/** The record of a type whose transactions contain others. */
export interface TransactionHolder {
  readonly carried?: readonly Transaction[];
  readonly kept?: Transaction;
}

export type TransactionJson = JsonOf<Transaction>;

export type BlobEntry = readonly [algorithm: 'SHA256', hash: string, hashBytes: Uint8Array, size: number];

const BLOB_REFERENCE = /^blob\+sha256\+hex:\/\/([\da-fA-F]{64})\?size=(\d*)$/;

/** The code at the end of a full type: "AST-02" of "RVLN-RAVELIN-AST-02". */
export function baseTypeOf(type: string): string {
  return type.replace(/^[^-]*-([^-]*-)?/, '');
}
