import { ensure } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { MessageModel } from '#chain-core/model/wire/message-model';
import type { ApplyEventName, ApplyStep } from './apply-events';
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

async function* results(checks: TransactionTypeBase, transaction: Transaction): AsyncIterable<ApplyStep> {
  const { customTransactionCenter: center } = checks.transactionCore;
  for (const result of (await center?.apply(transaction)) ?? []) {
    checkResult(checks, result, transaction);
    yield result;
  }
}

const target = 'applyResult';

/** What listeners rely on, and book without looking again. */
function checkResult(checks: TransactionTypeBase, [name, info]: ApplyStep, transaction: Transaction): void {
  const { baseHelper: is, isAddress, transactionHelper } = checks;
  const isKey = (value: unknown) => value instanceof Uint8Array && value.length === 32;
  const ensureField = (isValid: boolean, prop: string) =>
    ensure(isValid, 'PROP_IS_INVALID', { prop, target });
  const rules = {
    address: isAddress,
    publicKeyBuffer: isKey,
    secondPublicKeyBuffer: isKey,
    frozenAddress: isAddress,
    recipientId: isAddress,
    possessorAddress: isAddress,
    sourceAmount: is.isValidAssetNumber,
    sourceChainMagic: is.isValidChainMagic,
    sourceChainName: is.isValidChainName,
    dappid: is.isValidDAppId,
    name: (locationName) => is.isValidLocationName(locationName),
    entityId: is.isValidEntityId,
    certificateId: is.isValidCertificateId,
    minEffectiveHeight: (height) =>
      height === transactionHelper.getTransactionMinEffectiveHeight(transaction),
    maxEffectiveHeight: (height) =>
      height === transactionHelper.getTransactionMaxEffectiveHeight(transaction),
  } satisfies Record<string, (value: unknown) => boolean>;
  const fields = (info ?? {}) as Readonly<Record<string, unknown>>;
  for (const [prop, isValid] of Object.entries(rules))
    ensureField(fields[prop] === undefined || isValid(fields[prop]), prop);

  if (name === 'payTax') {
    checks.checkAssetType(info.parentAssetType, info.assetType, 'assetType', target);
    checks.checkTaxInformation(info.taxInformation, target);
  }
  if (info && 'assetInfo' in info) {
    ensureField(is.isValidChainMagic(info.assetInfo.magic), 'magic');
    ensureField(is.isValidAssetType(info.assetInfo.assetType), 'assetType');
  }
  if (info && 'sourceAmount' in info) {
    const { amount, sourceAmount } = info;
    const [isCredit, isDebit] = [amount === sourceAmount, amount === `-${sourceAmount}`];
    ensureField(
      name === 'asset' ? isCredit || isDebit : debits.includes(name) ? isDebit : isCredit,
      'amount',
    );
  }
}

/** Events that take from an account. With "asset" an amount comes or goes, with others it comes. */
const debits: readonly ApplyEventName[] = ['fee', 'frozenAsset', 'destroyMainAsset'];
