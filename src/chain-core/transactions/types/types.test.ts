/*
 * Tests the transaction types from outside: which values the checks refuse and with what message,
 * which events an applied transaction emits, and what survives a trip through JSON. Most tests
 * start from one table of valid assets. `sample` takes an entry, lays a test's changes over it and
 * returns the argument list for the helpers that create, sign or refuse a transaction. A row
 * therefore names just what differs from a valid transaction, and a row without a message expects
 * it to be accepted. A `chain` among the changes moves a row to a chain with other rules.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { QueneEventEmitter } from '#toolkit/emitters';
import developmentGenesis from '../../../assets/genesis/caltristest-E599K.json';
import type { TransactionJson } from '../../model/transactions/transaction';
import { LarkspireChainBundleSetup, type GenesisDocument } from '../setup';
import { coins, exchange, gold } from '../testing/sample-exchanges';
import * as samples from '../testing/sample-transactions';
import {
  chains,
  eventsOf,
  onDunmore,
  onHomeChain,
  recipientId,
  senderId,
  tax,
  type Changes,
} from '../testing/sample-transactions';
import type { ApplyEmitter, ApplyTransactionEvent } from './apply-events';

const { publicKey } = samples.senderKeypair;

/** Valid assets, by type. */
function assets(sourceChainName: string, sourceChainMagic: string) {
  // Spread into each record that names its chain, so that one pair of arguments makes the whole
  // table local to the chain under test.
  const source = { sourceChainName, sourceChainMagic };
  // Type 0 may have a `purchaseAsset`; with type 1 the same record is refused. The price of 100
  // comes back in the events and the moved amount of `DAPP_PURCHASING`.
  const dapp = { ...source, dappid: 'ABCDEFG8', type: 0, purchaseAsset: '100' };
  // Each asset has at most one member, on which `sample` relies to find the record. The types with
  // an empty asset have no record at all.
  return {
    SIGNATURE: { signature: { publicKey: bytesToHex(publicKey) } },
    DELEGATE: {},
    ACCEPT_VOTE: {},
    REJECT_VOTE: {},
    VOTE: { vote: { equity: '5' } },
    USERNAME: { username: { alias: 'a_1' } },
    DAPP: { dapp },
    DAPP_PURCHASING: { dappPurchasing: { dappAsset: dapp } },
    MARK: { mark: { content: 'x', action: 'x', dapp } },
    ISSUE_ASSET: { issueAsset: { ...source, assetType: 'COIN', expectedIssuedAssets: '9' } },
    TRANSFER_ASSET: { transferAsset: { ...source, assetType: 'COIN', amount: '5' } },
    DESTROY_ASSET: { destroyAsset: { ...source, assetType: 'COIN', amount: '5' } },
    TRANSFER_ANY: { transferAny: { ...source, parentAssetType: 5, assetType: 'COIN', amount: '1' } },
  };
}
type Key = keyof ReturnType<typeof assets>;
/**
 * These get no `recipientId` by default. The rest of the table does, including types such as
 * `DAPP` and `ISSUE_ASSET` that pay nobody.
 */
const withoutRecipient: readonly Key[] = ['SIGNATURE', 'DELEGATE', 'ACCEPT_VOTE', 'REJECT_VOTE', 'USERNAME'];

/** A valid transaction, with changes to its record and its body. */
function sample(key: Key, record: object = {}, changes: Changes = {}): Parameters<typeof samples.create> {
  // The names must come from the chain that the row runs on, because several checks compare the
  // record's source with the local chain: a `DAPP` with the magic "OTHER" is refused.
  const { config } = chains[changes.chain ?? 'general'].orvaneCore;
  // Takes the record without needing the name of its field. For an empty asset, as in `DELEGATE`,
  // `good` is undefined.
  const [good] = Object.values<object>(assets(config.chainName, config.magic)[key]);
  // A `MARK` names its DApp twice, here and in its record, and the two ids must match.
  const body = {
    recipientId: withoutRecipient.includes(key) ? undefined : recipientId,
    dappid: key === 'MARK' ? 'ABCDEFG8' : undefined,
  };
  // Later spreads win, even with undefined, so `{ recipientId: undefined }` removes the default
  // recipient and `{ equity: undefined }` the valid equity. For example, `{ amount: '00' }` on
  // `TRANSFER_ASSET` keeps the source and COIN and replaces the 5. Without a valid record, changes
  // to the record are dropped.
  return [key, good && { ...good, ...record }, { ...body, ...changes }];
}
const create = (...args: Parameters<typeof sample>) => samples.create(...sample(...args));
/**
 * Resolves to the error's message, or to undefined if the transaction is accepted.
 */
