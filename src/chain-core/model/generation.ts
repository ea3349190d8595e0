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
}

export const GENERATIONS = {
  general: { name: 'general', delegates: true },
  homeChain: { name: 'homeChain', delegates: false },
  dunmore: { name: 'dunmore', delegates: true },
} as const satisfies PerGeneration<Generation>;
