/*
 * Checks the records of exchange offers and acceptances and refuses at the first broken rule
 * through ensure, so the order of statements decides which message a bad record gets. The
 * functions from exchange-sides turn the differently named fields of each record into offered and
 * wanted items, which the helpers at the end judge alike. The type passed in supplies the
 * validators, the record name for messages and the generation, by which rules and their order
 * vary. The sets of items already seen are local to a call.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import {
  EXCHANGE_DIRECTION,
  type AssetExchangeWeightRatioModel,
  type BeExchangeAssetModel,
  type ToExchangeAnyModel,
} from '#chain-core/model/transactions/exchange-models';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import { multiplyByFraction } from '#toolkit/exact-numbers';
import { checkNotZero } from './body-checks';
import {
  isAsset,
  sidesOfAssetOffer,
  sidesOfMulti,
  sidesOfMultiAll,
  sidesOfOffer,
  specialItems,
  type AssetOffer,
  type SeveralForOne,
  type SeveralForSeveral,
  type Sides,
  type SpecialOffer,
} from './exchange-sides';
import { holdingKinds, isZero, type Item } from './holdings';
import type { TransactionTypeBase } from './type-base';
import type { TransactionBody } from './type-rules';

/** The field names of both sides, in offers of any kind of item. */
const offeredNames = {
  parentAssetType: 'toExchangeParentAssetType',
  chainName: 'toExchangeChainName',
  assetType: 'toExchangeAssetType',
  amount: 'toExchangeAssetPrealnum',
};
/**
 * Has the same keys as offeredNames, so that checkEntry can report on either side; a key added to
 * one object is needed in the other.
 */
const wantedNames = {
  parentAssetType: 'beExchangeParentAssetType',
  chainName: 'beExchangeChainName',
  assetType: 'beExchangeAssetType',
  amount: 'beExchangeAssetPrealnum',
};

// Acceptances

export function verifyOfferSignature(
  type: TransactionTypeBase,
  acceptance: { readonly transactionSignature: string },
  body: TransactionBody,
): void {
  // The form is checked before the comparison with storage, so a malformed signature is reported
  // as invalid and not as a mismatch.
  const { isValidSignature } = type.baseHelper;
  type.checkField(acceptance.transactionSignature, isValidSignature, 'transactionSignature', type.recordName);
  type.verifyStorageValue(body, acceptance, type.recordName);
}

/**
 * Compares as BigInt, because as strings "9" would rank above "10", and as numbers large amounts
 * would lose digits. Equal amounts pass; 11 against 10 is refused. Both strings must already be
 * valid numbers, since BigInt throws its own error on other text.
 */
export function checkAtMost(amount: string, most: string, prop: string, target: string): void {
  ensure(BigInt(amount) <= BigInt(most), 'PROP_SHOULD_LTE_FIELD', {
    prop: `${prop} ${amount}`,
    field: most,
    target,
  });
}

/**
 * Refuses a payment of 0, and one below the price at the offer's rate, rounded to the nearest unit. An account that
 * takes back its own offer must pay 0.
 */
export function checkPayment(
  { toExchangeNumber: taken, beExchangeNumber: paid, exchangeAsset }: JsonOf<BeExchangeAssetModel>,
  { senderId, recipientId }: TransactionBody,
  target: string,
): void {
  const prop = `beExchangeNumber ${paid}`;
  // Returns before the rate is used, so for the account's own offer the price plays no part.
  if (senderId === recipientId)
    return ensure(isZero(paid), 'PROP_SHOULD_EQ_FIELD', { prop, field: '0', target });
  // Needed besides the rate, because a small amount can round to a price of 0: one unit at a rate
  // of 1/3 would otherwise be free.
  checkNotZero(paid, prop, target);
  // The price is the amount taken times nextWeight over prevWeight. At 2 over 3, ten units cost
  // 6⅔, so at least 7 must be paid; five cost 3⅓, and 3 is enough. Paying more is allowed.
  const { nextWeight: numerator, prevWeight: denominator } = exchangeAsset.exchangeRate;
  const least = multiplyByFraction(taken, { numerator, denominator }, 'round');
  ensure(BigInt(paid) >= least, 'PROP_SHOULD_GTE_FIELD', { prop, field: String(least), target });
}

// Offers of one item for another

