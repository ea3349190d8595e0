/*
 * Runs nodes with their networks in one process and checks what they exchange with peers:
 * transactions, blocks, blobs and refusals. Some tests connect over WebSockets, others over linked
 * endpoints, whose delivery a test can control. The other side is a second `NodeNetwork`, or a
 * bare channel or endpoint whose messages the test writes itself. Tests prepare chains through
 * `FundedChain`, connect the two sides, and then poll with `vi.waitFor`, since messages travel in
 * the background. Spies on private members hold a download or a search at a chosen moment, so that
 * races happen in a fixed order.
 */
import { randomBytes } from 'node:crypto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, expect, it, vi } from 'vitest';
import { createKeypair, detachedSign } from '#chain-core/model/accounts/account-keys';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { ChainChannelMessage, channelMessages } from '#chain-core/network/messages';
import { linkedEndpoints } from '#chain-core/network/testing/linked-endpoints';
import { ChainChannel, type ChainChannelEndpoint } from '#chain-core/node';
import { DEVELOPMENT_SECRET } from '../../../tools/genesis/settings';
import { startNode } from '../chain-node';
import { firstBlockOf, fundedChain, FundedChain } from '../testing/funded-chain';
import { keepBlob, saveBlob } from '../testing/kept-blob';
import { listenForPeers } from '../testing/open-port';
import { ChainArchive } from './chain-archive';
import { NodeNetwork } from './node-network';
import { connectToPeer } from './websocket-connections';

const networks: NodeNetwork[] = [];
// `splice(0)` empties the shared list while handing over its networks, so each network is stopped
// once, even if its test failed, and the next test starts with an empty list.
afterEach(() => {
  for (const network of networks.splice(0)) network.stop();
});

/**
 * Every network starts from this same block. Without a common first block, two nodes would have no
 * chain to continue together.
 */
const genesis = await firstBlockOf('homeChain');
async function startNetwork(): Promise<NodeNetwork> {
  const network = new NodeNetwork(await startNode(genesis, 'homeChain'));
  networks.push(network);
  return network;
}
/**
 * Amounts are counted in units of which 10^8 make a coin, so `5n * coin` is 500000000. They are
 * bigints, and `String` turns them into the text that the fee field takes.
 */
const coin = 10n ** 8n;

