/*
 * Builds the certificate with which an account takes an amount to another chain, collects up to
 * three signatures on it, and checks such certificates. The sender signs first, then an authority
 * of the chain that the amount leaves, then one of the chain where it arrives; the order matters
 * because a later signature covers the earlier ones. Signing and verifying both take the signed
 * text from `partSignedIn`, so a change there affects both sides. Signing writes into the
 * certificate object it is given and returns that same object.
 */
import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import { addressOf } from '#chain-core/model/accounts/account-keys';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ensure } from '#chain-core/model/errors/refusals';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { Injectable } from '#toolkit/module-store';
import {
  FIELD_VERSION,
  getMigrateCertificateConverter,
  idFields,
  isSigned,
  parseMigrateCertificateToJson,
  signatureFields,
  type MigrateAssetInfo,
  type MigrateCertificate,
  type MigrateCertificateConverter,
  type MigrateChainInfo,
} from './migrate-fields';
import {
  checkMember,
  signDocument,
  verifyDocument,
  type DocumentSignature,
  type SignedPart,
} from './signed-documents';

/**
 * Derived from the list in signing order, so a new name there also needs its pair of errors in
 * `refusals`.
 */
type SignatureField = (typeof signatureFields)[number];

interface Migration {
  readonly recipientId: string;
  readonly toChainInfo: MigrateChainInfo;
  readonly assetInfo: MigrateAssetInfo;
  readonly assetPrealnum: string;
}

interface SenderSecrets {
  readonly senderSecret: string;
  readonly senderSecondSecret?: string;
}

interface Countersigning {
  readonly authSecret: string;
  readonly authSecondSecret?: string;
  readonly migrateCertificate: MigrateCertificate;
}

/** The data of a chain that certificates are compared with. */
export interface MigrateChainBaseConfig extends MigrateChainInfo {
  readonly generatorPublicKey: string;
  /**
   * The accounts that are authorities of the chain, besides the one that made its first block. A home chain has
   * generators instead of delegates.
   */
  readonly genesisDelegates?: readonly string[];
  readonly genesisGenerators?: readonly string[];
}

/**
 * The chain checks and the signature checks are independent. `forceCheckFromChainInfo` alone
 * compares the chain and, if the field is signed, the address of its key, without verifying the
 * signature. `forceCheckFromAuthSignature` alone verifies the signature without asking whose key
 * it is. To know that an authority of the chain signed, set both.
 */
export interface MigrateCertificateVerifyOptions {
  readonly forceCheckFromChainInfo?: boolean;
  readonly fromChainBaseConfig?: MigrateChainBaseConfig;
  readonly forceCheckFromAuthSignature?: boolean;
  readonly forceCheckToChainInfo?: boolean;
  readonly toChainBaseConfig?: MigrateChainBaseConfig;
  readonly forceCheckToAuthSignature?: boolean;
}

const target = 'migrateCertificate';

/** Makes, signs and verifies migrate certificates. */
@Injectable('migrateCertificateHelper', {
  dependencies: ['config', BaseHelper, AccountBaseHelper, TimeHelper],
})
export class MigrateCertificateHelper {
  readonly getMigrateCertificateConverter = getMigrateCertificateConverter;
  readonly parseMigrateCertificateToJson = parseMigrateCertificateToJson;

  constructor(
    private readonly config: ChainConfig,
    private readonly baseHelper: BaseHelper,
    private readonly accountBaseHelper: AccountBaseHelper,
    private readonly timeHelper: TimeHelper,
  ) {}

  // Making

  /** @param config of the chain that the sender leaves. */
  async generateMigrateCertificate(
    { senderSecret, senderSecondSecret, ...migration }: Migration & SenderSecrets,
    config = this.config,
  ): Promise<MigrateCertificate> {
    this.checkAssets(migration.assetPrealnum);
    const senderId = await this.accountBaseHelper.getAddressFromSecret(senderSecret);
    const { body } = this.combineMigrateCertificateBody({ ...migration, senderId }, config);
    const certificate = { body, signature: '', fromAuthSignature: '', toAuthSignature: '' };
    // With an empty secret, the certificate comes back with an empty `signature`, which
    // `getMigrateCertificateConverter` refuses until one is filled in.
    return senderSecret ? this.sign('signature', certificate, senderSecret, senderSecondSecret) : certificate;
  }

