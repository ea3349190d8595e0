/*
 * Runs the internal service's exchange, entity and gift operations on two chains with real genesis
 * documents and a stubbed wallet server. A second chain core, built here from the same document,
 * rebuilds and verifies what the service returns, so the service is not measured against itself.
 * The table covers computed fees and filled-in fields; the two tests after it cover a refused
 * offer and values set by the caller.
 */
import { readFile } from 'node:fs/promises';
import { describe, expect, it } from 'vitest';
import { LarkspireChainBundleSetup, RavelinBundleSetup, type TransactionJson } from '#chain-core/index';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import { rootInjector } from '#wallet/testing/root-injector';
import { ChainServiceLoader } from '../chain-service-loader';
import { CHAIN_NAME } from '../vocabulary/chain-names';
import { GENESIS_READER, type ChainBuildArgs } from './internal-chain-service';

/**
 * The path is appended to `src` as it is, so it must begin with a slash, and the tests must run
 * from the project's root.
 */
const readGenesis = async (path: string) => JSON.parse(await readFile(`src${path}`, 'utf8'));
/**
 * Whatever path is asked for, the answer is a last block at height 100. The expected heights below
 * are counted from it.
 */
const server = { APP_URL: (path: string) => path, get: async () => ({ height: 100, timestamp: 50_000 }) };
const services = rootInjector(
  { provide: Environment, useValue: new AppEnvironment('test') },
  { provide: WalletFetchService, useValue: server },
  { provide: GENESIS_READER, useValue: readGenesis },
).get(ChainServiceLoader);

const remark = { memo: 'for an app' };
/**
 * 128 hexadecimal digits, which is 64 bytes.
 */
const transactionSignature = 'ab'.repeat(64);

