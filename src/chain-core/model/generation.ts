/**
 * The chain core serves chains of three generations. They share every class and function; what a peer can tell
 * apart stands in tables with one entry per generation, under these names.
 */
export type GenerationName = 'general' | 'homeChain' | 'dunmore';

export type PerGeneration<T> = Readonly<Record<GenerationName, T>>;

export interface Generation {
  readonly name: GenerationName;
  /** Delegates forge and transactions carry a proof of work; on the home chain, generators forge and none is asked. */
  readonly delegates: boolean;
  readonly certificates: boolean;
  /** What records and peers call a transaction's place in its block. */
  readonly place: 'tIndex' | 'index';
  /** How peers name a blob: by its digest as hex text, or by the bytes of it. */
  readonly blobHash: 'text' | 'bytes';
  /** Blocks keep their transactions, and what is summed up of them, in a section of its own. */
  readonly section: boolean;
  /** Blocks count their transactions by type. */
  readonly countsTypes: boolean;
  /** Whoever resolves a promise or calls a macro hands over the transaction that follows from it. */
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

/** What others call "destroy" is "destory" on Dunmore: in its keys, its events and its refusals. */
export function spelled(text: string, generation: GenerationName): string {
  return generation === 'dunmore' ? text.replace('DESTROY', 'DESTORY').replace('estroy', 'estory') : text;
}
