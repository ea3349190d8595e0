/*
 * Defines how transactions that carry a signed certificate about another chain are verified and
 * turned into events. Each `verify` parses the JSON text in the record, has a certificate helper
 * check it against the local chain, and then compares certified values with the transaction's body
 * or with the chain's own configuration. `changes`, `moved` and `storageValue` parse that text
 * again and take nothing over from `verify`. They don't check signatures, so they rely on `verify`
 * having accepted the transaction before its events are applied.
 */
import type {
  MigrateCertificateVerifyOptions,
  MigrateChainBaseConfig,
} from '#chain-core/certificates/migrate-certificate';
import {
  getMigrateCertificateConverter,
  parseMigrateCertificateToJson,
  type MigrateCertificate,
} from '#chain-core/certificates/migrate-fields';
import type { RegisterChainCertificate } from '#chain-core/certificates/register-chain-certificate';
import { checkMember, readDocument, shown } from '#chain-core/certificates/signed-documents';
import { ensure, moduleExceptions } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { Resolve } from '#toolkit/module-store';
import type { TransactionTypeBase } from './type-base';
import type { RecordOf, TransactionBody, TypeTable } from './type-rules';

const { ArgumentIllegalException } = moduleExceptions('TRANSACTION', 'ImmigrateAssetTransactionFactory');

/**
 * Rules of both migration types. They contain the migration's certificate: `EMIGRATE_ASSET` on the chain that the
 * amount leaves, `IMMIGRATE_ASSET` on the chain where it arrives.
 */
const migration = {
  recipient: 'required',
  storageKey: 'assetType',
  // Parses the whole certificate to get a value such as `COIN`, so it throws if the text can't be
  // read.
  storageValue(this: TransactionTypeBase, record: Migration) {
    return migrationIn(this, record).assetType;
  },
  labels: { storageKey: 'key', localMagic: 'local chain magic' },
} as const;

/**
 * Types about another chain. Each contains a signed certificate. The code that verifies certificates loads at its first
 * use, because wallets don't need it.
 */
