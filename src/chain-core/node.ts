/** The chain core as a host uses it that also checks and applies transactions. */
export * from './index';
export type {
  ApplyEmitter,
  ApplyEventName,
  ApplyEvents,
  ApplyTransactionEvent,
} from './transactions/types/apply-events';
export { TransactionCore } from './transactions/transaction-core';
