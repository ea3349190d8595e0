/*
 * Describes nine kinds of transactions as constants, and turns each constant into a method that
 * creates the signed transaction and a method that quotes its fee. Both methods go through
 * `shape`, which picks the body's recipient and lets the constant build the asset from the
 * caller's records, so a quote measures the same kind of body and asset that is later signed.
 * Callers leave out the source chain and the cipher keys, which are filled in here. Nothing is
 * kept between calls: apart from the arguments, the results draw on the configured chain and the
 * base class.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type {
  BeExchangeAnyModel,
  BeExchangeAssetV1Model,
  ToExchangeAnyModel,
  ToExchangeAssetV1Model,
} from '#chain-core/model/transactions/exchange-models';
import type { GiftAnyModel, GrabAnyModel } from '#chain-core/model/transactions/gift-models';
import type {
  IssueEntityFactoryModel,
  IssueEntityMultiV1Model,
  IssueEntityV1Model,
} from '#chain-core/model/transactions/holding-models';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import { Injectable } from '#toolkit/module-store';
import {
  TransactionCreatorBase,
  type TransactionBodyOptions,
  type TransactionSecrets,
} from './transaction-creator';
import type { Source } from './types/apply-events';

export interface ExchangeTransactionArgs extends Pick<
  TransactionBodyOptions,
  'fee' | 'remark' | 'applyBlockHeight' | 'effectiveBlockHeight' | 'timestamp'
> {
  /** The recipient; for a gift, the only account that can grab it. Offers ignore this option. */
  readonly recipientId?: string;
  /** The signature of the offer, for accepting an offer of several items. */
  readonly transactionSignature?: string;
}

// The records of the assets, without the fields that the controller adds

export type EntityFactory = Omit<JsonOf<IssueEntityFactoryModel>, keyof Source>;
/**
 * Drops the chain fields on both levels, the issue and its nested factory, because `onChain`
 * writes them on both.
 */
type OfFactory<Issue> = Omit<Issue, keyof Source | 'entityFactory'> & {
  readonly entityFactory: EntityFactory;
};
export type Entity = OfFactory<JsonOf<IssueEntityV1Model>>;
export type Entities = OfFactory<JsonOf<IssueEntityMultiV1Model>>;
export type Offer = Omit<JsonOf<ToExchangeAnyModel>, 'cipherPublicKeys'>;
/**
 * Leaves out the nested offer, which callers pass as a second record. `beExchangeAny` puts it back
 * in. `Grab` does the same with its gift.
 */
export type Acceptance = Omit<JsonOf<BeExchangeAnyModel>, 'exchangeAny'>;
export type OfferedItem = JsonOf<ToExchangeAssetV1Model>;
export type WantedItem = JsonOf<BeExchangeAssetV1Model>;
export type Gift = Omit<JsonOf<GiftAnyModel>, 'cipherPublicKeys'>;
export type Grab = Omit<JsonOf<GrabAnyModel>, 'giftAny'>;

/** Makes signed transactions with entities, exchanges and gifts in JSON, and quotes fees for them. */
@Injectable('exchangeTransactionCtrl')
export class ExchangeTransactionCtrl extends TransactionCreatorBase {
  /**
   * These initializers run when an instance is made, not when the class is declared, so the
   * constants can stand below the class. An instance made before the module has finished loading
   * would fail with a ReferenceError.
   */
  readonly createIssueEntityFactoryTransactionJSON = this.creatorOf(issueEntityFactory);
  readonly createIssueEntityTransactionJSON = this.creatorOf(issueEntity);
  readonly createIssueEntityMultiTransactionJSON = this.creatorOf(issueEntityMulti);
  readonly createToExchangeAnyTransactionJSON = this.creatorOf(toExchangeAny);
  readonly createBeExchangeAnyTransactionJSON = this.creatorOf(beExchangeAny);
  readonly createToExchangeAnyMultiTransactionJSON = this.creatorOf(toExchangeAnyMulti);
  readonly createBeExchangeAnyMultiTransactionJSON = this.creatorOf(beExchangeAnyMulti);
  readonly createGiftAnyTransactionJSON = this.creatorOf(giftAny);
  readonly createGrabAnyTransactionJSON = this.creatorOf(grabAny);

