import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { shown, type DocumentSignature } from './signed-documents';

/**
 * Allows an account to take an amount to another chain. The account signs it first, then an authority of the chain that
 * the amount leaves, then an authority of the chain where it arrives.
 */
export interface MigrateCertificate {
  readonly body: MigrateCertificateBody;
  signature: string;
  /**
   * The signature of an authority of the chain that the amount leaves. Before it signs: only the version, empty or
   * missing.
   */
  fromAuthSignature?: string;
  toAuthSignature?: string;
}

export interface MigrateCertificateBody {
  readonly version: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly fromChainId: string;
  readonly toChainId: string;
  readonly fromId: string;
  readonly toId: string;
  readonly assetId: string;
  readonly assetPrealnum: string;
}

export interface MigrateChainInfo {
  readonly magic: string;
  readonly chainName: string;
  readonly genesisBlockSignature: string;
}

export interface MigrateAssetInfo {
  readonly parentAssetType: PARENT_ASSET_TYPE;
  readonly assetType: string;
}

/** In the order in which they are checked. */
export const idFields = ['fromChainId', 'toChainId', 'fromId', 'toId', 'assetId'] as const;
/** Each of these signatures also covers the earlier ones. */
export const signatureFields = ['signature', 'fromAuthSignature', 'toAuthSignature'] as const;

/** Writes and reads the text of a field, which begins with the version of its format: "1/bAddress". */
export interface MigrateCertificateFieldConverter<T> {
  encode(value: T): string;
  /** Refuses a text with too few or too many parts, and other values: certificates come from outside. */
  decode(text: string | undefined): T;
}

type Converter<T> = (field: string) => MigrateCertificateFieldConverter<T>;

/** The format version of all fields. So far, there is no other. */
export const FIELD_VERSION = '1';

const chainId: Converter<MigrateChainInfo> = (field) => ({
  encode({ magic, chainName, genesisBlockSignature }) {
    textsIn({ chainName, magic, genesisBlockSignature }); // the order decides which missing value the error names
    return joined([magic, chainName, genesisBlockSignature]);
  },
  decode(text) {
    const [magic, chainName, genesisBlockSignature] = partsOf(text, field, ({ length }) => length === 3);
    return { magic, chainName, genesisBlockSignature };
  },
});

const accountId: Converter<string> = (field) => ({
  encode: (address) => joined(textsIn({ address })),
  decode: (text) => partsOf(text, field, ({ length }) => length === 1)[0],
});

const assetId: Converter<MigrateAssetInfo> = (field) => ({
  encode({ parentAssetType, assetType }) {
    const { DAPP, LOCATION_NAME, ENTITY, ASSETS } = PARENT_ASSET_TYPE;
    ensure([DAPP, LOCATION_NAME, ENTITY, ASSETS].includes(parentAssetType), 'PROP_IS_INVALID', {
      prop: `parentAssetType ${parentAssetType}`,
      target: 'encodeArgs',
    });
    return joined([String(parentAssetType), ...textsIn({ assetType })]);
  },
  decode(text) {
    const [parentAssetType, assetType] = partsOf(text, field, ({ length }) => length === 2);
    return { parentAssetType: Number(parentAssetType), assetType };
  },
});

/** A key and its signature with "-" between them, then the same for the key of the pay secret, if there is one. */
const signature: Converter<DocumentSignature> = (field) => ({
  encode({ publicKey, signature, secondPublicKey, signSignature }) {
    const first = textsIn({ publicKey, signature }).join('-');
    if (secondPublicKey) return joined([first, textsIn({ secondPublicKey, signSignature }).join('-')]);
    const detail = { prop: `signSignature ${signSignature}`, target: 'encodeArgs' };
    ensure(!signSignature, 'SHOULD_NOT_EXIST', detail);
    return joined([first]);
  },
  decode(text) {
    const isPair = (part: string) => part.split('-').length === 2;
    const [first, second = ''] = partsOf(
      text,
      field,
      ([first = '', second, ...more]) => isPair(first) && (!second || isPair(second)) && !more.length,
    );
    const [publicKey, signature] = first.split('-');
    const [secondPublicKey, signSignature] = second ? second.split('-') : [];
    return { publicKey, signature, secondPublicKey, signSignature };
  },
});