export function verifyAssetOffer(type: TransactionTypeBase, offer: AssetOffer): void {
  // Fixed text instead of the record name, so messages read the same when the offer is checked as
  // part of an acceptance.
  const target = 'toExchangeAssetAsset';
  ensure(offer, 'PARAM_LOST', { param: 'toExchangeAsset' });
  const {
    offered: [offered],
    wanted: [wanted],
  } = sidesOfAssetOffer(offer);
  const { exchangeRate: rate } = offer;
  const isDunmore = type.generation === 'dunmore';
  type.checkCipherPublicKeys(offer.cipherPublicKeys, target);
  type.checkLocalItem(offered, target, { chainName: 'toExchangeChainName', assetType: 'toExchangeAsset' });
  type.checkLocalItem(wanted, target, { chainName: 'beExchangeChainName', assetType: 'beExchangeAsset' });
  checkNumber(type, offered.amount, 'toExchangeNumber', target);
  // Dunmore refuses an offer of 0, but not the copy of such an offer.
  if (!isDunmore) checkNotZero(offered.amount, 'toExchangeNumber', target);
  ensure(type.baseHelper.isValidRate(rate), 'PROP_IS_INVALID', {
    prop: `exchangeRate ${JSON.stringify(rate)}`,
    target,
  });
  // Only asset types are compared, so the same type from another chain is refused too, except on
  // Dunmore.
  ensure(isDunmore || offered.assetType !== wanted.assetType, 'SHOULD_NOT_BE', {
    to_compare_prop: `toExchangeAsset ${offered.assetType}`,
    to_target: 'toExchangeAsset',
    be_compare_prop: wanted.assetType,
  });
}

/**
 * Checks an offer of a special item for an asset, or the reverse; exchangeDirection tells which
 * field holds the item. There is one amount to check and no rate.
 */
export function verifySpecialOffer(type: TransactionTypeBase, offer: SpecialOffer): void {
  const target = 'toExchangeSpecialAssetAsset';
  const is = type.baseHelper;
  ensure(offer, 'PARAM_LOST', { param: 'toExchangeSpecialAsset' });
  const { cipherPublicKeys, exchangeAssetType, exchangeDirection, exchangeNumber } = offer;
  // Only the form of the keys is checked, so a repeated key passes here.
  ensure(is.isValidCipherPublicKeys(cipherPublicKeys), 'PROP_IS_INVALID', {
    prop: 'cipherPublicKeys',
    target,
  });
  type.checkChainName(offer.toExchangeChainName, 'toExchangeChainName', target);
  type.checkChainMagic(offer.toExchangeSource, 'toExchangeSource', target);
  type.checkChainName(offer.beExchangeChainName, 'beExchangeChainName', target);
  type.checkChainMagic(offer.beExchangeSource, 'beExchangeSource', target);
  // Must precede the lookup in specialItems, whose result is used below without a check for
  // undefined.
  ensure([0, 1, 2].includes(exchangeAssetType), 'PROP_IS_INVALID', { prop: exchangeAssetType, target });
  // Any value except ITEM_FOR_ASSET takes the reversed names below, so a direction such as 2 has
  // to be refused here.
  ensure([0, 1].includes(exchangeDirection), 'PROP_IS_REQUIRE', { prop: exchangeDirection, target });

  const names = ['toExchangeAsset', 'beExchangeAsset'] as const;
  // Picks field names, not values, so that messages name the field that was judged. For coins
  // offered for an entity, item is beExchangeAsset and asset is toExchangeAsset.
  const [item, asset] = exchangeDirection === EXCHANGE_DIRECTION.ITEM_FOR_ASSET ? names : names.toReversed();
  const { validator } = holdingKinds[specialItems[exchangeAssetType]]!;
  type.checkForm(offer[item], (id) => is[validator](id), item, target);
  type.checkForm(offer[asset], is.isValidAssetType, asset, target);
  type.checkField(exchangeNumber, is.isValidAssetNumber, 'beExchangeNumber', target);
  if (type.generation === 'dunmore') checkNotZero(exchangeNumber, 'exchangeNumber', target);
}

/**
 * What an offer must state depends on its items. Two assets need a rate and must have no price; as
 * soon as one side is a holding, a price is required and a rate refused.
 */
