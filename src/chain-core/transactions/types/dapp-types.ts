/*
 * Each record here carries a DApp description, either as the record itself or nested in it, and
 * `verifyDAppAsset` checks that first. The storage entry of the body is then compared with the
 * record, and what is special to the type comes around or after that. Once a record is accepted,
 * the generators and `moved` read its fields without checking them again, so they depend on
 * `verify` having run.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { DAPP_TYPE, type DAppModel } from '#chain-core/model/transactions/account-models';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import { checkLength, type BodyChecks } from './body-checks';
import type { TypeTable } from './type-rules';

/** Types that issue DApp ids, buy the right to use them, and store marks for them. */
export const dappTypes = {
  /** The recipient becomes the possessor. */
  DAPP: {
    recipient: 'required',
    storageKey: 'dappid',
    verify(record, body) {
      verifyDAppAsset(this, record);
      this.verifyStorageValue(body, record, 'dapp');
    },
    *changes(record, { sender, recipientId }) {
      const { sourceChainName, sourceChainMagic, dappid, type, purchaseAsset } = record;
      const dapp = { sourceChainName, sourceChainMagic, dappid, type, purchaseAsset };
      yield ['issueDApp', { ...sender, ...dapp, possessorAddress: recipientId, status: 0 }];
    },
  },

  /** The recipient is the possessor of the DApp id, who receives the price. */
  DAPP_PURCHASING: {
    recipient: 'required',
    storageKey: 'dappid',
    // The id lies in the nested description, so it has to be looked up there. Without a
    // description the result is undefined instead of an exception.
    storageValue: ({ dappAsset }) => dappAsset?.dappid,
    verify(record, body) {
      const { dappAsset } = record;
      verifyDAppAsset(this, dappAsset);
      this.verifyStorageValue(body, record, 'dapp');
      // Only a paid id has a price to hand over. Together with `verifyDAppAsset`, which demands
      // `purchaseAsset` for paid ids, this makes the `!` in `changes` hold.
      ensure(dappAsset.type === DAPP_TYPE.PAID, 'SHOULD_BE', {
        to_compare_prop: `type ${dappAsset.type}`,
        to_target: 'dappAsset',
        be_compare_prop: DAPP_TYPE.PAID,
      });
    },
    changes({ dappAsset }, { sender, recipientId }) {
      return this.move(this.mainAsset, dappAsset.purchaseAsset!, sender, recipientId);
    },
    moved({ dappAsset: { sourceChainMagic, purchaseAsset } }) {
      // The amount counts for the chain named in the DApp description. A missing or empty price is
      // reported as '0', so the amount is always a string.
      return [{ sourceChainMagic, assetType: this.configHelper.assetType, amount: purchaseAsset || '0' }];
    },
  },

  MARK: {
    recipient: 'required',
    namesDApp: true,
    storageKey: 'dappid',
    storageValue: ({ dapp }) => dapp?.dappid,
    verify(record, body) {
      const { content, action, dapp } = record;
      const { isString } = this.baseHelper;
      const target = 'markAsset';
      verifyDAppAsset(this, dapp);
      // The id stands both in the body and in the mark, and the two must agree. `verifyDAppAsset`
      // has to run first, because `dapp` may be undefined before it.
      ensure(body.dappid === dapp.dappid, 'NOT_MATCH', {
        to_compare_prop: `dappid ${body.dappid}`,
        be_compare_prop: `dappid ${dapp.dappid}`,
        to_target: 'body',
        be_target: 'mark',
      });
      this.verifyStorageValue(body, record, 'mark');
      this.checkField(content, isString, 'content', target, 'string');
      // The limit is inclusive and counts UTF-16 units: 1024 pass and 1025 are refused. An emoji
      // outside the basic plane counts as two.
      ensure(content.length <= 1024, 'OVER_LENGTH', { prop: `content ${content}`, limit: 1024, target });
      this.checkField(action, isString, 'action', target, 'string');
      checkLength(action, 1, 10, 'action', target);
    },
  },
} satisfies TypeTable;

function verifyDAppAsset(checks: BodyChecks, dapp: JsonOf<DAppModel> | undefined): void {
  const target = 'dappAsset';
  ensure(dapp, 'PARAM_LOST', { param: 'dapp' });
  const { dappid, type, purchaseAsset } = dapp;
  const { isString, isUpperCaseLetterOrNumber, isValidAssetNumber } = checks.baseHelper;
  checks.checkField(dappid, isString, 'dappid', target, 'string');
  ensure(dappid.length === 8, 'PROP_LENGTH_SHOULD_EQ_FIELD', { prop: `dappid ${dappid}`, field: 8, target });
  checks.checkForm(dappid, isUpperCaseLetterOrNumber, 'dappid', target, 'uppercase or number');
  checks.checkLocalSource(dapp, target);
  ensure(type === DAPP_TYPE.PAID || type === DAPP_TYPE.FREE, 'NOT_MATCH', {
    to_compare_prop: `type ${type}`,
    be_compare_prop: 'dappType',
    to_target: 'dapp',
    be_target: 'DAPP_TYPE',
  });
  const price = { prop: 'purchaseAsset', target };
  // A free id must come without a price, and even '0' is refused, since a non-empty string is
  // truthy. Undefined and the empty string pass.
  if (type === DAPP_TYPE.FREE) return ensure(!purchaseAsset, 'SHOULD_NOT_EXIST', price);
  ensure(purchaseAsset, 'PROP_IS_REQUIRE', price);
  ensure(isValidAssetNumber(purchaseAsset), 'PROP_IS_INVALID', price);
  checks.checkAssetAmount(purchaseAsset, 'purchaseAsset', target);
}
