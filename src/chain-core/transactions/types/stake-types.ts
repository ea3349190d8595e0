/*
 * Defines the rules by which `TransactionTypeBase` checks and applies stakes. It calls `verify`,
 * `changes` and `moved` with itself as `this`, which gives them the shared checks and the event
 * builders. Both types pass the stake id through `getStakeSaveId`, so a release names the same id
 * as the freeze before it.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import type { BodyChecks } from './body-checks';
import type { AssetAmount, RecordOf, TypeTable } from './type-rules';

/** Types by which an account freezes an amount under an id of its own choice, and releases it later. */
export const stakeTypes = {
  STAKE_ASSET: {
    recipient: 'none',
    storageKey: 'stakeId',
    frozenReason: 'STAKE',
    verify(stake, body) {
      const { beginUnstakeHeight: begin } = stake;
      const target = 'stakeAssetAsset';
      verifyStake(this, stake, target);
      // Must come before the comparison: 2.5 is not below a block height of 2 and would pass it.
      this.checkForm(begin, this.baseHelper.isPositiveInteger, 'beginUnstakeHeight', target);
      // The block height itself is allowed: 2 passes at height 2, and 1 is refused.
      ensure(begin >= body.applyBlockHeight, 'PROP_SHOULD_GT_FIELD', {
        prop: `beginUnstakeHeight ${begin}`,
        field: body.applyBlockHeight,
        target,
      });
      this.verifyStorageValue(body, stake, 'stakeAsset');
    },
    *changes(stake, { sender }, transaction) {
      // The id comes after the spread, so it replaces any `frozenId` from `frozenBy`.
      const frozen = {
        ...this.frozenBy(transaction),
        frozenId: this.transactionHelper.getStakeSaveId(stake.stakeId),
      };
      yield this.freezeAmount(this.assetInfo(stake), stake.assetPrealnum, sender, frozen);
    },
    moved: staked,
  },

  /** Releases a part of the stake, or all of it. */
  UNSTAKE_ASSET: {
    recipient: 'none',
    storageKey: 'stakeId',
    frozenReason: 'STAKE',
    verify(stake, body) {
      verifyStake(this, stake, 'unstakeAssetAsset');
      this.verifyStorageValue(body, stake, 'unstakeAsset');
    },
    *changes(stake, { sender }) {
      const frozen = {
        frozenId: this.transactionHelper.getStakeSaveId(stake.stakeId),
        recipientId: sender.address,
      };
      yield this.releaseAmount(this.assetInfo(stake), stake.assetPrealnum, sender, frozen);
    },
    moved: staked,
  },
} satisfies TypeTable;

/**
 * The members that the records of both types have in common; `STAKE_ASSET` has
 * `beginUnstakeHeight` in addition.
 */
type Stake = RecordOf<'UNSTAKE_ASSET'>;

function verifyStake(checks: BodyChecks, stake: Stake, target: string): void {
  checks.checkForm(stake.stakeId, checks.baseHelper.isValidStakeId, 'stakeId', target);
  checks.checkLocalAsset(stake, target);
  checks.checkAssetAmount(stake.assetPrealnum, 'assetPrealnum', target);
}

/**
 * `getMoveAmount` reads `amount`, so `assetPrealnum` is renamed.
 */
function staked({ sourceChainMagic, assetType, assetPrealnum: amount }: Stake): AssetAmount[] {
  return [{ sourceChainMagic, assetType, amount }];
}
