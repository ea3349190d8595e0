/*
 * Feeds hand-made arguments and answers to the comparisons of isAskedFor, without any channel
 * between them. One signed transaction, recorded at height 5 and index 70, is the answer in the
 * query and download tables, so each row varies the request around it. The block test needs no
 * message model and calls its comparison directly with plain objects.
 */
import { expect, it } from 'vitest';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import { senderId, sign } from '#chain-core/transactions/testing/sample-transactions';
import { isAskedFor } from './asked-for';
import type { AnswerOf, ArgumentOf, CommandName } from './commands';
import { channelMessages } from './messages';
import { sampleBlock } from './testing/sample-peers';

const { TransactionInBlock } = transactionModels('general');
const messages = channelMessages('general');
const transaction = await sign('SIGNATURE', { publicKey: 'ab'.repeat(32) }, { recipientId: undefined });
const { type, signature } = transaction;
const record = new TransactionInBlock({ height: 5, tIndex: 70, transaction });
const other = 'cHMsViFHVaa5VAh1f57Br4e92keVh1HDsu';

function isAccepted(name: CommandName, argument: object, answer: object): boolean {
  // The cast joins the differently typed comparisons into one signature, so the compiler no longer
  // checks that an argument fits its command. Building the real message fills in lists such as
  // `types`, whose length the comparison reads without a check.
  const compare = isAskedFor[name] as (
    argument: ArgumentOf<CommandName>,
    answer: AnswerOf<CommandName>,
  ) => boolean;
  const argumentName = name === 'DOWNLOAD_TRANSACTION' ? 'DownloadTransactionArg' : 'QueryTransactionArg';
  return compare(new messages[argumentName](argument), answer as never);
}

it.each<[object, boolean]>([
  [{ minHeight: 5, maxHeight: 5, type, senderId, signature }, true],
  [{ types: ['x', type], address: senderId, limit: 1 }, true],
  [{ minHeight: 6 }, false],
  [{ maxHeight: 4 }, false],
  [{ type: 'x' }, false],
  [{ types: ['x'] }, false],
  [{ signature: 'ab' }, false],
  [{ senderId: other }, false],
  [{ recipientId: other }, false],
  [{ address: other }, false],
  [{ lns: 'x' }, false],
  [{ storage: { key: 'a', value: 'b' } }, false],
  [{ range: 'x' }, false],
  [{ trusteeId: other }, false],
  [{ purchaseDAppid: 'x' }, false],
])('accepts an answer to the query %j: %s', (query, isFitting) => {
  expect(isAccepted('QUERY_TRANSACTION', { query, sort: {} }, { transactions: [record] })).toBe(isFitting);
});

it('refuses more transactions than the limit', () => {
  // Both records fit the query and repeats aren't looked for here, so the count of 2 against a
  // limit of 1 is what fails.
  const transactions = [record, record];
  expect(isAccepted('QUERY_TRANSACTION', { query: { limit: 1 }, sort: {} }, { transactions })).toBe(false);
});

// The second run covers indexes 69 and 70, so a partial answer passes. The third row has room for
// two records but gets the same place twice.
it.each<[object, number, boolean]>([
  [{ height: 5, tIndex: 70, length: 1 }, 1, true],
  [{ height: 5, tIndex: 69, length: 2 }, 1, true],
  [{ height: 5, tIndex: 70, length: 2 }, 2, false],
  [{ height: 5, tIndex: 71, length: 9 }, 1, false],
  [{ height: 4, tIndex: 70, length: 1 }, 1, false],
])('accepts a download of %j with %i records: %s', (run, times, isFitting) => {
  const transactions = Array.from({ length: times }, () => record);
  expect(isAccepted('DOWNLOAD_TRANSACTION', { tIndexes: [run] }, { transactions })).toBe(isFitting);
});

it('compares a block by its height, its signature, or both', () => {
  const block = sampleBlock(7);
  const isBlock = (query: object) =>
    isAskedFor.QUERY_BLOCK!({ query } as never, { someBlock: { block } } as never);
  // Height 8 fails even with the right signature, because both conditions must hold if both are
  // given.
  expect(
    [
      { height: 7 },
      { signature: block.signature },
      { height: 8, signature: block.signature },
      { signature },
    ].map(isBlock),
  ).toEqual([true, true, false, false]);
});
