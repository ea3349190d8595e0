import { assetVerifiers } from './asset-verifiers';
import type { VerifierTable } from './verifier-rules';

export const verifierRules: VerifierTable = {
  ...assetVerifiers,
};
