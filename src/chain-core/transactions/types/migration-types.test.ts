/*
 * Tests the rules for transactions that move assets between chains or register a chain.
 * `certificateFor` signs a valid document, `sample` puts it into the arguments of a transaction
 * and applies a case's changes, and the helpers from `sample-transactions` turn those arguments
 * into a refusal message, a list of changes or a round trip. Several certificates are awaited
 * while the module loads, because the tables of cases need them before any test runs. A case
 * changes as little as possible of a valid sample, so that its message points at one rule.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { addressOf, createKeypair } from '../../model/accounts/account-keys';
import { migrate, register } from '../testing/sample-certificates';
import * as samples from '../testing/sample-transactions';
import { chains, recipientId, sender, senderId, type Chain } from '../testing/sample-transactions';

/**
 * Both `certificateFor` and the table in `sample` need an entry for each of these keys.
 */
type Key = 'EMIGRATE_ASSET' | 'IMMIGRATE_ASSET' | 'REGISTER_CHAIN';

/** For each chain, a chain of another generation, which accounts go to and come from. */
const partners = { general: 'homeChain', homeChain: 'general', dunmore: 'homeChain' } as const;

/**
 * The direction depends on the key: for `general`, EMIGRATE_ASSET signs a migration from `general`
 * to `homeChain`, and IMMIGRATE_ASSET one from `homeChain` to `general`. The chain passed in is
 * the one on which the transaction is sent.
 */
const certificateFor: Readonly<Record<Key, (chain: Chain) => Promise<object>>> = {
  // A leaving certificate must not carry the receiving side's signature yet, so this member has to
  // come after the spread to replace what `migrate` returned.
  EMIGRATE_ASSET: async (chain) => ({ ...(await migrate(chain, partners[chain])), toAuthSignature: '' }),
  IMMIGRATE_ASSET: (chain) => migrate(partners[chain], chain),
  REGISTER_CHAIN: (chain) => register(chain),
};

/**
 * A valid transaction, with changes to its certificate, or another text instead of it, and with changes to its body.
 */
async function sample(
  key: Key,
  certificate: object | string = {},
  body: object = {},
  chain: Chain = 'general',
): Promise<Parameters<typeof samples.create>> {
  // The magic of the other chain: `toMagic` for leaving, `fromMagic` for arriving.
  const { magic } = chains[partners[chain]].orvaneCore.config;
  const good = await certificateFor[key](chain);
  // A string replaces the whole document, which lets cases send broken JSON. An object is merged
  // only at the top level, so a changed `body` replaces the certified one entirely, without
  // signing anew.
  const text = typeof certificate === 'string' ? certificate : JSON.stringify({ ...good, ...certificate });
  // Pairs the record with the body fields that its type needs. A registration takes no recipient,
  // so the field is explicitly undefined.
  const [record, own] = {
    EMIGRATE_ASSET: [{ migrateCertificate: text }, { toMagic: magic }],
    IMMIGRATE_ASSET: [{ migrateCertificate: text }, { fromMagic: magic }],
    REGISTER_CHAIN: [{ genesisBlock: text }, { recipientId: undefined }],
  }[key];
  // The case's own body comes last, so it can override the other chain's magic, as `{ toMagic:
  // 'OTHER' }` does.
  return [key, record, { chain, ...own, ...body }];
}

const [LEAVE, ARRIVE, REGISTER] = ['EMIGRATE_ASSET', 'IMMIGRATE_ASSET', 'REGISTER_CHAIN'] as const;
const friend = addressOf(createKeypair('friend').publicKey, 'b');
/**
 * The id and the public key change together, so the sender agrees with itself and differs only
 * from the certificate. Leaving refuses this sender; arriving accepts it.
 */
const asFriend = { senderId: friend, senderPublicKey: bytesToHex(createKeypair('friend').publicKey) };
/**
 * An item that isn't of the assets type: `verify` lets it arrive, but `changes` throws on it.
 */
const entity = { parentAssetType: 3, assetType: 'forge_one' };
/**
 * Cases with an unreadable certificate pass this themselves, because the type's `storageValue`
 * would have to parse the certificate to find the value.
 */
const storage = { key: 'assetType', value: 'COIN' };
/**
 * Valid for arriving on `general`. Used for leaving, it names the wrong chain of origin.
 */
const elsewhere = await migrate('homeChain', 'general');

