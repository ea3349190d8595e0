/*
 * Runs two short simulations and checks their problems, transfers and forks.
 */
import { expect, it, vi } from 'vitest';
import { SimulatedNetwork } from './simulated-network';

/** Short runs. For whole days, use `run.ts`. */
it.each([
  [5, 'homeChain'],
  [7, 'general'],
] as const)(
  'all nodes agree on one chain after hours of faults, with each transfer once (seed %i, %s)',
  async (seed, generation) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const options = { generation, nodes: 5, hours: 2, quietHours: 0.5 };
    const { problems, transfers, forks } = await SimulatedNetwork.run(seed, options);
    expect(problems).toEqual([]);
    // One transfer every five minutes of the two faulty hours makes 120 / 5 = 24. The quiet half
    // hour adds none.
    expect([transfers, forks > 0]).toEqual([24, true]);
  },
);
