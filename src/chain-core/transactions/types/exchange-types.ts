import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { ApplyStep } from './apply-events';
import { checkNotZero } from './body-checks';
import {
  checkAtMost,
  checkNumber,
  checkPayment,
  checkPrice,
  checkQuantity,
  verifyAnyOffer,
  verifyAssetOffer,
  verifyMultiAcceptance,
  verifyMultiAll,
  verifyMultiOffer,
  verifyOfferSignature,
  verifySpecialOffer,
} from './exchange-checks';
import {
  isAsset,
  priceOfAll,
  sidesOfAcceptance,
  sidesOfAssetAcceptance,
  sidesOfAssetOffer,
  sidesOfMulti,
  sidesOfMultiAll,
  sidesOfOffer,
  sidesOfSpecialAcceptance,
  sidesOfSpecialOffer,
  type Sides,
} from './exchange-sides';
import { isZero, taxOf, type Item } from './holdings';
import type { TransactionTypeBase } from './type-base';
import type { Parties, TypeTable } from './type-rules';

/**
 * The taxes of several items are frozen as one amount. Its id is the offer's signature, followed by "_entity" in hex.
 */
const TAXES = '5f656e74697479';

/** Types by which accounts exchange assets and holdings: offers and their acceptances. */
export const exchangeTypes = {
  /** An amount of an asset for another asset, at a rate. */
  TO_EXCHANGE_ASSET: {
    ...offering(sidesOfAssetOffer),
    verify(offer) {
      verifyAssetOffer(this, offer);
      checkNotZero(offer.toExchangeNumber, 'toExchangeNumber', 'toExchangeAsset');
    },
  },

  /** Accepts an offer or a part of it, and contains a copy of the offer. */
  BE_EXCHANGE_ASSET: {
    ...accepting(sidesOfAssetAcceptance),
    async verify(acceptance, body) {
      const { exchangeAsset: offer, toExchangeNumber: taken, beExchangeNumber: paid } = acceptance;
      const target = 'beExchangeAsset';
      verifyOfferSignature(this, acceptance, body);
      checkNumber(this, taken, 'toExchangeNumber', target);
      checkNumber(this, paid, 'beExchangeNumber', target);
      verifyAssetOffer(this, offer);
      checkAtMost(taken, offer.toExchangeNumber, 'toExchangeNumber', target);
      // On other chains, the ledger compares the payment with the rate.
      if (this.generation === 'dunmore') checkPayment(acceptance, body, target);
      await this.verifyCipherProof(acceptance, offer.cipherPublicKeys, body, target);
    },
    /** All nodes apply the payment first, even if it is 0. */
    *changes(acceptance, parties) {
      const { offered, wanted } = sidesOfAssetAcceptance(acceptance);
      yield* this.handOver(wanted[0], parties);
      yield* this.release(offered[0], parties, acceptance.transactionSignature);
    },
  },

  /** A DApp id, a location name or an entity for an amount of an asset, or the other way round. */
  TO_EXCHANGE_SPECIAL_ASSET: {
    ...offering(sidesOfSpecialOffer),
    verify(offer) {
      verifySpecialOffer(this, offer);
    },
    moved: (offer) => sidesOfSpecialOffer(offer).offered.filter(isAsset),
  },

  /** Accepts the offer as a whole. */
  BE_EXCHANGE_SPECIAL_ASSET: {
    ...accepting(sidesOfSpecialAcceptance),
    async verify(acceptance, body) {
      const { exchangeSpecialAsset: offer } = acceptance;
      verifyOfferSignature(this, acceptance, body);
      verifySpecialOffer(this, offer);
      await this.verifyCipherProof(acceptance, offer.cipherPublicKeys, body, 'beExchangeSpecialAsset');
    },
    /**
     * All nodes apply the amount first, then the special item. An account that takes back its own offer doesn't pay: a
     * wanted special item belongs to somebody else.
     */
    *changes(acceptance, parties) {
      const { offered, wanted } = sidesOfSpecialAcceptance(acceptance);
      const isOwn = parties.sender.address === parties.recipientId;
      const payment = isOwn ? [] : this.handOver(wanted[0], parties);
      const release = this.release(offered[0], parties, acceptance.transactionSignature);
      const order = isAsset(wanted[0]) ? [payment, release] : [release, payment];
      for (const steps of order) yield* steps;
    },
    moved(acceptance) {
      const { offered, wanted } = sidesOfSpecialAcceptance(acceptance);
      return [...offered, ...wanted].filter(isAsset);
    },
  },

  /** One item for another. */
  TO_EXCHANGE_ANY: {
    ...offering(sidesOfOffer),
    verify(offer, body) {
      verifyAnyOffer(this, offer, body);
      checkNotZero(offer.toExchangeAssetPrealnum, 'toExchangeAssetPrealnum', 'toExchangeAny');
    },
  },

  /** Accepts an offer, and contains a copy of it. */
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
      verifyAnyOffer(this, offer, body);
      checkAtMost(taken, offer.toExchangeAssetPrealnum, 'toExchangeAssetPrealnum', target);
      this.checkTaxOf(sidesOfAcceptance(acceptance).wanted[0], target);
      await this.verifyCipherProof(acceptance, offer.cipherPublicKeys, body, target);
    },
  },

  /** Several items for one. Each can be taken separately, except a certificate that is offered for an asset. */
  TO_EXCHANGE_ANY_MULTI: {
    ...offering(sidesOfMulti, TAXES),
    verify(offer, body) {
      const isDunmore = this.generation === 'dunmore';
      const target = 'toExchangeAnyMulti';
      this.checkCipherPublicKeys(offer.cipherPublicKeys, target, {
        prop: this.generation === 'general' ? 'cipherPublicKeys' : `${target}.cipherPublicKeys`,
        target: isDunmore ? 'body' : target,
      });
      const priced = { prop: 'beExchangeAssetPrealnum', target: `${target}.beExchangeAsset` };
      const { offered, wanted } = verifyMultiOffer(this, offer);
      const isPriced = checkPrice(this, offered, wanted);
      this.checkTaxOf(wanted, priced.target, this.toleratesStrayTax(body));
      const entryTarget = 'toExchangeAnyMulti.toExchangeAssets.toExchangeAsset';
      for (const { amount } of offered) checkNotZero(amount, 'toExchangeAssetPrealnum', entryTarget);
      const { amount: price } = wanted;
      if (!isPriced) ensure(!price, 'SHOULD_NOT_EXIST', priced);
      else if (isAsset(wanted)) checkNotZero(price, `${priced.prop} ${price}`, priced.target);
      else this.checkWhole(price, priced.prop, priced.target);
    },
  },

  /** Accepts an offer: lists the items that are taken, and names the price of a single one. */
  BE_EXCHANGE_ANY_MULTI: {
    ...accepting(sidesOfMulti, TAXES, priceOfAll),
    async verify(acceptance, body) {
      const target = 'beExchangeAnyMulti';
      verifyOfferSignature(this, acceptance, body);
      const isDunmore = this.generation === 'dunmore';
      const { offered, wanted } = verifyMultiAcceptance(this, acceptance);
      checkPrice(this, offered, wanted);
      if (isDunmore) this.checkTaxOf(wanted, `${target}.beExchangeAsset`, this.toleratesStrayTax(body));
      const { amount: price, parentAssetType, taxInformation: tax } = wanted;
      checkNumber(this, price, 'beExchangeAsset.beExchangeAssetPrealnum', target);
      if (isDunmore && !isAsset(wanted) && body.senderId !== body.recipientId)
        this.checkWhole(price, 'beExchangeAssetPrealnum', `${target}.beExchangeAsset`);
      if (parentAssetType === PARENT_ASSET_TYPE.ENTITY) this.checkTaxInformation(tax, target);
      else ensure(!tax, 'SHOULD_NOT_EXIST', { prop: 'beExchangeAsset.taxInformation', target });
      await this.verifyCipherProof(acceptance, undefined, body, target);
    },
  },

  /** Several items for several others, which are only exchanged as a whole. */
  TO_EXCHANGE_ANY_MULTI_ALL: {
    ...offering(sidesOfMultiAll, TAXES),
    verify(offer) {
      this.checkCipherPublicKeys(offer.cipherPublicKeys, 'toExchangeAnyMultiAll');
      const { wanted } = verifyMultiAll(this, offer);
      const target = 'toExchangeAnyMultiAll.beExchangeAssets.beExchangeAsset';
      for (const item of wanted) checkQuantity(this, item, 'beExchangeAssetPrealnum', target);
    },
  },

  /** Accepts an offer, and lists the items of both its sides again. */
  BE_EXCHANGE_ANY_MULTI_ALL: {
    ...accepting(sidesOfMultiAll, TAXES),
    async verify(acceptance, body) {
      verifyOfferSignature(this, acceptance, body);
      verifyMultiAll(this, acceptance);
      await this.verifyCipherProof(acceptance, undefined, body, 'beExchangeAnyMultiAll');
    },
  },
} satisfies TypeTable;

