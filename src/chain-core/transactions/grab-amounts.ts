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

// How much of a gift each grab gets. All nodes compute the same amount. Random shares depend on the signature of the
// gift's block, so that nobody knows them earlier. They are independent of each other: together, they can exceed the
// gift, and the ledger refuses a grab if too little is left.

type Seeds = readonly (string | Uint8Array)[];

/** Returns undefined for a gift with an unknown rule. */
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
      return randomShare(total, grabs, randomNumberFrom(...seeds));
    default:
      return undefined;
  }
}

/**
 * Makes the record of a grab for this gift.
 * @param grabSecret the secret of one of the gift's cipher keys, if it has any.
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

/** Returns a number of 128 bits that only depends on the seeds and their order. */
export function randomNumberFrom(...seeds: Seeds): bigint {
  const parts = seeds.map((seed) => (typeof seed === 'string' ? encodeStringToUTF8(seed) : seed));
  return bytesToNumberBE(md5(concatBytes(...parts)));
}

/** At least 1: if a gift has fewer units than grabs, the first grabbers get one unit each. */
export function averageShare(amount: bigint, grabs: bigint): bigint {
  return amount / grabs || 1n;
}

/**
 * A random share of a gift: at most twice the average, or 1 if a gift has fewer units than grabs. A larger random share
 * is folded back into this range, which can give 0.
 */
export function randomShare(amount: bigint, grabs: bigint, random: bigint): bigint {
  if (grabs === 1n) return amount;
  const average = amount / grabs;
  const drawn = (amount * random) >> 128n;
  if (average === 0n || drawn === 0n) return 1n;
  const most = 2n * average;
  if (drawn <= most) return drawn;
  const folded = drawn % most;
  return drawn > 2n * most && folded <= average ? folded + average : folded;
}

/** One recipient's share when a gift is divided among known recipients, in proportion to a random number for each. */
export function recipientShare(
  amount: bigint,
  recipients: readonly string[],
  recipient: string,
  seeds: Seeds,
): bigint {
  const weights = recipients.map((address) => randomNumberFrom(...seeds, address) >> 64n);
  const own = weights[recipients.indexOf(recipient)];
  ensure(own, 'NOT_EXIST', { prop: `grabId(${recipient})`, target: 'giftTransactionRecipient' });
  return (own * amount) / weights.reduce((total, weight) => total + weight);
}
