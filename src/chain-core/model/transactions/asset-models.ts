/*
 * Defines the records of transactions that issue, move, destroy or stake assets. Each model is a
 * list of fields with their numbers, and the numbers identify the fields in the encoded record, so
 * a number can't change without changing the format. Fields that several models share are spread
 * in from constants, and the home chain's models take their numbers from a common table.
 */
import { enumeration, text, uint32 } from '../wire/fields';
import { defineModel } from '../wire/message-model';
import { INCREASE_ASSET, STAKE_ASSET } from '../field-numbers';
import { taxInformation } from './shared-models';

/** The kind of item in an "any" transaction. Unless it is `ASSETS`, `assetType` is the item's id or name. */
export enum PARENT_ASSET_TYPE {
  DAPP = 1,
  LOCATION_NAME = 2,
  ENTITY = 3,
  ASSETS = 5,
  CERTIFICATE = 6,
}

/**
 * Binds the enum to the field, so that a model passes only the field number. The exchange models
 * use it too.
 */
export const parentAssetType = (number: number) => enumeration<PARENT_ASSET_TYPE>(number, PARENT_ASSET_TYPE);

/**
 * Takes the numbers 1 to 3, so the models that spread it number their own fields from 4.
 */
const assetOfChain = {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  assetType: text(3),
};

export class IssueAssetModel extends defineModel('IssueAssetModel', {
  ...assetOfChain,
  expectedIssuedAssets: text(4),
}) {}

export class TransferAssetModel extends defineModel('TransferAssetModel', {
  ...assetOfChain,
  amount: text(4),
}) {}

export class DestroyAssetModel extends defineModel('DestroyAssetModel', {
  ...assetOfChain,
  amount: text(4),
}) {}

/**
 * The kind has number 3 here, which moves the asset type to 4, so the shared fields above don't
 * fit.
 */
export class TransferAnyModel extends defineModel('TransferAnyModel', {
  sourceChainName: text(1),
  sourceChainMagic: text(2),
  parentAssetType: parentAssetType(3),
  assetType: text(4),
  amount: text(5),
  ...taxInformation(6),
}) {}

export class EmigrateAssetModel extends defineModel('EmigrateAssetModel', {
  migrateCertificate: text(1),
}) {}

export class ImmigrateAssetModel extends defineModel('ImmigrateAssetModel', {
  migrateCertificate: text(1),
}) {}

// Issuing more of an existing asset, and staking assets: only on the home chain

export class IncreaseAssetModel extends defineModel('IncreaseAssetModel', {
  sourceChainName: text(INCREASE_ASSET.sourceChainName),
  sourceChainMagic: text(INCREASE_ASSET.sourceChainMagic),
  assetType: text(INCREASE_ASSET.assetType),
  increasedAssetPrealnum: text(INCREASE_ASSET.increasedAssetPrealnum),
  frozenMainAssetPrealnum: text(INCREASE_ASSET.frozenMainAssetPrealnum),
}) {}

/**
 * Unstaking uses these fields as they are, so a field added here changes both records.
 */
const stake = {
  stakeId: text(STAKE_ASSET.stakeId),
  sourceChainName: text(STAKE_ASSET.sourceChainName),
  sourceChainMagic: text(STAKE_ASSET.sourceChainMagic),
  assetType: text(STAKE_ASSET.assetType),
  assetPrealnum: text(STAKE_ASSET.assetPrealnum),
};

export class StakeAssetModel extends defineModel('StakeAssetModel', {
  ...stake,
  beginUnstakeHeight: uint32(STAKE_ASSET.beginUnstakeHeight),
}) {}

export class UnstakeAssetModel extends defineModel('UnstakeAssetModel', stake) {}
