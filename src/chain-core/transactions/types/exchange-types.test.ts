/*
 * Checks which ledger changes each kind of exchange emits, on every chain that has a code for its
 * type. Most tests describe a transaction by its key, its offered and its wanted items; `exchange`
 * turns these into arguments for the sample helpers, and `describeChange` shortens the resulting
 * events to readable text. Further tests compare what an offer freezes with what its acceptance
 * releases, and check the moved amounts. The last group signs real offers, proves knowledge of a
 * secret, and sends both transactions through a round trip.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { createKeypair } from '../../model/accounts/account-keys';
import { transactionTypes } from '../../model/transactions/transaction-types';
import {
  certificate,
  coins,
  dapp,
  entity,
  exchange,
  gold,
  name,
  silver,
  untaxed,
  type ExchangeKey as Key,
  type Side,
} from '../testing/sample-exchanges';
import * as samples from '../testing/sample-transactions';
import {
  chains,
  onDunmore,
  onHomeChain,
  recipientId,
  sender,
  senderId,
  signature,
  tax,
  type Chain,
} from '../testing/sample-transactions';
import type { ApplyEvents } from './apply-events';

/**
 * The price of a single item. Acceptances of two priced items therefore pay 2 × 50 = 100 GOLD, the
 * same total as `hundredPaid`.
 */
const fifty = { ...gold, beExchangeAssetPrealnum: '50' };

/**
 * In acceptances, the sender is the account that accepts, and the recipient the one that made the
 * offer.
 */
const names = { [senderId]: 'sender', [recipientId]: 'recipient', [tax.taxCollector]: 'collector' };

/**
 * Merges the fields of two events and makes them optional, so that one function can read any
 * change without telling the events apart.
 */
type Info = Partial<ApplyEvents['frozenAsset'] & ApplyEvents['changeEntityPossessor']>;

/**
 * Some types have no code on some chains. Tests that loop over this list skip those chains instead
 * of failing there.
 */
function chainsWith(key: Key): Chain[] {
  return (Object.keys(chains) as Chain[]).filter((chain) => transactionTypes[key].codes[chain]);
}

async function changesOf(...args: Parameters<typeof exchange>): Promise<[event: string, info: Info][]> {
  return samples.changesOf(...exchange(...args));
}

/** Writes a change such as "unfrozenEntity sender > recipient" or "asset sender -5 COIN". */
function describeChange([event, { address, possessorAddress, amount, assetInfo }]: [string, Info]): string {
  // A new owner takes precedence over an amount. The amount is a string, so '0' is truthy and
  // still shows up, as in "unfrozenAsset sender 0 COIN"; only a missing amount is dropped.
  const change = possessorAddress
    ? `> ${names[possessorAddress]}`
    : amount && `${amount} ${assetInfo?.assetType}`;
  return [event, address && names[address], change].filter(Boolean).join(' ');
}

const hundredPaid = 'asset sender -100 GOLD, asset recipient 100 GOLD';
const taxPaid = 'asset sender -3 CLQ, asset collector 3 CLQ';
/**
 * Some chains emit a tax of zero as a pair of changes, with a minus sign before the sender's 0.
 * Dunmore emits nothing, which is why several rows below have separate events for it.
 */
const noTaxPaid = 'asset sender -0 CLQ, asset collector 0 CLQ';
/**
 * The tax of an offered entity was frozen by its owner, so taking the entity releases 3 CLQ to the
 * collector. For a wanted entity, the accepting account pays instead, see `taxPaid`.
 */
const entityTaken = 'unfrozenEntity sender > sender, unfrozenAsset collector 3 CLQ';
const entityGiven = 'payTax, changeEntityPossessor sender > recipient';
/**
 * With these amounts an acceptance takes and pays nothing. An offered holding then goes back to
 * the recipient, except on Dunmore, where the sender gets it.
 */
const nothing = { toExchangeAssetPrealnum: '0', beExchangeAssetPrealnum: '0' };

// The fifth column is needed only where Dunmore differs, and the last one changes the
// transaction's record. An offer of several items freezes their taxes together, after all the
// items: entities with taxes of 3, 0 and 3 give one change of -6 CLQ. A wanted entity adds a
// `payTax` at the end, but freezes nothing.
it.each<
  [
    key: Key,
    offered: Side | Side[],
    wanted: Side | Side[],
    events: string,
    onDunmore?: string,
    record?: object,
  ]