it('exchanges transactions, blocks and a blob of 3 MiB, and drops a peer that forges answers', async () => {
  const [first, second] = [await startNetwork(), await startNetwork()];
  const chain = new FundedChain(first.node, ['alice']);
  const url = await listenForPeers((endpoint, address) => first.add(endpoint, address));
  await connectToPeer(url, (endpoint) => second.add(endpoint, 'first'));

  // The forger is a bare endpoint without a channel, so it can send any bytes. The listener still
  // adds it to the first network as a peer like the second node.
  let forger!: ChainChannelEndpoint;
  const farewell = vi.fn();
  await connectToPeer(url, (endpoint) => (forger = endpoint));
  forger.onClose(farewell);
  // Sends forged answers to requests that the first node may send to the second, before the true answers come.
  const forge = () => {
    // Request numbers 1 to 4 for two kinds of answer make eight messages a call. They carry no
    // content and reach the first node over the forger's own connection.
    for (const cmd of [ChannelCommand.QUERY_BLOCK_RETURN, ChannelCommand.READ_BLOB_RETURN]) {
      for (let req_id = 1; req_id < 5; req_id++) {
        forger.postMessage(
          new ChainChannelMessage({ version: 1, req_id, cmd, messageVersion: 2 }).getBytes(),
        );
      }
    }
  };
  forge();

  const content = randomBytes(3 * 1024 * 1024);
  const picture = await keepBlob(first.node, content);
  const transfer = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n * coin), {
    recipientId: chain.accounts.alice.address,
    remark: { picture },
    fee: String(100n * coin),
  });
  await first.send(transfer);
  const { blobSha256Reader: reader } = second.node.host;
  // The blob is checked right after this wait, without another one: a transaction may enter the
  // second pool only once the blobs that it names are there.
  await vi.waitFor(() => expect(second.node.pool.has(transfer.signature)).toBe(true), 30_000);
  // The picture is a URI, but the reader wants only the hash, which is the run of 64 characters in
  // it.
  const { descriptor, contentType } = (await reader.open(/\w{64}/.exec(picture)![0]))!;
  expect(contentType).toBe('image/png');
  expect(Buffer.compare(Buffer.from(await reader.read(descriptor, 0, content.length)), content)).toBe(0);

  forge();
  for (let block = 0; block < 5; block++) {
    const made = await first.node.forge(chain.forgers);
    await first.group.fastBroadcastBlock(made);
  }
  // Equal state hashes mean that the second node has applied all five blocks. Only then must both
  // pools be empty, because the transfer leaves a pool when a block contains it.
  await vi.waitFor(() => expect(second.node.stateHash()).toBe(first.node.stateHash()), 30_000);
  expect(first.node.pool.size + second.node.pool.size).toBe(0);

  const { senderId, signature, type } = transfer;
  // Searches in two steps: the index tells where the transaction is, and the download fetches it
  // from there. The query further down gets the same transaction in one step.
  const byPlace = await second.group.downloadTransactions(
    await second.group.indexTransactions({ signature }),
  );
  // `minHeight: 2` leaves out the first block, so that whatever the same sender did there cannot
  // add to the result.
  for (const found of [byPlace, await second.group.queryTransactions({ senderId, type, minHeight: 2 })]) {
    expect(found.map(({ transaction }) => transaction.signature)).toEqual([signature]);
  }
  const blockAt = (height: number) => first.node.blocks.byHeight(height)!.signature;
  // Each row pairs a query with the number of transactions it must find. Conditions add up: the
  // transfer's signature together with the signature of block 1 finds nothing, because the
  // transfer is in a later block. A block signature that nobody knows gives an empty list, not an
  // error.
  for (const [query, count] of [
    [{ blockSignature: blockAt(byPlace[0].height) }, 1],
    [{ blockSignature: blockAt(1), signature }, 0],
    [{ blockSignature: 'ab'.repeat(64) }, 0],
    [{ address: senderId, minHeight: 2 }, 1],
    [{ trusteeId: senderId, minHeight: 2 }, 0],
  ] as const)
    expect(await second.group.queryTransactions(query)).toHaveLength(count);
  expect(first.group.size).toBe(1);
  // Until the forger is told goodbye, `calls[0]` is undefined and reading it throws, which
  // `waitFor` takes as a reason to try again.
  await vi.waitFor(() => expect(farewell.mock.calls[0][0]).toContain('No more of this'));
});

it('announces transactions again to a peer that has missed them', async () => {
  const [first, second] = [await startNetwork(), await startNetwork()];
  const chain = new FundedChain(first.node, ['alice']);
  let isDeaf = false;
  // While `isDeaf` is true, `deliver` is never called and the message is lost for good. Otherwise
  // it arrives in a later turn of the event loop.
  const [near, far] = linkedEndpoints((deliver) => isDeaf || setImmediate(deliver));
  // Fakes only these two functions, before the networks meet, so that timers set from then on obey
  // the test. `setImmediate` stays real, or the endpoints would deliver nothing.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    first.add(near);
    second.add(far);
    const transfer = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n * coin), {
      recipientId: chain.accounts.alice.address,
    });
    isDeaf = true;
    await first.send(transfer);
    isDeaf = false;
    // The first announcement was lost, so the transfer can arrive only if the node speaks of it
    // again by itself. Five minutes pass at once here.
    vi.advanceTimersByTime(5 * 60_000);
    await vi.waitFor(() => expect(second.node.pool.has(transfer.signature)).toBe(true), 10_000);
  } finally {
    vi.useRealTimers();
  }
});

it('keeps its peers, even if it has only the first block to announce', async () => {
  const [first, second] = [await startNetwork(), await startNetwork()];
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  const channel = first.add(near);
  // `report` is not public, hence the cast. The spy sits on the second node's side, which is the
  // one that receives the announcement and could object to it.
  const fault = vi.spyOn(second.add(far) as unknown as { report(error: unknown): void }, 'report');
  first.tellOf(first.node.blocks.last);
  // The question follows the announcement on the same link, so its answer gives the second node
  // time to deal with the announcement before the spy is checked.
  await channel.getPeerInfo();
  expect(fault).not.toHaveBeenCalled();
});

