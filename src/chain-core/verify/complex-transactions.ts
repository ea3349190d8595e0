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
  minHeight: number;
  count: number;
  readonly ids: string[];
}

/** Finds the transactions that promises and macros stand for. The host remembers them in its cache, if it has one. */
@Injectable('complexTransactionLogicHelper', { dependencies: [TransactionCore, HostHelpers] })
export class ComplexTransactionLogicHelper {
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
    return this.find(`${macroId}_${signature}`, prop, () =>
      transactions.getMacroCallTransaction(macroId, inputs),
    );
  }

  getPromiseTransaction(
    promiseId: string,
    transactions: TransactionGetterHelper = this.hosts.get('transactionGetterHelper'),
  ): Promise<Transaction> {
    const prop = `Promise transaction ${promiseId}`;
    return this.find(promiseId, prop, () => transactions.getPromiseTransaction(promiseId));
  }

  private async find(key: string, prop: string, ask: () => Found<TransactionJson>): Promise<Transaction> {
    const cache = this.hosts.find('memoryCache');
    const known = await cache?.getCache(key);
    if (known !== undefined) return known as Transaction;
    const found = await ask();
    ensure(found, 'NOT_EXIST', { prop, target: 'blockChain' });
    const transaction = await this.transactionCore.recombineTransaction(found);
    await cache?.setCache(key, transaction);
    return transaction;
  }

  /** @param skipsPromised what waits in a promise may well be there already when the promise is looked at again. */
  async getCheckRepeatInfo(transaction: Transaction, skipsPromised = false): Promise<RepeatInfo> {
    const info: RepeatInfo = { minHeight: transaction.applyBlockHeight, count: 0, ids: [] };
    await this.visit(transaction, skipsPromised, info, MAX_DEPTH);
    return info;
  }

  private async visit(transaction: Transaction, skipsPromised: boolean, info: RepeatInfo, left: number) {
    ensure(left > 0, 'PROP_SHOULD_LTE_FIELD', { prop: 'depth', field: MAX_DEPTH, target: 'transactions' });
    for (const inner of await this.reachedBy(transaction, skipsPromised))
      await this.visit(inner, skipsPromised, info, left - 1);
    info.minHeight = Math.min(info.minHeight, transaction.applyBlockHeight);
    info.count++;
    info.ids.push(transaction.signature);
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