const refusal = (...args: Parameters<typeof sample>) => samples.refusal(...sample(...args));

it.each([
  [{ version: 0 }, 'version in body is required'],
  [{ senderId: 'bWrong' }, 'senderId bWrong in body is invalid'],
  [
    { senderId: recipientId },
    `senderId ${recipientId} in senderPublicKey and publicKey => address ${senderId} in body not match`,
  ],
  [{ senderSecondPublicKey: '' }],
  [{ senderSecondPublicKey: 'ab' }, 'senderSecondPublicKey ab in body is invalid'],
  [{ recipientId: '' }, 'recipientId  in body is invalid'],
  [{ recipientId: undefined }, 'recipientId in body is required'],
  [{ recipientId: senderId }, `senderId ${senderId} in body should not be recipientId ${senderId}`],
  [{ rangeType: 1, range: [senderId, senderId] }, 'range in body should not duplicate'],
  [{ rangeType: 3, range: ['x'] }, 'range 3 in body is invalid'],
  [{ range: undefined }, 'range 0 in body is invalid'],
  [{ rangeType: 1, range: [senderId] }, 'rangeType 1 in body should be RANGE_TYPE.EMPTY'],
  [{ timestamp: -1 }, 'timestamp -1 in body is invalid'],
  [{ effectiveBlockHeight: 2 }],
  [{ effectiveBlockHeight: 1 }, 'effectiveBlockHeight 1 in body should greater than or equals to 2'],
  [{ effectiveBlockHeight: 40502 }],
  [{ effectiveBlockHeight: 40503 }, 'effectiveBlockHeight 40503 in body should less than or equals to 40502'],
  [{ fee: '0' }],
  [{ fee: '' }, 'fee in body is required'],
  [{ fee: '-1' }, 'fee -1 in body is invalid'],
  [{ fromMagic: 'OTHER' }, 'fromMagic OTHER in body should be local chain magic'],
  [{ sourceIP: '1.2.3' }, 'sourceIP 1.2.3 in body is invalid'],
  [{ dappid: '' }, 'dappid  in body is invalid'],
  [{ lns: 'shop.other' }, 'lns shop.other in body is invalid'],
  [{ remark: undefined }, 'remark in body is required'],
  [{ remark: { a: 1 } }, 'remark in body is invalid'],
  [{ remark: ['a'] }, 'remark in body is invalid'],
  [{ storage: undefined }, 'storage in body is required'],
  [{ storage: { key: 'name', value: 'COIN' } }, 'storage.key name in storage should be assetType'],
  [
    { storage: { key: 'assetType', value: 'CLQ' } },
    'storage.value CLQ in storage and assetType COIN in transferAsset not match',
  ],
])('a transfer with %j: %s', async (body, message?: string) => {
  // Compares the whole text, so an empty value shows as two spaces, as in "recipientId  in body".
  // Limits are tested from both sides: the heights 2 and 40502 pass, 1 and 40503 don't, so both
  // ends belong to the range.
  expect(await refusal('TRANSFER_ASSET', {}, body)).toBe(message);
});

/**
 * An asset of another chain, with an empty chain name and a type in lower case. The general chain
 * lets it be transferred, though it refuses an empty name beside its own magic. Dunmore refuses
 * the lower case, and destroying needs a local asset.
 */
const other = { sourceChainName: '', sourceChainMagic: 'OTHER', assetType: 'coin' };

