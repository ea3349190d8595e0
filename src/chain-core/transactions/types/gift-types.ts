/*
 * Builds the rules for transactions that give an item away and for those that grab shares of it.
 * Two factories produce them, and each takes the function that turns a gift into an item, so
 * amounts of an asset and other items go through the same code. A giving transaction is verified
 * and then freezes its item for the sender; a grab names that transaction by signature and
 * releases a share. A grab carries a copy of the gift, so both sides run the same check of the
 * gift's fields.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { TransactionErrorId } from '#chain-core/model/errors/transaction-error-ids';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { GIFT_DISTRIBUTION_RULE } from '#chain-core/model/transactions/gift-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { advanceFee } from '../fees';
import type { ApplyStep } from './apply-events';
import { isZero, taxOf, type Item } from './holdings';
import type { TransactionTypeBase } from './type-base';
import type { Parties, RecordOf, TransactionBody, TypeTable } from './type-rules';

/** Types by which an account gives something away, and others grab their shares of it. */
export const giftTypes = {
  GIFT_ASSET: giving(assetIn),
  GRAB_ASSET: grabbing('giftAsset', assetIn),
  GIFT_ANY: giving(anyIn),
  GRAB_ANY: grabbing('giftAny', anyIn),
} satisfies TypeTable;

type GiftAny = RecordOf<'GIFT_ANY'>;
type Gift = RecordOf<'GIFT_ASSET'> | GiftAny;

/** Returns the item that is given away, or a share of it. */
type ItemIn<G> = (gift: G, amount?: string) => Item;

/**
 * Without an amount this is the whole gift; a grab passes its own. For a gift of "10", the amount
 * is "10" by default and "3" for a share of "3". The result has no tax information.
 */
function assetIn(gift: Gift, amount = gift.amount): Item {
  const { sourceChainName, sourceChainMagic, assetType } = gift;
  return { sourceChainName, sourceChainMagic, parentAssetType: PARENT_ASSET_TYPE.ASSETS, assetType, amount };
}

function anyIn(gift: GiftAny, amount = gift.amount): Item {
  const { parentAssetType, taxInformation } = gift;
  // The spread comes first, so the gift's own parent type replaces the ASSETS that `assetIn` fills
  // in. In the reverse order, a holding would be treated as an amount.
  return { ...assetIn(gift, amount), parentAssetType, taxInformation };
}

/** Rules for gifts. The transaction's range can limit who may grab. */
function giving<G extends Gift>(itemIn: ItemIn<G>) {
  return {
    recipient: 'none',
    range: 'any',
    storageKey: 'assetType',
    frozenReason: 'GIFT',
    verify(this: TransactionTypeBase, gift: G, body: TransactionBody) {
      const { giftDistributionRule: rule, beginUnfrozenBlockHeight: begin } = gift;
      const { fee, rangeType, effectiveBlockHeight: end } = body;
      verifyGift(this, gift, itemIn(gift), `${this.recordName}Asset`, body);
      ensure(rule !== GIFT_DISTRIBUTION_RULE.RANDOM_IN_RANGE || rangeType === 1, 'SHOULD_BE', {
        to_compare_prop: `rangeType ${rangeType}`,
        to_target: 'body',
        be_compare_prop: 1,
      });
      // The heights must differ: with an end of 100, a beginning of 99 passes and 100 is refused.
      // Only the giving side compares them, because a grab's body has an `effectiveBlockHeight` of
      // its own.
      ensure(!begin || begin < end, 'PROP_SHOULD_LT_FIELD', {
        prop: `beginUnfrozenBlockHeight ${begin}`,
        field: end,
        target: this.recordName,
      });
      this.verifyStorageValue(body, gift, this.recordName);
      const minFee = advanceFee(this.configHelper, this.key, gift);
      // Compares as BigInt, so large fees keep all their digits. A fee equal to the minimum is
      // enough.
      ensure(BigInt(fee) >= minFee, 'TRANSACTION_FEE_NOT_ENOUGH', {
        errorId: TransactionErrorId[this.generation].TRANSACTION_FEE_NOT_ENOUGH,
        minFee: String(minFee),
        target: 'body',
      });
    },
    *changes(
      this: TransactionTypeBase,
      gift: G,
      { sender }: Parties,
      transaction: Transaction,
    ): Iterable<ApplyStep> {
      const item = itemIn(gift);
      const frozen = this.frozenBy(transaction);
      if (item.parentAssetType === PARENT_ASSET_TYPE.ASSETS) {
        // One freeze serves several grabs, so it records how many times a part of it can be
        // released.
        const inShares = { ...frozen, totalUnfrozenTimes: gift.totalGrabableTimes };
        // Ends the generator, so an amount never reaches the steps for holdings and their taxes
        // below.
        return yield this.freezeAmount(this.assetInfo(item), item.amount, sender, inShares);
      }
      yield* this.freeze(item, sender, frozen);
      yield* this.freezeTaxes([item], sender, frozen);
    },
    moved: (gift: G) => [gift],
  } as const;
}

