import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type {
  AssetExchangeWeightRatioModel,
  BeExchangeAnyModel,
  BeExchangeAnyMultiModel,
  BeExchangeAssetV1Model,
  ToExchangeAnyModel,
  ToExchangeAssetV1Model,
} from '#chain-core/model/transactions/exchange-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { ApplyStep } from './apply-events';
import { ensure } from './body-checks';
import { isNothing, taxOf, type Item, type Tax } from './holdings';
import type { TransactionTypeBase } from './type-base';
import type { Parties, TransactionBody, TypeTable } from './type-rules';

/** The taxes of several items are frozen as one amount, under the offer's signature and "_entity" in hex. */
const TAXES = '5f656e74697479';

/** Types by which accounts exchange anything for anything: one item for one, or several ("multi") for one. */
export const exchangeTypes = {
  TO_EXCHANGE_ANY: {
    ...offering(sidesOfOffer),
    verify(offer, body) {
      verifyOffer(this, offer, body);
      checkNotNothing(offer.toExchangeAssetPrealnum, 'toExchangeAssetPrealnum', 'toExchangeAny');
    },
  },

  /** Holds a copy of the offer. */
  BE_EXCHANGE_ANY: {
    ...accepting(sidesOfAcceptance),
    async verify(acceptance, body) {
      const {
        exchangeAny: offer,
        toExchangeAssetPrealnum: taken,
        beExchangeAssetPrealnum: paid,
      } = acceptance;
      const target = 'beExchangeAny';
      verifyOfferSignature(this, acceptance, body);
      checkNumber(this, taken, 'toExchangeAssetPrealnum', target);
      checkNumber(this, paid, 'beExchangeAssetPrealnum', target);
      verifyOffer(this, offer, body);
      ensure(BigInt(taken) <= BigInt(offer.toExchangeAssetPrealnum), 'PROP_SHOULD_LTE_FIELD', {
        prop: `toExchangeAssetPrealnum ${taken}`,
        field: offer.toExchangeAssetPrealnum,
        target,
      });
      this.checkTaxOf(sidesOfAcceptance(acceptance).wanted, target);
      await this.verifyCipherProof(acceptance, offer.cipherPublicKeys, body, target);
    },
  },

  /** Each of the items can be taken by itself. */
  TO_EXCHANGE_ANY_MULTI: {
    ...offering(sidesOfMulti, TAXES),
    verify(offer, body) {
      this.checkCipherPublicKeys(offer.cipherPublicKeys, 'toExchangeAnyMulti');
      const { offered, wanted, isPriced } = verifySides(this, offer, body);
      const entryTarget = 'toExchangeAnyMulti.toExchangeAssets.toExchangeAsset';
      for (const { amount } of offered) checkNotNothing(amount, 'toExchangeAssetPrealnum', entryTarget);
      const { amount: price } = wanted;
      const target = 'toExchangeAnyMulti.beExchangeAsset';
      if (!isPriced) ensure(!price, 'SHOULD_NOT_EXIST', { prop: 'beExchangeAssetPrealnum', target });
      else if (isAsset(wanted)) checkNotNothing(price, `beExchangeAssetPrealnum ${price}`, target);
      else this.checkWhole(price, 'beExchangeAssetPrealnum', target);
    },
  },

  /** Lists what it takes, and names the price of one item. */
  BE_EXCHANGE_ANY_MULTI: {
    ...accepting(sidesOfMulti, TAXES, totalPrice),
    async verify(acceptance, body) {
      const target = 'beExchangeAnyMulti';
      verifyOfferSignature(this, acceptance, body);
      const { wanted } = verifySides(this, acceptance, body);
      const { amount: price, parentAssetType, taxInformation: tax } = wanted;
      checkNumber(this, price, 'beExchangeAsset.beExchangeAssetPrealnum', target);
      if (this.generation === 'dunmore' && !isAsset(wanted) && body.senderId !== body.recipientId)
        this.checkWhole(price, 'beExchangeAssetPrealnum', `${target}.beExchangeAsset`);
      if (parentAssetType === PARENT_ASSET_TYPE.ENTITY) this.checkTaxInformation(tax, target);
      else ensure(!tax, 'SHOULD_NOT_EXIST', { prop: 'beExchangeAsset.taxInformation', target });
      await this.verifyCipherProof(acceptance, undefined, body, target);
    },
  },
} satisfies TypeTable;

