/*
 * Holds the rules by transaction type that account, vote, DApp and custom transactions must pass;
 * an empty entry adds none here. State is read through the judgment's book, so changes made
 * earlier within the same outer transaction count. Both DApp types share one check, which looks up
 * the record and compares the transaction's copy with it. Custom transactions are put to the
 * host's own verifier. A failed check throws, so the steps after it don't run.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import type { DAppModel } from '#chain-core/model/transactions/account-models';
import type { ApplyEventName } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';
import type { VerifierTable } from './verifier-rules';

/** Events of custom transactions that only the host checks against the chain's state. */
const checkedByHosts: readonly ApplyEventName[] = [
  'issueEntityV1',
  'issueEntityMultiV1',
  'issueEntityFactoryByDestroy',
  'destroyMainAsset',
  'signForAsset',
  'payTax',
  'issueCertificate',
  'destroyCertificate',
  'frozenCertificate',
  'unfrozenCertificate',
  'changeCertificatePossessor',
];

/** Accounts, votes, DApps, other chains, and the host's custom transactions. */
export const accountVerifiers = {
  SIGNATURE: {},
  DELEGATE: {},
  ACCEPT_VOTE: {},
  REJECT_VOTE: {},
  USERNAME: { locks: ({ alias }) => [alias] },

  VOTE: {
    async outcome(_, judgment) {
      const { book, transaction } = judgment;
      const { recipientId } = transaction;
      // Without a recipient nothing is read, and the refusal is the same as for an unknown
      // account.
      const delegate = recipientId && (await book.getAccountInfo(recipientId));
      ensure(delegate, 'NOT_FOUND', { prop: `recipient ${recipientId}` });
      const { address, isDelegate, isAcceptVote } = delegate;
      const notDelegate = judgment.errorId('ACCOUNT_IS_NOT_AN_DELEGATE');
      // Comes before the vote check, so an account that fails both is reported as no delegate.
      ensure(isDelegate, 'ACCOUNT_IS_NOT_AN_DELEGATE', { address, errorId: notDelegate });
      const rejects = judgment.errorId('DELEGATE_IS_ALREADY_REJECT_VOTE');
      ensure(isAcceptVote, 'DELEGATE_IS_ALREADY_REJECT_VOTE', { address, errorId: rejects });
    },
  },

  DAPP: { locks: ({ dappid }) => [dappid] },
  DAPP_PURCHASING: {
    subject: ({ dappAsset }, judgment) =>
      checkDApp(judgment, dappAsset, 'DAppPurchasingTransaction', 'dappPurchasing', 'dappAsset'),
  },
  MARK: { subject: ({ dapp }, judgment) => checkDApp(judgment, dapp, 'MarkTransaction', 'mark', 'dapp') },

  REGISTER_CHAIN: { locks: (_, { type }) => [type] },

  CUSTOM: {
    ignored: { general: checkedByHosts, dunmore: checkedByHosts },
    async outcome(_, { host, transaction }) {
      const { customTransactionCenter: center } = host;
      // A host without this verifier refuses every custom transaction that gets here, instead of
      // letting it pass unchecked.
      ensure(center?.logicVerify, 'NOT_EXIST', { prop: 'customTransactionCenter', target: 'moduleStroge' });
      const answer = await center.logicVerify(transaction);
      ensure(answer?.ret, 'PROP_IS_INVALID', { prop: 'transaction', target: 'transaction' });
    },
  },
} satisfies VerifierTable;

/**
 * Refuses a wrong copy of the DApp, because the signer of the transaction saw the price in this copy. A purchase must
 * also pay the DApp's possessor.
 */
async function checkDApp(
  { book, transaction }: Judgment,
  copy: DAppModel,
  name: string,
  record: string,
  field: string,
): Promise<void> {
  const { sourceChainMagic, dappid } = copy;
  const { recipientId } = transaction;
  // The copy's own magic and id are the lookup key, so the comparisons below leave these two out.
  const dapp = await book.getDApp(sourceChainMagic, dappid);
  ensure(dapp, 'DAPPID_IS_NOT_EXIST', { dappid });
  const { possessorAddress, sourceChainName, type, purchaseAsset } = dapp;
  // A mark may name any recipient or none.
  ensure(record === 'mark' || recipientId === possessorAddress, 'SHOULD_BE', {
    to_compare_prop: `recipientId ${recipientId}`,
    to_target: name,
    be_compare_prop: `dapp possessor ${possessorAddress}`,
  });
  // Without a price, JSON.stringify drops the undefined field, so a refusal over name or type
  // shows no purchaseAsset.
  const checkMatch = (isSame: boolean, price?: string) =>
    ensure(isSame, 'NOT_MATCH', {
      to_compare_prop: `dapp ${JSON.stringify(copy)}`,
      be_compare_prop: `dapp ${JSON.stringify({ sourceChainMagic, sourceChainName, dappid, type, purchaseAsset: price })}`,
      to_target: `${name}.asset.${record}`,
      be_target: 'blockChain dapp',
    });
  checkMatch(copy.sourceChainName === sourceChainName && copy.type === type);
  const price = { prop: 'purchaseAsset', target: `${name}.asset.${record}.${field}` };
  // A DApp without a price ends here, and its copy must not name one either.
  if (!purchaseAsset) return ensure(!copy.purchaseAsset, 'SHOULD_NOT_EXIST', price);
  ensure(copy.purchaseAsset, 'PROP_IS_REQUIRE', price);
  // Compares the strings exactly: with '500' on the chain, both '400' and '0500' are refused.
  checkMatch(copy.purchaseAsset === purchaseAsset, purchaseAsset);
}
