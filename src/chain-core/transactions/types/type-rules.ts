import type { Transaction, TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type {
  RecordModel,
  transactionTypes,
  TransactionTypeKey,
} from '#chain-core/model/transactions/transaction-types';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { Account, ApplyStep, FrozenReason } from './apply-events';
import type { TransactionTypeBase } from './type-base';

/**
 * The rules of one type, in addition to those that all types share. Its functions are called with the type's
 * `TransactionTypeBase` as `this`, which has the chain's configuration and the checks.
 */
export interface TypeRules<Key extends TransactionTypeKey> extends Frame {
  /** Returns the value for `storageKey`, if it isn't a field of the record itself. */
  storageValue?(record: RecordOf<Key>): string;
  /** The name that the error for a missing record shows, if it differs from the record's own name. */
  readonly recordLabel?: string;
  verify?(record: RecordOf<Key>, body: TransactionBody): void | Promise<void>;
  /** The reason in the home chain's events about frozen amounts. */
  readonly frozenReason?: FrozenReason;
  /** Yields the changes of the transaction, without the fee. */
  changes?(record: ModelOf<Key>, parties: Parties, transaction: TransactionOf<Key>): Iterable<Change>;
  /** Returns the amounts that `getMoveAmount` counts. */
  moved?(record: ModelOf<Key>): readonly AssetAmount[];
}

/** An event, all events of another transaction, or the events of a host's own type. */
export type Change = ApplyStep | Transaction | AsyncIterable<ApplyStep>;

/** The accounts of a transaction. The recipient's key isn't known, and some types have no recipient. */
export interface Parties {
  readonly sender: Account;
  readonly recipientId: string;
}

/** The rules for the common fields. Most are checked before the record. */
export interface Frame {
  /** 'up to the host' switches off all these checks, for the type that hosts define themselves. */
  readonly recipient: 'none' | 'required' | 'other than the sender' | 'up to the host';
  /**
   * The transaction's range can limit who may answer it, in gifts and offers. All other types have an empty range,
   * except the hosts' own.
   */
  readonly range?: 'any';
  /** The transaction must contain a DApp id. */
  readonly namesDApp?: boolean;
  /** For migrations: the magic that must be that of the other chain. */
  readonly otherMagic?: 'fromMagic' | 'toMagic';
  /**
   * The key of the entry by which the transaction can be found: a field of the record, unless there is a
   * `storageValue`.
   */
  readonly storageKey?: string;
  /** Whether the storage entry is checked after the record instead of before. */
  readonly checksStorageLast?: true;
  /** Other names in error messages for the key of the storage entry and for the chain's own magic. */
  readonly labels?: { readonly storageKey: string; readonly localMagic: string };
}

export type TypeTable = {
  readonly [Key in TransactionTypeKey]?: TypeRules<Key> & ThisType<TransactionTypeBase>;
};

type AssetOf<Key extends TransactionTypeKey> = (typeof transactionTypes)[Key]['asset'];

/** The one record in the asset of a type. */
export type ModelOf<Key extends TransactionTypeKey> =
  AssetOf<Key>[keyof AssetOf<Key>] extends RecordModel<infer M> ? M : never;

/** The record as the checks see it: plain in a new transaction, a model in a finished one. */
export type RecordOf<Key extends TransactionTypeKey> = JsonOf<ModelOf<Key>>;

/** The common fields of all transactions: a plain record for a new one, or the finished transaction itself. */
export type TransactionBody = Omit<
  TransactionJson,
  'signature' | 'signSignature' | 'asset' | 'nonce' | 'storageKey' | 'storageValue'
> & { readonly storage?: StorageEntry };

export interface StorageEntry {
  readonly key: string;
  readonly value: string;
}

export interface AssetAmount {
  readonly sourceChainMagic: string;
  readonly assetType: string;
  readonly amount: string;
}
