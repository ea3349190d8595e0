import { Injectable } from '#toolkit/module-store';
import type { ChainConfig } from '../config/chain-config';
import type { PerGeneration } from '../generation';
import {
  addressOf,
  binaryAddress,
  createKeypair,
  isAddress,
  secondKeyOperations,
  toText,
  type Keypair,
  type SecondKeyForm,
  type TextEncoding,
} from './account-keys';

/**
 * Keys and addresses of one chain. The rules are in `account-keys`; here, all functions except `checkSecret` are async,
 * as hosts expect.
 */
@Injectable('accountBaseHelper', { dependencies: ['config'] })
export class AccountBaseHelper {
  constructor(private readonly config: Pick<ChainConfig, 'initials' | 'generation'>) {}

  private readonly firstPaySecret = secondKeyOperations(paySecretForms[this.config.generation.name].first);
  readonly createSecondSecretKeypair = this.firstPaySecret.keypair;
  readonly getPublicKeyFromSecondSecret = this.firstPaySecret.publicKey;
  readonly getPublicKeyStringFromSecondSecret = this.firstPaySecret.publicKeyText;
  readonly checkSecondSecret = this.firstPaySecret.check;

  private readonly presentPaySecret = secondKeyOperations(
    paySecretForms[this.config.generation.name].present,
  );
  readonly createSecondSecretKeypairV2 = this.presentPaySecret.keypair;
  readonly getPublicKeyFromSecondSecretV2 = this.presentPaySecret.publicKey;
  readonly getPublicKeyStringFromSecondSecretV2 = this.presentPaySecret.publicKeyText;
  readonly checkSecondSecretV2 = this.presentPaySecret.check;

  /** Only for new secrets. Older secrets may break these rules, and their accounts still need their keys. */
  checkSecret(secret: string): true {
    if (/^\s|\s$/.test(secret)) {
      throw new SyntaxError('Main Secret cannot contain spaces at the beginning or end');
    }
    if ([...secret].some((character) => character >= '\u0001' && character <= '\u001a')) {
      throw new SyntaxError('Main Secret cannot contain Special Characters');
    }
    return true;
  }

  async createSecretKeypair(secret: string): Promise<Keypair> {
    return createKeypair(secret);
  }

  async getPublicKeyFromSecret(secret: string): Promise<Uint8Array> {
    return createKeypair(secret).publicKey;
  }

  async getPublicKeyStringFromSecret(secret: string, encoding?: TextEncoding): Promise<string> {
    return toText(createKeypair(secret).publicKey, encoding);
  }

  async getBinaryAddressFromPublicKey(publicKey: Uint8Array): Promise<Uint8Array> {
    return binaryAddress(publicKey);
  }

  async getAddressFromPublicKey(publicKey: Uint8Array, prefix = this.config.initials): Promise<string> {
    return addressOf(publicKey, prefix);
  }

  async getAddressFromPublicKeyString(publicKey: string, prefix = this.config.initials): Promise<string> {
    return addressOf(publicKey, prefix);
  }

  async getAddressFromSecret(secret: string, prefix = this.config.initials): Promise<string> {
    return addressOf(createKeypair(secret).publicKey, prefix);
  }

  async isAddress(value: unknown): Promise<boolean> {
    return isAddress(value, this.config.initials);
  }
}

/**
 * How a pay secret's key is derived: `present` is for the functions whose names end in `V2`, `first` for all others.
 * The home chain has never changed the form.
 */
const paySecretForms: PerGeneration<Record<'first' | 'present', SecondKeyForm>> = {
  general: { first: 'digest', present: 'v2' },
  homeChain: { first: 'joined', present: 'joined' },
  dunmore: { first: 'digest', present: 'v2' },
};
