/*
 * Plays a node that uses several peers as one group, with each peer being a real channel on the
 * far side of a linked pair. `peer` makes such a pair with a chosen height, and `archive` adds
 * handlers that serve 250 prepared transactions and log what was asked. Tests script the far
 * nodes, call the group, and compare both the result and the log, which shows how work was
 * divided. Time is faked and moves when a test advances it, so calls that wait for time-outs are
 * started first and awaited after the advance.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { sign } from '#chain-core/transactions/testing/sample-transactions';
import { QueneEventEmitter } from '#toolkit/emitters';
import { ChainChannel } from './chain-channel';
import { ChainChannelGroup } from './chain-channel-group';
import type { BroadcastEmitter } from './group-broadcasts';
import { SerialRangeSet } from './serial-range-set';
import { linkedEndpoints, type Carrier } from './testing/linked-endpoints';
import { sampleBlock } from './testing/sample-peers';

/**
 * All near channels and the groups share these modules, as they would in one node; each far node
 * gets its own.
 */
const modules = sampleModules('general');

/** A peer as this node sees it, and the peer itself. */
function peer(address: string, maybeHeight = 1, carry?: Carrier) {
  const [end, far] = linkedEndpoints(carry);
  const channel = ChainChannel.create(modules, end);
  channel.address = address;
  // The height is written straight into the channel, so no message is needed to make it known.
  (channel as unknown as { _maybeHeight: number })._maybeHeight = maybeHeight;
  channel.canQueryTransactions = true;
  return { channel, node: ChainChannel.create(sampleModules('general'), far) };
}
const groupOf = (...peers: { channel: ChainChannel }[]) =>
  ChainChannelGroup.create(
    modules,
    peers.map(({ channel }) => channel),
    'test',
  );

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

describe('the members of a group', () => {
  it('join, leave with their connection, and report the highest block', async () => {
    const [a, b, c] = [peer('a', 90), peer('b', 120), peer('c', 100)];
    const group = groupOf(a);
    const heights = vi.fn();
    group.onMaybeHeightChanged(heights);
    // `a` is already a member, so it counts as the one failure.
    expect(group.addChainChannels(new Set([a.channel, b.channel, c.channel]))).toEqual({ ADD: 2, FAIL: 1 });
    b.channel.close('gone');
    expect([group.size, group.maybeHeight]).toEqual([2, 100]);
    // A new block of a member also changes the height, even if a listener of the group fails.
    group.on('onNewBlock', () => {
      throw new Error('No');
    });
    await a.node.broadcastBlock(sampleBlock(130));
    // Joining raises the height to 120, the loss of `b` lowers it to 100, and the new block raises
    // it to 130. `c` joins with 100, below the highest, and causes no call.
    expect(heights.mock.calls.map(([height]) => height)).toEqual([120, 100, 130]);
    group.destroy();
    expect([group.size, group.maybeHeight, group.canQueryBlock, group.limitQueryTransactions]).toEqual([
      0,
      1,
      false,
      0,
    ]);
    expect(group.getApiMaybeQueueTime(ChannelCommand.QUERY_BLOCK_RETURN)).toBe(Infinity);
  });

  it('share the requests of a task', async () => {
    const [a, b] = [peer('a'), peer('b')];
    const group = groupOf(a, b);
    const task = group.$startParallelTask('work', { abortWhenNoChainChannel: true });
    const granted: string[] = [];
    const request = (filter?: (channel: ChainChannel) => boolean) =>
      task.requestChainChannel({ filter }, async ({ chainChannel }) => {
        granted.push(chainChannel.address);
        // The promise never settles, so a granted peer stays busy for the rest of the test.
        await new Promise(() => {});
      });
    void request();
    void request();
    const waiting = request().catch((error: Error) => error.message);
    // Free peers go first: each gets one request, and the third has to wait although neither peer
    // is at fault.
    expect(granted).toEqual(['a', 'b']);
    expect(group.workCounts.get(a.channel)).toBe(1);
    // Two peers are busy and one request waits: after five seconds, one peer gets a second request.
    vi.spyOn(Math, 'random').mockReturnValue(0.6);
    await vi.advanceTimersByTimeAsync(2999);
    expect(granted).toHaveLength(2);
    // Together with the step before, 5499 ms have passed, just beyond the five seconds.
    await vi.advanceTimersByTimeAsync(2500);
    expect(granted).toHaveLength(3);
    // No peer passes this filter, so the request is still waiting when the group is destroyed, and
    // must then be rejected instead of hanging.
    const hopeless = request(() => false);
    group.destroy();
    await expect(hopeless).rejects.toThrow('because the free chainChannel size is zero');
    await expect(task.getFreeChainChannel()).rejects.toThrow('Task work abort');
    // The second release finds no task of that name any more and returns false.
    expect([group.$releaseParallelTask('work'), group.$releaseParallelTask('work')]).toEqual([true, false]);
    void waiting;
  });
});

