import type { OperatorChain } from '../chains/chain';
import type { Devices } from '../devices';
import { Market, marketRoutes } from '../market';
import { amount, demand, filled, get, post, type Route } from '../routes';
import type { Store } from '../store';
import { Counters } from './counters';
import { mintRoutes } from './mint';
import { OrderBook } from './order-book';
import { OrderDesk } from './order-desk';
import { PaymentSettings } from './payment-settings';
import { Promotion } from './promotion';
import { Quotes } from './quotes';
import { redemptionRoutes } from './redemption';
import { referralRoutes, Referrals } from './referrals';
import { swapRoutes } from './swap';
import { withdrawalRoutes, withdrawn } from './withdrawal';

export interface Payments {
  readonly routes: readonly Route[];
  /** Carries out the next steps of all orders. To be called regularly. */
  advance(): Promise<void>;
}

/** The operator's payment services, and the treasuries from which they pay. */
export async function openPayments(
  store: Store,
  chains: readonly OperatorChain[],
  devices: Devices,
): Promise<Payments> {
  for (const chain of chains) await fillTreasury(chain);
  const counters = new Counters(store);
  const referrals = new Referrals(store, devices);
  const book = new OrderBook(store, chains, counters, (order) => referrals.reward(order));
  const desk = new OrderDesk(book, devices, chains);
  const settings = new PaymentSettings(store);
  const promotion = new Promotion(store);
  const quotes = new Quotes(store);
  const market = new Market(store);

  return {
    advance: () => book.advance(),
    routes: [
      ...mintRoutes(desk, settings, promotion, counters, quotes),
      ...redemptionRoutes(desk, settings),
      ...swapRoutes({ desk, market, counters, quotes }),
      ...marketRoutes(market),
      ...referralRoutes(referrals, devices, (code) => withdrawn(book, code)),
      ...withdrawalRoutes(desk, referrals),
      ...treasuryRoutes(chains, settings),
    ],
  };
}

/**
 * Fills an empty treasury: with a hundred thousand times the faucet's gift, or a quarter of the supply if that is less.
 * Checks each asset, because an earlier start may have been stopped between two assets.
 */
async function fillTreasury(chain: OperatorChain): Promise<void> {
  for (const { asset, gift } of chain.coins) {
    if (chain.ledger.balance(chain.treasury, asset) > 0n) continue;
    const [wanted, quarter] = [gift * 100_000n, chain.ledger.total(asset) / 4n];
    await chain.send(chain.treasury, { asset, amount: wanted < quarter ? wanted : quarter });
  }
}

/** Routes for the operator's own page. */
function treasuryRoutes(chains: readonly OperatorChain[], settings: PaymentSettings): Route[] {
  return [
    get('/desk/payments', {}, () => ({
      settings: settings.terms,
      pools: chains.flatMap(({ name, ledger, treasury, coins }) =>
        coins.map(({ symbol, asset, decimals }) => ({
          chain: name,
          asset: symbol,
          decimals,
          balance: String(ledger.balance(treasury, asset)),
        })),
      ),
    })),
    { method: 'POST', path: '/desk/payments', answer: (values) => settings.change(values) },
    // Sets the treasury's balance of a coin, apart from fees. With too little, payouts fail.
    post('/desk/pool', { chain: filled, asset: filled, amount }, async (wanted) => {
      const chain = chains.find(({ name }) => name === wanted.chain);
      const coin = chain?.coins.find(({ symbol }) => symbol === wanted.asset);
      demand(chain && coin, `No pool of ${wanted.asset} on ${wanted.chain}`);
      const { asset } = coin;
      const missing = wanted.amount - chain.ledger.balance(chain.treasury, asset);
      if (missing > 0n) await chain.send(chain.treasury, { asset, amount: missing });
      if (missing < 0n) {
        const back = { asset, amount: -missing };
        const { transaction } = await chain.signPayout(chain.ledger.bank, back, `pool ${Date.now()}`);
        await chain.broadcast(transaction, Date.now());
      }
    }),
  ];
}
