/*
 * Tests a chain bundle from end to end: transfers are created, read back, altered and priced, and
 * the expected results are written out as literals. Two bundles, one per genesis document, are
 * built once and shared by the tests. Most cases go through `transfer`, which asks the transaction
 * controller for signed JSON, and then hand that JSON to the transaction core, which parses it
 * again and, where asked, verifies it. Tests that change a bundle or inspect its construction set
 * up another one under a different magic, so the shared bundles keep their state.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it, vi } from 'vitest';
import generalGenesis from '../../assets/genesis/caltris-W2RHN.json';
import homeChainGenesis from '../../assets/genesis/ravelin-RRJJO.json';
import { createSecondKeypair } from '../model/accounts/account-keys';
import type { Transaction } from '../model/transactions/transaction';
import { feeModesIn } from './fees';
import {
  LarkspireChainBundleSetup,
  RavelinBundleSetup,
  type GenesisDocument,
  type LarkspireChainBundleCore,
} from './setup';

const mainSecret = 'legal winner thank year wave sausage';
const remark = { n: 'Ravelin', a: 'test' };
/**
 * Awaited at module level because `describe.each` and the `fees` block need finished bundles while
 * tests are still being collected. The keys appear in test titles, and their order decides which
 * result comes first in `Object.values(chains)`.
 */
const chains = {
  general: await LarkspireChainBundleSetup(generalGenesis as unknown as GenesisDocument, {}, remark),
  'home-chain': await RavelinBundleSetup(homeChainGenesis as unknown as GenesisDocument, {}, remark),
};

/**
 * Builds a signed transfer of the chain's own asset. Passing `undefined` as `fee` selects the
 * default, so callers can skip it to reach `paySecret`. `marks` is spread last and therefore
 * overrides any field above it. The fixed height and timestamp keep these fields independent of
 * the clock.
 */
async function transfer(core: LarkspireChainBundleCore, fee = '1500', paySecret?: string, marks = {}) {
  const { accountBaseHelper } = core.orvaneCore;
  return core.transactionController.createTransferTransactionJSON({
    secrets: { mainSecret, paySecret },
    transaction: {
      fee,
      recipientId: await accountBaseHelper.getAddressFromSecret('recipient'),
      remark: { memo: 'for lunch', a: 'mine' },
      applyBlockHeight: 100,
      timestamp: 7,
      ...marks,
    },
    assetInfo: { sourceChainMagic: core.getMagic(), assetType: core.getAssetType(), amount: '100000000' },
  });
}

describe.each(Object.entries(chains))('a transfer on a %s chain', (_, core) => {
  const { transaction: transactionCore } = core.orvaneCore;
  // Being async, it turns a syntax error from `JSON.parse` into a rejected promise, just like a
  // failed verification. The test with changed characters relies on this, because many of its
  // texts are no longer JSON.
  const receive = async (text: string) =>
    transactionCore.recombineTransaction(JSON.parse(text), { verify: true });

  it.each([undefined, 'pay secret'])('reads back and verifies, pay secret: %s', async (paySecret) => {
    const lns = `lunch.${transactionCore.config.chainName}`;
    const marks = { dappid: 'ABCDEFG1', lns, sourceIP: '192.0.2.7' };
    // The controller's transfer method drops `dappid`, as the next check shows. The marks are
    // therefore added again for the more general create method, which must keep all three.
    const { asset, ...body } = await transfer(core, undefined, paySecret, marks);
    expect(body.dappid).toBeUndefined();
    const { createTransferAssetTransaction: create } = core.transactionController;
    const json = (await create({ mainSecret, paySecret }, { ...body, ...marks }, asset)).toJSON();
    const text = JSON.stringify(json);
    // Comparing texts instead of objects also checks the order of the fields.
    expect(JSON.stringify(await receive(text))).toBe(text);
    expect([!!json.signSignature, !!json.senderSecondPublicKey]).toEqual([!!paySecret, !!paySecret]);
    expect(json).toMatchObject(marks);
    // The remark of the bundle and that of the transfer are merged: `n` comes from the bundle,
    // `memo` from the transfer, and for `a`, which both have, the transfer's "mine" replaces
    // "test".
    expect(json.remark).toEqual({ n: 'Ravelin', a: 'mine', memo: 'for lunch' });
  });

  it('is refused with any changed character', async () => {
    const text = JSON.stringify(await transfer(core, undefined, 'pay secret'));
    const accepted: string[] = [];
    // Testing every character would take too long.
    for (let index = 0; index < text.length; index += 7) {
      // Flipping the lowest bit swaps neighbouring characters, such as "0" and "1", so the text
      // keeps its length and digits stay digits.
      const changed =
        text.slice(0, index) + String.fromCharCode(text.charCodeAt(index) ^ 1) + text.slice(index + 1);
      // A change counts as accepted only if verification passes and the transaction still contains
      // it. If reading drops the change, for instance in a field it doesn't know, the output
      // differs from `changed` and nothing was forged.
      const taken = await receive(changed).then(
        (transaction) => JSON.stringify(transaction) === changed,
        () => false,
      );
      if (taken) accepted.push(changed);
    }
    expect(accepted).toEqual([]);
  });
});

