import { readdir } from 'node:fs/promises';
import type { BenchRow } from './bench/bench-row';
import { command } from './command';

const ROUND_MS = 250;
const ROUNDS = 7;

/** Repeats the call for at least `ROUND_MS` milliseconds, and returns the average microseconds per call. */
async function timeRound(call: () => unknown, undo?: () => unknown): Promise<number> {
  let calls = 0;
  if (undo) {
    let spent = 0;
    for (; spent < ROUND_MS; calls++) {
      const begun = performance.now();
      await call();
      spent += performance.now() - begun;
      await undo();
    }
    return (spent * 1000) / calls;
  }
  const started = performance.now();
  let passed = 0;
  while (passed < ROUND_MS) {
    const result = call();
    if (result instanceof Promise) await result;
    calls++;
    // Reading the clock takes as long as a fast call, so read it rarely.
    if (calls < 16 || calls % 64 === 0) passed = performance.now() - started;
  }
  return (passed * 1000) / calls;
}

async function measure(row: BenchRow): Promise<{ ours: number; bare: number }> {
  const times: { ours: number[]; bare: number[] } = { ours: [], bare: [] };
  await timeRound(row.ours, row.undo);
  await timeRound(row.bare);
  // Alternates between the two, so that other load on the machine affects both.
  for (let round = 0; round < ROUNDS; round++) {
    times.ours.push(await timeRound(row.ours, row.undo));
    times.bare.push(await timeRound(row.bare));
  }
  return { ours: Math.min(...times.ours), bare: Math.min(...times.bare) };
}

interface BenchFile {
  readonly rows: readonly BenchRow[];
  /** Stops everything that the rows have started. */
  readonly close?: () => Promise<void>;
}

/** Measures and prints all rows of a file. The process fails if a row's ratio is above its `atMost`. */
async function run(file: string): Promise<void> {
  const { rows, close } = (await import(`./bench/${file}`)) as BenchFile;
  console.log(`\n${file.replace(/\.ts$/, '')}`);
  for (const row of rows) {
    const { ours, bare } = await measure(row);
    const ratio = ours / bare;
    const tooSlow = row.atMost !== undefined && ratio > row.atMost;
    if (tooSlow) process.exitCode = 1;
    const limit = row.atMost === undefined ? '' : ` (at most ${row.atMost})`;
    const figures = `${ours.toFixed(2).padStart(10)} µs ${bare.toFixed(2).padStart(10)} µs`;
    console.log(
      `  ${row.name.padEnd(52)} ${figures} ${ratio.toFixed(2).padStart(7)}×${limit}${tooSlow ? '  TOO SLOW' : ''}`,
    );
  }
  await close?.();
}

const wanted = process.argv[2] ?? '';
const names = (await readdir('tools/bench')).filter((name) => name !== 'bench-row.ts').sort();
const files = names.filter((name) => name.includes(wanted));
if (files.length === 1) await run(files[0]!);
// Each file in a separate process, because functions get slower after calls with many kinds of arguments.
else
  for (const file of files) await command(`tsx tools/bench.ts ${file}`).catch(() => (process.exitCode = 1));
