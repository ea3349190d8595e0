/*
 * Tests channels between linked peers on a fake clock. In most tests `peers[0]` asks while
 * handlers on `peers[1]` play the remote side, and a `carry` function can drop or count the
 * messages between them. Where a well-behaved channel would never send the bytes in question, the
 * tests build them with `envelope` and put them on the connection by hand. Time moves only when a
 * test advances it, so limits and time-outs can be checked almost to the millisecond.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { bytesToHex } from '@noble/hashes/utils.js';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { senderKeypair, sign } from '#chain-core/transactions/testing/sample-transactions';
import { PromiseOut } from '#toolkit/deferred';
import { ChainChannel } from './chain-channel';
import { ChainChannelMessage, channelMessages, ChannelResponseStatus } from './messages';
import { linkedEndpoints } from './testing/linked-endpoints';
import { sampleBlock, samplePeers } from './testing/sample-peers';

const { QUERY_BLOCK, QUERY_BLOCK_RETURN, NEW_BLOCK, REFUSE } = ChannelCommand;
const codeOf = (bytes: Uint8Array) => ChainChannelMessage.decode(bytes).cmd;
/** Transactions inside each other. */
function nested(depth: number): Transaction {
  // `nested(0)` has an empty list, and each further level wraps one more transaction around it.
  // `nested(9)` is therefore ten transactions inside each other, which is deeper than the 8 levels
  // named in the expected error below.
  const transactions = depth ? [nested(depth - 1)] : [];
  const Multiple = transactionModels('general').getModel('MTP-00');
  return Multiple.fromObject({ type: 'A-B-MTP-00', asset: { multiple: { transactions } } });
}
/**
 * The given fields are spread last, so they replace the defaults. The case of the old message
 * depends on this to set `messageVersion` to 1.
 */
const envelope = (fields: object) =>
  new ChainChannelMessage({ version: 1, messageVersion: 2, binary: new Uint8Array(0), ...fields }).getBytes();

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

