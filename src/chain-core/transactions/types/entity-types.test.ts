import { expect, it } from 'vitest';
import homeGenesis from '../../../assets/genesis/ravelin-RVDEH.json';
import type { TransactionJson } from '../../model/transactions/transaction';
import { RavelinBundleSetup, type GenesisDocument } from '../setup';
import * as samples from '../testing/sample-transactions';
import {
  chains,
  changesOf,
  eventsOf,
  recipientId,
  senderId,
  signature,
  tax,
  type Chain,
} from '../testing/sample-transactions';

type Key = 'ISSUE_ENTITY_FACTORY' | 'ISSUE_ENTITY_FACTORY_V1' | keyof ReturnType<typeof ofFactory>;

/**
 * The possessor of the factory is the tax collector of the samples, so payments for entities
 * appear as `collector` in the expected events.
 */
const { taxCollector: possessor } = tax;

/** A valid record of each type that issues or destroys entities. */
function ofFactory(source: object, factory: object) {
  const entity = {
    ...source,
    entityId: 'forge_one',
    entityFactoryPossessor: possessor,
    entityFactory: factory,
  };
  return {
    ISSUE_ENTITY: { ...entity, taxAssetPrealnum: '0' },
    ISSUE_ENTITY_MULTI: {
      ...entity,
      entityStructList: ['one', 'two', 'three'].map((name) => ({
        entityId: `m_forge_${name}`,
        taxAssetPrealnum: '0',
      })),
    },
    DESTROY_ENTITY: { ...entity, entityFactoryApplicant: senderId, transactionSignature: 'ab'.repeat(64) },
  };
}

/** @param record replaces fields of the record and of its factory. */
function sample(
  key: Key,
  record: Record<string, unknown> = {},
  chain: Chain = 'general',
  body: object = {},
): Parameters<typeof samples.create> {
  // The source is taken from the chain under test, because the types refuse a record whose chain
  // name or magic is not the local one.
  const { chainName: sourceChainName, magic: sourceChainMagic } = chains[chain].orvaneCore.config;
  const source = { sourceChainName, sourceChainMagic };
  // The replacements go into the factory here and into the outer record below. That is how `free`
  // reaches the nested factory of an ISSUE_ENTITY record, where the deposit and the price are
  // read.
  const factory = {
    ...source,
    factoryId: 'forge',
    entityPrealnum: '1000',
    entityFrozenAssetPrealnum: '5',
    purchaseAssetPrealnum: '7',
    ...record,
  };
  const isFactory = key === 'ISSUE_ENTITY_FACTORY' || key === 'ISSUE_ENTITY_FACTORY_V1';
  const good = isFactory ? factory : ofFactory(source, factory)[key];
  // The replacements are spread last, so they win over the valid defaults. `{ entityFactory:
  // undefined }` therefore removes the whole factory. The fields of `body` are passed beside the
  // chain, and can replace the recipient or the storage entry.
  return [key, { ...good, ...record }, { chain, ...body }];
}

