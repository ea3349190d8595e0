/*
 * Checks the rules for giving and grabbing, first with unsigned samples and then with signed
 * transactions. `sample` builds a valid transaction, which the table rows change in one or two
 * places to see whether it is refused, and with which message. The same samples show which events
 * are applied and which amounts count as moved. The last test follows a gift through creation,
 * transfer as JSON and verification, and then grabs it with a proof made from the signed gift.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { createKeypair } from '../../model/accounts/account-keys';
import {
  chains,
  changesOf,
  create,
  eventsOf,
  onDunmore,
  onHomeChain,
  recipientId,
  refusal,
  sender,
  signature,
  tax,
  type Changes,
} from '../testing/sample-transactions';

type Key = 'GIFT_ASSET' | 'GRAB_ASSET' | 'GIFT_ANY' | 'GRAB_ANY';

const cipherPublicKey = bytesToHex(createKeypair('open sesame').publicKey);
/**
 * Well-formed, but not signed for any of the gifts here. It gets past the checks of form and fails
 * at the signature itself.
 */
const proof = { publicKey: cipherPublicKey, signature };

/** A valid transaction, with changes to its gift, to its grab if it is one, and to its body. */
function sample(
  key: Key,
  gift: object = {},
  changes: Changes = {},
  grab: object = {},
): Parameters<typeof create> {
  const { magic, chainName } = chains[changes.chain ?? 'general'].orvaneCore.config;
  const isAny = key.endsWith('ANY');
  // The changes come last, so a row can replace a default or remove it with undefined. The parent
  // asset type is added just for the types that take any item.
  const given = {
    cipherPublicKeys: [],
    sourceChainMagic: magic,
    sourceChainName: chainName,
    assetType: 'COIN',
    amount: '100',
    totalGrabableTimes: 3,
    giftDistributionRule: 0,
    ...(isAny && { parentAssetType: 5 }),
    ...gift,
  };
  if (key.startsWith('GIFT')) {
    // A gift must not have a recipient, so the default one is removed. The fee is the exact
    // minimum for three grabs: it grows with the number of grabs plus one, hence the 4 in 3 × 4 ×
    // 409,600 = 4,915,200.
    return [key, given, { recipientId: undefined, fee: String(3 * 4 * 409_600), ...changes }];
  }
  const share = { blockSignature: signature, transactionSignature: signature, amount: '40', ...grab };
  // A grab contains a copy of the whole gift beside its own share. The copy still says 100 while
  // the share is 40.
  return [key, { ...share, [isAny ? 'giftAny' : 'giftAsset']: given }, changes];
}

/**
 * Items other than assets can't be divided, so their amount has to be 1. A row below shows that 2
 * is refused.
 */
const dapp = { parentAssetType: 1, assetType: 'ABCDEFG8', amount: '1' };
const name = { parentAssetType: 2, assetType: 'a.caltris', amount: '1' };
const entity = { parentAssetType: 3, assetType: 'forge_one', amount: '1', taxInformation: tax };
const certificate = { parentAssetType: 6, assetType: 'diploma', amount: '1' };
/**
 * An entity needs tax information even if nothing is due, so the tax is set to 0 instead of being
 * left out.
 */
const untaxed = { ...entity, taxInformation: { ...tax, taxAssetPrealnum: '0' } };