// The message comes before the changes, so a row that expects success on another chain or height
// has to write undefined in between. The alias "MyCaltris" shows why height matters: it is refused
// by default but passes with an `applyBlockHeight` of 1.
it.each<[key: Key, record: object, message?: string, changes?: Changes]>([
  ['TRANSFER_ASSET', { amount: '00' }, 'amount 00 in transferAssetAsset should greater than 0'],
  ['TRANSFER_ASSET', { sourceChainName: '' }, 'sourceChainName in transferAssetAsset is required'],
  ['TRANSFER_ASSET', other],
  ['TRANSFER_ASSET', other, 'assetType coin in transferAssetAsset is invalid', onDunmore],

  ['TRANSFER_ANY', { amount: '2' }],
  [
    'TRANSFER_ANY',
    { parentAssetType: 1, assetType: 'ABCDEFG8', amount: '2' },
    'amount 2 in transferAny should be 1',
  ],
  ['TRANSFER_ANY', { parentAssetType: 4 }, 'parentAssetType 4 in transferAnyAsset is invalid'],
  ['TRANSFER_ANY', { parentAssetType: 3 }, 'assetType COIN in transferAnyAsset is invalid'],
  [
    'TRANSFER_ANY',
    { parentAssetType: 3, assetType: 'forge_one' },
    'taxInformation in transferAnyAsset is required',
  ],
  ['TRANSFER_ANY', { parentAssetType: 3, assetType: 'forge_one', taxInformation: tax }],
  ['TRANSFER_ANY', { taxInformation: tax }, 'taxInformation in transferAnyAsset should not exist'],
  ['TRANSFER_ANY', { taxInformation: tax }, undefined, onDunmore],
  ['TRANSFER_ANY', { parentAssetType: 6 }],
  ['TRANSFER_ANY', { parentAssetType: 6 }, 'parentAssetType 6 in transferAnyAsset is invalid', onDunmore],

  ['ISSUE_ASSET', { assetType: 'ABCDEFGHIJ' }],
  ['ISSUE_ASSET', { assetType: 'ABCDEFGHIJK' }, 'assetType ABCDEFGHIJK in issueAssetAsset not in [3, 10]'],
  ['ISSUE_ASSET', { assetType: 'ABCDEF' }, 'assetType ABCDEF in issueAssetAsset not in [3, 5]', onHomeChain],
  ['ISSUE_ASSET', { assetType: 'COiN' }, 'assetType COiN in issueAssetAsset is invalid'],
  [
    'ISSUE_ASSET',
    { expectedIssuedAssets: '0' },
    'expectedIssuedAssets in issueAssetAsset should greater than 0',
  ],
  ['ISSUE_ASSET', { sourceChainName: 'other' }, 'sourceChainName other in body should be local chain name'],
  ['DESTROY_ASSET', { assetType: 'CLQ' }, 'assetType in destroyAsset should not be CLQ'],
  ['DESTROY_ASSET', other, 'sourceChainName in body should be local chain name'],
  ['DESTROY_ASSET', { assetType: '' }, 'assetType in destoryAssetAsset is required', onDunmore],

  ['USERNAME', { alias: 'a'.repeat(20) }],
  ['USERNAME', { alias: 'a'.repeat(21) }, `alias ${'a'.repeat(21)} in usernameAsset is invalid`],
  ['USERNAME', { alias: 'a-1' }, 'alias a-1 in usernameAsset is invalid'],
  ['USERNAME', { alias: 'MyCaltris' }, 'alias MyCaltris in usernameAsset should not inclue chain name'],
  ['USERNAME', { alias: 'MyCaltris' }, undefined, { applyBlockHeight: 1 }],
  ['USERNAME', {}, 'Unregistered Transaction type USERNAME', onHomeChain],
  ['SIGNATURE', { publicKey: 'ab' }, 'publicKey ab in signatureAsset is invalid'],
  ['VOTE', { equity: undefined }, 'equity undefined in voteAsset is invalid'],

  ['DAPP', { dappid: 'ABCDEFG' }, 'dappid ABCDEFG length in dappAsset should equals to 8'],
  ['DAPP', { dappid: 'ABCDEFGh' }, 'dappid ABCDEFGh in dappAsset is invalid'],
  ['DAPP', { type: 2 }, 'type 2 in dapp and dappType in DAPP_TYPE not match'],
  ['DAPP', { type: 1 }, 'purchaseAsset in dappAsset should not exist'],
  ['DAPP', { purchaseAsset: '0' }, 'purchaseAsset 0 in dappAsset should greater than 0'],
  ['DAPP', { sourceChainMagic: 'OTHER' }, 'sourceChainMagic OTHER in body should be local chain magic'],
  ['MARK', { content: 'x'.repeat(1024), action: 'x'.repeat(10) }],
  ['MARK', { content: 'x'.repeat(1025) }, `content ${'x'.repeat(1025)} in markAsset is over length 1024`],
  ['MARK', {}, 'dappid AAAAAAAA in body and dappid ABCDEFG8 in mark not match', { dappid: 'AAAAAAAA' }],
  ['MARK', { action: 'x'.repeat(11) }, 'action xxxxxxxxxxx in markAsset not in [1, 10]'],
])('%s with %j: %s', async (key, record, message, changes) => {
  // An undefined `changes` falls back to the empty default in `sample`, which means the general
  // chain.
  expect(await refusal(key, record, changes)).toBe(message);
});

