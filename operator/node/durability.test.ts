/*
 * Runs whole nodes to check what outlives an undone block, a restart, a full database and a killed
 * process. Most tests forge blocks or hand payments to a node, disturb it, then compare state
 * hashes, balances or the waiting payments with what they were before. A restart is imitated by
 * starting a second node on the same `Store`, so it sees only what the first one stored. The last
 * test kills a real child process instead, and checks its folder against a node that ran
 * undisturbed.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { Store } from '../store';
import { startNode } from './chain-node';
import { BusyChain } from './testing/busy-chain';
import { firstBlockOf, FundedChain, fundedChain } from './testing/funded-chain';
import { saveBlob } from './testing/kept-blob';
import { TransactionPool } from './transaction-pool';

const BLOCKS = 60;
const KILLS = 3;

it.each(['general', 'homeChain', 'dunmore'] as const)(
  'undoes the blocks of a %s chain one by one, each with all its changes',
  async (generation) => {
    const busy = await BusyChain.start(generation);
    const { node } = busy;
    const hashes = [node.stateHash()];
    for (let block = 1; block <= BLOCKS; block++) {
      await busy.goOn();
      hashes.push(node.stateHash());
    }
    // Each block must change the hash, or a rollback that did nothing could pass the loop below.
    expect(new Set(hashes).size).toBe(hashes.length);
    // Leaves out the hash of the current state. With 60 blocks there are 61 hashes, and the 60
    // rollbacks end at the one taken before the first block.
    for (const hash of hashes.slice(0, -1).reverse()) {
      await node.rollBack();
      expect(node.stateHash()).toBe(hash);
    }
  },
);

it('keeps the payments of undone blocks waiting, in their order, also after a restart', async () => {
  const store = new Store();
  const chain = await fundedChain('general', { store });
  const pay = (from: 'alice' | 'bob', to: 'bob' | 'carol', coins: bigint) =>
    chain.create(from, 'TRANSFER_ASSET', chain.coins(coins * 10n ** 8n), {
      recipientId: chain.accounts[to].address,
      applyBlockHeight: 3,
    });
  await chain.forge(await pay('alice', 'bob', 900_000n));
  // Spends from the account that the payment before it has just filled, so the order of the two
  // matters.
  await chain.forge(await pay('bob', 'carol', 1_800_000n));
  const { node } = chain;
  // The blocks come off newest first, so the payments return in reverse. The pools must still list
  // the older one first.
  for (let block = 0; block < 2; block++) await node.rollBack();
  // The pool as another process would find it if this one ended now.
  const left = new TransactionPool(store, node.config.magic, node.core.transaction, node.blobs);
  left.restore();

  const restarted = await startNode(await firstBlockOf('general'), 'general', store);
  for (const pool of [left, restarted.pool, node.pool]) {
    const waiting = [...pool.values()].map(({ recipientId }) => recipientId);
    expect(waiting).toEqual([chain.accounts.bob.address, chain.accounts.carol.address]);
  }
});

it('keeps accepted payments and their blobs until a block includes them or they expire', async () => {
  const store = new Store();
  const chain = await fundedChain('homeChain', { store });
  const { node, forgers, accounts } = chain;
  // The blob holds the coins as decimal digits, so its size tells the payments apart: 900000 gives
  // 6 bytes, 90000 gives 5.
  const pay = async (from: 'alice' | 'carol', to: 'alice' | 'bob' | 'carol', coins: bigint, blocks = 50) =>
    chain.create(from, 'TRANSFER_ASSET', chain.coins(coins * 10n ** 8n), {
      recipientId: accounts[to].address,
      effectiveBlockHeight: node.height + blocks,
      remark: { picture: await saveBlob(node, Buffer.from(`${coins}`)) },
    });
  const pictures = () => store.all<{ size: number }>('SELECT size FROM node_blob').map(({ size }) => size);
  // The short payment is valid for two more blocks, and exactly two are forged before the test
  // expects it to have expired.
  const [large, short] = [await pay('alice', 'bob', 900_000n), await pay('alice', 'bob', 90_000n, 2)];
  for (const payment of [large, short]) await node.accept(payment);
  // Like a block from another node, this one spends the coins elsewhere. For now, the accepted payments are impossible.
  await node.forge(forgers, { transactions: [await pay('alice', 'carol', 950_000n)] });
  await node.ahead(() => undefined);
  const restarted = await startNode(await firstBlockOf('homeChain'), 'homeChain', store);
  for (const { pool } of [node, restarted]) {
    expect([...pool.keys()]).toEqual([large.signature, short.signature]);
    // Payments that are impossible for now stay in the pool, but must not show up as coins on
    // their way to the recipient.
    expect([...pool.movementsOf(accounts.bob.address)]).toEqual([]);
  }
  expect(pictures()).toEqual([6, 5, 6]);

  await node.forge(forgers);
  // The blob of 5 bytes went with the expired payment. The others stay: one belongs to a payment
  // in a block, the other to the large payment that still waits.
  expect(pictures()).toEqual([6, 6]);
  const { signature } = short;
  expect(node.pool.expiredBy(accounts.alice.address)).toMatchObject([{ transaction: { signature } }]);
  // Gives the coins back, which makes the large payment possible again without anyone sending it a
  // second time.
  await node.accept(await pay('carol', 'alice', 950_000n));
  for (let block = 0; block < 2; block++) await node.forge(forgers);
  const { last } = node.blocks;
  expect([last.transactions[0].transaction.signature, node.pool.size]).toEqual([large.signature, 0]);
});

it('finds no transaction of an undone block', async () => {
  const chain = await fundedChain('homeChain');
  const { node, forgers, accounts } = chain;
  const payments = [1n, 2n].map((amount) =>
    chain.create('alice', 'TRANSFER_ASSET', chain.coins(amount), { recipientId: accounts.bob.address }),
  );
  const [undone, next] = await Promise.all(payments);
  const find = async ({ signature }: Transaction) => {
    const range = { start: 1, end: 9 };
    return (await node.host.transactionGetterHelper.getTransactionBySignature(signature, range))?.signature;
  };
  await chain.forge(undone);
  expect(await find(undone)).toBe(undone.signature);
  await node.rollBack();
  // This block takes the height of the undone one. A leftover entry for the undone transaction
  // would now point to a block that exists, but holds another transaction.
  await node.forge(forgers, { transactions: [next] });
  expect([await find(undone), await find(next)]).toEqual([undefined, next.signature]);
});

it('keeps at most a thousand impossible payments waiting, and right balances if their deletion fails', async () => {
  const chain = await fundedChain('homeChain');
  const { node, forgers, accounts } = chain;
  const pay = (to: 'bob' | 'carol', amount: bigint) =>
    chain.create('alice', 'TRANSFER_ASSET', chain.coins(amount), { recipientId: accounts[to].address });
  const most = await pay('carol', 10n ** 14n - 200_000n);
  const toCarol = { recipientId: accounts.carol.address };
  // Stays possible throughout, so it is not among the thousand: 1011 payments are accepted, and
  // 1001 remain at the end.
  await node.accept(await chain.create('bob', 'TRANSFER_ASSET', chain.coins(5n), toCarol));
  // The count makes every amount different, so that these are 1010 distinct payments.
  for (let count = 1; count <= 1010; count++) await node.accept(await pay('bob', 10n ** 8n + BigInt(count)));
  await node.forge(forgers, { transactions: [most] });
  const before = node.account(accounts.carol.address).assets;
  const full = vi.spyOn(node.pool, 'delete').mockImplementation(() => {
    throw new Error('disk is full');
  });
  // `ahead` deletes the surplus of impossible payments, and here fails while doing so.
  await expect(node.ahead(() => undefined)).rejects.toThrow('full');
  full.mockRestore();
  // An empty block must leave carol's balance alone. Had the failed call left bob's 5 units in the
  // state, they would appear in the comparison below.
  await node.forge(forgers, { transactions: [] });
  expect(node.account(accounts.carol.address).assets).toEqual(before);
  await node.ahead(() => undefined);
  expect(node.pool.size).toBe(1001);
});

it('refuses payments while the disk is full, and accepts them once there is room again', async () => {
  const store = new Store();
  const chain = await fundedChain('homeChain', { store });
  const { node, forgers, accounts } = chain;
  // The database must grow for this: no existing page has room for it.
  const large = { recipientId: accounts.bob.address, remark: { much: 'x'.repeat(9000) }, fee: '10000000' };
  const payments = await Promise.all(
    [1n, 2n, 3n].map((amount) => chain.create('alice', 'TRANSFER_ASSET', chain.coins(amount), large)),
  );
  // SQLite does not lower this limit below the current size of the database, so the file keeps its
  // pages but can't grow.
  store.run('PRAGMA max_page_count = 1');
  const fill = () => {
    // Ends only when a write throws. The random keys make each pass add a row, which uses up the
    // free space in existing pages.
    for (let size = 3000; ;) store.setFact('much', String(Math.random()), 'x'.repeat(size));
  };
  expect(fill).toThrow('full');
  // The second attempt must fail like the first: a refused payment must not count as already
  // known.
  for (let time = 0; time < 2; time++) await expect(node.accept(payments[0])).rejects.toThrow('full');
  await expect(Promise.all(payments.map((payment) => node.accept(payment)))).rejects.toThrow('full');
  store.run('PRAGMA max_page_count = 100000');
  // The block takes its transactions from the pool, so an empty one shows that no refused payment
  // was left there.
  expect((await node.forge(forgers)).transactions).toEqual([]);
  for (const payment of payments) await node.accept(payment);
  expect((await node.forge(forgers)).transactions).toHaveLength(payments.length);
});

it('refuses to undo a final block', async () => {
  const genesis = structuredClone(await firstBlockOf('homeChain'));
  // Works on a clone, so the changed limit stays within this test. At height 9 a difference of 3
  // makes block 6 final: three rollbacks succeed, and the fourth is refused.
  Object.assign(genesis.asset.genesisAsset, { maxApplyAndConfirmedBlockHeightDiff: 3 });
  const chain = new FundedChain(await startNode(genesis, 'homeChain'), []);
  while (chain.node.height < 9) await chain.forge();
  for (let block = 0; block < 3; block++) await chain.node.rollBack();
  const hash = chain.node.stateHash();
  await expect(chain.node.rollBack()).rejects.toThrow('Block 6 is final');
  // The refusal must come before any table is touched, so height and hash are as they were.
  expect([chain.node.height, chain.node.stateHash()]).toEqual([6, hash]);
});

it('continues from the last whole block, whenever the process was killed', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'node-'));
  // A second node with the same blocks, which is never killed.
  const { node: calm } = await BusyChain.start('homeChain');
  // One block back, so that the check for a greater height can hold even if the first killed
  // process added nothing to the starting blocks.
  await calm.rollBack();
  const script = join(import.meta.dirname, 'testing/busy-process.ts');
  for (let kill = 1; kill <= KILLS; kill++) {
    const child = spawn(process.execPath, ['--import', 'tsx', script, folder], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Waits for the first output, so that the process is at work when it is killed. The random
    // delay then hits a different moment each time.
    await once(child.stdout, 'data');
    await setTimeout(Math.random() * 300);
    // This signal can't be caught, so the process has no chance to finish a write or close its
    // database.
    child.kill('SIGKILL');
    await once(child, 'exit');

    const store = new Store(folder);
    const { node } = await BusyChain.start('homeChain', store);
    expect(node.height).toBeGreaterThan(calm.height);
    // Replays only the blocks that are new since the last kill, as the calm node lives through all
    // rounds.
    while (calm.height < node.height) {
      await calm.replay((await node.host.blockGetterHelper.getBlockByHeight(calm.height + 1))!);
    }
    // Equal hashes mean that the stored state belongs to exactly the stored height, with no block
    // saved in part.
    expect(node.stateHash()).toBe(calm.stateHash());
    store.close();
  }
  await rm(folder, { recursive: true });
});
