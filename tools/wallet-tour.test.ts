/*
 * Runs the wallet tour once against an operator started for it, then checks the addresses, amounts
 * and fees that come back. The hooks and the test share that operator, which gets a free port from
 * the system and a temporary directory for its data.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { allChains } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { startOperator, type Operator } from '#operator/operator';
import { walletTour } from './wallet-tour';

let operator: Operator;
let data: string;

beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'tour-'));
  operator = await startOperator({ port: 0, site: 'dist', data, forgeInterval: 1 });
});
afterAll(async () => {
  // Stop first: the operator was given the directory that the next line deletes.
  await operator.stop();
  await rm(data, { recursive: true });
});

test('a new wallet pays on three chains and finds its payments in their histories', async () => {
  const { addresses, stops } = await walletTour(`http://localhost:${operator.port}/operator`);
  expect(addresses).toHaveLength(allChains.filter((chain) => chainTable[chain].registry === 'both').length);
  expect(stops.map(({ paid }) => paid)).toEqual(['1.00000000 RVLN', '1.00000000 OVT', '1.00000000 PWZ']);
  for (const { fee, askedFee } of stops) {
    // Without a refusal, `askedFee` is undefined, `Number` gives NaN and this fails.
    expect(Number(askedFee)).toBeGreaterThan(1);
    expect(Number(fee)).toBeGreaterThan(Number(askedFee));
  }
});
