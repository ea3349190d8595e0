import { Inject } from '#toolkit/module-store';
import { BlockHelper } from './blocks/block-helper';
import { MilestonesHelper } from './blocks/milestones';
import { MigrateCertificateHelper } from './certificates/migrate-certificate';
import { RegisterChainCertificateHelper } from './certificates/register-chain-certificate';
import { BundleCoreModule } from './transactions/setup';
import { TransactionLogicVerifierCore } from './verify/transaction-logic-verifier-core';

/** The chain core as a host uses it that also checks and applies transactions. */
export * from './index';
export type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from './transactions/types/apply-events';
export type { CustomTransactionCenter } from './transactions/types/custom-type';
export { generateTransaction } from './transactions/types/macro-types';
export type { TransactionPowOptions } from './transactions/proof-of-work-search';
export { TpowFormulaHelper } from './model/proof-of-work/formula';

/** What the core has for hosts alone. A wallet, which never comes here, does not load it. */
declare module './transactions/setup' {
  interface BundleCoreModule {
    readonly migrateCertificateHelper: MigrateCertificateHelper;
    readonly registerChainCertificateHelper: RegisterChainCertificateHelper;
    readonly blockHelper: BlockHelper;
    /** The home chain has none. */
    readonly milestonesHelper: MilestonesHelper;
    readonly transactionLogicVerifier: TransactionLogicVerifierCore;
  }
}
Inject(MigrateCertificateHelper)(BundleCoreModule.prototype, 'migrateCertificateHelper');
Inject(RegisterChainCertificateHelper)(BundleCoreModule.prototype, 'registerChainCertificateHelper');
Inject(BlockHelper)(BundleCoreModule.prototype, 'blockHelper');
Inject(MilestonesHelper)(BundleCoreModule.prototype, 'milestonesHelper');
Inject(TransactionLogicVerifierCore)(BundleCoreModule.prototype, 'transactionLogicVerifier');
