/*
 * Checks transactions that move, destroy, stake or unstake assets against the judgment's book, and
 * names the ids that they lock. Each entry in the table covers one transaction type with just the
 * steps it needs. The lookups go through `assetOf`, and both staking types first pass their id
 * through `checkStakeId`. The checks throw through `ensure`, so the first failure ends a step and
 * the order of checks decides which refusal is seen.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Judgment } from '../judgment';
import { claimed } from './locks';
import type { VerifierTable } from './verifier-rules';

export const assetVerifiers = {
  ISSUE_ASSET: { locks: (_, { type }) => [type] },
  INCREASE_ASSET: { locks: ({ assetType }) => [assetType] },

  TRANSFER_ASSET: {
    // The asset itself isn't needed, so `void` drops it: the lookup is made only for its refusal.
    subject: async (record, judgment) => void (await assetOf(judgment, record)),
    recipient: ({ assetType }, judgment) => checkRecipient(judgment, assetType),
  },
  TRANSFER_ANY: {
    recipient: ({ assetType }, judgment) => checkRecipient(judgment, assetType),
    async existence(record, judgment) {
      // Other parent types pass this step without any lookup.
      if (record.parentAssetType === PARENT_ASSET_TYPE.ASSETS) await assetOf(judgment, record);
    },
    locks: claimed,
  },

  /** The recipient must be the account that applied for the asset. */
  DESTROY_ASSET: {
    async subject(record, judgment) {
      const { applyAddress } = await assetOf(judgment, record);
      const { recipientId } = judgment.transaction;
      ensure(recipientId === applyAddress, 'SHOULD_BE', {
        to_compare_prop: `recipientId ${recipientId}`,
        to_target: 'transaction',
        be_compare_prop: `asset apply account address ${applyAddress}`,
      });
    },
  },

  STAKE_ASSET: {
    async subject(stake, judgment) {
      checkStakeId(judgment, stake.stakeId, 'stakeAsset');
      await assetOf(judgment, stake);
    },
    locks: ({ stakeId }) => [stakeId],
  },
  UNSTAKE_ASSET: {
    // Reads what is frozen under the transaction's own sender, at the id derived from `stakeId`,
    // so the comparison is with the sender's stake and nobody else's.
    async subject(stake, judgment) {
      const { book, transaction, verifiers } = judgment;
      const { senderId } = transaction;
      const { stakeId, assetType } = stake;
      checkStakeId(judgment, stakeId, 'unstakeAsset');
      const frozenId = verifiers.transactionCore.transactionHelper.getStakeSaveId(stakeId);
      const { helperLogicVerifier } = verifiers;
      const frozen = await helperLogicVerifier.getFrozenAssetForce(senderId, frozenId, assetType, book);
      // Both texts are built with the same three keys in the same order, because `JSON.stringify`
      // keeps key order. Other fields, such as amounts, take no part in the comparison.
      const [staked, named] = [frozen, stake].map(({ sourceChainMagic, sourceChainName, assetType }) =>
        JSON.stringify({ sourceChainMagic, sourceChainName, assetType }),
      );
      ensure(staked === named, 'NOT_MATCH', {
        to_compare_prop: `stakeAsset: ${staked}`,
        be_compare_prop: `unstakeAsset: ${named}`,
        to_target: 'UnstakeAssetTransaction.asset.unstakeAsset',
        be_target: 'StakeAssetTransaction.asset.stakeAsset',
      });
    },
    locks: ({ stakeId }) => [stakeId],
  },
} satisfies VerifierTable;

/** Refuses a signature as a stake's id: gifts and other frozen amounts have those, and senders could take them back. */
function checkStakeId({ verifiers }: Judgment, stakeId: string, target: string): void {
  // Called without its object, so `isValidSignature` must work without `this`.
  const { isValidSignature } = verifiers.transactionCore.baseHelper;
  ensure(!isValidSignature(stakeId), 'PROP_IS_INVALID', { prop: `stakeId ${stakeId}`, target });
}

interface NamedAsset {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  readonly assetType: string;
}

/** Returns the asset. Refuses one that doesn't exist, or comes from another chain than `sourceChainName`. */
export function assetOf({ verifiers, book }: Judgment, asset: NamedAsset) {
  const { sourceChainName, sourceChainMagic, assetType } = asset;
  // The chain's name goes before its magic. Both are strings, so the compiler wouldn't notice a
  // swap.
  return verifiers.helperLogicVerifier.isAssetExist(sourceChainName, sourceChainMagic, assetType, book);
}

/** Refuses to transfer anything but the main asset to a `SILENT` account, except on the home chain. */
async function checkRecipient(judgment: Judgment, assetType: string): Promise<void> {
  const { transaction, book, config, generation } = judgment;
  // Returning first also spares the home chain the read of the recipient's account.
  if (generation === 'homeChain') return;
  const { address, accountStatus } = (await book.getAccountInfo(transaction.recipientId!))!;
  ensure(accountStatus !== STATUS.SILENT || assetType === config.assetType, 'PERMISSION_DENIED', {
    operationName: `Transfer asset ${assetType} to ${address}, because ${address} was frozen`,
  });
}
