/*
 * Checks what a node does when a peer announces blocks and then withholds them, invents blocks or
 * offers data that does not belong to them, and when the node's own disk fails. Where a stranger
 * is needed, two endpoints are linked in memory: a `NodeNetwork` holds one, and the test answers
 * by hand through a `ChainChannel` on the other. The chain made at the top is the node under test
 * or the source of real blocks. Tests that forge further blocks start chains of their own.
 */
import { randomBytes } from 'node:crypto';
import { beforeEach, expect, it, vi } from 'vitest';
import { createKeypair, detachedSign } from '#chain-core/model/accounts/account-keys';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import { linkedEndpoints } from '#chain-core/network/testing/linked-endpoints';
import { ChainChannel } from '#chain-core/node';
import { startNode } from '../chain-node';
import { firstBlockOf, FundedChain } from '../testing/funded-chain';
import { keepBlob } from '../testing/kept-blob';
import { NodeNetwork } from './node-network';

const startChain = async () =>
  new FundedChain(await startNode(await firstBlockOf('homeChain'), 'homeChain'), ['alice']);
/** Several tests share this chain, so they must not change it. */
const chain = await startChain();
const { node } = chain;
for (let block = 0; block < 5; block++) await chain.forge();
const own = node.blocks.byHeight(node.height)!;
const keypair = createKeypair('stranger');

/** Makes a block that is signed by a stranger, out of turn. */
function inventBlock(previous: BlockModel, seconds = node.config.forgeInterval): BlockModel {
  // `previous` must be signed already, because its signature links the new block to it. Nested
  // calls thus make a connected chain. The header claims five transactions, so that a node that
  // goes on with the block has something to ask for.
  const block = previous.with({
    height: previous.height + 1,
    timestamp: previous.timestamp + seconds,
    previousBlockSignature: previous.signature,
    generatorPublicKeyBuffer: keypair.publicKey,
    transactionInfo: previous.transactionInfo.with({
      numberOfTransactions: 5,
      offset: 5,
      payloadLength: 1e8,
    }),
  });
  block.signatureBuffer = detachedSign(block.getBytes(true, true, true), keypair.secretKey);
  return block;
}

/** Connects a peer that has the whole chain, but announces other blocks. */
function meetStranger(blocks: readonly BlockModel[], network = new NodeNetwork(node)) {
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  const dropped = vi.fn();
  network.add(near, 'stranger').onClose(dropped);
  const stranger = ChainChannel.create(node.core.moduleMap, far);
  const askedFor = vi.fn();
  stranger.on('onDownloadTransaction', askedFor);
  stranger.on('onQueryBlock', ({ query: { height, signature } }) => {
    const block =
      blocks.find((block) => block.height === height || block.signature === signature) ??
      node.blocks.byHeight(height);
    // Never settles, which is silence and not the answer that there is no such block. If `blocks`
    // has only a block three above the last real one, a query for either height between them ends
    // here.
    return block ? { block } : new Promise(() => {});
  });
  return { stranger, network, dropped, askedFor, announce: () => stranger.broadcastBlock(blocks.at(-1)!) };
}

const rollBack = vi.spyOn(node.steps, 'rollBack');
// `mockClear` returns the spy, and Vitest would call a function returned from this hook as a
// cleanup. `void` prevents that.
beforeEach(() => void rollBack.mockClear());

it('a stranger who announces blocks and sends none does not keep the node from forging', async () => {
  const far = inventBlock(inventBlock(inventBlock(own)));
  const { network, announce } = meetStranger([far]);
  await announce();
  // Waits until the download has begun, as the next check would prove nothing before that.
  await vi.waitFor(() => expect(network['follower']['download']).toBeDefined());
  expect(network['follower'].isCatchingUp).toBe(false);
  network.stop();
});

it('a stranger who announces blocks that do not exist is asked again for one of them, not for all', async () => {
  const network = new NodeNetwork(node);
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  network.add(near, 'stranger');
  const stranger = ChainChannel.create(node.core.moduleMap, far);
  const ask = vi.fn(() => ({}));
  stranger.on('onQueryBlock', ask);
  // `setImmediate` stays real, because the linked endpoints deliver their messages with it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    for (let count = 1; count <= 20; count++) {
      await stranger.broadcastBlock(own.with({ height: 100, signatureBuffer: randomBytes(64) }));
      await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(count));
      await new Promise(setImmediate);
    }
    // With a timer for each block that could not be fetched, twenty would be waiting here.
    expect(vi.getTimerCount()).toBeLessThan(5);
  } finally {
    vi.useRealTimers();
  }
  network.stop();
});

it('a node that is behind gets its blocks from others while a stranger is silent', async () => {
  const behind = new NodeNetwork((await startChain()).node);
  const { announce } = meetStranger([inventBlock(inventBlock(inventBlock(own)))], behind);
  await announce();
  // The friend joins only after this, so the download has begun while the stranger is the only
  // peer.
  await vi.waitFor(() => expect(behind['follower']['download']).toBeDefined());
  const ahead = new NodeNetwork(node);
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  behind.add(near, 'friend');
  ahead.add(far, 'behind');
  await vi.waitFor(() => expect(behind.node.height).toBe(node.height), 20_000);
  for (const network of [behind, ahead]) network.stop();
});

