/** The chain core as a host uses it that also checks and applies transactions. */
export * from './index';
export type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from './transactions/types/apply-events';