it('counts a busy peer once, even if two requests share it', async () => {
  const one = peer('a');
  const group = groupOf(one);
  const task = group.$startParallelTask('work');
  const finish: (() => void)[] = [];
  const request = () =>
    task.requestChainChannel({}, () => new Promise<void>((resolve) => finish.push(resolve)));
  const requests = [request(), request()];
  // After five seconds the waiting request is let in beside the first, so both run on the only
  // peer.
  await vi.advanceTimersByTimeAsync(5001);
  expect([finish.length, group.workCounts.get(one.channel)]).toEqual([2, 1]);
  finish[0]();
  await requests[0];
  // One of the two requests still runs, so the peer keeps its count of 1; it drops to 0 when the
  // last one ends.
  expect(group.workCounts.get(one.channel)).toBe(1);
  finish[1]();
  await requests[1];
  expect(group.workCounts.get(one.channel)).toBe(0);
});

describe('a block', () => {
  it('comes from the first peer that has it, after others that fail, lie or lack it', async () => {
    // The highest peer is at 9. `c` is behind it at 8, so its empty answer doesn't end the search,
    // and `low` at 3 can't have block 7 and must not be asked.
    const peers = [peer('a', 9), peer('b', 9), peer('c', 8), peer('d', 9), peer('low', 3)];
    const block = sampleBlock(7);
    const answers = [
      () => Promise.reject(new Error('No')),
      () => ({ block: sampleBlock(6) }),
      () => ({ block: null }),
      () => ({ block }),
    ];
    answers.forEach((answer, i) => peers[i].node.on('onQueryBlock', answer));
    const low = vi.fn();
    peers[4].node.on('onQueryBlock', low);
    const found = await groupOf(...peers).queryBlock({ height: 7 });
    expect(found!.signature).toBe(block.signature);
    expect(low).not.toHaveBeenCalled();
    // No peer reaches height 10, so there is none to ask.
    expect(await groupOf(...peers).queryBlock({ height: 10 })).toBeUndefined();
  });

  it('comes from the last peer if all others are behind and lack it', async () => {
    // Six peers that lack the block come before the one that has it, so the search must not give
    // up after a few empty answers.
    const peers = ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => peer(name, 8));
    const last = peer('last', 9);
    const block = sampleBlock(7);
    for (const { node } of peers) node.on('onQueryBlock', () => ({ block: null }));
    last.node.on('onQueryBlock', () => ({ block }));
    const found = await groupOf(...peers, last).queryBlock({ height: 7 });
    expect(found?.signature).toBe(block.signature);
  });

  it('is undefined if a peer with the whole chain lacks it, or after the time-out', async () => {
    const peers = [peer('a', 9), peer('b', 9)];
    const ask = vi.fn(() => ({ block: null }));
    for (const { node } of peers) node.on('onQueryBlock', ask);
    expect(await groupOf(...peers).queryBlock({ height: 7 })).toBeUndefined();
    // The first peer asked is as high as any in the group, so its empty answer settles the matter
    // and the other isn't asked.
    expect(ask).toHaveBeenCalledTimes(1);
    // This carrier delivers nothing, so the time-out of 300 ms is what ends the query.
    const silent = groupOf(peer('a', 9, () => undefined)).queryBlock({ height: 7 }, { timeout: 300 });
    await vi.advanceTimersByTimeAsync(300);
    expect(await silent).toBeUndefined();
  });
});

const transactions = await Promise.all(
  Array.from({ length: 250 }, (_, i) =>
    sign('SIGNATURE', { publicKey: 'ab'.repeat(32) }, { recipientId: undefined, timestamp: i }),
  ),
);
const { TransactionInBlock } = transactionModels('general');
/**
 * Indexes 0 to 99 lie at height 5, 100 to 199 at height 6, and 200 to 249 at height 7.
 */
const records = transactions.map(
  (transaction, i) => new TransactionInBlock({ height: 5 + Math.floor(i / 100), tIndex: i, transaction }),
);
const placeOf = ({ tIndex }: { tIndex: number }) => tIndex;