it('reads transactions of any type for hosts', async () => {
  const { transaction: core, transactionHelper } = chains.general.orvaneCore;
  const json = await transfer(chains.general);
  // Restoring a block entry is synchronous here and doesn't ask for verification. The transaction
  // inside must still serialize to the same text.
  const inBlock = core.recombineTransactionInBlock({ tIndex: 3, height: 7, transaction: json });
  expect(JSON.stringify(inBlock.transaction)).toBe(JSON.stringify(json));
  // Goes through the binary form instead of JSON: the bytes alone must be enough to find the type
  // again.
  expect(core.parseBytesToTransaction(inBlock.transaction.getBytes()).type).toBe('CLQ-CALTRIS-AST-01');
  expect(core.getTransactionFactoryFromBaseType('AST-01').key).toBe('TRANSFER_ASSET');
  expect(() => core.getTransactionModelConstructorFromBaseType('AST-99')).toThrow('Invalid base type AST-99');

  expect(transactionHelper.parseType(json.type)).toEqual({ baseType: 'AST-01' });
  expect(transactionHelper.getTypeName(json.type)).toBe('TRANSFER_ASSET');
  expect(transactionHelper.getFactoryIdByEntityId('house_first')).toBe('house');
  expect(transactionHelper.isValidTransactionSignature(json.signature)).toBe(true);
});

describe('fees', () => {
  const { transactionController: controller, orvaneCore } = chains.general;
  const ofSize = (size: number) =>
    ({
      fee: '1',
      type: '',
      getBytes: () => new Uint8Array(size),
      getBlobSize: () => 0,
    }) as Transaction;

  // The price is 3 per byte, with the fee's own digits included. For 300 bytes, a fee of three
  // digits adds two bytes: 302 * 3 = 906. Modes apply from left to right: 906 * 1.5 = 1359 is
  // raised to 2000, but 2000 * 1.5 gives 3000. For 331 bytes, 333 * 3 = 999 is below 1000, and a
  // fourth digit makes it 334 * 3 = 1002. Malformed modes in the last row have no effect.
  it.each([
    [300, 'AUTO', '906'],
    [34, 'AUTO', '108'],
    [300, 'AUTO:*1.5', '1359'],
    [300, 'AUTO:*1.5,>2000', '2000'],
    [300, 'AUTO:>2000,*1.5', '3000'],
    [300, 'AUTO:*0.5', '453'],
    [331, 'AUTO', '999'],
    [331, 'AUTO:>1000', '1002'],
    [300, 'AUTO:,x9,*,*zero,>', '906'],
  ])('%d bytes with %s cost %s', (size, wanted, fee) => {
    expect(controller.calcTransactionFee(ofSize(size), { modes: feeModesIn(wanted) })).toBe(fee);
  });

  it('cover all bytes with "AUTO", including both signatures and the fee itself', async () => {
    const json = await transfer(chains.general, 'AUTO', 'pay secret');
    const transaction = await orvaneCore.transaction.recombineTransaction(json);
    expect(Number(json.fee)).toBe(3 * transaction.getBytes().length);
    expect(json.timestamp).toBe(7);
    // A limit that is present but not a whole number is refused, whereas the empty ">" in the
    // table above is ignored.
    await expect(transfer(chains.general, 'AUTO:>2e3')).rejects.toThrow('"2e3" is not a whole number');
  });

  it('include the answers to a gift, and each entry of a list', () => {
    const { transactionHelper } = orvaneCore;
    const fee = (key: 'GIFT_ANY' | 'GRAB_ANY' | 'TO_EXCHANGE_ANY_MULTI' | 'MARK', record: object) =>
      transactionHelper.calcTransactionMinFee(
        { type: transactionHelper[key], record, getBlobSize: () => 5 } as Transaction,
        100,
      );
    // Every type pays for its 5 blob bytes once, 15 in all. MARK adds its 100 bytes: 105 * 3 =
    // 315. A gift that can be grabbed once pays for two transactions of 409600 bytes instead of
    // its real size, so the grab itself costs only the blob. A list of two assets counts the 100
    // bytes twice: 200 * 3 + 15 = 615.
    expect(fee('MARK', {})).toBe('315');
    expect(fee('GIFT_ANY', { totalGrabableTimes: 1 })).toBe(String(409600 * 2 * 3 + 15));
    expect(fee('GRAB_ANY', {})).toBe('15');
    expect(fee('TO_EXCHANGE_ANY_MULTI', { toExchangeAssets: [{}, {}] })).toBe('615');
    expect(transactionHelper.calcTransactionMinFeeByMaxBytes(2)).toBe(2457600n);
  });

  it('are quoted at twice the minimum fee, without the secrets of the account', async () => {
    const assetInfo = { sourceChainMagic: 'W2RHN', assetType: 'CLQ', amount: '9'.repeat(17) };
    const quote = Number(await controller.getTransferTransactionMinFee({ transaction: {}, assetInfo }));
    const longer = { transaction: { remark: { memo: 'ten letters' } }, assetInfo };
    // The memo has 11 characters, and each byte costs 3, doubled to 6 in a quote. The field's name
    // and framing take bytes too, hence more than 66.
    expect(Number(await controller.getTransferTransactionMinFee(longer))).toBeGreaterThan(quote + 6 * 11);
    // Only `Date` is faked, so timers and promises run as usual. The quote must not vary with the
    // day on which it is requested.
    vi.useFakeTimers({ toFake: ['Date'] });
    for (let day = 0; day < 60; day++) {
      vi.setSystemTime(Date.UTC(2027, 0, 1) + day * 86_400_000);
      const later = await controller.getTransferTransactionMinFee({ transaction: {}, assetInfo });
      expect(Number(later)).toBe(quote);
    }
    vi.useRealTimers();
    const json = await transfer(chains.general, 'AUTO', 'pay secret');
    // The quote was made without any secret, yet it must be about twice the real fee of a transfer
    // that carries both signatures.
    expect(quote).toBeGreaterThan(1.8 * Number(json.fee));
    expect(quote).toBeLessThan(2.2 * Number(json.fee));
    expect(Number(await controller.getSignatureTransactionMinFee({ newPaySecret: 'x' }))).toBeGreaterThan(
      2000,
    );
  });
});

