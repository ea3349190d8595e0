/*
 * Times one signature check through `detachedVerify` against Node's own `verify`, with the same
 * key and message.
 */
import { createPublicKey, verify } from 'node:crypto';
import { sha256 } from '@noble/hashes/sha2.js';
import { createKeypair, detachedSign, detachedVerify } from '#chain-core/model/accounts/account-keys';
import { forgetChecked, useNativeSignatures } from '../../operator/node/native-signatures';
import type { BenchRow } from './bench-row';

const { publicKey, secretKey } = createKeypair('sender');
const message = new Uint8Array(300).fill(7);
const signature = detachedSign(message, secretKey);
const x = Buffer.from(publicKey).toString('base64url');
const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
// Has to run before the rows call `detachedVerify`.
useNativeSignatures();

export const rows: readonly BenchRow[] = [
  {
    name: 'check a signature',
    ours: () => detachedVerify(message, signature, publicKey),
    undo: forgetChecked,
    // Ed25519 takes no separate digest name, hence `null`. The signature covers the message's
    // SHA-256, so that hash is passed as the data.
    bare: () => verify(null, sha256(message), key, signature),
    atMost: 1.2,
  },
];
