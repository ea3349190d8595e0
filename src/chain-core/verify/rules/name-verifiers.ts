/*
 * Holds the locks for location names, entities and certificates, and the checks for destroying the
 * last two. Issuing needs only locks here, while destroying must find out who the thing was issued
 * to and compare that account with the recipient. For an entity this is read from the entity's own
 * record if that fits, and otherwise from the transaction that issued it. For a certificate,
 * `isCertificateExist` supplies the record.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { spelled } from '#chain-core/model/generation';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import { expectType } from './answers';
import type { VerifierTable } from './verifier-rules';

/** Location names, entities and certificates. */
export const nameVerifiers = {
  LOCATION_NAME: { locks: ({ name }) => [name] },
  SET_LNS_MANAGER: { locks: ({ name }) => [name] },
  SET_LNS_RECORD_VALUE: { locks: ({ name }) => [name] },

  ISSUE_ENTITY_FACTORY: { locks: (_, { type }) => [type] },
  ISSUE_ENTITY_FACTORY_V1: {
    // The lock is the transaction type itself, so all transactions of this type claim the same
    // name.
    locks: (_, { type }) => [type],
    // Dunmore debits the amount with `destroyMainAsset`.
    ignored: { dunmore: ['asset'] },
  },
  ISSUE_ENTITY: { locks: ({ entityFactoryPossessor }) => [entityFactoryPossessor] },
  ISSUE_ENTITY_MULTI: {
    locks: ({ entityFactoryPossessor }) => [entityFactoryPossessor],
  },

  /** The recipient must be the account that issued the entity, and so had its deposit frozen. */
  DESTROY_ENTITY: {
    async subject({ transactionSignature, sourceChainMagic, entityId }, judgment) {
      const { host, book, transaction, verifiers, generation, height } = judgment;
      const { recipientId } = transaction;
      // If a macro issued the entity, the chain may have no transaction with this signature, but the entity knows it.
      const entity = await book.getEntity(sourceChainMagic, entityId);
      // Both the issuing signature and the applicant must fit to skip the search. If either
      // differs, the checks below decide and word the refusal.
      if (entity?.issueId === transactionSignature && entity.applyAddress === recipientId) return;
      const range = verifiers.transactionCore.transactionHelper.calcTransactionQueryRange(height);
      const { transactions } = host;
      const found = await transactions.getTransactionAndBlockSignatureBySignature(
        transactionSignature,
        range,
      );
      const target = spelled('destroyEntity', generation);
      const keys = ['ISSUE_ENTITY', 'ISSUE_ENTITY_MULTI'] as const;
      // Either way of issuing is accepted. `found` may be undefined, so the type check must come
      // before the asset is read.
      const issue = await expectType(judgment, keys, transactionSignature, found?.transaction, target);

      const [record] = issue.asset.values as (ModelOf<'ISSUE_ENTITY'> | ModelOf<'ISSUE_ENTITY_MULTI'>)[];
      // Only the record of a multiple issue has this list, so its presence tells the two shapes
      // apart.
      const several = 'entityStructList' in record;
      const ids = several ? record.entityStructList.map(({ entityId }) => entityId) : [record.entityId];
      // The refusal shows at most three ids of a list: for a, b, c and d it reads "[a,b,c...]".
      ensure(ids.includes(entityId), 'NOT_MATCH', {
        to_compare_prop: `entityId ${entityId}`,
        be_compare_prop: `entityId ${several ? `[${ids.slice(0, 3).join(',')}...]` : ids[0]}`,
        to_target: 'transaction',
        be_target: several ? 'issueEntityMultiTransaction' : 'issueEntityTransaction',
      });
      // Knowing the entity's id isn't enough: the recipient must also be the sender of the issuing
      // transaction.
      ensure(recipientId === issue.senderId, 'NOT_MATCH', {
        to_compare_prop: `recipientId ${recipientId}`,
        be_compare_prop: `entityApplicant ${issue.senderId}`,
        to_target: 'transaction',
        be_target: 'issueEntityTransaction',
      });
    },
    locks: ({ entityFactoryApplicant, entityFactoryPossessor, entityId }) => [
      entityFactoryApplicant,
      entityFactoryPossessor,
      entityId,
    ],
  },

  ISSUE_CERTIFICATE: { locks: (_, { type }) => [type] },
  /** The recipient must be the account that applied for the certificate. */
  DESTROY_CERTIFICATE: {
    async subject({ sourceChainName, sourceChainMagic, certificateId, type }, judgment) {
      const { verifiers, book, transaction, height } = judgment;
      const { recipientId } = transaction;
      // Taken off its object, so it is called without a `this` and must work without one.
      const find = verifiers.helperLogicVerifier.isCertificateExist;
      const certificate = await find(sourceChainName, sourceChainMagic, certificateId, height, book);
      ensure(certificate.applyAddress === recipientId, 'SHOULD_BE', {
        to_compare_prop: `recipientId ${recipientId}`,
        to_target: 'transaction',
        be_compare_prop: `certificate apply account address ${certificate.applyAddress}`,
      });
      // The type in the record must agree with the stored certificate, even if the id and the
      // applicant already fit.
      ensure(certificate.type === type, 'NOT_MATCH', {
        to_compare_prop: `type ${type}`,
        be_compare_prop: `type ${certificate.type}`,
        to_target: 'transaction',
        be_target: 'issueCertificateTransaction',
      });
    },
  },
} satisfies VerifierTable;
