/*
 * Checks a node as a whole: it starts chains, lets them make, undo and replay blocks, and compares
 * what the node then reports or stores with values worked out here. Transactions enter by
 * `accept`, wait in the pool and reach a block by `forge`, so a payment counts in `blocks` only
 * after a later `forge`. Each test starts nodes of its own, and several run once for each
 * generation because the rules differ. Refusals are recognised by a part of their error message.
 */
import { readFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { detachedSign } from '#chain-core/model/accounts/account-keys';
import { BlockType } from '#chain-core/model/blocks/block-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { genesisDocumentPath, genesisIdentities } from '#chains/vocabulary/genesis-identities';
import { Store } from '../store';
import { startNode } from './chain-node';
import { assetKey } from './chain-state';
import { forgetChecked } from './native-signatures';
import { BusyChain } from './testing/busy-chain';
import { firstBlockOf, FundedChain, fundedChain } from './testing/funded-chain';
import { keepBlob } from './testing/kept-blob';

it.each(Object.entries(genesisIdentities))(
  'starts %s with its first block',
  async (_, { generation, dev }) => {
    const document = JSON.parse(await readFile(`src${genesisDocumentPath(dev)}`, 'utf8'));
    const { core, config, host } = await startNode(document, generation);
    const { blockGetterHelper, accountGetterHelper, transactionGetterHelper } = host;
    const block = (await blockGetterHelper.getBlockByHeight(1))!;
    // Comparing the texts also checks the order of the fields, which `toEqual` would ignore.
    expect(JSON.stringify(block)).toBe(JSON.stringify(document));
    await core.blockHelper.verifyBlockSignature(block);
    // The first block counts as part of its round, so a round of four ends with block 4, and block
    // 5 is an ordinary block of the next round.
    const kinds = [1, 2, 3, 4, 5].map((height) => core.blockHelper.parseTypeByHeight(height));
    expect(kinds.map((kind) => BlockType[kind])).toEqual([
      'GENESIS',
      'COMMON',
      'COMMON',
      'ROUNDEND',
      'COMMON',
    ]);

    const { magic, assetType, genesisLocationName } = config;
    expect(await accountGetterHelper.getLocationName(magic, genesisLocationName, 2)).toMatchObject({
      status: 0,
    });
    expect(await accountGetterHelper.getAsset(magic, assetType)).toMatchObject({
      sourceChainName: config.chainName,
    });
    // With delegates, the forgers are those registered in block 1. Otherwise they are chosen for
    // the next round from the block and its generator's key. Hence the two expected numbers.
    const forgers = config.generation.delegates
      ? await transactionGetterHelper.getRegisterNewDelegates(1)
      : (await blockGetterHelper.getNextRoundGenerators(block, block.generatorPublicKey)).map(
          ({ address }) => address,
        );
    expect(forgers).toHaveLength(config.generation.delegates ? 8 : 4);
  },
);

it.each(['general', 'homeChain', 'dunmore'] as const)(
  'neither loses nor invents coins on a %s chain',
  async (generation) => {
    const store = new Store();
    const busy = await BusyChain.start(generation, store);
    const { core, config, host } = busy.node;
    const { magic, assetType, generation: rules } = config;
    while (busy.node.height < 30) await busy.goOn();

    const accounts = store.all<{ assets: string }>('SELECT assets FROM state_account');
    // The column lists keys and amounts in turn, separated by spaces, so an amount stands right
    // after its key.
    const balances = accounts.map(
      ({ assets }) => assets.split(' ')[assets.split(' ').indexOf(`${magic}/${assetType}`) + 1],
    );
    // Frozen coins have left the balances but still belong to the supply. The query does not
    // filter by asset, so the sum is right only as long as nothing but the main asset is frozen.
    const frozen = store
      .all<{ amount: string }>('SELECT amount FROM state_frozen')
      .map(({ amount }) => amount);
    const sum = [...balances, ...frozen].reduce((total, amount) => total + BigInt(amount), 0n);

    const asset = (await host.accountGetterHelper.getAsset(magic, assetType))!;
    const destroyed = asset.issuedAssetPrealnum - asset.remainAssetPrealnum;
    // With delegates the supply follows from the height, because the asset's circulated amount
    // does not include what blocks mint. `supplyOf` of the node makes the same distinction.
    const supply = rules.delegates
      ? BigInt(core.milestonesHelper.calcSupply(busy.node.height))
      : asset.circulatedAssetPrealnum!;
    // Without this, a run that destroys nothing would pass and leave the subtraction below
    // untested.
    expect(destroyed).toBeGreaterThan(0n);
    expect(sum).toBe(supply - destroyed);
  },
);

it('accepts payments while it makes or replaces blocks, and includes each payment once', async () => {
  const chain = await fundedChain('homeChain');
  const { node, forgers, accounts } = chain;
  const pay = (coins: bigint) =>
    chain.create('alice', 'TRANSFER_ASSET', chain.coins(coins), { recipientId: accounts.bob.address });
  const payments = await Promise.all([1n, 2n, 3n, 4n].map(pay));
  await node.accept(payments[0]);
  await Promise.all([
    node.inTurn(async (steps) => {
      // Must be read before the rollback: `last` is looked up anew each time and would then be the
      // block before.
      const { last } = node.blocks;
      await steps.rollBack();
      // Makes the replay check all signatures again in other threads, so that payments arrive meanwhile.
      forgetChecked();
      await steps.replay(last);
    }),
    node.forge(forgers),
    node.accept(payments[1]),
    node.forge(forgers),
    node.accept(payments[2]),
    node.accept(payments[3]),
  ]);
  // `accept` queues for its turn only after its signature check, so a payment may come too late
  // for both blocks above. This block takes those that still wait.
  await node.forge(forgers);
  const { start, end } = { start: 1, end: node.height };
  const signatures = payments.map(({ signature }) => signature);
  // A transaction has a row for each height at which it took effect, so one included in two blocks
  // would count twice.
  expect(node.blocks.countSignatures(signatures, { start, end })).toBe(payments.length);
  const { magic, assetType } = node.config;
  const { assets } = node.account(accounts.bob.address);
  // Catches what the count can miss: if the payment of 2 were included twice and that of 1 never,
  // the count would still be 4, but the payments would add up to 11 instead of 10.
  expect(assets.get(assetKey(magic, assetType))).toBe(10n ** 14n + 1n + 2n + 3n + 4n);
});

it.each(['general', 'homeChain', 'dunmore'] as const)(
  'accepts on a %s chain only what its blocks and other nodes accept',
  async (generation) => {
    const chain = await fundedChain(generation);
    const { node, accounts } = chain;
    const pay = (amount: bigint, changes: object = {}) =>
      chain.create('genesis', 'TRANSFER_ASSET', chain.coins(amount), {
        recipientId: accounts.bob.address,
        ...changes,
      });
    const payment = await pay(5n);
    // Signs the changed copy again, so that its signature fits and another check has to refuse it.
    const signed = (changes: Partial<Transaction>) => {
      const transaction = payment.with(changes);
      const { secretKey } = accounts.genesis.keypair;
      transaction.signatureBuffer = detachedSign(transaction.getBytes(true, true), secretKey);
      return transaction;
    };
    const foreign = signed({ type: 'ABC-XYZ-AST-02' });
    const changed = payment.with({ fee: '100001' });

    const picture = (size: number) => ({ picture: `blob+sha256+hex://${'ab'.repeat(32)}?size=${size}` });
    // All 129 entries name the same blob, and the refusal still counts 129: repeated blobs are not
    // merged.
    const album = Object.fromEntries(Array.from({ length: 129 }, (_, i) => [i, picture(1).picture]));
    const wrong: [Transaction, refusal: string][] = [
      [foreign, 'Disabled'],
      [signed({ remark: album }), 'blobs 129'],
      [changed, 'signature'],
      [await pay(5n, { remark: picture(10) }), 'Blob abab'],
      [await pay(5n, { remark: { picture: await keepBlob(node, new Uint8Array(0)) } }), 'of 0 bytes'],
    ];
    // The Dunmore generation has no transactions that carry several others.
    if (generation !== 'dunmore') {
      const { maxTransactionBlobSize, maxBlobSizePerTransaction: largest = maxTransactionBlobSize } =
        node.config;
      const most = node.config.maxBlockBlobSize ?? node.config.maxBlobSizePerBlock;
      // One part more than fits into a block: with a limit of 10 and parts of 4, three parts make
      // 12. Each part alone stays within the limit for one transaction, and the different amounts
      // keep the parts distinct.
      const parts = Array.from({ length: Math.floor(most / largest) + 1 }, (_, i) =>
        pay(BigInt(i + 1), { remark: picture(largest), fee: String(4 * largest) }),
      );
      const transactions = await Promise.all(parts);
      const crowd = await chain.create('genesis', 'MULTIPLE', { transactions }, { fee: String(8 * most) });
      wrong.push([crowd, `blobSize ${largest * parts.length}`]);
    }
    if (generation === 'homeChain') {
      // Only a carried payment names the absent blob, so the check has to look inside the outer
      // transaction.
      const transactions = [await pay(1n), await pay(2n, { remark: picture(10) })];
      wrong.push([await chain.create('genesis', 'MULTIPLE', { transactions }), 'Blob abab']);
    }
    for (const [transaction, refusal] of wrong)
      await expect(node.accept(transaction), refusal).rejects.toThrow(refusal);
    const type = node.core.transaction.getTransactionFactory('TRANSFER_ASSET');
    // `accept` refuses this transaction as disabled, so the factory's own check of the type is
    // called directly.
    await expect(type.verify(foreign as never)).rejects.toThrow('type ABC-XYZ');
    await node.accept(payment);
    // The pool now holds the original. `accept` passes over a known signature only if the bytes
    // are equal too, so the changed fee must still be refused.
    await expect(node.accept(changed)).rejects.toThrow('signature');
    // Shows that refused transactions leave nothing in the pool, and that the last refusal did not
    // push out the valid payment.
    expect([...node.pool.keys()]).toEqual([payment.signature]);
  },
);

it('refuses a payment without proof of work if it would expire before a block can include it', async () => {
  const genesis = structuredClone(await firstBlockOf('general'));
  Object.assign(genesis.asset.genesisAsset, { tpowOfWorkExemptionBlocks: 0 });
  const chain = new FundedChain(await startNode(genesis, 'general'), ['alice']);
  const { node, forgers, accounts } = chain;
  const pay = (amount: bigint) =>
    chain.create('genesis', 'TRANSFER_ASSET', chain.coins(amount), {
      recipientId: accounts.alice.address,
      effectiveBlockHeight: 3,
    });
  // The next block is 2, and each waiting payment of a sender moves the turn of the next one back
  // by a block. These two have their turns at 2 and 3, which is not later than their last height,
  // 3. The third would have its turn at 4, so it needs proof of work.
  for (const amount of [1n, 2n]) await node.accept(await pay(amount));
  await expect(node.accept(await pay(3n))).rejects.toThrow('pow');
  // Blocks 2 and 3 each take one payment, so the second is included at the last height it allows.
  for (const _ of [2, 3]) expect((await node.forge(forgers)).transactions).toHaveLength(1);
});
