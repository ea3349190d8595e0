/*
 * Makes the records of exchange transactions, which come in pairs: a `TO_` entry offers a random
 * amount or thing, and its `BE_` entry answers an offer that the chain has accepted before. The
 * answers get their offer and sender from `accepting`. When that sender `by` equals `to`, the
 * account that made the offer, the answer takes the offer back, and a payment stated in it becomes
 * '0'. Nothing is stored here: offers and ownership are read from the play each time.
 */
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { Item } from '#chain-core/transactions/types/holdings';
import type { RandomPlay } from './random-play';
import type { Attempt } from './attempts';

/**
 * Because `offers` is a record over these keys, an exchange type without an entry there does not
 * compile.
 */
type OfferKey = Extract<TransactionTypeKey, `${'TO' | 'BE'}_EXCHANGE_${string}`>;

/**
 * The same rate stands in `exchangeRate` below and in `atRate`. All three must change together, or
 * answers no longer pay what the offers ask.
 */
const ratio = { toExchangeAssetWeight: '2', beExchangeAssetWeight: '3' };

/** Random offers of one thing for another, and transactions that accept offers or take them back. */
export const offers: Readonly<Record<OfferKey, Attempt>> = {
  TO_EXCHANGE_ASSET(play) {
    // Only the type of `coins` gets into the record, since `named` leaves out amounts. The price
    // follows from the rate.
    const [gold, coins] = amounts(play);
    const exchangeRate = { prevWeight: '2', nextWeight: '3' };
    return { record: { ...named(gold, coins), toExchangeNumber: gold.amount, exchangeRate } };
  },
  async BE_EXCHANGE_ASSET(play) {
    const { record, to, by, transactionSignature } = await accepting(play, 'TO_EXCHANGE_ASSET');
    const { toExchangeNumber } = record;
    // Taking 5 costs 8 at this rate, and taking the offer back costs nothing.
    const beExchangeNumber = by === to ? '0' : atRate(toExchangeNumber);
    return {
      record: { transactionSignature, toExchangeNumber, beExchangeNumber, exchangeAsset: record },
      to,
      by,
    };
  },

  TO_EXCHANGE_SPECIAL_ASSET(play) {
    const { item, by } = play.thing();
    const [, coins] = amounts(play);
    const special = { exchangeNumber: '70', exchangeAssetType: item.parentAssetType - 1 };
    // With direction 0 the thing is offered, so its owner must send the offer. With direction 1
    // the thing is wanted, and without `by` the caller picks a random player as the sender.
    return play.random.below(2)
      ? { record: { ...named(item, coins), ...special, exchangeDirection: 0 }, by }
      : { record: { ...named(coins, item), ...special, exchangeDirection: 1 } };
  },
  async BE_EXCHANGE_SPECIAL_ASSET(play) {
    const { record, to, by, transactionSignature } = await accepting(play, 'TO_EXCHANGE_SPECIAL_ASSET');
    return { record: { transactionSignature, exchangeSpecialAsset: record }, to, by };
  },

  TO_EXCHANGE_ANY(play) {
    const { offered, wanted, by } = sides(play);
    // Both sides lie flat in one record and share the name `taxInformation`. Without this removal,
    // the wanted side would overwrite the tax information of the offered thing.
    const { taxInformation: _, ...side } = wantedSide(wanted);
    // Between two amounts the ratio sets the price, so the fixed price is unset. Otherwise this is
    // `false`, and spreading it changes nothing.
    const rate = isRated(offered, wanted) && { beExchangeAssetPrealnum: undefined };
    return { record: { cipherPublicKeys: [], ...offeredSide(offered, wanted), ...side, ...rate }, by };
  },
  async BE_EXCHANGE_ANY(play) {
    const { record, to, by, transactionSignature, tax } = await accepting(play, 'TO_EXCHANGE_ANY');
    // The default applies only to a rated offer, which has no price of its own: 100 offered then
    // costs 150.
    const { toExchangeAssetPrealnum, beExchangeAssetPrealnum: price = atRate(toExchangeAssetPrealnum) } =
      record;
    const paid = { beExchangeAssetPrealnum: by === to ? '0' : price, taxInformation: tax };
    return {
      record: { transactionSignature, toExchangeAssetPrealnum, ...paid, exchangeAny: record },
      to,
      by,
    };
  },

  TO_EXCHANGE_ANY_MULTI(play) {
    const { offered, wanted, by } = sides(play);
    // Without `by`, as when gold is offered, `others` finds nothing and the list has one entry.
    const all = [offered, ...others(play, by)];
    const toExchangeAssets = all.map((item) => offeredSide(item, wanted));
    const price = all.every((item) => isRated(item, wanted)) && { beExchangeAssetPrealnum: undefined };
    const beExchangeAsset = { ...wantedSide(wanted), ...price };
    return { record: { cipherPublicKeys: [], toExchangeAssets, beExchangeAsset }, by };
  },
  /** Accepts some or all of the offered things. */
  async BE_EXCHANGE_ANY_MULTI(play) {
    const { record, to, by, transactionSignature } = await accepting(play, 'TO_EXCHANGE_ANY_MULTI');
    const { toExchangeAssets: all, beExchangeAsset } = record;
    // The slice runs to the end of the list, so at least the last thing remains. Of two things,
    // start 0 takes both and start 1 only the second.
    const toExchangeAssets = all.slice(play.random.below(all.length));
    const rated = toExchangeAssets.find((side) => side['assetExchangeWeightRatio']);
    // A rated side of 100 gives a minimum of 150. Without a rated side the minimum is 1.
    const least = BigInt(rated ? atRate(rated['toExchangeAssetPrealnum']) : 1);
    // A rated offer has no fixed price, so 0 stands in and the minimum wins. With a fixed price of
    // 70 and no rate, 70 wins over 1.
    const price = BigInt(beExchangeAsset['beExchangeAssetPrealnum'] ?? 0);
    const payment = {
      ...beExchangeAsset,
      beExchangeAssetPrealnum: by === to ? '0' : String(price > least ? price : least),
    };
    return { record: { transactionSignature, toExchangeAssets, beExchangeAsset: payment }, to, by };
  },

  TO_EXCHANGE_ANY_MULTI_ALL(play) {
    const { offered, wanted, by } = sides(play);
    // No wanted item is passed, so these sides carry no ratio and the wanted side keeps its fixed
    // amount.
    const toExchangeAssets = [offered, ...others(play, by)].map((item) => offeredSide(item));
    return { record: { cipherPublicKeys: [], toExchangeAssets, beExchangeAssets: [wantedSide(wanted)] }, by };
  },
  async BE_EXCHANGE_ANY_MULTI_ALL(play) {
    const { record, to, by, transactionSignature } = await accepting(play, 'TO_EXCHANGE_ANY_MULTI_ALL');
    const { toExchangeAssets, beExchangeAssets: all } = record;
    // An acceptance pays each side exactly as asked.
    const beExchangeAssets = all.map((side) =>
      by === to ? { ...side, beExchangeAssetPrealnum: '0' } : side,
    );
    return { record: { transactionSignature, toExchangeAssets, beExchangeAssets }, to, by };
  },
};