it('asks a busy peer again for the last block that the peer has announced', async () => {
  const [first, second] = [await startNetwork(), await startNetwork()];
  const chain = new FundedChain(first.node, ['alice']);
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  const beBusy = () => {
    throw new Error('busy');
  };
  // Only the first two requests for a block fail. From the third on, the spy calls the real
  // method, so the second node succeeds if it keeps asking.
  vi.spyOn(first['archive'], 'block').mockImplementationOnce(beBusy).mockImplementationOnce(beBusy);
  const blocks = [await chain.forge(), await chain.forge()];
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    first.add(near);
    second.add(far);
    for (const block of blocks) first.tellOf(block);
    // Catches up within seconds, long before the peer's next reminder.
    await vi.waitFor(() => {
      // Each attempt moves the faked clock on by half a second, which lets pending retries run.
      // The height must go from 1 to 3, for the two blocks forged above.
      vi.advanceTimersByTime(500);
      expect(second.node.height).toBe(3);
    });
  } finally {
    vi.useRealTimers();
  }
});

it('searches once for a peer that asks a hundred times at once', async () => {
  const network = await startNetwork();
  const search = vi.spyOn(network.node.blocks, 'search');
  const url = await listenForPeers((endpoint, address) => network.add(endpoint, address));
  let peer!: ChainChannelEndpoint;
  await connectToPeer(url, (endpoint) => (peer = endpoint));
  const heard = vi.fn();
  // Counts only answers to searches, because the node may send this peer other messages, too, such
  // as announcements.
  peer.onMessage((bytes) => {
    if (ChainChannelMessage.decode(bytes).cmd === ChannelCommand.QUERY_TRANSACTION_RETURN) heard();
  });
  const { QueryTransactionArg } = channelMessages('homeChain');
  const binary = new QueryTransactionArg({ query: { minHeight: 1 }, sort: {} }).getBytes();
  const cmd = ChannelCommand.QUERY_TRANSACTION;
  // The hundred requests differ only in `req_id` and are sent without waiting for answers. Each
  // needs an answer of its own, but fewer than five searches may serve them all.
  for (let req_id = 1; req_id <= 100; req_id++)
    peer.postMessage(
      new ChainChannelMessage({ version: 1, req_id, cmd, binary, messageVersion: 2 }).getBytes(),
    );
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(100), 5000);
  expect(search.mock.calls.length).toBeLessThan(5);
});

it('refuses a search that takes too long, and keeps the peer', async () => {
  const network = await startNetwork();
  const [near, far] = linkedEndpoints();
  network.add(near);
  const peer = ChainChannel.create(network.node.core.moduleMap, far);
  peer.canQueryTransactions = true;
  const [record] = network.node.blocks.records(1, 0, 1);
  // This search yields the same record forever, so it cannot end by itself: an answer comes only
  // if the node gives up. The generator runs synchronously, so without a limit it would block the
  // whole process.
  vi.spyOn(network.node.blocks, 'search').mockImplementation(function* () {
    for (;;) yield { record, height: 1 };
  });
  // Asks a dozen times, because a single refusal would not show whether repeated ones add up until
  // the peer is dropped.
  for (let page = 0; page < 12; page++) {
    const { error } = await peer.queryTransactions({ minHeight: 1, range: 'x', limit: 10 });
    expect(error!.message).toContain('ask for less');
  }
  expect(peer.isClosed).toBe(false);
});

it('fetches no blobs for a transaction that its sender cannot pay for', async () => {
  const network = await startNetwork();
  const chain = new FundedChain(network.node, ['alice']);
  const [near, far] = linkedEndpoints();
  network.add(near);
  const peer = ChainChannel.create((await startNetwork()).node.core.moduleMap, far);
  const open = vi.fn();
  // The node would have to open the blob at this peer, as the made-up hash belongs to no blob that
  // it has. A call here therefore means that it began to fetch before it looked at the balance.
  peer.on('onOpenBlob', open);
  const transfer = await chain.create('alice', 'TRANSFER_ASSET', chain.coins(5n * coin), {
    recipientId: chain.accounts.genesis.address,
    remark: { picture: `blob+sha256+hex://${'ab'.repeat(32)}?size=5` },
    fee: String(100n * coin),
  });
  // A refusal comes as an ordinary answer with status 2 and a reason, so the promise resolves.
  // Status 1 means that the transaction was taken.
  const { newTrsStatus, refuseReason } = await peer.broadcastTransaction(transfer);
  expect([newTrsStatus, refuseReason]).toEqual([2, expect.stringContaining('not enough')]);
  expect(open).not.toHaveBeenCalled();
});

