/*
 * Checks that an account may leave for another chain with its whole balance, or arrive from one.
 * Each direction parses the certificate, compares the other chain with its registered genesis
 * block through `checkChain`, and holds this chain's signer to its second key through
 * `checkAuthority`. Emigration also requires that nothing but the main asset stays behind. The
 * home chain checks that in `subject`, before the effects, and the other generations in `outcome`,
 * after them, which is why only the home chain adds the fee to the certificate's amount.
 */
import {
  getMigrateCertificateConverter,
  type MigrateCertificate,
  type MigrateChainInfo,
} from '#chain-core/certificates/migrate-fields';
import type { DocumentSignature } from '#chain-core/certificates/signed-documents';
import { addressOf } from '#chain-core/model/accounts/account-keys';
import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { checkOtherAssets, checkPossessions } from '../effects/freezing';
import { accountOf } from '../frame';
import type { Judgment } from '../judgment';
import type { VerifierTable } from './verifier-rules';

/** Migrations take a whole balance to another chain. The certificate's signatures were checked with the body. */
export const migrationVerifiers = {
  EMIGRATE_ASSET: {
    async subject({ migrateCertificate }, judgment) {
      const { config, transaction, generation } = judgment;
      const { senderId, toMagic } = transaction;
      if (generation === 'homeChain') await checkLeavesNothing(judgment);
      else {
        // Only generations other than the home chain refuse delegates here. Their check for what
        // is left behind waits for `outcome`.
        const sender = await accountOf(judgment, senderId);
        ensure(!sender.isDelegate, 'DELEGATE_CAN_NOT_MIGRATE_ASSET');
      }
      const certificate = read(migrateCertificate, 'emigrateAsset');
      const fields = getMigrateCertificateConverter(certificate);
      const { body } = certificate;
      const { parentAssetType, assetType } = fields.assetId.decode(body.assetId);
      const { magic } = fields.fromChainId.decode(body.fromChainId);
      // The magic must be this chain's as well: another chain's asset could bear the same name.
      const isMain = magic === config.magic && assetType === config.assetType;
      // A certificate for a "DApp" with the main asset's name would take nothing, but freeze the whole account.
      ensure(isMain && parentAssetType === PARENT_ASSET_TYPE.ASSETS, 'MIGRATE_MAIN_ASSET_ONLY', {
        assetType,
        mainAsset: config.assetType,
        errorId: judgment.errorId('MIGRATE_MAIN_ASSET_ONLY'),
      });
      // This chain is the one being left, so its authority is the "from" signer. An immigration
      // uses the "to" signer instead.
      const authority = fields.fromAuthSignature.decode(certificate.fromAuthSignature);
      // No authority is passed for the target chain, so `checkChainInfo` gets only its description
      // to judge.
      await checkChain(judgment, 'toChain', toMagic, fields.toChainId.decode(body.toChainId));
      await checkAuthority(judgment, authority);
      // The fee isn't debited yet at this point. With a balance of 1000 and a fee of 10, the
      // certificate must state 990.
      if (generation === 'homeChain') await checkTakesAll(judgment, certificate, BigInt(transaction.fee));
    },
    async outcome({ migrateCertificate }, judgment) {
      const { transaction, generation, round, host } = judgment;
      // The home chain did these checks in `subject`. Repeating them after the effects would
      // compare another balance.
      if (generation === 'homeChain') return;
      ensure(!(await host.accounts.isVoteRecently(transaction.senderId, round)), 'VOTE_RECENTLY');
      await checkLeavesNothing(judgment);
      // Runs after the effects and so adds no fee: the balance that the book gives now must equal
      // the certificate's amount exactly.
      await checkTakesAll(judgment, read(migrateCertificate, 'emigrateAsset'));
    },
  },

  IMMIGRATE_ASSET: {
    async subject({ migrateCertificate }, judgment) {
      const certificate = read(migrateCertificate, 'immigrateAsset');
      const fields = getMigrateCertificateConverter(certificate);
      const chain = fields.fromChainId.decode(certificate.body.fromChainId);
      const sent = fields.fromAuthSignature.decode(certificate.fromAuthSignature);
      // The other chain's signature goes along here, so that its signer can be compared with the
      // delegates of that chain's genesis block.
      await checkChain(judgment, 'fromChain', judgment.transaction.fromMagic, chain, sent);
      await checkAuthority(judgment, fields.toAuthSignature.decode(certificate.toAuthSignature));
    },
  },
} satisfies VerifierTable;

/**
 * Turns a JSON syntax error into a refusal whose target ends in `record`, such as
 * "transaction.asset.emigrateAsset". `ensure(false)` throws, so the function never returns without
 * a certificate.
 */
