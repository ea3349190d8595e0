/*
 * Binds the account functions of the chain core to one address prefix and offers them as methods,
 * with keys and signatures as bytes or as hex text. The class keeps no state but the prefix, so
 * calls may come in any order. Second keys exist in three forms, each with its own group of
 * functions. A key made in one form must be checked with the same form.
 */
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import * as accounts from '#chain-core/model/accounts/account-keys';
import type { Keypair, EncryptedMessage } from '#chain-core/model/accounts/account-keys';
import { keypairHelper } from '#chain-core/model/accounts/keypairs';

/**
 * Made once when the module loads, and shared by all instances. The prefix plays no part in second
 * keys.
 */
const joined = accounts.secondKeyOperations('joined');
const v2 = accounts.secondKeyOperations('v2');
const digest = accounts.secondKeyOperations('digest');

/** Keys, addresses and signatures of an internal chain, without setting up its chain core. */
export class CaltrisSignUtil {
  /** @param prefix the chain's `bnid`: "b" on a public network, "c" on the others */
  constructor(private readonly prefix: string) {}

  async isAddress(value: unknown): Promise<boolean> {
    return accounts.isAddress(value, this.prefix);
  }

  async createKeypair(secret: string): Promise<Keypair> {
    // The work is synchronous, but as the method is async, an error arrives as a rejected promise.
    return accounts.createKeypair(secret);
  }

  /**
   * Unlike `createKeypair`, this returns the pair itself and not a promise, so errors are thrown
   * directly.
   */
  createKeypairBySecretKey(secretKey: Uint8Array): Keypair {
    return keypairHelper.createBySecretKey(secretKey);
  }

  createKeypairBySecretKeyString(secretKey: string): Keypair {
    // Throws if the text has an odd length or a character that is not a hex digit.
    return keypairHelper.createBySecretKey(hexToBytes(secretKey));
  }

  async getPublicKeyFromSecret(secret: string): Promise<string> {
    return bytesToHex(accounts.createKeypair(secret).publicKey);
  }

  async getBinaryAddressFromPublicKey(publicKey: Uint8Array): Promise<Uint8Array> {
    return accounts.binaryAddress(publicKey);
  }

  /**
   * The default is read from the instance at each call. Passing another prefix gives the address
   * of the same key on another kind of network.
   */
  async getAddressFromPublicKey(publicKey: Uint8Array, prefix = this.prefix): Promise<string> {
    return accounts.addressOf(publicKey, prefix);
  }

  async getAddressFromPublicKeyString(publicKey: string, prefix = this.prefix): Promise<string> {
    // The hex text goes on as it is, since `addressOf` takes the key as text or as bytes.
    return accounts.addressOf(publicKey, prefix);
  }

  async getAddressFromSecret(secret: string): Promise<string> {
    // Goes from secret to key pair to address, always with the instance's own prefix.
    return accounts.addressOf(accounts.createKeypair(secret).publicKey, this.prefix);
  }

  async detachedSign(message: Uint8Array, secretKey: Uint8Array): Promise<Uint8Array> {
    return accounts.detachedSign(message, secretKey);
  }

  /** Misspelt, because its callers use this name. */
  async detachedVeriy(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): Promise<boolean> {
    return accounts.detachedVerify(message, signature, publicKey);
  }

  async signToString(message: Uint8Array, secretKey: Uint8Array): Promise<string> {
    return bytesToHex(accounts.detachedSign(message, secretKey));
  }

  /**
   * The receiver needs the nonce as well as the encrypted message, because `asymmetricDecrypt`
   * takes both.
   */
  asymmetricEncrypt(message: Uint8Array, publicKey: Uint8Array, secretKey: Uint8Array): EncryptedMessage {
    return accounts.asymmetricEncrypt(message, publicKey, secretKey);
  }

  /** The decrypted message, or false if it was not encrypted with these keys and this nonce. */
  asymmetricDecrypt(
    encryptedMessage: Uint8Array,
    publicKey: Uint8Array,
    secretKey: Uint8Array,
    nonce: Uint8Array,
  ): Uint8Array | false {
    return accounts.asymmetricDecrypt(encryptedMessage, publicKey, secretKey, nonce);
  }

  /**
   * These are fields that hold functions, not methods. When called through the utility, `this` is
   * the utility and not `joined`, so the functions must not rely on their own object. A subclass
   * can't replace them by a method of the same name, as the field would hide it.
   */
  readonly createSecondKeypair = joined.keypair;
  readonly getSecondPublicKeyFromSecretAndSecondSecret = joined.publicKey;
  readonly getSecondPublicKeyStringFromSecretAndSecondSecret = joined.publicKeyText;
  readonly checkSecondSecret = joined.check;

  readonly createSecondKeypairV2 = v2.keypair;
  readonly getSecondPublicKeyFromSecretAndSecondSecretV2 = v2.publicKey;
  readonly getSecondPublicKeyStringFromSecretAndSecondSecretV2 = v2.publicKeyText;
  readonly checkSecondSecretV2 = v2.check;

  /**
   * The names say "Deprecated" where the form is called `digest`. Binding them to another form
   * would make keys derived in this one fail their check.
   */
  readonly createSecondKeypairDeprecated = digest.keypair;
  readonly getSecondPublicKeyFromSecretAndSecondSecretDeprecated = digest.publicKey;
  readonly getSecondPublicKeyStringFromSecretAndSecondSecretDeprecated = digest.publicKeyText;
  readonly checkSecondSecretDeprecated = digest.check;
}