// A case without a message must be accepted. Some cases also fix the order of checks: `elsewhere`
// carries a `toAuthSignature`, which leaving forbids, yet the message is about `fromChain.magic`,
// since the certificate itself is verified before that signature is looked at.
it.each<[key: Key, certificate: object | string, body: object, message?: string]>([
  [LEAVE, {}, {}],
  [LEAVE, {}, { toMagic: 'W2RHN' }, 'toMagic W2RHN in body should not be local chain magic'],
  [
    LEAVE,
    {},
    { toMagic: 'OTHER' },
    'toMagic OTHER in body and toChainId RRJJO in migrateCertificate not match',
  ],
  [LEAVE, {}, { storage: { ...storage, key: 'name' } }, 'key name in storage should be assetType'],
  [
    LEAVE,
    {},
    { storage: { ...storage, value: 'CLQ' } },
    'value CLQ in storage and assetTypeId COIN in migrateCertificateBody not match',
  ],
  [
    LEAVE,
    {},
    { recipientId: friend },
    `recipientId ${friend} in body and toId ${recipientId} in migrateCertificate not match`,
  ],
  [LEAVE, {}, asFriend, `senderId ${friend} in body and fromId ${senderId} in migrateCertificate not match`],
  [LEAVE, '', { storage }, 'migrateCertificate in emigrateAsset is required'],
  [LEAVE, 'no JSON', { storage }, 'migrateCertificate in emigrateAsset is invalid'],
  [LEAVE, 'null', { storage }, 'migrateCertificate in emigrateAsset is invalid'],
  [LEAVE, '{}', { storage }, 'json.body in migrateCertificate is required'],
  [LEAVE, { fromAuthSignature: '' }, {}, 'fromAuthSignature in migrateCertificate is required'],
  [
    LEAVE,
    { toAuthSignature: '1/a-b' },
    {},
    'toAuthSignature in aemigrateAsset.migrateCertificate should not exist',
  ],
  [LEAVE, elsewhere, {}, 'fromChain.magic RRJJO in migrateCertificate should be W2RHN'],

  [ARRIVE, {}, {}],
  [ARRIVE, {}, asFriend],
  [ARRIVE, await migrate('homeChain', 'general', { assetInfo: entity }), {}],
  [ARRIVE, {}, { fromMagic: 'W2RHN' }, 'fromMagic W2RHN in body should not be local chain magic'],
  [
    ARRIVE,
    {},
    { fromMagic: 'OTHER' },
    'fromMagic OTHER in body and fromChainId RRJJO in migrateCertificate not match',
  ],
  [
    ARRIVE,
    {},
    { storage: { ...storage, value: 'CLQ' } },
    'value CLQ in storage and asset {"parentAssetType":5,"assetType":"COIN"} in migrateCertificate not match',
  ],
  [ARRIVE, '[]', { storage }, 'migrateCertificate in immigrateAsset is invalid'],
  [ARRIVE, { toAuthSignature: '' }, {}, 'toAuthSignature in migrateCertificate is required'],
  [
    ARRIVE,
    await migrate('general', 'homeChain'),
    {},
    'toChain.magic RRJJO in migrateCertificate should be W2RHN',
  ],
  [
    ARRIVE,
    await migrate('homeChain', 'general', { assetInfo: { parentAssetType: 5, assetType: 'coin' } }),
    {},
    'assetId coin in immigrateAsset is invalid',
  ],

  [REGISTER, {}, {}],
  [REGISTER, {}, { storage: { key: 'magic', value: 'whatever' } }],
  [REGISTER, {}, { storage }, 'key assetType in storage should be magic'],
  [REGISTER, {}, { fromMagic: 'OTHER' }, 'fromMagic OTHER in body should be chain magic'],
  [REGISTER, {}, { recipientId }, 'recipientId in body should not exist'],
  [REGISTER, '5', { storage: { key: 'magic', value: '' } }, 'genesisBlock in registerChainAsset is invalid'],
  [REGISTER, { signature: 'ab' }, {}, 'signature in registerChainCertificate is invalid'],
  [
    REGISTER,
    await register('general', { magic: 'W2RHN', chainName: 'caltris' }),
    {},
    'magic W2RHN in genesisBlockJson.asset.genesisAsset should not be W2RHN',
  ],
  [
    REGISTER,
    await register('general', { assetType: 'CLQ' }),
    {},
    'assetType CLQ in genesisBlockJson.asset.genesisAsset should not be CLQ',
  ],
  [
    REGISTER,
    await register('general', { chainName: { toString: 1 } }),
    {},
    'chainName in registerChainAsset is invalid',
  ],
  [
    REGISTER,
    await register('general', { bnid: 'c' }),
    {},
    'initials b in config and bnid c in genesisBlockJson.asset.genesisBlock not match',
  ],
])('%s with %j %j: %s', async (key, certificate, body, message) => {
  // `refusal` gives undefined for an accepted transaction, which equals the missing message of
  // such a case.
  expect(await samples.refusal(...(await sample(key, certificate, body)))).toBe(message);
});

