import type { ChainConfig } from '#chain-core/model/config/chain-config';
import {
  TransactionErrorId,
  type TransactionErrorIdName,
} from '#chain-core/model/errors/transaction-error-ids';
import { ensure } from '#chain-core/model/errors/refusals';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { Host } from './host';
import type { AssetId, LedgerBook } from './ledger-book';
import type { TransactionLogicVerifierCore } from './transaction-logic-verifier-core';

/** One transaction that is being checked against the chain's state, with all that its checks need. */
export class Judgment<Key extends TransactionTypeKey = TransactionTypeKey> {
  readonly config: ChainConfig = this.verifiers.config;
  readonly generation: GenerationName = this.config.generation.name;
  readonly height = this.book.height;

  constructor(
    readonly verifiers: TransactionLogicVerifierCore,
    readonly host: Host,
    readonly transaction: TransactionOf<Key>,
    readonly book: LedgerBook,
    /**
     * Collects the transactions that promises and macro calls release, to be judged last. Without this list, they are
     * judged at once.
     */
    private readonly released?: Transaction[],
  ) {}

  get round(): number {
    return this.verifiers.blockHelper.calcRoundByHeight(this.height);
  }

  get mainAsset(): AssetId {
    const { magic, assetType } = this.config;
    return { magic, assetType };
  }

  errorId(name: TransactionErrorIdName): number {
    return TransactionErrorId[this.generation][name];
  }

  /**
   * Judges a transaction that this one contains or releases, on top of the changes so far. With `takesEffect`, its own
   * changes stay.
   */
  async judgeCarried(
    carried: TransactionOf<TransactionTypeKey>,
    takesEffect = true,
    released?: Transaction[],
  ): Promise<void> {
    const { verifiers, host } = this;
    const verifier = verifiers.getTransactionLogicVerifierFromType(carried.type);
    const book = this.book.open();
    await verifier.checkSecondaryTransaction(carried, this.height, host.transactions);
    await verifier.judge(new Judgment(verifiers, host, carried, book, released));
    if (takesEffect) book.close();
  }

  /**
   * Judges the transactions in the order in which they take effect. What promises and macro calls release comes last,
   * except on the home chain, where it is judged at once.
   */
  async judgeAllCarried(transactions: readonly Transaction[]): Promise<void> {
    const released = this.generation === 'homeChain' ? undefined : (this.released ?? []);
    for (const carried of transactions) {
      this.checkOnce(carried);
      await this.judgeCarried(carried, true, released);
    }
    if (!released || this.released) return;
    for (const transaction of released) await this.judgeCarried(transaction);
  }

  /**
   * Refuses a transaction that would take effect twice within the one that is being judged. The body's checks can miss
   * this: except on the home chain, they don't see what a promise holds.
   */
  checkOnce({ signature }: Transaction): void {
    const detail = { prop: `transactions ${signature}`, target: 'multiple' };
    ensure(this.book.isFirst(signature), 'SHOULD_NOT_DUPLICATE', detail);
  }

  /** Judges what a promise or a macro call releases, at once or when its turn comes. */
  async judgeReleased(transaction: Transaction): Promise<void> {
    if (this.released) this.released.push(transaction);
    else await this.judgeCarried(transaction);
  }
}
