/*
 * Tests the controller that creates gifts, grabs, offers and entity transactions, mainly the fees
 * it quotes and fills in. The cases share one controller of the general chain and a few sample
 * records, which they copy and change. Quotes for a minimum fee carry a margin of 5 percent, while
 * "AUTO" pays exactly the least fee. The remaining cases check the errors for incomplete records,
 * who may answer an offer or gift, and which chains have the controller at all.
 */
import { expect, it, vi, type Mock } from 'vitest';
import type { Gift, Offer } from './exchange-controller';
import { chains, recipientId } from './testing/sample-transactions';

const { exchangeTransactionCtrl: controller } = chains.general;
const secrets = { mainSecret: 'nobody' };
const auto = { fee: 'AUTO', recipientId };
const source = { sourceChainName: 'caltris', sourceChainMagic: 'W2RHN' };
const gift: Gift = {
  ...source,
  parentAssetType: 5,
  assetType: 'COIN',
  amount: '1000',
  totalGrabableTimes: 1000,
  giftDistributionRule: 0,
};
const offer: Offer = {
  toExchangeChainName: 'caltris',
  toExchangeSource: 'W2RHN',
  beExchangeChainName: 'caltris',
  beExchangeSource: 'W2RHN',
  toExchangeParentAssetType: 5,
  toExchangeAssetType: 'COIN',
  toExchangeAssetPrealnum: '9',
  beExchangeParentAssetType: 5,
  beExchangeAssetType: 'GOLD',
  assetExchangeWeightRatio: { toExchangeAssetWeight: '1', beExchangeAssetWeight: '2' },
};

// The quote is the least fee times 105 / 100 in whole numbers, rounded down: 99 gives 103.95 and
// so 103, and 1 stays 1.
it.each([
  [1n, '1'],
  [99n, '103'],
  [100n, '105'],
])('quotes a minimum fee of %s at %s', async (least, quoted) => {
  const calculation = vi.spyOn(controller, 'calcLeastFee' as never) as Mock<() => unknown>;
  calculation.mockReturnValue(least);
  expect(await controller.getCreateToExchangeAnyTransactionMinFee({}, offer)).toBe(quoted);
  // The controller is shared, so without this the later tests would also get the mocked fee.
  calculation.mockRestore();
});

it('quotes a gift with the fees of all its grabs, and a grab by its own size and its blobs', async () => {
  const fee = BigInt(await controller.getCreateGiftAnyTransactionMinFee({ recipientId }, gift));
  // 1001 stands for the gift itself and its 1000 possible grabs, and 105 / 100 is the margin of a
  // quote. The whole comes to 1,291,530,240.
  expect(fee).toBe((409_600n * 1001n * 3n * 105n) / 100n);
  const signature = 'ab'.repeat(64);
  const grab = { blockSignature: signature, transactionSignature: signature, amount: '1' };
  const answer = { recipientId, remark: { picture: `blob+sha256+hex://${'ab'.repeat(32)}?size=1000` } };
  const { fee: least } = await controller.createGrabAnyTransactionJSON(
    { mainSecret: 'grabber', paySecret: '0' },
    { ...answer, fee: 'AUTO' },
    grab,
    gift,
  );
  // Creating the grab with "AUTO" gives the least fee, and the quote for the same grab must be
  // that fee plus the margin.
  expect(await controller.getCreateGrabAnyTransactionMinFee(answer, grab, gift)).toBe(
    String((BigInt(least) * 105n) / 100n),
  );
});

it('"AUTO" pays what nodes demand for each entry of a list, and for blobs', async () => {
  const { transaction: core, transactionHelper } = chains.general.orvaneCore;
  const [copper, silver] = ['COPPER', 'SILVER'].map((toExchangeAssetType) => ({
    ...offer,
    toExchangeAssetType,
  }));
  const options = { fee: 'AUTO', remark: { picture: `blob+sha256+hex://${'ab'.repeat(32)}?size=1000` } };
  const json = await controller.createToExchangeAnyMultiTransactionJSON(
    secrets,
    options,
    [copper, silver],
    offer,
  );
  const transaction = await core.recombineTransaction(json);
  const size = transaction.getBytes().length;
  // The size counts once for each of the two entries, and the 1000 bytes that the blob's address
  // declares are added once. A transaction of 400 bytes would thus pay 3 * (800 + 1000) = 5400.
  expect(json.fee).toBe(String(3 * (2 * size + 1000)));
  expect(json.fee).toBe(transactionHelper.calcTransactionMinFee(transaction, size));

  const all = await controller._createSomeTransaction('TO_EXCHANGE_ANY_MULTI_ALL', secrets, options, {
    toExchangeAnyMultiAll: {
      cipherPublicKeys: [],
      toExchangeAssets: [copper, silver],
      beExchangeAssets: [{ ...offer, beExchangeAssetPrealnum: '5' }],
    },
  });
  // Entries of both lists count: two assets on one side and one on the other make the factor 3.
  expect(all.fee).toBe(String(3 * (3 * all.getBytes().length + 1000)));
});

// Each row holds the name that the error must contain and a function that makes the call, so
// nothing runs before the test does. The casts let incomplete records past the type checker, as
// plain JavaScript callers could pass them.
it.each([
  [
    'totalGrabableTimes',
    () =>
      controller.createGiftAnyTransactionJSON(secrets, auto, {
        ...gift,
        totalGrabableTimes: undefined as never,
      }),
  ],
  [
    'toExchangeAssets',
    () => controller.createToExchangeAnyMultiTransactionJSON(secrets, auto, undefined as never, offer),
  ],
  [
    'entityStructList',
    () =>
      controller.createIssueEntityMultiTransactionJSON(secrets, auto, {
        entityFactoryPossessor: recipientId,
      } as never),
  ],
  [
    'recipientId',
    () =>
      controller.createTransferAssetTransaction(
        secrets,
        { ...auto, recipientId: null as never },
        { transferAsset: { ...source, assetType: 'COIN', amount: '5' } },
      ),
  ],
])('says that a record lacks its %s', async (lack, create) => {
  await expect(create()).rejects.toThrow(lack);
});

it('makes offers for everybody, and a gift for one recipient', async () => {
  const restricted = { ...offer, cipherPublicKeys: ['ab'.repeat(32)] };
  const json = await controller.createToExchangeAnyTransactionJSON(
    secrets,
    { fee: '9', recipientId },
    restricted,
  );
  // Both restrictions were given, a recipient and a public key, and neither reaches the offer.
  expect([json.recipientId, json.asset]).toMatchObject([
    undefined,
    { toExchangeAny: { cipherPublicKeys: [] } },
  ]);

  const fee = await controller.getCreateGiftAnyTransactionMinFee({ recipientId }, gift);
  const { rangeType, range } = await controller.createGiftAnyTransactionJSON(
    secrets,
    { fee, recipientId },
    gift,
  );
  // For a gift, the recipient is turned into a range with one address. Without a recipient that
  // range has no address, and creation fails.
  expect([rangeType, range]).toEqual([1, [recipientId]]);
  await expect(controller.createGiftAnyTransactionJSON(secrets, { fee }, gift)).rejects.toThrow(
    'range 1 in body is invalid',
  );
});

it('does not exist on Dunmore', () => {
  // `in` also finds members on the prototype, and doesn't read them.
  const having = Object.values(chains).map((core) => 'exchangeTransactionCtrl' in core);
  expect(having).toEqual([true, true, false]);
});