// The first case continues the chain by two blocks. The second makes a rival of the last block:
// same height and predecessor, but a timestamp only one second after that predecessor. The lists
// are functions, so each is built when its test runs.
it.each([
  ['after the last one', () => [inventBlock(own), inventBlock(inventBlock(own))]],
  ['that look better than the last one', () => [inventBlock(node.blocks.byHeight(own.height - 1)!, 1)]],
])('a stranger who invents blocks %s is dropped before the node acts on them', async (_, blocks) => {
  const { dropped, askedFor, announce } = meetStranger(blocks());
  // Not awaited, and failures are ignored: the node may close the connection before the
  // announcement is answered.
  announce().catch(() => undefined);
  await vi.waitFor(() => expect(dropped).toHaveBeenCalled());
  expect(dropped.mock.calls[0][0]).toContain('No more of this');
  expect(askedFor).not.toHaveBeenCalled();
  expect(rollBack).not.toHaveBeenCalled();
});

it.each(['of transactions that are not in the block', 'that the header does not announce'])(
  'fetches no blobs %s',
  async (which) => {
    const [behind, chain] = [new NodeNetwork((await startChain()).node), await startChain()];
    const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
    behind.add(near, 'stranger');
    const stranger = ChainChannel.create(chain.node.core.moduleMap, far);
    const recipientId = chain.accounts.alice.address;
    const transfer = (remark: object) =>
      chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n), { recipientId, remark });
    await chain.forge();
    const picture = await keepBlob(chain.node, randomBytes(5));
    const isInBlock = which.includes('header');
    // In the header case, the block really contains the transfer with the picture. In the other,
    // it contains a plain text transfer, and the stranger later hands out a different one with the
    // picture.
    const made = await chain.forge(await transfer(isInBlock ? { picture } : { text: ' '.repeat(200) }));
    const [record] = made.transactions;
    const transaction = isInBlock ? record.transaction : await transfer({ picture });
    const block = made.with({ transactionInfo: made.transactionInfo.with({ blobSizeLong: 0n }) });
    // The changed header needs a new signature. It is made with the key of the block's own forger,
    // so that the signature gives no reason to refuse the block.
    const forger = chain.forgers.get(node.core.blockHelper.addressOf(block.generatorPublicKeyBuffer))!;
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), forger.secretKey);
    const give = vi.fn(() => ({ transactions: [record.with({ transaction })] }));
    const openBlob = vi.fn();
    stranger.on('onDownloadTransaction', give);
    stranger.on('onOpenBlob', openBlob);
    const earlier = [1, 2].map((height) => chain.node.blocks.byHeight(height)!);
    // Height 1 gives `earlier[0]` and height 2 gives `earlier[1]`. Any other height, or a query
    // without one, gives the prepared block.
    stranger.on('onQueryBlock', ({ query }) => ({ block: earlier[query.height - 1] ?? block }));
    await stranger.broadcastBlock(block);
    // One request would not be enough: `give` is called before its answer reaches the node, so a
    // request for the blob could still follow.
    await vi.waitFor(() => expect(give).toHaveBeenCalledTimes(3));
    expect(openBlob).not.toHaveBeenCalled();
    behind.stop();
  },
);

it.each(['disk is full', 'no room for this blob'])(
  'a node whose own disk fails keeps its peers, and logs the reason: %s',
  async (trouble) => {
    const tell = vi.spyOn(console, 'error').mockReturnValue();
    const [chain, other] = [await startChain(), await startChain()];
    const [behind, ahead] = [new NodeNetwork(other.node), new NodeNetwork(chain.node)];
    const payment = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(6n), {
      recipientId: chain.accounts.alice.address,
      remark: { picture: await keepBlob(chain.node, randomBytes(10)) },
    });
    await chain.forge(payment);
    const last = await chain.forge();
    const failure = Object.assign(new Error('database or disk is full'), { code: 'ERR_SQLITE_ERROR' });
    // `trouble` names the test, selects the fault and is the text expected in the log. The error
    // thrown here contains "disk is full", too.
    const fault =
      trouble === 'disk is full'
        ? vi.spyOn(other.node.blocks, 'save').mockImplementation(() => {
            throw failure;
          })
        : vi.spyOn(other.node['store'], 'room', 'get').mockReturnValue(0);
    const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
    behind.add(near, 'friend');
    ahead.add(far, 'other');
    await vi.waitFor(() => expect(tell).toHaveBeenCalled(), 10_000);
    fault.mockRestore();
    // The fault is gone now. Each attempt announces the last block again, until the node has
    // caught up.
    await vi.waitFor(async () => {
      ahead.tellOf(last);
      await new Promise(setImmediate);
      expect(other.node.height).toBe(last.height);
    }, 10_000);
    expect(behind.group.size).toBe(1);
    // Exactly one line may be logged, however often the node tried in the meantime.
    expect(tell.mock.calls).toEqual([[expect.stringContaining(trouble)]]);
    tell.mockRestore();
    for (const network of [behind, ahead]) network.stop();
  },
);