// A row without a message must be accepted. Many rows sit right at a limit: 100,000 grabs pass
// with a fee of 3 × 100,001 × 409,600 = 122,881,228,800 and 100,001 are refused, a fee that is 1
// too low fails, and the first height for grabbing may be 2 but not 3. Lower-case asset names are
// refused for the own chain, but accepted for a foreign one.
it.each<[key: Key, gift: object, message?: string, changes?: Changes]>([
  ['GIFT_ASSET', {}],
  ['GIFT_ASSET', {}, 'recipientId in body should not exist', { recipientId }],
  [
    'GIFT_ASSET',
    {},
    'Transaction fee is not enough, errorId 10, minFee 4915200',
    { fee: String(3 * 4 * 409_600 - 1) },
  ],
  ['GIFT_ASSET', { totalGrabableTimes: 100_000 }, undefined, { fee: '122881228800' }],
  [
    'GIFT_ASSET',
    { totalGrabableTimes: 100_001 },
    'totalGrabableTimes 100001 in giftAssetAsset should less than or equals to 100000',
  ],
  ['GIFT_ASSET', { totalGrabableTimes: 0 }, 'totalGrabableTimes 0 in giftAssetAsset is invalid'],
  ['GIFT_ASSET', { giftDistributionRule: 3 }, 'giftDistributionRule 3 in giftAssetAsset is invalid'],
  ['GIFT_ASSET', { giftDistributionRule: 2 }, 'rangeType 0 in body should be 1'],
  ['GIFT_ASSET', { giftDistributionRule: 2 }, undefined, { rangeType: 1, range: [recipientId] }],
  ['GIFT_ASSET', { beginUnfrozenBlockHeight: 0 }, 'beginUnfrozenBlockHeight 0 in giftAssetAsset is invalid'],
  ['GIFT_ASSET', { beginUnfrozenBlockHeight: 2 }],
  [
    'GIFT_ASSET',
    { beginUnfrozenBlockHeight: 3 },
    'beginUnfrozenBlockHeight 3 in giftAsset should less than 3',
  ],
  ['GIFT_ASSET', { assetType: 'coin' }, 'assetType coin in giftAssetAsset is invalid'],
  ['GIFT_ASSET', { assetType: 'coin', sourceChainName: '', sourceChainMagic: 'OTHER' }],
  ['GIFT_ASSET', { amount: '00' }, 'amount 00 in giftAssetAsset should greater than 0'],
  [
    'GIFT_ASSET',
    { cipherPublicKeys: [cipherPublicKey, cipherPublicKey] },
    'cipherPublicKeys in giftAssetAsset should not duplicate',
  ],
  ['GIFT_ASSET', { cipherPublicKeys: [cipherPublicKey, cipherPublicKey] }, undefined, onDunmore],

  ['GIFT_ANY', {}, undefined, { rangeType: 1, range: [recipientId] }],
  ['GIFT_ANY', { parentAssetType: undefined }, 'parentAssetType in giftAnyAsset is required'],
  ['GIFT_ANY', { parentAssetType: 4 }, 'parentAssetType 4 in giftAnyAsset is invalid'],
  [
    'GIFT_ANY',
    { giftDistributionRule: undefined },
    'giftDistributionRule undefined in giftAnyAsset is invalid',
  ],
  ['GIFT_ANY', { ...dapp, giftDistributionRule: undefined }],
  ['GIFT_ANY', { ...dapp, amount: '2' }, 'amount 2 in giftAnyAsset should be 1'],
  ['GIFT_ANY', { ...dapp, taxInformation: tax }, 'taxInformation in giftAnyAsset should not exist'],
  ['GIFT_ANY', { ...entity, taxInformation: undefined }, 'taxInformation in giftAnyAsset is required'],
  ['GIFT_ANY', certificate, undefined, onHomeChain],
  ['GIFT_ANY', certificate, 'parentAssetType 6 in giftAnyAsset is invalid', onDunmore],
])('%s of %j: %s', async (key, gift, message, changes) => {
  // `refusal` gives undefined for an accepted transaction, which equals the missing message of
  // such a row.
  expect(await refusal(...sample(key, gift, changes))).toBe(message);
});

/**
 * A gift that lists a public key can only be grabbed with a signature by the matching secret.
 * Without a key, a grab must not have such a signature at all.
 */
const restricted = { cipherPublicKeys: [cipherPublicKey] };

// The copied gift is checked again, so an invalid distribution rule in it also makes the grab
// fail. The two grab types describe an incomplete proof differently: for `GRAB_ASSET` it doesn't
// exist, for `GRAB_ANY` it is invalid.
it.each<[key: Key, gift: object, grab: object, message?: string, changes?: Changes]>([
  ['GRAB_ASSET', {}, {}],
  ['GRAB_ASSET', {}, { blockSignature: '' }, 'blockSignature in grabAssetAsset is required'],
  ['GRAB_ASSET', {}, { transactionSignature: 'ab' }, 'transactionSignature ab in grabAssetAsset is invalid'],
  [
    'GRAB_ASSET',
    {},
    {},
    `storage.value ab in storage and transactionSignature ${signature} in grabAsset not match`,
    { storage: { key: 'transactionSignature', value: 'ab' } },
  ],
  ['GRAB_ASSET', {}, { amount: '0' }, 'amount 0 in grabAssetAsset should greater than 0'],
  ['GRAB_ASSET', { giftDistributionRule: 3 }, {}, 'giftDistributionRule 3 in giftAssetAsset is invalid'],
  ['GRAB_ASSET', restricted, {}, 'ciphertextSignature in grabAssetAsset not exist'],
  [
    'GRAB_ASSET',
    restricted,
    { ciphertextSignature: { publicKey: 'ab' } },
    'ciphertextSignature {"publicKey":"ab"} in grabAssetAsset not exist',
  ],
  [
    'GRAB_ASSET',
    {},
    { ciphertextSignature: proof },
    `ciphertextSignature ${JSON.stringify(proof)} in grabAssetAsset should not exist`,
  ],
  [
    'GRAB_ANY',
    restricted,
    { ciphertextSignature: { publicKey: 'ab' } },
    'ciphertextSignature {"publicKey":"ab"} in grabAnyAsset is invalid',
  ],
  [
    'GRAB_ANY',
    restricted,
    { ciphertextSignature: proof },
    `ciphertextSignature ${signature} in grabAnyAsset is invalid`,
  ],
  ['GRAB_ANY', entity, { amount: '1' }],
])('%s from %j with %j: %s', async (key, gift, grab, message, changes) => {
  expect(await refusal(...sample(key, gift, changes, grab))).toBe(message);
});