/**
 * Rules for grabs. The recipient is the giver. The ledger compares the copy of the gift, and computes the share again.
 */
function grabbing<Name extends string, G extends Gift>(giftName: Name, itemIn: ItemIn<G>) {
  // Both kinds of grab have the fields of GRAB_ASSET, except that the gift is found under
  // `giftName`: for GRAB_ANY, `giftAsset` goes and `giftAny` takes its place.
  type Grab = Omit<RecordOf<'GRAB_ASSET'>, 'giftAsset'> & Readonly<Record<Name, G>>;
  // Only the amount comes from the grab itself. The gift supplies the rest, so a share cannot name
  // another asset than its gift.
  const shareIn = (grab: Grab) => itemIn(grab[giftName], grab.amount);
  return {
    recipient: 'required',
    storageKey: 'transactionSignature',
    frozenReason: 'GIFT',
    async verify(this: TransactionTypeBase, grab: Grab, body: TransactionBody) {
      const { blockSignature, transactionSignature, amount, [giftName]: gift } = grab;
      const target = `${this.recordName}Asset`;
      const { isValidSignature } = this.baseHelper;
      this.checkField(blockSignature, isValidSignature, 'blockSignature', target);
      this.checkField(transactionSignature, isValidSignature, 'transactionSignature', target);
      this.verifyStorageValue(body, grab, this.recordName);
      this.checkAssetAmount(amount, 'amount', target);
      // Must come before `itemIn` reads the gift, or a missing one would end in a TypeError
      // instead of a refusal.
      ensure(gift, 'PARAM_LOST', { param: giftName });
      verifyGift(this, gift, itemIn(gift), `${giftName}Asset`, body);
      const malformed = this.key === 'GRAB_ASSET' ? 'NOT_EXIST' : 'PROP_IS_INVALID';
      await this.verifyCipherProof(grab, gift.cipherPublicKeys, body, target, malformed);
    },
    *changes(this: TransactionTypeBase, grab: Grab, parties: Parties): Iterable<ApplyStep> {
      const share = shareIn(grab);
      // Undefined for anything but an entity, so the step below is reached only for an entity
      // whose tax is zero.
      const tax = taxOf(share);
      yield* this.release(share, parties, grab.transactionSignature);
      // A tax of 0 was never frozen, so this event lets the ledger compare the tax with that of the entity.
      if (tax && isZero(tax.taxAssetPrealnum) && this.generation !== 'dunmore')
        yield* this.payTax(share, tax);
    },
    moved: (grab: Grab) => [shareIn(grab)],
  } as const;
}

/**
 * Shared by gifts and by the copies inside grabs, so a rule changed here applies to both. `target`
 * only tells the messages which record is meant.
 */
function verifyGift(
  checks: TransactionTypeBase,
  gift: Gift,
  item: Item,
  target: string,
  body: TransactionBody,
) {
  const { totalGrabableTimes: times, beginUnfrozenBlockHeight: begin, giftDistributionRule: rule } = gift;
  const { parentAssetType, amount } = item;
  const { isPositiveInteger } = checks.baseHelper;
  const { maxGrabTimesOfGiftAsset: most } = checks.configHelper;
  const isAmount = parentAssetType === PARENT_ASSET_TYPE.ASSETS;

  checks.checkCipherPublicKeys(gift.cipherPublicKeys, target);
  checks.checkParentAssetType(parentAssetType, 'parentAssetType', target);
  checks.checkLocalItem(item, target);
  checks.checkForm(times, isPositiveInteger, 'totalGrabableTimes', target);
  ensure(times <= most, 'PROP_SHOULD_LTE_FIELD', {
    prop: `totalGrabableTimes ${times}`,
    field: most,
    target,
  });
  // Compares with undefined, so that a 0 is checked, too, instead of counting as absent.
  if (begin !== undefined) checks.checkForm(begin, isPositiveInteger, 'beginUnfrozenBlockHeight', target);
  // A holding needs no rule, because one grabber gets it as a whole.
  if (isAmount || rule !== undefined)
    checks.checkForm(rule, isDistributionRule, 'giftDistributionRule', target);
  checks.checkAssetAmount(amount, 'amount', target);
  if (!isAmount) checks.checkWhole(amount, 'amount', target);
  checks.checkTaxOf(item, target, checks.toleratesStrayTax(body));
}

function isDistributionRule(value: unknown): boolean {
  // `in` alone would also accept a name such as "RANDOM_IN_RANGE", which is a key of the same
  // object. The integer check rules out strings first.
  return Number.isInteger(value) && (value as number) in GIFT_DISTRIBUTION_RULE;
}