describe('applied, a transaction', () => {
  // The fee comes first in every row. The home chain takes it in RVLN and emits "count" after it,
  // so its rows spell out their own.
  const fee = 'fee sender -7 CLQ';

  // A payment appears as two events with opposite signs: 5 COIN gives -5 for the sender, then 5
  // for the recipient. `DESTROY_ASSET` first moves the amount to the recipient and then destroys
  // it. With tax, the entity changes hands before 3 RVLN go from the sender to the collector.
  it.each<[key: Key, record: object, changes: Changes, events: string[]]>([
    ['SIGNATURE', {}, {}, [fee, 'setSecondPublicKey sender']],
    ['DELEGATE', {}, {}, [fee, 'registerToDelegate sender']],
    ['ACCEPT_VOTE', {}, {}, [fee, 'acceptVote sender']],
    ['REJECT_VOTE', {}, {}, [fee, 'rejectVote sender']],
    ['VOTE', {}, {}, [fee, 'voteEquity sender']],
    ['USERNAME', {}, {}, [fee, 'setUsername sender']],
    ['MARK', {}, {}, [fee]],
    ['DAPP', {}, {}, [fee, 'issueDApp sender']],
    ['DAPP', {}, onDunmore, [fee, 'issueDAppid sender']],
    ['DAPP', {}, onHomeChain, ['fee sender -7 RVLN', 'count', 'issueDAppid sender']],
    ['DAPP_PURCHASING', {}, {}, [fee, 'asset sender -100 CLQ', 'asset recipient 100 CLQ']],
    ['ISSUE_ASSET', {}, {}, [fee, 'frozenAccount sender', 'issueAsset sender 9 COIN']],
    ['TRANSFER_ASSET', {}, {}, [fee, 'asset sender -5 COIN', 'asset recipient 5 COIN']],
    [
      'DESTROY_ASSET',
      {},
      onDunmore,
      [fee, 'asset sender -5 COIN', 'asset recipient 5 COIN', 'destoryAsset sender 5 COIN'],
    ],
    ['TRANSFER_ANY', {}, {}, [fee, 'asset sender -1 COIN', 'asset recipient 1 COIN']],
    ['TRANSFER_ANY', { parentAssetType: 1, assetType: 'ABCDEFG8' }, {}, [fee, 'changeDAppPossessor sender']],
    [
      'TRANSFER_ANY',
      { parentAssetType: 2, assetType: 'a.caltris' },
      {},
      [fee, 'changeLocationNamePossessor sender'],
    ],
    ['TRANSFER_ANY', { parentAssetType: 6 }, {}, [fee, 'changeCertificatePossessor sender']],
    [
      'TRANSFER_ANY',
      { parentAssetType: 3, assetType: 'forge_one', taxInformation: tax },
      onHomeChain,
      [
        'fee sender -7 RVLN',
        'count',
        'changeEntityPossessor sender',
        'payTax',
        'asset sender -3 RVLN',
        'asset collector 3 RVLN',
      ],
    ],
  ])('%s %j %j emits %j', async (key, record, changes, events) => {
    // Equality of the arrays also fixes the order and rules out further events.
    expect(await eventsOf(...sample(key, record, changes))).toEqual(events);
  });

  it("emits no public key except the sender's", async () => {
    // This type has an asset event for each of the two accounts.
    const { type, transaction } = await create('DESTROY_ASSET');
    const emitter = new QueneEventEmitter<Record<string, ApplyTransactionEvent<'asset'>>>();
    const keys: unknown[] = [];
    emitter.on('asset', ({ applyInfo: { address, publicKeyBuffer } }, next) => {
      // The guard keeps a missing key as undefined, which the expectation needs; `bytesToHex`
      // would throw on it.
      keys.push([address, publicKeyBuffer && bytesToHex(publicKeyBuffer)]);
      return next();
    });
    await type.applyTransaction(transaction, emitter as ApplyEmitter);
    expect(keys).toEqual([
      [senderId, bytesToHex(publicKey)],
      [recipientId, undefined],
    ]);
  });

  it('emits all events in order, waits for them, and stops after one that throws, unless it is the fee', async () => {
    const { type, transaction } = await create('TRANSFER_ASSET');
    // Applies the same transaction with a new list each time, and resolves to what was heard by
    // the time the result settled. `refused` names an event whose emitter throws.
    const hearUntil = async (refused?: string) => {
      const heard: string[] = [];
      const emit = (name: string) => {
        // Throws before the name is recorded, so a refused event doesn't appear in the list.
        if (name === refused) throw new Error(`no ${name}`);
        heard.push(name);
        // Records the end of the event in a later microtask. Its presence in the result shows that
        // `applyTransaction` waited for it.
        return Promise.resolve().then(() => heard.push(`${name} done`));
      };
      const outcome = type.applyTransaction(transaction, { emit });
      // Copies the list as soon as the outcome is known, so that entries added afterwards can't
      // hide a result that came too early. After a failure the error's message stands in front.
      return [
        ...(await outcome.then(
          () => heard,
          (error: Error) => [error.message, ...heard],
        )),
      ];
    };
    // All three names come before the first "done": an event goes out without waiting for the one
    // before it, but the result waits for all of them.
    expect(await hearUntil()).toEqual(['fee', 'asset', 'asset', 'fee done', 'asset done', 'asset done']);
    // After a refused fee, both asset events are still emitted, and the result rejects all the
    // same. `arrayContaining` leaves open the order and which events have finished.
    expect(await hearUntil('fee')).toEqual(expect.arrayContaining(['no fee', 'asset', 'asset']));
    expect(await hearUntil('asset')).toEqual(expect.arrayContaining(['no asset', 'fee']));
  });
});