  /** The unsigned certificate. Senders can also sign it with other software. */
  combineMigrateCertificateBody(
    {
      senderId,
      recipientId,
      toChainInfo,
      assetInfo,
      assetPrealnum,
    }: Migration & { readonly senderId: string },
    { version, magic, chainName, signature: genesisBlockSignature } = this.config,
  ): MigrateCertificate {
    const fields = getMigrateCertificateConverter();
    // The members stand in the order that `formatMigrateCertificate` also produces. Signatures
    // cover the JSON text of the body, so moving a member here would change the signed bytes. A
    // chain id becomes a text such as "1/magic/chainName/genesisBlockSignature".
    const body = {
      version: String(version),
      timestamp: this.timeHelper.now(true),
      fromChainId: fields.fromChainId.encode({ magic, chainName, genesisBlockSignature }),
      toChainId: fields.toChainId.encode(toChainInfo),
      fromId: fields.fromId.encode(senderId),
      toId: fields.toId.encode(recipientId),
      assetId: fields.assetId.encode(assetInfo),
      assetPrealnum,
    };
    // The bare version "1" marks an unsigned field. Unlike an empty text, it passes the check that
    // a signature is present, so `combineMigrateCertificateSignature` accepts this result.
    return { body, signature: FIELD_VERSION };
  }

  /** Adds signatures that were made by other software. */
  combineMigrateCertificateSignature(
    certificate: MigrateCertificate,
    signatures: Partial<Record<SignatureField, DocumentSignature>>,
  ): MigrateCertificate {
    const fields = getMigrateCertificateConverter(certificate);
    // Fields without a given signature keep their text. The signatures are written but not
    // verified here, and the certificate passed in is itself changed.
    for (const field of signatureFields) {
      const signature = signatures[field];
      if (signature) certificate[field] = fields[field].encode(signature);
    }
    return certificate;
  }

  /** Returns the certificate with only its known members, in the order that signatures cover. */
  formatMigrateCertificate(certificate: MigrateCertificate): MigrateCertificate {
    // Picking the members by name drops unknown ones and restores the order, so a body that
    // arrived in another order gives the same JSON text as one made by
    // `combineMigrateCertificateBody`.
    const { version, timestamp, fromChainId, toChainId, fromId, toId, assetId, assetPrealnum } =
      certificate.body;
    return {
      body: { version, timestamp, fromChainId, toChainId, fromId, toId, assetId, assetPrealnum },
      signature: certificate.signature || '',
      fromAuthSignature: certificate.fromAuthSignature || '',
      toAuthSignature: certificate.toAuthSignature || '',
    };
  }

  readonly fromAuthSignMigrateCertificate = this.countersigning('fromAuthSignature');
  readonly toAuthSignMigrateCertificate = this.countersigning('toAuthSignature');

  /**
   * The returned function reads the helper's fields only when it is called, so the two members
   * above can be set while the helper is still being constructed.
   */
  private countersigning(field: SignatureField) {
    return async ({ migrateCertificate, authSecret, authSecondSecret }: Countersigning) => {
      // Called for its refusals: a certificate without body, with an empty `signature` or with an
      // unknown field version isn't countersigned.
      getMigrateCertificateConverter(migrateCertificate);
      return this.sign(field, migrateCertificate, authSecret, authSecondSecret);
    };
  }