interface Sides {
  readonly offered: readonly Item[];
  readonly wanted: Item;
}

/** Freezes what is offered. A range names who may accept; without one, anybody may. */
function offering<Offer>(sidesOf: (offer: Offer) => Sides, taxes = '') {
  return {
    recipient: 'none',
    range: 'any',
    frozenReason: 'EXCHANGE',
    *changes(
      this: TransactionTypeBase,
      offer: Offer,
      { sender }: Parties,
      transaction: Transaction,
    ): Iterable<ApplyStep> {
      const { offered, wanted } = sidesOf(offer);
      const frozen = this.frozenBy(transaction);
      for (const item of offered) yield* this.freeze(item, sender, frozen);
      yield* this.freezeTaxes(offered, sender, { ...frozen, frozenId: frozen.frozenId + taxes });
      yield* this.payTax(wanted, wanted.taxInformation);
    },
    moved: (offer: Offer) => sidesOf(offer).offered,
  } as const;
}

/**
 * The recipient is who made the offer. The sides have the amounts that are taken and paid. "0" is possible for both:
 * it returns a holding, and hands nothing over.
 */
function accepting<Acceptance>(
  sidesOf: (acceptance: Acceptance) => Sides,
  taxes = '',
  totalOf = ({ wanted }: Sides) => wanted.amount,
) {
  return {
    recipient: 'required',
    storageKey: 'transactionSignature',
    frozenReason: 'EXCHANGE',
    *changes(
      this: TransactionTypeBase,
      acceptance: Acceptance & { readonly transactionSignature: string },
      parties: Parties,
    ): Iterable<ApplyStep> {
      const { transactionSignature: frozenId } = acceptance;
      const sides = sidesOf(acceptance);
      const { offered, wanted } = sides;
      for (const item of offered) yield* this.release(item, parties, frozenId, frozenId + taxes);
      const tax = taxOf(wanted);
      yield* this.payTax(wanted, tax);
      const isPaid = !isNothing(wanted.amount);
      if (isPaid) yield* this.handOver({ ...wanted, amount: totalOf(sides) }, parties);
      if (tax) yield* this.pay(isPaid ? tax.taxAssetPrealnum : '0', parties.sender, tax.taxCollector);
    },
    moved(acceptance: Acceptance) {
      const { offered, wanted } = sidesOf(acceptance);
      return [...offered, wanted];
    },
  } as const;
}

/** All nodes count the items alike: those of which nothing is taken, too, but no certificates. */
function totalPrice({ offered, wanted }: Sides): string {
  const items = offered.filter(({ parentAssetType }) => parentAssetType !== PARENT_ASSET_TYPE.CERTIFICATE);
  return String(BigInt(wanted.amount) * BigInt(items.length));
}

// The sides as items

type OfferedSide = JsonOf<ToExchangeAssetV1Model>;
type WantedSide = Omit<JsonOf<BeExchangeAssetV1Model>, 'taxInformation'>;
type OneForOne = OfferedSide & WantedSide;
type SeveralForOne = Pick<JsonOf<BeExchangeAnyMultiModel>, 'toExchangeAssets' | 'beExchangeAsset'>;

function sidesOfOffer(offer: OneForOne): Sides {
  return { offered: [offeredItem(offer)], wanted: wantedItem(offer) };
}

function sidesOfAcceptance({
  exchangeAny: offer,
  toExchangeAssetPrealnum: taken,
  beExchangeAssetPrealnum: paid,
  taxInformation,
}: Omit<JsonOf<BeExchangeAnyModel>, 'exchangeAny'> & { readonly exchangeAny: OneForOne }): Sides {
  return {
    offered: [{ ...offeredItem(offer), amount: taken }],
    wanted: { ...wantedItem(offer, taxInformation), amount: paid },
  };
}