// Without a wanted height, the chain's default applies: 1 becomes 21. A wanted height is capped at
// 40500 blocks after the first on the general chain and at 5760 on the home chain. The home chain
// also raises 128 to 200, while the general chain returns even 90 unchanged, although it lies
// before the first height.
it.each([
  ['general', 1, undefined, 21],
  ['general', 100, 90, 90],
  ['general', 100, 50000, 40600],
  ['home-chain', 100, 128, 200],
  ['home-chain', 100, 300, 300],
  ['home-chain', 100, 50000, 5860],
] as const)(
  'on a %s chain, a transaction from height %d that should end at %s ends at %d',
  (chain, first, wanted, last) => {
    const { transactionController: creator } = chains[chain];
    const height = wanted
      ? creator.checkEffectiveBlockHeight(wanted, first)
      : creator.calcEffectiveBlockHeight(first);
    expect(height).toBe(last);
  },
);

it('registers a pay secret in the form of the chain, signed with the old one', async () => {
  const args = { newPaySecret: 'new', fee: '1500' };
  const [general, homeChain] = await Promise.all(
    Object.values(chains).map(async ({ transactionController, orvaneCore }) => {
      // `usePaySecretV1` concerns the old secret, which signs. On the general chain its key has
      // the "digest" form, while the newly registered key has the "v2" form. The home chain uses
      // "joined" for both.
      const secrets = { mainSecret, paySecret: 'old', usePaySecretV1: true };
      const json = await transactionController.createSignatureTransactionJSON(secrets, args);
      await orvaneCore.transaction.recombineTransaction(json, { verify: true });
      return [(json.asset as { signature: object }).signature, json.senderSecondPublicKey];
    }),
  );
  const publicKeyOf = (...args: Parameters<typeof createSecondKeypair>) =>
    bytesToHex(createSecondKeypair(...args).publicKey);
  expect(general).toEqual([
    { publicKey: publicKeyOf('v2', mainSecret, 'new') },
    publicKeyOf('digest', mainSecret, 'old'),
  ]);
  expect(homeChain).toEqual([
    { publicKey: publicKeyOf('joined', mainSecret, 'new') },
    publicKeyOf('joined', mainSecret, 'old'),
  ]);
});

