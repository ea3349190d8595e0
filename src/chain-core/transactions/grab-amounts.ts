import { bytesToNumberBE, concatBytes } from '@noble/curves/utils.js';
import { md5 } from '@noble/hashes/legacy.js';
import { ensure } from '#chain-core/model/errors/refusals';
import { encodeStringToUTF8 } from '#toolkit/bytes';

/**
 * How much of a gift one grab takes. Nobody chooses it: all nodes find the same amount from the gift and a lot, which
 * the grabber cannot know before the gift stands in a block. Random shares do not know of each other: together they
 * may be more than the gift, and the ledger refuses the grab for which too little is left.
 */

/** A number of 128 bits that follows from the texts and bytes in their order. */
export function drawLot(...seeds: readonly (string | Uint8Array)[]): bigint {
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
  seeds: readonly (string | Uint8Array)[],
): bigint {
  const lots = recipients.map((address) => drawLot(...seeds, address) >> 64n);
  const own = lots[recipients.indexOf(recipient)];
  ensure(own, 'NOT_EXIST', { prop: `grabId(${recipient})`, target: 'giftTransactionRecipient' });
  return (own * amount) / lots.reduce((total, lot) => total + lot);
}