>([
  ['TO_EXCHANGE_ASSET', coins, gold, 'frozenAsset sender -10 COIN'],
  ['BE_EXCHANGE_ASSET', coins, gold, `${hundredPaid}, unfrozenAsset sender 10 COIN`],
  ['TO_EXCHANGE_SPECIAL_ASSET', dapp, gold, 'frozenDApp sender'],
  ['TO_EXCHANGE_SPECIAL_ASSET', coins, dapp, 'frozenAsset sender -10 COIN'],
  ['BE_EXCHANGE_SPECIAL_ASSET', name, gold, `${hundredPaid}, unfrozenLocationName sender > sender`],
  [
    'BE_EXCHANGE_SPECIAL_ASSET',
    coins,
    dapp,
    'unfrozenAsset sender 10 COIN, changeDAppPossessor sender > recipient',
  ],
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
    fifty,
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
  [
    'TO_EXCHANGE_ANY_MULTI_ALL',
    [entity, coins, { ...entity, id: 'forge_three' }],
    [untaxed, dapp],
    'frozenEntity sender, payTax, frozenAsset sender -10 COIN, frozenEntity sender, payTax, frozenAsset sender -6 CLQ, payTax',
  ],
  [
    'BE_EXCHANGE_ANY_MULTI_ALL',
    [dapp, entity],
    [{ ...entity, id: 'forge_four' }, gold],
    `unfrozenDApp sender > sender, ${entityTaken}, ${entityGiven}, ${taxPaid}, ${hundredPaid}`,
  ],
  [
    'BE_EXCHANGE_ANY_MULTI_ALL',
    dapp,
    [
      { ...entity, ...nothing },
      { ...gold, ...nothing },
    ],
    `unfrozenDApp sender > sender, payTax, ${noTaxPaid}`,
  ],
])('%s of %j for %j: %s', async (key, offered, wanted, events, dunmoreEvents = events, record = {}) => {
  const spelled = (text: string) => text.replaceAll('DApp', 'DAppid');
  // The table is written for the general chain. The other two spell DApp events differently, and
  // the home chain also has its own asset for the taxes.
  const expected = {
    general: events,
    homeChain: spelled(events).replaceAll('CLQ', 'RVLN'),
    dunmore: spelled(dunmoreEvents),
  };
  for (const chain of chainsWith(key)) {
    const changes = await changesOf(key, offered, wanted, record, { chain });
    // Joining the changes makes their order part of the expectation, so swapping two steps of a
    // type fails here.
    expect(changes.map(describeChange).join(', ')).toBe(expected[chain]);
  }
});

it('only returns the offered coins if an account takes back its own offer', async () => {
  // The recipient made the offer, so using the sender's id for it makes both the same account. The
  // wanted entity must not change hands then.
  const changes = await changesOf('BE_EXCHANGE_SPECIAL_ASSET', coins, entity, {}, { recipientId: senderId });
  expect(changes.map(describeChange)).toEqual(['unfrozenAsset sender 10 COIN']);
});

it('asks no price for certificates, and refuses them on Dunmore', async () => {
  const offered = [dapp, coins, certificate];
  const acceptance = ['BE_EXCHANGE_ANY_MULTI', offered, fifty] as const;
  // Drops the releases of the DApp id and the coins. Three items are taken, but the certificate is
  // free: 2 × 50 = 100 GOLD.
  expect((await changesOf(...acceptance)).slice(2).map(describeChange).join(', ')).toBe(
    `unfrozenCertificate sender > sender, ${hundredPaid}`,
  );
  expect(await samples.refusal(...exchange(...acceptance, {}, onDunmore))).toMatch(
    /^toExchangeParentAssetType 6 /,
  );
});

/**
 * No row has more than one taxed entity. An offer freezes all taxes as one amount while an
 * acceptance releases them item by item, so two taxed entities would break the comparison below.
 */
const pairs: [offer: Key, acceptance: Key, ...offered: Side[]][] = [
  ['TO_EXCHANGE_ASSET', 'BE_EXCHANGE_ASSET', coins],
  ['TO_EXCHANGE_SPECIAL_ASSET', 'BE_EXCHANGE_SPECIAL_ASSET', dapp],
  ['TO_EXCHANGE_ANY', 'BE_EXCHANGE_ANY', entity],
  ['TO_EXCHANGE_ANY_MULTI', 'BE_EXCHANGE_ANY_MULTI', entity, coins, name],
  ['TO_EXCHANGE_ANY_MULTI_ALL', 'BE_EXCHANGE_ANY_MULTI_ALL', entity, coins, name],
];

it.each(pairs)('what %s freezes, %s releases', async (offer, acceptance, ...offered) => {
  // Reduces the changes to what identifies a frozen item. Payments and tax notices have no
  // `frozenId` and drop out, and sorting removes the difference in order: offers freeze the tax
  // last, acceptances release it right after its entity.
  const claims = async (key: Key, chain: Chain) =>
    (await changesOf(key, offered, gold, {}, { chain }))
      .filter(([, { frozenId }]) => frozenId)
      .map(([, { frozenId, frozenReason, assetInfo, sourceAmount, ...info }]) => {
        const { dappid, name, entityId } = info as Record<string, unknown>;
        // Each kind of item has its id in another field.
        const id = assetInfo?.assetType ?? dappid ?? name ?? entityId;
        return [frozenId, frozenReason, id, sourceAmount].join();
      })
      .sort();
  for (const chain of chainsWith(offer)) {
    const frozen = await claims(offer, chain);
    // Keeps two empty lists from passing as equal. The count can exceed the number of items, since
    // an entity's tax is a claim of its own: entity, coins and name give four.
    expect(frozen.length).toBeGreaterThanOrEqual(offered.length);
    expect(await claims(acceptance, chain)).toEqual(frozen);
  }
});