describe('a request', () => {
  it("returns the peer's block, without its transactions", async () => {
    const peers = samplePeers();
    const block = sampleBlock(7);
    peers[1].on('onQueryBlock', ({ query }) => ({ block: query.height === 7 ? block : null }));
    // Compares signatures and not whole blocks, because the returned block lacks the transactions
    // of the original. For height 8 the handler answers null, which `findBlock` turns into
    // undefined.
    expect((await peers[0].findBlock({ height: 7 }))!.signature).toBe(block.signature);
    expect(await peers[0].findBlock({ height: 8 })).toBeUndefined();
  });

  it('fails if the peer sends another block', async () => {
    const peers = samplePeers();
    // The block is valid in itself but has height 6 instead of 7, so it is the comparison of
    // question and answer that must refuse it.
    peers[1].on('onQueryBlock', () => ({ block: sampleBlock(6) }));
    await expect(peers[0].findBlock({ height: 7 })).rejects.toThrow('not match');
  });

  it('fails if the block was changed after signing', async () => {
    const peers = samplePeers();
    const forged = sampleBlock(7);
    // The signature was made for the old timestamp, so it no longer fits the block.
    forged.timestamp++;
    peers[1].on('onQueryBlock', () => ({ block: forged }));
    await expect(peers[0].findBlock({ height: 7 })).rejects.toThrow('Invalid QueryBlockReturn signature');
  });

  it.each([
    ['totalFee', { transactionInfo: { statisticInfo: { totalFee: '9'.repeat(1001) } } }],
    ['blockParticipation', { blockParticipation: '9'.repeat(1001) }],
    ['previousBlockSignature', { previousBlockSignature: '0a'.repeat(65) }],
  ])('fails if the %s of the block is too long', async (field, changes) => {
    const peers = samplePeers();
    peers[1].on('onQueryBlock', () => ({ block: sampleBlock(7, changes) }));
    // The expected text names the field, so a failure for another reason, such as a wrong
    // signature, would not pass this test.
    await expect(peers[0].findBlock({ height: 7 })).rejects.toThrow(`Invalid params field: ${field}`);
  });

  it('accepts no answer from another peer, of another kind, or after the time-out', async () => {
    // This `carry` delivers nothing, so the request stays open and the test can hand in the
    // answers itself.
    const peers = samplePeers('general', { carry: () => undefined });
    const stranger = samplePeers();
    const faults = vi.fn();
    for (const channel of [peers[0], stranger[0]])
      channel.on('handleMessageError', ({ error }) => faults(String(error)));
    const answer = vi.fn();
    void peers[0].findBlock({ height: 7 }).catch(answer);
    // Advancing by 0 ms lets pending promise steps run, so that the request is waiting under its
    // id before answers arrive.
    await vi.advanceTimersByTimeAsync(0);
    // Calls the channel's `receive` directly, past the connection that drops everything.
    const deliver = (channel: ChainChannel, fields: object) =>
      (channel as unknown as { receive(bytes: Uint8Array): Promise<void> }).receive(envelope(fields));
    // Three wrong answers follow. The stranger has no open request, the next answer has the right
    // id but the wrong command, and the last one has an id that was not given out. Each must be
    // reported as a fault and leave request 1 waiting.
    await deliver(stranger[0], { req_id: 1, cmd: QUERY_BLOCK_RETURN });
    await deliver(peers[0], { req_id: 1, cmd: ChannelCommand.NEW_BLOCK_RETURN });
    await deliver(peers[0], { req_id: 2, cmd: QUERY_BLOCK_RETURN });
    expect(faults).toHaveBeenCalledTimes(3);
    expect(answer).not.toHaveBeenCalled();

    await vi.advanceTimersByTimeAsync(33_000);
    expect(String(answer.mock.calls[0][0])).toContain('ChainChannel Timeout, cmd QUERY_BLOCK');
    // A late answer is no fault of the peer.
    await deliver(peers[0], { req_id: 1, cmd: QUERY_BLOCK_RETURN });
    expect(faults).toHaveBeenCalledTimes(3);
  });

  it("has a default time-out, and doesn't change the given options", async () => {
    const peers = samplePeers('general', { carry: () => undefined });
    const failed = vi.fn();
    // Writing to a frozen object throws in a module, so the test would notice if the default were
    // stored in the caller's options.
    peers[0].queryBlock({ height: 7 }, Object.freeze({})).catch(failed);
    // No failure at 999 ms but one at 1001 ms puts the default at about one second.
    await vi.advanceTimersByTimeAsync(999);
    expect(failed).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(2);
    expect(failed).toHaveBeenCalledTimes(1);
  });

  it('fails when its connection ends, but not when another connection ends', async () => {
    // The first connection drops all messages, so its request is still open when it is closed. The
    // second one works normally and must not notice.
    const peers = [samplePeers('general', { carry: () => undefined }), samplePeers()];
    peers[1][1].on('onQueryBlock', () => ({ block: null }));
    // The expectation is attached before the channel is closed, so the rejection already has a
    // handler when it happens.
    const closed = expect(peers[0][0].findBlock({ height: 7 })).rejects.toThrow('chainChannel closed');
    const other = peers[1][0].findBlock({ height: 7 });
    peers[0][0].close('enough');
    await closed;
    await other;
    // A request that is made after the end must fail as well, not only those that were open at the
    // time.
    await expect(peers[0][0].findBlock({ height: 7 })).rejects.toThrow('chainChannel closed');
  });

  it('is not sent to a peer that cannot answer it', async () => {
    const carry = vi.fn();
    const peers = samplePeers('general', { carry });
    // The peer's abilities are at their defaults here, and these exclude transaction queries. The
    // call resolves to an answer with an error status, it doesn't reject.
    const refused = await peers[0].queryTransactions({ minHeight: 0 });
    expect(refused.status).toBe(ChannelResponseStatus.error);
    expect(refused.error!.CODE).toBe('001-22008');
    expect((await peers[0].queryTindexes({ minHeight: 0 })).error!.message).toBe(
      'Refuse response query transaction index',
    );
    // The refusals were made locally, without a single message on the connection.
    expect(carry).not.toHaveBeenCalled();
  });
});