export const migrationTypes = {
  /** The sender takes the whole balance of the main asset along, and the sender's account is frozen. */
  EMIGRATE_ASSET: {
    ...migration,
    otherMagic: 'toMagic',
    // The helper's checks come first, and the comparisons below use only what it has accepted. The
    // sender must be the certified `fromId`, since it is the sender's account that gets frozen.
    async verify(record, body) {
      const certificate = readCertificate(record, this.recordName);
      // The local chain has to be the chain of origin here, and its signature must already be
      // present.
      const { senderId, recipientId, toChain, asset } = await verifyCertificate(this, certificate, {
        forceCheckFromChainInfo: true,
        fromChainBaseConfig: localChain(this),
        forceCheckFromAuthSignature: true,
      });
      // Leaving comes before the receiving side signs. `IMMIGRATE_ASSET` demands the very
      // signature that is refused here.
      ensure(!certificate.toAuthSignature, 'SHOULD_NOT_EXIST', {
        prop: 'toAuthSignature',
        target: 'aemigrateAsset.migrateCertificate',
      });
      checkMatch(body, 'senderId', 'fromId', senderId);
      checkMatch(body, 'recipientId', 'toId', recipientId);
      // The certificate's side of the message is called `toChainId`, but the value compared is the
      // magic of the target chain: `OTHER` in the body against `RRJJO` in the certificate is
      // refused.
      checkMatch(body, 'toMagic', 'toChainId', toChain.magic);
      // Needs a body with `storage`; the `!` only silences the compiler, and reading `value` of
      // undefined would throw a TypeError instead of a refusal.
      ensure(body.storage!.value === asset.assetType, 'NOT_MATCH', {
        to_compare_prop: `value ${body.storage!.value}`,
        be_compare_prop: `assetTypeId ${asset.assetType}`,
        to_target: 'storage',
        be_target: 'migrateCertificateBody',
      });
    },
    // The record is ignored and no amount is reported. The event carries the sender's fields and
    // the new status.
    changes: (_record, { sender }) => [['frozenAccount', { ...sender, accountStatus: STATUS.FROZEN }]],
  },

  /** The amount arrives as an asset of the chain that it comes from. Any account can send this transaction. */
  IMMIGRATE_ASSET: {
    ...migration,
    otherMagic: 'fromMagic',
    // Mirrors the check for leaving, with the local chain as the target. Both signatures are
    // demanded, because the amount is credited on the strength of the certificate alone. The
    // sender isn't compared with it.
    async verify(record, body) {
      const target = this.recordName;
      const certificate = readCertificate(record, target);
      const { recipientId, fromChain, asset } = await verifyCertificate(this, certificate, {
        forceCheckToChainInfo: true,
        toChainBaseConfig: localChain(this),
        forceCheckToAuthSignature: true,
        forceCheckFromAuthSignature: true,
      });
      checkMatch(body, 'recipientId', 'toId', recipientId);
      checkMatch(body, 'fromMagic', 'fromChainId', fromChain.magic);
      ensure(body.storage!.value === asset.assetType, 'NOT_MATCH', {
        to_compare_prop: `value ${body.storage!.value}`,
        be_compare_prop: `asset ${JSON.stringify(asset)}`,
        to_target: 'storage',
        be_target: 'migrateCertificate',
      });
      // The events name the asset by its type and, on the home chain, also by the name of its chain.
      this.checkChainName(fromChain.chainName, 'fromChainId', target);
      // Other kinds of item skip this check and can pass `verify`; `changes` is what stops them.
      if (asset.parentAssetType === PARENT_ASSET_TYPE.ASSETS)
        this.checkAsset(asset.assetType, 'assetId', target);
    },
    *changes(record, { recipientId }, { signatureBuffer: migrateIdBuffer }) {
      // Taking out `certificate`, `parentAssetType` and `amount` leaves the source chain's name
      // and magic and the asset's own fields, from which `assetInfo` is built.
      const { certificate, parentAssetType, amount, ...asset } = migrationIn(this, record);
      // Thrown before the first `yield`, so no event of a refused item gets out. As this is a
      // generator, the error appears when the events are read, not when `changes` is called.
      if (parentAssetType !== PARENT_ASSET_TYPE.ASSETS) throw new ArgumentIllegalException('目前只支持权益');
      const assetInfo = this.assetInfo(asset);
      // Identifies the migration by its certificate, not by the transaction; `migrateIdBuffer`
      // adds the transaction's own signature.
      const migrateCertificateId = getMigrateCertificateConverter().getUUID(certificate);
      yield ['asset', { address: recipientId, assetInfo, amount, sourceAmount: amount }];
      yield ['migrateCertificate', { migrateCertificateId, assetInfo, assets: amount, migrateIdBuffer }];
    },
    // Reports the amount under the source chain's magic: 500 `COIN` arriving on `general` count
    // for `RRJJO`, not for the local chain.
    moved(record) {
      return [migrationIn(this, record)];
    },
  },

  /** Registers a new chain. The sender's account is frozen for it. */
  REGISTER_CHAIN: {
    recipient: 'none',
    storageKey: 'magic',
    // Runs on a record that may not have been verified, so a document without `body` or
    // `genesisBlockInfo` gives undefined instead of a TypeError.
    storageValue: (record) => readRegistration(record).body?.genesisBlockInfo?.magic,
    labels: { storageKey: 'key', localMagic: 'chain magic' },
    async verify(record) {
      const { RegisterChainCertificateHelper } =
        await import('#chain-core/certificates/register-chain-certificate');
      const helper = Resolve(RegisterChainCertificateHelper, this.transactionHelper.modules);
      const certificate = readRegistration(record);
      // Has to finish before the lines below, which read `body` without `?.`.
      await helper.verifyRegisterChainCertificate(certificate);

      const chain = certificate.body.genesisBlockInfo;
      // Taken off the helper and passed on as plain functions, so these validators must work
      // without the helper as `this`.
      const { isValidChainMagic, isValidAssetType, isValidChainName } = this.baseHelper;
      for (const [name, isValid] of [
        ['magic', isValidChainMagic],
        ['assetType', isValidAssetType],
        ['chainName', isValidChainName],
      ] as const) {
        // The format must be checked before the comparison. The arguments of `ensure` are built
        // even if the condition holds, and a value such as `{ toString: 1 }` would throw a
        // TypeError inside the template text.
        checkMember(chain[name], isValid, name, 'registerChainAsset');
        // A new chain may not share its magic, asset type or name with the chain that registers
        // it: on the chain `W2RHN`, a certificate for `W2RHN` is refused.
        ensure(chain[name] !== this.configHelper[name], 'SHOULD_NOT_BE', {
          to_compare_prop: `${name} ${chain[name]}`,
          to_target: 'genesisBlockJson.asset.genesisAsset',
          be_compare_prop: this.configHelper[name],
        });
      }
      // A main net only registers main nets, a test net only test nets.
      const { initials } = this.configHelper;
      // `bnid` hasn't passed a format check like the three values above, so the message prints it
      // through `shown`.
      ensure(chain.bnid === initials, 'NOT_MATCH', {
        to_compare_prop: `initials ${initials}`,
        be_compare_prop: `bnid ${shown(chain.bnid)}`,
        to_target: 'config',
        be_target: 'genesisBlockJson.asset.genesisBlock',
      });
    },
    *changes(record, { sender }) {
      yield ['frozenAccount', { ...sender, accountStatus: STATUS.SILENT }];
      // Only the block info goes into the event; the signature around it stays in the record.
      yield ['registerChain', { ...sender, genesisBlock: readRegistration(record).body.genesisBlockInfo }];
    },
  },
} satisfies TypeTable;

