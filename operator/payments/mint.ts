/*
 * Answers the wallet's requests about deposits and turns a signed deposit into an order with up to
 * three payouts. The current rule is sent to a device and remembered as its quote; when the
 * deposit arrives, the agreement compares that quote with the price of the moment before it works
 * out the amounts. The minted amount goes back as a change to a counter, which the order book adds
 * when it stores the order. That same counter selects the promotion's rule, so accepted mints can
 * change the price of later ones.
 */
import { isDeepStrictEqual } from 'node:util';
import { ExternalChainName, InternalChainName } from '#chains/vocabulary/chain-names';
import { fromBaseUnits } from '#toolkit/exact-numbers';
import type { Coin, OperatorChain } from '../chains/chain';
import { demand, filled, get, post, read, record, type Route } from '../routes';
import type { Counters } from './counters';
import type { Order } from './order-book';
import { convert, demandRange, ownerKey, type Agreement, type OrderDesk } from './order-desk';
import { OPERATOR_DECIMALS, type PaymentSettings } from './payment-settings';
import type { Promotion } from './promotion';
import { outdated, type Quotes } from './quotes';

/**
 * The promotion's reward is paid on this chain, whichever chain receives the ZUSK.
 */
const HOME = InternalChainName.RAVELIN;
const ZUSK = 'ZUSK';

/** The counter of all minted ZUSK, on which the promotion's tier depends. */
const MINTED = 'minted';

