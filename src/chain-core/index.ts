/** The chain core as a wallet uses it. The app loads it with the first call that needs it. */
export {
  LarkspireChainBundleSetup,
  RavelinBundleSetup,
  type GenesisDocument,
  type LarkspireChainBundleCore,
  type Setup,
} from './transactions/setup';
export type {
  SignatureTransactionArgs,
  TransferTransactionArgs,
} from './transactions/transaction-controller';
export type { TransactionSecrets } from './transactions/transaction-creator';
export type { TransactionJson } from './model/transactions/transaction';
