/*
 * Creates DApp ids, certificates and location names in the judgment's book, and later destroys
 * certificates and cancels or changes location names. Each effect first looks up what it needs,
 * then runs its tests, and writes to the book as its last step, so a refusal leaves none of its
 * own changes behind. Each write passes a whole entry, so changes to an existing one are spread
 * over the entry that was read. Deleting stores the status GONE and keeps the entry, which leaves
 * the id taken. The first failed test decides the refusal, so moving a test changes what callers
 * see.
 */
import type { LocationName } from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import type { ApplyEvents } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';
import type { EffectsOf } from './effect';
import { checkNewId, checkNewPossessor, possessionKinds } from './possessions';

/**
 * Adds the two fields that the record helpers read to the event's own type for a record.
 */
type RecordValue = ApplyEvents['setLnsRecordValue']['addRecord'] & {
  readonly recordType: number;
  readonly recordValue: string;
};

/** Issuing, changing and deleting DApp ids, location names and certificates. */
export const issueEffects = {
  // The possessor is tested before the id, so an event with both a frozen possessor and a taken id
  // is refused for the possessor.
  async issueDApp(info, judgment) {
    const { sourceChainMagic, dappid, type, purchaseAsset } = info;
    await checkNewPossessor(judgment, info);
    await checkNewId(judgment, possessionKinds.DApp, sourceChainMagic, dappid);
    // `issued` picks the shared fields, so a field that is specific to DApps has to be named here
    // to be stored.
    judgment.book.write('getDApp', [sourceChainMagic, dappid], { ...issued(info), type, purchaseAsset });
  },

  async issueCertificate(info, judgment) {
    const { sourceChainMagic, certificateId, type } = info;
    await checkNewPossessor(judgment, info);
    await checkNewId(judgment, possessionKinds.Certificate, sourceChainMagic, certificateId);
    judgment.book.write('getCertificate', [sourceChainMagic, certificateId], { ...issued(info), type });
  },

  /** A certificate of type 0 can't be destroyed, one of type 1 only while its applicant possesses it. */
  async destroyCertificate({ sourceChainName, sourceChainMagic, certificateId }, judgment) {
    const { verifiers, book, height, transaction } = judgment;
    const find = verifiers.helperLogicVerifier.isCertificateExist;
    const certificate = await find(sourceChainName, sourceChainMagic, certificateId, height, book);
    // These come from the stored certificate, not from the event, so the sender is compared with
    // the current possessor and the recorded applicant.
    const { status, type, applyAddress, possessorAddress } = certificate;
    ensure(status !== STATUS.GONE, 'CERTIFICATE_ALREADY_DESTROY', { certificateId });
    const check = (isAllowed: boolean, reason: string) =>
      ensure(isAllowed, 'CAN_NOT_DESTROY_CERTIFICATE', { certificateId, reason });
    check(status !== STATUS.FROZEN, 'Frozen certificate can not be destroy');
    check(type !== 0, 'Certificate with type 0 can not be destroy');
    // Type 1 needs the sender to be both applicant and possessor. If A applied and B possesses it,
    // A fails the possessor test below and B fails this one. For other types this is true at once,
    // and only the possessor test counts.
    const isApplicant = type !== 1 || applyAddress === transaction.senderId;
    check(isApplicant, `Only certificate applicant can deestory certificate ${certificateId}`);
    const isPossessor = possessorAddress === transaction.senderId;
    check(isPossessor, `Only certificate possessor can deestory certificate ${certificateId}`);
    // The entry is overwritten, not removed: `checkNewId` still finds it, so the same id can't be
    // issued again under this magic.
    book.write('getCertificate', [sourceChainMagic, certificateId], { ...certificate, status: STATUS.GONE });
  },

  // Location names

  async registerLocationName(info, judgment) {
    const { book, host } = judgment;
    const { sourceChainMagic, name } = info;
    await checkNewPossessor(judgment, info);
    await checkNewId(judgment, possessionKinds.LocationName, sourceChainMagic, name);
    const isForbidden = await host.accounts.isLocationNameForbidden(name);
    ensure(!isForbidden, 'FORBIDDEN', { prop: `Location name ${name}`, target: 'blockChain' });
    // Counts the parts between dots: "a.b" has 2 and is top level, "c.a.b" has 3 and lies below
    // "a.b".
    const isBelow = name.split('.').length > 2;
    const parent = parentOf(name);
    // A top-level name passes without a lookup. For "c.a.b" the book must hold an entry for "a.b"
    // under the same magic.
    const hasParent = !isBelow || (await book.getLocationName(sourceChainMagic, parent));
    ensure(hasParent, 'LOCATION_NAME_IS_NOT_EXIST', { locationName: parent });
    // Records start empty and no manager is set; `setLnsRecordValue` and `setLnsManager` fill them
    // in later.
    book.write('getLocationName', [sourceChainMagic, name], {
      ...issued(info),
      type: isBelow ? 'MULTI_LEVEL' : 'TOP_LEVEL',
      records: {},
    });
  },

  async cancelLocationName(info, judgment) {
    const { book, host, transaction } = judgment;
    const { sourceChainMagic, name: locationName } = info;
    const { senderId, recipientId } = transaction;
    // The current entry supplies the status and possessor for the tests below, and the fields that
    // the final write carries over.
    const name = await nameOf(judgment, info);
    const check = (isAllowed: boolean, reason: string) =>
      ensure(isAllowed, 'CAN_NOT_DELETE_LOCATION_NAME', { locationName, reason });
    check(name.status !== STATUS.FROZEN, 'Frozen location name can not be delete');
    check(name.status !== STATUS.GONE, 'Location name has been deleted');
    ensure(senderId === recipientId, 'SHOULD_BE', {
      to_compare_prop: 'recipientId',
      to_target: 'transaction',
      be_compare_prop: senderId,
    });
    check(name.possessorAddress === senderId, 'Only location name possessor can delete location name');
    // Looks among the names changed in this book, and counts direct children of the same magic
    // that aren't GONE. When "a.b" is cancelled, "c.a.b" counts, but "d.c.a.b" doesn't, because
    // its parent is "c.a.b".
    const isNewParent = [...book.changed('getLocationName')].some(
      ({ ids: [magic, other], entry }) =>
        magic === sourceChainMagic &&
        parentOf(other) === locationName &&
        (entry as LocationName).status !== STATUS.GONE,
    );
    // The host is asked only if the book's changes show no live child. Both sources are needed,
    // since a child registered in this book must block the deletion too.
    const isParent =
      isNewParent || (await host.accounts.isSubLocationNameExist(sourceChainMagic, locationName));
    check(!isParent, 'Location name have child location name, please delete it at first');
    book.write('getLocationName', [sourceChainMagic, locationName], { ...name, status: STATUS.GONE });
  },

  // Gives a location name a new manager. A top-level name obeys its possessor alone; a lower one
  // also obeys the manager of the name directly above it.
  async setLnsManager(info, judgment) {
    const { book } = judgment;
    const { address, sourceChainMagic, name: locationName, manager } = info;
    // Comes before the name is looked up, so a frozen manager is refused first, whatever the state
    // of the name.
    await checkManager(judgment, manager);
    const name = await nameOf(judgment, info);
    const check = (isAllowed: boolean, reason: string, detail: object = { locationName }) =>
      ensure(isAllowed, 'SET_LOCATION_NAME_MANAGER_FIELD', { ...detail, reason });
    check(name.status !== STATUS.FROZEN, 'Frozen location name can not set manager');
    const errorId = judgment.errorId('CAN_NOT_SET_SAME_ACCOUNT_AS_MANAGER');
    check(manager !== name.manager, 'Can not set the same account as manager', { locationName, errorId });
    const isPossessor = address === name.possessorAddress;
    // For "c.a.b" the parent is "a.b". The parent's manager may act here, but the parent's
    // possessor may not unless he also has one of the two accepted roles.
    if (name.type === 'MULTI_LEVEL') {
      const parentName = parentOf(locationName);
      const named = { locationName: parentName };
      const parent = await book.getLocationName(sourceChainMagic, parentName);
      // Must stay ahead of the next test, which reads `parent!.manager` without a guard.
      check(!!parent, 'Last location name is not exists', named);
      check(
        isPossessor || address === parent!.manager,
        'Only the location name possessor or upper level location name manager can set manager of multi level location name',
        named,
      );
    } else {
      check(isPossessor, 'Only the location name possessor can set manager of top level location name');
    }
    book.write('getLocationName', [sourceChainMagic, locationName], { ...name, manager });
  },

  // Operation 0 adds a record, 1 deletes one, and 2 does both in one step. The new set of records
  // is built first and measured, and is written only if it fits.
  async setLnsRecordValue(info, judgment) {
    const { address, sourceChainMagic, name: locationName, operationType: operation } = info;
    const [added, deleted] = [info.addRecord, info.deleteRecord] as (RecordValue | undefined)[];
    const name = await nameOf(judgment, info);
    const check = (isAllowed: unknown, reason: string) =>
      ensure(isAllowed, 'SET_LOCATION_NAME_RECORD_VALUE_FIELD', { locationName, reason });
    check(name.status !== STATUS.FROZEN, 'Frozen location name can not set record value');
    // Unlike `setLnsManager`, this accepts the name's own manager and doesn't consult the parent.
    const isAllowed = address === name.possessorAddress || address === name.manager;
    check(isAllowed, 'Only the location name possessor or manager can set record value');

    // Indexed by the operation number, so the order of these texts must match 0, 1 and 2.
    const lost = [
      'New location name record value',
      'Delete location name record value',
      'New location name record value and delete location name record value',
    ];
    // Operation 0 needs `added`, 1 needs `deleted`, and 2 needs both: with 2, neither shortcut is
    // true, so both records must be present.
    const isComplete = (operation === 1 || added) && (operation === 0 || deleted);
    if (operation in lost) check(isComplete, `${lost[operation]} lose`);
    const { records } = name;
    // Both tests look at the records before the change. With operation 2, replacing a record by an
    // identical one is therefore refused: it exists, so it may be deleted, but for the same reason
    // it may not be added.
    if (operation === 1 || operation === 2)
      check(hasRecord(records, deleted!), 'Delete location name record value not exist');
    if (operation === 0 || operation === 2)
      check(!hasRecord(records, added!), 'New location name record value already exist');
    const changed = changedRecords(records, added, deleted);
    // Measured after the change, so a deletion makes room for the addition in the same operation.
    // A length of exactly the limit still passes.
    const isSmall = JSON.stringify(changed).length <= MOST_RECORDS;
    ensure(isSmall, 'OVER_LENGTH', { prop: 'records', target: 'locationName', limit: MOST_RECORDS });
    judgment.book.write('getLocationName', [sourceChainMagic, locationName], { ...name, records: changed });
  },
} satisfies EffectsOf<
  | 'issueDApp'
  | 'issueCertificate'
  | 'destroyCertificate'
  | 'registerLocationName'
  | 'cancelLocationName'
  | 'setLnsManager'
  | 'setLnsRecordValue'