it.each([
  ['TO_EXCHANGE_ANY', ''],
  ['TO_EXCHANGE_ANY_MULTI_ALL', '5f656e74697479'],
] as const)('%s emits the heights, the reason and the id of frozen items', async (key, taxes) => {
  // Skips the `payTax` between the entity and its tax.
  const [holding, , amount] = await changesOf(key, entity, gold, {}, onHomeChain);
  const heights = { minEffectiveHeight: 2, maxEffectiveHeight: 3 };
  expect(holding).toEqual([
    'frozenEntity',
    {
      address: senderId,
      sourceChainName: 'ravelin',
      sourceChainMagic: 'RRJJO',
      entityId: 'forge_one',
      status: 17,
      frozenId: signature,
      ...heights,
    },
  ]);
  // The change is negative because the amount leaves the account, while `sourceAmount` has the
  // frozen quantity without a sign. Only the offer of several items appends a suffix to the id.
  expect(amount).toEqual([
    'frozenAsset',
    {
      ...sender,
      assetInfo: { chainName: 'ravelin', magic: 'RRJJO', assetType: 'RVLN' },
      amount: '-3',
      sourceAmount: '3',
      frozenId: signature + taxes,
      frozenReason: 'EXCHANGE',
      ...heights,
    },
  ]);
});

// Offers count what they freeze, so GOLD stays 0 until the acceptance. A DApp id isn't an asset
// and counts as 0, although it changes hands.
it.each<[key: Key, offered: Side, moved: object]>([
  ['TO_EXCHANGE_ASSET', coins, { COIN: '10', GOLD: '0' }],
  ['BE_EXCHANGE_ASSET', coins, { COIN: '10', GOLD: '100' }],
  ['TO_EXCHANGE_SPECIAL_ASSET', dapp, { ABCDEFG8: '0', GOLD: '0' }],
  ['BE_EXCHANGE_SPECIAL_ASSET', dapp, { ABCDEFG8: '0', GOLD: '100' }],
  ['TO_EXCHANGE_ANY', coins, { COIN: '10', GOLD: '0' }],
  ['BE_EXCHANGE_ANY', coins, { COIN: '10', GOLD: '100' }],
  ['TO_EXCHANGE_ANY_MULTI', coins, { COIN: '10', SILVER: '10' }],
  ['BE_EXCHANGE_ANY_MULTI', coins, { SILVER: '10', GOLD: '100', CLQ: '0' }],
  ['BE_EXCHANGE_ANY_MULTI_ALL', coins, { SILVER: '10', GOLD: '100', CLQ: '0' }],
])('%s of %j moves %j', async (key, offered, expected) => {
  const { type, transaction } = await samples.create(...exchange(key, [offered, silver], gold));
  const moved = Object.keys(expected).map((assetType) => [
    assetType,
    type.getMoveAmount(transaction, { magic: 'W2RHN', assetType }),
  ]);
  expect(Object.fromEntries(moved)).toEqual(expected);
});

describe.each(Object.keys(chains) as Chain[])('signed on a %s chain', (chain) => {
  const { transactionHelper } = chains[chain].orvaneCore;

  it.each(pairs.filter(([key]) => chainsWith(key).includes(chain)))(
    '%s and %s read back and verify, but not with a changed character',
    async (offerKey, key, ...items) => {
      const cipherPublicKeys = [bytesToHex(createKeypair('open sesame').publicKey)];
      // The keys are set on each item and, through `keys`, on the record too, because the types
      // differ in where they expect them.
      const offered = items.map((item) => ({ ...item, cipherPublicKeys }));
      const keys = { cipherPublicKeys };
      const offer = await samples.expectRoundTrip(...exchange(offerKey, offered, gold, keys, { chain }));
      // The proof covers the offer's signature and the accepting account, so it can only be made
      // once the offer is signed.
      const proof = await transactionHelper.getCiphertextSignature({
        secret: 'open sesame',
        transactionSignatureBuffer: offer.signatureBuffer,
        senderId,
      });
      // Replaces the sample values with the real signature of the offer and the proof that belongs
      // to it.
      const answer = {
        transactionSignature: offer.signature,
        ciphertextSignature: { publicKey: cipherPublicKeys[0], signature: bytesToHex(proof) },
      };
      await samples.expectRoundTrip(...exchange(key, offered, gold, answer, { chain }));
    },
  );
});
