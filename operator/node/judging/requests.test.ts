/*
 * Compares what the wallet shows for a request with what the chain then does to the sender's
 * holdings. Random play makes transactions of the asked types, `movementsOf` reads the movements
 * from their JSON, and a block then tries them. The holdings before, changed by the shown
 * movements and the fee, must equal the holdings after. So the movements and the first holdings
 * have to be read before the block changes the state.
 */
import '@angular/localize/init';
import { readFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { ChainServiceLoader } from '#chains/chain-service-loader';
import { GENESIS_READER } from '#chains/internal/internal-chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { movementsOf } from '#pages/wallet/dapp-requests/movements';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { rootInjector } from '#wallet/testing/root-injector';
import { SeededRandom } from '../testing/seeded-random';
import { RandomPlay } from './random-play';
import { attempts } from './attempts';

/** The transaction types, besides transfers, that other apps can ask the wallet to sign. */
const asked = [
  'TO_EXCHANGE_ANY',
  'BE_EXCHANGE_ANY',
  'TO_EXCHANGE_ANY_MULTI',
  'BE_EXCHANGE_ANY_MULTI',
  'ISSUE_ENTITY',
  'ISSUE_ENTITY_MULTI',
  'ISSUE_ENTITY_FACTORY_V1',
  'GIFT_ANY',
  'GRAB_ANY',
] as const;

/**
 * `path` must begin with a slash. The file is found from the working directory, which must
 * therefore contain `src`.
 */
const readGenesis = async (path: string) => JSON.parse(await readFile(`src${path}`, 'utf8'));
const services = rootInjector(
  { provide: Environment, useValue: new AppEnvironment('test') },
  { provide: GENESIS_READER, useValue: readGenesis },
).get(ChainServiceLoader);

it.each([
  ['general', CHAIN_NAME.Caltris],
  ['homeChain', CHAIN_NAME.Ravelin],
] as const)('the wallet shows what a request really moves on a %s chain', async (generation, name) => {
  const play = await RandomPlay.start(generation, new SeededRandom(9));
  const { magic, assetType } = play.chain.node.config;
  // Reduces each key to its last word without the magic, as the wallet shows it: a key that ends
  // in ` ${magic}/GOLD` becomes `GOLD`.
  const holdingsOf = (address: string) => {
    const owned = [...play.owned()].filter(([, [owner]]) => owner === address);
    return new Map(
      owned.map(([key, [, amount]]) => [key.split(' ').at(-1)!.replace(`${magic}/`, ''), amount]),
    );
  };
  const fee = 10_000_000n;
  const taken = new Set<string>();
  for (let n = 0; n < 250; n++) {
    const key = asked[n % asked.length]!;
    const made = await make(play, key, String(fee)).catch(() => undefined); // nothing is there to be answered yet
    if (!made) continue;
    const { gives, gets } = await movementsOf(services.get(name), made.toJSON());
    const expected = holdingsOf(made.senderId);
    if (!(await play.tryInBlock(made))) continue;
    taken.add(key);

    const add = (shown: string, units = 1n) => {
      const symbol = shown.replace(/^[\w ]+: /, ''); // without the kind of the holding
      expected.set(symbol, (expected.get(symbol) ?? 0n) + units);
    };
    add(assetType, -fee);
    // The default is needed before the minus sign: a negated `undefined` is NaN, which cannot be
    // added to a bigint.
    for (const { symbol, units = 1n } of gives) add(symbol, -units);
    for (const { symbol, units } of gets) add(symbol, units);
    const after = holdingsOf(made.senderId);
    // A holding that is used up may have no entry afterwards, so a missing one counts as 0.
    for (const [symbol, amount] of expected) expect(after.get(symbol) ?? 0n, `${key} ${symbol}`).toBe(amount);
  }
  // Each type gets 27 or 28 of the 250 tries. Without this line, a type that no block accepted
  // would pass unchecked.
  expect([...taken].sort()).toEqual([...asked].sort());
});

async function make(play: RandomPlay, key: (typeof asked)[number], fee: string): Promise<Transaction> {
  const { record, to: recipientId, by = play.anybody() } = await attempts[key](play);
  const effectiveBlockHeight = play.chain.node.height + 1_000;
  return play.chain.create(play.nameOf(by), key, record, { recipientId, fee, effectiveBlockHeight });
}