  readonly getCreateIssueEntityFactoryTransactionMinFee = this.minFeeOf(issueEntityFactory);
  readonly getCreateIssueEntityTransactionMinFee = this.minFeeOf(issueEntity);
  readonly getCreateIssueEntityMultiTransactionMinFee = this.minFeeOf(issueEntityMulti);
  readonly getCreateToExchangeAnyTransactionMinFee = this.minFeeOf(toExchangeAny);
  readonly getCreateBeExchangeAnyTransactionMinFee = this.minFeeOf(beExchangeAny);
  readonly getCreateToExchangeAnyMultiTransactionMinFee = this.minFeeOf(toExchangeAnyMulti);
  readonly getCreateBeExchangeAnyMultiTransactionMinFee = this.minFeeOf(beExchangeAnyMulti);
  readonly getCreateGiftAnyTransactionMinFee = this.minFeeOf(giftAny);
  readonly getCreateGrabAnyTransactionMinFee = this.minFeeOf(grabAny);

  /**
   * The tuple type of the operation becomes the last parameters of the returned function. For
   * `beExchangeAny`, the call is (secrets, transaction, acceptance, offer), in that order.
   */
  private creatorOf<Records extends readonly object[]>(operation: Operation<Records>) {
    return async (
      secrets: TransactionSecrets,
      transaction: ExchangeTransactionArgs,
      ...records: Records
    ): Promise<TransactionJson> => {
      const { body, asset } = this.shape(operation, transaction, records);
      // The type of `shape` knows no fee, because quotes have none, so the caller's fee is set
      // here explicitly.
      return this.createJSON(operation.key, secrets, { ...body, fee: transaction.fee }, asset);
    };
  }

  /** Quotes 5% more than the minimum fee, because the digits of the real fee can make the transaction longer. */
  private minFeeOf<Records extends readonly object[]>(operation: Operation<Records>) {
    return async (
      transaction: Omit<ExchangeTransactionArgs, 'fee'>,
      ...records: Records
    ): Promise<string> => {
      const { body, asset } = this.shape(operation, transaction, records);
      // Most operations set no `measuredFee`, and then undefined is passed on.
      const least = await this.calcLeastFee(operation.key, body, asset, operation.measuredFee);
      // Multiplies before it divides, because division of bigints drops the fraction: 1001 gives
      // 105105 / 100 = 1051. Below 20 the addition vanishes: 19 gives 1995 / 100 = 19.
      return String((105n * least) / 100n);
    };
  }

  /**
   * Takes `recipientId` and `transactionSignature` out of the options, so that neither slips into
   * the body unchanged: the first is converted as the operation demands, the second goes to the
   * asset builder.
   */
  private shape<Records extends readonly object[]>(
    { recipient, asset }: Operation<Records>,
    { recipientId, transactionSignature, ...options }: Omit<ExchangeTransactionArgs, 'fee'>,
    records: Records,
  ) {
    const { chainName: sourceChainName, magic: sourceChainMagic } = this.config;
    const chain = { sourceChainName, sourceChainMagic };
    // Prepares all three forms, from which the operation's `recipient` selects one. For a
    // `recipientId` of "A", "none" gives undefined, "one" gives "A", and "range" gives an object
    // whose range is ["A"].
    const recipients = { none: undefined, one: recipientId, range: { type: 1, range: [recipientId ?? ''] } };
    return {
      body: { ...options, recipientId: recipients[recipient] },
      asset: asset(records, { chain, transactionSignature }),
    };
  }
}

/**
 * What distinguishes one kind of transaction from another. `Records` is a tuple, so it fixes the
 * number and order of the records that callers must pass.
 */
interface Operation<Records extends readonly object[]> {
  readonly key: TransactionTypeKey;
  readonly recipient: 'none' | 'one' | 'range';
  /** The fee in the trial transaction that measures the minimum fee. */
  readonly measuredFee?: 'AUTO';
  /**
   * Returns an object whose single key names the asset. It may throw to refuse the records, which
   * then stops a quote as well as a creation.
   */
  asset(records: Records, context: { chain: Source; transactionSignature?: string }): object;
}

/** Without cipher keys, nobody needs a secret to answer the offers and gifts made here. */
const open = { cipherPublicKeys: [] };

