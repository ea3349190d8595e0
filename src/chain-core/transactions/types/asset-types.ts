/*
 * Pairs the check of each transaction type's record with the events that applying it causes.
 * `verify` refuses a bad record through the shared checks on `this`, and `changes` yields pairs of
 * an event name and its payload in a fixed order. `moved` lists what a record moves, under the
 * field names that a plain transfer record already has. `recipient` and `storageKey` are data for
 * the shared frame checks, so the `verify` methods here don't look at the recipient.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { checkLength, checkNotZero } from './body-checks';
import { taxOf } from './holdings';
import type { TypeTable } from './type-rules';

/** Types that issue, transfer and destroy assets, and `TRANSFER_ANY`, which also transfers holdings. */
export const assetTypes = {
  /**
   * The sender applies for the asset, and the sender's account is frozen for ever. The recipient gets the whole issue.
   */
  ISSUE_ASSET: {
    recipient: 'other than the sender',
    storageKey: 'assetType',
    verify(record, body) {
      const { assetType, expectedIssuedAssets: amount } = record;
      const { isUpperCaseLetter, isValidAssetNumber } = this.baseHelper;
      const target = 'issueAssetAsset';
      this.checkLocalSource(record, target);
      this.checkField(assetType, isUpperCaseLetter, 'assetType', target, 'uppercase');
      // Both limits are inclusive: 3 to 10 letters on a general chain, otherwise 3 to 5. A type of
      // six letters therefore passes only on a general chain. The form check has to come first,
      // because `checkLength` expects a string.
      checkLength(assetType, 3, this.generation === 'general' ? 10 : 5, 'assetType', target);
      this.verifyStorageValue(body, record, 'issueAsset');
      this.checkField(amount, isValidAssetNumber, 'expectedIssuedAssets', target, 'asset number');
      checkNotZero(amount, 'expectedIssuedAssets', target);
    },
    *changes(record, { sender, recipientId }) {
      const { sourceChainName, expectedIssuedAssets: amount } = record;
      const issue = { genesisAddress: recipientId, sourceChainName, assetInfo: this.assetInfo(record) };
      yield ['frozenAccount', { ...sender, accountStatus: STATUS.SILENT }];
      yield ['issueAsset', { ...sender, ...issue, amount, sourceAmount: amount }];
    },
    // The record calls its amount `expectedIssuedAssets`, so it is renamed here to the `amount`
    // that a transfer record has by itself.
    moved({ sourceChainMagic, assetType, expectedIssuedAssets: amount }) {
      return [{ sourceChainMagic, assetType, amount }];
    },
  },

  /** The account that got the first issue issues more, and pays the recipient, who applied for the asset. */
  INCREASE_ASSET: {
    recipient: 'other than the sender',
    storageKey: 'assetType',
    verify(record, body) {
      const { assetType, increasedAssetPrealnum: amount, frozenMainAssetPrealnum: price } = record;
      const { isValidAssetNumber } = this.baseHelper;
      const target = 'increaseAssetAsset';
      this.checkLocalSource(record, target);
      this.checkAsset(assetType, 'assetType', target);
      // A well-formed type gets past the check above even if it is the chain's own main asset,
      // which can't be increased.
      ensure(assetType !== this.configHelper.assetType, 'SHOULD_NOT_BE', {
        to_compare_prop: `assetType ${assetType}`,
        to_target: 'body',
        be_compare_prop: 'local chain assetType',
      });
      this.verifyStorageValue(body, record, 'increaseAsset');
      this.checkField(amount, isValidAssetNumber, 'increasedAssetPrealnum', target, 'asset number');
      checkNotZero(amount, 'increasedAssetPrealnum', target);
      // Unlike the increase, the price isn't compared with zero here.
      this.checkField(price, isValidAssetNumber, 'frozenMainAssetPrealnum', target, 'asset number');
    },
    *changes(record, { sender, recipientId }) {
      const { sourceChainName, increasedAssetPrealnum: amount, frozenMainAssetPrealnum } = record;
      const increase = { applyAddress: recipientId, sourceChainName, frozenMainAssetPrealnum };
      const assetInfo = this.assetInfo(record);
      yield ['increaseAsset', { ...sender, ...increase, assetInfo, amount, sourceAmount: amount }];
      // Only the price goes through `move`, in the main asset. The new units are reported by
      // `increaseAsset` alone, and `moved` lists just them, not the price.
      yield* this.move(this.mainAsset, frozenMainAssetPrealnum, sender, recipientId);
    },
    moved({ sourceChainMagic, assetType, increasedAssetPrealnum: amount }) {
      return [{ sourceChainMagic, assetType, amount }];
    },
  },

  TRANSFER_ASSET: {
    recipient: 'other than the sender',
    storageKey: 'assetType',
    verify(record, body) {
      const { assetType, amount } = record;
      const target = 'transferAssetAsset';
      this.checkLocalAsset(record, target);
      // `checkLocalAsset` returns early for an asset of another chain, so on Dunmore this line is
      // what checks the type of such an asset.
      if (this.generation === 'dunmore') this.checkAsset(assetType, 'assetType', target);
      this.verifyStorageValue(body, record, 'transferAsset');
      this.checkAssetAmount(amount, 'amount', target);
    },
    changes(record, { sender, recipientId }) {
      return this.move(this.assetInfo(record), record.amount, sender, recipientId);
    },
    moved: (record) => [record],
  },

  /** The recipient is the account that applied for the asset. */
  DESTROY_ASSET: {
    recipient: 'other than the sender',
    storageKey: 'assetType',
    verify(record, body) {
      const { assetType, amount } = record;
      const { assetType: mainAssetType } = this.configHelper;
      const target = `${this.recordName}Asset`;
      this.checkOwnSource(record);
      this.checkAsset(assetType, 'assetType', target);
      ensure(assetType !== mainAssetType, 'SHOULD_NOT_BE', {
        to_compare_prop: 'assetType',
        to_target: this.recordName,
        be_compare_prop: mainAssetType,
      });
      this.verifyStorageValue(body, record, this.recordName);
      this.checkAssetAmount(amount, 'amount', target);
    },
    *changes(record, { sender, recipientId }) {
      const { amount } = record;
      const assetInfo = this.assetInfo(record);
      // The amount first passes to the recipient, and `destroyAsset` then names that same account
      // and amount. For 5 units, the move of 5 is yielded before the destruction of 5.
      yield* this.move(assetInfo, amount, sender, recipientId);
      yield [
        'destroyAsset',
        { ...sender, assetsApplyAddress: recipientId, assetInfo, amount, sourceAmount: amount },
      ];
    },
    moved: (record) => [record],
  },

  TRANSFER_ANY: {
    recipient: 'other than the sender',
    storageKey: 'assetType',
    verify(record, body) {
      const { parentAssetType, amount } = record;
      const target = 'transferAnyAsset';
      this.checkLocalItem(record, target);
      this.verifyStorageValue(body, record, 'transferAny');
      this.checkAssetAmount(amount, 'amount', target);
      // The check above accepts an amount such as "2", which suits an ordinary asset but not a
      // holding.
      if (parentAssetType !== PARENT_ASSET_TYPE.ASSETS) this.checkWhole(amount, 'amount', 'transferAny');
      this.checkTaxOf(record, target, this.toleratesStrayTax(body));
    },
    *changes(record, parties) {
      const { parentAssetType } = record;
      const tax = taxOf(record);
      const target = 'transaction.asset.transferAsset';
      // `checkLocalItem` skips items of another chain, so their kind may still be unchecked at
      // this point. Both checks stand before the first `yield`, so a refusal comes before any
      // event.
      this.checkParentAssetType(parentAssetType, 'parentAssetType', target);
      ensure(tax || parentAssetType !== PARENT_ASSET_TYPE.ENTITY, 'PROP_IS_INVALID', {
        prop: `parentAssetType ${parentAssetType}`,
        target,
      });
      yield* this.handOver(record, parties);
      yield* this.payTax(record, tax);
      // The sender pays the tax in the main asset, in addition to handing over the item. Without a
      // tax there is no amount or collector to read, hence the condition.
      if (tax) yield* this.move(this.mainAsset, tax.taxAssetPrealnum, parties.sender, tax.taxCollector);
    },
    moved: (record) => [record],
  },
} satisfies TypeTable;
