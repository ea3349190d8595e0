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
const otherDApp: Side = { kind: 1, id: 'ABCDEFG9' };
const name: Side = { kind: 2, id: 'a.caltris' };
const entity: Side = { kind: 3, id: 'forge_one', taxInformation: tax };
const untaxed: Side = { kind: 3, id: 'forge_two', taxInformation: { ...tax, taxAssetPrealnum: '0' } };
const certificate: Side = { kind: 6, id: 'diploma' };

const onHomeChain: Changes = { chain: 'homeChain' };
const onDunmore: Changes = { chain: 'dunmore' };
const transactionSignature = '0a'.repeat(64);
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

const keys = (secret: string) => bytesToHex(createKeypair(secret).publicKey);
const offer = 'toExchangeAnyAsset';
const wantedSide = 'toExchangeAnyMulti.beExchangeAsset';
const entry = 'toExchangeAnyMulti.toExchangeAssets.toExchangeAsset';
const priced = (amount?: string): Side => ({ ...gold, beExchangeAssetPrealnum: amount });

describe.each<
  [
    key: Key,
    cases: [offered: Side | Side[], wanted: Side, record?: object, message?: string, changes?: Changes][],
  ]
>([
  [
    'TO_EXCHANGE_ANY',
    [
      [coins, gold],
      [coins, gold, {}, undefined, { rangeType: 1, range: [recipientId] }],
      [coins, gold, { cipherPublicKeys: 'x' }, 'recipientId in body should not exist', { recipientId }],
      [coins, gold, {}, 'storage in body should not exist', { storage: { key: 'a', value: 'b' } }],
      [
        coins,
        gold,
        { toExchangeAssetPrealnum: 'x' },
        `toExchangeAssetPrealnum in ${offer} is invalid`,
        { storage: { key: 'a', value: 'b' } },
      ],
      [
        coins,
        gold,
        { toExchangeAssetPrealnum: '00' },
        'toExchangeAssetPrealnum in toExchangeAny should greater than 0',
      ],
      [
        coins,
        gold,
        { cipherPublicKeys: [keys('a'), keys('a')] },
        `cipherPublicKeys in ${offer} should not duplicate`,
      ],
      [coins, gold, { beExchangeAssetPrealnum: '5' }, `beExchangeAssetPrealnum in ${offer} should not exist`],
      [
        coins,
        gold,
        { assetExchangeWeightRatio: undefined },
        `assetExchangeWeightRatio in ${offer} is required`,
      ],
      [
        coins,
        gold,
        { assetExchangeWeightRatio: { toExchangeAssetWeight: '0', beExchangeAssetWeight: '1' } },
        `assetExchangeWeightRatio {"toExchangeAssetWeight":"0","beExchangeAssetWeight":"1"} in ${offer} is invalid`,
      ],
      // Of one item for itself, each generation finds something else wrong, if anything.
      [
        coins,
        coins,
        { assetExchangeWeightRatio: undefined },
        'toExchangeAssetType COIN in toExchangeAny should not be COIN',
      ],
      [
        coins,
        coins,
        { assetExchangeWeightRatio: undefined },
        `assetExchangeWeightRatio in ${offer} is required`,
        onHomeChain,
      ],
      [coins, coins, {}, 'toExchangeAssetType COIN in toExchangeAny should not be COIN', onHomeChain],
      [coins, coins, {}, undefined, onDunmore],
      [dapp, dapp, {}, 'beExchangeAssetType ABCDEFG8 in toExchangeAny should not be ABCDEFG8', onDunmore],
      [
        coins,
        { ...coins, beExchangeSource: 'OTHER' },
        {},
        'toExchangeAssetType COIN in toExchangeAny should not be COIN',
      ],
      [coins, { kind: 1, id: 'short', beExchangeSource: 'OTHER', beExchangeChainName: '' }],
      [coins, { kind: 1, id: 'short' }, {}, `beExchangeAssetType short in ${offer} is invalid`],
      [coins, { kind: 4, id: 'x' }, {}, `beExchangeParentAssetType 4 in ${offer} is invalid`],
      [
        coins,
        { ...certificate, beExchangeSource: 'OTHER' },
        {},
        `beExchangeParentAssetType 6 in ${offer} is invalid`,
        onDunmore,
      ],
      [coins, entity],
      [coins, entity, { beExchangeAssetPrealnum: '2' }, `beExchangeAssetPrealnum 2 in ${offer} should be 1`],
      [dapp, gold, { toExchangeAssetPrealnum: '2' }, `toExchangeAssetPrealnum 2 in ${offer} should be 1`],
      [
        dapp,
        gold,
        { beExchangeAssetPrealnum: '0' },
        `beExchangeAssetPrealnum in ${offer} should greater than 0`,
      ],
      [
        dapp,
        gold,
        { assetExchangeWeightRatio: ratio },
        `assetExchangeWeightRatio in ${offer} should not exist`,
      ],
      [{ ...entity, taxInformation: undefined }, gold, {}, `taxInformation in ${offer} is required`],
      [{ ...dapp, taxInformation: tax }, gold, {}, `taxInformation in ${offer} should not exist`],
      [
        { ...dapp, taxInformation: tax },
        gold,
        {},
        undefined,
        { ...onDunmore, applyBlockHeight: 509_000, effectiveBlockHeight: 509_000 },
      ],
      [
        { ...dapp, taxInformation: tax },
        gold,
        {},
        `taxInformation in ${offer} should not exist`,
        { ...onDunmore, applyBlockHeight: 509_001, effectiveBlockHeight: 509_001 },
      ],
    ],
  ],
  [
    'BE_EXCHANGE_ANY',
    [
      [coins, gold],
      [
        coins,
        gold,
        {},
        'rangeType 1 in body should be RANGE_TYPE.EMPTY',
        { rangeType: 1, range: [recipientId] },
      ],
      [coins, gold, {}, 'recipientId in body is required', { recipientId: undefined }],
      [coins, gold, {}, undefined, { recipientId: senderId }],
      [
        coins,
        gold,
        {},
        `storage.value ab in storage and transactionSignature ${transactionSignature} in beExchangeAny not match`,
        { storage: { key: 'transactionSignature', value: 'ab' } },
      ],
      [coins, gold, { transactionSignature: 'ab' }, 'transactionSignature ab in beExchangeAny is invalid'],
      [coins, gold, { beExchangeAssetPrealnum: '-5' }, 'beExchangeAssetPrealnum in beExchangeAny is invalid'],
      [
        coins,
        gold,
        { toExchangeAssetPrealnum: '11' },
        'toExchangeAssetPrealnum 11 in beExchangeAny should less than or equals to 10',
      ],
      [coins, gold, { exchangeAny: undefined }, 'params toExchangeAny lost'],
      [coins, coins, {}, 'toExchangeAssetType COIN in toExchangeAny should not be COIN'],
      [dapp, entity, { taxInformation: undefined }, 'taxInformation in beExchangeAny is required'],
      [entity, gold, { taxInformation: tax }, 'taxInformation in beExchangeAny should not exist'],
      [
        coins,
        gold,
        { ciphertextSignature: { publicKey: 'ab' } },
        'ciphertextSignature {"publicKey":"ab"} in beExchangeAny should not exist',
      ],
    ],
  ],
  [
    'TO_EXCHANGE_ANY_MULTI',
    [
      [[coins, silver], gold],
      [
        [coins, silver],
        gold,
        { toExchangeAssets: [] },
        'toExchangeAssets length in toExchangeAnyMulti should greater than 0',
      ],
      [
        [coins, silver],
        gold,
        { beExchangeAsset: undefined },
        'params toExchangeAnyMulti.beExchangeAsset lost',
      ],
      [
        [coins, silver],
        gold,
        { cipherPublicKeys: ['x'] },
        'cipherPublicKeys in toExchangeAnyMulti is invalid',
      ],
      [[coins, silver], priced('5'), {}, `beExchangeAssetPrealnum in ${wantedSide} should not exist`],
      [
        [coins, { ...silver, assetExchangeWeightRatio: undefined }],
        gold,
        {},
        `assetExchangeWeightRatio in ${entry} is required`,
      ],
      [
        [coins, { ...silver, toExchangeAssetPrealnum: '0' }],
        gold,
        {},
        `toExchangeAssetPrealnum in ${entry} should greater than 0`,
      ],
      [
        [{ ...dapp, toExchangeAssetPrealnum: '0' }],
        gold,
        {},
        'toExchangeAssetPrealnum 0 in toExchangeAnyMulti.toExchangeAssets should be 1',
      ],
      [[coins, dapp], gold],
      [[coins, dapp], priced(undefined), {}, `beExchangeAssetPrealnum in ${wantedSide} is required`],
      [[coins, dapp], priced('0'), {}, `beExchangeAssetPrealnum 0 in ${wantedSide} should greater than 0`],
      [
        [coins, dapp],
        { ...name, beExchangeAssetPrealnum: '2' },
        {},
        `beExchangeAssetPrealnum 2 in ${wantedSide} should be 1`,
      ],
      [[coins], { ...entity, taxInformation: undefined }, {}, `taxInformation in ${wantedSide} is required`],
      [
        [{ ...coins, assetExchangeWeightRatio: ratio }],
        entity,
        {},
        `assetExchangeWeightRatio in ${entry} should not exist`,
      ],
      [[coins, silver], coins, {}, 'beExchangeAssetType COIN in toExchangeAsset should not be COIN'],
      [[coins, silver], coins, {}, undefined, onDunmore],
      [
        [coins, dapp],
        dapp,
        {},
        'beExchangeAssetType ABCDEFG8 in toExchangeAnyMulti.beExchangeAsset should not be ABCDEFG8',
        onDunmore,
      ],
      [[coins], { ...gold, taxInformation: tax }, {}, `taxInformation in ${wantedSide} should not exist`],
      [[coins], { ...gold, taxInformation: tax }, {}, undefined, onDunmore],
    ],
  ],
  [
    'BE_EXCHANGE_ANY_MULTI',
    [
      [[coins, silver], gold],
      [[{ ...dapp, toExchangeAssetPrealnum: '0' }], gold],
      [[coins], gold, {}, 'storage in body is required', { storage: undefined }],
      [
        [coins],
        priced(undefined),
        {},
        'beExchangeAsset.beExchangeAssetPrealnum in beExchangeAnyMulti is required',
      ],
      [[coins], priced('-5'), {}, 'beExchangeAsset.beExchangeAssetPrealnum in beExchangeAnyMulti is invalid'],
      [
        [dapp],
        dapp,
        {},
        'beExchangeAssetType ABCDEFG8 in toExchangeAnyMulti.beExchangeAsset should not be ABCDEFG8',
      ],
      [
        [coins],
        { ...gold, taxInformation: tax },
        {},
        'beExchangeAsset.taxInformation in beExchangeAnyMulti should not exist',
      ],
      [[coins], { ...name, beExchangeAssetPrealnum: '2' }],
      [
        [coins],
        { ...name, beExchangeAssetPrealnum: '2' },
        {},
        'beExchangeAssetPrealnum 2 in beExchangeAnyMulti.beExchangeAsset should be 1',
        onDunmore,
      ],
      [
        [coins],
        { ...name, beExchangeAssetPrealnum: '0' },
        {},
        undefined,
        { ...onDunmore, recipientId: senderId },
      ],
      [
        [coins],
        gold,
        { ciphertextSignature: { publicKey: 'ab' } },
        'ciphertextSignature {"publicKey":"ab"} in beExchangeAnyMulti is invalid',
      ],
    ],
  ],
])('%s', (key, cases) => {
  it.each(cases)('of %j for %j with %j: %s', async (offered, wanted, record, message, changes) => {
    expect(await refusal(...sample(key, offered, wanted, record, changes))).toBe(message);
  });
});

