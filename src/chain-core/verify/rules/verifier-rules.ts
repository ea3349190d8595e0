import type { PerGeneration } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import type { ApplyEventName } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';

/** Refuses a transaction whose record doesn't fit the chain's state. */
export type Check<Key extends TransactionTypeKey> = (
  record: ModelOf<Key>,
  judgment: Judgment<Key>,
) => void | Promise<void>;

/**
 * The checks that a type adds to those of all transactions. Effects need no checks here: each effect has its own check,
 * whatever the type.
 */
export interface VerifierRules<Key extends TransactionTypeKey> {
  /** Compares the transaction with what it is about, or with the earlier transaction that it answers. */
  readonly subject?: Check<Key>;
  /** Refuses the transaction if something else that it names is missing, or exists already. */
  readonly existence?: Check<Key>;
  /** Refuses a recipient who can't receive it. */
  readonly recipient?: Check<Key>;
  /** Runs after all effects. For example, it judges the transactions inside this one. */
  readonly outcome?: Check<Key>;
  /** Names of what the transaction claims. See `TransactionLogicVerifierBase.getLockData`. */
  readonly locks?: (record: ModelOf<Key>, transaction: Transaction) => readonly (string | undefined)[];
  /** Set if an account may answer the same transaction only once. The two texts appear in the refusal. */
  readonly answersOnce?: { readonly action: string; readonly answered: string };
  /** Events of this type whose effects aren't judged, by generation. The host still gets these events. */
  readonly ignored?: Partial<PerGeneration<readonly ApplyEventName[]>>;
}

/**
 * The order in which `TransactionLogicVerifierBase.judge` runs its checks. It matters, because callers see the first
 * refusal. Checks that are no members of `VerifierRules` are the same for every type.
 */
const order = {
  general: ['entryFees', 'subject', 'frame', 'recipient', 'existence', 'effects', 'outcome', 'onlyAnswer'],
  homeChain: ['entryFees', 'subject', 'existence', 'frame', 'recipient', 'effects', 'outcome', 'onlyAnswer'],
} as const;
export type CheckName = (typeof order)['general'][number];
export const checkOrder: PerGeneration<readonly CheckName[]> = { ...order, dunmore: order.general };

export type VerifierTable = {
  readonly [Key in TransactionTypeKey]?: VerifierRules<Key>;
};