function sidesOfMulti({ toExchangeAssets, beExchangeAsset }: SeveralForOne): Sides {
  return {
    offered: toExchangeAssets.map(offeredItem),
    wanted: wantedItem(beExchangeAsset, beExchangeAsset.taxInformation),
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

/** The tax comes by itself: in an offer of one item, `taxInformation` is that of the other side. */
function wantedItem(side: WantedSide, taxInformation?: Tax): Item {
  return {
    sourceChainName: side.beExchangeChainName,
    sourceChainMagic: side.beExchangeSource,
    parentAssetType: side.beExchangeParentAssetType,
    assetType: side.beExchangeAssetType,
    amount: side.beExchangeAssetPrealnum ?? '',
    taxInformation,
  };
}

// Checks

const offeredNames = { chainName: 'toExchangeChainName', assetType: 'toExchangeAssetType' };
const wantedNames = { chainName: 'beExchangeChainName', assetType: 'beExchangeAssetType' };

function isAsset({ parentAssetType }: Item): boolean {
  return parentAssetType === PARENT_ASSET_TYPE.ASSETS;
}

function verifyOfferSignature(
  type: TransactionTypeBase,
  acceptance: JsonOf<BeExchangeAnyModel> | JsonOf<BeExchangeAnyMultiModel>,
  body: TransactionBody,
): void {
  const { isValidSignature } = type.baseHelper;
  type.checkField(acceptance.transactionSignature, isValidSignature, 'transactionSignature', type.recordName);
  type.verifyStorageValue(body, acceptance, type.recordName);
}

function verifyOffer(type: TransactionTypeBase, offer: JsonOf<ToExchangeAnyModel>, body: TransactionBody) {
  const target = 'toExchangeAnyAsset';
  ensure(offer, 'PARAM_LOST', { param: 'toExchangeAny' });
  const [offered, wanted] = [offeredItem(offer), wantedItem(offer)];
  type.checkCipherPublicKeys(offer.cipherPublicKeys, target);
  type.checkParentAssetType(offered.parentAssetType, 'toExchangeParentAssetType', target);
  type.checkParentAssetType(wanted.parentAssetType, 'beExchangeParentAssetType', target);
  type.checkLocalItem(offered, target, offeredNames);
  type.checkLocalItem(wanted, target, wantedNames);
  checkNumber(type, offered.amount, 'toExchangeAssetPrealnum', target);

  const [price, priceName] = [wanted.amount, 'beExchangeAssetPrealnum'];
  const { assetExchangeWeightRatio: ratio } = offer;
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
    if (!isAsset(offered)) type.checkWhole(offered.amount, 'toExchangeAssetPrealnum', target);
    ensure(price, 'PROP_IS_REQUIRE', { prop: priceName, target });
    if (isAsset(offered)) type.checkWhole(price, priceName, target);
    checkRatio(type, ratio, false, target);
    checkNumber(type, price, priceName, target);
    if (isAsset(wanted)) checkNotNothing(price, priceName, target);
    else type.checkWhole(price, priceName, target);
    if (type.generation === 'dunmore' && !isAsset(offered) && !isAsset(wanted))
      checkDifference('beExchangeAssetType');
  }
  if (type.generation === 'homeChain') checkDifference('toExchangeAssetType');
  type.checkTaxOf(offered, target, type.toleratesStrayTax(body));
}

/** An offer of several items and its acceptance. Amounts of assets for another asset have rates in place of a price. */
function verifySides(type: TransactionTypeBase, record: SeveralForOne, body: TransactionBody) {
  const { recordName } = type;
  const isDunmore = type.generation === 'dunmore';
  const isOffer = recordName === 'toExchangeAnyMulti';
  const wantedTarget = `${recordName}.beExchangeAsset`;
  const entryTarget = `${recordName}.toExchangeAssets.toExchangeAsset`;
  const { toExchangeAssets: entries, beExchangeAsset } = record;
  ensure(entries, 'PARAM_LOST', { param: `${recordName}.toExchangeAssets` });
  ensure(beExchangeAsset, 'PARAM_LOST', { param: wantedTarget });
  ensure(entries.length > 0, 'PROP_LENGTH_SHOULD_GT_FIELD', {
    prop: 'toExchangeAssets',
    field: 0,
    target: recordName,
  });
  const { offered, wanted } = sidesOfMulti(record);
  type.checkParentAssetType(wanted.parentAssetType, 'beExchangeParentAssetType', wantedTarget);
  type.checkLocalItem(wanted, wantedTarget, wantedNames);

  const checkDifference = ({ assetType }: Item, target: string) =>
    ensure(assetType !== wanted.assetType, 'SHOULD_NOT_BE', {
      to_compare_prop: `beExchangeAssetType ${wanted.assetType}`,
      to_target: target,
      be_compare_prop: assetType,
    });
  // Elsewhere, only a holding cannot be exchanged for itself.
  const mustDiffer = isOffer && !isDunmore;
  const seen = new Set<string>();
  offered.forEach((item, index) => {
    ensure(!seen.has(item.assetType), 'SHOULD_NOT_DUPLICATE', {
      prop: `toExchangeAssets ${JSON.stringify(entries)}`,
      target: recordName,
    });
    seen.add(item.assetType);
    type.checkParentAssetType(item.parentAssetType, 'toExchangeParentAssetType', entryTarget);
    type.checkLocalItem(item, entryTarget, offeredNames);
    checkNumber(type, item.amount, 'toExchangeAssetPrealnum', entryTarget);
    type.checkTaxOf(item, entryTarget);
    if (isOffer && !isAsset(item))
      type.checkWhole(item.amount, 'toExchangeAssetPrealnum', `${recordName}.toExchangeAssets`);
    const isRated = isAsset(item) && isAsset(wanted);
    checkRatio(type, entries[index].assetExchangeWeightRatio, isRated, entryTarget);
    if (!mustDiffer && !isAsset(item) && !isAsset(wanted))
      checkDifference(item, 'toExchangeAnyMulti.beExchangeAsset');
  });
  if (mustDiffer) offered.forEach((item) => checkDifference(item, 'toExchangeAsset'));

  const isPriced = ![...offered, wanted].every(isAsset);
  if (isPriced) checkNumber(type, wanted.amount, 'beExchangeAssetPrealnum', wantedTarget);
  if (isOffer || isDunmore) type.checkTaxOf(wanted, wantedTarget, type.toleratesStrayTax(body));
  return { offered, wanted, isPriced };
}

function checkNumber(type: TransactionTypeBase, amount: string, prop: string, target: string): void {
  ensure(amount, 'PROP_IS_REQUIRE', { prop, target });
  ensure(type.baseHelper.isValidAssetNumber(amount), 'PROP_IS_INVALID', { prop, target });
}

function checkNotNothing(amount: string, prop: string, target: string): void {
  ensure(!isNothing(amount), 'PROP_SHOULD_GT_FIELD', { prop, field: '0', target });
}

/** Assets for another asset have a rate, and nothing else has. */
function checkRatio(
  type: TransactionTypeBase,
  ratio: JsonOf<AssetExchangeWeightRatioModel> | undefined,
  isRated: boolean,
  target: string,
): void {
  const prop = 'assetExchangeWeightRatio';
  if (!isRated) return ensure(!ratio, 'SHOULD_NOT_EXIST', { prop, target });
  ensure(ratio, 'PROP_IS_REQUIRE', { prop, target });
  ensure(type.baseHelper.isValidAssetExchangeWeightRatio(ratio), 'PROP_IS_INVALID', {
    prop: `${prop} ${JSON.stringify(ratio)}`,
    target,
  });
}
