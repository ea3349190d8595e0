import type { ChainConfig } from '#chain-core/model/config/chain-config';
import {
  TransactionErrorId,
  type TransactionErrorIdName,
} from '#chain-core/model/errors/transaction-error-ids';
import type { GenerationName } from '#chain-core/model/generation';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { Host } from './host';
import type { AssetId, LedgerBook } from './ledger-book';
import type { TransactionLogicVerifierCore } from './transaction-logic-verifier-core';

/** One transaction before the state of the chain, with all that its checks need. */
export class Judgment<Key extends TransactionTypeKey = TransactionTypeKey> {
  readonly config: ChainConfig = this.verifiers.config;
  readonly generation: GenerationName = this.config.generation.name;
  readonly height = this.book.height;

  constructor(
    readonly verifiers: TransactionLogicVerifierCore,
    readonly host: Host,
    readonly transaction: TransactionOf<Key>,
    readonly book: LedgerBook,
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

  /** Judges a transaction that this one carries, by what this one has changed so far. */
  async judgeCarried(carried: TransactionOf<TransactionTypeKey>, takesEffect = true): Promise<void> {
    const { verifiers, host } = this;
    const verifier = verifiers.getTransactionLogicVerifierFromType(carried.type);
    const book = this.book.open();
    await verifier.checkSecondaryTransaction(carried, this.height, host.transactions);
    await verifier.judge(new Judgment(verifiers, host, carried, book));
    if (takesEffect) book.close();
  }
}
