import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { startNode } from '../node/chain-node';
import { firstBlockOf, fundedChain } from '../node/testing/funded-chain';
import { Store } from '../store';
import { forgersOf } from './internal-network';
import { NodeLedger } from './node-ledger';

test('a chain goes on when others are elected, or a forger has a pay secret, and other nodes take its blocks', async () => {
  const forger = `${DEVELOPMENT_SECRET} 1`;
  const chain = await fundedChain('general', { names: ['alice', forger] });
  const { node } = chain;
  const { address } = chain.accounts.alice;
  const other = await startNode(await firstBlockOf('general'), 'general');
  await other.replay(node.blocks.last);
  const ledger = new NodeLedger('chain', '', node, forgersOf(node), new Store(), () => undefined);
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
  // Nobody is elected twice in a row.
  const elected = [24, 28].flatMap(
    (height) => node.blocks.byHeight(height)!.asset.roundLastAsset!.nextRoundDelegates,
  );
  expect(elected.map((delegate) => delegate.address)).toContain(address);
});
