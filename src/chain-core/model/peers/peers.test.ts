/*
 * Checks the numbering of the commands and sends the peer messages through encoding and decoding.
 * Most cases build a model from plain values, decode its bytes and compare the result, so they
 * cover the accessors and `assign` overrides together with the message format. The last case runs
 * once for each generation, because the available fields differ.
 */
import { expect, it } from 'vitest';
import { ensure } from '../errors/refusals';
import { ChannelCommand } from './channel-command';
import { ExceptionModel } from './exception-model';
import {
  GeneratingProgressEventModel,
  NodeStatus,
  NodeStatusModel,
  PeerScanningProgressEventModel,
  ProgressEventModel,
  ProgressMode,
} from './node-status';
import { peerModels } from './peer-models';

it('gives every request its own number, and its response the next one', () => {
  const requests = [ChannelCommand.QUERY_BLOCK, ChannelCommand.GET_TRANSACTIONINBLOCK];
  // A numeric enum also maps each number back to its name, so `code + 1` finds the name of the
  // response.
  expect(requests.map((code) => ChannelCommand[code + 1])).toEqual([
    'QUERY_BLOCK_RETURN',
    'GET_TRANSACTIONINBLOCK_RETURN',
  ]);
  // `Object.values` of a numeric enum returns the names as well as the numbers, so the names are
  // filtered out.
  const codes = Object.values(ChannelCommand).filter((code) => typeof code === 'number');
  // The filter leaves out 0 and 1, which belong to responses, and the odd response codes. Each
  // remaining request must be a power of two: 4096 gives exactly 12, while a code such as 6 would
  // fail.
  expect(
    codes.filter((code) => code > 1 && code % 2 === 0).every((code) => Number.isInteger(Math.log2(code))),
  ).toBe(true);
});

it('limits the progress to its total', () => {
  const read = (progress: object) => {
    const { loaded, buffer } = ProgressEventModel.decode(
      ProgressEventModel.fromObject({ total: 100, ...progress }).getBytes(),
    );
    return [loaded, buffer];
  };
  // Both numbers are above the total of 100, so both are read as 100. The limit is applied after
  // decoding, as it would be for a peer's report.
  expect(read({ loaded: 150, buffer: 120 })).toEqual([100, 100]);
  expect(read({ loaded: 40 })).toEqual([40, 0]);
});

it('starts a new progress with each status', () => {
  const status = new NodeStatusModel();
  status.status = NodeStatus.GENERATING;
  status.status = NodeStatus.PEER_SCANNING;
  const { progressEvent } = status.progress;
  expect(progressEvent).toBeInstanceOf(PeerScanningProgressEventModel);
  expect(progressEvent!.mode).toBe(ProgressMode.BUFFER);
  expect(status.generatingProgressEvent).toBeUndefined();
  // Setting the same status again must not replace the progress, and the generating event goes to
  // its own slot. `toBe` below checks both, because it compares the identity of the object.
  status.status = NodeStatus.PEER_SCANNING;
  status.progressEvent = new GeneratingProgressEventModel({ total: 3 });
  expect(status.progress.progressEvent).toBe(progressEvent);
  // Changes the object that the model itself holds, so the new total must appear in the encoded
  // bytes.
  progressEvent!.total = 7;
  const read = NodeStatusModel.decode(status.getBytes());
  expect(NodeStatusModel.fromObject(read.toJSON()).toJSON()).toEqual({
    status: NodeStatus.PEER_SCANNING,
    progressEvent: { type: '', mode: ProgressMode.BUFFER, loaded: 0, buffer: 0, total: 7 },
  });
});

it('sends an exception to another node, with its values', () => {
  let refusal: unknown;
  try {
    // The amount is a bigint above the safe integers. It shows that the detail can be sent at all
    // and that no digit is lost, since it arrives as text.
    ensure(false, 'PARAM_LOST', { param: 'x', amount: 10n ** 20n });
  } catch (error) {
    refusal = error;
  }
  const sent = ExceptionModel.fromException(refusal as never);
  const read = ExceptionModel.decode(sent.getBytes());
  expect(read.toJSON()).toMatchObject({ message: 'params x lost', CODE: '001-00001', MODULE: 'MODEL' });
  expect(read.detail).toEqual({ param: 'x', amount: String(10n ** 20n) });
  // The first two texts fail to parse, and the third parses to a number. All three must give an
  // empty detail.
  for (const detailJSON of ['', '{', '5']) expect(new ExceptionModel({ detailJSON }).detail).toEqual({});
});

it.each(['general', 'homeChain', 'dunmore'] as const)(
  'writes and reads the messages of the %s generation',
  (name) => {
    const { PeerInfoModel, NewBlockModel, QueryTransactionArgModel } = peerModels(name);
    const service = { onlineUser: 3, paidsourceChainName: 'ravelin', delegateAddress: 'd' };
    const info = PeerInfoModel.fromObject({
      uid: 'n',
      height: 5,
      serviceInfo: { a: [1] },
      servicePeerInfo: [service],
    });
    const read = PeerInfoModel.decode(info.getBytes());
    expect(read.toJSON()).toMatchObject({ uid: 'n', height: 5, serviceInfo: { a: [1] }, peerLinkCount: 0 });
    const [offered] = read.servicePeerInfo;
    expect(offered.toJSON()).toMatchObject({ onlineUser: 3, paidsourceChainName: 'ravelin' });
    // Of the three generations, only `homeChain` has no delegates. The address in the input is
    // dropped there without an error.
    expect('delegateAddress' in offered.toJSON()).toBe(name !== 'homeChain');
    const changed = offered.with({});
    changed.servicePeerInfo = { onlineUser: 4 };
    // The new record has no `paidsourceChainName`, so the earlier `ravelin` must be gone, not
    // kept.
    expect(changed.toJSON()).toMatchObject({ onlineUser: 4, paidsourceChainName: '' });

    const block = NewBlockModel.fromObject({ height: 2, generatorPublicKey: 'ab', blockParticipation: '7' });
    expect('blockParticipation' in NewBlockModel.decode(block.getBytes()).toJSON()).toBe(
      name !== 'homeChain',
    );
    const query = QueryTransactionArgModel.fromObject({
      types: ['a'],
      storage: { key: 'k', value: 'v' },
    }).toJSON();
    expect(query).toMatchObject({ types: ['a'], storage: { key: 'k', value: 'v' } });
    // An optional field that isn't set must be missing from the JSON, not present with an empty
    // value.
    expect('signature' in query).toBe(false);
  },
);
