/*
 * Checks gifts and the grabs that answer them, as rules that the judge looks up by transaction
 * type. Both grab types go through `checkGrab`, which finds the gift on the chain by its
 * signature, compares the grab's copy of it with the original, and then has `checkShare` recompute
 * the amount that the grab claims. `shareOf` works from that copy, so the copy is compared before
 * its numbers are used. When `mustMatch` is false, the comparison, the key proof and the range are
 * skipped, but the share is still checked.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { GIFT_DISTRIBUTION_RULE } from '#chain-core/model/transactions/gift-models';
import type { MessageModel } from '#chain-core/model/wire/message-model';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import type { Judgment } from '../judgment';
import { claimHeight } from '../effects/amounts';
import { checkAddressee, checkInRange, checkKeyOfProof, Comparison, expectType, mustMatch } from './answers';
import { assetOf } from './asset-verifiers';
import { claimed } from './locks';
import type { VerifierTable } from './verifier-rules';

const grabsOnce = { action: 'grab asset', answered: 'gift' };

/** Gifts, and the shares that others grab of them. */
export const giftVerifiers = {
  GIFT_ASSET: { subject: async (gift, judgment) => void (await assetOf(judgment, gift)) },
  GIFT_ANY: {
    // Looks up the asset only for amounts. Other kinds of gift pass here without a lookup.
    async existence(gift, judgment) {
      if (gift.parentAssetType === PARENT_ASSET_TYPE.ASSETS) await assetOf(judgment, gift);
    },
    // Leaves the tax collector out, while a grab passes its whole `giftAny` and so locks the
    // collector too.
    locks: ({ parentAssetType, assetType }) => claimed({ parentAssetType, assetType }),
  },

  GRAB_ASSET: {
    subject: (grab, judgment) => checkGrab(judgment, 'GIFT_ASSET', grab, grab.giftAsset),
    locks: ({ transactionSignature }) => [transactionSignature],
    answersOnce: grabsOnce,
  },
  GRAB_ANY: {
    subject: (grab, judgment) => checkGrab(judgment, 'GIFT_ANY', grab, grab.giftAny),
    // A grab of DApp X taxed by account T locks the signature, X and T. For an amount `claimed`
    // returns an empty list, and only the signature is left.
    locks: ({ transactionSignature, giftAny }) => [transactionSignature, ...claimed(giftAny)],
    answersOnce: grabsOnce,
  },
} satisfies VerifierTable;

/** `GIFT_ASSET` has fewer fields than `GIFT_ANY`. */
type Gift = Omit<ModelOf<'GIFT_ASSET'>, keyof MessageModel | '_json'> &
  Partial<Pick<ModelOf<'GIFT_ANY'>, 'parentAssetType' | 'taxInformation'>>;
type GiftAny = Omit<ModelOf<'GIFT_ANY'>, keyof MessageModel | '_json'>;
type Grab = Omit<ModelOf<'GRAB_ASSET'>, keyof MessageModel | 'giftAsset' | '_json'>;

/**
 * `names` must keep the grab first and the gift second, because `checkCopy` reads them by
 * position.
 */
const words = {
  GIFT_ASSET: {
    gift: 'giftAsset',
    grab: 'grabAsset',
    names: ['GrabAssetTransaction', 'GiftAssetTransaction'],
  },
  GIFT_ANY: { gift: 'giftAny', grab: 'grabAny', names: ['GrabAnyTransaction', 'GiftAnyTransaction'] },
} as const;

/** Compares a grab with its gift, and with the signature of the gift's block, on which random shares depend. */
async function checkGrab(
  judgment: Judgment,
  key: keyof typeof words,
  grab: Grab,
  copy: Gift | GiftAny,
): Promise<void> {
  const { host, verifiers, height } = judgment;
  const { transactionSignature: signature } = grab;
  const { grab: grabName, gift: giftName, names } = words[key];
  const range = verifiers.transactionCore.transactionHelper.calcTransactionQueryRange(height);
  const found = await host.transactions.getTransactionAndBlockSignatureBySignature(signature, range);
  // Must come before `found!` is read below: that assertion holds only if `expectType` has refused
  // a missing transaction.
  const gift = await expectType(judgment, [key], signature, found?.transaction, grabName);
  checkAddressee(judgment, gift, names, '.');
  ensure(found!.blockSignature === grab.blockSignature, 'NOT_MATCH', {
    to_compare_prop: `blockSignature ${found!.blockSignature}`,
    be_compare_prop: `blockSignature ${grab.blockSignature}`,
    to_target: grabName,
    be_target: 'blockChain',
  });
  if (mustMatch(judgment)) {
    // The record's key in the asset differs between the two gift types, so the first value is
    // taken instead of a named field.
    const original = gift.asset.values[0] as Gift;
    checkCopy(judgment, original, copy as Gift, key);
    checkKeyOfProof(copy.cipherPublicKeys, grab.ciphertextSignature, grabName, giftName);
    checkInRange(judgment, gift, `${grabName}Transaction`, `${giftName}Transaction.range`);
  }
  await checkShare(judgment, grab, copy as Gift, key);
}