const converter = {
  fromChainId: chainId('fromChainId'),
  toChainId: chainId('toChainId'),
  fromId: accountId('fromId'),
  toId: accountId('toId'),
  assetId: assetId('assetId'),
  signature: signature('signature'),
  fromAuthSignature: signature('fromAuthSignature'),
  toAuthSignature: signature('toAuthSignature'),

  /** The id of the certificate. A chain accepts each id only once. */
  getUUID: ({ fromAuthSignature }: MigrateCertificate): string =>
    converter.fromAuthSignature.decode(fromAuthSignature).signature,
};
export type MigrateCertificateConverter = typeof converter;

/** Refuses a given certificate without body or signature, or with a field of an unknown version. */
export function getMigrateCertificateConverter(
  certificate?: MigrateCertificate,
): MigrateCertificateConverter {
  if (!certificate) return converter;
  const { body } = certificate;
  const target = 'migrateCertificate';
  ensure(body, 'PROP_IS_REQUIRE', { prop: 'json.body', target });
  ensure(certificate.signature, 'PROP_IS_REQUIRE', { prop: 'json.signature', target });
  const checkVersion = (field: string, text: unknown) => {
    const version = text && typeof text === 'string' ? text.split('/')[0] : FIELD_VERSION;
    if (version !== FIELD_VERSION) throw new SyntaxError(`unknown ${field} version ${version}`);
  };
  for (const field of idFields) checkVersion(field, body[field]);
  for (const field of signatureFields) checkVersion(field, certificate[field]);
  return converter;
}

/** Returns the certificate with decoded fields. */
export function parseMigrateCertificateToJson(certificate: MigrateCertificate) {
  const fields = getMigrateCertificateConverter(certificate);
  const { body, fromAuthSignature, toAuthSignature } = certificate;
  return {
    body: {
      version: body.version,
      senderId: fields.fromId.decode(body.fromId),
      recipientId: fields.toId.decode(body.toId),
      timestamp: body.timestamp,
      fromChain: fields.fromChainId.decode(body.fromChainId),
      toChain: fields.toChainId.decode(body.toChainId),
      asset: fields.assetId.decode(body.assetId),
      assetPrealnum: body.assetPrealnum,
    },
    signature: fields.signature.decode(certificate.signature),
    fromAuthSignature: isSigned(fromAuthSignature)
      ? fields.fromAuthSignature.decode(fromAuthSignature)
      : undefined,
    toAuthSignature: isSigned(toAuthSignature) ? fields.toAuthSignature.decode(toAuthSignature) : undefined,
  };
}

/** Until an authority signs, its field contains only the version, or nothing. */
export function isSigned(text: unknown): text is string {
  return typeof text === 'string' && text.includes('/');
}

function joined(parts: readonly string[]): string {
  return [FIELD_VERSION, ...parts].join('/');
}

/** Returns the values. Refuses a missing or empty value, and anything but a text. */
function textsIn(values: Readonly<Record<string, string | undefined>>): string[] {
  return Object.entries(values).map(([name, value]) => {
    const detail = { prop: `${name} ${value}`, target: 'encodeArgs' };
    ensure(value, 'PROP_IS_REQUIRE', detail);
    ensure(typeof value === 'string', 'PROP_IS_INVALID', detail);
    return value;
  });
}

/** Returns the parts of a field's text after the version. Refuses a text with too few or too many parts. */
function partsOf(text: unknown, field: string, isComplete: (parts: string[]) => boolean): string[] {
  const detail = { prop: `${field} ${shown(text)}`, target: 'decodeArgs' };
  ensure(text, 'PROP_IS_REQUIRE', detail);
  const parts = typeof text === 'string' ? text.split('/').slice(1) : [];
  ensure(isComplete(parts), 'PROP_IS_INVALID', detail);
  return parts;
}
