/*
 * Bombards a node with randomly damaged messages, then tests how real WebSocket connections are
 * limited and ended. The chain, the node and its network are built once, before the tests run.
 * Valid requests are encoded first, then damaged and posted from the raw end of an in-memory link,
 * which is replaced whenever it closes. After each burst an undamaged peer must hear from the
 * node, and at the end the node must still forge a transfer.
 */
import { once } from 'node:events';
import { expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { commands, type CommandName } from '#chain-core/network/commands';
import { ChainChannelMessage, channelMessages } from '#chain-core/network/messages';
import { linkedEndpoints } from '#chain-core/network/testing/linked-endpoints';
import type { ChainChannelEndpoint } from '#chain-core/node';
import { startNode } from '../chain-node';
import { firstBlockOf, FundedChain } from '../testing/funded-chain';
import { SeededRandom } from '../testing/seeded-random';
import { listenForPeers } from '../testing/open-port';
import { NodeNetwork } from './node-network';

/** For a longer run with other messages, set FUZZ_SECONDS=300 FUZZ_SEED=2. */
const { FUZZ_SECONDS, FUZZ_SEED } = process.env;
const SECONDS = Number(FUZZ_SECONDS ?? 1);
const SEED = Number(FUZZ_SEED ?? 1);

const chain = new FundedChain(await startNode(await firstBlockOf('homeChain'), 'homeChain'), ['alice']);
const { node, accounts } = chain;
const transfer = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(5n), {
  recipientId: accounts.alice.address,
});
// Both blocks must exist before the requests are built: the first gives lookups by signature
// something to find, the second supplies the fields of the announcement.
await chain.forge(transfer);
const block = await chain.forge();
const network = new NodeNetwork(node);

/**
 * Only the near end gets a channel. The far end stays raw, so that a test can post bytes that no
 * channel would produce.
 */
function connect(): [near: ReturnType<NodeNetwork['add']>, far: ChainChannelEndpoint] {
  const [near, far] = linkedEndpoints((deliver) => setImmediate(deliver));
  return [network.add(near, 'somebody'), far];
}

const { height, signature, timestamp, generatorPublicKey, previousBlockSignature } = block;
const place = { height: 2, tIndex: 0, length: 1 };
/** Well-formed requests, which the test then damages. */
const requests: Record<CommandName, object> = {
  QUERY_TRANSACTION: { query: { minHeight: 1, limit: 10 }, sort: { tIndex: 1 } },
  INDEX_TRANSACTION: { query: { signature: transfer.signature }, sort: {} },
  DOWNLOAD_TRANSACTION: { tIndexes: [place, place] },
  QUERY_BLOCK: { query: { height: 2 } },
  NEW_TRANSACTION: { transaction: transfer },
  NEW_BLOCK: {
    height,
    signature,
    timestamp,
    generatorPublicKey,
    previousBlockSignature,
    totalFee: '0',
    version: 1,
  },
  GET_PEER_INFO: {},
  OPEN_BLOB: { algorithm: 'SHA256', hash: 'ab'.repeat(32) },
  READ_BLOB: { descriptor: 1, start: 0, end: 2 ** 32 - 1 },
  CLOSE_BLOB: { descriptor: 1 },
  QUERY_TINDEX: { query: { minHeight: 1 }, sort: {} },
  GET_TRANSACTIONINBLOCK: { query: { tIndexRanges: [0, 2 ** 31] } },
};
const messages = channelMessages('homeChain');
const samples = Object.entries(requests).map(([name, fields]) => ({
  cmd: ChannelCommand[name as CommandName],
  binary: new messages[commands[name as CommandName].argument](fields).getBytes(),
}));

