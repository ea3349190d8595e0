import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { AssetFact } from './chains/apply-events';
import { askAt, internalAccount } from './fixtures/test-client';
import { startOperator } from './operator';

/**
 * Sends transfers at a steady rate and proves from the ledger that none was lost or doubled:
 * `tsx operator/load.ts --rate 200 --seconds 30`.
 */
const { values } = parseArgs({
  options: { rate: { type: 'string', default: '200' }, seconds: { type: 'string', default: '30' } },
});
const [rate, seconds] = [Number(values.rate), Number(values.seconds)];
const ASSET = 'RVLN';
const PATH = '/wallet/ravelin';

const data = mkdtempSync(join(tmpdir(), 'operator-'));
const args = ['--import', 'tsx', 'operator/main.ts', '--port', '0', '--data', data, '--forge-interval', '1'];
const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
const [line] = await once(child.stdout, 'data');
const ask = askAt(Number(/localhost:(\d+)/.exec(String(line))![1]));

const accounts = await Promise.all(
  Array.from({ length: 10 }, (_, i) => internalAccount(CHAIN_NAME.Ravelin, `load ${i}`)),
);
const balanceOf = async (address: string) => {
  const { result } = await ask<{ amount: string }>(`${PATH}/address/balance`, { address, assetType: ASSET });
  return BigInt(result.amount);
};
const expected = new Map<string, bigint>();
for (const { address } of accounts) expected.set(address, await balanceOf(address));
const change = (address: string, amount: bigint) => expected.set(address, expected.get(address)! + amount);

let height = 0;
const watch = async () => ({ height } = (await ask<{ height: number }>(`${PATH}/lastblock`)).result);
await watch();
const watching = setInterval(watch, 1000);

/** Every amount is another one: two equal transfers of one second would be the same transaction. */
async function transfer(n: number): Promise<{ signature: string; milliseconds: number }> {
  const [sender, { address: recipient }] = [accounts[n % 10], accounts[(n + 1) % 10]];
  const transaction = await sender.transfer(recipient, String(n + 1), { applyBlockHeight: height });
  const asked = performance.now();
  const { success, error } = await ask(`${PATH}/transactions/broadcast`, transaction);
  if (!success) throw new Error(error?.message);
  change(sender.address, -BigInt(n + 1) - BigInt(transaction.fee));
  change(recipient, BigInt(n + 1));
  return { signature: transaction.signature, milliseconds: performance.now() - asked };
}

const started = performance.now();
const transfers: ReturnType<typeof transfer>[] = [];
for (let n = 0; n < rate * seconds; n++) {
  const ahead = started + (n * 1000) / rate - performance.now();
  if (ahead > 1) await sleep(ahead);
  transfers.push(transfer(n));
}
const sent = await Promise.all(transfers);
const duration = (performance.now() - started) / 1000;
clearInterval(watching);
child.kill();
await once(child, 'exit');

const operator = await startOperator({ port: 0, site: 'dist', data });
const { ledger, gifts } = operator.chains.find(({ name }) => name === 'RAVELIN')!;
const [{ asset }] = gifts;
const { issuedAssetPrealnum } = ledger.fact<AssetFact>(`asset ${ASSET}`)!;
const wrong = {
  lost: sent.filter(({ signature }) => !ledger.find(signature)?.height).length,
  doubled: ledger.size - sent.length - accounts.length * gifts.length,
  balances: [...expected].filter(([address, amount]) => ledger.balance(address, asset) !== amount).length,
  coins: ledger.total(asset) - BigInt(issuedAssetPrealnum),
};
await operator.stop();
rmSync(data, { recursive: true });

const times = sent.map(({ milliseconds }) => milliseconds).sort((a, b) => a - b);
const [median, slow] = [0.5, 0.99].map((part) => times[Math.floor(part * times.length)].toFixed(1));
console.log(
  `${sent.length} transfers in ${duration.toFixed(1)} s; answers took ${median} ms, 1 % over ${slow} ms`,
);
console.log('Lost, doubled, wrong balances, coins too many:', ...Object.values(wrong).map(String));
if (Object.values(wrong).some(Boolean)) process.exitCode = 1;
