import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import * as accounts from '#chain-core/model/accounts/account-keys';
import type { Keypair, SealedMessage, SecondKeyForm } from '#chain-core/model/accounts/account-keys';
import { keypairHelper } from '#chain-core/model/accounts/keypairs';

type SecondKeyOperations = ReturnType<typeof secondKeyOperations>;
type WithSuffix<Suffix extends string> = {
  [Name in keyof SecondKeyOperations as `${Name}${Suffix}`]: SecondKeyOperations[Name];
};

/** The operations on second key pairs, once for each form: without suffix, with "V2" and with "Deprecated". */
export interface CaltrisSignUtil extends WithSuffix<''>, WithSuffix<'V2'>, WithSuffix<'Deprecated'> {}

/** Keys, addresses and signatures of an internal chain, without setting up its chain core. */
export class CaltrisSignUtil {
  /** @param prefix the chain's `bnid`: "b" on a main net, "c" on a test net */
  constructor(private readonly prefix: string) {}

  async isAddress(value: unknown): Promise<boolean> {
    return accounts.isAddress(value, this.prefix);
  }

  async createKeypair(secret: string): Promise<Keypair> {
    return accounts.createKeypair(secret);
  }

  createKeypairBySecretKey(secretKey: Uint8Array): Keypair {
    return keypairHelper.createBySecretKey(secretKey);
  }

  createKeypairBySecretKeyString(secretKey: string): Keypair {
    return keypairHelper.createBySecretKey(hexToBytes(secretKey));
  }

  async getPublicKeyFromSecret(secret: string): Promise<string> {
    return bytesToHex(accounts.createKeypair(secret).publicKey);
  }

  async getBinaryAddressFromPublicKey(publicKey: Uint8Array): Promise<Uint8Array> {
    return accounts.binaryAddress(publicKey);
  }

  async getAddressFromPublicKey(publicKey: Uint8Array, prefix = this.prefix): Promise<string> {
    return accounts.addressOf(publicKey, prefix);
  }

  async getAddressFromPublicKeyString(publicKey: string, prefix = this.prefix): Promise<string> {
    return accounts.addressOf(publicKey, prefix);
  }

  async getAddressFromSecret(secret: string): Promise<string> {
    return accounts.addressOf(accounts.createKeypair(secret).publicKey, this.prefix);
  }

  async detachedSign(message: Uint8Array, secretKey: Uint8Array): Promise<Uint8Array> {
    return accounts.detachedSign(message, secretKey);
  }

  /** Spelt as its callers call it. */
  async detachedVeriy(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): Promise<boolean> {
    return accounts.detachedVerify(message, signature, publicKey);
  }

  async signToString(message: Uint8Array, secretKey: Uint8Array): Promise<string> {
    return bytesToHex(accounts.detachedSign(message, secretKey));
  }

  asymmetricEncrypt(message: Uint8Array, publicKey: Uint8Array, secretKey: Uint8Array): SealedMessage {
    return accounts.asymmetricEncrypt(message, publicKey, secretKey);
  }

  /** The message, or false when it was not sealed by these keys under this nonce. */
  asymmetricDecrypt(
    encryptedMessage: Uint8Array,
    publicKey: Uint8Array,
    secretKey: Uint8Array,
    nonce: Uint8Array,
  ): Uint8Array | false {
    return accounts.asymmetricDecrypt(encryptedMessage, publicKey, secretKey, nonce);
  }
}

function secondKeyOperations(form: SecondKeyForm) {
  const keypair = (mainSecret: string, secondSecret: string): Keypair =>
    accounts.createSecondKeypair(form, mainSecret, secondSecret);
  const publicKeyText = (mainSecret: string, secondSecret: string): string =>
    bytesToHex(keypair(mainSecret, secondSecret).publicKey);
  return {
    createSecondKeypair: async (mainSecret: string, secondSecret: string) =>
      keypair(mainSecret, secondSecret),
    getSecondPublicKeyFromSecretAndSecondSecret: async (mainSecret: string, secondSecret: string) =>
      keypair(mainSecret, secondSecret).publicKey,
    getSecondPublicKeyStringFromSecretAndSecondSecret: async (mainSecret: string, secondSecret: string) =>
      publicKeyText(mainSecret, secondSecret),
    /** Compares texts: a public key in upper case is not the same. */
    checkSecondSecret: async (mainSecret: string, secondSecret: string, publicKey: string) =>
      publicKeyText(mainSecret, secondSecret) === publicKey,
  };
}

for (const [suffix, form] of [
  ['', 'joined'],
  ['V2', 'v2'],
  ['Deprecated', 'digest'],
] as const) {
  for (const [name, operation] of Object.entries(secondKeyOperations(form))) {
    Object.defineProperty(CaltrisSignUtil.prototype, name + suffix, { value: operation });
  }
}
