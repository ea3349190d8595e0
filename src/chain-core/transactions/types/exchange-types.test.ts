import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { createKeypair, detachedSign } from '../../model/accounts/account-keys';
import {
  chains,
  create,
  recipientId,
  refusal,
  senderId,
  senderKeypair,
  tax,
  type Changes,
} from '../testing/sample-transactions';
import type { ApplyEvents, ApplyTransactionEvent } from './apply-events';

type Key = 'TO_EXCHANGE_ANY' | 'BE_EXCHANGE_ANY' | 'TO_EXCHANGE_ANY_MULTI' | 'BE_EXCHANGE_ANY_MULTI';

/** One thing that is offered or wanted, with changes to the fields of its side. */
interface Side {
  readonly kind: number;
  readonly id: string;
  readonly taxInformation?: object;
  readonly [field: string]: unknown;
}

const coins: Side = { kind: 5, id: 'COIN' };
const gold: Side = { kind: 5, id: 'GOLD' };
const silver: Side = { kind: 5, id: 'SILVER' };
const dapp: Side = { kind: 1, id: 'ABCDEFG8' };
const name: Side = { kind: 2, id: 'a.caltris' };
const entity: Side = { kind: 3, id: 'forge_one', taxInformation: tax };
const untaxed: Side = { kind: 3, id: 'forge_two', taxInformation: { ...tax, taxAssetPrealnum: '0' } };
const certificate: Side = { kind: 6, id: 'diploma' };

const onHomeChain: Changes = { chain: 'homeChain' };
const onDunmore: Changes = { chain: 'dunmore' };
const transactionSignature = '0a'.repeat(64);
const priced = (amount?: string): Side => ({ ...gold, beExchangeAssetPrealnum: amount });
const ratio = { toExchangeAssetWeight: '2', beExchangeAssetWeight: '3' };

/** A good transaction, but for the changes to its sides, its record and its body. It takes and pays all that it can. */
function sample(
  key: Key,
  offered: Side | readonly Side[],
  wanted: Side,
  record: object = {},
  changes: Changes = {},
): Parameters<typeof create> {
  const { magic, chainName } = chains[changes.chain ?? 'general'].orvaneCore.config;
  const entries = [offered].flat().map(({ kind, id, ...fields }) => ({
    toExchangeSource: magic,
    toExchangeChainName: chainName,
    toExchangeParentAssetType: kind,
    toExchangeAssetType: id.replace('caltris', chainName),
    toExchangeAssetPrealnum: kind === 5 ? '10' : '1',
    assetExchangeWeightRatio: kind === 5 && wanted.kind === 5 ? ratio : undefined,
    ...fields,
  }));
  const { kind, id, taxInformation, ...fields } = wanted;
  const price = kind === 5 ? '100' : '1';
  const isRated = entries.every((entry) => entry.assetExchangeWeightRatio);
  const side = {
    beExchangeSource: magic,
    beExchangeChainName: chainName,
    beExchangeParentAssetType: kind,
    beExchangeAssetType: id,
    beExchangeAssetPrealnum: isRated && key !== 'BE_EXCHANGE_ANY_MULTI' ? undefined : price,
    ...fields,
  };
  const [entry] = entries;
  const offer = { cipherPublicKeys: [], ...entry, ...side };
  const amounts = {
    toExchangeAssetPrealnum: entry.toExchangeAssetPrealnum,
    beExchangeAssetPrealnum: price,
  };
  const several = { toExchangeAssets: entries, beExchangeAsset: { ...side, taxInformation } };
  const good = {
    TO_EXCHANGE_ANY: offer,
    BE_EXCHANGE_ANY: { transactionSignature, ...amounts, exchangeAny: offer, taxInformation },
    TO_EXCHANGE_ANY_MULTI: { cipherPublicKeys: [], ...several },
    BE_EXCHANGE_ANY_MULTI: { transactionSignature, ...several },
  };
  const isOffer = key.startsWith('TO');
  return [key, { ...good[key], ...record }, { recipientId: isOffer ? undefined : recipientId, ...changes }];
}

type Judged = [
  message: string | undefined,
  offered: Side | Side[],
  wanted: Side,
  record?: object,
  on?: Changes,
];