it('fetches at most 100 MB of blobs at once from a peer, or a single larger one', async () => {
  const network = await startNetwork();
  const { core } = (await startNetwork()).node;
  const chain = new FundedChain(network.node, ['alice']);
  const outcomes: Record<string, unknown> = {};
  // Sizes in MB, one list for each peer. In the first, 60 stays open, 35 fits (95) but fails and
  // gives its share back, 30 fits (90), and 20 would make 110 and is refused. In the second, 200
  // may run because it is alone, 1 must then wait, and 0 names no blob and is taken. The first
  // peer's 90 do not count against the second peer.
  for (const megabytes of [
    [60, 35, 30, 20],
    [200, 1, 0],
  ]) {
    const [near, far] = linkedEndpoints();
    network.add(near);
    const peer = ChainChannel.create(core.moduleMap, far);
    // The hash is the size padded with zeros to 64 digits, so `Number` gets the size back, for
    // example 60 from "00…060".
    peer.on('onOpenBlob', ({ hash }) => {
      if (Number(hash) === 35) throw new Error('not here');
      outcomes[Number(hash)] = 'fetched';
      // The promise never settles, so the download stays open and keeps its share of the limit for
      // the rest of the test.
      return new Promise<never>(() => {});
    });
    for (const size of megabytes) {
      const picture = `blob+sha256+hex://${String(size).padStart(64, '0')}?size=${size * 1e6}`;
      const payment = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(coin), {
        recipientId: chain.accounts.alice.address,
        remark: size ? { picture } : {},
        fee: String(10_000n * coin),
      });
      // Not awaited, since a payment whose blob never comes may get no answer. Its outcome is then
      // the 'fetched' that the handler above has noted.
      peer.broadcastTransaction(payment).then(
        ({ newTrsStatus, refuseReason }) => (outcomes[size] = newTrsStatus === 1 ? 'taken' : refuseReason),
        () => undefined,
      );
      // Waits for each outcome before the next payment goes out, because the results depend on the
      // order in which downloads start.
      await vi.waitFor(() => expect(outcomes).toHaveProperty(String(size)));
    }
  }
  expect(outcomes).toEqual({
    60: 'fetched',
    35: 'not here',
    30: 'fetched',
    20: 'Finish the other blobs first',
    0: 'taken',
    200: 'fetched',
    1: 'Finish the other blobs first',
  });
});

it('downloads a picture once for several payments that name it, and again after a failure', async () => {
  const [network, other] = [await startNetwork(), await startNetwork()];
  const chain = new FundedChain(other.node, ['alice']);
  const picture = await keepBlob(other.node, randomBytes(10));
  // Different amounts make three separate transactions. The second writes the hash in capitals,
  // which must still count as the same picture.
  const payments = await Promise.all(
    [1n, 2n, 3n].map((coins) =>
      chain.create('genesis', 'TRANSFER_ASSET', chain.coins(coins * coin), {
        recipientId: chain.accounts.alice.address,
        remark: { picture: coins === 2n ? picture.replace(/\w{64}/, (hash) => hash.toUpperCase()) : picture },
        fee: String(100n * coin),
      }),
    ),
  );
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  const [channel, peer] = [network.add(near), other.add(far)];
  // Holds the first download until 30 bytes are noted for this channel, which is 3 payments times
  // 10 bytes. All three are then waiting for the same download when it fails, so all three get its
  // error.
  const open = vi.spyOn(channel, 'openBlob').mockImplementationOnce(async () => {
    await vi.waitFor(() => expect(network['fetching'].get(channel)).toBe(30));
    throw new Error('not now');
  });
  const offer = async () => {
    const answers = await Promise.all(payments.map((payment) => peer.broadcastTransaction(payment)));
    return answers.map(({ refuseReason }) => refuseReason);
  };
  expect(await offer()).toEqual(Array(3).fill('not now'));
  expect(await offer()).toEqual(Array(3).fill(''));
  // One call failed for the first offer and one succeeded for the second. A call for each payment
  // would make six.
  expect(open).toHaveBeenCalledTimes(2);
});

