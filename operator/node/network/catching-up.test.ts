/*
 * Tests how a node takes over blocks from its peers, and what it does when they lie, vanish, send
 * slowly or stay silent. Four of the five tests first forge the chains, then wrap the nodes in
 * `NodeNetwork`s and join these by linked endpoints, whose callback decides when a message
 * arrives. After that they wait for a height or a report, as the networks do the fetching by
 * themselves. The other test drives `BlockDownload` directly, with mock peers and a fake clock.
 */
import { randomBytes } from 'node:crypto';
import { expect, it, vi } from 'vitest';
import { createKeypair, detachedSign } from '#chain-core/model/accounts/account-keys';
import { channelMessages, ChannelResponseStatus } from '#chain-core/network/messages';
import { linkedEndpoints } from '#chain-core/network/testing/linked-endpoints';
import { sleep } from '#toolkit/deferred';
import { startNode } from '../chain-node';
import { firstBlockOf, FundedChain } from '../testing/funded-chain';
import { keepBlob } from '../testing/kept-blob';
import { BlockDownload } from './block-download';
import type { ChainArchive } from './chain-archive';
import { NodeNetwork } from './node-network';

/** Set SYNC_BLOCKS=10000 to test with a long chain. */
const { SYNC_BLOCKS } = process.env;
/**
 * Should be a multiple of 8, because the mortal peer closes when its count of answers equals
 * `BLOCKS / 8`: the 25th of 200. A fraction would never be equal, and that peer would live on.
 */
const BLOCKS = Number(SYNC_BLOCKS ?? 200);

it(
  `fetches ${BLOCKS} blocks from four peers, of which one disconnects and one lies`,
  async () => {
    const genesis = await firstBlockOf('homeChain');
    const chain = new FundedChain(await startNode(genesis, 'homeChain'), ['alice']);
    const { node, accounts } = chain;
    while (node.height < BLOCKS) {
      const transfer = () =>
        chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n), { recipientId: accounts.alice.address });
      // The chain starts at height 1, so blocks 4, 7, 10 and so on hold a transfer, and the others
      // are empty.
      await chain.forge(...(node.height % 3 ? [] : [await transfer()]));
    }

    // Replays the same blocks without a network, as a measure for the time that the download
    // takes.
    const alone = await startNode(genesis, 'homeChain');
    let start = performance.now();
    while (alone.height < BLOCKS) await alone.replay(node.blocks.byHeight(alone.height + 1)!);
    const replayed = performance.now() - start;

    const newcomer = new NodeNetwork(await startNode(genesis, 'homeChain'));
    const dropped = vi.fn();
    for (const name of ['first', 'second', 'mortal', 'liar']) {
      const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
      const network = new NodeNetwork(node);
      // Taken before the spy replaces the method. Otherwise the mock would call itself without
      // end.
      const { block: answer } = network['archive'];
      let answers = 0;
      vi.spyOn(network['archive'], 'block').mockImplementation(function (this: ChainArchive, request) {
        answers++;
        if (name === 'mortal' && answers === BLOCKS / 8) near.close('dead');
        // The first 20 answers are honest, so the liar takes part in the download before its
        // forged blocks begin.
        return name === 'liar' && answers > 20 ? forge(request.query.height) : answer.call(this, request);
      });
      network.add(far, 'newcomer');
      newcomer.add(near, name).onClose((reason) => dropped(name, reason));
    }
    // Set in time for `forge`, although the mocks above already refer to it: the loop has no
    // `await`, and messages arrive only through `setImmediate`.
    const liar = createKeypair('liar');
    function forge(height: number): Uint8Array {
      const block = node.blocks.byHeight(height)!.with({ generatorPublicKeyBuffer: liar.publicKey });
      // Signs again with the key that the block now names, so that the signature belongs to the
      // changed contents.
      block.signatureBuffer = detachedSign(block.getBytes(true, true, true), liar.secretKey);
      const { QueryBlockReturn } = channelMessages('homeChain');
      return new QueryBlockReturn({ status: ChannelResponseStatus.success, someBlock: { block } }).getBytes();
    }

    start = performance.now();
    await vi.waitFor(() => expect(newcomer.node.height).toBe(BLOCKS), 600_000);
    const taken = performance.now() - start;
    if (SYNC_BLOCKS)
      console.log(
        `${BLOCKS} blocks: replayed in ${Math.round(replayed)} ms, taken over in ${Math.round(taken)} ms`,
      );
    expect(newcomer.node.stateHash()).toBe(node.stateHash());
    // Sorted, because either peer may go first. The exact list also proves that the two honest
    // peers were kept.
    expect(dropped.mock.calls.map(([name]) => name).sort()).toEqual(['liar', 'mortal']);
  },
  BLOCKS * 50 + 120_000,
);

