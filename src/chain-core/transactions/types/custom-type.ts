import { isFlatEnough } from '#chain-core/certificates/signed-documents';
import { ensure } from '#chain-core/model/errors/refusals';
import { CustomModel } from '#chain-core/model/transactions/composite-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { Resolve } from '#toolkit/module-store';
import type { ApplyStep } from './apply-events';
import type { TransactionTypeBase } from './type-base';
import type { TransactionBody, TypeTable } from './type-rules';

/** Hosts add this object to their modules, as `customTransactionCenter`, to define their own transactions. */
export interface CustomTransactionCenter {
  verify(
    body: TransactionBody,
    asset: { readonly custom: object },
  ): Promise<{ ret: boolean; message: string }>;
  /** Whether the transaction is valid in the present state of the chain. */
  logicVerify?(transaction: Transaction): Promise<{ readonly ret: boolean }>;
  /** Returns the changes of the transaction, as the events that other types emit. */
  apply(transaction: Transaction): Promise<readonly ApplyStep[]>;
}

export const customType = {
  CUSTOM: {
    recipient: 'up to the host',
    async verify(record, body) {
      const content = record instanceof CustomModel ? record.content : JSON.stringify(record);
      ensure(isFlatEnough(content), 'PROP_IS_INVALID', { prop: 'content', target: 'custom' });
      const custom: object = record instanceof CustomModel ? record.toJSON() : record;
      const answer = await this.transactionCore.customTransactionCenter?.verify(body, { custom });
      ensure(!answer || answer.ret, 'CUSTOM_TRANS_VERIFY_FAIL', { message: answer?.message });
    },
    *changes(_record, _parties, transaction) {
      yield results(this, transaction);
    },
  },
} satisfies TypeTable;

/** Loads the verifier of the results at its first use, because wallets have no such transactions. */
async function* results(
  { transactionCore: core, transactionHelper }: TransactionTypeBase,
  transaction: Transaction,
): AsyncIterable<ApplyStep> {
  const applied = await core.customTransactionCenter?.apply(transaction);
  if (!applied?.length) return;
  const { ApplyResultVerifier } = await import('./apply-result-verifier');
  const verifier = Resolve(ApplyResultVerifier, transactionHelper.modules);
  for (const result of applied) {
    verifier.verifyApplyResult(result, transaction);
    yield result;
  }
}