it.each([
  ['finds no room on the disk', 2e8],
  ['stalls after the picture has come from elsewhere', Infinity],
])('accepts a block at once, even if the download of the same picture for a payment %s', async (_, room) => {
  const [network, other] = [await startNetwork(), await startNetwork()];
  const chain = new FundedChain(other.node, ['alice']);
  const content = randomBytes(10);
  const remark = { picture: await keepBlob(other.node, content) };
  const pay = (amount: bigint) =>
    chain.create('genesis', 'TRANSFER_ASSET', chain.coins(amount), {
      recipientId: chain.accounts.alice.address,
      remark,
    });
  vi.spyOn(network.node['store'], 'room', 'get').mockReturnValue(room);
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  const [channel, peer] = [network.add(near), other.add(far)];
  const [download, openBlob] = [vi.spyOn(channel, 'downloadBlob'), channel.openBlob.bind(channel)];
  // The payment's download waits here until the channel is asked for a second one. Then it either
  // hangs forever or goes on to the real download, depending on the case.
  const open = vi.spyOn(channel, 'openBlob').mockImplementationOnce(async (blob) => {
    await vi.waitFor(() => expect(download).toHaveBeenCalledTimes(2), 10_000);
    return room === Infinity ? new Promise<never>(() => {}) : openBlob(blob);
  });
  // The answer to this payment does not matter and may be an error, so the test neither awaits it
  // nor lets a rejection go unhandled.
  peer.broadcastTransaction(await pay(1n)).catch(() => undefined);
  await vi.waitFor(() => expect(open).toHaveBeenCalled());
  if (room === Infinity) await keepBlob(network.node, content);
  other.tellOf(await chain.forge(await pay(2n)));
  // Three seconds are less than the ten that the held download may wait, so the block cannot pass
  // merely because that download has timed out.
  await vi.waitFor(() => expect(network.node.height).toBe(2), 3000);
});

it.each(['a waiting payment', 'a block'])(
  'deletes the blobs of a payment whose coins are spent meanwhile, except one that %s names, too',
  async (namedBy) => {
    const [network, other] = [await startNetwork(), await startNetwork()];
    const chain = new FundedChain(other.node, ['alice']);
    const pay = (sender: 'genesis' | 'alice', coins: bigint, remark = {}) =>
      chain.create(sender, 'TRANSFER_ASSET', chain.coins(coins * coin), {
        recipientId: chain.accounts[sender === 'alice' ? 'genesis' : 'alice'].address,
        remark,
        fee: String(100n * coin),
      });
    // Both nodes now have block 2, in which alice gets 1000 coins.
    await network.node.replay(await chain.forge(await pay('genesis', 1000n)));

    const [shared, lonely] = [randomBytes(10), randomBytes(20)];
    const [first, second] = [await keepBlob(other.node, shared), await keepBlob(other.node, lonely)];
    const payment = await pay('alice', 800n, { first, second });
    // Alice can pay 800 and a fee of 100 from her 1000 coins, but not also 700 and another 100,
    // which would make 1700. The other payment, from genesis, names the shared blob.
    const others = [await pay('genesis', 1n, { first }), await pay('alice', 700n)];
    const { blobSha256Reader: reader } = other.node.host;
    const read = reader.read.bind(reader);
    vi.spyOn(reader, 'read').mockImplementation(async (descriptor, start, end) => {
      // Only the lonely blob ends at byte 20, as the shared one has 10 bytes. The competing
      // payments thus arrive while the last check of the balance is still to come, either straight
      // in the receiving node's pool or through block 3.
      if (end === lonely.length) {
        const { node } = namedBy === 'a block' ? other : network;
        for (const transaction of others) await node.accept(transaction);
        if (node === other.node) {
          other.tellOf(await chain.forge());
          await vi.waitFor(() => expect(network.node.height).toBe(3));
        }
      }
      return read(descriptor, start, end);
    });
    const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
    network.add(near);
    const { refuseReason } = await other.add(far).broadcastTransaction(payment);
    expect(refuseReason).toContain('not enough');
    const isHere = (blob: string) => network.node.host.blobSha256Reader.has(/\w{64}/.exec(blob)![0]);
    // The shared blob stays because the payment from genesis needs it. The lonely one was named
    // only by the refused payment.
    expect([isHere(first), isHere(second)]).toEqual([true, false]);
  },
);