type Side = Readonly<Record<string, string>>;
/**
 * The places where offers name what they want: a type beside the other fields, one side, or a list
 * of sides. In the records made by `named`, `beExchangeAsset` is a plain string despite its type
 * here.
 */
interface Wanted {
  readonly beExchangeAssetType?: string;
  readonly beExchangeAsset?: Side;
  readonly beExchangeAssets?: readonly Side[];
}

/**
 * Chooses an offer, and an account to accept it: if the offer asks for an indivisible thing, the owner of that thing.
 * One time in five, the account that made the offer takes it back.
 */
async function accepting<Key extends OfferKey>(play: RandomPlay, key: Key) {
  // Fails while no offer of this type has been accepted. `run` in the play then draws another
  // transaction.
  const { record, senderId: to, signatures } = await play.earlier(key);
  const { beExchangeAssetType, beExchangeAsset, beExchangeAssets } = record as Wanted;
  const [side] = [beExchangeAssets ?? beExchangeAsset ?? []].flat();
  // A side names its type itself, and a flat record has it in `beExchangeAssetType`. For a plain
  // string both lookups give undefined, so the string itself is the id.
  const id = side?.['beExchangeAssetType'] ?? beExchangeAssetType ?? beExchangeAsset;
  const wanted = play.things().find(({ item }) => item.assetType === id);
  // Coins and gold match no thing, so anybody may accept. That random player, or the owner of the
  // wanted thing, can also be `to`, which makes the answer a withdrawal as well.
  const by = play.random.below(5) ? (wanted?.by ?? play.anybody()) : to;
  const { transactionSignature } = signatures;
  return { record, to, by, transactionSignature, tax: wanted?.item.taxInformation };
}

