import { IssueCertificateModel } from '#chain-core/model/transactions/holding-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';

/** Ids of the certificates that the transaction issues, also through the transactions that it carries. */
export function* certificatesIn({ record, carried }: Transaction): Iterable<string> {
  if (record instanceof IssueCertificateModel) yield record.certificateId;
  for (const inner of carried) yield* certificatesIn(inner);
}

/** Reads the height of the issue from an id like "120:diploma", or just "120". NaN for an id like "diploma". */
export function issueOf(certificateId: string) {
  const issuedAt = Number(certificateId.split(':', 1)[0]);
  return { issuedAt, prop: `CertificateId on chain height ${issuedAt}`, target: 'issueCertificate' };
}
