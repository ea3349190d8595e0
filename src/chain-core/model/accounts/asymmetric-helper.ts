import {
  asymmetricDecrypt,
  asymmetricEncrypt,
  detachedSign,
  detachedVerify,
  toText,
  type TextEncoding,
} from './account-keys';

/**
 * Signs, encrypts and decrypts messages between accounts. Hosts call these names, even the misspelt `detachedVeriy`.
 */
export const asymmetricHelper = {
  detachedSign,
  detachedVeriy: detachedVerify,
  signToString: (message: Uint8Array, secretKey: Uint8Array, encoding?: TextEncoding) =>
    toText(detachedSign(message, secretKey), encoding),
  asymmetricEncrypt,
  asymmetricDecrypt,
};
