/// <reference types="@angular/localize" />
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { baseTypeOf, type TransactionJson } from '#chain-core/model/transactions/transaction';
import {
  TransactionTypeCode,
  transactionTypes,
  type TransactionTypeKey,
} from '#chain-core/model/transactions/transaction-types';
import type { RecordOf } from '#chain-core/transactions/types/type-rules';
import { rowOf } from './vocabulary/chain-names';

export { PARENT_ASSET_TYPE };

type CodeTable = Readonly<Partial<Record<TransactionTypeKey | 'DESTORY_ASSET' | 'DESTORY_ENTITY', string>>>;

/**
 * The codes of transaction types on all internal chains but those of the home chain's generation. Some types of these
 * chains are missing, such as `MULTIPLE`.
 */
export const BASE_TRANSACTION_TYPE: CodeTable = TransactionTypeCode.dunmore;

/** The home chain's codes. Its two misspelt names have no real codes, so they match no transaction. */
export const RAVELIN_TRANSACTION_TYPE: CodeTable = {
  ...TransactionTypeCode.homeChain,
  DESTORY_ASSET: 'DESTORY_ASSET',
  DESTORY_ENTITY: 'DESTORY_ENTITY',
};

/** Whether `BASE_TRANSACTION_TYPE` applies. The home chain's generation has other codes for many types. */
export function usesBaseTransactionType(chain: string): boolean {
  const row = rowOf(chain);
  return row?.family !== 'internal' || row.generation !== 'homeChain';
}

export function getTransactionTypeCodeTable(chain: string): CodeTable {
  return usesBaseTransactionType(chain) ? BASE_TRANSACTION_TYPE : RAVELIN_TRANSACTION_TYPE;
}

/** @param type in full, as "RVLN-RAVELIN-AST-02" */
export function parseTransactionType(type: string): { baseType: string } {
  return { baseType: baseTypeOf(type) };
}

/** The type's key and its name for users. Both are undefined if the chain's table does not have the code. */
export function getTransactionTypeNameInfo(
  chain: string,
  baseType: string,
  parentAssetType?: PARENT_ASSET_TYPE,
): { typeName?: string; i18n?: string } {
  const codes = Object.entries(getTransactionTypeCodeTable(chain));
  const typeName = codes.find(([, code]) => code === baseType)?.[0];
  const i18n = typeName && displayNames[typeName.replace('DESTORY', 'DESTROY') as TransactionTypeKey];
  const isEntity = parentAssetType === PARENT_ASSET_TYPE.ENTITY && typeName && typeName in parentAssetTypes;
  return { typeName, i18n: i18n && isEntity ? `${i18n} - DP` : i18n };
}

/** A type's name for the user, also for types that are missing in the tables above. */
export function displayNameOf(transaction: TransactionJson, chain: string): string | undefined {
  const key = typeKeyOf(transaction, chain);
  return key && displayNames[key];
}

/**
 * The kind of asset that a transaction names: in an exchange, what its sender gives, and in a list, the first item.
 * Undefined for types that are missing in `parentAssetTypes`.
 */
export function getParentAssetType(
  transaction: TransactionJson,
  chain: string,
): PARENT_ASSET_TYPE | undefined {
  const key = typeKeyOf(transaction, chain);
  const read =
    key && (parentAssetTypes as Partial<Record<string, (record: never) => PARENT_ASSET_TYPE>>)[key];
  return read?.(recordOf(transaction));
}

const parentAssetTypes: {
  readonly [Key in TransactionTypeKey]?: (record: RecordOf<Key>) => PARENT_ASSET_TYPE;
} = {
  TRANSFER_ANY: ({ parentAssetType }) => parentAssetType,
  GIFT_ANY: ({ parentAssetType }) => parentAssetType,
  GRAB_ANY: ({ giftAny }) => giftAny.parentAssetType,
  TO_EXCHANGE_ANY: ({ toExchangeParentAssetType }) => toExchangeParentAssetType,
  BE_EXCHANGE_ANY: ({ exchangeAny }) => exchangeAny.beExchangeParentAssetType,
  TO_EXCHANGE_ANY_MULTI: ({ toExchangeAssets }) => toExchangeAssets[0].toExchangeParentAssetType,
  BE_EXCHANGE_ANY_MULTI: ({ beExchangeAsset }) => beExchangeAsset.beExchangeParentAssetType,
};

export function typeKeyOf({ type }: TransactionJson, chain: string): TransactionTypeKey | undefined {
  const generation = usesBaseTransactionType(chain) ? 'general' : 'homeChain';
  const baseType = baseTypeOf(type);
  const rows = Object.entries(transactionTypes);
  return rows.find(([, { codes }]) => codes[generation] === baseType)?.[0] as TransactionTypeKey | undefined;
}

/** The record within a transaction's asset, which has one at most. */
export function recordOf({ asset }: TransactionJson): never {
  return Object.values(asset)[0] as never;
}

