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
  /** Before the checks that all types share. */
  readonly first?: Check<Key>;
  /** That what is named exists: first of all on the home chain, elsewhere between the shared checks and the effects. */
  readonly existence?: Check<Key>;
  /** Between the shared checks and the effects. */
  readonly accounts?: Check<Key>;
  /** When all effects have passed. */
  readonly last?: Check<Key>;
  /** What the transaction claims alone. A host that judges several at a time keeps those apart that share a key. */
  readonly locks?: (record: ModelOf<Key>, transaction: Transaction) => readonly (string | undefined)[];
  /** An account may answer the same transaction once; how refusals tell it. */
  readonly answersOnce?: { readonly action: string; readonly answered: string };
  /** Events that count for nothing, as generations have them. */
  readonly ignored?: Partial<PerGeneration<readonly ApplyEventName[]>>;
}

export type VerifierTable = {
  readonly [Key in TransactionTypeKey]?: VerifierRules<Key>;
};
