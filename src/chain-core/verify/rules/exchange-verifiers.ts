/*
 * Builds the rules for exchange offers and their acceptances. An offer has its things looked up in
 * the book, while an acceptance first finds the offer that its `transactionSignature` names and is
 * then held against it. `offering` and `accepting` make the entries that share a pattern. The
 * `sidesOf` functions reduce differently shaped records to offered and wanted `Item`s, so the same
 * checks and locks serve them all. The order of checks matters, since the first failure decides
 * the refusal.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { spelled } from '#chain-core/model/generation';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { transactionTypes, type TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import {
  isAsset,
  sidesOfAcceptance,
  sidesOfAssetAcceptance,
  sidesOfAssetOffer,
  sidesOfMulti,
  sidesOfMultiAll,
  sidesOfOffer,
  sidesOfSpecialAcceptance,
  sidesOfSpecialOffer,
  type Sides,
} from '#chain-core/transactions/types/exchange-sides';
import { holdingKinds, type Item } from '#chain-core/transactions/types/holdings';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import { possessionKinds } from '../effects/possessions';
import type { Judgment } from '../judgment';
import { checkAddressee, checkInRange, findAnswered, mustMatch } from './answers';
import { assetOf } from './asset-verifiers';
import { matchMulti, matchMultiAll } from './exchange-lists';
import { matchAny, matchAsset, matchSpecial } from './exchange-matches';
import { claimed } from './locks';
import type { VerifierRules, VerifierTable } from './verifier-rules';

/** Types whose refusals name the offer's range, not the acceptance's. All nodes have the misspelling. */
const rangeOwners: Readonly<Partial<Record<TransactionTypeKey, string>>> = {
  BE_EXCHANGE_ASSET: 'toExchangeAssetTransaction',
  BE_EXCHANGE_SPECIAL_ASSET: 'teExchangeSpecialAssetTransaction',
};

/** Offers, and acceptances, which must match their offer. */
export const exchangeVerifiers = {
  TO_EXCHANGE_ASSET: {
    // Both sides of this type are assets, so each item goes straight to `assetOf`, with the
    // offered one first.
    async subject(offer, judgment) {
      const { offered, wanted } = sidesOfAssetOffer(offer);
      for (const item of [...offered, ...wanted]) await assetOf(judgment, item);
    },
  },
  BE_EXCHANGE_ASSET: accepting('BE_EXCHANGE_ASSET', 'TO_EXCHANGE_ASSET', matchAsset, sidesOfAssetAcceptance),

  TO_EXCHANGE_SPECIAL_ASSET: {
    async subject(offer, judgment) {
      const target = 'toExchangeSpecialAssetAsset';
      // Any direction but 0 or 1 is refused before the offer is split into sides.
      const isKnown = [0, 1].includes(offer.exchangeDirection);
      ensure(isKnown, 'PROP_IS_INVALID', { prop: 'exchangeDirection', target });
      const { offered, wanted } = sidesOfSpecialOffer(offer);
      // Looks up the first asset among both sides, whichever side it is on. The `!` relies on a
      // special offer having one.
      await assetOf(judgment, [...offered, ...wanted].find(isAsset)!);
    },
    locks: (offer) => sidesOfSpecialOffer(offer).offered.flatMap(claimedUntaxed),
  },
  BE_EXCHANGE_SPECIAL_ASSET: {
    ...accepting(
      'BE_EXCHANGE_SPECIAL_ASSET',
      'TO_EXCHANGE_SPECIAL_ASSET',
      matchSpecial,
      sidesOfSpecialAcceptance,
    ),
    answersOnce: { action: 'exchange special asset', answered: 'exchange' },
  },

  TO_EXCHANGE_ANY: offering('toExchangeAny', sidesOfOffer),
  BE_EXCHANGE_ANY: accepting('BE_EXCHANGE_ANY', 'TO_EXCHANGE_ANY', matchAny, sidesOfAcceptance),

  TO_EXCHANGE_ANY_MULTI: offering('toExchangeAnyMulti', sidesOfMulti),
  BE_EXCHANGE_ANY_MULTI: accepting(
    'BE_EXCHANGE_ANY_MULTI',
    'TO_EXCHANGE_ANY_MULTI',
    matchMulti,
    sidesOfMulti,
  ),

  TO_EXCHANGE_ANY_MULTI_ALL: offering('toExchangeAnyMultiAll', sidesOfMultiAll),
  BE_EXCHANGE_ANY_MULTI_ALL: accepting(
    'BE_EXCHANGE_ANY_MULTI_ALL',
    'TO_EXCHANGE_ANY_MULTI_ALL',
    matchMultiAll,
    sidesOfMultiAll,
  ),
} satisfies VerifierTable;