/** An amount of gold and one of coins, in either order. */
function amounts({ random, source, chain, amount }: RandomPlay): [Item, Item] {
  const { ASSETS: parentAssetType } = PARENT_ASSET_TYPE;
  const [first, second] = random.pick([
    ['GOLD', chain.node.config.assetType],
    [chain.node.config.assetType, 'GOLD'],
  ]);
  const one = { ...source, parentAssetType, assetType: first, amount: amount() };
  // The first amount varies with each call, while the second is fixed at 70 and serves as the
  // price where an offer states one.
  return [one, { ...one, assetType: second, amount: '70' }];
}

/** Chooses what to offer and what to ask for it: a thing or an amount each. `by` is the owner of an offered thing. */
function sides(play: RandomPlay): { offered: Item; wanted: Item; by?: string } {
  const [gold, coins] = amounts(play);
  // The two draws are independent, so an offer can ask for the very thing it offers, or for
  // another one of the same owner.
  const [first, second] = [play.thing(), play.thing()];
  return play.random.pick([
    { offered: gold, wanted: coins },
    { offered: gold, wanted: second.item },
    { offered: first.item, wanted: coins, by: first.by },
    { offered: first.item, wanted: second.item, by: first.by },
  ]);
}

/** Returns something indivisible that the account owns, or often nothing. */
function others(play: RandomPlay, owner?: string): Item[] {
  // An undefined owner matches no thing. The choice can fall on the thing already offered, so a
  // list may hold it twice.
  const own = play.things().filter(({ by }) => by === owner);
  return own.length && play.random.below(2) ? [play.random.pick(own).item] : [];
}

/**
 * An indivisible thing on either side rules out a rate, and the price is then a fixed amount.
 */
function isRated(...items: readonly Item[]): boolean {
  return items.every(({ parentAssetType }) => parentAssetType === PARENT_ASSET_TYPE.ASSETS);
}

/** @param wanted what the offer asks for. Without it, amounts get no exchange rate. */
function offeredSide(item: Item, wanted?: Item) {
  return {
    toExchangeSource: item.sourceChainMagic,
    toExchangeChainName: item.sourceChainName,
    toExchangeParentAssetType: item.parentAssetType,
    toExchangeAssetType: item.assetType,
    toExchangeAssetPrealnum: item.amount,
    taxInformation: item.taxInformation,
    assetExchangeWeightRatio: wanted && isRated(item, wanted) ? ratio : undefined,
  };
}

function wantedSide(item: Item) {
  return {
    beExchangeSource: item.sourceChainMagic,
    beExchangeChainName: item.sourceChainName,
    beExchangeParentAssetType: item.parentAssetType,
    beExchangeAssetType: item.assetType,
    beExchangeAssetPrealnum: item.amount,
    taxInformation: item.taxInformation,
  };
}

/** The two assets of an offer, without their amounts, under the names that older transaction types use. */
function named(offered: Item, wanted: Item) {
  // Callers add the amounts themselves, as `toExchangeNumber` or `exchangeNumber`.
  return {
    cipherPublicKeys: [],
    toExchangeSource: offered.sourceChainMagic,
    toExchangeChainName: offered.sourceChainName,
    toExchangeAsset: offered.assetType,
    beExchangeSource: wanted.sourceChainMagic,
    beExchangeChainName: wanted.sourceChainName,
    beExchangeAsset: wanted.assetType,
  };
}

/** The price of an amount at the rate of two for three, rounded up. */
function atRate(taken: string): string {
  // Division of bigints drops the remainder, so adding 1 first rounds up: 5 gives 16 / 2 = 8, and
  // 100 gives 301 / 2 = 150.
  return String((BigInt(taken) * 3n + 1n) / 2n);
}