it.each([
  'a wrong next block',
  'a right next block',
  'a wrong run of blocks',
  'a right run of blocks',
  'a wrong fork',
  'a right fork',
])('fetches the blobs of %s even on an almost full disk, and keeps only needed ones', async (kind) => {
  const [network, other] = [await startNetwork(), await startNetwork()];
  /** Makes a block with a payment that fits into no other block. */
  const forge = async ({ node }: NodeNetwork, isRight = true, picture?: string) => {
    const chain = new FundedChain(node, ['alice']);
    const payment = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(coin), {
      recipientId: chain.accounts.alice.address,
      effectiveBlockHeight: node.height + 1,
      remark: picture ? { picture } : {},
    });
    const block = await chain.forge(payment);
    if (isRight) return;
    // The owner of the slot lies.
    const owner = node.core.blockHelper.addressOf(block.generatorPublicKeyBuffer);
    // The wrong reward is signed again with the key of the slot's owner, so signature and forger
    // are right. The fault shows only when a node works through the block, after it has fetched
    // the blobs.
    const wrong = block.with({ reward: '1' });
    wrong.signatureBuffer = detachedSign(
      wrong.getBytes(true, true, true),
      chain.forgers.get(owner)!.secretKey,
    );
    // Takes back the right block that `chain.forge` has added, and puts the wrong one in its
    // place, so that this node offers it to its peer.
    await node.rollBack();
    await node.applyBlock(wrong);
  };
  const isRight = kind.includes('right');
  const isFork = kind.includes('fork');
  // The first block names the picture. It is the wrong one for a next block or a run, but in a
  // wrong fork it is right and the second block is wrong, so the fault comes after a good block.
  await forge(other, isRight || isFork, await keepBlob(other.node, randomBytes(10)));
  if (!kind.includes('next')) await forge(other, isRight || !isFork);
  // The fork must beat a chain that is not empty: one own block, whose picture of 5 bytes is
  // needed only as long as that block stays.
  if (isFork) await forge(network, true, await saveBlob(network.node, randomBytes(5)));
  const store = network.node['store'];
  vi.spyOn(store, 'room', 'get').mockReturnValue(2e8);

  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  const dropped = vi.fn();
  network.add(near).onClose(dropped);
  other.add(far);
  // A right chain ends in equal states. For a wrong one, the peer must be dropped exactly once,
  // with the reward as the reason.
  await vi.waitFor(() => {
    if (isRight) expect(network.node.stateHash()).toBe(other.node.stateHash());
    else expect(dropped.mock.calls).toEqual([[expect.stringContaining('blockReward 1')]]);
  }, 10_000);
  // A right chain leaves its picture of 10 bytes, even where it replaces the own block and its 5
  // bytes. After a wrong fork the own block is back and keeps its 5 bytes. Otherwise nothing is
  // left.
  const needed = isRight ? [{ size: 10 }] : isFork ? [{ size: 5 }] : [];
  vi.useFakeTimers({ toFake: ['performance'] });
  try {
    // Blobs that are not needed stay for ten minutes, in case a block with them comes again.
    await vi.waitFor(async () => {
      vi.advanceTimersByTime(11 * 60_000);
      // Uses no blobs at all. It is called after 11 faked minutes only to give the store an
      // occasion to delete what has outlived its ten minutes.
      await network.node.blobs.use([], async () => {}, true);
      expect(store.all('SELECT size FROM node_blob')).toEqual(needed);
    });
  } finally {
    vi.useRealTimers();
  }
});