type OfferKey = 'TO_EXCHANGE_ANY' | 'TO_EXCHANGE_ANY_MULTI' | 'TO_EXCHANGE_ANY_MULTI_ALL';

/** Refuses an offer if what it wants is missing. The home chain checks what is offered only when it is frozen. */
function offering<Key extends OfferKey>(
  record: string,
  sidesOf: (offer: ModelOf<Key>) => Sides,
): VerifierRules<Key> {
  const isList = record === 'toExchangeAnyMultiAll';
  // For `toExchangeAnyMultiAll`, the target of a wanted thing ends in
  // `.beExchangeAssets.beExchangeAsset`. For the other two records, it stops at the record's name,
  // whichever side is meant.
  const targetOf = (side: string) =>
    `transaction.asset.${record}${isList ? `.${side}ExchangeAssets.${side}ExchangeAsset` : ''}`;
  return {
    async existence(offer, judgment) {
      const { offered, wanted } = sidesOf(offer);
      const checkWants = async () => {
        // Goes one by one, so the first missing thing in the list's order is the one refused.
        for (const item of wanted) await checkWanted(judgment, item, targetOf('be'));
      };
      if (judgment.generation === 'homeChain') return checkWants();
      // A single offer has its offered thing checked first, the two list types what they want.
      // This shows only if both sides are wrong: it decides which refusal is thrown.
      if (record !== 'toExchangeAny') await checkWants();
      for (const item of offered) await checkOffered(judgment, item, targetOf('to'));
      if (record === 'toExchangeAny') await checkWants();
    },
    locks: (offer) => sidesOf(offer).offered.flatMap(claimedUntaxed),
  };
}

/**
 * Passes on only the parent type and the id, so a thing's tax can't affect the locks of an offer.
 * Acceptances pass the whole item instead.
 */
function claimedUntaxed({ parentAssetType, assetType }: Item): (string | undefined)[] {
  return claimed({ parentAssetType, assetType });
}

/**
 * Only assets are looked up. For other things, this checks that the kind is known on this chain,
 * not that the thing exists.
 */
async function checkOffered(judgment: Judgment, item: Item, target: string): Promise<void> {
  if (isAsset(item)) await assetOf(judgment, item);
  else kindOf(judgment, item, `toExchangeParentAssetType ${item.parentAssetType}`, target);
}

/**
 * Unlike `checkOffered`, this also looks up things that aren't assets, and refuses entities that
 * are gone.
 */
async function checkWanted(judgment: Judgment, item: Item, target: string): Promise<void> {
  const { verifiers, book, generation, height } = judgment;
  const { parentAssetType, sourceChainMagic: magic, assetType: id } = item;
  if (isAsset(item)) return void (await assetOf(judgment, item));
  const prop = `beExchangeParentAssetType ${parentAssetType}`;
  // On the home chain, an offer can't want a certificate.
  const isWantable = generation !== 'homeChain' || parentAssetType !== PARENT_ASSET_TYPE.CERTIFICATE;
  ensure(isWantable, 'PROP_IS_INVALID', { prop, target });
  const { lookup, exists } = kindOf(judgment, item, prop, target);
  // Here, only chains of the generation "general" check the name of the chain that a holding comes from.
  const known = generation === 'general' ? undefined : await book[lookup](magic, id);
  // Where the name isn't checked, the book's own name replaces the one in the offer, so a wrong
  // name there doesn't fail the lookup. If the book has no record, the offer's name is used.
  const chainName = known?.sourceChainName ?? item.sourceChainName;
  const { status } = await verifiers.helperLogicVerifier[exists](chainName, magic, id, height, book);
  // The status matters for entities only. Other kinds are done once the lookup has passed.
  if (parentAssetType !== PARENT_ASSET_TYPE.ENTITY) return;
  const reason = spelled('Entity already be destroy', generation);
  const refusal = spelled('ENTITY_ALREADY_DESTROY', generation) as ErrorKey;
  ensure(status !== STATUS.GONE, refusal, { entityId: id, reason });
}

