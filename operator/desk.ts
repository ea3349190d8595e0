import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { OperatorChain } from './chains/chain';
import type { Faucet } from './faucet';
import { Bare, demand, filled, get, post, type Route } from './routes';
import type { Switches } from './switches';

/**
 * Routes of the operator's own page: the chains' state, a faucet, and the switches that apply to all clients. Only
 * tests use the routes that hold back transactions.
 */
export function deskRoutes(
  chains: readonly OperatorChain[],
  faucet: Faucet,
  common: { switches: Switches },
): Route[] {
  return [
    get('/', {}, async () => new Bare(await readFile(join(import.meta.dirname, 'desk.html'), 'utf8'))),
    get('/desk/state', {}, () => ({
      chains: chains.map(({ name, ledger }) => ({ name, ...ledger.lastBlock, transactions: ledger.size })),
      switches: common.switches,
    })),
    post('/desk/gift', { address: filled }, async ({ address }) => {
      const given = await faucet.give(address);
      demand(given.length > 0, `No chain has an address such as ${address}`);
      return given;
    }),
    post('/desk/hold', { address: filled }, holdBack(chains, 'add')),
    post('/desk/release', { address: filled }, holdBack(chains, 'delete')),
    {
      method: 'POST',
      path: '/desk/switches',
      answer: (switches) => (common.switches = switches),
    },
  ];
}

/** Keeps an address's transactions out of the operator's blocks ('add'), or lets them in again ('delete'). */
const holdBack =
  (chains: readonly OperatorChain[], change: 'add' | 'delete') =>
  ({ address }: { readonly address: string }) => {
    for (const chain of chains) chain.ledger.heldBack[change](chain.addressOf(address) ?? '');
  };
