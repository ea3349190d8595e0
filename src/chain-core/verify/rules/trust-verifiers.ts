/*
 * Checks trusts of the main asset, and the signatures that trustees give to release them. A trust
 * is judged on its asset and its trustees' accounts. A signing first finds the trust that it
 * answers, and `checkCopy` then compares the copy it carries with that original. Dunmore differs
 * in the wording of refusals and in skipping the comparison of senders.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import type { Judgment } from '../judgment';
import { findAnswered } from './answers';
import { assetOf } from './asset-verifiers';
import type { VerifierTable } from './verifier-rules';

export const trustVerifiers = {
  TRUST_ASSET: {
    async subject(trust, judgment) {
      const { config, book, mainAsset } = judgment;
      const { sourceChainMagic, assetType, trustees } = trust;
      const isMain = sourceChainMagic === config.magic && assetType === config.assetType;
      ensure(isMain, 'TRUST_MAIN_ASSET_ONLY', {
        assetType,
        mainAsset: mainAsset.assetType,
        errorId: judgment.errorId('TRUST_MAIN_ASSET_ONLY'),
      });
      // Goes through the trustees in order, so the first frozen one is named. A trustee whom the
      // book doesn't know passes, because a missing account has no status.
      for (const trustee of trustees) {
        const account = await book.getAccountInfo(trustee);
        const errorId = judgment.errorId('TRANSACTION_SENDER_ASSET_FROZEN');
        ensure(!account?.accountStatus, 'ACCOUNT_FROZEN', { address: trustee, errorId });
      }
      // Comes last, so a wrong asset or a frozen trustee is refused before the asset is looked up.
      await assetOf(judgment, trust);
    },
  },

  SIGN_FOR_ASSET: {
    async subject(record, judgment) {
      const { transactionSignature } = record;
      checkCopy(judgment, record, await findAnswered(judgment, 'TRUST_ASSET', transactionSignature));
    },
    // Signings of the same trust share this lock, whoever sends them.
    locks: ({ transactionSignature }) => [transactionSignature],
    answersOnce: { action: 'sign for asset', answered: 'trust' },
  },
} satisfies VerifierTable;

/** Compares the signer's copy of the trust, its sender and its recipient with the original. */
function checkCopy(
  { transaction, generation }: Judgment,
  { trustSenderId, trustRecipientId, trustAsset: copy }: ModelOf<'SIGN_FOR_ASSET'>,
  { senderId, recipientId, asset: { trustAsset: original } }: TransactionOf<'TRUST_ASSET'>,
): void {
  const isDunmore = generation === 'dunmore';
  const [signing, trusting] = ['SignForAssetTransaction', 'TrustAssetTransaction'];
  const place = isDunmore ? signing : `${signing}.asset.signForAsset`;
  const originalPlace = isDunmore ? trusting : `${trusting}.asset.trustAsset`;
  // Dunmore needs no check here: no frozen amount is found under a wrong sender, so the signing fails anyway.
  ensure(isDunmore || trustSenderId === senderId, 'SHOULD_BE', {
    to_compare_prop: `trustSenderId ${trustSenderId}`,
    be_compare_prop: `trustSenderId ${senderId}`,
    to_target: place,
    be_target: trusting,
  });
  // Dunmore puts the transaction's name before each field in the text. The other generations leave
  // it out.
  const [own, other] = isDunmore ? [`${signing}.`, `${trusting}.`] : ['', ''];
  ensure(trustRecipientId === recipientId, 'NOT_MATCH', {
    to_compare_prop: `${own}recipientId ${transaction.recipientId}`,
    be_compare_prop: `${other}recipientId ${recipientId}`,
    to_target: signing,
    be_target: trusting,
  });

  const names = ['sourceChainMagic', 'sourceChainName', 'assetType', 'amount', 'numberOfSignFor'] as const;
  // Comparing the lengths here lets the search below look in one direction only: if no original
  // trustee is missing and none is listed twice, the copy can't have an extra one.
  const isSame =
    names.every((name) => original[name] === copy[name]) && original.trustees.length === copy.trustees.length;
  ensure(isSame, 'NOT_MATCH', {
    to_compare_prop: `trsAsset: ${JSON.stringify(original)}`,
    be_compare_prop: `trustAsset: ${JSON.stringify(copy)}`,
    to_target: place,
    be_target: originalPlace,
  });
  // Order doesn't matter: for the trustees A and B, a copy with B and A passes, while one with A
  // and C is refused and names B.
  const missing = original.trustees.find((trustee) => !copy.trustees.includes(trustee));
  ensure(!missing, 'NOT_MATCH', {
    to_compare_prop: `${isDunmore ? 'trustRange' : 'trustees'}: ${JSON.stringify(copy.trustees)}`,
    be_compare_prop: `address: ${missing}`,
    to_target: isDunmore ? signing : `${place}.trustAsset`,
    be_target: originalPlace,
  });
}
