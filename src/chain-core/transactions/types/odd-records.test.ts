/*
 * Puts odd values, one at a time, in place of the members of valid sample records, and tries to
 * create a transaction from each changed record. A refusal must be an `Exception` with a code. A
 * transaction that is created must keep its bytes on the way through JSON and pass the body checks
 * of its type again. Failures are collected in `wrong`, so one run lists all of them.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { Exception } from '#toolkit/exceptions';
import type { Transaction } from '../../model/transactions/transaction';
import { goodTransactions } from '../testing/good-records';
import { chains, create, type Chain } from '../testing/sample-transactions';

const odd = [undefined, null, '', 'x', 0, 2 ** 40, {}, [null]];

type Path = readonly string[];

/** The paths of all members, at any depth. */
function* pathsIn(value: unknown, path: Path = []): Iterable<Path> {
  // The empty path is left out, so the record as a whole is never replaced.
  if (path.length) yield path;
  if (typeof value !== 'object' || value === null) return;
  // Indexes of arrays count as keys: `{ a: ['x'] }` gives the paths `a` and `a.0`.
  for (const [key, member] of Object.entries(value)) yield* pathsIn(member, [...path, key]);
}

/**
 * Copies only the objects along the path, so the sample stays as it was for the next value.
 */
function replace(value: unknown, [key, ...rest]: Path, member: unknown): unknown {
  if (key === undefined) return member;
  const copy = (Array.isArray(value) ? [...value] : { ...(value as object) }) as Record<string, unknown>;
  copy[key] = replace(copy[key], rest, member);
  return copy;
}

it.each(['general', 'homeChain'] as Chain[])(
  'any odd value in a record on a %s chain is refused with a code, or accepted by all receivers',
  async (chain) => {
    const { transaction: core } = chains[chain].orvaneCore;
    const wrong: string[] = [];
    /** The received transaction must have the same bytes, or its signature would be invalid. */
    async function receive(sent: Transaction, what: string): Promise<void> {
      const received = await core.recombineTransaction(JSON.parse(JSON.stringify(sent)));
      if (bytesToHex(received.getBytes()) !== bytesToHex(sent.getBytes())) wrong.push(`${what} changes`);
      const type = core.getTransactionFactoryFromType(received.type);
      await type.verifyTransactionBody(received, received.asset);
    }
    for (const [key, record, changes] of await goodTransactions(chain)) {
      // The unchanged record must work, or refusals of its variants would prove nothing.
      await create(key, record, changes);
      // Leaves out deeper paths, such as those into a list of transactions, which are checked like all others.
      const paths = [...pathsIn(record)].filter((path) => path.length < 3);
      for (const [path, member] of paths.flatMap((path) => odd.map((member) => [path, member] as const))) {
        const what = `${key} with ${path.join('.')} ${JSON.stringify(member)}`;
        const changed = replace(record, path, member) as object;
        // After a refusal the handler returns nothing, so `made` is undefined.
        const made = await create(key, changed, changes).catch((error: unknown) => {
          if (!(error instanceof Exception && error.CODE)) wrong.push(`${what}: ${String(error)}`);
        });
        if (!made) continue;
        await receive(made.transaction, what).catch((error: unknown) => {
          wrong.push(`${what} is created, and refused: ${String(error)}`);
        });
      }
    }
    expect(wrong).toEqual([]);
  },
  60_000,
);
