/*
 * Pins how exchange transactions are accepted or refused, each type of offer followed by the type
 * that accepts it. A table row is a sample exchange with a few fields overridden; exchange turns
 * it into the arguments of refusal, and judge compares the resulting message as a whole string.
 * Rows that break two rules at once therefore also fix the order of the checks. Some exchanges are
 * repeated on Dunmore or the home chain, because rules and wording differ there. The closing tests
 * cover messages with serialized items, and a long list.
 */
import { expect, it } from 'vitest';
import {
  certificate,
  coins,
  dapp,
  entity,
  exchange,
  gold,
  name,
  ratio,
  silver,
  type ExchangeKey,
  type Side,
} from '../testing/sample-exchanges';
import {
  onDunmore,
  onHomeChain,
  recipientId,
  refusal,
  senderId,
  signature,
  tax,
  type Changes,
} from '../testing/sample-transactions';

/**
 * Without an argument the price is explicitly undefined, which overrides whatever the gold sample
 * holds.
 */
const priced = (amount?: string): Side => ({ ...gold, beExchangeAssetPrealnum: amount });

/**
 * A message of undefined means that the exchange must be accepted. The record overrides fields of
 * the offer or acceptance, and the last element changes the transaction around it.
 */
type Judged = [
  message: string | undefined,
  offered: Side | Side[],
  wanted: Side | Side[],
  record?: object,
  on?: Changes,
];

/** @param target replaces "@" in the messages. */
function judge(key: ExchangeKey, target: string, cases: readonly Judged[]): void {
  // The title uses the first four values of a row, so rows that differ only in their changes share
  // a test name.
  it.each(cases)(`${key}: %s, of %j for %j with %j`, async (message, offered, wanted, record, changes) => {
    // A message can hold "@" twice, as in "@.cipherPublicKeys in @ is invalid". An undefined
    // message stays undefined and is then compared like the others.
    const expected = message?.replaceAll('@', target);
    expect(await refusal(...exchange(key, offered, wanted, record, changes))).toBe(expected);
  });
}

/**
 * The offers tested with this range are accepted, whereas BE_EXCHANGE_ANY refuses it.
 */
const inRange = { rangeType: 1, range: [recipientId] };
/**
 * Offers refuse any storage, while BE_EXCHANGE_ANY compares this value with its
 * transactionSignature, which is not "ab".
 */
const storage = { key: 'transactionSignature', value: 'ab' };
/**
 * Spread into the record of a single offer, but into an entry of a list, because each entry has
 * its own rate.
 */
const unrated = { assetExchangeWeightRatio: undefined };
/**
 * A dapp must not carry tax information, unlike an entity, which requires it.
 */
const strayTax = { ...dapp, taxInformation: tax };
/**
 * Places the wanted item on another chain, where the local rules for identifiers do not apply: the
 * kind 1 item "short" is refused without this and accepted with it.
 */
const elsewhere = { beExchangeSource: 'OTHER', beExchangeChainName: '' };
/**
 * Sets both heights alike, so that a row can sit exactly on the limit: stray tax information is
 * tolerated at 509000 and refused at 509001.
 */
const until = (height: number) => ({ ...onDunmore, applyBlockHeight: height, effectiveBlockHeight: height });

/**
 * Two equal keys of 64 characters, well formed apart from the repetition, so only a check for
 * duplicates can refuse them.
 */
const repeatedKey = { cipherPublicKeys: ['ab'.repeat(32), 'ab'.repeat(32)] };

// An offer of 0 is refused on Dunmore as well, but with the target toExchangeAsset, which that row
// spells out. Dunmore lets a repeated key and coins for coins pass. The refused COIN row from
// another source shows that only the asset types are compared, not the chains.
judge('TO_EXCHANGE_ASSET', 'toExchangeAssetAsset', [
  [undefined, coins, gold, {}, inRange],
  ['storage in body should not exist', coins, gold, {}, { storage }],
  ['cipherPublicKeys in @ should not duplicate', coins, gold, repeatedKey],
  [undefined, coins, gold, repeatedKey, onDunmore],
  ['toExchangeAsset coin in @ is invalid', { kind: 5, id: 'coin' }, gold],
  [undefined, coins, { kind: 5, id: 'gold', ...elsewhere }],
  ['toExchangeNumber in @ is required', coins, gold, { toExchangeNumber: '' }],
  ['toExchangeNumber in @ should greater than 0', coins, gold, { toExchangeNumber: '0' }],
  [
    'toExchangeNumber in toExchangeAsset should greater than 0',
    coins,
    gold,
    { toExchangeNumber: '0' },
    onDunmore,
  ],
  ['exchangeRate {} in @ is invalid', coins, gold, { exchangeRate: {} }],
  ['toExchangeAsset COIN in toExchangeAsset should not be COIN', coins, { ...coins, ...elsewhere }],
  [undefined, coins, coins, {}, onDunmore],
]);

