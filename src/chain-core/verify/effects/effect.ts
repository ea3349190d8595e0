import type { ApplyEventName, ApplyEvents } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';

/** Refuses an event that the chain's state doesn't allow, and writes its changes into the judgment's book. */
export type Effect<Name extends ApplyEventName = ApplyEventName> = (
  info: ApplyEvents[Name],
  judgment: Judgment,
) => void | Promise<void>;

export type EffectsOf<Name extends ApplyEventName> = { readonly [N in Name]: Effect<N> };
