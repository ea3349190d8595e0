/*
 * Tests the types for location names and for certificates of the `ISSUE_CERTIFICATE` kind, from
 * refusals to events and round trips. `records` gives a valid record for each type, built from the
 * name and magic of a chain, and `sample` merges a case's changes into it and returns arguments
 * for the helpers of `sample-transactions`. The chain in the changes also decides the source in
 * the record, so the same case works on several chains.
 */
import { expect, it } from 'vitest';
import * as samples from '../testing/sample-transactions';
import {
  chains,
  eventsOf,
  recipientId,
  senderId,
  type Chain,
  type Changes,
} from '../testing/sample-transactions';

/**
 * Taken from `records`, so a type added there becomes a valid key without another edit.
 */
type Key = keyof ReturnType<typeof records>;

/**
 * A record of type 7 must hold a URL; the value `x` is refused in the table below.
 */
const site = { recordType: 7, recordValue: 'https://example.com' };
/**
 * Longitude comes first, then latitude. That is why `90,91` is refused for its latitude: 91 is
 * beyond 90 degrees.
 */
const point = { recordType: 3, recordValue: '121.4,31.2' };

/** A valid record of each type for names and certificates. */
function records(sourceChainName: string, sourceChainMagic: string) {
  // The source must belong to the chain on which the sample runs, or the types that insist on a
  // local source would refuse it.
  const source = { sourceChainName, sourceChainMagic };
  const name = { ...source, name: `shop.${sourceChainName}` };
  const certificate = { ...source, certificateId: 'diploma', type: 2 };
  return {
    LOCATION_NAME: { ...name, operationType: 0 },
    SET_LNS_MANAGER: name,
    SET_LNS_RECORD_VALUE: { ...name, operationType: 0, addRecord: site },
    ISSUE_CERTIFICATE: certificate,
    DESTROY_CERTIFICATE: certificate,
  };
}

function sample(key: Key, record: object = {}, changes: Changes = {}): Parameters<typeof samples.create> {
  const { chainName, magic } = chains[changes.chain ?? 'general'].orvaneCore.config;
  // This type refuses a recipient, so the field is set to undefined; a case can still put one back
  // through `changes`.
  const body = key === 'SET_LNS_RECORD_VALUE' ? { recipientId: undefined } : {};
  // Later spreads win. A field given as undefined therefore removes the valid one, as in `{
  // addRecord: undefined }`.
  return [key, { ...records(chainName, magic)[key], ...record }, { ...body, ...changes }];
}

const [NAME, RECORD, ISSUE, DESTROY] = [
  'LOCATION_NAME',
  'SET_LNS_RECORD_VALUE',
  'ISSUE_CERTIFICATE',
  'DESTROY_CERTIFICATE',
] as const;
/**
 * Labels of exactly 128 characters, the longest allowed. One more letter makes 129 and is refused.
 */
const [a, b] = ['a', 'b'].map((letter) => letter.repeat(128));

