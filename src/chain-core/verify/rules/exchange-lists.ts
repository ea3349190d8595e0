/*
 * Compares acceptances of several things with their offer, entry by entry. Both exported functions
 * turn the two records into sides made of `Item`s and pass the lists to `compareLists`, which
 * finds the offer's entry by id and leaves the rule for amounts to a callback. Items and the
 * records they come from must stay in the same order, because an index into one list is used for
 * the other. Nothing is returned on success, and a difference throws a refusal.
 */
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import { isAsset, sidesOfMulti, sidesOfMultiAll } from '#chain-core/transactions/types/exchange-sides';
import type { Item } from '#chain-core/transactions/types/holdings';
import type { Judgment } from '../judgment';
import { checkKeyOfProof } from './answers';
import { checkPaid, isOwn, leastByRatio } from './exchange-matches';

// An acceptance of several things lists them, and has no copy of the offer. Each thing is compared with the offer's
// entry for it.

/**
 * Checks an acceptance that takes some of the things, whole or in part. If the offer wants an asset,
 * `beExchangeAssetPrealnum` is paid once for each thing except certificates.
 */
export function matchMulti(
  judgment: Judgment,
  acceptance: ModelOf<'BE_EXCHANGE_ANY_MULTI'>,
  offer: ModelOf<'TO_EXCHANGE_ANY_MULTI'>,
): void {
  const [target, offerTarget] = ['beExchangeAnyMulti', 'toExchangeAnyMulti'];
  const entries = acceptance.toExchangeAssets;
  const { offered: taken, wanted } = sidesOfMulti(acceptance);
  const original = sidesOfMulti(offer);
  // An offer's ratios are kept by id, because the acceptance may list things in another order. The
  // index links each record to its item, so `sidesOfMulti` must keep the order of
  // `toExchangeAssets`.
  const ratios = new Map(
    offer.toExchangeAssets.map((entry, index) => [
      idOf(original.offered[index]),
      entry.assetExchangeWeightRatio,
    ]),
  );
  const side = {
    taken,
    entries,
    original: original.offered,
    word: 'toExchange',
    target,
    offerTarget,
  } as const;
  // Part of a thing may be taken: of 100 offered, 40 or 100 pass and 101 is refused.
  compareLists(side, (item, { amount }, index, refuse) => {
    ensure(BigInt(item.amount) <= BigInt(amount), 'PROP_SHOULD_LTE_FIELD', {
      prop: `toExchangeAssets.toExchangeAsset.toExchangeAssetPrealnum ${item.amount}`,
      target,
      field: amount,
    });
    const ratio = entries[index].assetExchangeWeightRatio;
    const offeredRatio = ratios.get(idOf(item));
    const detail = { prop: 'assetExchangeWeightRatio', target: `${target}.beExchangeAsset` };
    // A ratio must be on both sides or on neither. The two checks tell the cases apart: missing in
    // the acceptance, or added by it.
    ensure(ratio || !offeredRatio, 'PROP_IS_REQUIRE', detail);
    ensure(!ratio || offeredRatio, 'SHOULD_NOT_EXIST', detail);
    // Ratios must be written alike, not just be worth the same: 1 to 2 doesn't match 2 to 4. If
    // both are missing, the two sides are equal here.
    if (JSON.stringify(ratio) !== JSON.stringify(offeredRatio)) refuse(shortOf(item));
  });
  checkWanted(wanted[0], original.wanted[0], acceptance, offer);
  checkPriceOfSome(judgment, acceptance, taken, wanted[0], original.wanted[0]);
  checkKeyOfProof(offer.cipherPublicKeys, acceptance.ciphertextSignature, target, offerTarget);
}

function checkWanted(
  wanted: Item,
  original: Item,
  acceptance: ModelOf<'BE_EXCHANGE_ANY_MULTI'>,
  offer: ModelOf<'TO_EXCHANGE_ANY_MULTI'>,
): void {
  // The amount is left out on purpose: the payment may differ from the price, and
  // `checkPriceOfSome` judges it.
  const names = ['sourceChainMagic', 'sourceChainName', 'parentAssetType', 'assetType'] as const;
  if (names.every((name) => wanted[name] === original[name])) return;
  throw refusal('NOT_MATCH', {
    to_compare_prop: `beExchangeAsset: ${JSON.stringify(offer.beExchangeAsset)}`,
    be_compare_prop: `beExchangeAsset: ${JSON.stringify(acceptance.beExchangeAsset)}`,
    to_target: 'toExchangeAnyMulti',
    be_target: 'beExchangeAnyMulti',
  });
}

