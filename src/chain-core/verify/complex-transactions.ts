import type { Found, TransactionGetterHelper } from '#chain-core/host/chain-state';
import { HostHelpers } from '#chain-core/blocks/host-helpers';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction, TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { MAX_DEPTH } from '#chain-core/transactions/types/composite-types';
import { Injectable } from '#toolkit/module-store';

/** What a check for repetitions looks for: the transaction and all that it carries, those inside first. */
export interface RepeatInfo {
  readonly minHeight: number;
  readonly count: number;
  readonly ids: string[];
}

/** Finds the transactions that promises and macros stand for. The host remembers them in its cache, if it has one. */
@Injectable('complexTransactionLogicHelper', { dependencies: [TransactionCore, HostHelpers] })
export class ComplexTransactionLogicHelper {
  /** From which values results came. A call inside a template has one signature, whatever is filled in. */
  private readonly valuesOf = new WeakMap<object, string>();

  constructor(
    private readonly transactionCore: TransactionCore,
    private readonly hosts: HostHelpers,
  ) {}

  /** What the macro yields for the values of this call. */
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

  private async find(
    key: string,
    prop: string,
    ask: () => Found<TransactionJson>,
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

  /** @param skipsPromised what waits in a promise may well be there already when the promise is looked at again. */
  async getCheckRepeatInfo(transaction: Transaction, skipsPromised = false): Promise<RepeatInfo> {
    const all = await this.allIn(transaction, skipsPromised);
    return {
      minHeight: Math.min(...all.map(({ applyBlockHeight }) => applyBlockHeight)),
      count: all.length,
      ids: all.map(({ signature }) => signature),
    };
  }

  /** The transaction and all that take effect with it, those inside first. */
  async allIn(transaction: Transaction, skipsPromised = false, left = MAX_DEPTH): Promise<Transaction[]> {
    ensure(left > 0, 'PROP_SHOULD_LTE_FIELD', { prop: 'depth', field: MAX_DEPTH, target: 'transactions' });
    const all: Transaction[] = [];
    for (const inner of await this.reachedBy(transaction, skipsPromised))
      all.push(...(await this.allIn(inner, skipsPromised, left - 1)));
    all.push(transaction);
    return all;
  }

  /** The host's transactions, not the copies that resolves and calls carry. */
  private async reachedBy(transaction: Transaction, skipsPromised: boolean): Promise<readonly Transaction[]> {
    switch (this.transactionCore.transactionHelper.keyOf(transaction.type)) {
      case 'MULTIPLE':
        return transaction.carried;
      case 'PROMISE':
        return skipsPromised || !transaction.kept ? [] : [transaction.kept];
      case 'PROMISE_RESOLVE': {
        const { resolve } = (transaction as TransactionOf<'PROMISE_RESOLVE'>).asset;
        return [await this.getPromiseTransaction(resolve.promiseId)];
      }
      case 'MACRO_CALL':
        return [await this.getMacroCallTransaction(transaction as TransactionOf<'MACRO_CALL'>)];
      default:
        return [];
    }
  }
}
