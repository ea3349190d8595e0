/*
 * Tests the ledger together with working nodes and funded accounts. The first test makes blocks on
 * one node and replays each on a second, while an outsider gathers votes. The second moves the
 * clock forward and back, and checks that `refresh` makes a block both times.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { startNode, type ChainNode } from '../node/chain-node';
import { firstBlockOf, fundedChain } from '../node/testing/funded-chain';
import { forgersOf } from './internal-network';
import { NodeLedger } from './node-ledger';

/**
 * Casts no votes for the operator's forgers, unlike the ledger in `larkspireChain`. That lets
 * alice win a round with her own votes.
 */
const ledgerOf = (node: ChainNode) =>
  new NodeLedger('', node, (transactions) => node.forge(forgersOf(node), { transactions }));

test('nodes still make and accept blocks after a stranger is elected and a forger sets a pay password', async () => {
  // The secret of the first account in `forgersOf`, so the pay password below is set on an account
  // that forges.
  const forger = `${DEVELOPMENT_SECRET} 1`;
  const chain = await fundedChain('general', { names: ['alice', forger] });
  const { node } = chain;
  const { address } = chain.accounts.alice;
  const other = await startNode(await firstBlockOf('general'), 'general');
  // Brings the second node level with the first, because `pass` then hands it just one block at a
  // time.
  await other.replay(node.blocks.last);
  const ledger = ledgerOf(node);
  const pass = async (...args: Parameters<typeof chain.create>) => {
    await node.accept(await chain.create(...args));
    await ledger.forge();
    await other.replay(node.blocks.last);
  };
  const toForger = { recipientId: chain.accounts[forger].address };
  await pass(forger, 'SIGNATURE', { publicKey: bytesToHex(createKeypair('pay').publicKey) });
  while (node.height < 5) await pass('alice', 'TRANSFER_ASSET', chain.coins(1n), toForger);
  await pass('alice', 'DELEGATE');
  await pass('alice', 'ACCEPT_VOTE');
  while (node.height < 30) await pass('alice', 'VOTE', { equity: '1000' }, { recipientId: address });
  // The chain never elects the same account twice in a row, so look at two rounds.
  const elected = [24, 28].flatMap(
    (height) => node.blocks.byHeight(height)!.asset.roundLastAsset!.nextRoundDelegates,
  );
  expect(elected.map((delegate) => delegate.address)).toContain(address);
});

test('a refresh makes a block with the waiting payments, also after the clock was changed', async () => {
  // Fakes only the date. Real timers keep running, so asynchronous work in the node can still
  // finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const chain = await fundedChain('homeChain');
  const { node, accounts } = chain;
  const ledger = ledgerOf(node);
  const minute = 60_000;
  // The last block is younger than a minute, so this call makes none and the height stays 2.
  await ledger.refresh(minute);
  expect(node.height).toBe(2);
  // Two minutes forward exceed the limit of one minute. An hour back gives a negative age, which
  // also calls for a block.
  for (const passed of [2 * minute, -60 * minute]) {
    const payment = await chain.create('alice', 'TRANSFER_ASSET', chain.coins(BigInt(node.height)), {
      recipientId: accounts.bob.address,
      effectiveBlockHeight: node.height + 1,
    });
    await node.accept(payment);
    vi.setSystemTime(Date.now() + passed);
    await ledger.refresh(minute);
    expect(node.blocks.last.transactions[0].transaction.signature).toBe(payment.signature);
    expect(ledger.lastBlock.time).toBe(Date.now());
  }
});
