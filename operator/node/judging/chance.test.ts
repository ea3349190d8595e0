import { expect, it } from 'vitest';
import { play } from './chance';
import { generations } from './story';

/** `SEQUENCES=10000 npx vitest run chance` looks longer, and tells what came of it. */
const { SEQUENCES } = process.env;

it.each(generations)(
  'nothing comes up or gets lost on a %s chain, whatever few accounts try',
  async (generation) => {
    const counts = await play(generation, 27, Number(SEQUENCES ?? 30));
    if (SEQUENCES) console.log(generation, counts);
    expect(counts.get('GRAB_ASSET')?.accepted).toBeGreaterThan(0);
  },
  600_000,
);