/**
 * Makes the sender the recipient, as when an account takes back its own offer.
 */
const ownOffer = { recipientId: senderId };
/**
 * Takes the whole offer of 10 by default, so most rows need only name the payment.
 */
const paying = (beExchangeNumber: string, toExchangeNumber = '10') => ({
  beExchangeNumber,
  toExchangeNumber,
});
// Paying 0 for 0 shows that zero is refused before the price matters, since the price of nothing
// would be 0 too. With ownOffer the rule turns round: 7 is refused and 0 accepted.
judge('BE_EXCHANGE_ASSET', 'beExchangeAsset', [
  ['beExchangeNumber in @ is invalid', coins, gold, paying('-5')],
  ['toExchangeNumber 11 in @ should less than or equals to 10', coins, gold, paying('100', '11')],
  ['params toExchangeAsset lost', coins, gold, { exchangeAsset: undefined }],
  ['ciphertextSignature in @ not exist', { ...coins, ...repeatedKey }, gold, {}, onDunmore],
  // At this rate, ten coins cost 6⅔, so at least 7. On other chains than Dunmore, only the ledger checks the rate.
  [undefined, coins, gold, paying('0')],
  ['beExchangeNumber 6 in @ should greater than or equals to 7', coins, gold, paying('6'), onDunmore],
  [undefined, coins, gold, paying('7'), onDunmore],
  ['beExchangeNumber 0 in @ should greater than 0', coins, gold, paying('0', '0'), onDunmore],
  ['beExchangeNumber 7 in @ should equals to 0', coins, gold, paying('7'), { ...onDunmore, ...ownOffer }],
  [undefined, coins, gold, paying('0'), { ...onDunmore, ...ownOffer }],
]);

// Repeated keys pass, because only their form is checked. With exchangeDirection 1 the sides swap
// roles, so GOLD is judged as the special item and refused. Where both identifiers are bad,
// "short" is reported, as the item is checked before the asset. Only Dunmore refuses an
// exchangeNumber of 0.
judge('TO_EXCHANGE_SPECIAL_ASSET', 'toExchangeSpecialAssetAsset', [
  [undefined, dapp, gold, repeatedKey, inRange],
  [undefined, coins, entity],
  ['cipherPublicKeys in @ is invalid', dapp, gold, { cipherPublicKeys: ['x'] }],
  ['beExchangeChainName in @ is required', dapp, { ...gold, ...elsewhere }],
  ['3 in @ is invalid', dapp, gold, { exchangeAssetType: 3 }],
  ['2 in @ is required', dapp, gold, { exchangeDirection: 2 }],
  ['beExchangeAsset GOLD in @ is invalid', dapp, gold, { exchangeDirection: 1 }],
  ['toExchangeAsset short in @ is invalid', { kind: 1, id: 'short' }, { kind: 5, id: 'gold' }],
  ['beExchangeAsset gold in @ is invalid', dapp, { kind: 5, id: 'gold' }],
  ['beExchangeNumber in @ is required', dapp, gold, { exchangeNumber: '' }],
  [undefined, dapp, gold, { exchangeNumber: '0' }],
  ['exchangeNumber in @ should greater than 0', dapp, gold, { exchangeNumber: '0' }, onDunmore],
  ['Unregistered Transaction type TO_EXCHANGE_SPECIAL_ASSET', dapp, gold, {}, onHomeChain],
]);

// The bad item is reported with the target of the offer, because the acceptance has the offer it
// carries checked by the same rules.
judge('BE_EXCHANGE_SPECIAL_ASSET', 'beExchangeSpecialAsset', [
  ['transactionSignature ab in @ is invalid', dapp, gold, { transactionSignature: 'ab' }],
  ['toExchangeAsset short in toExchangeSpecialAssetAsset is invalid', { kind: 1, id: 'short' }, gold],
  ['params toExchangeSpecialAsset lost', dapp, gold, { exchangeSpecialAsset: undefined }],
  ['ciphertextSignature in @ not exist', { ...dapp, ...repeatedKey }, gold],
]);

