import { moduleExceptions } from '#chain-core/model/errors/refusals';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { mapOrderedResultList, OrderedResultList } from '#toolkit/result-streams';
import { askAround, type Outcome } from './ask-around';
import { placeOf, type Place } from './asked-for';
import type { ChainChannel, TransactionSort } from './chain-channel';
import type { RequestOptions } from './channel-engine';
import type { AnswerOf } from './commands';
import { GroupBroadcasts, type GroupAborterOptions } from './group-broadcasts';
import { ListRun, type Verbose } from './list-run';
import type { ChannelFilter } from './parallel-task';
import { SerialRangeSet } from './serial-range-set';

const { error: logError, TimeOutException } = moduleExceptions('CHANNEL', 'ChainChannelGroup');

export interface RunOptions extends GroupAborterOptions {
  readonly channelFilter?: ChannelFilter;
  /** If true, the run doesn't wait for peers while the group is empty. */
  readonly abortWhenNoChainChannel?: boolean;
}

export interface PageOptions extends RunOptions {
  /** The most entries to ask for at once. */
  readonly queryUnitLength?: number;
}

export interface TransactionListQuery {
  readonly signature?: string;
  readonly maxHeight?: number;
  readonly offset?: number;
  readonly limit?: number;
  readonly [condition: string]: unknown;
}

export type TransactionIndex = AnswerOf<'INDEX_TRANSACTION'>['tIndexes'][number];

/** Consecutive transactions in a block. */
export interface PlaceRange extends Place {
  readonly length?: number;
}

const PAGE_SIZE = 100;
/** How many failures end a page or batch, and with it the list. */
const PATIENCE = 102;

/** The two lists that peers send in pages. */
const pagedQueries = {
  queryTransactions: {
    can: 'canQueryTransactions',
    limit: 'limitQueryTransactions',
    answer: ChannelCommand.QUERY_TRANSACTION_RETURN,
    results: 'transactions',
  },
  indexTransactions: {
    can: 'canIndexTransactions',
    limit: 'limitIndexTransactions',
    answer: ChannelCommand.INDEX_TRANSACTION_RETURN,
    results: 'tIndexes',
  },
} as const;

/** Fetches lists of transactions from several peers, part by part. */
export abstract class GroupLists extends GroupBroadcasts {
  private lastRun = 0;

  protected taskId(what: string): string {
    return `Group(${this.groupName}) ${what}-${Date.now()}.${++this.lastRun}`;
  }

  protected aborterOf(options: RunOptions) {
    return this.chainChannelHelper.parserAborterOptions(options, { channelGroup: this });
  }

  queryTransactions(
    query: TransactionListQuery,
    sort?: TransactionSort,
    options?: PageOptions,
    list = new OrderedResultList<TransactionInBlock>(),
  ): OrderedResultList<TransactionInBlock> {
    return resultsOf(this.queryTransactionsVerbose(query, sort, options), list);
  }

  indexTransactions(
    query: TransactionListQuery,
    sort?: TransactionSort,
    options?: PageOptions,
    list = new OrderedResultList<TransactionIndex>(),
  ): OrderedResultList<TransactionIndex> {
    return resultsOf(this.indexTransactionsVerbose(query, sort, options), list);
  }

  downloadTransactions(
    ranges: readonly PlaceRange[],
    options?: RunOptions,
    list = new OrderedResultList<TransactionInBlock>(),
  ): OrderedResultList<TransactionInBlock> {
    return resultsOf(this.downloadTransactionsVerbose(ranges, options), list);
  }

  /** The methods called `…Verbose` also return messages about the progress. */
  queryTransactionsVerbose(
    query: TransactionListQuery,
    sort?: TransactionSort,
    options?: PageOptions,
    list?: OrderedResultList<Verbose<TransactionInBlock>>,
  ): OrderedResultList<Verbose<TransactionInBlock>> {
    return this.queryPages('queryTransactions', query, sort, options, list);
  }