  private async sign(
    field: SignatureField,
    certificate: MigrateCertificate,
    secret: string,
    paySecret?: string,
  ): Promise<MigrateCertificate> {
    const accounts = this.accountBaseHelper;
    const keypair = await accounts.createSecretKeypair(secret);
    const payKeypair = paySecret ? await accounts.createSecondSecretKeypairV2(secret, paySecret) : undefined;
    // The text is built from the certificate as it is now, so earlier signatures must be in place.
    // If `fromAuthSignature` changed after `toAuthSignature` was made, the latter would no longer
    // verify.
    const signature = signDocument(partSignedIn(field, certificate), keypair, payKeypair);
    // Gives "1/key-signature", or with a pay secret "1/key-signature/key-signature".
    certificate[field] = getMigrateCertificateConverter()[field].encode(signature);
    return certificate;
  }

  // Verifying

  /**
   * Without options, verifies only the certificate itself and its first signature. Doesn't check whether this signature
   * is from the account in `fromId`.
   */
  async verifyMigrateCertificate(
    certificate: MigrateCertificate,
    options: MigrateCertificateVerifyOptions = {},
  ): Promise<MigrateCertificateConverter> {
    const fields = getMigrateCertificateConverter(certificate);
    const { body } = certificate;
    const { isString, isPositiveInteger } = this.baseHelper;
    checkMember(body.version, isString, 'version', target);
    checkMember(body.timestamp, isPositiveInteger, 'timestamp', target);
    // Decoded for the refusals alone; the values are dropped. The version check above doesn't
    // notice a text such as "1/a/b" in `fromChainId`, which has two parts where three are needed.
    for (const field of idFields) fields[field].decode(body[field]);
    this.checkAssets(body.assetPrealnum);
    await this.verifyMigrateCertificateSignature(certificate);

    if (options.forceCheckFromChainInfo) {
      const info = fields.fromChainId.decode(body.fromChainId);
      // A forced check without the chain's data is refused rather than skipped.
      const chain = required(options.fromChainBaseConfig, 'fromChainBaseConfig', 'options');
      await this.checkChainInfo('fromChain', info, chain, this.authorityIn('fromAuthSignature', certificate));
    }
    if (options.forceCheckFromAuthSignature) {
      // Refuses an empty or missing field. The bare version "1" gets past this line and is refused
      // while decoding, as it has no key and signature.
      required(certificate.fromAuthSignature, 'fromAuthSignature', target);
      await this.verifyMigrateCertificateFromAuthSignature(certificate);
    }
    if (options.forceCheckToChainInfo) {
      const info = fields.toChainId.decode(body.toChainId);
      const chain = required(options.toChainBaseConfig, 'toChainBaseConfig', 'options');
      await this.checkChainInfo('toChain', info, chain, this.authorityIn('toAuthSignature', certificate));
    }
    if (options.forceCheckToAuthSignature) {
      required(certificate.toAuthSignature, 'toAuthSignature', target);
      await this.verifyMigrateCertificateToAuthSignature(certificate);
    }
    // This converter is shared by all certificates and holds nothing of this one. Its `getUUID`
    // needs a certificate with a signed `fromAuthSignature`.
    return fields;
  }

  private authorityIn(field: SignatureField, certificate: MigrateCertificate): DocumentSignature | undefined {
    // An unsigned field gives nothing, so `checkChainInfo` then stops after comparing the chain's
    // names.
    return isSigned(certificate[field]) ? this.signatureIn(field, certificate) : undefined;
  }

  readonly verifyMigrateCertificateSignature = this.verifying('signature');
  readonly verifyMigrateCertificateFromAuthSignature = this.verifying('fromAuthSignature');
  readonly verifyMigrateCertificateToAuthSignature = this.verifying('toAuthSignature');

  private verifying(field: SignatureField) {
    return async (certificate: MigrateCertificate, { taskLabel = 'MigrateCertificate' } = {}) => {
      const signature = this.signatureIn(field, certificate);
      verifyDocument(partSignedIn(field, certificate), signature, taskLabel, refusals[field]);
    };
  }

  /**
   * Refuses a malformed signature, also one in upper case. Signatures identify certificates: written differently, the
   * same certificate would count as another one.
   */
  private signatureIn(field: SignatureField, certificate: MigrateCertificate): DocumentSignature {
    const text = certificate[field];
    const signature = getMigrateCertificateConverter(certificate)[field].decode(text);
    const isWellFormed = this.baseHelper.isValidAccountSignature(signature);
    ensure(isWellFormed, 'PROP_IS_INVALID', { prop: `${field} ${text}`, target });
    return signature;
  }