// Rows with two faults fix the order: a forbidden recipientId is reported before bad keys, but a
// bad amount before forbidden storage. The amount "00" counts as zero. The kind "constructor" must
// be unknown, although plain objects inherit a property of that name. When coins are wanted for
// coins without a rate, the home chain reports the missing rate, the general rules the equal
// types.
judge('TO_EXCHANGE_ANY', 'toExchangeAnyAsset', [
  [undefined, coins, gold, {}, inRange],
  ['recipientId in body should not exist', coins, gold, { cipherPublicKeys: 'x' }, { recipientId }],
  ['storage in body should not exist', coins, gold, {}, { storage }],
  ['toExchangeAssetPrealnum in @ is invalid', coins, gold, { toExchangeAssetPrealnum: 'x' }, { storage }],
  [
    'toExchangeAssetPrealnum in toExchangeAny should greater than 0',
    coins,
    gold,
    { toExchangeAssetPrealnum: '00' },
  ],
  ['cipherPublicKeys in @ should not duplicate', coins, gold, { cipherPublicKeys: ['a', 'a'] }],
  ['cipherPublicKeys in @ is invalid', coins, gold, { cipherPublicKeys: ['a', 'a'] }, onDunmore],
  ['beExchangeParentAssetType 4 in @ is invalid', coins, { kind: 4, id: 'x' }],
  ['beExchangeParentAssetType constructor in @ is invalid', coins, { kind: 'constructor' as never, id: 'x' }],
  ['beExchangeParentAssetType 6 in @ is invalid', coins, { ...certificate, ...elsewhere }, {}, onDunmore],
  ['beExchangeAssetType short in @ is invalid', coins, { kind: 1, id: 'short' }],
  [undefined, coins, { kind: 1, id: 'short', ...elsewhere }],

  ['beExchangeAssetPrealnum in @ should not exist', coins, priced('5')],
  ['assetExchangeWeightRatio in @ is required', coins, gold, unrated],
  ['assetExchangeWeightRatio {} in @ is invalid', coins, gold, { assetExchangeWeightRatio: {} }],
  ['assetExchangeWeightRatio in @ should not exist', dapp, gold, { assetExchangeWeightRatio: ratio }],
  ['beExchangeAssetPrealnum 2 in @ should be 1', coins, entity, { beExchangeAssetPrealnum: '2' }],
  ['toExchangeAssetPrealnum 2 in @ should be 1', dapp, gold, { toExchangeAssetPrealnum: '2' }],
  ['beExchangeAssetPrealnum in @ should greater than 0', dapp, priced('0')],

  [
    'toExchangeAssetType COIN in toExchangeAny should not be COIN',
    coins,
    { ...coins, ...elsewhere },
    unrated,
  ],
  ['assetExchangeWeightRatio in @ is required', coins, coins, unrated, onHomeChain],
  ['toExchangeAssetType COIN in toExchangeAny should not be COIN', coins, coins, {}, onHomeChain],
  [undefined, coins, coins, {}, onDunmore],
  ['beExchangeAssetType ABCDEFG8 in toExchangeAny should not be ABCDEFG8', dapp, dapp, {}, onDunmore],

  ['taxInformation in @ is required', { ...entity, taxInformation: undefined }, gold],
  ['taxInformation in @ should not exist', strayTax, gold],
  [undefined, strayTax, gold, {}, until(509_000)],
  ['taxInformation in @ should not exist', strayTax, gold, {}, until(509_001)],
]);

// The offer holds 10, so taking 11 is too much. Coins for coins is refused in the words of the
// offer's own check. Tax information in the acceptance concerns the wanted item: required when an
// entity is given in return, refused for gold.
judge('BE_EXCHANGE_ANY', 'beExchangeAny', [
  [undefined, coins, gold, {}, ownOffer],
  ['rangeType 1 in body should be RANGE_TYPE.EMPTY', coins, gold, {}, inRange],
  ['recipientId in body is required', coins, gold, {}, { recipientId: undefined }],
  ['transactionSignature ab in @ is invalid', coins, gold, { transactionSignature: 'ab' }],
  [
    `storage.value ab in storage and transactionSignature ${signature} in @ not match`,
    coins,
    gold,
    {},
    { storage },
  ],
  ['beExchangeAssetPrealnum in @ is invalid', coins, gold, { beExchangeAssetPrealnum: '-5' }],
  [
    'toExchangeAssetPrealnum 11 in @ should less than or equals to 10',
    coins,
    gold,
    { toExchangeAssetPrealnum: '11' },
  ],
  ['params toExchangeAny lost', coins, gold, { exchangeAny: undefined }],
  ['toExchangeAssetType COIN in toExchangeAny should not be COIN', coins, coins],
  ['taxInformation in @ is required', dapp, entity, { taxInformation: undefined }],
  ['taxInformation in @ should not exist', entity, gold, { taxInformation: tax }],
  ['ciphertextSignature {} in @ should not exist', coins, gold, { ciphertextSignature: {} }],
]);

