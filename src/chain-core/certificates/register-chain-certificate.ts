/*
 * Makes and checks the signed announcement of a new chain. Generating derives a key from the
 * generator's secret, puts the account of that key into the body and signs the result. Verifying
 * first ties the signing key to the account named in the body, then checks the members, and
 * verifies the signatures last. `encode` and `decode` carry a certificate as JSON text, and a
 * decoded one still has to be verified.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import { Injectable } from '#toolkit/module-store';
import {
  checkMember,
  readDocument,
  shown,
  signDocument,
  verifyDocument,
  type DocumentSignature,
} from './signed-documents';

/** Announces a new chain to other chains. The account that made the new chain's first block signs it. */
export interface RegisterChainCertificate extends DocumentSignature {
  readonly body: {
    readonly version: string;
    /** Milliseconds since 1970. */
    readonly timestamp: number;
    readonly genesisBlockInfo: GenesisBlockInfo;
  };
}

/** The description of the new chain. It can have more fields, which other chains may read, too. */
export interface GenesisBlockInfo {
  readonly genesisAccount: { readonly address: string; readonly publicKey: string };
  readonly magic: string;
  readonly assetType: string;
  readonly chainName: string;
  readonly bnid: string;
  /** The number of delegates. Home chains list generators instead, without their number. */
  readonly delegates?: number;
  readonly genesisDelegates?: readonly { readonly address: string }[];
  readonly [name: string]: unknown;
}

const target = 'registerChainCertificate';

@Injectable('registerChainCertificateHelper', {
  dependencies: ['config', BaseHelper, AccountBaseHelper, TimeHelper],
})
export class RegisterChainCertificateHelper {
  constructor(
    private readonly config: ChainConfig,
    private readonly baseHelper: BaseHelper,
    private readonly accountBaseHelper: AccountBaseHelper,
    private readonly timeHelper: TimeHelper,
  ) {}

  async generateRegisterChainCertificate({
    generatorSecret,
    generatorSecondSecret: paySecret,
    genesisBlockInfo,
    version,
    timestamp = this.timeHelper.now(true),
  }: {
    readonly generatorSecret: string;
    readonly generatorSecondSecret?: string;
    /**
     * `Omit` on a type with an index signature loses the named members, which is why the body
     * below needs a cast.
     */
    readonly genesisBlockInfo: Omit<GenesisBlockInfo, 'genesisAccount'>;
    readonly version?: string;
    /**
     * Only `undefined` is replaced by the current time. A 0 stays, and verifying refuses it as
     * missing.
     */
    readonly timestamp?: number;
  }): Promise<RegisterChainCertificate> {
    const accounts = this.accountBaseHelper;
    const keypair = await accounts.createSecretKeypair(generatorSecret);
    const payKeypair = paySecret
      ? await accounts.createSecondSecretKeypairV2(generatorSecret, paySecret)
      : undefined;
    // The key is the same hex text that `signDocument` writes as `publicKey`, which verifying
    // compares it with.
    const genesisAccount = {
      address: await accounts.getAddressFromPublicKey(keypair.publicKey),
      publicKey: bytesToHex(keypair.publicKey),
    };
    const body = {
      version: version || String(this.config.version),
      timestamp,
      genesisBlockInfo: { genesisAccount, ...genesisBlockInfo } as GenesisBlockInfo,
    };
    // The main key signs `body` and `publicKey`; the pay key signs `body`, `publicKey`,
    // `secondPublicKey` and `signature`, in this order.
    return { body, ...signDocument((key) => ({ body, ...key }), keypair, payKeypair) };
  }

  async verifyRegisterChainCertificate(certificate: RegisterChainCertificate): Promise<true> {
    const { body, publicKey, signature, secondPublicKey, signSignature } = certificate;
    const { isString, isPositiveInteger, isValidPublicKey, isValidSignature } = this.baseHelper;
    const info = body?.genesisBlockInfo;
    const infoTarget = `${target}.body.genesisBlockInfo`;
    const generatorPublicKey = info?.genesisAccount?.publicKey;
    // Two missing keys are equal and pass here, but `checkMember` refuses a missing `publicKey`
    // below.
    ensure(publicKey === generatorPublicKey, 'NOT_MATCH', {
      to_compare_prop: `publicKey ${shown(publicKey)}`,
      be_compare_prop: `generatorPublicKey ${shown(generatorPublicKey)}`,
      to_target: target,
      be_target: infoTarget,
    });
    if (this.config.generation.delegates) {
      const { delegates, genesisDelegates } = info ?? {};
      // Without a list there is no count, and that is refused even if `delegates` is missing too.
      // With 3 listed accounts, `delegates` must be the number 3; the text "3" doesn't match.
      const count = Array.isArray(genesisDelegates) ? genesisDelegates.length : undefined;
      ensure(count !== undefined && delegates === count, 'NOT_MATCH', {
        to_compare_prop: `delegates ${shown(delegates)}`,
        be_compare_prop: `genesisDelegates length ${count}`,
        to_target: infoTarget,
        be_target: infoTarget,
      });
    }
    // Refuses a missing body, so the next line can read `body.timestamp` directly.
    checkMember(body?.version, isString, 'version', target);
    checkMember(body.timestamp, isPositiveInteger, 'timestamp', target);
    checkMember(publicKey, isValidPublicKey, 'publicKey', target);
    checkMember(signature, isValidSignature, 'signature', target);
    // A second key and its signature come together or not at all: one without the other reaches
    // the `else` branch and is refused.
    if (secondPublicKey && signSignature) {
      checkMember(secondPublicKey, isValidPublicKey, 'publicKey', target);
      checkMember(signSignature, isValidSignature, 'signature', target);
    } else {
      ensure(!secondPublicKey, 'SHOULD_NOT_EXIST', {
        prop: `secondPublicKey ${shown(secondPublicKey)}`,
        target,
      });
      ensure(!signSignature, 'SHOULD_NOT_EXIST', { prop: `signSignature ${shown(signSignature)}`, target });
    }
    await this.verifyRegisterChainCertificateSignature(certificate);
    return true;
  }

  async verifyRegisterChainCertificateSignature(
    { body, ...signature }: RegisterChainCertificate,
    { taskLabel = 'RegisterChainCertificate' } = {},
  ): Promise<void> {
    // The body is written as JSON again, so its members must still have the order they had when
    // signed; otherwise the text differs and the signature is refused.
    verifyDocument((key) => ({ body, ...key }), signature, taskLabel);
  }

  encode(certificate: RegisterChainCertificate): string {
    return JSON.stringify(certificate);
  }

  /**
   * Refuses a text that isn't a JSON object or has more than 1000 opening brackets. The members
   * aren't checked.
   */
  decode(text: string): RegisterChainCertificate {
    return readDocument(text, 'text', target);
  }
}
