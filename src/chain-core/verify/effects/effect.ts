import type { ApplyEventName, ApplyEvents } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';

/** Refuses an event that the chain could not bear, and writes what it changes into the book of the judgment. */
export type Effect<Name extends ApplyEventName = ApplyEventName> = (
  info: ApplyEvents[Name],
  judgment: Judgment,
) => void | Promise<void>;

export type EffectsOf<Name extends ApplyEventName> = { readonly [N in Name]: Effect<N> };