/** A peer that has all `records`. */
function archive(address: string, changes: Partial<ChainChannel> = {}) {
  const one = peer(address, 9);
  // The changes go to the near channel, so they alter what this node believes about the peer and
  // not how the peer answers.
  Object.assign(one.channel, changes);
  const asked: string[] = [];
  one.node.on('onQueryTransaction', ({ query: { offset, limit } }) => {
    asked.push(`${offset}+${limit}`);
    // Past the end, `slice` returns fewer records or none, which is how a reader learns that the
    // list is over.
    return { transactions: records.slice(offset, offset + limit) };
  });
  one.node.on('onDownloadTransaction', ({ tIndexes }) => {
    asked.push(tIndexes.map(({ height, tIndex, length }) => `${height}/${tIndex}:${length}`).join());
    const wanted = ({ tIndex }: { tIndex: number }) =>
      tIndexes.some((run) => tIndex >= run.tIndex && tIndex < run.tIndex + run.length);
    // The answer comes in reverse, so the requested order can't come from the peer and has to be
    // restored by the group.
    return { transactions: records.filter(wanted).reverse() };
  });
  return { ...one, asked };
}

describe('a list of transactions', () => {
  it('is fetched page by page, only as far as it is read', async () => {
    const one = archive('a');
    const group = groupOf(one);
    for await (const first of group.queryTransactions({ minHeight: 1 })) {
      expect(first.tIndex).toBe(0);
      break;
    }
    // Leaving the loop must stop the fetching for good: even after ten seconds the log has just
    // the first page.
    await vi.advanceTimersByTimeAsync(9999);
    expect(one.asked).toEqual(['0+100']);

    one.asked.length = 0;
    const all = await group.queryTransactions({ minHeight: 1 });
    expect(all.map(placeOf)).toEqual(records.map(placeOf));
    // The third page brings 50 of 100 records, and no fourth one is requested.
    expect(one.asked).toEqual(['0+100', '100+100', '200+100']);

    one.asked.length = 0;
    expect(await group.queryTransactions({ minHeight: 1, offset: 10, limit: 130 })).toHaveLength(130);
    // The second page is cut to the 30 that are still missing from 130.
    expect(one.asked).toEqual(['10+100', '110+30']);
  });

  it("is fetched in pages of the peer's limit if only the places are asked for", async () => {
    const one = archive('a', { canIndexTransactions: true, limitIndexTransactions: 30 });
    const limits: number[] = [];
    one.node.on('onIndexTransaction', ({ query: { limit } }) => {
      limits.push(limit);
      return { tIndexes: [] };
    });
    expect(await groupOf(one).indexTransactions({ minHeight: 1 })).toEqual([]);
    // An empty page ends the list at once, so the limit is seen a single time.
    expect(limits).toEqual([30]);
  });

  it('has no gaps if peers return less, fail or lie', async () => {
    const peers = [
      archive('a', { limitQueryTransactions: 30 }),
      archive('b'),
      archive('liar'),
      peer('silent', 9, () => undefined),
    ];
    peers[2].node.on('onQueryTransaction', () => ({}));
    vi.spyOn(peers[2].channel, 'queryTransactions').mockRejectedValue(
      new Error('Not the one that was asked for'),
    );
    const list = groupOf(...peers).queryTransactionsVerbose({ minHeight: 1 }, {}, { queryUnitLength: 50 });
    // Calling `then` starts the reading before the clock moves; the time-outs of the silent peer
    // pass during the advance.
    const whole = list.then((items) => items);
    await vi.advanceTimersByTimeAsync(200_000);
    const items = await whole;
    // The verbose list mixes results with notes on progress, so the notes are dropped before the
    // order is compared.
    const results = items.flatMap((item) => (item.type === 'result' ? [item.value.tIndex] : []));
    expect(results).toEqual(records.map(placeOf));
    expect(items).toContainEqual({ type: 'info', value: '已重试0次' });
  });

  it("fails if a page can't be fetched, or if there are no peers", async () => {
    const one = archive('a');
    one.node.on('onQueryTransaction', () => undefined);
    // Every attempt fails, and ten minutes of faked time are enough for the retries to run out.
    vi.spyOn(one.channel, 'queryTransactions').mockRejectedValue(new Error('Never'));
    const failed = expect(groupOf(one).queryTransactions({ minHeight: 1 })).rejects.toThrow('Never');
    await vi.advanceTimersByTimeAsync(600_000);
    await failed;
    const empty = groupOf().queryTransactions({ minHeight: 1 }, {}, { abortWhenNoChainChannel: true });
    await expect(empty).rejects.toThrow('free chainChannel size is zero');
  });

  it('is downloaded by places, each once and in the requested order', async () => {
    const one = archive('a');
    // The last range has no length and counts as one place, already covered by the range before
    // it. That leaves 2 + 80 = 82 distinct places.
    const ranges = [
      { height: 7, tIndex: 201, length: 2 },
      { height: 5, tIndex: 0, length: 80 },
      { height: 5, tIndex: 1 },
    ];
    const found = await groupOf(one).downloadTransactions(ranges);
    expect(found.map(placeOf)).toEqual([201, 202, ...Array.from({ length: 80 }, (_, i) => i)]);
    // Requests are filled in the requested order: 201, 202 and 0 to 68 make 71 places, and 69 to
    // 79 follow as the other 11. Inside a request, the runs are sorted by height.
    expect(one.asked).toEqual(['5/0:69,7/201:2', '5/69:11']);

    // A range of four billion places must be worked through step by step; listing all its places
    // first would exhaust the memory.
    for await (const first of groupOf(one).downloadTransactions([{ height: 5, tIndex: 0, length: 4e9 }])) {
      expect(first.tIndex).toBe(0);
      break;
    }
  });
});

