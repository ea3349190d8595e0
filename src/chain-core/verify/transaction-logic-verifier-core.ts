import { BlockHelper } from '#chain-core/blocks/block-helper';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { MigrateCertificateHelper } from '#chain-core/certificates/migrate-certificate';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import { baseTypeOf, type Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { EasyMap } from '#toolkit/collections';
import { Injectable } from '#toolkit/module-store';
import { DelegateChainVerifier, HomeChainVerifier } from './calling-forms';
import { ComplexTransactionLogicHelper } from './complex-transactions';
import { HelperLogicVerifier } from './helper-logic-verifier';
import { wholeAccount, type Host } from './host';
import type { VerifierRules } from './rules/verifier-rules';
import { verifierRules } from './rules/verifiers';
import type { TransactionLogicVerifierBase } from './transaction-logic-verifier';

/**
 * Judges whether the chain can take a transaction. Add the host's helpers to the core's modules first. Their answers
 * must include the changes of the transactions before this one, also of those in the same block.
 */
@Injectable('transactionLogicVerifierCore', {
  dependencies: [
    'config',
    TransactionCore,
    HelperLogicVerifier,
    ComplexTransactionLogicHelper,
    MigrateCertificateHelper,
    TimeHelper,
    BlockHelper,
    HostHelpers,
  ],
})
export class TransactionLogicVerifierCore {
  private readonly verifiers = new EasyMap((key: TransactionTypeKey) => this.makeVerifier(key));

  constructor(
    readonly config: ChainConfig,
    readonly transactionCore: TransactionCore,
    readonly helperLogicVerifier: HelperLogicVerifier,
    readonly complexTransactionLogicHelper: ComplexTransactionLogicHelper,
    readonly migrateCertificateHelper: MigrateCertificateHelper,
    readonly timeHelper: TimeHelper,
    readonly blockHelper: BlockHelper,
    private readonly hosts: HostHelpers,
  ) {}

  /**
   * Checks the transaction against the chain's state, but not its body, signatures and proof of work. Throws the first
   * refusal.
   * @param blockTime the block's timestamp, if there is one already.
   */
  async judge(transaction: Transaction, height: number, blockTime?: number): Promise<void> {
    const verifier = this.getTransactionLogicVerifierFromType(transaction.type);
    await verifier.judgeAll(transaction, height, blockTime);
  }

  // Verifiers: one for each type

  getTransactionLogicVerifier(key: TransactionTypeKey): TransactionLogicVerifierBase {
    return this.verifiers.forceGet(key);
  }

  /** @param type such as "RVLN-RAVELIN-AST-02". Only the code at its end matters. */
  getTransactionLogicVerifierFromType(type: string): TransactionLogicVerifierBase {
    const key = this.transactionCore.transactionHelper.keyOf(type);
    ensure(key && this.isJudged(key), 'INVALID_BASE_TYPE', { base_type: baseTypeOf(type) });
    return this.getTransactionLogicVerifier(key);
  }

  /** @param code the end of a type, such as "AST-02". */
  getTransactionLogicVerifierFromBaseType(code: string): TransactionLogicVerifierBase {
    return this.getTransactionLogicVerifierFromType(`--${code}`);
  }

  /** The home chain registers no other chains. */
  private isJudged(key: TransactionTypeKey): boolean {
    return !!verifierRules[key] && (key !== 'REGISTER_CHAIN' || this.config.generation.delegates);
  }

  private makeVerifier(key: TransactionTypeKey): TransactionLogicVerifierBase {
    const Verifier = this.config.generation.delegates ? DelegateChainVerifier : HomeChainVerifier;
    return new Verifier(this, key, verifierRules[key] as VerifierRules<TransactionTypeKey>);
  }

  // The host

  get host(): Host {
    const { hosts } = this;
    const accounts = hosts.get('accountGetterHelper');
    const isHomeChain = !this.config.generation.delegates;
    return {
      accounts,
      transactions: hosts.get('transactionGetterHelper'),
      customTransactionCenter: this.transactionCore.customTransactionCenter,
      readAccount: isHomeChain
        ? async (address, height) => wholeAccount(await accounts.getAccountInfo(address, height))
        : (address, height) => accounts.getAccountInfoAndAssets(address, height),
    };
  }
}