export function verifyAnyOffer(
  type: TransactionTypeBase,
  offer: JsonOf<ToExchangeAnyModel>,
  body: TransactionBody,
): void {
  const target = 'toExchangeAnyAsset';
  ensure(offer, 'PARAM_LOST', { param: 'toExchangeAny' });
  const {
    offered: [offered],
    wanted: [wanted],
  } = sidesOfOffer(offer);
  type.checkCipherPublicKeys(offer.cipherPublicKeys, target);
  type.checkParentAssetType(offered.parentAssetType, offeredNames.parentAssetType, target);
  type.checkParentAssetType(wanted.parentAssetType, wantedNames.parentAssetType, target);
  type.checkLocalItem(offered, target, offeredNames);
  type.checkLocalItem(wanted, target, wantedNames);
  checkNumber(type, offered.amount, offeredNames.amount, target);

  const [price, priceName] = [wanted.amount, wantedNames.amount];
  const { assetExchangeWeightRatio: ratio } = offer;
  // Kept as a function because each generation compares the types at another point: the general
  // rules before price and rate, the home chain after them, and Dunmore just for two holdings. The
  // point decides which fault is reported first.
  const checkDifference = (name: string) =>
    ensure(offered.assetType !== wanted.assetType, 'SHOULD_NOT_BE', {
      to_compare_prop: `${name} ${offered.assetType}`,
      to_target: 'toExchangeAny',
      be_compare_prop: wanted.assetType,
    });
  if (type.generation === 'general') checkDifference('toExchangeAssetType');
  if (isAsset(offered) && isAsset(wanted)) {
    ensure(!price, 'SHOULD_NOT_EXIST', { prop: priceName, target });
    checkRatio(type, ratio, true, target);
  } else {
    if (!isAsset(offered)) type.checkWhole(offered.amount, offeredNames.amount, target);
    ensure(price, 'PROP_IS_REQUIRE', { prop: priceName, target });
    // At least one side is a holding in this branch, so if an asset is offered, the wanted side is
    // the holding and its amount must be 1.
    if (isAsset(offered)) type.checkWhole(price, priceName, target);
    checkRatio(type, ratio, false, target);
    checkNumber(type, price, priceName, target);
    // Follows the check of the number's form. For a dapp offered for gold it refuses a price of 0;
    // for a dapp offered for an entity it requires 1.
    checkQuantity(type, wanted, priceName, target);
    if (type.generation === 'dunmore' && !isAsset(offered) && !isAsset(wanted))
      checkDifference('beExchangeAssetType');
  }
  if (type.generation === 'homeChain') checkDifference('toExchangeAssetType');
  // Covers the offered item only. Whether stray tax information is tolerated depends on the
  // transaction body.
  type.checkTaxOf(offered, target, type.toleratesStrayTax(body));
}

// Lists of items, in offers and in acceptances

/** An item in a list that is offered for another item, or that an acceptance takes. */
interface Entry {
  readonly type: TransactionTypeBase;
  readonly item: Item;
  readonly wanted: Item;
  /**
   * Comes from the entry in the record, since the rate is not read from the item.
   */
  readonly ratio: JsonOf<AssetExchangeWeightRatioModel> | undefined;
  readonly target: string;
}
type EntryCheck = (entry: Entry) => void;

const checkItem: EntryCheck = ({ type, item, target }) => checkEntry(type, item, offeredNames, target);
/**
 * Names the list as the target, not the entry, and so leaves the target of its argument unused.
 */
const checkHoldingIsWhole: EntryCheck = ({ type, item }) => {
  if (!isAsset(item))
    type.checkWhole(item.amount, offeredNames.amount, `${type.recordName}.toExchangeAssets`);
};
/**
 * Decided for each entry: when a dapp and coins are offered for gold, the coins need a rate and
 * the dapp must have none.
 */
const checkItemRate: EntryCheck = ({ type, item, wanted, ratio, target }) =>
  checkRatio(type, ratio, isAsset(item) && isAsset(wanted), target);
/** Refuses a holding in exchange for itself, but not an asset. */
const checkNoHoldingForItself: EntryCheck = ({ item, wanted }) => {
  if (!isAsset(item) && !isAsset(wanted)) checkIsOther(item, wanted, 'toExchangeAnyMulti.beExchangeAsset');
};

/**
 * Dunmore compares holdings only, within the checks of each entry. Otherwise all items are
 * compared with the wanted one, but after the whole list has passed, so a malformed second entry
 * is reported before a first one that equals the wanted item. The price is not checked here; the
 * returned sides let the caller do so.
 */
