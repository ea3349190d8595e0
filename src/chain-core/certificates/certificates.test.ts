/*
 * Exercises the helpers for migrate and register-chain certificates: signing, encoding, reading
 * back, verifying, and the exact text of refusals. Errors are turned into their messages, so a
 * table row can state either a refusal or, with undefined, acceptance. One certificate of each
 * kind is created while the file loads and serves as the base for many cases. Tests must copy
 * these instead of changing them, because some helper methods write signatures into the object
 * they are given.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { addressOf, createKeypair, detachedSign } from '../model/accounts/account-keys';
import { baseConfigOf, migrate, register } from '../transactions/testing/sample-certificates';
import {
  chains,
  recipientId,
  senderId,
  senderKeypair,
  type Chain,
} from '../transactions/testing/sample-transactions';
import type { MigrateCertificateVerifyOptions, MigrateChainBaseConfig } from './migrate-certificate';
import type { MigrateCertificate } from './migrate-fields';
import type { RegisterChainCertificate } from './register-chain-certificate';

/** Returns the message of the check's error, if there is one. */
function refusalIn(check: () => Promise<unknown>): Promise<string | undefined> {
  // Starting from a resolved promise lets a check that throws synchronously end in the same
  // handler as one that rejects.
  return Promise.resolve()
    .then(check)
    .then(
      () => undefined,
      (error: Error) => error.message,
    );
}

/** Returns the texts that are accepted although one character was changed. */
async function takenChanged(text: string, verify: (text: string) => Promise<unknown>): Promise<string[]> {
  const taken: string[] = [];
  // Testing every character would take too long.
  for (let index = 0; index < text.length; index += 17) {
    // Flipping the lowest bit always gives a different character and keeps ASCII text ASCII: '0'
    // (48) becomes '1' (49), and 'a' (97) becomes a backtick (96). A text of 100 characters is
    // tried at 0, 17, 34, 51, 68 and 85.
    const character = String.fromCharCode(text.charCodeAt(index) ^ 1);
    const changed = text.slice(0, index) + character + text.slice(index + 1);
    if ((await refusalIn(() => verify(changed))) === undefined) taken.push(changed);
  }
  // Returns the texts themselves and not a count, so a failing test shows which change got
  // through.
  return taken;
}

// The two pairs cover all three chains: the home chain once as target and once as source, the
// others once each.
describe.each([
  ['general', 'homeChain'],
  ['homeChain', 'dunmore'],
] as const)('a migrate certificate from a %s to a %s chain', (from, to) => {
  // Verification runs on the receiving chain's core, although the certificate starts on the other
  // one.
  const { migrateCertificateHelper: helper } = chains[to].orvaneCore;
  // Parsing belongs to the check, so a changed character that breaks the JSON counts as refused,
  // too.
  const verify = async (text: string) =>
    helper.verifyMigrateCertificate(JSON.parse(text), {
      forceCheckFromChainInfo: true,
      fromChainBaseConfig: baseConfigOf(from),
      forceCheckFromAuthSignature: true,
      forceCheckToChainInfo: true,
      toChainBaseConfig: baseConfigOf(to),
      forceCheckToAuthSignature: true,
    });

  it.each([undefined, 'pay secret'])('reads back and verifies, pay secret: %s', async (paySecret) => {
    const certificate = await migrate(from, to, { paySecret });
    await verify(JSON.stringify(certificate));
    // Taking the body off leaves just the signature members, which the last expectation counts:
    // three in all. With a pay secret each must carry a signSignature, without one none may.
    const { body, ...signatures } = helper.parseMigrateCertificateToJson(certificate);
    expect(body).toMatchObject({ senderId, recipientId, asset: { parentAssetType: 5, assetType: 'COIN' } });
    expect(Object.values(signatures).map((signature) => !!signature?.signSignature)).toEqual(
      Array(3).fill(!!paySecret),
    );
  });

  it('is refused with a changed character', async () => {
    expect(
      await takenChanged(JSON.stringify(await migrate(from, to, { paySecret: 'pay secret' })), verify),
    ).toEqual([]);
  });
});

/**
 * Awaited at the top level because the table below reads good.signature while the tests are being
 * collected, before any hook could run.
 */
const good = await migrate('general', 'homeChain');
const { migrateCertificateHelper: helper } = chains.general.orvaneCore;
const target = 'in migrateCertificate is';
/**
 * Converting this object to a string throws a TypeError, since its toString is not a function. The
 * rows that use it prove that a refusal can still be worded, with the word "object" in place of
 * the value.
 */
const odd = { toString: 1 };

