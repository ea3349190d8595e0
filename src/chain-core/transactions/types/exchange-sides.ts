/*
 * Brings the differently shaped bodies of exchange offers and acceptances into one shape, two
 * lists of items, so that verification and ledger changes can treat them alike. Bodies that
 * describe their items in full go through `offeredItem` and `wantedItem`; asset and special
 * offers, which use shorter field names, go through `namedSides`. An acceptance that contains a
 * copy of its offer takes the names from that copy and, where it states amounts, the amounts from
 * itself. The functions depend on their arguments alone, so callers can derive the sides again
 * whenever they need them.
 */
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import {
  EXCHANGE_DIRECTION,
  type BeExchangeAnyModel,
  type BeExchangeAnyMultiAllModel,
  type BeExchangeAnyMultiModel,
  type BeExchangeAssetModel,
  type BeExchangeAssetV1Model,
  type BeExchangeSpecialAssetModel,
  type ToExchangeAnyModel,
  type ToExchangeAssetModel,
  type ToExchangeAssetV1Model,
  type ToExchangeSpecialAssetModel,
} from '#chain-core/model/transactions/exchange-models';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { Item, Tax } from './holdings';

/**
 * The offered and the wanted items. In most acceptances, they have the amounts that are taken and paid.
 * `BE_EXCHANGE_ANY_MULTI` has only the price of a single item.
 */
export interface Sides {
  readonly offered: readonly Item[];
  readonly wanted: readonly Item[];
}

type OfferedSide = JsonOf<ToExchangeAssetV1Model>;
/**
 * The tax is left out so that an offer of one item for another fits as well. Callers whose wanted
 * side has a tax pass it to `wantedItem` separately.
 */
type WantedSide = Omit<JsonOf<BeExchangeAssetV1Model>, 'taxInformation'>;
/**
 * Picks just the fields that an offer and its acceptance share, so that `sidesOfMulti` serves
 * both.
 */
export type SeveralForOne = Pick<JsonOf<BeExchangeAnyMultiModel>, 'toExchangeAssets' | 'beExchangeAsset'>;
export type SeveralForSeveral = Pick<
  JsonOf<BeExchangeAnyMultiAllModel>,
  'toExchangeAssets' | 'beExchangeAssets'
>;
export type AssetOffer = JsonOf<ToExchangeAssetModel>;
export type SpecialOffer = JsonOf<ToExchangeSpecialAssetModel>;

export function isAsset({ parentAssetType }: Item): boolean {
  return parentAssetType === PARENT_ASSET_TYPE.ASSETS;
}

// Any item for any other

export function sidesOfOffer(offer: JsonOf<ToExchangeAnyModel>): Sides {
  return { offered: [offeredItem(offer)], wanted: [wantedItem(offer)] };
}

export function sidesOfAcceptance({
  exchangeAny: offer,
  toExchangeAssetPrealnum: taken,
  beExchangeAssetPrealnum: paid,
  taxInformation,
}: JsonOf<BeExchangeAnyModel>): Sides {
  // The amounts must come after the spread items, because they replace those of the copied offer.
  // If 10 are offered and 4 are taken, the offered side has the amount 4.
  return {
    offered: [{ ...offeredItem(offer), amount: taken }],
    wanted: [{ ...wantedItem(offer, taxInformation), amount: paid }],
  };
}

export function sidesOfMulti({ toExchangeAssets, beExchangeAsset }: SeveralForOne): Sides {
  return {
    offered: toExchangeAssets.map(offeredItem),
    wanted: [wantedItem(beExchangeAsset, beExchangeAsset.taxInformation)],
  };
}

/**
 * The price of everything that an acceptance of `BE_EXCHANGE_ANY_MULTI` takes. Counts all items, even those of which 0
 * is taken, but no certificates, like all nodes do.
 */
export function priceOfAll({ amount }: Item, taken: Sides['offered']): string {
  const items = taken.filter(({ parentAssetType }) => parentAssetType !== PARENT_ASSET_TYPE.CERTIFICATE);
  // The amounts are decimal strings, and BigInt multiplies them without rounding. At a price of
  // 50, a DApp id, some coins and a certificate cost 2 × 50 = 100.
  return String(BigInt(amount) * BigInt(items.length));
}

