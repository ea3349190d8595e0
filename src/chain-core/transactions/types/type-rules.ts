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
 * What a type adds to what all types share. Its functions are called on the type's `TransactionTypeBase`, so that
 * `this` has the chain's configuration and the checks.
 */
export interface TypeRules<Key extends TransactionTypeKey> extends Frame {
  /** Finds the value for `storageKey`, when it is not a member of the record itself. */
  storageValue?(record: RecordOf<Key>): string;
  /** What messages call the record, where not by its own name. */
  readonly recordLabel?: string;
  /** Checks the record of the type. */
  verify?(record: RecordOf<Key>, body: TransactionBody): void | Promise<void>;
  /** Why the home chain has the amounts frozen that the type freezes or releases. */
  readonly frozenReason?: FrozenReason;
  /** What the transaction changes, besides the fee. */
  changes?(record: ModelOf<Key>, parties: Parties, transaction: TransactionOf<Key>): Iterable<Change>;
  /** What the transaction moves away from the sender, besides the fee. */
  moved?(record: ModelOf<Key>): readonly AssetAmount[];
}

/** An event, all events of another transaction, or some that only the host of the chain knows. */
export type Change = ApplyStep | Transaction | AsyncIterable<ApplyStep>;

/** Who changes something: the recipient is known by its address alone, and absent in types that have none. */
export interface Parties {
  readonly sender: Account;
  readonly recipientId: string;
}

/** What the checks of every type ask first. */
export interface Frame {
  /** 'up to the host' switches off all checks of this frame, for the type that each host defines for itself. */
  readonly recipient: 'none' | 'required' | 'other than the sender' | 'up to the host';
  /** The transaction can name who may answer it: gifts and offers. All others have an empty range. */
  readonly range?: 'any';
  /** The transaction itself must name a DApp. */
  readonly namesDApp?: boolean;
  /** Migrations come from another chain, or go to one: this magic of the body is that chain's. */
  readonly otherMagic?: 'fromMagic' | 'toMagic';
  /** The member of the record under which the transaction can be looked up; without it, there is no such entry. */
  readonly storageKey?: string;
  /** Whether that entry is looked at after the record, not before. */
  readonly checksStorageLast?: true;
  /** What messages call the key of that entry, and the chain's own magic, where not by their usual names. */
  readonly labels?: { readonly storageKey: string; readonly localMagic: string };
}

export type TypeTable = {
  readonly [Key in TransactionTypeKey]?: TypeRules<Key> & ThisType<TransactionTypeBase>;
};

type AssetOf<Key extends TransactionTypeKey> = (typeof transactionTypes)[Key]['asset'];

/** The one record in the asset of a type. */
export type ModelOf<Key extends TransactionTypeKey> =
  AssetOf<Key>[keyof AssetOf<Key>] extends RecordModel<infer M> ? M : never;

/** The record as checks see it: the plain one of a new transaction, or the model of a finished one. */
export type RecordOf<Key extends TransactionTypeKey> = JsonOf<ModelOf<Key>>;

/** What all transactions have in common: the plain record of a new one, or the finished transaction itself. */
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