// The first object is merged into the signed body, the second into the members around it; a row
// without a message must be accepted. The signature is not renewed. So a body change that breaks
// no other rule, such as 501 for assetPrealnum, ends at the signature check, while a malformed
// value is refused with its own text.
it.each<[body: object, others: object, message?: string]>([
  [{}, {}],
  [{}, { toAuthSignature: '', remark: 'members that nobody knows are not signed' }],
  [{ remark: 'but here they are' }, {}, 'Invalid MigrateCertificate signature'],
  [{}, { body: null }, `json.body ${target} required`],
  [{}, { body: 5 }, `version ${target} required`],
  [{}, { signature: '' }, `json.signature ${target} required`],
  [{}, { signature: odd }, 'signature object in decodeArgs is invalid'],
  [
    {},
    { signature: good.signature.toUpperCase() },
    `signature ${good.signature.toUpperCase()} ${target} invalid`,
  ],
  [{}, { signature: `${good.signature}/-` }],
  [{}, { signature: `${good.signature}/${'ab'.repeat(32)}-` }, 'Invalid MigrateCertificate signSignature'],
  [{}, { signature: '1/ab' }, 'signature 1/ab in decodeArgs is invalid'],
  [{ fromId: '2/b' }, {}, 'unknown fromId version 2'],
  [{}, { toAuthSignature: '2/b' }, 'unknown toAuthSignature version 2'],
  [{ version: '' }, {}, `version ${target} required`],
  [{ version: 1 }, {}, `version ${target} invalid`],
  [{ timestamp: 0 }, {}, `timestamp ${target} required`],
  [{ timestamp: 0.5 }, {}, `timestamp ${target} invalid`],
  [{ fromChainId: '1/a/b' }, {}, 'fromChainId 1/a/b in decodeArgs is invalid'],
  [{ toChainId: '1/a/b/c/d' }, {}, 'toChainId 1/a/b/c/d in decodeArgs is invalid'],
  [{ toId: undefined }, {}, 'toId undefined in decodeArgs is required'],
  [{ assetId: odd }, {}, 'assetId object in decodeArgs is invalid'],
  [{ assetPrealnum: odd }, {}, `assets ${target} invalid`],
  [{ assetPrealnum: '00' }, {}, 'assets in migrateCertificate should greater than 0'],
  [{ assetPrealnum: '501' }, {}, 'Invalid MigrateCertificate signature'],
])('a migrate certificate with %j in its body and %j beside it: %s', async (body, others, message) => {
  // Overwriting a member by spreading keeps its position, so these rows change values but not the
  // order, which is signed as well. The second object comes last so that it can replace the whole
  // body, as null and 5 do.
  const changed = { ...good, body: { ...good.body, ...body }, ...others } as MigrateCertificate;
  expect(await refusalIn(() => helper.verifyMigrateCertificate(changed))).toBe(message);
});

it('names the first missing or wrong member of a record', () => {
  const { toChainId, signature } = helper.getMigrateCertificateConverter();
  expect(() => toChainId.encode({} as never)).toThrow('chainName undefined in encodeArgs is required');
  const record = { publicKey: 'ab', signature: 'cd', signSignature: 'ef' };
  // The record has a second signature but no second public key, and the refusal names the
  // signature.
  expect(() => signature.encode(record)).toThrow('signSignature ef in encodeArgs should not exist');
});

it('a signature also covers the order of the members', async () => {
  const { version, ...others } = good.body;
  // Values and members stay the same; only version moves to the end.
  const changed = { ...good, body: { ...others, version } };
  expect(await refusalIn(() => helper.verifyMigrateCertificate(changed))).toBe(
    'Invalid MigrateCertificate signature',
  );
});

it("accepts only signatures of the chain's authorities", async () => {
  const { publicKey } = createKeypair('stranger');
  // The address comes from the same secret that signs below, so it is the one that the refusal
  // must name.
  const stranger = addressOf(publicKey, 'b');
  // A copy, because the next call writes the stranger's signature into the object, and later tests
  // still need good unchanged.
  const migrateCertificate = { ...good, toAuthSignature: '' };
  await helper.fromAuthSignMigrateCertificate({ authSecret: 'stranger', migrateCertificate });
  const judge = (options: MigrateCertificateVerifyOptions, certificate = migrateCertificate) =>
    refusalIn(() => helper.verifyMigrateCertificate(certificate, options));
  const chain = baseConfigOf('general');
  const from = (fromChainBaseConfig?: MigrateChainBaseConfig) =>
    judge({ forceCheckFromChainInfo: true, fromChainBaseConfig });

  const unknown = `fromChain auth signature address ${stranger} in migrateCertificate and genesis delegate address in fromChain not match`;
  expect(await from(chain)).toBe(unknown);
  expect(await from({ ...chain, generatorPublicKey: '' })).toBe(unknown);
  // Being listed is enough, and either list will do: genesisDelegates here, genesisGenerators in
  // the next case, where genesisDelegates is undefined.
  expect(await from({ ...chain, genesisDelegates: [stranger] })).toBeUndefined();
  expect(
    await from({ ...chain, genesisDelegates: undefined, genesisGenerators: [stranger] }),
  ).toBeUndefined();
  // A forced check without the config to compare with is refused, not skipped.
  expect(await from()).toBe('fromChainBaseConfig in options is required');
  expect(await from({ ...chain, magic: 'OTHER' })).toBe(
    'fromChain.magic W2RHN in migrateCertificate should be OTHER',
  );
  expect(await judge({ forceCheckToAuthSignature: true })).toBe(
    'toAuthSignature in migrateCertificate is required',
  );
  // A lone version number is present, so it passes as given, but fails while decoding with a
  // different text.
  expect(await judge({ forceCheckToAuthSignature: true }, { ...good, toAuthSignature: '1' })).toBe(
    'toAuthSignature 1 in decodeArgs is invalid',
  );
});

