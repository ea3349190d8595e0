import {
  asymmetricDecrypt,
  asymmetricEncrypt,
  detachedSign,
  detachedVerify,
  toText,
  type TextEncoding,
} from './account-keys';

/** Signatures and sealed messages between accounts, under the names that hosts and peers' code call them by. */
export const asymmetricHelper = {
  detachedSign,
  detachedVeriy: detachedVerify,
  signToString: (message: Uint8Array, secretKey: Uint8Array, encoding?: TextEncoding) =>
    toText(detachedSign(message, secretKey), encoding),
  asymmetricEncrypt,
  asymmetricDecrypt,
};