  indexTransactionsVerbose(
    query: TransactionListQuery,
    sort?: TransactionSort,
    options?: PageOptions,
    list?: OrderedResultList<Verbose<TransactionIndex>>,
  ): OrderedResultList<Verbose<TransactionIndex>> {
    return this.queryPages('indexTransactions', query, sort, options, list);
  }

  private queryPages<T>(
    name: keyof typeof pagedQueries,
    { offset = 0, limit = 0, ...query }: TransactionListQuery,
    sort: TransactionSort = {},
    options: PageOptions = {},
    given?: OrderedResultList<Verbose<T>>,
  ): OrderedResultList<Verbose<T>> {
    const kind = pagedQueries[name];
    const { maxHeight = 0 } = query;
    const wanted = query.signature ? 1 : limit || Infinity;
    const share = limit ? Math.ceil(limit / (this.size || 1)) : PAGE_SIZE;
    const unit = options.queryUnitLength ?? share;
    let delivered = 0;
    return this.fillList(name, kind, options, given, async ({ ask, tell }) => {
      const from = offset + delivered;
      let size = 0;
      const results = await ask({
        about: `<offset:${from},limit:${unit}>`,
        details: `\n[query:]${JSON.stringify(query)}\n[sort:]${JSON.stringify(sort)}`,
        filter: (channel) => channel.maybeHeight >= maxHeight,
        request(channel, requestOptions): Promise<Outcome> {
          size = Math.min(unit, wanted - delivered, channel[kind.limit]);
          return channel[name]({ ...query, offset: from, limit: size }, sort, requestOptions);
        },
        take: (answer) => (answer as unknown as Readonly<Record<string, readonly T[]>>)[kind.results],
      });
      for (const value of results) tell({ type: 'result', value });
      delivered += results.length;
      return results.length === size && delivered < wanted ? 'more' : 'end';
    });
  }

  downloadTransactionsVerbose(
    ranges: readonly PlaceRange[],
    options: RunOptions = {},
    given?: OrderedResultList<Verbose<TransactionInBlock>>,
  ): OrderedResultList<Verbose<TransactionInBlock>> {
    const kind = {
      can: 'canDownloadTransactions',
      answer: ChannelCommand.DOWNLOAD_TRANSACTION_RETURN,
    } as const;
    const places = placesIn(ranges);
    // About 70 % of the highest limit among the peers.
    const batchSize = Math.max(1, Math.ceil((this.limitDownloadTransactions || 1) / Math.SQRT2));
    let next = places.next();
    return this.fillList('downloadTransactions', kind, options, given, async ({ ask, tell }) => {
      const batch: Place[] = [];
      for (; !next.done && batch.length < batchSize; next = places.next()) batch.push(next.value);
      const order = new Map(batch.map((place, i) => [keyOf(place), i]));
      const height = Math.max(...batch.map((place) => place.height));
      const asked = this._formatHiList(batch);
      const records = batch.length
        ? await ask({
            about: `<${asked.map((run) => `${keyOf(run)}:${run.length}`).join(',')}`,
            filter: ({ maybeHeight }) => maybeHeight >= height,
            request: (channel, requestOptions) =>
              channel.downloadTransactions(asked.map(this.onWire), requestOptions),
            take: ({ transactions }) => (transactions.length === batch.length ? transactions : undefined),
          })
        : [];
      const placeIn = (record: TransactionInBlock) => order.get(keyOf(placeOf(record)))!;
      for (const value of [...records].sort((a, b) => placeIn(a) - placeIn(b)))
        tell({ type: 'result', value });
      return next.done ? 'end' : 'more';
    });
  }

  private readonly onWire = ({ height, tIndex, length }: Required<PlaceRange>) => ({
    height,
    [this.config.generation.place]: tIndex,
    length,
  });

