import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { MessageModel } from '#chain-core/model/wire/message-model';
import { Resolve } from '#toolkit/module-store';
import type { ApplyStep } from './apply-events';
import type { TransactionTypeBase } from './type-base';
import type { TransactionBody, TypeTable } from './type-rules';

/** What a host puts under this name into the modules of a chain, to have transactions of its own. */
export interface CustomTransactionCenter {
  verify(
    body: TransactionBody,
    asset: { readonly custom: object },
  ): Promise<{ ret: boolean; message: string }>;
  /** Whether the transaction is valid against the present state of the chain. */
  logicVerify?(transaction: Transaction): Promise<{ readonly ret: boolean }>;
  /** What the transaction changes, as the events that other types emit. */
  apply(transaction: Transaction): Promise<readonly ApplyStep[]>;
}

export const customType = {
  CUSTOM: {
    recipient: 'up to the host',
    async verify(record, body) {
      const custom: object = record instanceof MessageModel ? record.toJSON() : record;
      const answer = await this.transactionCore.customTransactionCenter?.verify(body, { custom });
      ensure(!answer || answer.ret, 'CUSTOM_TRANS_VERIFY_FAIL', { message: answer?.message });
    },
    *changes(_record, _parties, transaction) {
      yield results(this, transaction);
    },
  },
} satisfies TypeTable;

/** Wallets have no such transactions, so what checks their results loads when it is first needed. */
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
