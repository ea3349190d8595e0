import type { AnswerOf, ArgumentOf } from '#chain-core/network/commands';
import { matchesQuery } from '#chain-core/network/asked-for';
import { channelMessages, ChannelResponseStatus } from '#chain-core/network/messages';
import { blockModels } from '#chain-core/model/blocks/block-models';
import { tIndexOf, type TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import type { ChainNode } from '../chain-node';

type Query = ArgumentOf<'QUERY_TRANSACTION'>;
type Run = AnswerOf<'INDEX_TRANSACTION'>['tIndexes'][number];

/** The most transactions in one answer. Nodes like this one ask for no more. */
const MOST_RECORDS = 100;
/** The most transactions that one search reads. */
const MOST_SEARCHED = 5000;

/** The request is valid, but costs more work than this node does for others. */
export class TooMuchWork extends RangeError {}

/** Answers peers from the chain that this node has. */
export class ChainArchive {
  private readonly messages = channelMessages(this.node.config.generation.name);
  private readonly blockKinds = blockModels(this.node.config.generation.name);

  constructor(private readonly node: ChainNode) {}

  /** Answers with the block's stored bytes, without decoding them: peers that catch up ask for thousands of blocks. */
  block({ query }: ArgumentOf<'QUERY_BLOCK'>): Uint8Array {
    const { blocks, core } = this.node;
    const height = query.signature ? blocks.heightOf(query.signature) : query.height;
    const bytes = height && blocks.column<Uint8Array>('bytes', height);
    const someBlock =
      bytes &&
      new this.blockKinds.TypedBlockHolder({ type: core.blockHelper.parseTypeByHeight(height), bytes });
    const answer = { status: ChannelResponseStatus.success, someBlock: someBlock || undefined };
    return new this.messages.QueryBlockReturn(answer).getBytes();
  }

  transactions({ query, sort }: Query): TransactionInBlock[] {
    const { blocks } = this.node;
    const { offset, limit, signature, senderId: sender, recipientId: recipient } = query;
    const { address, blockSignature } = query;
    const block = blockSignature ? (blocks.heightOf(blockSignature) ?? NaN) : undefined;
    const minHeight = Math.max(query.minHeight ?? 0, block ?? 0);
    const maxHeight = Math.min(query.maxHeight ?? Number.MAX_SAFE_INTEGER, block ?? Infinity);
    // Also true for an unknown block, whose height is NaN.
    if (!(minHeight <= maxHeight)) return [];
    const end = offset + Math.min(limit || MOST_RECORDS, MOST_RECORDS);
    if (signature) {
      const range = { start: minHeight, end: maxHeight };
      const found = blocks.transaction(signature, range)?.record();
      return found && matchesQuery(found, query) ? [found].slice(offset, end) : [];
    }
    const found: TransactionInBlock[] = [];
    let searched = 0;
    let matched = 0;
    // Leaves out the type, which has no index: for a rare type, SQLite would read the whole chain.
    const conditions = { minHeight, maxHeight, sender, recipient, address };
    const options = { isReversed: sort.tIndex === -1, limit: MOST_SEARCHED + 1 };
    for (const { record } of blocks.search(conditions, options)) {
      if (++searched > MOST_SEARCHED) throw new TooMuchWork('This search takes too long: ask for less');
      if (!matchesQuery(record, query)) continue;
      if (matched++ >= offset) found.push(record);
      if (matched === end) break;
    }
    return found;
  }

  /** Finds transactions, and returns their heights and indexes. */
  places(query: Query): object[] {
    return this.transactions(query).map((record) => {
      const tIndex = tIndexOf(record);
      return { height: record.height, tIndex, index: tIndex, length: 1 };
    });
  }

  /** Finds runs of transactions by their heights and indexes, as `places` returns them. */
  recordsAt(runs: readonly Run[]): TransactionInBlock[] {
    const found: TransactionInBlock[] = [];
    for (const run of runs.slice(0, MOST_RECORDS)) {
      const [first] = this.node.blocks.records(run.height, 0, 1);
      if (!first) continue;
      const from = tIndexOf(run) - tIndexOf(first);
      const count = Math.min(run.length, MOST_RECORDS - found.length);
      if (from >= 0 && count > 0) found.push(...this.node.blocks.records(run.height, from, count));
    }
    return found;
  }
}
