import { hexToBytes } from '@noble/hashes/utils.js';
import type { AccountGetterHelper, TransactionGetterHelper } from '#chain-core/host/host-modules';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import { TransactionErrorId } from '#chain-core/model/errors/transaction-error-ids';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { entriesIn, leastFee } from '#chain-core/transactions/fees';
import type { ApplyTransactionEvent } from '#chain-core/transactions/types/apply-events';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import type { FractionLike, IntegerLike } from '#toolkit/exact-numbers';
import { certificatesIn, issueOf } from './certificate-heights';
import { effectsOf } from './effects/effects';
import { checkFrame } from './frame';
import type { Host } from './host';
import { Judgment } from './judgment';
import { LedgerBook } from './ledger-book';
import { checkOrder, type Check, type CheckName, type VerifierRules } from './rules/verifier-rules';
import type { TransactionLogicVerifierCore } from './transaction-logic-verifier-core';

export interface FeeCheckResult {
  readonly signature: string;
  readonly isFeeEnough: boolean;
  readonly minFee: string;
}

/**
 * Judges the transactions of one type, and keeps no state between calls. Reads from the host, unless the caller passes
 * other getters.
 */
export class TransactionLogicVerifierBase<Key extends TransactionTypeKey = TransactionTypeKey> {
  protected readonly config = this.verifiers.config;
  private readonly type = this.verifiers.transactionCore.getTransactionFactory(this.key);

  constructor(
    protected readonly verifiers: TransactionLogicVerifierCore,
    readonly key: Key,
    private readonly rules: VerifierRules<Key>,
  ) {}

  // Against the state of the chain

  /** Returns a book with the transaction's changes. */
  async judgeBy(host: Host, transaction: TransactionOf<Key>, height: number): Promise<LedgerBook> {
    const book = new LedgerBook({ ...host, mainAssetType: this.config.assetType }, height);
    await this.judge(new Judgment(this.verifiers, host, transaction, book));
    return book;
  }

  /** Writes the transaction's changes into the judgment's book. The first check that fails throws. */
  async judge(judgment: Judgment<Key>): Promise<void> {
    const record = judgment.transaction.record as ModelOf<Key>;
    for (const name of checkOrder[judgment.generation]) await this.checks[name]?.(record, judgment);
  }

  private readonly checks: Readonly<Partial<Record<CheckName, Check<Key>>>> = {
    ...this.rules,
    entryFees: (_, { transaction }) => this.checkEntries(transaction),
    frame: (_, judgment) => checkFrame(judgment),
    effects: (_, judgment) => this.judgeEffects(judgment),
    onlyAnswer: (_, { transaction, book }) => {
      if (!this.rules.answersOnce) return;
      const { senderId, storageValue = '' } = transaction;
      this.checkAnswersOnce(transaction, !book.isFirst(senderId, storageValue));
    },
  };

  /** Judges the events in order, because each sees the changes of those before it. */
  private async judgeEffects(judgment: Judgment): Promise<void> {
    const { transaction, generation, host } = judgment;
    const events: ApplyTransactionEvent[] = [];
    await this.type.applyTransaction(transaction as TransactionOf<Key>, {
      emit: (_, event) => void events.push(event as ApplyTransactionEvent),
    });
    const effects = effectsOf.forceGet(generation);
    const ignored = this.rules.ignored?.[generation] ?? [];
    for (const event of events) {
      // Transactions inside this one are judged separately.
      if (event.transaction !== transaction) continue;
      const known = effects.get(event.type);
      if (known && !ignored.includes(known.name)) await known.effect(event.applyInfo, judgment);
      await host.emitter?.emit(event.type, event);
    }
  }

  /**
   * Checks repetition, fee, size of blobs, second answers and number of new delegates, then calls `judgeBy`. Carried
   * transactions must pass the same checks.
   */
  async judgeAll(transaction: TransactionOf<Key>, height: number, blockTime?: number): Promise<void> {
    await this.checkRepeatInBlockChainTransaction(transaction, height);
    const { isFeeEnough, minFee } = this.checkTrsFeeAndWebFee(transaction, encodeOnce(transaction).length);
    if (!isFeeEnough) refuseFee(this.verifiers, minFee);
    this.checkTransactionBlobSize(transaction);
    await this.checkSecondaryTransaction(transaction, height);
    await this.checkNewDelegates(transaction, height);
    await this.judgeBy({ ...this.verifiers.host, blockTime }, transaction, height);
  }

  // Fees and sizes

  /** @param byteLength of the whole transaction. */
  checkTrsFeeAndWebFee(transaction: Transaction, byteLength: number): FeeCheckResult {
    return this.checkTrsFeeAndMiningMachineFeeAndWebFee(transaction, byteLength);
  }

