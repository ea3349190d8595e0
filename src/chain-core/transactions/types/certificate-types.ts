/*
 * Checks certificate records and turns each accepted one into a single event. Both types accept
 * only certificates of this chain and tie the body's storage to the certificate's id. The two
 * events share most of their payload and differ mainly in the status, and the recipient stands in
 * both as `possessorAddress`.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import type { TypeTable } from './type-rules';

/**
 * Types that issue and destroy certificates. A new certificate belongs to the recipient. Only its possessor can destroy
 * it, and then the recipient is the account that issued the certificate.
 */
export const certificateTypes = {
  ISSUE_CERTIFICATE: {
    recipient: 'required',
    storageKey: 'certificateId',
    verify(record, body) {
      const { certificateId, type } = record;
      const target = 'issueCertificateAsset';
      this.checkLocalSource(record, target);
      this.checkField(certificateId, this.baseHelper.isValidCertificateId, 'certificateId', target);
      // `includes` compares strictly, so the string "1" is refused, and so is a missing type.
      ensure([0, 1, 2].includes(type), 'NOT_MATCH', {
        to_compare_prop: `type ${type}`,
        be_compare_prop: 'type',
        to_target: 'issueCertificate',
        be_target: 'CERTIFICATE_TYPE',
      });
      this.verifyStorageValue(body, record, 'issueCertificate');
    },
    // The transaction's own signature becomes the `issueId`, which ties the certificate to the
    // transaction that issued it.
    *changes(record, { sender, recipientId }, { signature: issueId }) {
      const { sourceChainName, sourceChainMagic, certificateId, type } = record;
      const certificate = { ...sender, sourceChainName, sourceChainMagic, certificateId, type } as const;
      yield ['issueCertificate', { ...certificate, possessorAddress: recipientId, status: 0, issueId }];
    },
  },

  DESTROY_CERTIFICATE: {
    recipient: 'required',
    storageKey: 'certificateId',
    verify(record, body) {
      const target = 'destroyCertificateAsset';
      this.checkOwnSource(record);
      // Uses `checkForm` and not `checkField`, so a missing id goes to the validator too instead
      // of being reported as required.
      this.checkForm(record.certificateId, this.baseHelper.isValidCertificateId, 'certificateId', target);
      this.verifyStorageValue(body, record, 'destroyCertificate');
    },
    *changes(record, { sender, recipientId }) {
      const { sourceChainName, sourceChainMagic, certificateId } = record;
      const certificate = { ...sender, sourceChainName, sourceChainMagic, certificateId } as const;
      yield ['destroyCertificate', { ...certificate, possessorAddress: recipientId, status: STATUS.GONE }];
    },
  },
} satisfies TypeTable;