it('fetches no more of large blocks at a time than a slow line can bring, and small blobs in parallel', async () => {
  const genesis = await firstBlockOf('homeChain');
  const chain = new FundedChain(await startNode(genesis, 'homeChain'), ['alice']);
  const recipientId = chain.accounts.alice.address;
  const transfer = (remark: object) =>
    chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n), { recipientId, remark, fee: '20000000' });
  // Nine texts make about 2.7 MB, so two such blocks exceed the 4 MiB of a batch and `shorten`
  // parts them. The block with 20 texts, about 6 MB, exceeds it alone and still gets a batch, as
  // the first block is taken whatever its size.
  for (const count of [0, 0, 0, 9, 9, 1, 9, 20, 9, 9]) {
    const texts = Array.from({ length: count }, (_, i) => `${chain.node.height}/${i}`.padEnd(300_000));
    await chain.forge(...(await Promise.all(texts.map((text) => transfer({ text })))));
  }
  const transferPicture = async (size: number) =>
    transfer({ picture: await keepBlob(chain.node, randomBytes(size)) });
  await chain.forge(...(await Promise.all(Array.from({ length: 50 }, () => transferPicture(1e5)))));
  // For a lone picture of 3 MB, `withTransactions` gets 4,194,304 / 3,000,000, about 1.4 blobs at
  // once, and so fetches in a single part.
  for (let pictures = 0; pictures < 6; pictures++) await chain.forge(await transferPicture(3e6));
  const { blobSha256Reader: reader } = chain.node.host;
  const [opened, closed] = [vi.spyOn(reader, 'open'), vi.spyOn(reader, 'close')];
  const newcomer = new NodeNetwork(await startNode(genesis, 'homeChain'));
  let [waiting, most, line] = [0, 0, Promise.resolve()];
  const [near, far] = linkedEndpoints((deliver, { length }) => {
    // Counts the bytes sent but not yet delivered. Messages queue on one `line`, which takes a
    // millisecond for 50,000 bytes.
    most = Math.max(most, (waiting += length));
    line = line.then(async () => {
      await sleep(length / 50_000);
      waiting -= length;
      deliver();
    });
  });
  new NodeNetwork(chain.node).add(far, 'newcomer');
  newcomer.add(near, 'slow');
  await vi.waitFor(() => expect(newcomer.node.height).toBe(chain.node.height), 60_000);
  // All texts and pictures together have about 43 MB, so a download without a limit would pile up
  // far more.
  expect(most).toBeLessThan(10_000_000);
  // Call orders are counted across all mocks. The tenth blob was thus opened before any was
  // closed.
  expect(opened.mock.invocationCallOrder[9]).toBeLessThan(closed.mock.invocationCallOrder[0]);
}, 120_000);