it('transfers certificates of this chain, even if the caller names another chain', async () => {
  const { transactionController, orvaneCore } = chains['home-chain'];
  const recipientId = await orvaneCore.accountBaseHelper.getAddressFromSecret('recipient');
  // Both `sourceChainMagic` and `parentAssetType` are deliberately wrong: the result must contain
  // the chain's own magic and 6 instead of 5.
  const assetInfo = { assetType: 'diploma', amount: '1', sourceChainMagic: 'OTHER', parentAssetType: 5 };
  const json = await transactionController.createCertificateTransferTransactionJSON({
    secrets: { mainSecret },
    transaction: { fee: '1500', recipientId },
    assetInfo,
  });
  expect([json.type, json.storageValue]).toEqual(['RVLN-RAVELIN-ANY-00', 'diploma']);
  expect(json.asset).toEqual({
    transferAny: {
      sourceChainName: 'ravelin',
      sourceChainMagic: 'RRJJO',
      parentAssetType: 6,
      assetType: 'diploma',
      amount: '1',
    },
  });
});

it('ignores the nonce and the signatures of an older transaction', async () => {
  const { transaction: core, accountBaseHelper } = chains.general.orvaneCore;
  const { asset, ...old } = await transfer(chains.general, '1500', 'pay secret');
  // The old signatures stay in the body, but they covered a fee of 1500. Verification with 1600
  // can succeed only if the transaction is signed anew, this time with the main key alone.
  const body = { ...old, nonce: 7, senderSecondPublicKey: undefined, fee: '1600', storage: undefined };
  const type = core.getTransactionFactory('TRANSFER_ASSET');
  const keypair = await accountBaseHelper.createSecretKeypair(mainSecret);
  const stored = { ...body, storage: type.storageOf(asset) };
  const transaction = await core.createTransaction('TRANSFER_ASSET', stored, asset, keypair);
  const json = JSON.parse(JSON.stringify(transaction));
  await core.recombineTransaction(json, { verify: true });
  expect(json).toMatchObject({ nonce: 0, fee: '1600' });
});

it('refuses types that the host forbids before all other checks, or warns about them', async () => {
  const core = await LarkspireChainBundleSetup({
    ...generalGenesis,
    magic: 'HOST',
  } as unknown as GenesisDocument);
  const { transactionHelper, transaction: transactionCore } = core.orvaneCore;
  // Returning true allows a type. Here everything except transfers is allowed.
  transactionHelper.isTransactionInFilter = (type) => type !== transactionHelper.TRANSFER_ASSET;
  // The empty body, asset and keypair would fail any other check, so this message shows that the
  // filter runs first.
  await expect(
    transactionCore.createTransaction('TRANSFER_ASSET', {} as never, {}, {} as never),
  ).rejects.toThrow('Disabled create TRANSFER_ASSET Transaction');
  transactionHelper.abortForbiddenTransaction = false;
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect((await transfer(core)).signature).toHaveLength(128);
  expect(warn.mock.calls).toEqual([['Disabled create TRANSFER_ASSET Transaction']]);
  warn.mockRestore();
});

it('sets up a chain once, and makes each service at its first use', async () => {
  const genesis = { ...generalGenesis, magic: 'AGAIN' } as unknown as GenesisDocument;
  // Both calls start before either has finished, so the bundle must be shared while still being
  // set up. The second remark is ignored, as the last check confirms.
  const [core, again] = await Promise.all([
    LarkspireChainBundleSetup(genesis, {}, { n: 'first' }),
    LarkspireChainBundleSetup(genesis, {}, { n: 'second' }),
  ]);
  expect(again).toBe(core);
  expect(core).not.toBe(chains.general);
  // Modules are also stored under keys that aren't strings; these are left out. A map keeps
  // insertion order, so the list shows the order of creation, and a service that is created too
  // early would appear in it.
  const built = [...core.orvaneCore.moduleMap.keys()].filter((key) => typeof key === 'string');
  expect(built).toEqual([
    'config',
    'cryptoHelper',
    'Buffer',
    'keypairHelper',
    'ed2curveHelper',
    'OrvaneCoreFactory',
    'configMap',
    'BundleCoreModule',
    'customTrsRemark',
    'LarkspireChainBundleCore',
  ]);
  await core.afterInit();
  expect((await transfer(core)).remark).toMatchObject({ n: 'first' });
});
