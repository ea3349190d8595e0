/*
 * Checks transactions about location names and turns each accepted one into a single event. A name
 * goes through its format rules, the comparison with the body's `storage` and a check of its
 * source chain. Registering and cancelling insist on a local source, while the manager and record
 * types share `verifyNamed`, which accepts other chains. Helpers report a problem as a value, and
 * `checkFault` makes a refusal of it.
 */
import type { Fault } from '#chain-core/model/accounts/field-validators';
import { ensure } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import {
  LOCATION_NAME_OPERATION_TYPE as OPERATION,
  type SetLnsManagerModel,
} from '#chain-core/model/transactions/holding-models';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { TransactionTypeBase } from './type-base';
import type { TransactionBody, TypeTable } from './type-rules';

/** Types that register and cancel location names, and set their managers and records. */
export const nameTypes = {
  /** The recipient becomes the possessor. To cancel a name, the sender must also be the recipient. */
  LOCATION_NAME: {
    recipient: 'required',
    storageKey: 'name',
    // The order decides which message a transaction with several faults gets: a storage value that
    // differs from the name is reported before a source that isn't local.
    verify(record, body) {
      const { name, operationType: operation } = record;
      const { recipientId, senderId } = body;
      const target = 'locationName';
      // Must come first, because `findNameFault` expects a string.
      this.checkField(name, this.baseHelper.isString, 'name', target, 'string');
      checkFault(this.baseHelper.findNameFault(name), target);
      this.verifyStorageValue(body, record, target);
      this.checkLocalSource(record, target);
      ensure(operation === OPERATION.REGISTER || operation === OPERATION.CANCEL, 'NOT_MATCH', {
        to_compare_prop: `operationType ${operation}`,
        be_compare_prop: 'locationNameType',
        to_target: target,
        be_target: 'LOCATION_NAME_OPERATION_TYPE',
      });
      // Registering allows any recipient. With operation 1, which cancels, a recipient other than
      // the sender is refused.
      ensure(operation === OPERATION.REGISTER || recipientId === senderId, 'SHOULD_BE', {
        to_compare_prop: `recipientId ${recipientId}`,
        to_target: 'transaction',
        be_compare_prop: senderId,
      });
    },
    *changes({ name, sourceChainName, sourceChainMagic, operationType }, { sender, recipientId }) {
      const about = { address: sender.address, sourceChainName, sourceChainMagic, name };
      // A cancelled name has no possessor, so only the registering event carries the recipient, as
      // `possessorAddress`.
      if (operationType === OPERATION.CANCEL) yield ['cancelLocationName', { ...about, status: STATUS.GONE }];
      else yield ['registerLocationName', { ...about, possessorAddress: recipientId, status: 0 }];
    },
  },

  /** The recipient becomes the manager. */
  SET_LNS_MANAGER: {
    recipient: 'required',
    storageKey: 'name',
    // The source may be another chain: `other` with the magic `OTHER` passes, as long as both have
    // a valid format.
    verify(record, body) {
      verifyNamed(this, record, body);
    },
    *changes({ name, sourceChainName, sourceChainMagic }, { sender, recipientId: manager }) {
      yield ['setLnsManager', { ...sender, sourceChainName, sourceChainMagic, name, manager }];
    },
  },

  SET_LNS_RECORD_VALUE: {
    recipient: 'none',
    storageKey: 'name',
    // Operation 0 needs only `addRecord`, 1 only `deleteRecord`, and 2 needs both. A record that
    // the operation doesn't use is refused, not ignored.
    verify(record, body) {
      const { operationType: operation, addRecord, deleteRecord } = record;
      const target = 'lnsRecordValueAsset';
      verifyNamed(this, record, body);
      // Must precede the checks of presence: operation 3 would pass them if both records were
      // there.
      ensure([0, 1, 2].includes(operation), 'PROP_IS_INVALID', { prop: 'operationType', target });
      checkPresence(addRecord, operation !== 1, 'addRecord', target);
      checkPresence(deleteRecord, operation !== 0, 'deleteRecord', target);
      // By now each record is present exactly when it is due, so an absent one can be skipped.
      for (const value of [addRecord, deleteRecord])
        if (value) checkFault(this.baseHelper.findRecordFault(value), 'lnsRecordValue');
    },
    *changes(record, { sender }) {
      const { name, sourceChainName, sourceChainMagic, operationType, addRecord, deleteRecord } = record;
      const about = { ...sender, sourceChainName, sourceChainMagic, name };
      // The record that the operation doesn't use is undefined in the event.
      yield ['setLnsRecordValue', { ...about, operationType, addRecord, deleteRecord }];
    },
  },
} satisfies TypeTable;

/** Checks the name and the format of its source, but doesn't compare the source with this chain. */
function verifyNamed(
  checks: TransactionTypeBase,
  record: JsonOf<SetLnsManagerModel>,
  body: TransactionBody,
): void {
  const { name, sourceChainName, sourceChainMagic } = record;
  // Messages name the record with `Asset` added, such as `lnsManagerAsset`; only the storage check
  // gets the bare record name.
  const target = `${checks.recordName}Asset`;
  checks.checkAssetType(PARENT_ASSET_TYPE.LOCATION_NAME, name, 'name', target);
  checks.verifyStorageValue(body, record, checks.recordName);
  checks.checkChainName(sourceChainName, 'sourceChainName', target);
  checks.checkChainMagic(sourceChainMagic, 'sourceChainMagic', target);
}

function checkPresence(record: object | undefined, isDue: boolean, prop: string, target: string): void {
  // `!record !== isDue` holds if the record is present and due, or absent and not due. An absent
  // record that is due gives `true !== true`, so it is refused as required.
  ensure(!record !== isDue, isDue ? 'PROP_IS_REQUIRE' : 'SHOULD_NOT_EXIST', { prop, target });
}

function checkFault(fault: Fault | undefined, target: string): void {
  // A fault is a pair of error code and details. The details are spread last, so they can replace
  // `target`; without a fault, nothing happens.
  if (fault) ensure(false, fault[0], { target, ...fault[1] });
}
