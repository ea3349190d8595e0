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

const { ASSETS, CERTIFICATE, ENTITY } = PARENT_ASSET_TYPE;

const offer = { recipient: 'none', range: 'any', frozenReason: 'EXCHANGE' } as const;
const acceptance = {
  recipient: 'required',
  storageKey: 'transactionSignature',
  frozenReason: 'EXCHANGE',
} as const;

/**
 * An offer freezes what it gives. An acceptance names the offer by its signature and goes to its sender: it takes what
 * was frozen and hands over what was wanted. Either amount may be "0": nothing is taken, or nothing is paid.
 */
export const exchangeTypes = {
  TO_EXCHANGE_ANY: {
    ...offer,
    verify(record, body) {
      verifyOffer(this, record, body);
      checkNotNothing(record.toExchangeAssetPrealnum, 'toExchangeAssetPrealnum', 'toExchangeAny');
    },
    changes(record, parties, transaction) {
      return freezeOffered(this, sidesOfOffer(record), parties, transaction);
    },
    moved: (record) => sidesOfOffer(record).offered,
  },

  /** Holds a copy of the offer. */
  BE_EXCHANGE_ANY: {
    ...acceptance,
    async verify(record, body) {
      const { exchangeAny, toExchangeAssetPrealnum: taken, beExchangeAssetPrealnum: paid } = record;
      const target = 'beExchangeAny';
      verifyOfferSignature(this, record, body);
      checkNumber(this, taken, 'toExchangeAssetPrealnum', target);
      checkNumber(this, paid, 'beExchangeAssetPrealnum', target);
      verifyOffer(this, exchangeAny, body);
      ensure(BigInt(taken) <= BigInt(exchangeAny.toExchangeAssetPrealnum), 'PROP_SHOULD_LTE_FIELD', {
        prop: `toExchangeAssetPrealnum ${taken}`,
        field: exchangeAny.toExchangeAssetPrealnum,
        target,
      });
      this.checkTaxOf(sidesOfAcceptance(record).wanted, target);
      await this.verifyCipherProof(record, exchangeAny.cipherPublicKeys, body, target);
    },
    changes(record, parties) {
      return exchange(this, sidesOfAcceptance(record), parties, record.transactionSignature);
    },
    moved: (record) => itemsOf(sidesOfAcceptance(record)),
  },

  /** Offers several items for one. Each can be taken by itself. */
  TO_EXCHANGE_ANY_MULTI: {
    ...offer,
    verify(record, body) {
      this.checkCipherPublicKeys(record.cipherPublicKeys, 'toExchangeAnyMulti');
      const isPriced = verifySides(this, record, body);
      for (const { toExchangeAssetPrealnum: amount } of record.toExchangeAssets) {
        checkNotNothing(
          amount,
          'toExchangeAssetPrealnum',
          'toExchangeAnyMulti.toExchangeAssets.toExchangeAsset',
        );
      }
      const { beExchangeAssetPrealnum: price, beExchangeParentAssetType: kind } = record.beExchangeAsset;
      const target = 'toExchangeAnyMulti.beExchangeAsset';
      if (!isPriced) ensure(!price, 'SHOULD_NOT_EXIST', { prop: 'beExchangeAssetPrealnum', target });
      else if (kind === ASSETS) checkNotNothing(price!, `beExchangeAssetPrealnum ${price}`, target);
      else this.checkWhole(price, 'beExchangeAssetPrealnum', target);
    },
    changes(record, parties, transaction) {
      return freezeOffered(this, sidesOfMulti(record), parties, transaction, TAXES);
    },
    moved: (record) => sidesOfMulti(record).offered,
  },

  /** Lists what it takes. It pays the price for each item, but nothing for certificates. */
  BE_EXCHANGE_ANY_MULTI: {
    ...acceptance,
    async verify(record, body) {
      const target = 'beExchangeAnyMulti';
      verifyOfferSignature(this, record, body);
      verifySides(this, record, body);
      const { wanted } = sidesOfMulti(record);
      checkNumber(this, wanted.amount, 'beExchangeAsset.beExchangeAssetPrealnum', target);
      const takesBack = body.senderId === body.recipientId;
      if (this.generation === 'dunmore' && wanted.parentAssetType !== ASSETS && !takesBack) {
        this.checkWhole(wanted.amount, 'beExchangeAssetPrealnum', `${target}.beExchangeAsset`);
      }
      if (wanted.parentAssetType === ENTITY) this.checkTaxInformation(wanted.taxInformation, target);
      else {
        const prop = 'beExchangeAsset.taxInformation';
        ensure(!wanted.taxInformation, 'SHOULD_NOT_EXIST', { prop, target });
      }
      await this.verifyCipherProof(record, undefined, body, target);
    },
    changes(record, parties) {
      const sides = sidesOfMulti(record);
      const priced = sides.offered.filter(({ parentAssetType }) => parentAssetType !== CERTIFICATE);
      const total = String(BigInt(sides.wanted.amount) * BigInt(priced.length));
      return exchange(this, sides, parties, record.transactionSignature, TAXES, total);
    },
    moved: (record) => itemsOf(sidesOfMulti(record)),
  },
} satisfies TypeTable;