it("refuses a new chain's certificate that some machines could not write as JSON", async () => {
  const judge = async (depth: number) => {
    // Builds arrays nested `depth` levels deep; a depth of 3 gives `[[[]]]`.
    const remark = JSON.parse('['.repeat(depth) + ']'.repeat(depth)) as object;
    return samples.refusal(...(await sample(REGISTER, await register('general', { remark }))));
  };
  // The certificate around the remark adds levels of its own, so these two depths only enclose the
  // limit: 990 must pass and 1000 must not.
  expect(await judge(990)).toBeUndefined();
  expect(await judge(1000)).toBe('genesisBlock in registerChainAsset is invalid');
});

async function changesOf(...args: Parameters<typeof sample>): Promise<object[]> {
  return samples.changesOf(...(await sample(...args)));
}

// Only the home chain's events name the source chain as well. The assets arriving there come from
// `general`, hence `caltris` and `W2RHN`; the other two chains receive from `homeChain`.
it.each<[Chain, assetInfo: object]>([
  ['general', { magic: 'RRJJO', assetType: 'COIN' }],
  ['dunmore', { magic: 'RRJJO', assetType: 'COIN' }],
  ['homeChain', { chainName: 'caltris', magic: 'W2RHN', assetType: 'COIN' }],
])('freezes accounts that leave a %s chain, and books arriving assets once', async (chain, assetInfo) => {
  // The only change is the account's new status. No amount is listed, although the balance leaves
  // with the account.
  expect(await changesOf(LEAVE, {}, {}, chain)).toEqual([
    ['frozenAccount', { ...sender, accountStatus: 17 }],
  ]);

  const certificate = await migrate(partners[chain], chain);
  // The id of a migration is the part of `fromAuthSignature` after the hyphen: `1/a-b` would give
  // `b`. The certificate is created once and used for both the transaction and the expected id.
  const [, migrateCertificateId] = certificate.fromAuthSignature!.split('-');
  // The event passes on the transaction's signature, here 64 bytes that are all 10.
  const migrateIdBuffer = new Uint8Array(64).fill(10);
  expect(await changesOf(ARRIVE, certificate, {}, chain)).toEqual([
    ['asset', { address: recipientId, assetInfo, amount: '500', sourceAmount: '500' }],
    ['migrateCertificate', { migrateCertificateId, assetInfo, assets: '500', migrateIdBuffer }],
  ]);

  const registration = await register(chain);
  // Registration leaves the account with status 16, not the 17 of a leaving account. The event
  // contains only the chain's block info, not the signed document around it.
  expect(await changesOf(REGISTER, registration, {}, chain)).toEqual([
    ['frozenAccount', { ...sender, accountStatus: 16 }],
    ['registerChain', { ...sender, genesisBlock: registration.body.genesisBlockInfo }],
  ]);
});

// The refusal comes from `changes`, not from `verify`: the same certificate is accepted in the
// table above.
it("refuses arriving items that aren't assets", async () => {
  const certificate = await migrate('homeChain', 'general', { assetInfo: entity });
  await expect(changesOf(ARRIVE, certificate)).rejects.toThrow('目前只支持权益');
});

// Only arriving counts as a moved amount. The other two types define no `moved`, and the result
// for them is `0`.
it.each<[Key, Chain, moved: string]>([
  [LEAVE, 'homeChain', '0'],
  [ARRIVE, 'general', '500'],
  [REGISTER, 'dunmore', '0'],
])('%s on a %s chain reads back and verifies, and moves %s', async (key, chain, moved) => {
  const transaction = await samples.expectRoundTrip(...(await sample(key, {}, {}, chain)));
  const { magic } = chains[partners[chain]].orvaneCore.config;
  const { transaction: core } = chains[chain].orvaneCore;
  // Asks for the asset of the partner chain, because an arriving amount keeps the magic of the
  // chain that it comes from.
  expect(core.getMoveAmount(transaction, { magic, assetType: 'COIN' })).toBe(moved);
});
