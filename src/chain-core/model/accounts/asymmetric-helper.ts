import { bytesToHex } from '@noble/hashes/utils.js';
import { asymmetricDecrypt, asymmetricEncrypt, detachedSign, detachedVerify } from './account-keys';

/** Signatures and sealed messages between accounts, under the names that hosts and peers' code call them by. */
export const asymmetricHelper = {
  detachedSign,
  detachedVeriy: detachedVerify,
  signToString: (message: Uint8Array, secretKey: Uint8Array) => bytesToHex(detachedSign(message, secretKey)),
  asymmetricEncrypt,
  asymmetricDecrypt,
};