it('accepts a signature that other software made for the compact JSON text', async () => {
  const certificate = helper.combineMigrateCertificateBody({
    senderId,
    recipientId,
    toChainInfo: baseConfigOf('homeChain'),
    assetInfo: { parentAssetType: 5, assetType: 'COIN' },
    assetPrealnum: '500',
  });
  // The text must be taken before the signature is combined, because that call changes this same
  // certificate. JSON.stringify writes members in insertion order and without spaces, which is the
  // form that verification expects.
  const message = new TextEncoder().encode(JSON.stringify(certificate));
  const signature = {
    publicKey: bytesToHex(senderKeypair.publicKey),
    signature: bytesToHex(detachedSign(message, senderKeypair.secretKey)),
  };
  helper.combineMigrateCertificateSignature(certificate, { signature });
  await helper.verifyMigrateCertificate(certificate);
  // Formatting drops the unknown remark and adds both authority signatures as members.
  expect(helper.formatMigrateCertificate({ ...certificate, remark: 'x' } as MigrateCertificate)).toEqual({
    ...certificate,
    fromAuthSignature: '',
    toAuthSignature: '',
  });
});

it('a register-chain certificate reads back and verifies, but not with a changed character', async () => {
  const { registerChainCertificateHelper: helper } = chains.general.orvaneCore;
  // Decoding is part of the check, so a text that can't be decoded counts as refused.
  const verify = async (text: string) => helper.verifyRegisterChainCertificate(helper.decode(text));
  const short = await register('general');
  // Comparing the keys shows that the members for a second signature are absent, not merely
  // undefined.
  expect(Object.keys(short)).toEqual(['body', 'publicKey', 'signature']);
  await verify(helper.encode(short));
  // The longer form is used for the changes, so that the second key and its signature are part of
  // the tested text.
  const text = helper.encode(await register('general', {}, { generatorSecondSecret: 'pay secret' }));
  await verify(text);
  expect(await takenChanged(text, verify)).toEqual([]);
});

const registration = await register('general');
const { publicKey } = registration;
const place = 'in registerChainCertificate';

// Changes replace whole top-level members, so rows that alter the body spread the registered one
// first. With a null body and an undefined publicKey, both keys are undefined and match, so the
// refusal comes from the delegates comparison that follows. A secondPublicKey or a signSignature
// is refused when it comes without the other.
it.each<[changes: object, message?: string]>([
  [{ remark: 'members that nobody knows are not signed' }],
  [
    { body: { ...registration.body, remark: 'but here they are' } },
    'Invalid RegisterChainCertificate signature',
  ],
  [
    { publicKey: odd },
    `publicKey object ${place} and generatorPublicKey ${publicKey} ${place}.body.genesisBlockInfo not match`,
  ],
  [
    { body: null, publicKey: undefined },
    `delegates undefined ${place}.body.genesisBlockInfo and genesisDelegates length undefined ${place}.body.genesisBlockInfo not match`,
  ],
  [{ body: { ...registration.body, version: 1 } }, `version ${place} is invalid`],
  [{ signature: 'ab' }, `signature ${place} is invalid`],
  [{ secondPublicKey: publicKey }, `secondPublicKey ${publicKey} ${place} should not exist`],
  [{ signSignature: 'ab' }, `signSignature ab ${place} should not exist`],
])('a register-chain certificate with %j: %s', async (changes, message) => {
  const changed = { ...registration, ...changes } as RegisterChainCertificate;
  const { registerChainCertificateHelper: helper } = chains.general.orvaneCore;
  expect(await refusalIn(() => helper.verifyRegisterChainCertificate(changed))).toBe(message);
});

it('compares the number of delegates with their list, except on the home chain', async () => {
  const judge = async (chain: Chain, info: object, timestamp?: number) => {
    // The certificate is signed anew with the changed info, so a refusal can't come from an
    // outdated signature.
    const certificate = await register(chain, info, { timestamp });
    const { registerChainCertificateHelper: helper } = chains[chain].orvaneCore;
    return refusalIn(() => helper.verifyRegisterChainCertificate(certificate));
  };
  // Both sides print as 1, but the text '1' does not equal the number 1: the comparison also minds
  // the type.
  expect(await judge('dunmore', { delegates: '1' })).toMatch(/^delegates 1 .* genesisDelegates length 1 /);
  expect(await judge('homeChain', { delegates: '1' })).toBeUndefined();
  // A timestamp of 0 counts as missing, as it does in a migrate certificate.
  expect(await judge('homeChain', {}, 0)).toBe(`timestamp ${place} is required`);
});