// Taxes take different paths here. Giving an entity freezes 3 CLQ of the giver, and grabbing it
// releases them to the collector. With a tax of 0 nothing is frozen, so the grab pays 0 directly,
// except on Dunmore, where no tax event follows.
it.each<[key: Key, gift: object, changes: Changes, events: string[]]>([
  ['GIFT_ASSET', {}, {}, ['frozenAsset sender -100 COIN']],
  ['GRAB_ASSET', {}, {}, ['unfrozenAsset sender 40 COIN']],
  ['GIFT_ANY', {}, {}, ['frozenAsset sender -100 COIN']],
  ['GRAB_ANY', {}, {}, ['unfrozenAsset sender 40 COIN']],
  ['GIFT_ANY', dapp, {}, ['frozenDApp sender']],
  ['GIFT_ANY', dapp, onDunmore, ['frozenDAppid sender']],
  ['GRAB_ANY', dapp, onHomeChain, ['unfrozenDAppid sender']],
  ['GIFT_ANY', name, {}, ['frozenLocationName sender']],
  ['GRAB_ANY', name, {}, ['unfrozenLocationName sender']],
  ['GIFT_ANY', certificate, onHomeChain, ['frozenCertificate sender']],
  ['GRAB_ANY', certificate, {}, ['unfrozenCertificate sender']],
  ['GIFT_ANY', entity, {}, ['frozenEntity sender', 'payTax', 'frozenAsset sender -3 CLQ']],
  ['GRAB_ANY', entity, {}, ['unfrozenEntity sender', 'unfrozenAsset collector 3 CLQ']],
  ['GRAB_ANY', entity, onDunmore, ['unfrozenEntity sender', 'unfrozenAsset collector 3 CLQ']],
  ['GIFT_ANY', untaxed, {}, ['frozenEntity sender', 'payTax']],
  [
    'GRAB_ANY',
    untaxed,
    {},
    ['unfrozenEntity sender', 'asset sender -0 CLQ', 'asset collector 0 CLQ', 'payTax'],
  ],
  ['GRAB_ANY', untaxed, onDunmore, ['unfrozenEntity sender']],
])('%s of %j %j emits %j after the fee', async (key, gift, changes, events) => {
  // The fee has to come first, and is checked apart from the rest. Events named `count` are
  // ignored, while the order of the others matters.
  const [fee, ...heard] = await eventsOf(...sample(key, gift, changes));
  expect(fee).toMatch(/^fee sender -/);
  expect(heard.filter((event) => event !== 'count')).toEqual(events);
});

it('emits how often and until when a gift can be grabbed, and who gave it', async () => {
  const gift = { beginUnfrozenBlockHeight: 2 };
  // The height from which the gift can be grabbed becomes the lower limit, and
  // `totalGrabableTimes` the number of times that the frozen amount can be released.
  const frozen = {
    ...sender,
    assetInfo: { magic: 'W2RHN', assetType: 'COIN' },
    amount: '-100',
    sourceAmount: '100',
    minEffectiveHeight: 2,
    maxEffectiveHeight: 3,
    totalUnfrozenTimes: 3,
    frozenId: signature,
  };
  expect(await changesOf(...sample('GIFT_ASSET', gift))).toEqual([['frozenAsset', frozen]]);
  const assetInfo = { chainName: 'ravelin', magic: 'RRJJO', assetType: 'COIN' };
  // The home chain also names the chain of the asset and gives the reason for freezing.
  expect(await changesOf(...sample('GIFT_ASSET', gift, onHomeChain))).toEqual([
    ['frozenAsset', { ...frozen, assetInfo, frozenReason: 'GIFT' }],
  ]);
  // The share goes to the grabbing account and is positive. `recipientId` is added to the event to
  // tell who gave it.
  const share = { ...sender, assetInfo: frozen.assetInfo, amount: '40', sourceAmount: '40' };
  expect(await changesOf(...sample('GRAB_ANY'))).toEqual([
    ['unfrozenAsset', { ...share, frozenId: signature, recipientId }],
  ]);
});