it('checks no signatures if a peer sends more transactions than were asked for', async () => {
  const peers = samplePeers();
  const transaction = await sign('SIGNATURE', { publicKey: 'ab'.repeat(32) }, { recipientId: undefined });
  // The same transaction three times, at the indexes 0, 1 and 2.
  const transactions = Array.from({ length: 3 }, (_, tIndex) => ({ height: 5, tIndex, transaction }));
  peers[1].on('onDownloadTransaction', () => ({ transactions }));
  // The spy still calls the real method, so the successful download at the end does check its
  // signatures.
  const verify = vi.spyOn(peers[0].transactionCore.transactionHelper, 'verifyTransactionSignature');
  const download = (length: number) => peers[0].downloadTransactions([{ height: 5, tIndex: 0, length }]);
  // Two transactions are asked for and three arrive. The count has to be checked before the
  // signatures, otherwise a peer could cause costly work with a long answer.
  await expect(download(2)).rejects.toThrow('more transactions than were asked for');
  expect(verify).not.toHaveBeenCalled();
  // The same answer is accepted when three are asked for, which shows that only the count was
  // wrong before.
  expect((await download(3)).transactions).toHaveLength(3);
});

describe('a limit', () => {
  // After a served block query, the next one is expected to be refused at 600 ms, answered with
  // "busy" at 800 ms and served at 1000 ms. This fits a refusal until 1000 - 300 = 700 ms. A new
  // block is already served at 800 ms.
  const limit = { lockTimespan: 1000, refuseTimespan: 300 };

  it.each([
    [QUERY_BLOCK, 600, 'refused'],
    [QUERY_BLOCK, 800, 'busy'],
    [QUERY_BLOCK, 1000, 'served'],
    [NEW_BLOCK, 600, 'refused'],
    [NEW_BLOCK, 800, 'served'],
  ])('of command %i: a request after %i ms is %s', async (limited, after, outcome) => {
    const peers = samplePeers();
    const [ask, tell] = [vi.fn(() => ({ block: null })), vi.fn(() => true)];
    peers[1].on('onQueryBlock', ask);
    peers[1].on('onNewBlock', tell);
    // The limit is looked up by the command of the answer, which for these two commands is one
    // above that of the request.
    peers[1].on('onGetResponseLimitConfig', ({ cmd }) => (cmd === limited + 1 ? limit : undefined));
    const request = async () =>
      limited === QUERY_BLOCK ? peers[0].queryBlock({ height: 7 }) : peers[0].broadcastBlock(sampleBlock(9));
    // The first request is served and starts the limit. The waiting time in the table counts from
    // here.
    await request();
    // This peer ignores the limit.
    vi.spyOn(peers[0]['reqresLimitInfoEM'], 'has').mockReturnValue(false);
    await vi.advanceTimersByTimeAsync(after);
    // A refusal rejects, whereas "busy" arrives as an ordinary answer. Putting the error's text in
    // `status` allows one comparison for all outcomes.
    const { status } = await request().catch(({ message }: Error) => ({ status: message }));
    const statuses = {
      refused: 'Request limit',
      busy: ChannelResponseStatus.busy,
      served: ChannelResponseStatus.success,
    };
    expect(status).toBe(statuses[outcome as keyof typeof statuses]);
    // Only one of the two handlers is used in each case. The first request always reaches it, the
    // second only if it is served.
    expect(ask.mock.calls.length + tell.mock.calls.length).toBe(outcome === 'served' ? 2 : 1);
  });

  it('of the peer is respected, one request after another', async () => {
    const peers = samplePeers();
    let isLimited = true;
    peers[1].on('onQueryBlock', () => ({ block: null }));
    peers[1].on('onGetResponseLimitConfig', () =>
      isLimited ? { lockTimespan: 500, refuseTimespan: 0 } : undefined,
    );
    await peers[0].queryBlock({ height: 1 });
    await vi.advanceTimersByTimeAsync(100);
    const times: number[] = [];
    const start = Date.now();
    for (const height of [2, 3, 4])
      void peers[0].queryBlock({ height }).then(() => times.push(Date.now() - start));
    // Of the 500 ms limit, 400 are left. Three requests are queued, so two more limits of 500 ms
    // pass before the last one can go, which makes 1400 ms. A precision of -1 tolerates a
    // difference of less than 5 ms.
    expect(peers[0].getApiMaybeQueueTime(QUERY_BLOCK_RETURN)).toBeCloseTo(400 + 2 * 500, -1);
    expect(peers[0].getApiMaybeQueueTime(QUERY_BLOCK)).toBe(0);
    await vi.advanceTimersByTimeAsync(450);
    // The request sent at 400 ms was still answered under the limit, so the second one waits until
    // 900 ms. Its answer brings no new limit, and the third one follows at once instead of at 1400
    // ms.
    isLimited = false;
    await vi.advanceTimersByTimeAsync(2000);
    expect(times.map((time) => Math.round(time / 10) * 10)).toEqual([400, 900, 900]);
    expect(peers[0].getApiMaybeQueueTime(QUERY_BLOCK_RETURN)).toBe(0);
  });

  it("doesn't delay a failure when the connection ends or the caller gives up", async () => {
    const peers = samplePeers();
    const asked = vi.fn(() => ({ block: null }));
    peers[1].on('onQueryBlock', asked);
    peers[1].on('onGetResponseLimitConfig', () => ({ lockTimespan: 20_000, refuseTimespan: 0 }));
    await peers[0].queryBlock({ height: 1 });
    const failed = vi.fn();
    const over = new PromiseOut();
    // The `rejected` promise is the caller's way to give up. This request is queued behind the
    // limit of 20 seconds when that happens.
    peers[0].queryBlock({ height: 9 }, { rejected: over.promise }).catch(failed);
    await vi.advanceTimersByTimeAsync(1000);
    over.reject('enough');
    await vi.advanceTimersByTimeAsync(1);
    expect(failed).toHaveBeenCalledWith('enough');
    await vi.advanceTimersByTimeAsync(20_000);
    // Even after the limit has passed, the abandoned request is not sent: the handler has seen
    // only the first one.
    expect(asked).toHaveBeenCalledTimes(1);

    // By now the first limit is over, so this request is served and starts a new one for the two
    // requests that follow.
    await peers[0].queryBlock({ height: 1 });
    failed.mockClear();
    for (const height of [2, 3]) void peers[0].queryBlock({ height }).catch(failed);
    peers[0].close('enough');
    await vi.advanceTimersByTimeAsync(1);
    expect(failed).toHaveBeenCalledTimes(2);
  });

  it('makes all queued requests fail with one time-out if the peer is silent', async () => {
    let isSilent = false;
    // Once `isSilent` is true, `deliver` is no longer called and messages vanish.
    const peers = samplePeers('general', { carry: (deliver) => isSilent || queueMicrotask(deliver) });
    // 4e9 ms are about 46 days, more than the 2^31 - 1 ms that a JavaScript timer can hold.
    peers[1].on('onGetResponseLimitConfig', () => ({ lockTimespan: 4e9, refuseTimespan: 0 }));
    await peers[0].queryBlock({ height: 1 });
    isSilent = true;
    const failed = vi.fn();
    for (let height = 2; height < 12; height++) void peers[0].queryBlock({ height }).catch(failed);
    // All ten requests must have failed by now, so their time-outs can't run one after another.
    await vi.advanceTimersByTimeAsync(63_000);
    expect(failed).toHaveBeenCalledTimes(10);
  });
});

