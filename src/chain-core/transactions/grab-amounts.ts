import { bytesToNumberBE, concatBytes } from '@noble/curves/utils.js';
import { md5 } from '@noble/hashes/legacy.js';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { ensure } from '#chain-core/model/errors/refusals';
import {
  GIFT_DISTRIBUTION_RULE,
  GrabAssetModel,
  type GiftAssetModel,
} from '#chain-core/model/transactions/gift-models';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import { encodeStringToUTF8 } from '#toolkit/bytes';
import { proveCipherSecret } from './cipher-proofs';

/**
 * How much of a gift one grab takes. Nobody chooses it: all nodes find the same amount from the gift and a lot, which
 * the grabber cannot know before the gift stands in a block. Random shares do not know of each other: together they
 * may be more than the gift, and the ledger refuses the grab for which too little is left.
 */

type Seeds = readonly (string | Uint8Array)[];

/** Nothing for a gift with an unknown rule. */
export function shareOf(
  { giftDistributionRule, amount, totalGrabableTimes }: JsonOf<GiftAssetModel>,
  seeds: Seeds,
): bigint | undefined {
  const [total, grabs] = [BigInt(amount), BigInt(totalGrabableTimes)];
  switch (giftDistributionRule) {
    case GIFT_DISTRIBUTION_RULE.AVERAGE:
      return averageShare(total, grabs);
    case GIFT_DISTRIBUTION_RULE.RANDOM:
    case GIFT_DISTRIBUTION_RULE.RANDOM_IN_RANGE:
      return randomShare(total, grabs, drawLot(...seeds));
    default:
      return undefined;
  }
}

/**
 * The asset of the grab that answers a gift.
 * @param grabSecret of one of the gift's cipher keys, if it has any.
 */
export function grabOf(
  { asset: { giftAsset }, signatureBuffer, senderId: giver }: TransactionOf<'GIFT_ASSET'>,
  blockSignatureBuffer: Uint8Array,
  grabber: string,
  grabSecret?: string,
): GrabAssetModel {
  const amount = shareOf(giftAsset, [grabber, blockSignatureBuffer, signatureBuffer, giver]);
  ensure(amount !== undefined, 'PROP_IS_INVALID', {
    prop: `giftDistributionRule ${giftAsset.giftDistributionRule}`,
    target: 'giftAsset',
  });
  const answer = { transactionSignatureBuffer: signatureBuffer, senderId: grabber };
  return GrabAssetModel.fromObject({
    blockSignatureBuffer,
    transactionSignatureBuffer: signatureBuffer,
    amount: String(amount),
    giftAsset,
    ciphertextSignature: grabSecret && {
      publicKeyBuffer: createKeypair(grabSecret).publicKey,
      signatureBuffer: proveCipherSecret(grabSecret, answer),
    },
  });
}

/** A number of 128 bits that follows from the texts and bytes in their order. */
export function drawLot(...seeds: Seeds): bigint {
  const parts = seeds.map((seed) => (typeof seed === 'string' ? encodeStringToUTF8(seed) : seed));
  return bytesToNumberBE(md5(concatBytes(...parts)));
}

/** Never nothing: a gift of fewer units than grabs goes to the first who come, one unit each. */
export function averageShare(amount: bigint, grabs: bigint): bigint {
  return amount / grabs || 1n;
}

/** Up to twice the average; what the lot gives above that is folded back, which now and then leaves nothing. */
export function randomShare(amount: bigint, grabs: bigint, lot: bigint): bigint {
  if (grabs === 1n) return amount;
  const average = amount / grabs;
  const drawn = (amount * lot) >> 128n;
  if (average === 0n || drawn === 0n) return 1n;
  const most = 2n * average;
  if (drawn <= most) return drawn;
  const folded = drawn % most;
  return drawn > 2n * most && folded <= average ? folded + average : folded;
}

/** Divides all of the gift among known recipients, in proportion to the lots that they draw from the seeds. */
export function recipientShare(
  amount: bigint,
  recipients: readonly string[],
  recipient: string,
  seeds: Seeds,
): bigint {
  const lots = recipients.map((address) => drawLot(...seeds, address) >> 64n);
  const own = lots[recipients.indexOf(recipient)];
  ensure(own, 'NOT_EXIST', { prop: `grabId(${recipient})`, target: 'giftTransactionRecipient' });
  return (own * amount) / lots.reduce((total, lot) => total + lot);
}
