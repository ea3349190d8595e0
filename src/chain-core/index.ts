/** The chain core as a wallet uses it. The app loads it with the first call that needs it. */
export {
  LarkspireChainBundleSetup,
  RavelinBundleSetup,
  type GenesisDocument,
  type LarkspireChainBundleCore,
} from './transactions/setup';
export type { TransactionJson } from './model/transactions/transaction';
