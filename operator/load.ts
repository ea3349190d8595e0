/*
 * Runs the operator as a child process on a temporary folder, and lets three sender processes
 * prepare and then send their shares of the load. When all of them have reported, an operator in
 * this process opens the same folder, and its chain is compared with the reports. The comparison
 * gives three counts (refused, lost and wrong balances), and the exit code is 1 if one of them is
 * not zero.
 */
import { fork, spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { availableParallelism, loadavg, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import type { LoadTask, Sent } from './load/sender';
import { startOperator } from './operator';

// Sends transfers to one chain at a steady rate, and kills the operator. Then checks on the chain that no accepted
// transfer is lost, and none was made twice: `tsx operator/load.ts --rate 2000 --seconds 30`. With `--kill 10` the
// operator is killed after ten seconds, in the middle of the load.

const { values } = parseArgs({
  options: {
    rate: { type: 'string', default: '2000' },
    seconds: { type: 'string', default: '30' },
    kill: { type: 'string' },
  },
});
const [rate, seconds] = [Number(values.rate), Number(values.seconds)];
const SENDERS = 3;
const tsx = ['--import', 'tsx'];

const data = mkdtempSync(join(tmpdir(), 'operator-'));
const args = [...tsx, 'operator/main.ts', '--port', '0', '--data', data, '--forge-interval', '1'];
const operatorProcess = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
/**
 * With `--port 0` the port is known only from the line that `main.ts` prints, and it prints that
 * after the operator has started.
 */
const [line] = await once(operatorProcess.stdout, 'data');
const port = Number(/localhost:(\d+)/.exec(String(line))![1]);

/**
 * The defaults give each sender 2000 * 30 / 3 = 20000 transfers at about 667 per second. Rounding
 * up can add up to two transfers in total.
 */
const task = { port, count: Math.ceil((rate * seconds) / SENDERS), rate: rate / SENDERS };
const senders = Array.from({ length: SENDERS }, (_, i) => {
  const sender = fork(join(import.meta.dirname, 'load/sender.ts'), {
    execArgv: tsx,
    serialization: 'advanced',
  });
  sender.send({ ...task, name: `load ${i}` } satisfies LoadTask);
  return sender;
});
const nextMessage = <T>(sender: ChildProcess) => once(sender, 'message').then(([message]) => message as T);
// The senders report ready after signing, so the time for signing is not part of `duration`.
await Promise.all(senders.map(nextMessage));

const started = performance.now();
/**
 * Listens for the results before "go" is sent, so that no early report can be missed.
 */
const results = senders.map((sender) => nextMessage<Sent[]>(sender));
for (const sender of senders) sender.send('go');
if (values.kill) {
  await sleep(1000 * Number(values.kill));
  operatorProcess.kill('SIGKILL');
}
const sent = (await Promise.all(results)).flat();
const duration = (performance.now() - started) / 1000;
// Both ways use SIGKILL, which a process cannot handle. The check therefore rests on what the
// operator had already written to the folder.
if (!values.kill) operatorProcess.kill('SIGKILL');

const operator = await startOperator({ port: 0, site: 'dist', data });
const { ledger, coins, receiptOf } = operator.chains.find(({ name }) => name === 'RAVELIN')!;
const [{ asset, gift }] = coins;
const answered = sent.filter(({ milliseconds }) => milliseconds !== undefined);
/**
 * Judged by the chain and not by the answers: a transfer whose answer was cut off by the kill may
 * still be in a block, and then it changes balances.
 */
const taken = sent.filter(({ signature }) => receiptOf(signature)?.isInBlock);
const expected = new Map<string, bigint>();
// Each account starts from `gift`. An amount of 5 with a fee of 2 takes 7 from the sender and
// gives the recipient 5.
for (const { sender, recipient, amount, fee } of taken) {
  const change = (address: string, by: bigint) => expected.set(address, (expected.get(address) ?? gift) + by);
  change(sender, -BigInt(amount) - BigInt(fee));
  change(recipient, BigInt(amount));
}
const refused = answered.filter(({ refusal }) => refusal);
/**
 * Of 100 answers with 3 refusals, 97 must be in blocks; if only 95 are, 2 are lost. A transfer
 * that was made twice shows up in `balances`.
 */
const wrong = {
  refused: refused.length,
  lost: answered.length - refused.length - taken.filter(({ milliseconds }) => milliseconds).length,
  balances: [...expected].filter(([address, amount]) => ledger.balance(address, asset) !== amount).length,
};
await operator.stop();
rmSync(data, { recursive: true });

const times = answered.map(({ milliseconds }) => milliseconds!).sort((a, b) => a - b);
const [median, slow] = [0.5, 0.99].map((part) => times[Math.floor(part * times.length)].toFixed(0));
console.log(`${answered.length} of ${sent.length} transfers were answered in ${duration.toFixed(1)} s.`);
console.log(`Answers took ${median} ms, 1 % over ${slow} ms.`);
console.log(`The machine: ${availableParallelism()} cores, load ${loadavg()[0].toFixed(1)}.`);
console.log(
  `Refused ${wrong.refused} (${refused[0]?.refusal ?? 'none'}), lost ${wrong.lost}, wrong balances ${wrong.balances}.`,
);
if (Object.values(wrong).some(Boolean)) process.exitCode = 1;