/** @param target stands as "@" in the messages. */
function judge(key: Key, target: string, cases: readonly Judged[]): void {
  it.each(cases)(`${key}: %s, of %j for %j with %j`, async (message, offered, wanted, record, changes) => {
    const expected = message?.replace('@', target);
    expect(await refusal(...sample(key, offered, wanted, record, changes))).toBe(expected);
  });
}

const inRange = { rangeType: 1, range: [recipientId] };
const storage = { key: 'transactionSignature', value: 'ab' };
const unrated = { assetExchangeWeightRatio: undefined };
const strayTax = { ...dapp, taxInformation: tax };
const elsewhere = { beExchangeSource: 'OTHER', beExchangeChainName: '' };
const until = (height: number) => ({ ...onDunmore, applyBlockHeight: height, effectiveBlockHeight: height });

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

judge('BE_EXCHANGE_ANY', 'beExchangeAny', [
  [undefined, coins, gold, {}, { recipientId: senderId }],
  ['rangeType 1 in body should be RANGE_TYPE.EMPTY', coins, gold, {}, inRange],
  ['recipientId in body is required', coins, gold, {}, { recipientId: undefined }],
  ['transactionSignature ab in @ is invalid', coins, gold, { transactionSignature: 'ab' }],
  [
    `storage.value ab in storage and transactionSignature ${transactionSignature} in @ not match`,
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

const entry = '@.toExchangeAssets.toExchangeAsset';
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
  [undefined, [silver, coins], coins, {}, onDunmore],
  ['beExchangeAssetType ABCDEFG8 in @.beExchangeAsset should not be ABCDEFG8', dapp, dapp, {}, onDunmore],
]);

const nameFor = (amount: string): Side => ({ ...name, beExchangeAssetPrealnum: amount });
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
  [undefined, coins, nameFor('0'), {}, { ...onDunmore, recipientId: senderId }],
]);

it('offers no item twice, not even from different chains', async () => {
  const again = { ...coins, toExchangeSource: 'OTHER' };
  expect(await refusal(...sample('TO_EXCHANGE_ANY_MULTI', [coins, again], gold))).toMatch(
    /^toExchangeAssets \[.*\] in toExchangeAnyMulti should not duplicate$/,
  );
});

const names = { [senderId]: 'sender', [recipientId]: 'recipient', [tax.taxCollector]: 'collector' };

type Info = Partial<ApplyEvents['frozenAsset'] & ApplyEvents['changeEntityPossessor']>;

/** The events of the transaction after those of its fee. */
async function changesOf(...args: Parameters<typeof sample>): Promise<[event: string, info: Info][]> {
  const { type, transaction } = await create(...sample(...args));
  transaction.signature = transactionSignature;
  const heard: [string, Info][] = [];
  await type.applyTransaction(transaction, {
    emit: (event, { applyInfo }: ApplyTransactionEvent) => heard.push([event, applyInfo as Info]),
  });
  return heard.filter(([event]) => event !== 'fee' && event !== 'count');
}

/** "unfrozenEntity sender > recipient", "asset sender -5 COIN" */
function describeChange([event, { address, possessorAddress, amount, assetInfo }]: [string, Info]): string {
  const change = possessorAddress
    ? `> ${names[possessorAddress]}`
    : amount && `${amount} ${assetInfo?.assetType}`;
  return [event, address && names[address], change].filter(Boolean).join(' ');
}

const hundredPaid = 'asset sender -100 GOLD, asset recipient 100 GOLD';
const taxPaid = 'asset sender -3 CLQ, asset collector 3 CLQ';
const noTaxPaid = 'asset sender -0 CLQ, asset collector 0 CLQ';
const entityTaken = 'unfrozenEntity sender > sender, unfrozenAsset collector 3 CLQ';
const entityGiven = 'payTax, changeEntityPossessor sender > recipient';
const nothing = { toExchangeAssetPrealnum: '0', beExchangeAssetPrealnum: '0' };

it.each<
  [key: Key, offered: Side | Side[], wanted: Side, events: string, onDunmore?: string, record?: object]
