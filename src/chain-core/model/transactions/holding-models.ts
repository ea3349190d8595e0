import { hex, int32, list, message, optional, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';

// The records of transactions about location names, entities and certificates

export enum LOCATION_NAME_OPERATION_TYPE {
  REGISTER = 0,
  CANCEL = 1,
}

export class LocationNameInfo extends defineModel('LocationNameInfo', {
  name: text(1),
  sourceChainName: text(2),
  sourceChainMagic: text(3),
  operationType: uint32(4),
}) {}

export class SetLnsManagerModel extends defineModel('SetLnsManagerModel', {
  name: text(1),
  sourceChainName: text(2),
  sourceChainMagic: text(3),
}) {}

/** `BaseHelper.findRecordFault` has the rules for each record type. */
export class LocationNameRecordInfo extends defineModel('LocationNameRecordInfo', {
  recordType: int32(1),
  recordValue: text(2),
}) {}

export class SetLnsRecordValueModel extends defineModel('SetLnsRecordValueModel', {
  name: text(1),
  sourceChainName: text(2),
  sourceChainMagic: text(3),
  /** 0 adds `addRecord`, 1 deletes `deleteRecord`, 2 does both. */
  operationType: uint32(4),
  addRecord: optional(message(5, LocationNameRecordInfo)),
  deleteRecord: optional(message(6, LocationNameRecordInfo)),
}) {}

export class IssueEntityFactoryModel extends defineModel('IssueEntityFactoryModel', {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  factoryId: text(3),
  /** How many entities the factory may issue. */
  entityPrealnum: text(4),
  /** The amount of the main asset that is frozen for each entity. */
  entityFrozenAssetPrealnum: text(5),
  purchaseAssetPrealnum: text(6),
}) {}

export class IssueEntityModel extends defineModel('IssueEntityModel', {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  entityId: text(3),
  entityFactoryPossessor: text(4),
  entityFactory: message(5, IssueEntityFactoryModel),
}) {}

export class IssueEntityV1Model extends defineModel('IssueEntityV1Model', {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  entityId: text(3),
  /** The tax that is paid when the entity is transferred, grabbed or exchanged, except in a special exchange. */
  taxAssetPrealnum: text(7),
  entityFactoryPossessor: text(4),
  entityFactory: message(5, IssueEntityFactoryModel),
}) {}

export class EntityStructModel extends defineModel('EntityStructModel', {
  entityId: text(1),
  taxAssetPrealnum: text(2),
}) {}

export class IssueEntityMultiV1Model extends defineModel('IssueEntityMultiV1Model', {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  entityStructList: list(message(3, EntityStructModel)),
  entityFactoryPossessor: text(4),
  entityFactory: message(5, IssueEntityFactoryModel),
}) {}

export class DestroyEntityModel extends defineModel('DestroyEntityModel', {
  /** The signature of the transaction that issued the entity. */
  transactionSignatureBuffer: hex(1, 'transactionSignature'),
  sourceChainName: text(2),
  sourceChainMagic: text(3),
  entityId: text(4),
  entityFactoryApplicant: text(5),
  entityFactoryPossessor: text(6),
  entityFactory: message(7, IssueEntityFactoryModel),
}) {}

const certificate = {
  sourceChainMagic: text(2),
  sourceChainName: text(1),
  certificateId: text(3),
  type: uint32(4),
};

export class IssueCertificateModel extends defineModel('IssueCertificateModel', certificate) {}
export class DestroyCertificateModel extends defineModel('DestroyCertificateModel', certificate) {}