  /**
   * Checks the fee. Carried and promised transactions must pay their own fees.
   * @param feePerByte what the node asks, if more than its chain.
   */
  checkTrsFeeAndMiningMachineFeeAndWebFee(
    transaction: Transaction,
    byteLength: number,
    feePerByte?: FractionLike,
  ): FeeCheckResult {
    const minFee = leastFee(this.config, this.key, transaction, byteLength, feePerByte);
    const { signature, fee } = transaction;
    const result = { signature, isFeeEnough: BigInt(fee) >= minFee, minFee: String(minFee) };
    if (!result.isFeeEnough) return result;
    for (const [inner, verifier] of this.held(transaction)) {
      const { length } = inner.getBytes();
      const innerResult = verifier.checkTrsFeeAndMiningMachineFeeAndWebFee(inner, length, feePerByte);
      if (!innerResult.isFeeEnough) return innerResult;
    }
    return result;
  }

  /** Refuses a long list that doesn't pay for its entries, before anything is looked up for them. */
  private checkEntries(transaction: Transaction): void {
    const entries = transaction.record && entriesIn(this.key, transaction.record);
    if (entries === undefined) return;
    const { transactionHelper } = this.verifiers.transactionCore;
    const minFee = transactionHelper.calcTransactionMinFeeByMulti(transaction, entries);
    if (BigInt(transaction.fee) < minFee) refuseFee(this.verifiers, String(minFee));
  }

  /** @param limit the node's own, if lower than its chain's. */
  checkTransactionBlobSize(transaction: Transaction, limit = Infinity): void {
    const { maxBlobSizePerTransaction, maxBlockBlobSize } = this.config;
    const field = Math.min(limit, maxBlobSizePerTransaction ?? maxBlockBlobSize ?? Infinity);
    const size = transaction.getBlobSize(true);
    const prop = `transaction blob size ${size}`;
    ensure(size <= field, 'PROP_SHOULD_LTE_FIELD', { prop, target: 'transaction', field });
    for (const [inner, verifier] of this.held(transaction)) verifier.checkTransactionBlobSize(inner, limit);
  }

  // Repetitions

  async checkRepeatInUntreatedTransaction(
    { senderId, signature }: Transaction,
    transactions: TransactionGetterHelper = this.verifiers.host.transactions,
  ): Promise<void> {
    const count = await transactions.countTransactionInUntreatedBySignature(senderId, signature);
    const prop = `Transaction with signature ${signature}`;
    ensure(count === 0, 'ALREADY_EXIST', { prop, target: 'untreated transaction' });
  }

  /** @param allowed 1 if the chain may already have the transaction. */
  async checkRepeatInBlockChainTransaction(
    transaction: Transaction,
    height: number,
    allowed = 0,
    transactions: TransactionGetterHelper = this.verifiers.host.transactions,
  ): Promise<void> {
    const { complexTransactionLogicHelper: complex, transactionCore } = this.verifiers;
    const { minHeight, count, ids } = await complex.getCheckRepeatInfo(transaction, allowed > 0);
    const range = transactionCore.transactionHelper.calcTransactionQueryRangeByApplyBlockHeight(
      minHeight,
      height,
    );
    if (count === 1) {
      const found = await transactions.countTransactionInBlockChainBySignature(ids[0], range);
      const prop = `Transaction with signature ${ids[0]}`;
      return ensure(found <= allowed, 'ALREADY_EXIST', { prop, target: 'blockChain' });
    }
    const found = await transactions.countTransactionsInBlockChainBySignature(ids, range);
    // Chains with delegates name the outer one first, and shorten long lists in another way.
    const outerFirst = [ids.at(-1)!, ...ids].slice(0, Math.min(count, 3));
    const shown = this.config.generation.delegates
      ? outerFirst.map((id) => (this.key === 'MULTIPLE' ? id.slice(0, 8) : id)).join(',')
      : `[${ids.slice(0, 3).join(',')}${count > 3 ? '...' : ''}]`;
    const prop = `One of transactions with signatures ${shown}`;
    ensure(found <= (allowed && count), 'ALREADY_EXIST', { prop, target: 'blockChain' });
  }

  /** Refuses an account's second answer to one gift, trust or special offer. */
  async checkSecondaryTransaction(
    transaction: Transaction,
    height: number,
    transactions: TransactionGetterHelper = this.verifiers.host.transactions,
  ): Promise<void> {
    if (this.rules.answersOnce) {
      const { senderId, storageValue = '' } = transaction;
      const heightRange = this.verifiers.transactionCore.transactionHelper.calcTransactionQueryRange(height);
      const answer = { senderId, storageValue, heightRange };
      this.checkAnswersOnce(transaction, !!(await transactions.checkSecondaryTransaction(answer)));
    }
    for (const inner of transaction.carried) {
      const verifier = this.verifiers.getTransactionLogicVerifierFromType(inner.type);
      await verifier.checkSecondaryTransaction(inner, height, transactions);
    }
  }

  private checkAnswersOnce({ senderId, storageValue = '' }: Transaction, isAnswered: boolean): void {
    const { action, answered } = this.rules.answersOnce!;
    ensure(!isAnswered, 'CAN_NOT_SECONDARY_TRANSACTION', {
      reason: `Can not secondary ${action}, sender ${senderId} ${answered} transaction signature ${storageValue}`,
    });
  }