it(
  `keeps working while damaged messages arrive for ${SECONDS} s, seed ${SEED}`,
  async () => {
    const random = new SeededRandom(SEED);
    /** Changes, removes, doubles or inserts bytes in up to four places. */
    const damage = (bytes: Uint8Array) => {
      let parts = Uint8Array.from(bytes);
      for (let n = random.below(5); n > 0; n--) {
        // The position can equal the length. Then nothing follows it, and replacing a byte appends
        // one instead.
        const at = random.below(parts.length + 1);
        const [before, after] = [parts.subarray(0, at), parts.subarray(at)];
        // With bytes 1 2 3 and position 1, doubling gives 1 2 3 2 3, and removal takes away
        // nothing, 2, or 2 and 3.
        const changes = [
          () => [before, Uint8Array.of(random.below(256)), after.subarray(1)],
          () => [before, after.subarray(random.below(after.length + 1))],
          () => [before, after, after],
          () => [before, Uint8Array.from({ length: random.below(40) }, () => random.below(256)), after],
          () => [before, Uint8Array.of(255, 255, 255, 255, 15), after],
        ];
        parts = Uint8Array.from(
          random
            .pick(changes)()
            .flatMap((part) => [...part]),
        );
        // Doubling from position 0 doubles everything, so four rounds could make a message 16
        // times as long.
        if (parts.length > 1e5) parts = parts.subarray(0, 1e5);
      }
      return parts;
    };

    let far: ChainChannelEndpoint | undefined;
    const seen = { sent: 0, dropped: 0, least: Infinity, most: 0 };
    const end = Date.now() + SECONDS * 1000;
    while (Date.now() < end) {
      // Nothing is awaited in a burst, and setImmediate delivers after it. The node therefore
      // reads the 200 messages, and can close the connection, only once the burst is over.
      for (let n = 0; n < 200; n++) {
        if (!far) {
          [, far] = connect();
          far.onClose(() => {
            far = undefined;
            seen.dropped++;
          });
        }
        const { cmd, binary } = random.pick(samples);
        // Nine request numbers for 200 messages make them repeat. About one message in nine gets a
        // random command, which need not fit its content.
        const fields = {
          version: 1,
          req_id: random.below(9),
          cmd: random.below(9) ? cmd : random.below(9000),
          messageVersion: 2,
        };
        // Damage to the content alone leaves the envelope readable. About one message in four has
        // its envelope damaged as well.
        const whole = new ChainChannelMessage({ ...fields, binary: damage(binary) }).getBytes();
        far.postMessage(random.below(4) ? whole : damage(whole));
        seen.sent++;
      }
      const [, friend] = connect();
      const found = new Promise((resolve) => friend.onMessage(resolve));
      const [request] = samples.filter(({ cmd }) => cmd === ChannelCommand.QUERY_BLOCK);
      friend.postMessage(
        new ChainChannelMessage({ version: 1, req_id: 1, messageVersion: 2, ...request }).getBytes(),
      );
      // If the node sends nothing, this never ends, and the time limit of the test makes it fail.
      await found;
      friend.close('thanks');
      const megabytes = process.memoryUsage().heapUsed / 1e6;
      seen.least = Math.min(seen.least, megabytes);
      seen.most = Math.max(seen.most, megabytes);
    }
    if (FUZZ_SECONDS) console.log(seen);
    // Guards against a run in which the damage had no effect: the network drops a peer at its
    // tenth counted fault.
    expect(seen.dropped).toBeGreaterThan(0);
    const transfer = await chain.create('genesis', 'TRANSFER_ASSET', chain.coins(6n), {
      recipientId: accounts.alice.address,
    });
    expect((await chain.forge(transfer)).transactions).toHaveLength(1);
  },
  SECONDS * 1000 + 120_000,
);

it('ends a connection whose message is too large', async () => {
  const url = await listenForPeers((endpoint) => network.add(endpoint));
  const socket = new WebSocket(url);
  socket.on('error', () => undefined);
  await once(socket, 'open');
  socket.send(new Uint8Array(64 * 1024 * 1024 + 1));
  await once(socket, 'close');
});

it('accepts at most ten connections from one machine at a time', async () => {
  const url = await listenForPeers((endpoint) => network.add(endpoint));
  const knock = async () => {
    const socket = new WebSocket(url);
    await once(socket, 'open');
    return socket;
  };
  const guests = await Promise.all(Array.from({ length: 10 }, knock));
  // The refused socket emits an error before it opens, and once() turns that into a rejection.
  await expect(knock()).rejects.toThrow('503');
  guests[0].close();
  // The place becomes free only after the server has noticed the closing, so this knocks until it
  // is let in.
  await vi.waitFor(knock);
});

it('disconnects a peer that does not confirm the end of the connection', async () => {
  const close = vi.fn();
  const url = await listenForPeers((endpoint) => {
    endpoint.onClose(close);
    endpoint.onMessage(() => endpoint.close('enough'));
  });
  const socket = new WebSocket(url);
  await once(socket, 'open');
  // A paused socket reads nothing, so it never sees the closing frame and cannot answer it.
  // Sending still works.
  socket.pause();
  socket.send('something');
  await vi.waitFor(() => expect(close).toHaveBeenCalled(), 10_000);
});
