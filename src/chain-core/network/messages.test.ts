/*
 * Encodes sample messages and hands the bytes to the helper's `box` methods, so that decoding and
 * checking are tested together. `faultOf` turns the outcome into a text, or undefined if the
 * message is accepted, which lets one table cover many messages. The later tests look at
 * signatures inside answers and at failures that a peer reports.
 */
import { expect, it } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { sign, signature } from '#chain-core/transactions/testing/sample-transactions';
import type { Exception } from '#toolkit/exceptions';
import { Resolve } from '#toolkit/module-store';
import { ChainChannelHelper } from './chain-channel-helper';
import { ChannelErrorReturn, channelMessages, ChannelResponseStatus, type MessageName } from './messages';
import { reportedFailure } from './reported-failure';

/**
 * The helper and the message classes must belong to the same generation. The cases below rely on
 * its field `tIndex` and on hashes written as 64 characters.
 */
const helper = Resolve(ChainChannelHelper, sampleModules('general'));
const messages = channelMessages('general');

/** The error of an invalid message, or undefined. */
async function faultOf(name: MessageName, fields: object): Promise<string | undefined> {
  try {
    // `await` copes with methods that return the answer directly as well as with those that return
    // a promise, so both kinds of failure reach the `catch`.
    await helper[`box${name}`](new messages[name](fields).getBytes());
    return undefined;
  } catch (error) {
    // Unexpected errors also end up as text, and then show as a mismatch with the expected fault.
    const { message, detail } = error as Exception;
    return detail?.['function'] ? `${message} in ${String(detail['function'])}` : message;
  }
}

const success = ChannelResponseStatus.success;
const wrong = (field: string) => `Invalid params field: ${field}`;
const noConditions = 'Invalid QueryTransaction query params, no query conditions';
const address = 'cHMsViFHVaa5VAh1f57Br4e92keVh1HDsu';

// Each case has a message name, its fields and the expected fault, with undefined for a valid
// message. `minHeight: 0` serves as the smallest valid condition, so that the sort order is the
// only thing left to fail.
it.each<[MessageName, object, string | undefined]>([
  ['QueryTransactionArg', { query: { offset: 1, limit: 1, types: [] }, sort: {} }, noConditions],
  ['QueryTransactionArg', { query: { minHeight: 0 }, sort: {} }, undefined],
  ['QueryTransactionArg', { query: { minHeight: 0 }, sort: { tIndex: 0 } }, wrong('tIndex 0')],
  ['QueryTransactionArg', { query: { minHeight: 0 }, sort: { tIndex: -1 } }, undefined],
  ['QueryTransactionArg', { query: { types: ['x'] }, sort: {} }, wrong('types.type x')],
  ['QueryTransactionArg', { query: { signature: 'ab' }, sort: {} }, wrong('signature ab')],
  [
    'QueryTransactionArg',
    { query: { senderId: 'b'.repeat(41) }, sort: {} },
    wrong(`senderId ${'b'.repeat(41)}`),
  ],
  ['QueryTransactionArg', { query: { storage: { key: '', value: 'x' } }, sort: {} }, wrong('storage.key ')],
  ['QueryTransactionArg', { query: { storage: { key: 'k', value: '' } }, sort: {} }, wrong('storage.value ')],
  [
    'QueryTindexArg',
    { query: { senderId: 'bob' }, sort: {} },
    `${wrong('senderId bob')} in boxQueryTindexArg.query`,
  ],
  ['QueryTindexArg', { query: { senderId: address }, sort: {} }, undefined],
  ['QueryBlockArg', { query: { height: 0 } }, 'Invalid QueryBlockArg query params, no query conditions'],
  ['QueryBlockArg', { query: { height: 0, signature } }, undefined],
  ['QueryBlockArg', { query: { signature: 'ab' } }, wrong('signature')],
  ['ReadBlobArg', { start: 5, end: 5 }, 'Invalid Read Blob range'],
  ['ReadBlobArg', { start: 0, end: 1 }, undefined],
  ['OpenBlobArg', { hash: 'a'.repeat(63) }, 'Invalid Open Blob query params, wrong sha256 value'],
  ['OpenBlobArg', { algorithm: 'MD5', hash: 'a'.repeat(64) }, undefined],
  ['DownloadTransactionArg', {}, 'Invalid Download transaction query params, no query conditions'],
  ['DownloadTransactionArg', { tIndexes: [{ height: 0, tIndex: 0, length: 1 }] }, wrong('height 0')],
  ['DownloadTransactionArg', { tIndexes: [{ height: 1, tIndex: 0, length: 0 }] }, wrong('length 0')],
  ['NewTransactionReturn', { status: success, minFee: '-1' }, wrong('minFee')],
  ['NewTransactionReturn', { status: success, minFee: '1.5' }, wrong('minFee')],
  ['NewTransactionReturn', { status: success, minFee: '0' }, undefined],
  ['NewTransactionReturn', { status: ChannelResponseStatus.busy, minFee: 'x' }, undefined],
  [
    'GetTransactionInBlockArg',
    { query: { tIndexRanges: [5, 1] } },
    `${wrong('tIndexRanges 5,1')} in boxGetTransactionInBlockArg.query.tIndexRanges`,
  ],
])('checks %s with %j', async (name, fields, fault) => {
  expect(await faultOf(name, fields)).toBe(fault);
});

it('checks the transactions of an answer if it reports success', async () => {
  const transaction = await sign('SIGNATURE', { publicKey: 'ab'.repeat(32) }, { recipientId: undefined });
  // The fee changes after signing, so the signature no longer fits. The forged transaction stands
  // second: a check that stopped after the first would miss it.
  const forged = transaction.with({ fee: '8' });
  const answer = (status: number) => ({ status, transactions: [{ transaction }, { transaction: forged }] });
  expect(await faultOf('QueryTransactionReturn', answer(success))).toBe(
    'Invalid QueryTransactionReturn signature',
  );
  expect(await faultOf('QueryTransactionReturn', answer(ChannelResponseStatus.busy))).toBeUndefined();
});

it('reads a reported failure as the answer to any request', () => {
  // Works because all answers begin with the same two fields, status and error. The peer info has
  // no bytes here and stays undefined.
  const failure = new ChannelErrorReturn({ status: ChannelResponseStatus.error, error: { message: 'No' } });
  const answer = helper.boxGetPeerInfoReturn(failure.getBytes());
  // 3 is `ChannelResponseStatus.error`, as the enum counts from 1.
  expect([answer.status, answer.error?.message, answer.peerInfo]).toEqual([3, 'No', undefined]);
});

it('ignores the detail of a reported failure if it is too long', () => {
  const failureWith = (detail: object) =>
    reportedFailure(new ChannelErrorReturn({ error: { message: 'No', detailJSON: JSON.stringify(detail) } }));
  expect(failureWith({ field: 'fee' }).detail).toEqual({ field: 'fee' });
  // 5000 empty objects make 15011 characters of JSON. The detail is then dropped as a whole, not
  // cut short.
  expect(failureWith({ field: Array(5000).fill({}) }).detail).toEqual({});
});