/** The names of the kinds of holdings, for users. They are the same in all languages. */
export const HOLDING_LABELS: Readonly<Record<number, string>> = {
  [PARENT_ASSET_TYPE.DAPP]: 'DApp',
  [PARENT_ASSET_TYPE.LOCATION_NAME]: 'Name',
  [PARENT_ASSET_TYPE.ENTITY]: 'DP',
  [PARENT_ASSET_TYPE.CERTIFICATE]: 'Certificate',
};

const transferText = $localize`:@@chains.transfer:Transfer`;
const giftText = $localize`:@@chains.gift:Gift`;
const acceptGiftText = $localize`:@@chains.accept-gift:Accept gift`;
const offerExchangeText = $localize`:@@chains.offer-exchange:Offer exchange`;
const acceptExchangeText = $localize`:@@chains.accept-exchange:Accept exchange`;
const issueEntityText = $localize`:@@chains.issue-entity:Create DP`;
const issueEntityFactoryText = $localize`:@@chains.issue-entity-factory:Create DP template`;
const markText = $localize`:@@chains.mark:Store data`;

const displayNames: Readonly<Record<TransactionTypeKey, string>> = {
  TRANSFER_ASSET: transferText,
  TRANSFER_ANY: transferText,
  GIFT_ASSET: giftText,
  GIFT_ANY: giftText,
  GRAB_ASSET: acceptGiftText,
  GRAB_ANY: acceptGiftText,
  TO_EXCHANGE_ASSET: offerExchangeText,
  TO_EXCHANGE_SPECIAL_ASSET: offerExchangeText,
  TO_EXCHANGE_ANY: offerExchangeText,
  TO_EXCHANGE_ANY_MULTI: offerExchangeText,
  TO_EXCHANGE_ANY_MULTI_ALL: offerExchangeText,
  BE_EXCHANGE_ASSET: acceptExchangeText,
  BE_EXCHANGE_SPECIAL_ASSET: acceptExchangeText,
  BE_EXCHANGE_ANY: acceptExchangeText,
  BE_EXCHANGE_ANY_MULTI: acceptExchangeText,
  BE_EXCHANGE_ANY_MULTI_ALL: acceptExchangeText,
  TRUST_ASSET: $localize`:@@chains.trust:Put in escrow`,
  SIGN_FOR_ASSET: $localize`:@@chains.sign-for:Approve escrow release`,
  EMIGRATE_ASSET: $localize`:@@chains.move-out:Move to another network`,
  IMMIGRATE_ASSET: $localize`:@@chains.move-in:Move from another network`,
  ISSUE_ASSET: $localize`:@@chains.issue-asset:Issue asset`,
  INCREASE_ASSET: $localize`:@@chains.increase-asset:Issue more`,
  DESTROY_ASSET: $localize`:@@chains.destroy-asset:Destroy asset`,
  STAKE_ASSET: $localize`:@@chains.stake:Stake`,
  UNSTAKE_ASSET: $localize`:@@chains.unstake:Unstake`,
  ISSUE_ENTITY: issueEntityText,
  ISSUE_ENTITY_MULTI: issueEntityText,
  ISSUE_ENTITY_FACTORY: issueEntityFactoryText,
  ISSUE_ENTITY_FACTORY_V1: issueEntityFactoryText,
  DESTROY_ENTITY: $localize`:@@chains.destroy-entity:Destroy DP`,
  ISSUE_CERTIFICATE: $localize`:@@chains.issue-certificate:Issue certificate`,
  DESTROY_CERTIFICATE: $localize`:@@chains.destroy-certificate:Destroy certificate`,
  LOCATION_NAME: $localize`:@@chains.location-name:Location name`,
  SET_LNS_RECORD_VALUE: $localize`:@@chains.name-record:Set name record`,
  SET_LNS_MANAGER: $localize`:@@chains.name-manager:Set name manager`,
  SIGNATURE: $localize`:@@chains.pay-password:Set transaction password`,
  USERNAME: $localize`:@@chains.username:Set username`,
  DELEGATE: $localize`:@@chains.delegate:Register as delegate`,
  VOTE: $localize`:@@chains.vote:Vote`,
  ACCEPT_VOTE: $localize`:@@chains.accept-votes:Accept votes`,
  REJECT_VOTE: $localize`:@@chains.reject-votes:Reject votes`,
  DAPP: $localize`:@@chains.dapp:Publish DApp`,
  DAPP_PURCHASING: $localize`:@@chains.dapp-purchase:Buy DApp`,
  REGISTER_CHAIN: $localize`:@@chains.register-chain:Register chain`,
  MARK: markText,
  CUSTOM: markText,
  MULTIPLE: $localize`:@@chains.several:Several transactions`,
  PROMISE: $localize`:@@chains.promise:Promise`,
  PROMISE_RESOLVE: $localize`:@@chains.keep-promise:Keep promise`,
  MACRO: $localize`:@@chains.macro:Publish macro`,
  MACRO_CALL: $localize`:@@chains.macro-call:Run macro`,
};