/** A token deposited on an outside chain becomes ZUSK on an internal one, with a gift and the promotion's reward. */
export function mintRoutes(
  desk: OrderDesk,
  settings: PaymentSettings,
  promotion: Promotion,
  counters: Counters,
  quotes: Quotes,
): Route[] {
  // An outside chain that the order book does not have throws here, while the routes are built,
  // and not at the first request.
  const outside = Object.values(ExternalChainName).map((name) => desk.book.chain(name));
  const currentRule = (now: number) =>
    promotion.current(now, Number(fromBaseUnits(counters.get(MINTED), OPERATOR_DECIMALS)));
  // Both the remembered quote and the price at the time of the order come from here, so that the
  // two have the same fields and can be compared.
  const priceOf = (now: number) => ({
    ...currentRule(now).depositFactor,
    gift: settings.units('mintGift'),
  });

  // The desk calls the inner function after it has checked the payer and the recipient. A throw
  // leaves no order behind, and the payment is not broadcast.
  const agreement =
    (chainName: string, address: string, now: number): Agreement =>
    ({ device, chain, coin, transfer: { amount } }) => {
      demand(outside.includes(chain) && coin.contract, `${coin.symbol} is not taken for a mint`);
      demandRange(amount, coin, settings.units('mintMinimum'), settings.units('mintMaximum'));
      const price = priceOf(now);
      // A device without a quote gets the current price. The comparison goes by content because
      // each call of `priceOf` makes a new object. As the gift is part of it, a changed gift also
      // makes a quote outdated.
      if (!isDeepStrictEqual(quotes.latest(device, 'mint') ?? price, price)) throw outdated();
      const [{ symbol: mainAsset }] = desk.book.chain(chainName).coins;
      const [{ symbol: homeAsset }] = desk.book.chain(HOME).coins;
      const zusk = desk.payout(chainName, address, ZUSK);
      const gift = desk.payout(chainName, address, mainAsset);
      // The same address must be valid on the home chain too, even if the reward comes to zero,
      // because `payout` throws otherwise.
      const reward = desk.payout(HOME, address, homeAsset);
      const rewarded = convert(amount, coin, price.mainRewardFactor, reward.coin);
      // On the home chain, the gift and the reward are in the same coin.
      const isHome = chainName === HOME;
      // For example, 2000000 units of a token with 6 decimals at a rate of 1.5 become 300000000
      // units of a coin with 8 decimals. Fractions of a unit are dropped.
      const minted = convert(amount, coin, price.zuskRewardFactor, zusk.coin);
      // On the home chain, a gift of 10 units and a reward of 5 make one payout of 15, and the
      // reward's own leg becomes zero. The filter below removes such empty legs, so that no
      // transaction is signed for them.
      const payouts = [
        zusk.leg(minted),
        gift.leg(BigInt(price.gift) + (isHome ? rewarded : 0n)),
        reward.leg(isHome ? 0n : rewarded),
      ];
      return {
        payouts: payouts.filter((payout) => payout.amount !== '0'),
        terms: {},
        changes: { [MINTED]: String(minted) },
        worth: String(minted),
      };
    };

  const poolOf = (chain: OperatorChain, coins: readonly Coin[]) =>
    coins.map(({ symbol, asset, decimals }) => ({
      address: chain.treasury,
      balance: String(chain.ledger.balance(chain.treasury, asset)),
      assetType: symbol,
      decimal: decimals,
    }));
  // The agreement has the same condition, so the tokens listed for a deposit are those it takes.
  const tokensOf = ({ coins }: OperatorChain) => coins.filter(({ contract }) => contract);

  return [
    get('/payment/recharge/support', {}, (_, context) => {
      desk.devices.of(context);
      const support = outside.map((chain) => {
        const depositInfo = tokensOf(chain).map(({ symbol, contract }) => [
          symbol,
          { contract, assetType: symbol, icon: '', depositAddress: [chain.treasury] },
        ]);
        return [chain.name, { depositInfo: Object.fromEntries(depositInfo) }];
      });
      return {
        depositSupport: Object.fromEntries(support),
        depositLimit: { min: settings.units('mintMinimum'), max: settings.units('mintMaximum') },
      };
    }),
    get('/payment/recharge/rule', {}, (_, context) => {
      desk.devices.of(context);
      return { ...promotion.rule, giftMainAsset: settings.units('mintGift') };
    }),
    get('/payment/recharge/currentrule', {}, (_, context) => {
      // The remembered price includes the gift, which the answer below leaves out.
      quotes.remember(desk.devices.of(context), 'mint', priceOf(context.now));
      const { depositId, depositFactor } = currentRule(context.now);
      return { depositId, depositFactor };
    }),
    get('/payment/recharge/contractPoolInfo', { internalChainName: filled }, (args, context) => {
      desk.devices.of(context);
      const inside = desk.book.chain(args.internalChainName);
      const pools = outside.map((chain) => [chain.name.toLowerCase(), poolOf(chain, tokensOf(chain))]);
      return { ...Object.fromEntries(pools), lsk: poolOf(inside, inside.coins) };
    }),
    get('/payment/recharge/statInfo', { walletAddress: filled, walletChain: filled }, (args, context) => {
      const address = desk.book.chain(args.walletChain).addressOf(args.walletAddress) ?? '';
      desk.devices.demandAddress(context, address);
      // Orders belong to the address that paid, so `walletChain` is the chain of the deposit, not
      // the one that received the ZUSK.
      return statisticsOf(desk.book.ofOwner('recharge', ownerKey(args.walletChain, address)));
    }),
    post('/payment/recharge', { fromTrJson: record, toTrInfo: record }, async (args, context) => {
      const { chainName, address } = read(args.toTrInfo, { chainName: filled, address: filled });
      // A repeated request for a known payment does not reach the agreement, so it still succeeds
      // after the price has changed.
      await desk.accept('recharge', args, context, agreement(chainName, address, context.now));
      return true;
    }),
    ...desk.routes(
      'recharge',
      { chain: 'walletChain', address: 'walletAddress' },
      { retryExternalOnChain: 'paymentFailed', retryInteranlOnChain: 'payoutFailed' },
    ),
  ];
}

/** The sums of the orders' payments and payouts, also of failed orders, with the operator's decimals. */
function statisticsOf(orders: readonly Order[]) {
  const sums = (legs: readonly { asset: string; amount: string; decimals: number }[]) => {
    const totals: Record<string, string> = {};
    for (const { asset, amount, decimals } of legs) {
      // Legs of one asset can have different decimals on different chains, so each is scaled
      // before it is added. It multiplies first to keep the digits: with 8 operator decimals,
      // 1500000 units at 6 decimals become 150000000.
      const units = (BigInt(amount) * 10n ** BigInt(OPERATOR_DECIMALS)) / 10n ** BigInt(decimals);
      totals[asset] = String(BigInt(totals[asset] ?? 0) + units);
    }
    return totals;
  };
  // Every state but 'done' counts as open, 'paymentFailed' included.
  const [done, open] = [true, false].map((isDone) =>
    orders.filter(({ state }) => (state === 'done') === isDone).flatMap(({ payouts }) => payouts),
  );
  return {
    coinInfo: sums(orders.map(({ payment }) => payment!)),
    postedRewardInfo: sums(done),
    toBePostedRewardInfo: sums(open),
  };
}