const V1 = 'ISSUE_ENTITY_FACTORY_V1';
// A row without a message expects the record to be accepted. Limits are tested on both sides: a
// `factoryId` of 3 or 15 characters passes, one of 2 or 16 is refused. Rows with two faults fix
// the order of the checks: with an empty `sourceChainName` and the sender as recipient,
// ISSUE_ENTITY_FACTORY must complain about the chain name, so the factory is checked before the
// recipient.
it.each<[key: Key, record: Record<string, unknown>, message?: string, chain?: Chain, body?: object]>([
  [V1, { factoryId: 'abc' }],
  [V1, { factoryId: 'a'.repeat(15) }],
  [V1, { factoryId: 'ab' }, 'factoryId ab in issueEntityFactory not in [3, 15]'],
  [V1, { factoryId: 'a'.repeat(16) }, `factoryId ${'a'.repeat(16)} in issueEntityFactory not in [3, 15]`],
  [V1, { factoryId: 'aBc' }, 'factoryId aBc in issueEntityFactory is invalid'],
  [V1, { entityPrealnum: '0' }, 'entityPrealnum 0 in issueEntityFactory is invalid'],
  [V1, { entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' }],
  [V1, { purchaseAssetPrealnum: '' }, 'purchaseAssetPrealnum in issueEntityFactory is required'],
  [V1, { sourceChainName: 'other' }, 'sourceChainName other in body should be local chain name'],
  [V1, {}, undefined, 'general', { recipientId: senderId }],
  [
    'ISSUE_ENTITY_FACTORY',
    {},
    `senderId ${senderId} in body should not be recipientId ${senderId}`,
    'general',
    { recipientId: senderId },
  ],
  [
    'ISSUE_ENTITY_FACTORY',
    { sourceChainName: '' },
    'sourceChainName  in body should be local chain name',
    'general',
    { recipientId: senderId },
  ],

  ['ISSUE_ENTITY', { entityId: 'forge_abc' }],
  ['ISSUE_ENTITY', { entityId: `forge_${'a'.repeat(30)}` }],
  ['ISSUE_ENTITY', { entityId: 'forge_ab' }, 'entityId ab in issueEntityAsset not in [3, 30]'],
  ['ISSUE_ENTITY', { entityId: 'forge_aBc' }, 'entityId aBc in issueEntityAsset is invalid'],
  ['ISSUE_ENTITY', { entityId: 'forge' }, 'entityId forge in issueEntityAsset is invalid'],
  ['ISSUE_ENTITY', { entityId: 'm_forge_abc' }, 'entityId m_forge_abc in issueEntityAsset is invalid'],
  [
    'ISSUE_ENTITY',
    { entityId: 'share_one' },
    'factoryId share in entityId and factoryId forge in entityFactory not match',
  ],
  ['ISSUE_ENTITY', { entityFactoryPossessor: '' }, 'entityFactoryPossessor in body is required'],
  ['ISSUE_ENTITY', { entityFactory: undefined }, 'params issueEntityFactory lost'],

  ['ISSUE_ENTITY_MULTI', {}],
  ['ISSUE_ENTITY_MULTI', { entityStructList: [] }, 'entityStructList in issueEntityMultiAsset is required'],
  [
    'ISSUE_ENTITY_MULTI',
    { entityStructList: Array(2).fill({ entityId: 'm_forge_one', taxAssetPrealnum: '0' }) },
    'entityStructList in issueEntityMultiAsset should not duplicate',
  ],
  [
    'ISSUE_ENTITY_MULTI',
    { entityStructList: [{ entityId: 'm_share_one', taxAssetPrealnum: '0' }] },
    'factoryId share in entityId and factoryId forge in entityFactory not match',
  ],

  ['DESTROY_ENTITY', { entityId: 'm_forge_one' }],
  ['DESTROY_ENTITY', { sourceChainMagic: 'OTHER' }, 'sourceChainMagic in body should be local chain magic'],
  ['DESTROY_ENTITY', { entityId: 'forge' }, 'entityId forge in destroyEntity is invalid'],
  ['DESTROY_ENTITY', { transactionSignature: 'ab' }, 'transactionSignature ab in destroyEntity is invalid'],
  ['DESTROY_ENTITY', { entityId: '' }, 'entityId in destoryAssetAsset is required', 'dunmore'],
])('%s with %j: %s', async (key, record, message, chain, body) => {
  // For an accepted record `message` is undefined, and `toBe` then demands that there is no
  // refusal at all. Otherwise the whole text must match, so a changed wording fails too.
  expect(await samples.refusal(...sample(key, record, chain, body))).toBe(message);
});

it('checks the tax of a new entity first on the home chain, last on other chains', async () => {
  // The record has two faults at once, a missing tax and a storage value that differs from
  // `forge_one`. The message that comes back tells which check ran first.
  const body = { storage: { key: 'entityId', value: 'other' } };
  const refusalOn = (chain: Chain) =>
    samples.refusal(...sample('ISSUE_ENTITY', { taxAssetPrealnum: '' }, chain, body));
  expect(await refusalOn('homeChain')).toBe('taxAssetPrealnum in issueEntityAsset is required');
  expect(await refusalOn('general')).toBe(
    'storage.value other in storage and entityId forge_one in issueEntityAsset not match',
  );
});

/**
 * With both amounts at zero, these rows show which events disappear: no deposit is frozen or
 * released, while a payment of zero still emits its two `asset` events on the home chain and none
 * on Dunmore's.
 */
const free = { entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' };
const fee = 'fee sender -7 CLQ';
const homeFee = ['fee sender -7 RVLN', 'count'];
// The lists are compared in full and in order, so an extra, missing or moved event fails the row.
// Names depend on the chain: the type yields `destroyMainAsset`, which a Dunmore chain emits as
// `destoryMainAsset`. In the ISSUE_ENTITY_MULTI row, three entities at a deposit of 5 and a price
// of 7 give 15 frozen and 21 paid.
it.each<[key: Key, record: Record<string, unknown>, chain: Chain, events: string[]]>([
  ['ISSUE_ENTITY_FACTORY', {}, 'general', [fee, 'frozenAccount sender', 'issueEntityFactoryByFrozen sender']],
  [
    V1,
    {},
    'homeChain',
    [
      ...homeFee,
      'asset sender -100000000 RVLN',
      'destroyMainAsset sender -100000000 RVLN',
      'issueEntityFactoryByDestroy sender',
    ],
  ],
  [
    V1,
    {},
    'dunmore',
    [
      fee,
      'asset sender -100000000 CLQ',
      'destoryMainAsset sender -100000000 CLQ',
      'issueEntityFactoryByDestory sender',
    ],
  ],
  [
    'ISSUE_ENTITY',
    {},
    'general',
    [
      fee,
      'issueEntityV1 sender',
      'frozenAsset sender -5 CLQ',
      'asset sender -7 CLQ',
      'asset collector 7 CLQ',
    ],
  ],
  [
    'ISSUE_ENTITY',
    free,
    'homeChain',
    [...homeFee, 'issueEntity sender', 'asset sender -0 RVLN', 'asset collector 0 RVLN'],
  ],
  ['ISSUE_ENTITY', free, 'dunmore', [fee, 'issueEntityV1 sender']],
  [
    'ISSUE_ENTITY_MULTI',
    {},
    'homeChain',
    [
      ...homeFee,
      'issueEntityMulti sender',
      'frozenAsset sender -15 RVLN',
      'asset sender -21 RVLN',
      'asset collector 21 RVLN',
    ],
  ],
  ['DESTROY_ENTITY', {}, 'general', [fee, 'destroyEntity sender', 'unfrozenAsset sender 5 CLQ']],
  ['DESTROY_ENTITY', free, 'dunmore', [fee, 'destoryEntity sender']],
])('applied, %s %j on a %s chain emits %j', async (key, record, chain, events) => {
  expect(await eventsOf(...sample(key, record, chain))).toEqual(events);
});

it('freezes the deposit without an end, and releases it by the signature of the issue', async () => {
  // The map finds a change by its event name. If a name came twice, the last change would win,
  // which does no harm here because the looked-up events occur once in each list.
  const infoOf = async (event: string, ...args: Parameters<typeof sample>) =>
    new Map(await changesOf(...sample(...args))).get(event);
  // The deposit is filed under the signature of the issuing transaction. One entity was issued, so
  // it can be released once.
  const frozen = { frozenId: signature, minEffectiveHeight: 2, totalUnfrozenTimes: 1 };
  expect(await infoOf('frozenAsset', 'ISSUE_ENTITY')).toMatchObject({
    ...frozen,
    maxEffectiveHeight: 2 ** 53 - 1,
  });
  // The home chain keeps the end height that `frozenBy` supplies, 2 ** 32 - 1, where other chains
  // get the largest safe integer. `frozenReason` is expected here as well.
  expect(await infoOf('frozenAsset', 'ISSUE_ENTITY', {}, 'homeChain')).toMatchObject({
    ...frozen,
    maxEffectiveHeight: 2 ** 32 - 1,
    frozenReason: 'ENTITY',
  });
  // This `frozenId` is the `transactionSignature` of the sample, not the signature of the
  // destroying transaction. The recipient is named because the deposit was frozen by that account.
  const released = { frozenId: 'ab'.repeat(64), recipientId };
  expect(await infoOf('unfrozenAsset', 'DESTROY_ENTITY')).toMatchObject(released);
});

it('counts deposit and price as moved amounts of the main asset', async () => {
  const moved = async (key: Key, assetType = 'CLQ') => {
    const { type, transaction } = await samples.create(...sample(key));
    return type.getMoveAmount(transaction, { magic: 'W2RHN', assetType });
  };
  const keys = [V1, 'ISSUE_ENTITY', 'ISSUE_ENTITY_MULTI', 'DESTROY_ENTITY'] as const;
  // A single issue moves deposit and price, 5 + 7 = 12, and three entities move 3 * 12 = 36.
  // Destroying moves the deposit of 5 alone. ISSUE_ENTITY_FACTORY_V1 declares no `moved`, and the
  // amount it destroys does not count, so it gives '0'.
  expect(await Promise.all(keys.map((key) => moved(key)))).toEqual(['0', '12', '36', '5']);
  // The amounts are in the main asset, so asking for another asset type must find nothing.
  expect(await moved('ISSUE_ENTITY', 'COIN')).toBe('0');
});

it("accepts the factories and entities of the home chain's first block", async () => {
  const { orvaneCore } = await RavelinBundleSetup(homeGenesis as unknown as GenesisDocument);
  const block = homeGenesis.transactionInfo.transactionInBlocks as unknown as {
    transaction: TransactionJson;
  }[];
  const entities = block.map(({ transaction }) => transaction).filter(({ type }) => type.includes('-ETY-'));
  // The fixed count keeps the loop below from passing without having verified anything, as it
  // would if the filter matched no transaction.
  expect(entities).toHaveLength(34);
  // The records are rebuilt and verified one after another, and the first refusal rejects the
  // test.
  for (const json of entities) await orvaneCore.transaction.recombineTransaction(json, { verify: true });
});