/**
 * Judges the single payment in three cases: senders who take back their own offer, a wanted thing
 * that isn't an asset, and a wanted asset. Only the last one looks at ratios and the fixed price.
 */
function checkPriceOfSome(
  judgment: Judgment,
  { toExchangeAssets: entries }: ModelOf<'BE_EXCHANGE_ANY_MULTI'>,
  taken: readonly Item[],
  { amount: paid, parentAssetType }: Item,
  { amount: price }: Item,
): void {
  const place = 'BeExchangeAnyMultiTransaction.beExchangeAnyMulti';
  const target = `${place}.beExchangeAsset`;
  const prop = `beExchangeAssetPrealnum ${paid}`;
  // Taking back costs exactly 0, but each thing must really be taken: more than 0 of an asset, and
  // exactly 1 of anything else.
  if (isOwn(judgment)) {
    for (const item of taken) {
      const detail = { prop: `toExchangeAssetPrealnum ${item.amount}`, target: `${place}.toExchangeAssets` };
      if (isAsset(item)) ensure(item.amount !== '0', 'PROP_SHOULD_GT_FIELD', { ...detail, field: '0' });
      else ensure(item.amount === '1', 'PROP_SHOULD_EQ_FIELD', { ...detail, field: '1' });
    }
    return ensure(paid === '0', 'PROP_SHOULD_EQ_FIELD', { prop, field: '0', target });
  }
  // Only the parent type is passed, so the cast holds as long as `isAsset` reads no other field.
  if (!isAsset({ parentAssetType } as Item))
    return ensure(paid === '1', 'PROP_SHOULD_EQ_FIELD', { prop, field: '1', target });
  // The payment is made once for each thing except certificates, so taking only certificates would cost nothing.
  const isCounted = taken.some((item) => item.parentAssetType !== PARENT_ASSET_TYPE.CERTIFICATE);
  ensure(isCounted, 'PROP_SHOULD_GT_FIELD', { prop, field: '0', target });
  // Every entry is held against the same payment, not a share of it. If 10 are taken at 1 to 2 and
  // 30 at 1 to 1, the least payments are 20 and 30, so 30 is enough for both.
  for (const { toExchangeAssetPrealnum: amount, assetExchangeWeightRatio: ratio } of entries) {
    if (ratio) checkPaid(prop, paid, leastByRatio(amount, ratio), target);
    ensure(amount !== '0' || paid !== '0', 'PROP_SHOULD_GT_FIELD', { prop, field: '0', target });
  }
  // The fixed price counts as soon as one thing taken isn't an asset. A missing price skips the
  // check, but the text '0' doesn't: it sets a least payment of 0.
  if (price && !taken.every(isAsset))
    checkPaid(`beExchangeAsset.${prop}`, paid, BigInt(price), 'beExchangeAnyMulti');
}

/**
 * Checks an acceptance that takes everything that is offered, and pays everything that is wanted. Senders who take back
 * their own offer pay no price.
 */
export function matchMultiAll(
  judgment: Judgment,
  acceptance: ModelOf<'BE_EXCHANGE_ANY_MULTI_ALL'>,
  offer: ModelOf<'TO_EXCHANGE_ANY_MULTI_ALL'>,
): void {
  const [target, offerTarget] = ['beExchangeAnyMultiAll', 'toExchangeAnyMultiAll'];
  // Lengths are compared first, because `compareLists` walks only through the acceptance's things
  // and wouldn't notice one that was left out.
  for (const list of ['toExchangeAssets', 'beExchangeAssets'] as const) {
    ensure(offer[list].length === acceptance[list].length, 'NOT_MATCH', {
      to_compare_prop: `${list}.length: ${offer[list].length}`,
      be_compare_prop: `${list}.length: ${acceptance[list].length}`,
      to_target: offerTarget,
      be_target: target,
    });
  }
  const own = sidesOfMultiAll(acceptance);
  const original = sidesOfMultiAll(offer);
  const targets = { target, offerTarget };
  const taken = { ...targets, taken: own.offered, entries: acceptance.toExchangeAssets };
  compareLists({ ...taken, original: original.offered, word: 'toExchange' }, (item, { amount }) =>
    ensure(item.amount === amount, 'PROP_SHOULD_EQ_FIELD', {
      prop: `toExchangeAssets.toExchangeAsset.toExchangeAssetPrealnum ${item.amount}`,
      target,
      field: amount,
    }),
  );
  const paid = { ...targets, taken: own.wanted, entries: acceptance.beExchangeAssets };
  compareLists({ ...paid, original: original.wanted, word: 'beExchange' }, (item, { amount }, _, refuse) => {
    // Others must pay the exact amount, as neither less nor more matches. Without an argument,
    // `refuse` shows the ids and types of the offer's entry.
    if (!isOwn(judgment)) return item.amount === amount ? undefined : refuse();
    ensure(item.amount === '0', 'PROP_SHOULD_EQ_FIELD', {
      prop: `beExchangeAssetPrealnum ${item.amount}`,
      field: '0',
      target: `${target}.beExchangeAssets.beExchangeAsset`,
    });
  });
  checkKeyOfProof(offer.cipherPublicKeys, acceptance.ciphertextSignature, target, offerTarget);
}

