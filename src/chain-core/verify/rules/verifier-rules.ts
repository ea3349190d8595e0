import type { PerGeneration } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import type { ApplyEventName } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';

/** Looks at the record of a transaction, and refuses what does not fit the state of the chain. */
export type Check<Key extends TransactionTypeKey> = (
  record: ModelOf<Key>,
  judgment: Judgment<Key>,
) => void | Promise<void>;

/**
 * What a type adds to what all transactions are judged by. A type's effects need no checks of its own: each is judged
 * by the state that it changes, whatever type has it.
 */
export interface VerifierRules<Key extends TransactionTypeKey> {
  /** What the transaction is about or answers is there, and as the transaction says. */
  readonly subject?: Check<Key>;
  /** Whatever else it names is there, or must not be. */
  readonly existence?: Check<Key>;
  /** The recipient may get it. */
  readonly recipient?: Check<Key>;
  /** What holds only when all effects have passed, such as what it carries. */
  readonly outcome?: Check<Key>;
  /** What the transaction claims alone. A host that judges several at a time keeps those apart that share a key. */
  readonly locks?: (record: ModelOf<Key>, transaction: Transaction) => readonly (string | undefined)[];
  /** An account may answer the same transaction once; how refusals tell it. */
  readonly answersOnce?: { readonly action: string; readonly answered: string };
  /** Events that count for nothing, as generations have them. */
  readonly ignored?: Partial<PerGeneration<readonly ApplyEventName[]>>;
}

/**
 * All that a transaction must pass, in the order of each generation: callers see the first refusal. What the table of a type
 * does not have is the same for every type.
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