it('fetches the small pictures of many blocks at once, but never more than its peer opens', async () => {
  const genesis = await firstBlockOf('homeChain');
  const chain = new FundedChain(await startNode(genesis, 'homeChain'), ['alice']);
  const recipientId = chain.accounts.alice.address;
  // Makes 64 blocks, which are four batches of 16: as many as one peer delivers at the same time.
  while (chain.node.height < 65) {
    const pictures = [1, 2, 3, 4].map(async (i) => [i, await keepBlob(chain.node, randomBytes(10))]);
    const remark = Object.fromEntries(await Promise.all(pictures));
    const payment = { recipientId, remark };
    await chain.forge(await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n), payment));
  }
  const newcomer = new NodeNetwork(await startNode(genesis, 'homeChain'));
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  new NodeNetwork(chain.node).add(far);
  const open = vi.spyOn(newcomer.add(near), 'openBlob');
  await vi.waitFor(() => expect(newcomer.node.height).toBe(chain.node.height), 60_000);
  const answers = await Promise.all(open.mock.results.map(({ value }) => value));
  // The exact number also shows that no blob was refused and asked for again.
  expect(answers.map(({ status }) => status)).toEqual(Array(4 * 64).fill(ChannelResponseStatus.success));
}, 120_000);

it('asks a second peer for a block only after the first had the time to send its blobs', async () => {
  const chain = new FundedChain(await startNode(await firstBlockOf('homeChain'), 'homeChain'), ['alice']);
  const recipientId = chain.accounts.alice.address;
  const block = await chain.forge(
    await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n), { recipientId }),
  );
  // The header announces 5 MB of blobs, which raises the patience from 1000 to just over 6000 ms.
  // `nextBlocks` looks once a second, so the second peer is still unasked at 5000 ms and asked at
  // 7000.
  const transactionInfo = block.transactionInfo.with({ blobSizeLong: 5_000_000n });
  const silent = new Promise(() => {});
  const peers = [1, 2].map(() => ({
    maybeHeight: 2,
    findBlock: async () => block.with({ transactionInfo }),
    downloadRecords: vi.fn(() => silent),
  }));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  const download = new BlockDownload(
    chain.node,
    () => peers as never[],
    async () => {},
    2,
    2,
  );
  void download.nextBlocks();
  try {
    for (const [time, asked] of [
      [5000, [1, 0]],
      [2000, [1, 1]],
    ] as const) {
      await vi.advanceTimersByTimeAsync(time);
      expect(peers.map(({ downloadRecords: { mock } }) => mock.calls.length)).toEqual(asked);
    }
  } finally {
    vi.useRealTimers();
  }
});

it('logs once that it and a peer have no recent block in common', async () => {
  const tell = vi.spyOn(console, 'error').mockReturnValue();
  const genesis = structuredClone(await firstBlockOf('homeChain'));
  Object.assign(genesis.asset.genesisAsset, { maxApplyAndConfirmedBlockHeightDiff: 3 });
  const behind = await startNode(genesis, 'homeChain');
  const ahead = new FundedChain(await startNode(genesis, 'homeChain'), ['alice']);
  const transfer = await ahead.create('genesis', 'TRANSFER_ASSET', ahead.coins(1n), {
    recipientId: ahead.accounts.alice.address,
    effectiveBlockHeight: 4,
  });
  await ahead.forge(transfer);
  // The chains part after block 1, as only one has the transfer in block 2. Giving up blocks 2 to
  // 7 would undo six, more than the three allowed.
  while (behind.height < 7) await behind.forge(ahead.forgers);
  while (ahead.node.height < 9) await ahead.forge();
  const network = new NodeNetwork(ahead.node);
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  network.add(far);
  new NodeNetwork(behind).add(near);
  await vi.waitFor(() => expect(tell).toHaveBeenCalled(), 30_000);
  // A further announcement makes the other node fail again, within the ten minutes in which
  // `tellOwner` does not repeat itself.
  network.tellOf(await ahead.forge());
  await sleep(300);
  expect(tell.mock.calls).toEqual([[expect.stringContaining('apart for good')]]);
  tell.mockRestore();
});