/**
 * The "@" stays in this path until judge replaces it with the target.
 */
const entry = '@.toExchangeAssets.toExchangeAsset';
// The price belongs to the whole list, the rate to each entry. One dapp among the assets is enough
// to require a price, yet the coins beside it still need their rate for gold. A dapp with the
// amount 0 is reported under the list, not under its entry. Bad keys are worded differently in
// each generation.
judge('TO_EXCHANGE_ANY_MULTI', 'toExchangeAnyMulti', [
  [undefined, [coins, silver], gold],
  [undefined, [coins, dapp], gold],
  ['toExchangeAssets length in @ should greater than 0', coins, gold, { toExchangeAssets: [] }],
  ['params @.beExchangeAsset lost', coins, gold, { beExchangeAsset: undefined }],
  ['beExchangeAssetPrealnum in @.beExchangeAsset should not exist', [coins, silver], priced('5')],
  ['beExchangeAssetPrealnum in @.beExchangeAsset is required', [coins, dapp], priced(undefined)],
  ['beExchangeAssetPrealnum 0 in @.beExchangeAsset should greater than 0', [coins, dapp], priced('0')],
  [
    'beExchangeAssetPrealnum 2 in @.beExchangeAsset should be 1',
    coins,
    { ...entity, beExchangeAssetPrealnum: '2' },
  ],
  [`assetExchangeWeightRatio in ${entry} is required`, [dapp, { ...coins, ...unrated }], gold],
  [
    `assetExchangeWeightRatio in ${entry} should not exist`,
    { ...coins, assetExchangeWeightRatio: ratio },
    entity,
  ],
  [
    `toExchangeAssetPrealnum in ${entry} should greater than 0`,
    { ...coins, toExchangeAssetPrealnum: '0' },
    gold,
  ],
  [
    'toExchangeAssetPrealnum 0 in @.toExchangeAssets should be 1',
    { ...dapp, toExchangeAssetPrealnum: '0' },
    gold,
  ],
  ['taxInformation in @.beExchangeAsset is required', coins, { ...entity, taxInformation: undefined }],
  ['taxInformation in @.beExchangeAsset should not exist', coins, { ...gold, taxInformation: tax }],
  [undefined, coins, { ...gold, taxInformation: tax }, {}, onDunmore],
  ['beExchangeAssetType COIN in toExchangeAsset should not be COIN', [silver, coins], coins],
  ['cipherPublicKeys in @ is invalid', coins, gold, { cipherPublicKeys: ['x'] }],
  ['@.cipherPublicKeys in @ is invalid', coins, gold, { cipherPublicKeys: ['x'] }, onHomeChain],
  ['@.cipherPublicKeys in body is invalid', coins, gold, { cipherPublicKeys: ['x'] }, onDunmore],
  [undefined, [silver, coins], coins, {}, onDunmore],
  ['beExchangeAssetType ABCDEFG8 in @.beExchangeAsset should not be ABCDEFG8', dapp, dapp, {}, onDunmore],
]);

/**
 * Varies the amount of a wanted holding: 2 passes under the general rules, Dunmore wants 1, and 0
 * is right for an account that takes back its own offer there.
 */
const nameFor = (amount: string): Side => ({ ...name, beExchangeAssetPrealnum: amount });
// Listing the dapp with the amount 0 is allowed here, though the offer refuses it.
judge('BE_EXCHANGE_ANY_MULTI', 'beExchangeAnyMulti', [
  [undefined, [coins, { ...dapp, toExchangeAssetPrealnum: '0' }], gold],
  ['storage in body is required', coins, gold, {}, { storage: undefined }],
  ['beExchangeAsset.beExchangeAssetPrealnum in @ is required', coins, priced(undefined)],
  ['beExchangeAsset.beExchangeAssetPrealnum in @ is invalid', coins, priced('-5')],
  ['beExchangeAsset.taxInformation in @ should not exist', coins, { ...gold, taxInformation: tax }],
  ['ciphertextSignature {} in @ is invalid', coins, gold, { ciphertextSignature: {} }],
  ['beExchangeAssetType ABCDEFG8 in toExchangeAnyMulti.beExchangeAsset should not be ABCDEFG8', dapp, dapp],
  [undefined, coins, nameFor('2')],
  ['beExchangeAssetPrealnum 2 in @.beExchangeAsset should be 1', coins, nameFor('2'), {}, onDunmore],
  [undefined, coins, nameFor('0'), {}, { ...onDunmore, ...ownOffer }],
]);