const names = { [senderId]: 'sender', [recipientId]: 'recipient', [tax.taxCollector]: 'collector' };

type Info = Partial<ApplyEvents['frozenAsset'] & ApplyEvents['changeEntityPossessor']>;

/** The events of the transaction after those of its fee. */
async function changesOf(...args: Parameters<typeof sample>): Promise<[event: string, info: Info][]> {
  const { type, transaction } = await create(...sample(...args));
  if (!transaction.signature) transaction.signature = transactionSignature;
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

const taxRelease = 'unfrozenAsset collector 3 CLQ';
const zeroTax = ['asset sender -0 CLQ', 'asset collector 0 CLQ'];
const taxPaid = ['asset sender -3 CLQ', 'asset collector 3 CLQ'];
const nothing = { toExchangeAssetPrealnum: '0', beExchangeAssetPrealnum: '0' };

it.each<
  [key: Key, offered: Side | Side[], wanted: Side, events: string[], onDunmore?: string[], record?: object]
>([
  ['TO_EXCHANGE_ANY', coins, gold, ['frozenAsset sender -10 COIN']],
  ['TO_EXCHANGE_ANY', dapp, gold, ['frozenDApp sender']],
  ['TO_EXCHANGE_ANY', entity, gold, ['frozenEntity sender', 'payTax', 'frozenAsset sender -3 CLQ']],
  ['TO_EXCHANGE_ANY', untaxed, gold, ['frozenEntity sender', 'payTax']],
  [
    'BE_EXCHANGE_ANY',
    coins,
    gold,
    ['unfrozenAsset sender 10 COIN', 'asset sender -100 GOLD', 'asset recipient 100 GOLD'],
  ],
  [
    'BE_EXCHANGE_ANY',
    untaxed,
    gold,
    ['unfrozenEntity sender > sender', ...zeroTax, 'asset sender -100 GOLD', 'asset recipient 100 GOLD'],
    ['unfrozenEntity sender > sender', 'asset sender -100 GOLD', 'asset recipient 100 GOLD'],
  ],
  [
    'BE_EXCHANGE_ANY',
    entity,
    dapp,
    ['unfrozenEntity sender > sender', taxRelease, 'changeDAppPossessor sender > recipient'],
  ],
  [
    'BE_EXCHANGE_ANY',
    name,
    entity,
    [
      'unfrozenLocationName sender > sender',
      'payTax',
      'changeEntityPossessor sender > recipient',
      ...taxPaid,
    ],
  ],
  [
    'BE_EXCHANGE_ANY',
    name,
    gold,
    ['unfrozenLocationName sender > recipient'],
    ['unfrozenLocationName sender > sender'],
    nothing,
  ],
  [
    'BE_EXCHANGE_ANY',
    coins,
    entity,
    ['unfrozenAsset sender 0 COIN', 'payTax', ...zeroTax],
    ['unfrozenAsset sender 0 COIN', 'payTax'],
    nothing,
  ],

  [
    'TO_EXCHANGE_ANY_MULTI',
    [coins, entity, untaxed, { ...entity, id: 'forge_three' }],
    gold,
    [
      'frozenAsset sender -10 COIN',
      ...Array(3).fill(['frozenEntity sender', 'payTax']).flat(),
      'frozenAsset sender -6 CLQ',
    ],
  ],
  ['TO_EXCHANGE_ANY_MULTI', [coins], entity, ['frozenAsset sender -10 COIN', 'payTax']],
  [
    'BE_EXCHANGE_ANY_MULTI',
    [dapp, { ...otherDApp, toExchangeAssetPrealnum: '0' }, coins],
    gold,
    [
      'unfrozenDApp sender > sender',
      'unfrozenDApp sender > recipient',
      'unfrozenAsset sender 10 COIN',
      'asset sender -300 GOLD',
      'asset recipient 300 GOLD',
    ],
    [
      'unfrozenDApp sender > sender',
      'unfrozenDApp sender > sender',
      'unfrozenAsset sender 10 COIN',
      'asset sender -300 GOLD',
      'asset recipient 300 GOLD',
    ],
  ],
  [
    'BE_EXCHANGE_ANY_MULTI',
    [entity],
    { ...untaxed, beExchangeAssetPrealnum: '1' },
    [
      'unfrozenEntity sender > sender',
      taxRelease,
      'payTax',
      'changeEntityPossessor sender > recipient',
      ...zeroTax,
    ],
    ['unfrozenEntity sender > sender', taxRelease, 'payTax', 'changeEntityPossessor sender > recipient'],
  ],
])(
  '%s of %j for %j changes %j',
  async (key, offered, wanted, events, dunmoreEvents = events, record = {}) => {
    const spelled = (list: string[]) => list.map((event) => event.replace('DApp', 'DAppid'));
    const changes = async (on: Changes) =>
      (await changesOf(key, offered, wanted, record, on)).map(describeChange);
    expect(await changes({})).toEqual(events);
    expect(await changes(onDunmore)).toEqual(spelled(dunmoreEvents));
    expect(await changes(onHomeChain)).toEqual(spelled(events).map((event) => event.replace('CLQ', 'RVLN')));
  },
);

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