// What changes hands

interface Sides {
  readonly offered: readonly Item[];
  readonly wanted: Item;
}

type OfferedSide = JsonOf<ToExchangeAssetV1Model>;
type WantedSide = Omit<JsonOf<BeExchangeAssetV1Model>, 'taxInformation'>;

function offeredItem(side: OfferedSide, amount = side.toExchangeAssetPrealnum): Item {
  return {
    sourceChainName: side.toExchangeChainName,
    sourceChainMagic: side.toExchangeSource,
    parentAssetType: side.toExchangeParentAssetType,
    assetType: side.toExchangeAssetType,
    amount,
    taxInformation: side.taxInformation,
  };
}

/** In an offer for one item, the tax is that of the other side. */
function wantedItem(
  side: WantedSide,
  taxInformation?: Tax,
  amount = side.beExchangeAssetPrealnum ?? '',
): Item {
  return {
    sourceChainName: side.beExchangeChainName,
    sourceChainMagic: side.beExchangeSource,
    parentAssetType: side.beExchangeParentAssetType,
    assetType: side.beExchangeAssetType,
    amount,
    taxInformation,
  };
}

type OneForOne = OfferedSide & WantedSide;

function sidesOfOffer(record: OneForOne): Sides {
  return { offered: [offeredItem(record)], wanted: wantedItem(record) };
}

function sidesOfAcceptance({
  exchangeAny,
  toExchangeAssetPrealnum: taken,
  beExchangeAssetPrealnum: paid,
  taxInformation,
}: Omit<JsonOf<BeExchangeAnyModel>, 'exchangeAny'> & { readonly exchangeAny: OneForOne }): Sides {
  return {
    offered: [offeredItem(exchangeAny, taken)],
    wanted: wantedItem(exchangeAny, taxInformation, paid),
  };
}

type SeveralForOne = Pick<JsonOf<BeExchangeAnyMultiModel>, 'toExchangeAssets' | 'beExchangeAsset'>;

function sidesOfMulti({ toExchangeAssets, beExchangeAsset }: SeveralForOne): Sides {
  return {
    offered: toExchangeAssets.map((side) => offeredItem(side)),
    wanted: wantedItem(beExchangeAsset, beExchangeAsset.taxInformation),
  };
}

function itemsOf({ offered, wanted }: Sides): Item[] {
  return [...offered, wanted];
}

// Changes

/** The taxes of several items are frozen as one amount, under the offer's signature and "_entity" in hex. */
const TAXES = '5f656e74697479';

function* freezeOffered(
  type: TransactionTypeBase,
  { offered, wanted }: Sides,
  { sender }: Parties,
  transaction: Transaction,
  taxes = '',
): Iterable<ApplyStep> {
  const frozen = type.frozenBy(transaction);
  for (const item of offered) yield* type.freeze(item, sender, frozen);
  yield* type.freezeTaxes(offered, sender, { ...frozen, frozenId: frozen.frozenId + taxes });
  yield* type.payTax(wanted, wanted.taxInformation);
}

