import { expect, it, vi } from 'vitest';
import { SimulatedNetwork } from './simulated-network';

/** Short runs only: `run.ts` simulates whole days. */
it.each([
  [5, 'homeChain'],
  [7, 'general'],
] as const)(
  'hours with faults end in one chain, in which all is paid once (seed %i, %s)',
  async (seed, generation) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    const options = { generation, nodes: 5, hours: 2, quietHours: 0.5 };
    const { problems, transfers, forks } = await SimulatedNetwork.run(seed, options);
    expect(problems).toEqual([]);
    expect([transfers, forks > 0]).toEqual([24, true]);
  },
);