// Lists

interface Lists {
  /**
   * What the acceptance names on this side. `entries[i]` must be the record of `taken[i]`.
   */
  readonly taken: readonly Item[];
  /** The acceptance's records of what is `taken`, for refusals. */
  readonly entries: readonly object[];
  readonly original: readonly Item[];
  readonly word: 'toExchange' | 'beExchange';
  readonly target: string;
  readonly offerTarget: string;
}

/** @param shown what the refusal shows of the offer's entry. By default, its ids and types. */
type Refuse = (shown?: object) => never;
/**
 * Judges the amount, and anything else the caller adds, once id, chain name and parent type agree.
 * Returning means that the item passes.
 */
type CheckAmount = (item: Item, original: Item, index: number, refuse: Refuse) => void;

/**
 * Looks up each thing of the acceptance in the offer's list, so the order of the two lists may
 * differ. It doesn't check that everything in the offer was named: callers who need that must do
 * so themselves.
 */
function compareLists(
  { taken, entries, original, word, target, offerTarget }: Lists,
  check: CheckAmount,
): void {
  // If an offer has the same id twice, the later entry replaces the earlier one.
  const byId = new Map(original.map((item) => [idOf(item), item]));
  const list = `${word}Assets`;
  taken.forEach((item, index) => {
    const known = byId.get(idOf(item));
    const { sourceChainMagic: source, sourceChainName, assetType } = item;
    ensure(known, 'SHOULD_NOT_INCLUDE', {
      prop: list,
      target: offerTarget,
      value: `${word}ChainName ${sourceChainName} ${word}Source ${source} ${word}AssetType ${assetType}`,
    });
    // Source and asset type can come from the acceptance, since the lookup by id has shown them to
    // be equal. The other two come from the offer, as they may differ.
    const named = {
      [`${word}Source`]: source,
      [`${word}ChainName`]: known.sourceChainName,
      [`${word}ParentAssetType`]: known.parentAssetType,
      [`${word}AssetType`]: assetType,
    };
    const refuse: Refuse = (shown = named) => {
      throw refusal('NOT_MATCH', {
        to_compare_prop: `${list}.${word}Asset: ${JSON.stringify(shown)}`,
        be_compare_prop: `${list}.${word}Asset: ${JSON.stringify(entries[index])}`,
        to_target: offerTarget,
        be_target: target,
      });
    };
    const isSame =
      known.sourceChainName === sourceChainName && known.parentAssetType === item.parentAssetType;
    if (!isSame) refuse();
    // Runs before the comparison of taxes, so if both are wrong, the amount is what gets refused.
    check(item, known, index, refuse);

    const [tax, knownTax] = [item.taxInformation, known.taxInformation];
    const detail = { prop: 'taxInformation', target: `${target}.${list}.${word}Asset` };
    // Ends the work on this item only: the callback returns, and `forEach` goes on with the next.
    if (!knownTax) return ensure(!tax, 'SHOULD_NOT_EXIST', detail);
    const { taxCollector, taxAssetPrealnum } = tax ?? {};
    if (taxCollector === knownTax.taxCollector && taxAssetPrealnum === knownTax.taxAssetPrealnum) return;
    if (target === 'beExchangeAnyMulti') refuse(shortOf(item));
    // If the acceptance has no tax, the argument is undefined and the default of `refuse` applies,
    // which shows the entry without a tax.
    refuse(tax && { ...named, taxInformation: { taxCollector, taxAssetPrealnum } });
  });
}

/** The fields that refusals of `BE_EXCHANGE_ANY_MULTI` show if an item's rate or tax differs. */
function shortOf({ sourceChainMagic, sourceChainName, assetType }: Item) {
  return {
    toExchangeSource: sourceChainMagic,
    toExchangeChainName: sourceChainName,
    toExchangeAssetType: assetType,
  };
}

/** As JSON, because strangers choose both texts: simply joined, two different pairs could look the same. */
function idOf({ sourceChainMagic, assetType }: Item): string {
  // Joined, 'a' with 'bc' and 'ab' with 'c' would both give 'abc'. As JSON, the two pairs stay
  // apart.
  return JSON.stringify([sourceChainMagic, assetType]);
}