/** @param total is what is paid in all. */
function* exchange(
  type: TransactionTypeBase,
  { offered, wanted }: Sides,
  parties: Parties,
  offerId: string,
  taxes = '',
  total = wanted.amount,
): Iterable<ApplyStep> {
  for (const item of offered) yield* type.release(item, parties, offerId, offerId + taxes);
  const tax = taxOf(wanted);
  yield* type.payTax(wanted, tax);
  const isPaid = !isNothing(wanted.amount);
  if (isPaid) yield* type.handOver({ ...wanted, amount: total }, parties);
  if (tax) yield* type.pay(isPaid ? tax.taxAssetPrealnum : '0', parties.sender, tax.taxCollector);
}

// Checks

const offeredNames = { chainName: 'toExchangeChainName', assetType: 'toExchangeAssetType' };
const wantedNames = { chainName: 'beExchangeChainName', assetType: 'beExchangeAssetType' };

function verifyOfferSignature(
  type: TransactionTypeBase,
  record: JsonOf<BeExchangeAnyModel> | JsonOf<BeExchangeAnyMultiModel>,
  body: TransactionBody,
): void {
  const { isValidSignature } = type.baseHelper;
  type.checkField(record.transactionSignature, isValidSignature, 'transactionSignature', type.recordName);
  type.verifyStorageValue(body, record, type.recordName);
}

function verifyOffer(type: TransactionTypeBase, offer: JsonOf<ToExchangeAnyModel>, body: TransactionBody) {
  const target = 'toExchangeAnyAsset';
  ensure(offer, 'PARAM_LOST', { param: 'toExchangeAny' });
  const { beExchangeAssetPrealnum: price, assetExchangeWeightRatio: ratio } = offer;
  const [offered, wanted] = [offeredItem(offer), wantedItem(offer)];
  type.checkCipherPublicKeys(offer.cipherPublicKeys, target);
  type.checkParentAssetType(offered.parentAssetType, 'toExchangeParentAssetType', target);
  type.checkParentAssetType(wanted.parentAssetType, 'beExchangeParentAssetType', target);
  type.checkLocalItem(offered, target, offeredNames);
  type.checkLocalItem(wanted, target, wantedNames);
  checkNumber(type, offered.amount, 'toExchangeAssetPrealnum', target);

  const isAsset = offered.parentAssetType === ASSETS;
  const wantsAsset = wanted.parentAssetType === ASSETS;
  const checkDifference = (name: string) =>
    ensure(offered.assetType !== wanted.assetType, 'SHOULD_NOT_BE', {
      to_compare_prop: `${name} ${offered.assetType}`,
      to_target: 'toExchangeAny',
      be_compare_prop: wanted.assetType,
    });
  if (type.generation === 'general') checkDifference('toExchangeAssetType');
  if (isAsset && wantsAsset) {
    ensure(!price, 'SHOULD_NOT_EXIST', { prop: 'beExchangeAssetPrealnum', target });
    checkRatio(type, ratio, true, target);
  } else {
    if (!isAsset) type.checkWhole(offered.amount, 'toExchangeAssetPrealnum', target);
    ensure(price, 'PROP_IS_REQUIRE', { prop: 'beExchangeAssetPrealnum', target });
    if (isAsset) type.checkWhole(price, 'beExchangeAssetPrealnum', target);
    checkRatio(type, ratio, false, target);
    checkNumber(type, price, 'beExchangeAssetPrealnum', target);
    if (wantsAsset) checkNotNothing(price, 'beExchangeAssetPrealnum', target);
    else type.checkWhole(price, 'beExchangeAssetPrealnum', target);
  }
  if (type.generation === 'homeChain') checkDifference('toExchangeAssetType');
  if (type.generation === 'dunmore' && !isAsset && !wantsAsset) checkDifference('beExchangeAssetType');
  type.checkTaxOf(offered, target, type.toleratesStrayTax(body));
}

