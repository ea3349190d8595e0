/*
 * Runs one simulation after another and prints a line for each with its outcome, counters, memory
 * and real duration.
 */
import type { GenerationName } from '#chain-core/model/generation';
import { SimulatedNetwork } from './simulated-network';

// Simulates a day for each seed from 1 to 200: `npx tsx operator/node/network/simulation/run.ts 1 200 general`.
const [from, to] = process.argv.slice(2, 4).map(Number);
const generation = (process.argv[4] ?? 'homeChain') as GenerationName;
for (let seed = from; seed <= to; seed++) {
  const start = performance.now();
  const { problems, heap, ...result } = await SimulatedNetwork.run(seed, { generation });
  const seconds = Math.round((performance.now() - start) / 100) / 10;
  // The first, middle and last hourly samples: 25 simulated hours give 25, so the middle one has
  // index 12.
  const memory = `${heap[0]}, ${heap[heap.length >> 1]}, ${heap.at(-1)} MB`;
  console.log(
    seed,
    problems.length ? `FAILED: ${problems.join('; ')}` : 'ok',
    JSON.stringify(result),
    memory,
    `${seconds} s`,
  );
}