  private checkAssets(amount: string): void {
    const { isValidAssetNumber, isPositiveStringNumber } = this.baseHelper;
    checkMember(amount, isValidAssetNumber, 'assets', target);
    // The text "0" isn't empty, so zero needs this comparison besides the check for a missing
    // amount.
    ensure(isPositiveStringNumber(amount), 'PROP_SHOULD_GT_FIELD', { prop: 'assets', field: '0', target });
  }

  /**
   * Refuses a certificate that names another chain. Doesn't verify signatures.
   * @param label "fromChain" or "toChain".
   * @param authority who has signed for the chain, if somebody has. Must be one of the chain's authorities.
   */
  async checkChainInfo(
    label: string,
    info: MigrateChainInfo,
    chain: MigrateChainBaseConfig,
    authority?: DocumentSignature,
  ): Promise<void> {
    for (const name of ['magic', 'chainName', 'genesisBlockSignature'] as const) {
      ensure(info[name] === chain[name], 'SHOULD_BE', {
        to_compare_prop: `${label}.${name} ${info[name]}`,
        to_target: target,
        be_compare_prop: chain[name],
      });
    }
    if (!authority) return;
    const { initials, generation } = this.config;
    // The address comes from the main key; a pay key plays no part. It is written with the
    // `initials` of this node's config, so the lists in `chain` must use the same ones to match.
    const address = addressOf(authority.publicKey, initials);
    const { genesisDelegates = [], genesisGenerators = [], generatorPublicKey } = chain;
    // Some genesis documents don't say who made the first block.
    const isAuthority =
      [...genesisDelegates, ...genesisGenerators].includes(address) ||
      (generatorPublicKey && addressOf(generatorPublicKey, initials) === address);
    ensure(isAuthority, 'NOT_MATCH', {
      to_compare_prop: `${label} auth signature address ${address}`,
      be_compare_prop: `genesis ${generation.delegates ? 'delegate' : 'generator'} address`,
      to_target: target,
      be_target: label,
    });
  }
}

function required<T>(value: T | undefined, prop: string, target: string): T {
  ensure(value, 'PROP_IS_REQUIRE', { prop, target });
  return value;
}

/**
 * The first error is for the main key, the second for the pay key. `verifying` reads this inside
 * the function that it returns, so it can stand below the class.
 */
const refusals: Readonly<Record<SignatureField, readonly [ErrorKey, ErrorKey]>> = {
  signature: ['INVALID_SIGNATURE', 'INVALID_SIGNSIGNATURE'],
  fromAuthSignature: ['INVALID_FROMAUTHSIGNATURE', 'INVALID_FROMAUTHSIGNSIGNATURE'],
  toAuthSignature: ['INVALID_TOAUTHSIGNATURE', 'INVALID_TOAUTHSIGNSIGNATURE'],
};

/**
 * Returns the document that a signature covers: the body, the earlier signatures, and the signature's own field. For
 * the main key, this field contains only the version, for the key of the pay secret also the signature of the main key.
 */
function partSignedIn(field: SignatureField, { body, ...signatures }: MigrateCertificate): SignedPart {
  // For `toAuthSignature` at index 2, this gives `signature` and `fromAuthSignature`; for
  // `signature` at index 0, nothing.
  const earlier = signatureFields.slice(0, signatureFields.indexOf(field));
  // Called once for each key. For `fromAuthSignature`, the main key signs `body`, the sender's
  // `signature` and `fromAuthSignature` as "1"; the pay key signs the same with "1/key-signature"
  // in the last field.
  return ({ publicKey, signature }) => ({
    body,
    ...Object.fromEntries(earlier.map((name) => [name, signatures[name]])),
    [field]: signature
      ? getMigrateCertificateConverter()[field].encode({ publicKey, signature })
      : FIELD_VERSION,
  });
}