export function verifyMultiOffer(type: TransactionTypeBase, offer: SeveralForOne) {
  if (type.generation === 'dunmore')
    return verifyEntries(type, offer, [
      checkItem,
      checkHoldingIsWhole,
      checkItemRate,
      checkNoHoldingForItself,
    ]);
  const sides = verifyEntries(type, offer, [checkItem, checkHoldingIsWhole, checkItemRate]);
  for (const item of sides.offered) checkIsOther(item, sides.wanted, 'toExchangeAsset');
  return sides;
}

/** Unlike an offer, an acceptance may list a holding with the amount 0. */
export function verifyMultiAcceptance(type: TransactionTypeBase, acceptance: SeveralForOne) {
  return verifyEntries(type, acceptance, [checkItem, checkItemRate, checkNoHoldingForItself]);
}

/** Makes all checks of an entry before those of the next one. */
function verifyEntries(type: TransactionTypeBase, record: SeveralForOne, checks: readonly EntryCheck[]) {
  const { recordName } = type;
  const { toExchangeAssets: entries, beExchangeAsset } = record;
  const wantedTarget = `${recordName}.beExchangeAsset`;
  ensure(entries, 'PARAM_LOST', { param: `${recordName}.toExchangeAssets` });
  ensure(beExchangeAsset, 'PARAM_LOST', { param: wantedTarget });
  checkFilled(type, entries, 'toExchangeAssets');
  const {
    offered,
    wanted: [wanted],
  } = sidesOfMulti(record);
  // The wanted item is common to the whole list, so it is checked once, before the entries.
  type.checkParentAssetType(wanted.parentAssetType, wantedNames.parentAssetType, wantedTarget);
  type.checkLocalItem(wanted, wantedTarget, wantedNames);

  const seen = new Set<string>();
  const target = `${recordName}.toExchangeAssets.toExchangeAsset`;
  for (const [index, item] of offered.entries()) {
    // Keyed by asset type alone, so items of one type from two chains count as duplicates, unlike
    // in verifyMultiAll.
    checkNew(seen, item.assetType, 'toExchangeAssets', entries, recordName);
    // Relies on the offered items having the same order as the entries of the record.
    const { assetExchangeWeightRatio: ratio } = entries[index];
    for (const check of checks) check({ type, item, wanted, ratio, target });
  }
  return { offered, wanted };
}

function checkIsOther({ assetType }: Item, wanted: Item, target: string): void {
  ensure(assetType !== wanted.assetType, 'SHOULD_NOT_BE', {
    to_compare_prop: `beExchangeAssetType ${wanted.assetType}`,
    to_target: target,
    be_compare_prop: assetType,
  });
}

/**
 * Returns whether these items have a price, and checks it if so. Assets that are exchanged for another asset have rates
 * instead.
 */
export function checkPrice(type: TransactionTypeBase, offered: readonly Item[], wanted: Item): boolean {
  // One holding on either side is enough: coins and a dapp for gold have a price, coins and silver
  // for gold have none.
  const isPriced = ![...offered, wanted].every(isAsset);
  // A price of 0 passes here, and a stray price on unpriced items is not refused; both are left to
  // the caller.
  if (isPriced) checkNumber(type, wanted.amount, wantedNames.amount, `${type.recordName}.beExchangeAsset`);
  return isPriced;
}

/**
 * Checks an offer, or an acceptance, which must take the whole offer. The wanted amounts can be 0, because an account
 * that takes back its own offer pays no price.
 */
