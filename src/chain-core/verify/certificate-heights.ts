import { IssueCertificateModel } from '#chain-core/model/transactions/holding-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';

/** Those that the transaction issues, and those inside it. */
export function* certificatesIn({ record, carried }: Transaction): Iterable<string> {
  if (record instanceof IssueCertificateModel) yield record.certificateId;
  for (const inner of carried) yield* certificatesIn(inner);
}

/** Ids can begin with the height of their issue: "120:diploma". */
export function issueOf(certificateId: string) {
  const issuedAt = Number(certificateId.split(':', 1)[0]);
  return { issuedAt, prop: `CertificateId on chain height ${issuedAt}`, target: 'issueCertificate' };
}
