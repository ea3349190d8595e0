/*
 * Checks how much of a gift each grab gets and what the record of a grab contains, mostly through
 * the transaction helper of a complete core, while the folding of large shares is tested directly
 * on `randomShare`. The signatures, secrets and addresses are fixed, so the random shares are the
 * same in every run. The tests share these values and don't change them.
 */
import { createHash } from 'node:crypto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import generalGenesis from '../../assets/genesis/caltris-W2RHN.json';
import { createKeypair } from '../model/accounts/account-keys';
import type { TransactionOf } from '../model/transactions/transaction-models';
import { TransactionTypeCode } from '../model/transactions/transaction-types';
import { randomShare } from './grab-amounts';
import { LarkspireChainBundleSetup, type GenesisDocument } from './setup';

const { orvaneCore } = await LarkspireChainBundleSetup(generalGenesis as unknown as GenesisDocument);
const { transactionHelper: helper, transaction: core, accountBaseHelper } = orvaneCore;

/**
 * The two signatures differ in their bytes, so that a mix-up of block and gift changes the hash
 * and is noticed.
 */
const blockSignature = new Uint8Array(64).fill(1);
const giftSignature = new Uint8Array(64).fill(2);
const senderId = await accountBaseHelper.getAddressFromSecret('giver');
const grabbers = await Promise.all(
  Array.from({ length: 40 }, async (_, number) =>
    accountBaseHelper.getAddressFromSecret(`grabber ${number}`),
  ),
);
const [grabId] = grabbers;

const draw = async (amount: bigint, grabs: number, grabber = grabId) =>
  helper.calcGrabRandomGiftAssetNumber(
    grabber,
    blockSignature,
    giftSignature,
    senderId,
    String(amount),
    grabs,
  );

/**
 * A gift of 1000 units for ten grabs, so the average is 100. The rule is a plain number, which
 * lets a test pass an unknown one.
 */
const gift = (giftDistributionRule: number) =>
  core.models.getModel(TransactionTypeCode.general['GIFT_ASSET']).fromObject({
    senderId,
    signature: bytesToHex(giftSignature),
    asset: { giftAsset: { amount: '1000', totalGrabableTimes: 10, giftDistributionRule } },
  }) as TransactionOf<'GIFT_ASSET'>;

// The average is 100 and the largest share 200. 250 leaves 50 after division by 200. 401 leaves 1,
// and gets the average added, because it is above 400 and the rest is at most 100. 400 itself is
// not above 400, so it stays 0. 750 leaves 150, which is above the average and stays.
it.each([
  [0, 1],
  [57, 57],
  [200, 200],
  [250, 50],
  [400, 0],
  [401, 101],
  [750, 150],
  [999, 199],
])('of 1000 units for ten grabs, a random number of %d thousandths takes %d', (drawn, share) => {
  // The smallest random number that gives `drawn` after the multiplication by 1000 and the shift
  // by 128 bits. Adding 999 rounds the division up; rounded down, 57 would come out as 56.
  const random = ((BigInt(drawn) << 128n) + 999n) / 1000n;
  expect(randomShare(1000n, 10n, random)).toBe(BigInt(share));
});

it('derives the random number from the grabber, the block, the gift and its sender, in this order', async () => {
  // Uses the hash of Node, not the library that the code under test uses. Successive updates hash
  // the same bytes as one concatenated input.
  const digest = createHash('md5')
    .update(grabId)
    .update(blockSignature)
    .update(giftSignature)
    .update(senderId);
  // For two grabs, no share is folded back, so it is the random number itself.
  expect(await draw(2n ** 128n, 2)).toBe(BigInt(`0x${digest.digest('hex')}`));
});

it('gives all to a single grabber, one unit if there are too few for all, and never more than the gift', async () => {
  expect(await draw(987n, 1)).toBe(987n);
  expect(await draw(5n, 10)).toBe(1n);
  expect(helper.calcGrabAverageGiftAssetNumber('5', 10)).toBe(1n);
  expect(helper.calcGrabAverageGiftAssetNumber('29', 10)).toBe(2n);
  // Two grabs are the tightest case: twice the average of 500 is the whole gift.
  for (const grabs of [2, 3, 10, 999]) {
    for (const grabber of grabbers) expect((await draw(1000n, grabs, grabber)) <= 1000n).toBe(true);
  }
});

it('divides a gift among known recipients, and refuses others', async () => {
  const share = async (grabber: string) =>
    helper.calcGrabRecipientRandomGiftAssetNumber(grabber, 'a', blockSignature, 'c', grabbers, '1000000');
  const shares = await Promise.all(grabbers.map(share));
  const total = shares.reduce((sum, each) => sum + each);
  // Each share is rounded down and loses less than one unit, so 40 recipients together get more
  // than 999,960 units.
  expect(total <= 1_000_000n && total > 1_000_000n - BigInt(grabbers.length)).toBe(true);
  await expect(share(senderId)).rejects.toThrow(`grabId(${senderId}) in giftTransactionRecipient not exist`);
});

it('makes the asset of a grab by the rule of the gift', async () => {
  const grab = async (rule: number) =>
    helper.generateGrabAsset(gift(rule), blockSignature, { mainSecret: 'grabber 0' });
  expect((await grab(0)).toJSON()).toEqual({
    blockSignature: bytesToHex(blockSignature),
    transactionSignature: bytesToHex(giftSignature),
    amount: '100',
    giftAsset: gift(0).asset.giftAsset.toJSON(),
  });
  // Uses the same grabber, signatures and sender as `grab`, so it must give the same amount. Rules
  // 1 and 2 share one formula.
  const random = String(await draw(1000n, 10));
  expect([(await grab(1)).amount, (await grab(2)).amount]).toEqual([random, random]);
  await expect(grab(3)).rejects.toThrow('giftDistributionRule 3 in giftAsset is invalid');
});

it('proves the secret of a cipher key for one grabber and one gift', async () => {
  // The main secret belongs to another account than `grabId`, so the test shows that the proof is
  // bound to the given grabber.
  const { ciphertextSignature: proof } = await helper.generateGrabAsset(gift(0), blockSignature, {
    mainSecret: 'mine',
    grabId,
    grabSecret: 'open sesame',
  });
  expect(proof!.publicKeyBuffer).toEqual(createKeypair('open sesame').publicKey);
  const good = {
    secretPublicKey: proof!.publicKeyBuffer,
    ciphertextSignatureBuffer: proof!.signatureBuffer,
    transactionSignatureBuffer: giftSignature,
    senderId: grabId,
  };
  // Changes one field at a time, so that a refusal can only be due to that field.
  const verify = async (change: Partial<typeof good>) =>
    helper.verifyCiphertextSignature({ ...good, ...change });
  expect(await verify({})).toBe(true);
  expect(await verify({ senderId })).toBe(false);
  expect(await verify({ transactionSignatureBuffer: blockSignature })).toBe(false);
  expect(await verify({ secretPublicKey: createKeypair('mine').publicKey })).toBe(false);
  // A signature of the wrong length must give false, not an exception.
  expect(await verify({ ciphertextSignatureBuffer: new Uint8Array(3) })).toBe(false);
});
