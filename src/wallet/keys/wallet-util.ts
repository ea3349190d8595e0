import { randomBytes } from '#wallet/crypto/digests';
import * as bitcoin from './bitcoin';
import { calcForDerivationPath } from './chain-accounts';
import * as mnemonics from './mnemonics';

/** Phrases, accounts of the outside chains, and Bitcoin transfers. */
export const walletUtil = { ...mnemonics, ...bitcoin, calcForDerivationPath, randomBytes };
