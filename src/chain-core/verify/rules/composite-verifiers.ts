import { bytesToHex } from '@noble/hashes/utils.js';
import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { Judgment } from '../judgment';
import { findAnswered } from './answers';
import type { VerifierTable } from './verifier-rules';

/**
 * Transactions that contain others. Each carried one is judged like any other, after the fee of the outer one and with
 * the changes of those before it.
 */
export const compositeVerifiers = {
  MULTIPLE: {
    outcome: ({ transactions }, judgment) => judgment.judgeAllCarried(transactions),
  },

  /** The promised transaction changes nothing before the promise is resolved. */
  PROMISE: {
    existence: ({ transaction: promised }, judgment) => checkIsNew(judgment, promised!),
    async outcome({ transaction: promised }, judgment) {
      if (judgment.generation === 'homeChain') await judgment.judgeCarried(promised!, false);
    },
  },

  /** Only the promise's recipient can resolve it, and only within the heights of the promised transaction. */
  PROMISE_RESOLVE: {
    async outcome({ promiseId, transaction: copy }, judgment) {
      const { transaction, verifiers, host, height } = judgment;
      const promise = await findAnswered(judgment, 'PROMISE', promiseId);
      checkParties(transaction, promise);
      const { complexTransactionLogicHelper: complex } = verifiers;
      const promised = await complex.getPromiseTransaction(promiseId, host.transactions);
      if (copy)
        checkSame(copy, promised, `transaction with promiseId ${promiseId}`, 'promiseResolveTransaction');
      ensure(promised.applyBlockHeight <= height, 'NOT_BEGIN_RESOLVE_YET', { promiseId });
      const word = judgment.generation === 'homeChain' ? 'promise' : 'Promise';
      const prop = `${word} transaction ${promiseId}`;
      ensure(promised.effectiveBlockHeight >= height, 'ALREADY_EXPIRED', { prop, target: 'blockChain' });
      judgment.checkOnce(promised);
      await judgment.judgeReleased(promised);
    },
    locks: ({ promiseId }) => [promiseId],
  },

  MACRO: {},
  MACRO_CALL: {
    async subject({ macroId, inputs, transaction: copy }, judgment) {
      const macro = await findAnswered(judgment, 'MACRO', macroId);
      const names = macro.asset.macro.inputs.map(({ name }) => name);
      for (const name of Object.keys(inputs))
        ensure(names.includes(name), 'SHOULD_NOT_EXIST', { prop: `input ${name}`, target: 'inputs' });
      const filled = await filledIn(judgment);
      if (copy) checkSame(copy, filled, `transaction with macroId ${macroId}`, 'MacroCallTransaction');
      checkConsent(judgment, filled, macro);
    },
    async outcome(_, judgment) {
      await judgment.judgeReleased(await filledIn(judgment));
    },
    locks: ({ macroId }) => [macroId],
  },
} satisfies VerifierTable;

async function checkIsNew(judgment: Judgment<'PROMISE'>, { signature }: Transaction): Promise<void> {
  const { host, verifiers, height } = judgment;
  const range = verifiers.transactionCore.transactionHelper.calcTransactionQueryRange(height);
  const isThere = await host.transactions.getTransactionBySignature(signature, range);
  const errorId = judgment.errorId('TRANSACTION_IN_TRS');
  const prop = `promiseTransaction ${signature}`;
  ensure(!isThere, 'ALREADY_EXIST', { prop, target: 'blockChain', errorId });
}

function filledIn({ transaction, verifiers, host }: Judgment<'MACRO_CALL'>): Promise<Transaction> {
  return verifiers.complexTransactionLogicHelper.getMacroCallTransaction(transaction, host.transactions);
}

/**
 * Keeps macro calls from spending other people's money: a template's signature doesn't cover what callers fill in. So
 * the sender must be the caller, or the macro's publisher, who agreed to it. If callers fill in the sender, they can
 * only name themselves.
 */
function checkConsent(
  { transaction }: Judgment<'MACRO_CALL'>,
  { senderId }: Transaction,
  macro: TransactionOf<'MACRO'>,
): void {
  const isSenderOpen = macro.asset.macro.inputs.some(({ keyPath }) => keyPath === 'senderId');
  const isAgreed = senderId === transaction.senderId || (senderId === macro.senderId && !isSenderOpen);
  ensure(isAgreed, 'PERMISSION_DENIED', { operationName: `Macro call for ${senderId}` });
}

function checkParties(resolve: Transaction, promise: TransactionOf<'PROMISE'>): void {
  for (const [own, other] of [
    ['senderId', 'recipientId'],
    ['recipientId', 'senderId'],
  ] as const) {
    ensure(resolve[own] === promise[other], 'NOT_MATCH', {
      to_compare_prop: `${own} ${resolve[own]}`,
      be_compare_prop: `${other} ${promise[other]}`,
      to_target: 'promiseResolveTransaction',
      be_target: 'doPromiseTransaction',
    });
  }
}

function checkSame(copy: Transaction, original: Transaction, prop: string, target: string): void {
  const [own, other] = [copy, original].map((transaction) => bytesToHex(transaction.getBytes()));
  ensure(own === other, 'NOT_MATCH', {
    to_compare_prop: prop,
    be_compare_prop: prop,
    to_target: target,
    be_target: 'blockChain',
  });
}
