/*
 * Connects real websocket peers to a running test operator and its RAVELIN chain. One test breaks
 * a connection before the peer was admitted; the other runs a second node with a store of its own
 * and compares its height and balances with the operator's chain. Both use the same operator.
 */
import { connect } from 'node:net';
import { expect, test, vi } from 'vitest';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { internalAccount } from '../testing/test-client';
import { TestOperator } from '../testing/test-operator';
import { startNode } from '../node/chain-node';
import { NodeNetwork } from '../node/network/node-network';
import { connectToPeer } from '../node/network/websocket-connections';
import { Store } from '../store';
import { firstBlock } from './internal-network';

const operator = new TestOperator();

test('a node that is gone before it was let in takes nobody with it', async () => {
  // The first peer waits until the code for peers is loaded.
  const admit = vi.spyOn(operator.chain('RAVELIN').peers!, 'admit');
  // Replaces `admit` for one call and holds the visitor there until its socket closes, so the
  // break surely falls into the wait.
  const gone = new Promise((resolve) =>
    admit.mockImplementationOnce(async (_, socket) => void socket.on('close', resolve)),
  );
  const visitor = connect(operator.port, 'localhost');
  visitor.write(
    'GET /operator/peers/RAVELIN HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\n\r\n',
  );
  await vi.waitFor(() => expect(admit).toHaveBeenCalled());
  // A reset, unlike a normal end, can show up as an error on the other side, and in Node an error
  // event without a listener ends the process.
  visitor.resetAndDestroy();
  await gone;
});

test('another node joins the running chain, judges it for itself, and catches up after a stop', async () => {
  const chain = operator.chain('RAVELIN');
  const [sender, friend] = await Promise.all(
    ['joined', 'friend'].map((name) => internalAccount(CHAIN_NAME.Ravelin, name)),
  );
  const [{ asset }] = chain.coins;
  await chain.send(sender.address, { asset, amount: 10n ** 10n });
  // Each payment gets a block of its own, so the height grows by one with each call.
  const pay = async (amount: string) => {
    await chain.broadcast(await sender.transfer(friend.address, amount), Date.now());
    await chain.ledger.forge(Date.now());
  };

  const store = new Store();
  /** Starts the same node again: all that it keeps is in its store. */
  const join = async () => {
    const node = await startNode(await firstBlock(CHAIN_NAME.Ravelin, 'dev'), 'homeChain', store);
    const network = new NodeNetwork(node);
    await connectToPeer(`ws://localhost:${operator.port}/operator/peers/RAVELIN`, (endpoint) =>
      network.add(endpoint, 'operator'),
    );
    // Blocks arrive in their own time, so the comparison is repeated until it holds, for at most
    // 30 seconds.
    const expectSame = () =>
      vi.waitFor(() => {
        expect(node.height).toBe(chain.ledger.lastBlock.height);
        for (const { address } of [sender, friend])
          expect(node.account(address).assets.get(asset)).toBe(chain.ledger.balance(address, asset));
      }, 30_000);
    return { network, expectSame };
  };

  // This block exists before the node joins, so the node has to fetch it; the next one comes while
  // it is connected.
  await pay('5');
  const first = await join();
  await first.expectSame();
  await pay('6');
  await first.expectSame();
  first.network.stop();
  // Two blocks are made while the node is away. It starts again from the same store and has to
  // fetch both.
  await pay('7');
  await pay('8');
  const second = await join();
  await second.expectSame();
  second.network.stop();
});
