import type { Found, StoredTransaction, TransactionGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { MAX_DEPTH } from '#chain-core/transactions/types/composite-types';
import { Injectable } from '#toolkit/module-store';

/**
 * The signatures and the lowest `applyBlockHeight` of what `allIn` returns, without the transactions that macro calls
 * make. Those have the signature of the macro's template: if they counted, anybody could send the template, after which
 * nobody could call the macro.
 */
export interface RepeatInfo {
  readonly minHeight: number;
  readonly count: number;
  readonly ids: string[];
}

/** Finds what promises hold and what macro calls result in. Caches both if the host has a `memoryCache`. */
@Injectable('complexTransactionLogicHelper', { dependencies: [TransactionCore, HostHelpers] })
export class ComplexTransactionLogicHelper {
  /**
   * The inputs of each cached result. A macro call inside a template keeps its signature when the inputs change, so the
   * cache key alone could find a result for other inputs.
   */
  private readonly valuesOf = new WeakMap<object, string>();

  constructor(
    private readonly transactionCore: TransactionCore,
    private readonly hosts: HostHelpers,
  ) {}

  /** The macro's template, filled in with the inputs of this call. */
  getMacroCallTransaction(
    { asset: { call }, signature }: TransactionOf<'MACRO_CALL'>,
    transactions: TransactionGetterHelper = this.hosts.get('transactionGetterHelper'),
  ): Promise<Transaction> {
    const { macroId, inputs } = call;
    const prop = `Macro call transaction with macroId ${macroId}`;
    const ask = () => transactions.getMacroCallTransaction(macroId, inputs);
    return this.find(`${macroId}_${signature}`, prop, ask, JSON.stringify(inputs));
  }

  getPromiseTransaction(
    promiseId: string,
    transactions: TransactionGetterHelper = this.hosts.get('transactionGetterHelper'),
  ): Promise<Transaction> {
    const prop = `Promise transaction ${promiseId}`;
    return this.find(promiseId, prop, () => transactions.getPromiseTransaction(promiseId));
  }

  async clearCache(): Promise<void> {
    await this.hosts.find('memoryCache')?.clearCache();
  }

  private async find(
    key: string,
    prop: string,
    ask: () => Found<StoredTransaction>,
    values = '',
  ): Promise<Transaction> {
    const cache = this.hosts.find('memoryCache');
    const known = (await cache?.getCache(key)) as Transaction | undefined;
    if (known && (this.valuesOf.get(known) ?? values) === values) return known;
    const found = await ask();
    ensure(found, 'NOT_EXIST', { prop, target: 'blockChain' });
    const transaction = await this.transactionCore.recombineTransaction(found);
    this.valuesOf.set(transaction, values);
    await cache?.setCache(key, transaction);
    return transaction;
  }

  /** @param skipsPromised leaves out what a promise holds: the chain may rightly have it by now. */
  async getCheckRepeatInfo(transaction: Transaction, skipsPromised = false): Promise<RepeatInfo> {
    const { found, made } = await this.search(transaction, skipsPromised);
    const all = found.filter((one) => !made.has(one));
    return {
      minHeight: all.reduce((least, { applyBlockHeight }) => Math.min(least, applyBlockHeight), Infinity),
      count: all.length,
      ids: all.map(({ signature }) => signature),
    };
  }

  /**
   * The transaction, all that take effect with it and, unless `skipsPromised`, what promises among them hold, inner
   * ones first.
   */
  async allIn(transaction: Transaction, skipsPromised = false): Promise<readonly Transaction[]> {
    return (await this.search(transaction, skipsPromised)).found;
  }

  private async search(transaction: Transaction, skipsPromised: boolean): Promise<Search> {
    const search: Search = { skipsPromised, found: [], made: new Set(), released: 0, releasedBytes: 0 };
    await this.collect(transaction, search, MAX_DEPTH);
    return search;
  }

  private async collect(transaction: Transaction, search: Search, left: number): Promise<void> {
    checkLimit('depth', left > 0, MAX_DEPTH);
    for (const inner of await this.reachedBy(transaction, search))
      await this.collect(inner, search, left - 1);
    checkLimit('number', search.found.push(transaction) <= MOST_FOUND, MOST_FOUND);
  }

  /**
   * Returns the transactions that this one contains or releases. `PROMISE_RESOLVE` and `MACRO_CALL` contain at most a
   * copy of what they release, so the host is asked.
   */
  private async reachedBy(transaction: Transaction, search: Search): Promise<readonly Transaction[]> {
    const key = this.transactionCore.transactionHelper.keyOf(transaction.type);
    if (key === 'MULTIPLE') return transaction.carried;
    if (key === 'PROMISE') return search.skipsPromised || !transaction.kept ? [] : [transaction.kept];
    if (key !== 'PROMISE_RESOLVE' && key !== 'MACRO_CALL') return [];
    search.released += key === 'MACRO_CALL' ? PROMISES_PER_CALL : 1;
    checkLimit('released', search.released <= MOST_RELEASED, MOST_RELEASED);
    let released: Transaction;
    if (key === 'MACRO_CALL') {
      released = await this.getMacroCallTransaction(transaction as TransactionOf<'MACRO_CALL'>);
      search.made.add(released);
    } else {
      const { resolve } = (transaction as TransactionOf<'PROMISE_RESOLVE'>).asset;
      released = await this.getPromiseTransaction(resolve.promiseId);
    }
    search.releasedBytes += released.getBytes().length;
    const most = LARGEST_RELEASED * this.transactionCore.config.maxTransactionSize;
    checkLimit('released bytes', search.releasedBytes <= most, most);
    return [released];
  }
}

interface Search {
  readonly skipsPromised: boolean;
  readonly found: Transaction[];
  /** The transactions in `found` that were made by macro calls. */
  readonly made: Set<Transaction>;
  released: number;
  releasedBytes: number;
}

/** How many promises may take effect with one transaction: nested ones would multiply. */
const MOST_RELEASED = 100;
/**
 * How many bytes of promises and macro calls may take effect with one transaction, in transactions of the largest size:
 * an offer of thousands of assets takes long to check.
 */
const LARGEST_RELEASED = 4;
/** A macro call counts as this many promises, because its patterns and formulas take time. */
const PROMISES_PER_CALL = 10;
/**
 * How many transactions may take effect with one, or be promised by it. Without promises, a transaction has room for
 * about 1,400 payments.
 */
const MOST_FOUND = 2000;

function checkLimit(prop: string, isInside: boolean, field: number): void {
  ensure(isInside, 'PROP_SHOULD_LTE_FIELD', { prop, field, target: 'transactions' });
}