describe('a peer that sends', () => {
  const [own, theirs] = linkedEndpoints();
  const answers: (string | undefined)[] = [];
  theirs.onMessage((bytes) => answers.push(ChannelCommand[codeOf(bytes)]));

  // The columns are the title, the bytes sent, the command of the expected answer, and a part of
  // the expected error. The last row has an answer but no error, because an invalid body isn't
  // reported if no handler is there to receive it.
  it.each<[string, Uint8Array, string | undefined, string | undefined]>([
    ['no message', Uint8Array.of(255, 255, 255), undefined, 'Message type error'],
    ['nothing', new Uint8Array(0), undefined, undefined],
    ['an old message', envelope({ messageVersion: 1, cmd: QUERY_BLOCK }), undefined, undefined],
    ['an unknown request', envelope({ cmd: 6 }), 'RESPONSE', 'Invalid message cmd'],
    ['an answer that nobody asked for', envelope({ cmd: 9, req_id: 5 }), undefined, 'invalid req_id: 5'],
    [
      'a request without content',
      envelope({ cmd: NEW_BLOCK }),
      'NEW_BLOCK_RETURN',
      'Invalid params field: signature ',
    ],
    [
      'a request with nonsense in it',
      envelope({ cmd: ChannelCommand.OPEN_BLOB, binary: new Uint8Array(1e5).fill(255) }),
      'OPEN_BLOB_RETURN',
      'Invalid params: ffff',
    ],
    [
      'a request larger than any transaction',
      envelope({ cmd: ChannelCommand.DOWNLOAD_TRANSACTION, binary: new Uint8Array(1e6) }),
      'DOWNLOAD_TRANSACTION_RETURN',
      'A request of 1000000 bytes is too large',
    ],
    [
      'a transaction that would take gigabytes to read, because it is nested so deeply',
      envelope({
        cmd: ChannelCommand.NEW_TRANSACTION,
        binary: new (channelMessages('general').NewTransactionArg)({ transaction: nested(9) }).getBytes(),
      }),
      'NEW_TRANSACTION_RETURN',
      'depth in transactions should less than or equals to 8',
    ],
    [
      'a request for a blob that another peer has opened',
      envelope({ cmd: ChannelCommand.READ_BLOB, binary: Uint8Array.of(8, 1, 24, 1) }),
      'READ_BLOB_RETURN',
      'Refuse response read blob',
    ],
    [
      'an invalid request without a handler',
      envelope({ cmd: QUERY_BLOCK, binary: Uint8Array.of(255) }),
      'QUERY_BLOCK_RETURN',
      undefined,
    ],
  ])('%s gets the right answer or none, and the node goes on', async (_, bytes, answer, fault) => {
    const channel = ChainChannel.create(sampleModules('general'), own);
    // Gives new transactions a handler, so that the nested one is really read and refused for its
    // depth.
    channel.on('onNewTransaction', () => ({}));
    let seen: string | undefined;
    channel.on('handleMessageError', ({ error }) => {
      seen = (error as Error).message;
      // An error thrown by the host's own handler must not prevent the answer to the peer.
      throw new Error('The host fails, too');
    });
    // Empties the array in place, because the listener above keeps adding to this same one.
    answers.length = 0;
    theirs.postMessage(bytes);
    await vi.advanceTimersByTimeAsync(0);
    expect(answers).toEqual(answer ? [answer] : []);
    if (fault) expect(seen).toContain(fault);
    else expect(seen).toBeUndefined();
  });

  it('a refusal without a request loses its connection', async () => {
    const peers = samplePeers();
    const reason = vi.fn();
    peers[0].onClose(reason);
    // The message is sent straight from the other end of the connection and has no request id, so
    // it can't be matched to a request.
    peers.ends[1].postMessage(envelope({ cmd: REFUSE }));
    await vi.advanceTimersByTimeAsync(0);
    expect(reason).toHaveBeenCalledWith('chain channel refuse accpet data.');
  });

  it('too many requests at once is refused', async () => {
    const peers = samplePeers();
    // The handler never settles, so every accepted request stays open on the answering side.
    peers[1].on('onQueryBlock', () => new Promise(() => {}));
    const refused = vi.fn();
    for (let n = 0; n < 300; n++) void peers[0].queryBlock({ height: 7 }).catch(refused);
    await vi.advanceTimersByTimeAsync(10);
    // Of 300 requests, 256 may be open at once and the other 44 are refused. The 10 ms are too
    // short for time-outs to be counted among them.
    expect(refused).toHaveBeenCalledTimes(300 - 256);
  });
});

it('stops sending transactions to a peer that has answered "busy", until the pause is over', async () => {
  const peers = samplePeers();
  const transaction = await sign(
    'SIGNATURE',
    { publicKey: bytesToHex(senderKeypair.publicKey) },
    { recipientId: undefined },
  );
  expect(await peers[0].fastBroadcastTransaction(transaction)).toBe(1);
  // The "busy" answer has come in by now. At 500 ms the pause must still hold, and at 1100 ms it
  // must be over, which fits the default `refuseTime` of 1000.
  await vi.advanceTimersByTimeAsync(500);
  expect(await peers[0].fastBroadcastTransaction(transaction)).toBe(0);
  await vi.advanceTimersByTimeAsync(600);
  expect(await peers[0].fastBroadcastTransaction(transaction)).toBe(1);
});
