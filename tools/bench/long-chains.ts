/*
 * Builds two nodes in the same way, except that one store gets 200,000 extra rows in each of two
 * tables, and compares their times for the same work. The rows go in by SQL, since forging that
 * many transfers would take far longer. Both chains stand at height 13 before the measuring, and
 * each measured call leaves them there.
 */
import { startNode } from '../../operator/node/chain-node';
import { firstBlockOf, FundedChain } from '../../operator/node/testing/funded-chain';
import { Store } from '../../operator/store';
import type { BenchRow } from './bench-row';

const LENGTH = 200_000;
const TRANSFERS = 20;
const COIN = 10n ** 8n;

/** Compares a node with a long chain to one that has just begun: a node must not get slower as its chain grows. */
const [long, short] = await Promise.all([chainWith(LENGTH), chainWith(0)]);
export const rows: readonly BenchRow[] = [
  { name: `judge a grab after ${LENGTH} transfers`, ours: long.judgeGrab, bare: short.judgeGrab, atMost: 2 },
  {
    name: `a block that makes an old one final, of ${LENGTH} changes`,
    ours: long.makeBlock,
    bare: short.makeBlock,
    atMost: 2,
  },
];

async function chainWith(past: number) {
  const store = new Store();
  // Works on a copy, because the next statement changes the document and two chains are built at
  // once.
  const genesis = structuredClone(await firstBlockOf('homeChain'));
  // Blocks become final after ten more blocks. Then the node deletes the older state.
  Object.assign(genesis.asset.genesisAsset, { maxApplyAndConfirmedBlockHeightDiff: 10 });
  const chain = new FundedChain(await startNode(genesis, 'homeChain', store), ['alice', 'bob']);
  const { node, accounts, forgers } = chain;
  // A function, so that each transaction gets ten blocks from the height at its creation: 23 for
  // those made at height 13.
  const later = () => ({ recipientId: accounts.alice.address, effectiveBlockHeight: node.height + 10 });
  await chain.forge(await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(COIN), later()));
  while (node.height < 13) await chain.forge();

  // Counts from 1 to the first parameter: 3 gives 1, 2 and 3. A 0 would still give the row 1, so
  // the short chain skips the inserts. In `node_applied`, the heights run from 1 to 12 (n = 11
  // gives 12, n = 12 gives 1). The height 1000 in `before_account` is above each block forged
  // here.
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?)';
  for (const [table, values] of [
    ['node_applied', "?, randomblob(64), 1 + n % 12, n, 'transfer', 'sender ' || n, NULL"],
    ['before_account (chain, height, existed, address)', "?, 1000, 1, 'account ' || n"],
  ])
    if (past)
      store.run(`INSERT INTO ${table} ${numbers} SELECT ${values} FROM numbers`, past, node.config.magic);

  const signature = '0a'.repeat(64);
  const giftAsset = {
    ...chain.coins(300n),
    cipherPublicKeys: [],
    totalGrabableTimes: 2,
    giftDistributionRule: 0,
  };
  // The amount is an equal share: 300 over 2 grabs is 150.
  const grabAsset = { blockSignature: signature, transactionSignature: signature, amount: '150', giftAsset };
  const grab = await chain.create('bob', 'GRAB_ASSET', { ...chain.source, ...grabAsset }, later());
  const transactions = await Promise.all(
    Array.from({ length: TRANSFERS }, (_, i) =>
      chain.create('genesis', 'TRANSFER_ASSET', chain.coins(BigInt(i + 1)), later()),
    ),
  );
  return {
    /** Judges a grab of a gift that doesn't exist, because anybody can send one. */
    judgeGrab: () =>
      node.core.transactionLogicVerifier.judge(grab, node.height + 1).catch((refusal: unknown) => refusal),
    // Takes the block off again within the measured time, so that the next call can forge the same
    // transactions at the same height. This needs no `undo`, and both chains pay for it alike.
    async makeBlock() {
      await node.forge(forgers, { transactions });
      await node.rollBack();
    },
  };
}
