import { SimulatedNetwork } from './simulated-network';

/** Plays the days of the given seeds: `tsx operator/node/network/simulation/run.ts 1 200`. */
const [from, to = from, hours = 24] = process.argv.slice(2).map(Number);
for (let seed = from; seed <= to; seed++) {
  const start = performance.now();
  const { problems, heap, ...result } = await SimulatedNetwork.run(seed, { hours });
  const seconds = Math.round((performance.now() - start) / 100) / 10;
  const memory = `${heap[0]}, ${heap[heap.length >> 1]}, ${heap.at(-1)} MB`;
  console.log(
    seed,
    problems.length ? `FAILED: ${problems.join('; ')}` : 'ok',
    JSON.stringify(result),
    memory,
    `${seconds} s`,
  );
}
