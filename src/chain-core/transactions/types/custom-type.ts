import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { MessageModel } from '#chain-core/model/wire/message-model';
import type { ApplyStep } from './apply-events';
import type { TransactionTypeBase } from './type-base';
import type { TransactionBody, TypeTable } from './type-rules';

/** What a host puts under this name into the modules of a chain, to have transactions of its own. */
export interface CustomTransactionCenter {
  verify(
    body: TransactionBody,
    asset: { readonly custom: object },
  ): Promise<{ ret: boolean; message: string }>;
  /** Whether the state of the chain can bear it. */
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

async function* results(checks: TransactionTypeBase, transaction: Transaction): AsyncIterable<ApplyStep> {
  const { customTransactionCenter: center } = checks.transactionCore;
  for (const result of (await center?.apply(transaction)) ?? []) {
    checkResult(checks, result, transaction);
    yield result;
  }
}

/** The fields that all kinds of events share are as listeners expect them. */
function checkResult(checks: TransactionTypeBase, [, info]: ApplyStep, transaction: Transaction): void {
  const { baseHelper: is, isAddress, transactionHelper } = checks;
  const fields = { ...info, ...(info as { assetInfo?: object }).assetInfo } as Record<string, unknown>;
  const rules = {
    address: isAddress,
    frozenAddress: isAddress,
    recipientId: isAddress,
    possessorAddress: isAddress,
    sourceAmount: is.isValidAssetNumber,
    magic: is.isValidChainMagic,
    sourceChainMagic: is.isValidChainMagic,
    sourceChainName: is.isValidChainName,
    assetType: is.isValidAssetType,
    dappid: is.isValidDAppId,
    minEffectiveHeight: (height) =>
      height === transactionHelper.getTransactionMinEffectiveHeight(transaction),
    maxEffectiveHeight: (height) =>
      height === transactionHelper.getTransactionMaxEffectiveHeight(transaction),
  } satisfies Record<string, (value: unknown) => boolean>;
  for (const [prop, isValid] of Object.entries(rules)) {
    const isGood = !(prop in fields) || isValid(fields[prop]);
    ensure(isGood, 'PROP_IS_INVALID', { prop, target: 'applyResult' });
  }
}