/**
 * The arrow function for the wanted side matters: `map` passes the index as second argument, which
 * `wantedItem` would take for the tax. `offeredItem` has one parameter and can be passed directly.
 */
export function sidesOfMultiAll({ toExchangeAssets, beExchangeAssets }: SeveralForSeveral): Sides {
  return {
    offered: toExchangeAssets.map(offeredItem),
    wanted: beExchangeAssets.map((side) => wantedItem(side, side.taxInformation)),
  };
}

function offeredItem(side: OfferedSide): Item {
  return {
    sourceChainName: side.toExchangeChainName,
    sourceChainMagic: side.toExchangeSource,
    parentAssetType: side.toExchangeParentAssetType,
    assetType: side.toExchangeAssetType,
    amount: side.toExchangeAssetPrealnum,
    taxInformation: side.taxInformation,
  };
}

/** @param taxInformation missing in an offer of one item for another, which contains only the offered item's tax. */
function wantedItem(side: WantedSide, taxInformation?: Tax): Item {
  // An offer can leave out the price. Its amount is then empty text instead of undefined, which
  // `BE_EXCHANGE_ANY_MULTI`'s counterpart for offers relies on when it checks that no price
  // exists.
  return {
    sourceChainName: side.beExchangeChainName,
    sourceChainMagic: side.beExchangeSource,
    parentAssetType: side.beExchangeParentAssetType,
    assetType: side.beExchangeAssetType,
    amount: side.beExchangeAssetPrealnum ?? '',
    taxInformation,
  };
}

// Assets for assets, and special items for assets

export function sidesOfAssetOffer(offer: AssetOffer, taken = offer.toExchangeNumber, paid = ''): Sides {
  // With the offer alone, the whole offered number counts as taken and the payment stays empty,
  // because such an offer has a rate instead of a price. An acceptance passes both amounts.
  const { ASSETS: parentAssetType } = PARENT_ASSET_TYPE;
  return namedSides(offer, { parentAssetType, amount: taken }, { parentAssetType, amount: paid });
}

export function sidesOfAssetAcceptance(acceptance: JsonOf<BeExchangeAssetModel>): Sides {
  const { exchangeAsset, toExchangeNumber, beExchangeNumber } = acceptance;
  return sidesOfAssetOffer(exchangeAsset, toExchangeNumber, beExchangeNumber);
}

/** The kinds of special items, indexed by `exchangeAssetType`. */
export const specialItems = [
  PARENT_ASSET_TYPE.DAPP,
  PARENT_ASSET_TYPE.LOCATION_NAME,
  PARENT_ASSET_TYPE.ENTITY,
] as const;

export function sidesOfSpecialOffer(offer: SpecialOffer): Sides {
  // A special item is indivisible, so its amount is fixed at 1, and the number in the offer
  // belongs to the asset on the other side.
  const item = { parentAssetType: specialItems[offer.exchangeAssetType], amount: '1' };
  const asset = { parentAssetType: PARENT_ASSET_TYPE.ASSETS, amount: offer.exchangeNumber };
  return offer.exchangeDirection === EXCHANGE_DIRECTION.ASSET_FOR_ITEM
    ? namedSides(offer, asset, item)
    : namedSides(offer, item, asset);
}

export function sidesOfSpecialAcceptance(acceptance: JsonOf<BeExchangeSpecialAssetModel>): Sides {
  // The acceptance has no amounts of its own to apply: the offer is taken whole, so both have the
  // same sides.
  return sidesOfSpecialOffer(acceptance.exchangeSpecialAsset);
}

type Measure = Pick<Item, 'parentAssetType' | 'amount'>;

/**
 * Expects the measures in the order offered, wanted, whichever of them is the asset. The resulting
 * items have no tax information, even if one is an entity.
 */
function namedSides(offer: AssetOffer | SpecialOffer, offered: Measure, wanted: Measure): Sides {
  const to = {
    sourceChainName: offer.toExchangeChainName,
    sourceChainMagic: offer.toExchangeSource,
    assetType: offer.toExchangeAsset,
  };
  const be = {
    sourceChainName: offer.beExchangeChainName,
    sourceChainMagic: offer.beExchangeSource,
    assetType: offer.beExchangeAsset,
  };
  return { offered: [{ ...to, ...offered }], wanted: [{ ...be, ...wanted }] };
}