// Just the keys of the table are used here, so the arguments don't matter. A type added to the
// table is tested here without further work.
it.each(Object.keys(assets('', '')) as Key[])('%s reads back and verifies', async (key) => {
  // The home chain is left out because it doesn't register every type in the table, for example
  // `USERNAME`.
  for (const chain of ['general', 'dunmore'] as const)
    await samples.expectRoundTrip(...sample(key, {}, { chain }));
});

/**
 * 32 bytes in hex, with a letter in each byte so that the upper-case spelling is a different
 * string.
 */
const key = '0a'.repeat(32);

// In each row, two strings that differ in JavaScript give the same bytes. UTF-8 has no form for a
// lone surrogate, so both remark keys encode as the replacement character; "0a" and "0A" are one
// byte.
it.each<[what: string, Parameters<typeof samples.create>, refusal: string]>([
  [
    'remark keys that are invalid text',
    sample('TRANSFER_ASSET', {}, { remark: { '\ud800': 'a', '\udc00': 'b' } }),
    'Invalid Transaction signature',
  ],
  [
    'one key in two spellings',
    exchange('TO_EXCHANGE_ASSET', coins, gold, { cipherPublicKeys: [key, key.toUpperCase()] }),
    'cipherPublicKeys in toExchangeAssetAsset should not duplicate',
  ],
])('refuses %s, which other nodes would read as the same bytes', async (_, args, expected) => {
  // The trip through JSON leaves plain data, as another node would receive it. Lone surrogates
  // survive it, because `JSON.stringify` writes them as escapes.
  const json = JSON.parse(JSON.stringify(await samples.sign(...args))) as TransactionJson;
  const received = chains.general.orvaneCore.transaction.recombineTransaction(json, { verify: true });
  await expect(received).rejects.toThrow(expected);
});