const asked = '@.beExchangeAssets.beExchangeAsset';
/**
 * Sets the amount under both names, so that it can be spread into an offered or a wanted item.
 */
const amount = (value: string) => ({ toExchangeAssetPrealnum: value, beExchangeAssetPrealnum: value });
/**
 * Shares its asset type with coins but not its source. Whether the two count as duplicates depends
 * on the transaction type.
 */
const otherCoins = { ...coins, toExchangeSource: 'OTHER', beExchangeSource: 'OTHER' };
// Source and type together identify an item here, so coins of two sources may stand in one list or
// be exchanged for each other.
judge('TO_EXCHANGE_ANY_MULTI_ALL', 'toExchangeAnyMultiAll', [
  [undefined, [coins, dapp, otherCoins], [gold, entity]],
  [undefined, coins, otherCoins],
  ['params @.beExchangeAssets lost', coins, gold, { beExchangeAssets: undefined }],
  ['beExchangeAssets length in @ should greater than 0', coins, gold, { beExchangeAssets: [] }],
  ['cipherPublicKeys in @ should not duplicate', coins, gold, repeatedKey],
  [`toExchangeAssetPrealnum in ${entry} should greater than 0`, { ...coins, ...amount('0') }, gold],
  [`toExchangeAssetPrealnum 2 in ${entry} should be 1`, { ...dapp, ...amount('2') }, gold],
  [`beExchangeAssetPrealnum in ${asked} should greater than 0`, coins, { ...gold, ...amount('0') }],
  [`beExchangeAssetPrealnum 2 in ${asked} should be 1`, coins, [gold, { ...entity, ...amount('2') }]],
  [`taxInformation in ${entry} should not exist`, strayTax, gold],
  [`taxInformation in ${asked} is required`, coins, { ...entity, taxInformation: undefined }],
  ['beExchangeAssetType COIN in @.beExchangeAssets should not be COIN', [silver, coins], coins],
  ['Unregistered Transaction type TO_EXCHANGE_ANY_MULTI_ALL', coins, gold, {}, onDunmore],
]);

// Wanted amounts of 0 pass, even for an entity, whereas offered coins of 0 are refused.
judge('BE_EXCHANGE_ANY_MULTI_ALL', 'beExchangeAnyMultiAll', [
  [
    undefined,
    [coins, dapp],
    [
      { ...gold, ...amount('0') },
      { ...entity, ...amount('0') },
    ],
  ],
  [`toExchangeAssetPrealnum in ${entry} should greater than 0`, { ...coins, ...amount('0') }, gold],
  ['storage in body is required', coins, gold, {}, { storage: undefined }],
  ['ciphertextSignature {} in @ is invalid', coins, gold, { ciphertextSignature: {} }],
]);

// The first row treats coins of two sources as duplicates, since that type compares asset types
// alone. Its message quotes the whole list in brackets, while the others quote just the repeated
// entry in braces.
it.each([
  ['TO_EXCHANGE_ANY_MULTI', [coins, otherCoins], gold, /^toExchangeAssets \[.*\] in toExchangeAnyMulti /],
  ['TO_EXCHANGE_ANY_MULTI_ALL', [dapp, coins, coins], gold, /^toExchangeAssets.toExchangeAsset \{.*COIN.* /],
  ['BE_EXCHANGE_ANY_MULTI_ALL', coins, [gold, gold], /^beExchangeAssets.beExchangeAsset \{.*GOLD.* /],
] as const)('%s refuses to list %j for %j', async (key, offered, wanted, message) => {
  const refused = await refusal(...exchange(key, offered, wanted));
  expect(refused).toMatch(message);
  expect(refused).toMatch(/ should not duplicate$/);
});

// The identifiers run from 10000000 to 10003999 without a repetition, so each entry goes through
// the duplicate check. No duration is asserted; a slow check would show only as a timeout.
it('checks thousands of items quickly', async () => {
  const dapps = Array.from({ length: 4000 }, (_, index) => ({ kind: 1, id: String(10_000_000 + index) }));
  expect(await refusal(...exchange('TO_EXCHANGE_ANY_MULTI', dapps, gold))).toBe(undefined);
});