  // Checks that hosts can call separately

  /** @param participation of the sender. The higher it is, the less work the transaction needs. */
  async checkTransactionPowOfWork(
    { senderId, signature }: Transaction,
    height: number,
    participation: IntegerLike,
    accounts: AccountGetterHelper = this.verifiers.host.accounts,
  ): Promise<void> {
    const count = await accounts.getAccountTxCountInBlock(senderId);
    ensure(count !== undefined, 'NOT_FOUND', { prop: 'account number of transaction in block' });
    const { transactionHelper } = this.verifiers.transactionCore;
    const isDone = await transactionHelper.checkTransactionProfOfWork(
      hexToBytes(signature),
      count,
      participation,
    );
    ensure(isDone, 'VERIFY_TRANSACTION_POW_OF_WORK_ERROR', {
      errorId: TransactionErrorId[this.config.generation.name].TRANSACTION_POW_CHECK_FIELD,
      reason: `Transaction pow check field, block height ${height} transaction signature ${signature} sender ${senderId} participation ${participation} sender transaction count in block ${count}`,
    });
  }

  /**
   * Refuses more new delegates than a round may get. Until its last block, the first round also has room for those of
   * the genesis block.
   * @param added how many the transaction registers, with those inside it.
   */
  async checkRegisterDelegateQuota(
    height: number,
    accounts: AccountGetterHelper = this.verifiers.host.accounts,
    added = 1,
  ): Promise<void> {
    const { maxDelegateTxsPerRound, blockPerRound, delegates } = this.config;
    const quota = maxDelegateTxsPerRound + (height < blockPerRound ? delegates : 0);
    const count = await accounts.getNumberOfNewDelegate();
    const round = this.verifiers.blockHelper.calcRoundByHeight(height);
    ensure(count + added <= quota, 'REGISTER_DELEGTE_QUOTA_FULL', { round });
  }

  private async checkNewDelegates(transaction: Transaction, height: number): Promise<void> {
    const { complexTransactionLogicHelper, transactionCore, blockHelper } = this.verifiers;
    const all = await complexTransactionLogicHelper.allIn(transaction, true);
    const isDelegate = ({ type }: Transaction) =>
      transactionCore.transactionHelper.keyOf(type) === 'DELEGATE';
    const added = all.filter(isDelegate).length;
    if (!added) return;
    // After the genesis block, nobody can register in the first round: other nodes expect its last block to list only
    // the genesis block's delegates.
    const round = blockHelper.calcRoundByHeight(height);
    ensure(round > 1, 'REGISTER_DELEGTE_QUOTA_FULL', { round });
    await this.checkRegisterDelegateQuota(height, undefined, added);
  }

  /** Refuses new certificates whose id begins with a lower height ("120:diploma"). An id like "diploma" passes. */
  checkCertificateOnChainHeight(transaction: Transaction, height: number): void {
    for (const id of certificatesIn(transaction)) this.checkOnChainHeight(id, height);
  }
  checkOnChainHeight(certificateId: string, height: number): void {
    const { prop, target, issuedAt } = issueOf(certificateId);
    // An id like "diploma" gives NaN, and passes.
    ensure(!(issuedAt < height), 'PROP_SHOULD_GTE_FIELD', { prop, target, field: height });
  }

  /** Despite its name, throws if the id of a new certificate doesn't begin with this height. */
  isCertificateOnChainHeight(transaction: Transaction, height: number): void {
    for (const id of certificatesIn(transaction)) this.isOnChainHeight(id, height);
  }
  isOnChainHeight(certificateId: string, height: number): void {
    const { prop, target, issuedAt } = issueOf(certificateId);
    const detail = { to_compare_prop: prop, to_target: target, be_compare_prop: height };
    ensure(issuedAt === height, 'SHOULD_BE', detail);
  }

  /**
   * Names what only one transaction at a time may claim or answer, such as a DApp's id. A host must not judge two
   * transactions at once if they have a name in common.
   */
  getLockData(transaction: TransactionOf<Key>): string[] {
    const keys = this.rules.locks?.(transaction.record as ModelOf<Key>, transaction) ?? [];
    const carried = transaction.carried.flatMap((inner) =>
      this.verifiers.getTransactionLogicVerifierFromType(inner.type).getLockData(inner),
    );
    return [...carried, ...keys].filter((key) => key !== undefined);
  }

  /** The transactions that this one carries or promises, each with its verifier. */
  private *held(transaction: Transaction): Iterable<[Transaction, TransactionLogicVerifierBase]> {
    const { carried, kept } = transaction;
    for (const inner of this.key === 'PROMISE' && kept ? [kept] : carried)
      yield [inner, this.verifiers.getTransactionLogicVerifierFromType(inner.type)];
  }
}

function refuseFee({ config }: TransactionLogicVerifierCore, minFee: string): never {
  const errorId = TransactionErrorId[config.generation.name].TRANSACTION_FEE_NOT_ENOUGH;
  throw refusal('TRANSACTION_FEE_NOT_ENOUGH', { errorId, minFee, target: 'transaction' });
}
