/** The chain core as a host uses it that also checks and applies transactions. */
export * from './index';
export type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from './transactions/types/apply-events';
export type { TransactionPowOptions } from './transactions/proof-of-work-search';
export { TpowFormulaHelper } from './model/proof-of-work/formula';
