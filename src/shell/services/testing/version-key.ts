import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';

/** Signs versions for test builds. Everybody knows it, and no release believes it. */
export const testVersionKey = sha256(utf8ToBytes('versions of test builds'));