function checkCopy({ generation }: Judgment, original: Gift, copy: Gift, key: keyof typeof words): void {
  const { grab, gift, names } = words[key];
  // These are functions, so the records are turned into JSON only when a refusal text is built.
  const [given, grabbed] = [original, copy].map((record) => () => JSON.stringify(record));
  const detail = (to_compare_prop: string, be_compare_prop: string) => ({
    to_compare_prop,
    be_compare_prop,
    to_target: names[0],
    be_target: names[1],
  });
  const shown = () => detail(`${grab}.${gift}: ${grabbed()}`, `${gift}: ${given()}`);
  const shownKeys = () => detail(`trsAsset: ${given()}`, `${gift}: ${grabbed()}`);
  const place = `${grab}.${gift}`;
  const comparison = new Comparison(original, copy, shown, place);
  comparison.same('sourceChainMagic', 'sourceChainName', 'parentAssetType', 'assetType', 'amount');
  comparison.same('giftDistributionRule', 'totalGrabableTimes');
  comparison.sameOptional('beginUnfrozenBlockHeight', [], 'PROP_IS_REQUIRE');
  comparison.sameOptional('taxInformation', ['taxAssetPrealnum', 'taxCollector'], 'PROP_IS_REQUIRE');
  // Dunmore words a refusal about the key list differently, with the original gift first. The
  // records compared are the same.
  const keys = generation === 'dunmore' ? new Comparison(original, copy, shownKeys, place) : comparison;
  keys.sameList('cipherPublicKeys');
}

async function checkShare(
  judgment: Judgment,
  grab: Grab,
  gift: Gift,
  key: keyof typeof words,
): Promise<void> {
  // A `GIFT_ASSET` names no parent type, so it counts as an amount. A missing begin height becomes
  // 0, which holds no grab back.
  const { parentAssetType = PARENT_ASSET_TYPE.ASSETS, beginUnfrozenBlockHeight: begin = 0 } = gift;
  const isAmount = parentAssetType === PARENT_ASSET_TYPE.ASSETS;
  // Holdings are checked here, because the ledger stores the first height only for frozen amounts.
  const isBegun = isAmount || begin <= claimHeight(judgment) || !mustMatch(judgment);
  // With a begin height of 500, a grab of a DApp at claim height 499 is refused if `mustMatch`
  // holds, and one at 500 passes.
  ensure(isBegun, 'NOT_BEGIN_UNFROZEN_YET', { frozenId: grab.transactionSignature });
  // Anything but an amount is handed over whole, so its grab must state the amount "1".
  const share = isAmount ? await shareOf(judgment, grab, gift) : 1n;
  // Refuses both an unknown distribution rule, for which `shareOf` gives undefined, and a share of
  // 0n.
  ensure(share, 'PROP_IS_INVALID', { prop: 'calculate amount', target: 'giftAsset' });
  // Compared as text, so the amount must be written in plain decimal form: for a share of 25n,
  // "25" passes and "025" doesn't.
  ensure(grab.amount === String(share), 'SHOULD_BE', {
    to_compare_prop: `amount ${grab.amount}`,
    to_target: isAmount ? words[key].grab : words[key].gift,
    be_compare_prop: share,
  });
}

function shareOf(
  { transaction, verifiers }: Judgment,
  grab: Grab,
  { giftDistributionRule: rule, amount, totalGrabableTimes: times }: Gift,
): Promise<bigint> | bigint | undefined {
  const { transactionHelper: helper } = verifiers.transactionCore;
  switch (rule) {
    case GIFT_DISTRIBUTION_RULE.AVERAGE:
      return helper.calcGrabAverageGiftAssetNumber(amount, times);
    // Both random rules use one formula. It also takes the two accounts and the two signatures, so
    // the same gift can give different shares to different grabbers.
    case GIFT_DISTRIBUTION_RULE.RANDOM:
    case GIFT_DISTRIBUTION_RULE.RANDOM_IN_RANGE:
      return helper.calcGrabRandomGiftAssetNumber(
        transaction.senderId,
        grab.blockSignatureBuffer,
        grab.transactionSignatureBuffer,
        transaction.recipientId!,
        amount,
        times,
      );
    default:
      return undefined;
  }
}