// A case without a message must be accepted, and one that also has changes needs an explicit
// undefined in between. The longest valid name has three labels of 128, one of 117, `caltris` with
// 7 and four dots: 384 + 117 + 7 + 4 = 512. The next one has 4 × 128 + 4 = 516 characters and
// starts with a dot, yet is refused for its length, which fixes the order of those checks. Issuing
// refuses certificate type 3, while destroying accepts it.
it.each<[key: Key, record: object, message?: string, changes?: Changes]>([
  [NAME, { name: '' }, 'name in locationName is required'],
  [NAME, { name: `${a}.${b}.${a}.${'b'.repeat(117)}.caltris` }],
  [NAME, { name: `.${a}.${b}.${a}.${b}` }, `name .${a}.${b}.${a}.${b} in locationName is over length 512`],
  [NAME, { name: '.caltris' }, 'name .caltris in locationName should not start with or end with .'],
  [NAME, { name: 'caltris' }, 'name caltris in locationName is invalid'],
  [NAME, { name: `${a}a.caltris` }, `name ${a}a in locationName is over length 128`],
  [NAME, { name: 'shop1.caltris' }, 'name shop1 in locationName is invalid'],
  [NAME, { name: 'a1.b_2.shop.caltris' }],
  [NAME, { name: 'a_.shop.caltris' }, 'name a_ in locationName is invalid'],
  [NAME, { name: 'a..caltris' }, 'name  in locationName is invalid'],
  [NAME, { name: 'B.shop.other' }, 'name B in locationName is invalid'],
  [NAME, { name: 'shop.other' }, 'root location name in name other should be caltris'],
  [
    NAME,
    { sourceChainName: 'other' },
    'storage.value other in storage and name shop.caltris in locationName not match',
    { storage: { key: 'name', value: 'other' } },
  ],
  [NAME, { sourceChainName: 'other' }, 'sourceChainName other in body should be local chain name'],
  [
    NAME,
    { operationType: 2 },
    'operationType 2 in locationName and locationNameType in LOCATION_NAME_OPERATION_TYPE not match',
  ],
  [NAME, { operationType: 1 }, `recipientId ${recipientId} in transaction should be ${senderId}`],
  [NAME, { operationType: 1 }, undefined, { recipientId: senderId }],

  ['SET_LNS_MANAGER', { sourceChainName: 'other', sourceChainMagic: 'OTHER' }],
  ['SET_LNS_MANAGER', { sourceChainMagic: 'x' }, 'sourceChainMagic x in lnsManagerAsset is invalid'],
  ['SET_LNS_MANAGER', { name: 'shop.other' }, 'name shop.other in lnsManagerAsset is invalid'],

  [RECORD, {}, 'recipientId in body should not exist', { recipientId }],
  [RECORD, { addRecord: undefined }, 'addRecord in lnsRecordValueAsset is required'],
  [RECORD, { deleteRecord: site }, 'deleteRecord in lnsRecordValueAsset should not exist'],
  [RECORD, { operationType: 1 }, 'addRecord in lnsRecordValueAsset should not exist'],
  [RECORD, { operationType: 1, addRecord: undefined, deleteRecord: site }],
  [RECORD, { operationType: 2 }, 'deleteRecord in lnsRecordValueAsset is required'],
  [RECORD, { operationType: 2, deleteRecord: point }],
  [RECORD, { operationType: 3 }, 'operationType in lnsRecordValueAsset is invalid'],
  [RECORD, { addRecord: { recordType: 0, recordValue: '' } }],
  [
    RECORD,
    { operationType: 2, deleteRecord: { ...site, recordValue: 'x' } },
    'recordValue in lnsRecordValue not a url, value x',
  ],
  [
    RECORD,
    { addRecord: { ...point, recordValue: '1,2,3' } },
    'recordValue in lnsRecordValue not a longitude-latitude, value 1,2,3',
  ],
  [
    RECORD,
    { addRecord: { ...point, recordValue: '90,91' } },
    'recordValue in lnsRecordValue not a latitude, value 90,91',
  ],
  [RECORD, { addRecord: { ...site, recordType: 9 } }, 'recordType in lnsRecordValue not exist'],

  [ISSUE, { certificateId: '' }, 'certificateId in issueCertificateAsset is required'],
  [ISSUE, { type: 3 }, 'type 3 in issueCertificate and type in CERTIFICATE_TYPE not match'],
  [ISSUE, { sourceChainMagic: 'OTHER' }, 'sourceChainMagic OTHER in body should be local chain magic'],
  [DESTROY, { type: 3 }],
  [DESTROY, { certificateId: '' }, 'certificateId  in destroyCertificateAsset is invalid'],
  [DESTROY, { sourceChainMagic: 'OTHER' }, 'sourceChainMagic in body should be local chain magic'],
  [DESTROY, {}, 'recipientId in body is required', { recipientId: undefined }],
])('%s with %j: %s', async (key, record, message, changes) => {
  expect(await samples.refusal(...sample(key, record, changes))).toBe(message);
});

// The last column is the one event that the type adds. Cancelling needs the sender as recipient,
// so that case sets it.
it.each<[key: Key, record: object, changes: Changes, event: string]>([
  [NAME, {}, {}, 'registerLocationName sender'],
  [NAME, { operationType: 1 }, { recipientId: senderId }, 'cancelLocationName sender'],
  ['SET_LNS_MANAGER', {}, {}, 'setLnsManager sender'],
  [RECORD, {}, {}, 'setLnsRecordValue sender'],
  [ISSUE, {}, {}, 'issueCertificate sender'],
  [DESTROY, {}, {}, 'destroyCertificate sender'],
])(
  'applied, %s %j emits its one event after those of every transaction',
  async (key, record, changes, event) => {
    // The chain is put in last, so each case runs on both chains with a source that fits.
    const on = async (chain: Chain) => eventsOf(...sample(key, record, { ...changes, chain }));
    // The whole list is compared, so a missing, additional or misplaced event fails the test. The
    // home chain also emits `count` between the fee and the type's event.
    expect(await on('general')).toEqual(['fee sender -7 CLQ', event]);
    expect(await on('homeChain')).toEqual(['fee sender -7 RVLN', 'count', event]);
  },
);

// Only the keys are used here, so the arguments don't matter, and a type added to `records` is
// covered at once.
it.each(Object.keys(records('', '')) as Key[])('%s reads back and verifies', async (key) => {
  await samples.expectRoundTrip(...sample(key));
});
