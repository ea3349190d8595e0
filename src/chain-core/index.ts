/** The chain core for wallets. The app loads it at the first call that needs it. */
export {
  LarkspireChainBundleSetup,
  RavelinBundleSetup,
  type GenesisDocument,
  type LarkspireChainBundleCore,
} from './transactions/setup';
export type { TransactionJson } from './model/transactions/transaction';