>([
  ['TO_EXCHANGE_ANY', coins, gold, 'frozenAsset sender -10 COIN'],
  ['TO_EXCHANGE_ANY', dapp, gold, 'frozenDApp sender'],
  ['TO_EXCHANGE_ANY', entity, gold, 'frozenEntity sender, payTax, frozenAsset sender -3 CLQ'],
  ['TO_EXCHANGE_ANY', untaxed, gold, 'frozenEntity sender, payTax'],
  ['BE_EXCHANGE_ANY', coins, gold, `unfrozenAsset sender 10 COIN, ${hundredPaid}`],
  ['BE_EXCHANGE_ANY', entity, dapp, `${entityTaken}, changeDAppPossessor sender > recipient`],
  [
    'BE_EXCHANGE_ANY',
    untaxed,
    gold,
    `unfrozenEntity sender > sender, ${noTaxPaid}, ${hundredPaid}`,
    `unfrozenEntity sender > sender, ${hundredPaid}`,
  ],
  ['BE_EXCHANGE_ANY', dapp, entity, `unfrozenDApp sender > sender, ${entityGiven}, ${taxPaid}`],
  [
    'BE_EXCHANGE_ANY',
    name,
    gold,
    'unfrozenLocationName sender > recipient',
    'unfrozenLocationName sender > sender',
    nothing,
  ],
  [
    'BE_EXCHANGE_ANY',
    coins,
    entity,
    `unfrozenAsset sender 0 COIN, payTax, ${noTaxPaid}`,
    'unfrozenAsset sender 0 COIN, payTax',
    nothing,
  ],
  [
    'TO_EXCHANGE_ANY_MULTI',
    [coins, entity, untaxed, { ...entity, id: 'forge_three' }],
    { ...entity, id: 'forge_four' },
    `frozenAsset sender -10 COIN${', frozenEntity sender, payTax'.repeat(3)}, frozenAsset sender -6 CLQ, payTax`,
  ],
  [
    'BE_EXCHANGE_ANY_MULTI',
    [dapp, { ...dapp, id: 'ABCDEFG9', toExchangeAssetPrealnum: '0' }],
    priced('50'),
    `unfrozenDApp sender > sender, unfrozenDApp sender > recipient, ${hundredPaid}`,
    `unfrozenDApp sender > sender, unfrozenDApp sender > sender, ${hundredPaid}`,
  ],
  [
    'BE_EXCHANGE_ANY_MULTI',
    entity,
    untaxed,
    `${entityTaken}, ${entityGiven}, ${noTaxPaid}`,
    `${entityTaken}, ${entityGiven}`,
  ],
])('%s of %j for %j: %s', async (key, offered, wanted, events, dunmoreEvents = events, record = {}) => {
  const changes = async (on?: Changes) =>
    (await changesOf(key, offered, wanted, record, on)).map(describeChange).join(', ');
  const spelled = (text: string) => text.replaceAll('DApp', 'DAppid');
  expect(await changes()).toBe(events);
  expect(await changes(onDunmore)).toBe(spelled(dunmoreEvents));
  expect(await changes(onHomeChain)).toBe(spelled(events).replaceAll('CLQ', 'RVLN'));
});

it('asks no price for certificates, which Dunmore does not have', async () => {
  const offered = [dapp, coins, certificate];
  const acceptance = ['BE_EXCHANGE_ANY_MULTI', offered, priced('50')] as const;
  expect((await changesOf(...acceptance)).slice(2).map(describeChange).join(', ')).toBe(
    `unfrozenCertificate sender > sender, ${hundredPaid}`,
  );
  expect(await refusal(...sample(...acceptance, {}, onDunmore))).toMatch(/^toExchangeParentAssetType 6 /);
});