function read(text: string, record: string): MigrateCertificate {
  try {
    return JSON.parse(text) as MigrateCertificate;
  } catch {
    ensure(false, 'PROP_IS_INVALID', { prop: 'migrateCertificate', target: `transaction.asset.${record}` });
  }
}

/**
 * Refuses a certificate if the other chain isn't registered here, or is described wrongly.
 * @param authority who signed for that chain. Must be one of those whom its genesis block names.
 */
async function checkChain(
  { book, verifiers }: Judgment,
  label: 'fromChain' | 'toChain',
  magic: string,
  named: MigrateChainInfo,
  authority?: DocumentSignature,
): Promise<void> {
  // The lookup uses the magic from the transaction, not the one in the certificate.
  // `checkChainInfo` gets the certificate's own description to compare with what is found.
  const chain = await book.getChain(magic);
  const unknown = label === 'fromChain' ? named.magic : magic;
  ensure(chain, 'NOT_EXIST', { prop: `Chain with magic ${unknown}`, target: 'blockChain' });
  const { genesisBlock } = chain;
  // Delegates come first, and generators stand in only if the block has no delegate list at all.
  // An empty delegate list is kept as it is, and a block with neither gives an empty list.
  const { genesisDelegates, genesisGenerators } = genesisBlock;
  await verifiers.migrateCertificateHelper.checkChainInfo(
    label,
    named,
    {
      magic: genesisBlock.magic,
      chainName: genesisBlock.chainName,
      genesisBlockSignature: genesisBlock.genesisBlockSignature,
      generatorPublicKey: genesisBlock.genesisAccount.publicKey,
      genesisDelegates: (genesisDelegates ?? genesisGenerators ?? []).map(({ address }) => address),
    },
    authority,
  );
}

/** If the authority of this chain has a pay password, it must also sign with that key. */
async function checkAuthority(judgment: Judgment, authority: DocumentSignature): Promise<void> {
  const { config, transaction, generation } = judgment;
  const { publicKey, secondPublicKey, signSignature } = authority;
  // The account is derived from the signer's public key, so the second key compared below is the
  // one the chain holds for that signer.
  const { secondPublicKey: key } = await accountOf(judgment, addressOf(publicKey, config.initials));
  // These words only fill the refusals. The rule itself is the same for every generation.
  const [role, target] =
    generation === 'homeChain'
      ? ['generator', 'genesisGeneratorsignature']
      : ['delegate', 'genesisDelegateSignature'];
  if (key) {
    ensure(secondPublicKey, 'PROP_IS_REQUIRE', { prop: 'secondPublicKey', target });
    ensure(signSignature, 'PROP_IS_REQUIRE', { prop: 'signSignature', target });
    ensure(key === secondPublicKey, 'NOT_MATCH', {
      to_compare_prop: `secondPublicKey ${key}`,
      be_compare_prop: `secondPublicKey ${secondPublicKey}`,
      to_target: 'transaction',
      be_target: role,
    });
    return;
  }
  // Without a second key on the account, the certificate may carry neither a second key nor a
  // second signature. Leaving out only one of them isn't enough.
  ensure(!secondPublicKey, 'CAN_NOT_CARRY_SECOND_PUBLICKEY');
  const { signature, senderId, applyBlockHeight, type } = transaction;
  const named = { signature, senderId, applyBlockHeight, type };
  ensure(!signSignature, 'CAN_NOT_CARRY_SECOND_SIGNATURE', named);
}

/**
 * Refuses an account that has frozen amounts, other assets, or possessions except certificates: the migration freezes
 * the account for good.
 */
async function checkLeavesNothing(judgment: Judgment): Promise<void> {
  const { book, transaction } = judgment;
  const { senderId } = transaction;
  // The first failure decides the refusal, so an account with both frozen amounts and other assets
  // is told of the frozen ones.
  ensure(!(await book.isFrozenAsset(senderId)), 'POSSESS_FROZEN_ASSET');
  await checkOtherAssets(judgment, senderId);
  await checkPossessions(judgment, senderId, 'isCertApplicantOrPossessor');
}

/** Refuses a certificate for any amount but the whole balance. @param fee that the sender still has to pay. */
async function checkTakesAll(
  { book, mainAsset, transaction }: Judgment,
  { body }: MigrateCertificate,
  fee = 0n,
): Promise<void> {
  const { senderId: address } = transaction;
  // Both sides are big integers, so large balances are compared without rounding. A certificate
  // for one unit too few is refused just like one for too many.
  const balance = await book.balance(address, mainAsset);
  ensure(balance === fee + BigInt(body.assetPrealnum), 'NEED_EMIGRATE_TOTAL_ASSET', { address });
}
