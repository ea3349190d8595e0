/*
 * Joins the rules of all transaction types into the one table from which the core makes its
 * verifiers.
 */
import { accountVerifiers } from './account-verifiers';
import { assetVerifiers } from './asset-verifiers';
import { compositeVerifiers } from './composite-verifiers';
import { exchangeVerifiers } from './exchange-verifiers';
import { giftVerifiers } from './gift-verifiers';
import { migrationVerifiers } from './migration-verifiers';
import { nameVerifiers } from './name-verifiers';
import { trustVerifiers } from './trust-verifiers';
import type { VerifierTable } from './verifier-rules';

/**
 * `Required` makes the compiler reject the table if a type has no rules. If two tables held the
 * same type, the later one would win.
 */
export const verifierRules: Required<VerifierTable> = {
  ...accountVerifiers,
  ...assetVerifiers,
  ...compositeVerifiers,
  ...exchangeVerifiers,
  ...giftVerifiers,
  ...migrationVerifiers,
  ...nameVerifiers,
  ...trustVerifiers,
};