  /** Combines consecutive places into ranges. */
  _formatHiList(places: readonly Place[]): Required<PlaceRange>[] {
    const blocks = new Map<number, Set<number>>();
    for (const { height, tIndex } of places)
      blocks.set(height, (blocks.get(height) ?? new Set()).add(tIndex));
    return [...blocks.entries()]
      .sort(([a], [b]) => a - b)
      .flatMap(([height, indexes]) =>
        new SerialRangeSet([...indexes].sort((a, b) => a - b))
          .getRangeSet()
          .map(({ start: tIndex, length }) => ({ height, tIndex, length })),
      );
  }

  /** Fills lists of all kinds. Asks one peer after another for each part. */
  private fillList<T>(
    name: keyof typeof pagedQueries | 'downloadTransactions',
    kind: {
      readonly can: 'canQueryTransactions' | 'canIndexTransactions' | 'canDownloadTransactions';
      readonly answer: ChannelCommand;
    },
    options: RunOptions,
    given: OrderedResultList<Verbose<T>> | undefined,
    fetchPart: (part: { ask: AskForPart; tell: ListRun<T>['tell'] }) => Promise<'more' | 'end'>,
  ): OrderedResultList<Verbose<T>> {
    const list = given ?? new OrderedResultList<Verbose<T>>();
    const taskId = this.taskId(name);
    const { channelFilter, abortWhenNoChainChannel } = options;
    const helpers = this.$startParallelTask(taskId, {
      channelFirewall: (channel) => channel[kind.can] && (channelFilter?.(channel) ?? true),
      abortWhenNoChainChannel,
      taskResponseCmd: kind.answer,
    });
    const aborter = this.aborterOf(options);
    const run = new ListRun(list, !!given, aborter, () => this.$releaseParallelTask(taskId));
    const ask: AskForPart = ({ about, details = '', filter, request, take }) => {
      const timeoutException = ({ chainChannel: { address } }: { chainChannel: { address: string } }) =>
        new TimeOutException(`peer(${address}) ${name}(${about}) timeout.${details}`);
      return askAround({
        helpers,
        filter,
        ask: (channel) => request(channel, { ...this.requestOptions(aborter), timeoutException }),
        take,
        patience: PATIENCE,
        isOver: () => run.isOver,
        tell: run.tell,
        onFailure: (failure, times) => {
          if (TimeOutException.is(failure)) return;
          logError('[GROUP]:%s [QUERY]:%s%s [TIMES]:%d %o', this.groupName, about, details, times, failure);
        },
      });
    };
    void run.fill(() => fetchPart({ ask, tell: run.tell }));
    return list;
  }
}

type AskForPart = <Answer extends Outcome, Result>(part: {
  /** Names the part in errors and in the log. */
  readonly about: string;
  readonly details?: string;
  readonly filter: ChannelFilter;
  readonly request: (channel: ChainChannel, options: RequestOptions) => Promise<Answer>;
  readonly take: (answer: Answer) => Result | undefined;
}) => Promise<Result>;

function keyOf({ height, tIndex }: Place): string {
  return `${height}/${tIndex}`;
}

/** Yields each place once, in the given order. A generator, because a peer may have reported a range of billions. */
function* placesIn(ranges: readonly PlaceRange[]): Generator<Place, undefined> {
  const seen = new Set<string>();
  for (const { height, tIndex, length = 1 } of ranges) {
    for (let i = 0; i < Math.max(1, length); i++) {
      const place = { height, tIndex: tIndex + i };
      if (seen.has(keyOf(place))) continue;
      seen.add(keyOf(place));
      yield place;
    }
  }
}

function resultsOf<T>(
  verbose: OrderedResultList<Verbose<T>>,
  list: OrderedResultList<T>,
): OrderedResultList<T> {
  mapOrderedResultList<Verbose<T>, T>(verbose, list, (item) =>
    item.type === 'result' ? { filter: true, map: item.value } : { filter: false },
  );
  return list;
}