>;

/** The fields that every new possession gets. */
function issued(info: Omit<ApplyEvents['registerLocationName'], 'name'>) {
  // The event's `address` is stored as the applicant. It may differ from the possessor, and
  // `destroyCertificate` later relies on the distinction.
  const { sourceChainName, sourceChainMagic, possessorAddress, address: applyAddress, status } = info;
  return { sourceChainName, sourceChainMagic, possessorAddress, applyAddress, status };
}

/**
 * Cuts off everything up to the first dot: "c.a.b" gives "a.b", and "a.b" gives "b". A name
 * without a dot comes back whole, because `indexOf` gives -1 and the slice starts at 0.
 */
function parentOf(name: string): string {
  return name.slice(name.indexOf('.') + 1);
}

/**
 * The events that refer to an existing location name, and so can be passed to `nameOf`.
 */
type About = ApplyEvents['setLnsManager' | 'cancelLocationName' | 'setLnsRecordValue'];

function nameOf({ verifiers, book, height }: Judgment, { sourceChainName, sourceChainMagic, name }: About) {
  const { isLocationNameExist } = verifiers.helperLogicVerifier;
  return isLocationNameExist(sourceChainName, sourceChainMagic, name, height, book);
}

/**
 * Refuses a frozen account as manager. Outside the generation 'homeChain', an account that the
 * book doesn't know is accepted, and the refusal carries an error id of its own for managers.
 */