export function verifyMultiAll(type: TransactionTypeBase, record: SeveralForSeveral): Sides {
  const { recordName } = type;
  const { toExchangeAssets, beExchangeAssets } = record;
  ensure(toExchangeAssets, 'PARAM_LOST', { param: `${recordName}.toExchangeAssets` });
  ensure(beExchangeAssets, 'PARAM_LOST', { param: `${recordName}.beExchangeAssets` });
  checkFilled(type, toExchangeAssets, 'toExchangeAssets');
  checkFilled(type, beExchangeAssets, 'beExchangeAssets');
  const { offered, wanted } = sidesOfMultiAll(record);

  // The source is part of the key, so coins of one chain may be listed beside coins of another, or
  // exchanged for them.
  const keyOf = ({ sourceChainMagic, assetType }: Item) => `${sourceChainMagic}-${assetType}`;
  const [offeredKeys, wantedKeys] = [new Set<string>(), new Set<string>()];
  // Has to finish before the wanted items are looked at, because each of those is compared with
  // the complete set of offered keys.
  offered.forEach((item, index) => {
    const name = 'toExchangeAssets.toExchangeAsset';
    checkNew(offeredKeys, keyOf(item), name, toExchangeAssets[index], recordName);
    checkEntry(type, item, offeredNames, `${recordName}.${name}`);
    checkQuantity(type, item, offeredNames.amount, `${recordName}.${name}`);
  });
  wanted.forEach((item, index) => {
    const name = 'beExchangeAssets.beExchangeAsset';
    // Precedes the item's other checks, so an item on both sides is reported as such even if its
    // amount is bad too.
    ensure(!offeredKeys.has(keyOf(item)), 'SHOULD_NOT_BE', {
      to_compare_prop: `beExchangeAssetType ${item.assetType}`,
      to_target: 'toExchangeAnyMultiAll.beExchangeAssets',
      be_compare_prop: item.assetType,
    });
    checkNew(wantedKeys, keyOf(item), name, beExchangeAssets[index], recordName);
    // No checkQuantity follows, unlike for the offered items, so a caller that needs a positive
    // price must demand it itself.
    checkEntry(type, item, wantedNames, `${recordName}.${name}`);
  });
  return { offered, wanted };
}

/**
 * Refuses an empty list, which the loops over entries would otherwise accept without a single
 * check.
 */
function checkFilled(type: TransactionTypeBase, entries: readonly unknown[], prop: string): void {
  const { recordName: target } = type;
  type.checkRecords(entries, prop, target);
  ensure(entries.length > 0, 'PROP_LENGTH_SHOULD_GT_FIELD', { prop, field: 0, target });
}

/**
 * Refuses a key that was seen before. Writes `repeated` as JSON only for the error message: it can be the whole list,
 * and doing so for each entry would take very long.
 */
function checkNew(seen: Set<string>, key: string, name: string, repeated: object, target: string): void {
  // The condition stands outside ensure because arguments are evaluated before the call: the JSON
  // would be written even for a new key, 4000 times for a list of 4000 entries.
  if (seen.has(key))
    ensure(false, 'SHOULD_NOT_DUPLICATE', { prop: `${name} ${JSON.stringify(repeated)}`, target });
  seen.add(key);
}

/**
 * Serves both sides, each with its own field names. An amount of 0 passes, and no tolerance for
 * stray tax information is handed on, unlike in verifyAnyOffer.
 */
function checkEntry(type: TransactionTypeBase, item: Item, names: typeof offeredNames, target: string): void {
  type.checkParentAssetType(item.parentAssetType, names.parentAssetType, target);
  type.checkLocalItem(item, target, names);
  checkNumber(type, item.amount, names.amount, target);
  type.checkTaxOf(item, target);
}

// Amounts

/** Requires more than 0 of an asset, and exactly 1 of a holding. */
export function checkQuantity(type: TransactionTypeBase, item: Item, prop: string, target: string): void {
  // Expects an amount that has already passed checkNumber.
  if (isAsset(item)) checkNotZero(item.amount, prop, target);
  else type.checkWhole(item.amount, prop, target);
}

export function checkNumber(type: TransactionTypeBase, amount: string, prop: string, target: string): void {
  // The text "0" is truthy and counts as present; refusing zero is a separate step.
  ensure(amount, 'PROP_IS_REQUIRE', { prop, target });
  ensure(type.baseHelper.isValidAssetNumber(amount), 'PROP_IS_INVALID', { prop, target });
}

/** Requires a rate for an asset in exchange for another asset, and refuses a rate for anything else. */
function checkRatio(
  type: TransactionTypeBase,
  ratio: JsonOf<AssetExchangeWeightRatioModel> | undefined,
  isRated: boolean,
  target: string,
): void {
  const prop = 'assetExchangeWeightRatio';
  // An empty object is truthy, so {} counts as a rate: it is refused as superfluous where none
  // belongs, and as invalid where one is required.
  if (!isRated) return ensure(!ratio, 'SHOULD_NOT_EXIST', { prop, target });
  ensure(ratio, 'PROP_IS_REQUIRE', { prop, target });
  ensure(type.baseHelper.isValidAssetExchangeWeightRatio(ratio), 'PROP_IS_INVALID', {
    prop: `${prop} ${JSON.stringify(ratio)}`,
    target,
  });
}