/** @returns whether there is a price: amounts of assets for another asset have rates instead. */
function verifySides(type: TransactionTypeBase, record: SeveralForOne, body: TransactionBody): boolean {
  const { recordName } = type;
  const isDunmore = type.generation === 'dunmore';
  const isOffer = recordName === 'toExchangeAnyMulti';
  /** No offer of an item for itself; where it isn't strict, that holds for holdings only. */
  const isStrict = isOffer && !isDunmore;
  const wantedTarget = `${recordName}.beExchangeAsset`;
  const entryTarget = `${recordName}.toExchangeAssets.toExchangeAsset`;
  ensure(record.toExchangeAssets, 'PARAM_LOST', { param: `${recordName}.toExchangeAssets` });
  ensure(record.beExchangeAsset, 'PARAM_LOST', { param: wantedTarget });
  ensure(record.toExchangeAssets.length > 0, 'PROP_LENGTH_SHOULD_GT_FIELD', {
    prop: 'toExchangeAssets',
    field: 0,
    target: recordName,
  });
  const { offered, wanted } = sidesOfMulti(record);
  const wantsAsset = wanted.parentAssetType === ASSETS;
  type.checkParentAssetType(wanted.parentAssetType, 'beExchangeParentAssetType', wantedTarget);
  type.checkLocalItem(wanted, wantedTarget, wantedNames);

  const checkDifference = (assetType: string, place: string) =>
    ensure(assetType !== wanted.assetType, 'SHOULD_NOT_BE', {
      to_compare_prop: `beExchangeAssetType ${wanted.assetType}`,
      to_target: place,
      be_compare_prop: assetType,
    });
  const seen = new Set<string>();
  offered.forEach((item, index) => {
    const { assetType, parentAssetType, amount } = item;
    const isAsset = parentAssetType === ASSETS;
    ensure(!seen.has(assetType), 'SHOULD_NOT_DUPLICATE', {
      prop: `toExchangeAssets ${JSON.stringify(record.toExchangeAssets)}`,
      target: recordName,
    });
    seen.add(assetType);
    type.checkParentAssetType(parentAssetType, 'toExchangeParentAssetType', entryTarget);
    type.checkLocalItem(item, entryTarget, offeredNames);
    checkNumber(type, amount, 'toExchangeAssetPrealnum', entryTarget);
    type.checkTaxOf(item, entryTarget);
    if (isOffer && !isAsset)
      type.checkWhole(amount, 'toExchangeAssetPrealnum', `${recordName}.toExchangeAssets`);
    const { assetExchangeWeightRatio: ratio } = record.toExchangeAssets[index]!;
    checkRatio(type, ratio, isAsset && wantsAsset, entryTarget);
    if (!isStrict && !isAsset && !wantsAsset)
      checkDifference(assetType, 'toExchangeAnyMulti.beExchangeAsset');
  });
  if (isStrict) offered.forEach(({ assetType }) => checkDifference(assetType, 'toExchangeAsset'));

  const isPriced = !wantsAsset || offered.some(({ parentAssetType }) => parentAssetType !== ASSETS);
  if (isPriced) checkNumber(type, wanted.amount, 'beExchangeAssetPrealnum', wantedTarget);
  if (isOffer || isDunmore) type.checkTaxOf(wanted, wantedTarget, type.toleratesStrayTax(body));
  return isPriced;
}

function checkNumber(type: TransactionTypeBase, amount: string, prop: string, target: string): void {
  ensure(amount, 'PROP_IS_REQUIRE', { prop, target });
  ensure(type.baseHelper.isValidAssetNumber(amount), 'PROP_IS_INVALID', { prop, target });
}

function checkNotNothing(amount: string, prop: string, target: string): void {
  ensure(!isNothing(amount), 'PROP_SHOULD_GT_FIELD', { prop, field: '0', target });
}

/** Amounts of one asset for amounts of another have a rate, and nothing else has. */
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