/**
 * Used for both migration types, whose records hold the same `migrateCertificate` text.
 */
type Migration = RecordOf<'EMIGRATE_ASSET'>;

/**
 * Only reads the text. Missing text, broken JSON, `null` and `[]` are refused here, but `{}` gets
 * through and fails later, in the helper's check for `body`.
 */
function readCertificate({ migrateCertificate }: Migration, target: string): MigrateCertificate {
  return readDocument(migrateCertificate, 'migrateCertificate', target);
}

/**
 * Returns the certified body only if the helper accepts the certificate; otherwise the promise
 * rejects. Callers must await it before they compare anything.
 */
async function verifyCertificate(
  { transactionHelper }: TransactionTypeBase,
  certificate: MigrateCertificate,
  options: MigrateCertificateVerifyOptions,
) {
  const { MigrateCertificateHelper } = await import('#chain-core/certificates/migrate-certificate');
  const helper = Resolve(MigrateCertificateHelper, transactionHelper.modules);
  await helper.verifyMigrateCertificate(certificate, options);
  return parseMigrateCertificateToJson(certificate).body;
}

/**
 * Describes this chain in the form that the helper expects, as the origin when leaving and as the
 * target when arriving. The configuration's `signature` is passed as the signature of the genesis
 * block.
 */
function localChain({ configHelper, transactionHelper }: TransactionTypeBase): MigrateChainBaseConfig {
  const { magic, chainName, signature: genesisBlockSignature, generatorPublicKey } = configHelper;
  const genesisDelegates = transactionHelper.genesisDelegates();
  return { magic, chainName, genesisBlockSignature, generatorPublicKey, genesisDelegates };
}

/** Refuses a transaction that contradicts its certificate. */
function checkMatch(
  body: TransactionBody,
  name: 'senderId' | 'recipientId' | 'fromMagic' | 'toMagic',
  field: string,
  certified: string,
): void {
  // The comparison is strict, so a field missing from the body is refused as well.
  ensure(body[name] === certified, 'NOT_MATCH', {
    to_compare_prop: `${name} ${body[name]}`,
    be_compare_prop: `${field} ${certified}`,
    to_target: 'body',
    be_target: 'migrateCertificate',
  });
}

/** The migrated item, with the name and the magic of the chain that it leaves. */
function migrationIn({ recordName }: TransactionTypeBase, record: Migration) {
  const certificate = readCertificate(record, `transaction.asset.${recordName}`);
  const { fromChain, asset, assetPrealnum: amount } = parseMigrateCertificateToJson(certificate).body;
  const { chainName: sourceChainName, magic: sourceChainMagic } = fromChain;
  // `amount` comes after the spread, so no field of the asset can replace it.
  return { certificate, sourceChainName, sourceChainMagic, ...asset, amount };
}

/**
 * Reads without verifying. Text that is valid JSON but no document, such as `5`, is refused.
 */
function readRegistration({ genesisBlock }: RecordOf<'REGISTER_CHAIN'>): RegisterChainCertificate {
  return readDocument(genesisBlock, 'genesisBlock', 'registerChainAsset');
}