it('says what a transaction from JSON lacks', async () => {
  const json = JSON.parse(JSON.stringify(await samples.sign(...sample('TRANSFER_ASSET')))) as TransactionJson;
  // The lost record is noticed even without `verify`, while the transaction is being rebuilt.
  const received = chains.general.orvaneCore.transaction.recombineTransaction({ ...json, asset: {} });
  await expect(received).rejects.toThrow('params transferAsset lost');
});

it('returns how much a transaction moves of the given asset', async () => {
  const moved = async (key: Key, asset?: { magic: string; assetType: string }) => {
    const { type, transaction } = await create(key);
    return type.getMoveAmount(transaction, asset);
  };
  // Has the general chain's own magic, which `sample` puts into the record. Magic and type must
  // both match for an amount to count.
  const coin = { magic: 'W2RHN', assetType: 'COIN' };
  // Without an asset, the chain's own is meant: a transfer of COIN gives 0, while the purchase
  // below, paid in CLQ, gives 100. The fee of 7 CLQ isn't counted.
  expect(await moved('TRANSFER_ASSET')).toBe('0');
  expect(await moved('TRANSFER_ASSET', coin)).toBe('5');
  expect(await moved('TRANSFER_ASSET', { ...coin, magic: 'OTHER' })).toBe('0');
  expect(await moved('ISSUE_ASSET', coin)).toBe('9');
  expect(await moved('DAPP_PURCHASING')).toBe('100');
  expect(await moved('MARK')).toBe('0');
});

it('accepts the transactions of a first block', async () => {
  const { orvaneCore } = await LarkspireChainBundleSetup(developmentGenesis as unknown as GenesisDocument);
  const { transaction: core, transactionHelper } = orvaneCore;
  const block = developmentGenesis.transactionInfo.transactionInBlocks;
  // Takes the eight entries at index 1 to 8 and leaves out the first.
  const ofKnownTypes = block.slice(1, 9).map(({ transaction }) => transaction);
  // Makes sure that the selection still covers these four types and no others, should the genesis
  // file change.
  expect(new Set(ofKnownTypes.map(({ type }) => transactionHelper.keyOf(type)))).toEqual(
    new Set(['TRANSFER_ASSET', 'USERNAME', 'DELEGATE', 'ACCEPT_VOTE']),
  );
  // Passes if none of them rejects.
  for (const json of ofKnownTypes) await core.recombineTransaction(json, { verify: true });
});

it.each([
  ['general', 'AST-02'],
  ['homeChain', 'AST-03'],
  ['dunmore', 'AST-02'],
] as const)('a %s chain knows its types by its own keys', (chain, code) => {
  const { transactionHelper, transaction: core } = chains[chain].orvaneCore;
  const { ALL_TRANSACTION_TYPES, MARK, ISSUE_ENTITY_FACTORY_V1 } = transactionHelper;
  expect([MARK, ISSUE_ENTITY_FACTORY_V1].map((type) => ALL_TRANSACTION_TYPES.includes(type))).toEqual([
    true,
    false,
  ]);
  expect(transactionHelper.DESTROY_ASSET).toMatch(new RegExp(`-${code}$`));
  const isDunmore = chain === 'dunmore';
  // Dunmore knows the type under a second key, with the same value. On the other chains that key
  // is undefined.
  expect(transactionHelper.DESTORY_ASSET).toBe(isDunmore ? transactionHelper.DESTROY_ASSET : undefined);
  // A function, because the lookup throws at once for an unknown key, and `toThrow` has to make
  // the call itself.
  const find = () => core.getTransactionFactory('DESTORY_ASSET');
  if (isDunmore) expect(find()).toBe(core.getTransactionFactory('DESTROY_ASSET'));
  else expect(find).toThrow('Unregistered Transaction type DESTORY_ASSET');
  // Expects the full type string of this chain; ending in the name of a known key isn't enough.
  expect([core.canCreateTransaction(transactionHelper.MARK), core.canCreateTransaction('X-Y-MARK')]).toEqual([
    true,
    false,
  ]);
});