/**
 * Returns the names of the book and verifier methods for a kind of holding. An unknown parent type
 * finds no kind and is refused, as is a certificate if the chain's generation has none. Callers
 * handle assets before they get here.
 */
function kindOf({ config }: Judgment, { parentAssetType }: Item, prop: string, target: string) {
  const kind = holdingKinds[parentAssetType];
  const isKnown = config.generation.certificates || parentAssetType !== PARENT_ASSET_TYPE.CERTIFICATE;
  ensure(kind && isKnown, 'PROP_IS_INVALID', { prop, target });
  return possessionKinds[kind.word];
}

/** Finds the offer by its signature, and compares the acceptance with it. */
function accepting<Key extends TransactionTypeKey, Offer extends TransactionTypeKey>(
  key: Key,
  offerKey: Offer,
  match: (judgment: Judgment, acceptance: ModelOf<Key>, offer: ModelOf<Offer>) => void,
  sidesOf: (acceptance: ModelOf<Key>) => Sides,
): VerifierRules<Key> {
  const [name, offerName] = [key, offerKey].map((type) => transactionTypes[type].transactionName);
  // These two types are always matched with their offer. For the others, `mustMatch` decides.
  const isPlain = key === 'BE_EXCHANGE_ASSET' || key === 'BE_EXCHANGE_SPECIAL_ASSET';
  const lower = (text: string) => text[0].toLowerCase() + text.slice(1);
  // A name such as `ToExchangeAnyTransaction` becomes `toExchangeAnyTransaction.range`, unless
  // `rangeOwners` has an entry for the type.
  const rangeName = `${rangeOwners[key] ?? lower(name)}.range`;
  return {
    async subject(acceptance, judgment) {
      // The generic key doesn't tell TypeScript that the record has this field, hence the cast.
      // `accepting` must be used only for types that have it.
      const { transactionSignature } = acceptance as unknown as { readonly transactionSignature: string };
      const offer = await findAnswered(judgment, offerKey, transactionSignature);
      const isDunmore = judgment.generation === 'dunmore';
      const isMulti = key === 'BE_EXCHANGE_ANY_MULTI';
      // On Dunmore, the offer behind a `BE_EXCHANGE_ANY_MULTI` goes by the name of the single
      // offer.
      const names = [name, isDunmore && isMulti ? 'ToExchangeAnyTransaction' : offerName] as const;
      checkAddressee(judgment, offer, names, isDunmore ? (key === 'BE_EXCHANGE_ASSET' ? ' ' : '.') : '');
      // Returning here skips the check of the range as well as the match. The offer has been found
      // and the addressee checked by then.
      if (!isPlain && !mustMatch(judgment)) return;
      // The cast relies on `findAnswered` having been asked for `offerKey`, so that the first
      // value is that type's record.
      match(judgment, acceptance, offer.asset.values[0] as ModelOf<Offer>);
      checkInRange(judgment, offer, lower(name), rangeName);
    },
    locks(acceptance) {
      const { transactionSignature } = acceptance as unknown as { readonly transactionSignature: string };
      const { offered, wanted } = sidesOf(acceptance);
      // The offer's signature is among the locks, so two acceptances of one offer share an id even
      // if they take different things. The things of both sides follow.
      return [transactionSignature, ...[...offered, ...wanted].flatMap(claimed)];
    },
  };
}
