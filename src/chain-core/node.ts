/*
 * Serves as the entry point for hosts: it re-exports the public classes and, as a side effect of
 * being imported, gives `BundleCoreModule` its host-only members. Plain helpers are copied to the
 * prototype as they are, while services are registered there by class through `Inject`. The types
 * follow the same two tables as the run-time code, so the two can't list different members. The
 * class has to be extended before a host reads one of these members from a core, and importing
 * this module is enough for that.
 */
import { Inject, type Class } from '#toolkit/module-store';
import { BlockCore } from './blocks/block-core';
import { BlockHelper } from './blocks/block-helper';
import { BlockLogicVerifierCore } from './blocks/block-logic-verifier';
import { BlockTickerCore } from './blocks/block-ticker';
import { BlockForkChecker } from './blocks/fork-checker';
import { ForgingGeneratorSelector } from './blocks/forging-generator-selector';
import { BlockGeneratorCalculator } from './blocks/generator-schedule';
import { MilestonesHelper } from './blocks/milestones';
import { PatchInstaller } from './blocks/patch-installer';
import { RecommendedDelegatesCalculator } from './blocks/recommended-delegates';
import { MigrateCertificateHelper } from './certificates/migrate-certificate';
import { RegisterChainCertificateHelper } from './certificates/register-chain-certificate';
import { asymmetricHelper } from './model/accounts/asymmetric-helper';
import { base58Check } from './model/accounts/base58-check';
import { parityBitHelper } from './model/accounts/parity-ids';
import { CoreErrorCodeI18NService } from './model/errors/error-language';
import { ChainChannelHelper } from './network/chain-channel-helper';
import { BundleCoreModule } from './transactions/setup';
import { ComplexTransactionLogicHelper } from './verify/complex-transactions';
import { TransactionLogicVerifierCore } from './verify/transaction-logic-verifier-core';

/** The chain core for hosts that check and apply transactions. */
export * from './index';
export { ChainConfig } from './model/config/chain-config';
export { RemarkFactory } from './transactions/remark-factory';
export { coreFactory, DunmoreBundleSetup, type CoreArguments } from './transactions/setup';
export { CommonBlockFactory, GenesisBlockFactory, RoundEndBlockFactory } from './blocks/block-factories';
export type { BlockEmitter } from './blocks/block-emitter';
export { BlockVerifyMode } from './blocks/block-logic-verifier';
export { CaltrisV2Patch, chainPatches, ConsensusPatch } from './blocks/consensus-patches';
export { BlockPlot } from './blocks/fork-checker';
export type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from './transactions/types/apply-events';
export type { CustomTransactionCenter } from './transactions/types/custom-type';
export { ChainChannel } from './network/chain-channel';
export { ChainChannelGroup } from './network/chain-channel-group';
export type { ChainChannelEndpoint } from './network/channel-engine';
export { generateTransaction } from './transactions/types/macro-types';
export type { TransactionPowOptions } from './transactions/proof-of-work-search';
export { TpowFormulaHelper } from './model/proof-of-work/formula';
export { addCustomOperator, CustomOperator } from './model/expressions/custom-operators';
export { BigFraction } from './model/expressions/big-fraction';
export { ExpressionEvaluator } from './model/expressions/expression-evaluator';
export { ErrorCodeTable } from './model/errors/error-codes';
export { TransactionErrorId } from './model/errors/transaction-error-ids';
export { ipHelper } from './model/accounts/ip-addresses';
export { AccountHelper } from './host/account-helper';
export { StatisticsHelper } from './host/statistics-helper';
export { PrefixMap } from './blocks/prefix-map';

/** Members that only hosts need. Wallets don't import this file, so they don't load most of them. */
const hostHelpers = {
  Buffer: Uint8Array,
  base58Helper: base58Check,
  asymmetricHelper,
  parityBitHelper,
};
/**
 * Each key is the name of a member on the core, and each value the class that provides it. One new
 * row therefore adds both the typed member and its injection, and renaming a key renames a public
 * member for hosts.
 */
const hostServices = {
  migrateCertificateHelper: MigrateCertificateHelper,
  registerChainCertificateHelper: RegisterChainCertificateHelper,
  blockHelper: BlockHelper,
  /** Reading this member throws on the home chain, which has no milestones. */
  milestonesHelper: MilestonesHelper,
  block: BlockCore,
  blockLogicVerifier: BlockLogicVerifierCore,
  blockTicker: BlockTickerCore,
  blockGeneratorCalculator: BlockGeneratorCalculator,
  blockForkChecker: BlockForkChecker,
  forgingGeneratorSelector: ForgingGeneratorSelector,
  recommendedDelegatesCalculator: RecommendedDelegatesCalculator,
  patchInstaller: PatchInstaller,
  transactionLogicVerifier: TransactionLogicVerifierCore,
  complexTransactionLogicHelper: ComplexTransactionLogicHelper,
  /**
   * Switches the language of errors, also for other cores of this process: they share most error codes. When another
   * core's `i18N` is first read, these codes switch to that core's language, by default English.
   */
  i18N: CoreErrorCodeI18NService,
  /** The services that all channels to peers share. */
  channel: ChainChannelHelper,
};
/**
 * The helpers keep their own types, since they are used as they stand. The services are listed as
 * classes, so `InstanceType` turns each into what a reader of the member gets: `block` is typed as
 * a `BlockCore`, not as its constructor.
 */
type HostServices = typeof hostHelpers & {
  readonly [Name in keyof typeof hostServices]: InstanceType<(typeof hostServices)[Name]>;
};

/**
 * Merges the members into the class by its interface, which exists for the type checker only and
 * leaves nothing at run time. Fields declared in the class could become own properties of each
 * core and hide what is set on the prototype below. The path must name the module that declares
 * `BundleCoreModule`, or nothing is merged.
 */
declare module './transactions/setup' {
  interface BundleCoreModule extends HostServices {}
}
// Puts the helpers on the prototype, so all cores share the same objects.
Object.assign(BundleCoreModule.prototype, hostHelpers);
for (const [name, service] of Object.entries(hostServices)) {
  Inject(service as Class)(BundleCoreModule.prototype, name);
}
