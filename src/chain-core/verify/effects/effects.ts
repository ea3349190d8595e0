/*
 * Joins the effects of the five groups into one table and indexes it by the event names of a given
 * generation. The caller looks up an event's name there and runs the effect that it finds.
 */
import type { GenerationName } from '#chain-core/model/generation';
import { EasyMap } from '#toolkit/collections';
import { spelledEvent, type ApplyEventName } from '#chain-core/transactions/types/apply-events';
import { accountEffects } from './accounts';
import { amountEffects } from './amounts';
import type { Effect } from './effect';
import { entityEffects } from './entities';
import { issueEffects } from './issues';
import { possessionEffects } from './possessions';

const effects = {
  ...amountEffects,
  ...accountEffects,
  ...issueEffects,
  ...possessionEffects,
  ...entityEffects,
};

interface NamedEffect {
  readonly name: ApplyEventName;
  readonly effect: Effect;
}

/** Effects by event name, which depends on the generation. Events without an effect are only passed on to the host. */
export const effectsOf = new EasyMap((generation: GenerationName) => {
  const named = new Map<string, NamedEffect>();
  for (const [key, effect] of Object.entries(effects)) {
    const name = key as ApplyEventName;
    // The key is the generation's own spelling, while `name` keeps the common one, so code behind
    // the lookup needn't know the spellings.
    named.set(spelledEvent(name, generation), { name, effect: effect as Effect });
  }
  return named;
});