it.each([
  ['TO_EXCHANGE_ANY', 'BE_EXCHANGE_ANY', [entity], ''],
  ['TO_EXCHANGE_ANY_MULTI', 'BE_EXCHANGE_ANY_MULTI', [entity, coins], '5f656e74697479'],
] as const)('what %s freezes, %s releases', async (offer, acceptance, offered, taxes) => {
  const frozen = await changesOf(offer, offered, gold, {}, onHomeChain);
  const released = await changesOf(acceptance, offered, gold, {}, onHomeChain);
  const [holding, , ...amounts] = frozen;
  const heights = { minEffectiveHeight: 2, maxEffectiveHeight: 3 };
  expect(holding).toEqual([
    'frozenEntity',
    {
      address: senderId,
      sourceChainName: 'ravelin',
      sourceChainMagic: 'RRJJO',
      entityId: 'forge_one',
      status: 17,
      frozenId: transactionSignature,
      ...heights,
    },
  ]);
  expect(amounts.at(-1)).toEqual([
    'frozenAsset',
    {
      address: senderId,
      publicKeyBuffer: senderKeypair.publicKey,
      assetInfo: { chainName: 'ravelin', magic: 'RRJJO', assetType: 'RVLN' },
      amount: '-3',
      sourceAmount: '3',
      frozenId: transactionSignature + taxes,
      frozenReason: 'EXCHANGE',
      ...heights,
    },
  ]);
  const claims = (changes: typeof frozen) =>
    changes
      .filter(([, { frozenId }]) => frozenId)
      .map(([, { frozenId, frozenReason, assetInfo, sourceAmount }]) =>
        [frozenId, frozenReason, assetInfo?.assetType, sourceAmount].join(),
      )
      .sort();
  expect(claims(released)).toEqual(claims(frozen));
});

it('counts what is offered, taken and paid for each item', async () => {
  const moved = async (key: Key, assetType: string) => {
    const { type, transaction } = await create(...sample(key, [coins, silver], gold));
    return type.getMoveAmount(transaction, { magic: 'W2RHN', assetType });
  };
  expect(await moved('TO_EXCHANGE_ANY', 'COIN')).toBe('10');
  expect(await moved('TO_EXCHANGE_ANY', 'GOLD')).toBe('0');
  expect(await moved('BE_EXCHANGE_ANY', 'GOLD')).toBe('100');
  expect(await moved('TO_EXCHANGE_ANY_MULTI', 'SILVER')).toBe('10');
  expect(await moved('BE_EXCHANGE_ANY_MULTI', 'GOLD')).toBe('100');
  expect(await moved('BE_EXCHANGE_ANY_MULTI', 'CLQ')).toBe('0');
});

describe.each(['general', 'homeChain', 'dunmore'] as const)('signed on a %s chain', (chain) => {
  const { transaction: core, transactionHelper } = chains[chain].orvaneCore;
  const sign = async (...args: Parameters<typeof sample>) => {
    const { transaction } = await create(...sample(...args));
    transaction.signatureBuffer = detachedSign(transaction.getBytes(true, true), senderKeypair.secretKey);
    return transaction;
  };
  const receive = async (text: string) => core.recombineTransaction(JSON.parse(text), { verify: true });

  it.each([
    ['TO_EXCHANGE_ANY', 'BE_EXCHANGE_ANY'],
    ['TO_EXCHANGE_ANY_MULTI', 'BE_EXCHANGE_ANY_MULTI'],
  ] as const)('%s and %s read back and verify, but not with a changed character', async (offerKey, key) => {
    const cipher = createKeypair('open sesame');
    const cipherPublicKeys = [bytesToHex(cipher.publicKey)];
    const offer = await sign(offerKey, entity, gold, { cipherPublicKeys }, { chain });
    const proof = await transactionHelper.getCiphertextSignature({
      secret: 'open sesame',
      transactionSignatureBuffer: offer.signatureBuffer,
      senderId,
    });
    const acceptance = await sign(
      key,
      entity,
      gold,
      {
        transactionSignature: offer.signature,
        ciphertextSignature: { publicKey: cipherPublicKeys[0], signature: bytesToHex(proof) },
        ...(key === 'BE_EXCHANGE_ANY' && { exchangeAny: Object.values(offer.asset.toJSON())[0] }),
      },
      { chain },
    );
    for (const transaction of [offer, acceptance]) {
      const text = JSON.stringify(transaction);
      expect(JSON.stringify(await receive(text))).toBe(text);
      const read = core.models.decode(transaction.getBytes());
      expect(JSON.stringify(read)).toBe(text);
      // Every character would take long.
      for (let index = 0; index < text.length; index += 13) {
        const changed =
          text.slice(0, index) + String.fromCharCode(text.charCodeAt(index) ^ 1) + text.slice(index + 1);
        const taken = await receive(changed).then(JSON.stringify, () => undefined);
        expect(taken).not.toBe(changed);
      }
    }
  });
});
