/*
 * Applies a transaction and then, recursively, the ones it carries or releases. `applyTransaction`
 * applies one transaction and hands it to `applyCarried`, which chooses by type what follows and
 * calls `applyTransaction` again for it, while `depth` limits the recursion. The result of a macro
 * call is linked to its call in a map shared by the whole module, from which `idOf` makes its id.
 */
import type { TransactionGetterHelper } from '#chain-core/host/host-modules';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import type { ApplyEmitter } from '#chain-core/transactions/types/apply-events';
import { MAX_DEPTH } from '#chain-core/transactions/types/composite-types';
import { Injectable } from '#toolkit/module-store';
import { HostHelpers } from '#chain-core/host/host-helpers';

/**
 * From a macro's result to the call that produced it. The key is the object itself, so a copy of
 * the result would get its plain signature as id. Weak keys let entries go together with their
 * transactions.
 */
const callOf = new WeakMap<Transaction, Transaction>();

/**
 * The id under which hosts keep an applied transaction: its signature. Transactions made from the same macro template
 * also share its signature, so their ids are made from the signatures of the macro calls.
 */
export function idOf(transaction: Transaction): string {
  const call = callOf.get(transaction);
  // If a call has the signature "ab", its result gets "abff". If that result is a macro call too,
  // its own result gets "abffff".
  return call ? `${idOf(call)}ff` : transaction.signature;
}

/** Applies a transaction together with those that take effect with it. */
@Injectable('blockUtils', { dependencies: ['config', TransactionCore, HostHelpers] })
export class BlockUtils {
  constructor(
    private readonly config: ChainConfig,
    private readonly transactionCore: TransactionCore,
    private readonly hosts: HostHelpers,
  ) {}

  /**
   * Each step is awaited, so a transaction is applied before those it carries. An error ends the
   * rest, and nothing is undone here.
   */
  async applyTransaction(
    emitter: ApplyEmitter,
    getter: TransactionGetterHelper | undefined,
    transaction: Transaction,
    depth = 0,
  ): Promise<void> {
    const field = { prop: 'depth', field: MAX_DEPTH, target: 'transactions' };
    // The outermost transaction has depth 0. If the limit were 3, depths 0 to 2 would pass and 3
    // would be refused, after the outer transactions have been applied.
    ensure(depth < MAX_DEPTH, 'PROP_SHOULD_LTE_FIELD', field);
    const type = this.transactionCore.getTransactionFactoryFromType(transaction.type);
    await type.applyTransaction(transaction, emitter);
    await this.applyCarried(emitter, getter, transaction, depth + 1);
  }

  /**
   * `depth` is that of the transactions to be applied next, not of `transaction`. For types
   * without a case, nothing follows.
   */
  private async applyCarried(
    emitter: ApplyEmitter,
    getter: TransactionGetterHelper | undefined,
    transaction: Transaction,
    depth: number,
  ): Promise<void> {
    switch (this.transactionCore.transactionHelper.keyOf(transaction.type)) {
      case 'MULTIPLE':
        // An inner transaction may carry or release others itself, so both branches follow it
        // further, one after the other in the order of the list.
        for (const inner of transaction.carried) {
          // On chains with delegates, `type.applyTransaction` has already applied the inner transactions.
          if (this.config.generation.delegates) await this.applyCarried(emitter, getter, inner, depth);
          else await this.applyTransaction(emitter, getter, inner, depth);
        }
        break;
      case 'PROMISE_RESOLVE':
        await this.applyTransaction(emitter, getter, await this.findReleased(transaction, getter), depth);
        break;
      case 'MACRO_CALL': {
        const result = await this.findReleased(transaction, getter);
        // Must come before the result is applied, so that `idOf` already gives the right id to
        // whatever asks during the application.
        callOf.set(result, transaction);
        await this.applyTransaction(emitter, getter, result, depth);
        break;
      }
    }
  }

  /** Finds the promised transaction, or the macro's template with the inputs filled in. */
  private async findReleased(
    transaction: Transaction,
    given: TransactionGetterHelper | undefined,
  ): Promise<Transaction> {
    const getter = this.hosts.get('transactionGetterHelper', given);
    // Called only for the two types named here, so if `resolve` is missing, `call` is present. The
    // `call!` below relies on this.
    const { resolve, call } = transaction.asset as Partial<
      TransactionOf<'PROMISE_RESOLVE'>['asset'] & TransactionOf<'MACRO_CALL'>['asset']
    >;
    const released = resolve
      ? await getter.getPromiseTransaction(resolve.promiseId)
      : await getter.getMacroCallTransaction(call!.macroId, call!.inputs);
    // Refuses an unknown promise or macro by its id, before the transaction is recombined.
    ensure(released, 'NOT_EXIST', {
      prop: resolve ? `promise transaction ${resolve.promiseId}` : `macro transaction ${call!.macroId}`,
      target: 'blockChain',
    });
    return this.transactionCore.recombineTransaction(released);
  }
}