const issueEntityFactory: Operation<[issueEntityFactory: EntityFactory]> = {
  key: 'ISSUE_ENTITY_FACTORY_V1',
  recipient: 'one',
  // The chain is spread last, so it replaces fields of the same names that an untyped caller may
  // have left in the record.
  asset: ([factory], { chain }) => ({ issueEntityFactory: { ...factory, ...chain } }),
};
const issueEntity: Operation<[issueEntity: Entity]> = {
  key: 'ISSUE_ENTITY',
  recipient: 'one',
  asset: ([entity], { chain }) => ({ issueEntity: onChain(entity, chain) }),
};
const issueEntityMulti: Operation<[issueEntityMulti: Entities]> = {
  key: 'ISSUE_ENTITY_MULTI',
  recipient: 'one',
  asset: ([entities], { chain }) => ({ issueEntityMulti: onChain(entities, chain) }),
};
const toExchangeAny: Operation<[toExchangeAny: Offer]> = {
  key: 'TO_EXCHANGE_ANY',
  recipient: 'none',
  // `open` comes last here too: a key list that is passed in despite the type is replaced by the
  // empty one.
  asset: ([offer]) => ({ toExchangeAny: { ...offer, ...open } }),
};
const beExchangeAny: Operation<[beExchangeAny: Acceptance, exchangeAny: Offer]> = {
  key: 'BE_EXCHANGE_ANY',
  recipient: 'one',
  // The nested offer gets the same empty key list as in `toExchangeAny`. Callers therefore pass
  // the offer in the form in which they passed it there. Keep both places in step.
  asset: ([acceptance, offer]) => ({ beExchangeAny: { ...acceptance, exchangeAny: { ...offer, ...open } } }),
};
const toExchangeAnyMulti: Operation<[toExchangeAssets: readonly OfferedItem[], beExchangeAsset: WantedItem]> =
  {
    key: 'TO_EXCHANGE_ANY_MULTI',
    recipient: 'none',
    // The check comes before the asset is built, so an offer with a free certificate can't even
    // get a quote.
    asset: ([toExchangeAssets, beExchangeAsset]) => {
      refuseFreeCertificates(toExchangeAssets, beExchangeAsset);
      return { toExchangeAnyMulti: { ...open, toExchangeAssets, beExchangeAsset } };
    },
  };
const beExchangeAnyMulti: typeof toExchangeAnyMulti = {
  key: 'BE_EXCHANGE_ANY_MULTI',
  recipient: 'one',
  // Repeats the items and refers to the offer by its signature, instead of nesting the offer as
  // `beExchangeAny` does. The signature comes from the options, not from the records, and is
  // undefined if the caller gave none.
  asset: ([toExchangeAssets, beExchangeAsset], { transactionSignature }) => ({
    beExchangeAnyMulti: { transactionSignature, toExchangeAssets, beExchangeAsset },
  }),
};
const giftAny: Operation<[giftAny: Gift]> = {
  key: 'GIFT_ANY',
  recipient: 'range',
  measuredFee: 'AUTO',
  asset: ([gift]) => ({ giftAny: { ...gift, ...open } }),
};
const grabAny: Operation<[grabAny: Grab, giftAny: Gift]> = {
  key: 'GRAB_ANY',
  recipient: 'one',
  measuredFee: 'AUTO',
  // Nests the gift with the empty key list that `giftAny` gives it, as an acceptance does with its
  // offer.
  asset: ([grab, gift]) => ({ grabAny: { ...grab, giftAny: { ...gift, ...open } } }),
};

/**
 * Refuses a certificate in a list of items that are offered for an asset. Nodes multiply the price by the number of
 * taken items, but don't count certificates, so it would be free. An offer of a single item has a price for it.
 */
function refuseFreeCertificates(offered: readonly OfferedItem[], wanted: WantedItem): void {
  // Both arguments are checked before their fields are read, so that a missing one is refused with
  // its name instead of a TypeError. An empty list passes.
  ensure(offered, 'PARAM_LOST', { param: 'toExchangeAnyMulti.toExchangeAssets' });
  ensure(wanted, 'PARAM_LOST', { param: 'toExchangeAnyMulti.beExchangeAsset' });
  const { ASSETS, CERTIFICATE } = PARENT_ASSET_TYPE;
  // Both conditions must hold: one certificate among several items is enough for a refusal, but
  // only if the wanted item is of the ASSETS type.
  const isFree =
    wanted.beExchangeParentAssetType === ASSETS &&
    offered.some(({ toExchangeParentAssetType: kind }) => kind === CERTIFICATE);
  const prop = `toExchangeParentAssetType ${CERTIFICATE}`;
  ensure(!isFree, 'PROP_IS_INVALID', { prop, target: 'toExchangeAnyMulti' });
}

/**
 * Takes the factory out first, because it needs its own copy of the chain fields. The results are
 * new objects, so the caller's records stay unchanged.
 */
function onChain({ entityFactory, ...issue }: Entity | Entities, chain: Source) {
  return { ...issue, ...chain, entityFactory: { ...entityFactory, ...chain } };
}