async function checkManager(judgment: Judgment, address: string): Promise<void> {
  const { verifiers, book, generation, height } = judgment;
  const { helperLogicVerifier: helper } = verifiers;
  // Returns the promise, so that a rejection reaches the caller that awaits this check.
  if (generation === 'homeChain') return helper.isAccountFrozen(address, height, book);
  const account = await book.getAccountInfo(address);
  const errorId = judgment.errorId('CAN_NOT_SET_FROZEN_ACCOUNT_AS_MANAGER');
  ensure(!account || !helper.isFrozen(account), 'ACCOUNT_FROZEN', { address, errorId });
}

// Records of location names

type Records = LocationName['records'];

/** The most characters that a name's records may have as JSON. Nodes store all of them again at each change. */
const MOST_RECORDS = 10_000;

/**
 * `Object.hasOwn` keeps inherited properties out: a record value of "toString" isn't found unless
 * it was really stored. A missing type or missing records count as having no values.
 */
function hasRecord(records: Records | undefined, { recordType, recordValue }: RecordValue): boolean {
  const values = records && Object.hasOwn(records, recordType) ? records[recordType] : {};
  return Object.hasOwn(values, recordValue);
}

/**
 * Flattens the records into pairs of type and value, drops the deleted pair, appends the added one
 * and rebuilds the nesting, leaving the input untouched. From {1: {a, b}}, deleting 1/a and adding
 * 2/c gives {1: {b}, 2: {c}}. A type that loses its last value disappears.
 */
function changedRecords(records: Records | undefined, added?: RecordValue, deleted?: RecordValue): Records {
  const all = Object.entries(records ?? {}).flatMap(([type, values]) =>
    Object.keys(values).map((value) => [type, value] as const),
  );
  // `Object.entries` gives types as strings, hence `String`. Without a `deleted` record the type
  // is compared with "undefined" and the value with undefined, so stored pairs are kept.
  const kept = all.filter(
    ([type, value]) => type !== String(deleted?.recordType) || value !== deleted?.recordValue,
  );
  if (added) kept.push([String(added.recordType), added.recordValue]);
  // Objects without a prototype make a key such as "__proto__" an ordinary one; on a plain object,
  // assigning to it wouldn't store the value.
  const changed: Record<string, Record<string, true>> = Object.create(null);
  for (const [type, value] of kept) (changed[type] ??= Object.create(null))[value] = true;
  return changed;
}