describe.each([
  [CHAIN_NAME.Virelle, LarkspireChainBundleSetup],
  [CHAIN_NAME.Ravelin, RavelinBundleSetup],
] as const)('on %s', async (chain, setup) => {
  const service = services.get(chain);
  // `config` can be read before the service's code is loaded, so the core can be made first.
  const core = await setup(await readGenesis(service.config.genesisDocument));
  const { transaction: transactions, transactionHelper, accountBaseHelper } = core.orvaneCore;
  const recipientId = await accountBaseHelper.getAddressFromSecret('a friend');

  /** The operations of the service by their names. */
  const call = (name: string, ...args: unknown[]) =>
    (service as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>)[name](...args);

  const [chainName, magic] = [core.getChainName(), core.getMagic()];
  // Callers leave these fields out in most rows; the service must add its own chain's name and
  // magic.
  const source = { sourceChainName: chainName, sourceChainMagic: magic };
  const offered = { toExchangeChainName: chainName, toExchangeSource: magic };
  const wanted = { beExchangeChainName: chainName, beExchangeSource: magic };

  const item = { toExchangeParentAssetType: 5, toExchangeAssetType: 'GOLD', toExchangeAssetPrealnum: '9' };
  const rate = { assetExchangeWeightRatio: { toExchangeAssetWeight: '1', beExchangeAssetWeight: '2' } };
  const silver = { beExchangeParentAssetType: 5, beExchangeAssetType: 'SILVER' };
  // Fits the 1 to 2 weights of `rate`: taking 4 of the offered asset costs 4 × 2 / 1 = 8 of the
  // wanted one.
  const taken = { transactionSignature, toExchangeAssetPrealnum: '4', beExchangeAssetPrealnum: '8' };
  const gift = {
    parentAssetType: 5,
    assetType: 'GOLD',
    amount: '9',
    totalGrabableTimes: 2,
    giftDistributionRule: 0,
  };
  // Takes 4 of the gift's 9, so a partial amount is covered.
  const grab = { blockSignature: transactionSignature, transactionSignature, amount: '4' };
  const factory = {
    factoryId: 'forge',
    entityPrealnum: '1000',
    entityFrozenAssetPrealnum: '5',
    purchaseAssetPrealnum: '7',
  };
  // The factory as it must appear inside a transaction, while `ofFactory` passes it without the
  // source fields.
  const entityFactory = { ...factory, ...source };
  const ofFactory = { entityFactoryPossessor: recipientId, entityFactory: factory };
  const entity = { entityId: 'forge_one', taxAssetPrealnum: '0' };
  const entityStructList = ['one', 'two'].map((id) => ({ entityId: `m_forge_${id}`, taxAssetPrealnum: '0' }));

  // `given` follows the order and the remark in the call. `asset` is the part of the result that
  // must match, including fields missing from `given`. `to` is the extra first argument that some
  // fee functions take: mostly the recipient, but an object with the signature too for the multi
  // exchange. The first row names no wanted asset type and expects the chain's own.
  it.each<[create: string, minFee: string, given: object[], asset: object, to?: unknown]>([
    [
      'createToExchangeAnyTransaction',
      'getCreateToExchangeAnyTransactionMinFee',
      [{ ...item, ...rate, beExchangeParentAssetType: 5, beExchangeSource: '' }],
      { toExchangeAny: { ...offered, ...wanted, ...item, beExchangeAssetType: core.getAssetType() } },
    ],
    [
      'createBeExchangeAnyTransaction',
      'getCreateBeExchangeAnyTransactionMinFee',
      [taken, { ...offered, ...item, ...rate, ...silver }],
      { beExchangeAny: { ...taken, exchangeAny: { ...offered, ...wanted, ...item, ...silver } } },
      recipientId,
    ],
    [
      'createToExchangeAnyMultiTransaction',
      'getCreateToExchangeAnyMultiTransactionMinFee',
      [[{ ...item, ...rate }], silver],
      {
        toExchangeAnyMulti: {
          toExchangeAssets: [{ ...offered, ...item }],
          beExchangeAsset: { ...wanted, ...silver },
        },
      },
    ],
    [
      'createBeExchangeAnyMultiTransaction',
      'getCreateBeExchangeAnyMultiTransactionMinFee',
      [[{ ...offered, ...item, ...rate }], { ...silver, beExchangeAssetPrealnum: '8' }],
      { beExchangeAnyMulti: { transactionSignature, beExchangeAsset: { ...wanted, ...silver } } },
      { recipientId, transactionSignature },
    ],
    [
      'createIssueEntityTransactionJSON',
      'getCreateIssueEntityTransactionMinFee',
      [{ ...ofFactory, ...entity }],
      { issueEntity: { ...source, ...entity, entityFactory } },
      recipientId,
    ],
    [
      'createIssueEntityMultiTransactionJSON',
      'getCreateIssueEntityMultiTransactionMinFee',
      [{ ...ofFactory, entityStructList }],
      { issueEntityMulti: { ...source, entityStructList, entityFactory } },
      recipientId,
    ],
    [
      'createIssueEntityFactoryTransactionJSON',
      'getCreateIssueEntityFactoryTransactionMinFee',
      [factory],
      { issueEntityFactory: entityFactory },
      recipientId,
    ],
    [
      'createGiftAnyTransactionJSON',
      'getCreateGiftTransactionMinFee',
      [gift],
      { giftAny: { ...source, ...gift } },
      recipientId,
    ],
    [
      'createGrabAnyTransactionJSON',
      'getCreateGrabTransactionMinFee',
      [gift, grab],
      { grabAny: { ...grab, giftAny: { ...source, ...gift } } },
      recipientId,
    ],
  ])(
    '%s computes a missing fee, and adds the fields that callers may leave out',
    async (create, minFee, given, asset, to) => {
      // Made anew for every row, because the service writes the computed fee into it. A shared
      // order would carry the first row's fee into the next.
      const order: ChainBuildArgs = {
        mainSecret: 'a secret of nobody',
        paySecret: 'pay',
        recipientId,
        transactionSignature,
        validityHeight: 3000,
      };
      const json = (await call(create, order, remark, ...given)) as TransactionJson;
      const transaction = await transactions.recombineTransaction(json, { verify: true });
      // Comparing the texts also catches a changed key order or a field that the core drops or
      // adds when it rebuilds the transaction.
      expect(JSON.stringify(transaction)).toBe(JSON.stringify(json));
      // The validity counts from the last block: 100 + 3000 = 3100.
      expect(json).toMatchObject({ asset, remark, applyBlockHeight: 100, effectiveBlockHeight: 3100 });

      // The caller can read the computed fee from its own order afterwards.
      expect(order.fee).toBe(json.fee);
      // Addresses may differ in length by one character, and with them the fee.
      const asked = await call(minFee, ...(to ? [to] : []), remark, ...given);
      // One decimal digit of closeness means a difference below 0.05, so the two fees may be about
      // 5% apart.
      expect(Number(asked) / Number(json.fee)).toBeCloseTo(1, 1);
      // The minimum is worked out again from the finished transaction's real length, so an
      // estimate made on too short a draft would fail here.
      const least = transactionHelper.calcTransactionMinFee(transaction, transaction.getBytes().length);
      expect(Number(json.fee)).toBeGreaterThanOrEqual(Number(least));
    },
  );

  it('refuses certificates in an offer of several items, where they would cost nothing', async () => {
    const diploma = {
      toExchangeParentAssetType: 6,
      toExchangeAssetType: 'diploma',
      toExchangeAssetPrealnum: '1',
    };
    const offer = [{ mainSecret: 'x' }, remark, [diploma], { ...silver, beExchangeAssetPrealnum: '100' }];
    // The message names the field and the refused value, which shows that the certificate's type
    // caused the failure and not some other part of the offer.
    await expect(call('createToExchangeAnyMultiTransaction', ...offer)).rejects.toThrow(
      'toExchangeParentAssetType 6 in toExchangeAnyMulti is invalid',
    );
  });

  it("keeps the caller's fee and wanted asset, and is valid for 28 blocks by default", async () => {
    const offer = { ...item, ...rate, beExchangeParentAssetType: 5, beExchangeAssetType: 'SILVER' };
    // `order` is spread last, so a test can replace the default secret or fee, as the empty secret
    // at the end does.
    const create = async (order: ChainBuildArgs) =>
      service.createToExchangeAnyTransaction({ mainSecret: 'x', fee: '0', ...order }, remark, offer);
    // A text in place of a number, which the type forbids. It must be neither added (150) nor
    // joined to the height (10050); the default of 28 blocks applies instead.
    const validityHeight = '50' as unknown as number;
    const { fee, effectiveBlockHeight } = await create({ validityHeight });
    expect(fee).toBe('0');
    // 100 + 28 = 128. The expected value goes through the core's own check, so any adjustment made
    // there applies to both sides.
    expect(effectiveBlockHeight).toBe(core.transactionController.checkEffectiveBlockHeight(128, 100));
    // The service completes the caller's offer in place with the wanted chain's name and source,
    // but keeps SILVER and does not add the offered side's source fields.
    expect(offer).toEqual({ ...item, ...rate, ...wanted, ...silver });
    await expect(create({ mainSecret: '' })).rejects.toThrow(`Missing address:${chain}- mainSecret`);
  });
});
