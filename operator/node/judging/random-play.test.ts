import { expect, it } from 'vitest';
import { playRandomly } from './random-play';
import { generations } from './story';

/**
 * Sends random transactions. `SEQUENCES=10000 npx vitest run random-play` sends more of them and prints the counts.
 * With another `SEED` it sends others, so several processes can share the work.
 */
const { SEQUENCES = '30', SEED = '27' } = process.env;

it.each(generations)(
  'no amount appears or vanishes on a %s chain, whatever a few accounts try',
  async (generation) => {
    const counts = await playRandomly(generation, Number(SEED), Number(SEQUENCES));
    const accepted = [...counts].filter(([, count]) => count.accepted);
    expect(accepted.length).toBeGreaterThan(15);
    if (Number(SEQUENCES) < 1000) return;
    console.log(generation, counts);
    // The home chain registers no new chains.
    expect(accepted.length).toBe(counts.size - (generation === 'homeChain' ? 1 : 0));
  },
  1_800_000,
);
