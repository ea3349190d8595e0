import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';

/** The key that signs versions for test builds. It is public, so releases do not accept it. */
export const testVersionKey = sha256(utf8ToBytes('versions of test builds'));