describe('a broadcast', () => {
  it('reaches all peers, and reports those that fail', async () => {
    const peers = [peer('a'), peer('b'), peer('c', 1, () => undefined)];
    for (const { node } of peers) node.on('onNewTransaction', () => ({ minFee: '1' }));
    const emitter: BroadcastEmitter = new QueneEventEmitter();
    const ended = vi.fn();
    emitter.on('endBroadcast', ended);
    const group = groupOf(...peers);
    const sent = group.broadcastTransaction(transactions[0], {}, emitter);
    // The wait covers the time-out of `c`, which never answers and is reported as an error in its
    // usual position.
    await vi.advanceTimersByTimeAsync(33_000);
    expect((await sent).map(({ error, chainChannel }) => [error, chainChannel.address])).toEqual([
      [false, 'a'],
      [false, 'b'],
      [true, 'c'],
    ]);
    expect(ended).toHaveBeenCalledTimes(1);
    // No member has the address `x`, so nothing is sent and the result is empty.
    expect(await group.broadcastTransaction(transactions[0], { directAddress: new Set(['x']) })).toEqual([]);
    emitter.on('startBroadcasting', () => ({ break: true }));
    expect(await group.broadcastTransaction(transactions[0], {}, emitter)).toEqual([]);
    // The clock isn't advanced here: the fast broadcast counts the peers it sent to, the silent
    // one included, and doesn't wait for answers.
    expect(await group.fastBroadcastTransaction(transactions[0])).toBe(3);

    const blocks = group.broadcastBlock(sampleBlock(5));
    await vi.advanceTimersByTimeAsync(33_000);
    expect(await blocks).toHaveLength(3);
  });
});

it('divides numbers and places into consecutive ranges', () => {
  const set = new SerialRangeSet([3, 4, 5, 8]);
  // Each call takes up to 2 consecutive numbers. 5 comes alone because 6 is missing, 8 is the
  // last, and an empty set gives undefined.
  expect([1, 2, 3, 4].map(() => set.getSerialRangeSet(2))).toEqual([
    { start: 3, length: 2 },
    { start: 5, length: 1 },
    { start: 8, length: 1 },
    undefined,
  ]);
  // 3 was handed out before and returns to the set. 9 never belonged to it and 2.5 is no whole
  // number, so both are ignored.
  set.recycle(3);
  set.recycle(9);
  set.recycle(2.5);
  expect(set.getRangeSet()).toEqual([{ start: 3, length: 1 }]);
  const places = [
    { height: 7, tIndex: 4 },
    { height: 5, tIndex: 0 },
    { height: 5, tIndex: 1 },
    { height: 7, tIndex: 3 },
    { height: 5, tIndex: 3 },
  ];
  // Places are sorted by height, then by index, before neighbours are joined. The gap at index 2
  // splits height 5 into two runs, while 3 and 4 at height 7 become one.
  expect(groupOf()._formatHiList(places)).toEqual([
    { height: 5, tIndex: 0, length: 2 },
    { height: 5, tIndex: 3, length: 1 },
    { height: 7, tIndex: 3, length: 2 },
  ]);
});