it('fetches the pictures of a better chain once, though it makes a block of its own meanwhile', async () => {
  const [network, other] = [await startNetwork(), await startNetwork()];
  const [own, better] = [network, other].map(({ node }) => new FundedChain(node, ['alice']));
  await own.forge();
  const payment = await better.create('genesis', 'TRANSFER_ASSET', better.coins(coin), {
    recipientId: better.accounts.alice.address,
    remark: { picture: await keepBlob(other.node, randomBytes(10)) },
  });
  await better.forge(payment);
  while (other.node.height < 5) await better.forge();
  const { blobSha256Reader: reader } = other.node.host;
  const read = reader.read.bind(reader);
  // Each time the better node reads the picture, the other node first forges a block of its own.
  // Its chain has then changed by the time the picture arrives, from height 2 to 3, but stays
  // below 5.
  const give = vi.spyOn(reader, 'read').mockImplementation(async (...range) => {
    await own.forge();
    return read(...range);
  });
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  network.add(near);
  other.add(far);
  await vi.waitFor(() => {
    // Announces the last block again at each attempt, so that the node gets another chance if its
    // first try was upset by its own new block.
    other.tellOf(other.node.blocks.last);
    expect(network.node.stateHash()).toBe(other.node.stateHash());
  }, 10_000);
  // A second try must use the picture that the first has already fetched.
  expect(give).toHaveBeenCalledTimes(1);
});

it.each([
  ['longer', 2, 4],
  ['as long', 1, 3],
  ['shorter', 0, 3],
])(
  'keeps its own chain, unless that is still shorter once the fork is found: %s',
  async (length, made, height) => {
    const [network, other] = [await startNetwork(), await startNode(genesis, 'homeChain')];
    const [own, better] = [network.node, other].map((node) => new FundedChain(node, ['alice']));
    await own.forge();
    const payment = { recipientId: better.accounts.alice.address };
    await better.forge(await better.create('genesis', 'TRANSFER_ASSET', better.coins(coin), payment));
    const last = await better.forge();
    const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
    network.add(near);
    const peer = ChainChannel.create(other.core.moduleMap, far);
    const archive = new ChainArchive(other);
    peer.on('onQueryBlockBinary', async (request) => {
      // Questions by height are held until the asking node has reached height 2 + `made`, that is
      // 4, 3 or 2 against the 3 of the better chain. Its own chain thus grows while it looks for
      // the fork. Questions without a height are answered at once.
      if (request.query.height) while (network.node.height < 2 + made) await own.forge();
      return archive.block(request);
    });
    peer.on('onDownloadTransaction', ({ tIndexes }) => ({ transactions: archive.recordsAt(tIndexes) }));
    const compare = vi.spyOn(network['follower'] as unknown as { compare(): unknown }, 'compare');
    await peer.broadcastBlock(last);
    // Where the node keeps its chain, nothing visible changes, so the test waits until the first
    // `compare` has ended in either way. Checking the height sooner would prove nothing.
    await vi.waitFor(() => expect(compare.mock.settledResults[0]?.type).toMatch(/fulfilled|rejected/));
    expect(network.node.height).toBe(height);
    expect(network.node.stateHash() === other.stateHash()).toBe(length === 'shorter');
  },
);

it('skips the slots of forgers with a pay password, whose blocks no peer would accept', async () => {
  const names = Array.from({ length: 8 }, (_, i) => `${DEVELOPMENT_SECRET} ${i + 1}`);
  const chain = await fundedChain('homeChain', { names });
  const { node, forgers } = chain;
  const network = new NodeNetwork(node);
  networks.push(network);
  const forge = async () => {
    // Calls the private method with a chosen time instead of waiting for a real slot. The slot
    // number grows with the height, so a later call gets a later slot.
    await network['forgeAt'](node.core.time.getTimestampBySlotNumber(1000 + node.height), forgers);
    return node.height;
  };
  expect(await forge()).toBe(3);
  const record = { publicKey: bytesToHex(createKeypair('pay').publicKey) };
  // Block 4 gives all eight accounts a pay password. The next call must then add nothing, so the
  // height stays at 4, whereas the first call made block 3.
  await chain.forge(...(await Promise.all(names.map((name) => chain.create(name, 'SIGNATURE', record)))));
  expect(await forge()).toBe(4);
});