/** Rules for offers, which freeze the offered items. The transaction's range can limit who may accept. */
function offering<Offer>(sidesOf: (offer: Offer) => Sides, taxes = '') {
  return {
    recipient: 'none',
    range: 'any',
    checksStorageLast: true,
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
      for (const item of wanted) yield* this.payTax(item, item.taxInformation);
    },
    moved: (offer: Offer) => sidesOf(offer).offered,
  } as const;
}

/**
 * Rules for acceptances. The recipient is the account that made the offer. Amounts can be 0: then an offered holding is
 * returned (except on Dunmore), and a wanted item isn't handed over.
 */
function accepting<Acceptance>(
  sidesOf: (acceptance: Acceptance) => Sides,
  taxes = '',
  priceOf = ({ amount }: Item, _taken: Sides['offered']) => amount,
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
      const { offered, wanted } = sidesOf(acceptance);
      for (const item of offered) yield* this.release(item, parties, frozenId, frozenId + taxes);
      for (const item of wanted) {
        const tax = taxOf(item);
        yield* this.payTax(item, tax);
        const isPaid = !isZero(item.amount);
        if (isPaid) yield* this.handOver({ ...item, amount: priceOf(item, offered) }, parties);
        if (tax) yield* this.pay(isPaid ? tax.taxAssetPrealnum : '0', parties.sender, tax.taxCollector);
      }
    },
    moved(acceptance: Acceptance) {
      const { offered, wanted } = sidesOf(acceptance);
      return [...offered, ...wanted];
    },
  } as const;
}
