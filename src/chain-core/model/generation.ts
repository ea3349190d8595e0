/**
 * The chain core supports chains of three generations. They share nearly all classes and functions. The differences are
 * in tables with one entry for each of these names, and in functions that check the generation. In the chain core's
 * comments, "Dunmore" is the generation: the chain of that name follows `general`.
 */
export type GenerationName = 'general' | 'homeChain' | 'dunmore';

export type PerGeneration<T> = Readonly<Record<GenerationName, T>>;

export interface Generation {
  readonly name: GenerationName;
  /**
   * Delegates forge, and transactions may need a proof of work. On the home chain, generators forge, and there is no
   * such proof.
   */
  readonly delegates: boolean;
  readonly certificates: boolean;
  /** The name of the field that numbers the transactions in blocks. */
  readonly place: 'tIndex' | 'index';
  /** How messages identify a blob: by its hash as hex text, or as bytes. */
  readonly blobHash: 'text' | 'bytes';
  /** Blocks contain their transactions and the totals in a section, `transactionInfo`. */
  readonly section: boolean;
  /** Blocks have `numberOfTransactionsHashMap`: the number of transactions of each type. */
  readonly countsTypes: boolean;
  /**
   * A transaction that resolves a promise also contains the promised transaction. A macro call can contain its result.
   */
  readonly handsOver: boolean;
}

export const GENERATIONS = {
  general: {
    name: 'general',
    delegates: true,
    certificates: true,
    place: 'tIndex',
    blobHash: 'text',
    section: true,
    countsTypes: false,
    handsOver: false,
  },
  homeChain: {
    name: 'homeChain',
    delegates: false,
    certificates: true,
    place: 'tIndex',
    blobHash: 'text',
    section: true,
    countsTypes: true,
    handsOver: true,
  },
  dunmore: {
    name: 'dunmore',
    delegates: true,
    certificates: false,
    place: 'index',
    blobHash: 'bytes',
    section: false,
    countsTypes: false,
    handsOver: false,
  },
} as const satisfies PerGeneration<Generation>;

/** Dunmore misspells "destroy" as "destory" in its keys, events and errors. */
export function spelled(text: string, generation: GenerationName): string {
  return generation === 'dunmore' ? text.replace('DESTROY', 'DESTORY').replace('estroy', 'estory') : text;
}