it('counts given and grabbed amounts as moved', async () => {
  const coin = { magic: 'W2RHN', assetType: 'COIN' };
  const moved = async (key: Key, asset?: typeof coin) => {
    const { type, transaction } = await create(...sample(key));
    // Without an asset to look for, nothing counts as moved and the result is '0'.
    return type.getMoveAmount(transaction, asset);
  };
  // A gift counts its whole amount, but a grab only its own share of 40, not the 100 in the copied
  // gift.
  expect([await moved('GIFT_ANY', coin), await moved('GRAB_ASSET', coin)]).toEqual(['100', '40']);
  expect([await moved('GIFT_ASSET'), await moved('GRAB_ANY')]).toEqual(['0', '0']);
});

// Uses the real creators instead of `sample`, so fees, signatures and storage are those that the
// chain's own code produces.
it.each(['general', 'homeChain', 'dunmore'] as const)(
  'on a %s chain, a signed gift and its grab read back and verify, with the minimum fees',
  async (chain) => {
    const { orvaneCore, transactionController: creator } = chains[chain];
    const { config, transaction: core, transactionHelper } = orvaneCore;
    // Turning the transaction into JSON and back leaves only what another node would receive.
    // Verification has to succeed with that alone.
    const receive = async (json: object) =>
      core.recombineTransaction(JSON.parse(JSON.stringify(json)), { verify: true });
    // The amount is in the chain's own asset, so the same test fits each chain. The key belongs to
    // the secret 'open sesame', which the grab needs later.
    const asset = {
      cipherPublicKeys: [cipherPublicKey],
      sourceChainName: config.chainName,
      sourceChainMagic: config.magic,
      assetType: config.assetType,
      amount: '1000',
      totalGrabableTimes: 2,
      giftDistributionRule: 1,
    };
    const options = { fee: 'AUTO', applyBlockHeight: 9 };
    const giver = { mainSecret: 'giver' };
    const gift = await creator._createSomeTransaction('GIFT_ASSET', giver, options, { giftAsset: asset });
    // Two grabs plus one make the minimum 3 × 3 × 409,600 = 3,686,400, which AUTO has to find by
    // itself.
    expect(gift.fee).toBe(String(3 * 3 * 409_600));
    await receive(gift);

    // The proof is made with `grabSecret`, whose public key the gift lists, and is tied to the
    // account of `mainSecret`. Both secrets are needed, and the gift must be signed already.
    const grabAsset = await transactionHelper.generateGrabAsset(gift, new Uint8Array(64).fill(1), {
      mainSecret: 'grabber',
      grabSecret: 'open sesame',
    });
    // A grab names the giver as its recipient.
    const answer = { ...options, recipientId: gift.senderId };
    const grab = await creator._createSomeTransaction('GRAB_ASSET', { mainSecret: 'grabber' }, answer, {
      grabAsset,
    });
    // The storage of a grab has the signature of its gift, which links the two.
    expect((await receive(grab)).storageValue).toBe(gift.signature);
    // Another account cannot use the proof.
    await expect(
      creator._createSomeTransaction('GRAB_ASSET', { mainSecret: 'thief' }, answer, { grabAsset }),
    ).rejects.toThrow('ciphertextSignature');

    // This range limits who may grab, and is passed in place of a recipient. It ends up in the
    // transaction's `range`, as the last expectation shows.
    const range = { type: 1, range: [gift.senderId] };
    const giftAny = { ...asset, parentAssetType: 5 };
    const any = await creator.createGiftAnyTransaction(
      giver,
      { ...options, recipientId: range },
      { giftAny },
    );
    // The fee depends on the number of grabs, which is the same in both gifts, and not on the
    // gift's type or range.
    expect(any.fee).toBe(gift.fee);
    expect((await receive(any)).range).toEqual(range.range);
  },
);
