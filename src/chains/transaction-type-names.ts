/// <reference types="@angular/localize" />
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { baseTypeOf, type TransactionJson } from '#chain-core/model/transactions/transaction';
import {
  TransactionTypeCode,
  transactionTypes,
  type TransactionTypeKey,
} from '#chain-core/model/transactions/transaction-types';
import type { RecordOf } from '#chain-core/transactions/types/type-rules';
import { isInternalChain } from './vocabulary/chain-names';
import { chainTable } from './vocabulary/chain-table';

export { PARENT_ASSET_TYPE };

type CodeTable = Readonly<Partial<Record<TransactionTypeKey | 'DESTORY_ASSET' | 'DESTORY_ENTITY', string>>>;

/** From the types that pages know to their codes. This table never got the types that came later. */
export const BASE_TRANSACTION_TYPE: CodeTable = TransactionTypeCode.dunmore;

/** The keys of the other table that are missing here have codes that no transaction has. */
export const RAVELIN_TRANSACTION_TYPE: CodeTable = {
  ...TransactionTypeCode.homeChain,
  DESTORY_ASSET: 'DESTORY_ASSET',
  DESTORY_ENTITY: 'DESTORY_ENTITY',
};

/** The home chain's generation numbered most of its types anew. */
export function usesBaseTransactionType(chain: string): boolean {
  return !isInternalChain(chain) || chainTable[chain].generation !== 'homeChain';
}

export function getTransactionTypeCodeTable(chain: string): CodeTable {
  return usesBaseTransactionType(chain) ? BASE_TRANSACTION_TYPE : RAVELIN_TRANSACTION_TYPE;
}

/** @param type in full, as "RVLN-RAVELIN-AST-02" */
export function parseTransactionType(type: string): { baseType: string } {
  return { baseType: baseTypeOf(type) };
}

/** The type's key and what pages call it; nothing for a code that the chain's table does not have. */
export function getTransactionTypeNameInfo(
  chain: string,
  baseType: string,
  parentAssetType?: PARENT_ASSET_TYPE,
): { typeName?: string; i18n?: string } {
  const codes = Object.entries(getTransactionTypeCodeTable(chain));
  const typeName = codes.find(([, code]) => code === baseType)?.[0];
  const i18n = typeName && displayNames.get(typeName.replace('DESTORY', 'DESTROY'));
  const isEntity = parentAssetType === PARENT_ASSET_TYPE.ENTITY && typeName && typeName in parentAssetTypes;
  return { typeName, i18n: i18n && isEntity ? `${i18n} - DP` : i18n };
}

/** What kind of thing a transaction of anything moves. */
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

/** The one record in a transaction's asset. */
export function recordOf({ asset }: TransactionJson): never {
  return Object.values(asset)[0] as never;
}

const displayNames = new Map(
  (
    [
      [$localize`:@@chains.transfer:Transfer`, 'TRANSFER_ASSET', 'TRANSFER_ANY'],
      [$localize`:@@chains.gift:Gift`, 'GIFT_ASSET', 'GIFT_ANY'],
      [$localize`:@@chains.accept-gift:Accept gift`, 'GRAB_ASSET', 'GRAB_ANY'],
      [
        $localize`:@@chains.offer-exchange:Offer exchange`,
        ...['TO_EXCHANGE_ASSET', 'TO_EXCHANGE_SPECIAL_ASSET', 'TO_EXCHANGE_ANY'],
        ...['TO_EXCHANGE_ANY_MULTI', 'TO_EXCHANGE_ANY_MULTI_ALL'],
      ],
      [
        $localize`:@@chains.accept-exchange:Accept exchange`,
        ...['BE_EXCHANGE_ASSET', 'BE_EXCHANGE_SPECIAL_ASSET', 'BE_EXCHANGE_ANY'],
        ...['BE_EXCHANGE_ANY_MULTI', 'BE_EXCHANGE_ANY_MULTI_ALL'],
      ],
      [$localize`:@@chains.trust:Entrust`, 'TRUST_ASSET'],
      [$localize`:@@chains.sign-for:Sign for`, 'SIGN_FOR_ASSET'],
      [$localize`:@@chains.move-out:Move to another chain`, 'EMIGRATE_ASSET'],
      [$localize`:@@chains.move-in:Move from another chain`, 'IMMIGRATE_ASSET'],
      [$localize`:@@chains.issue-asset:Issue asset`, 'ISSUE_ASSET'],
      [$localize`:@@chains.increase-asset:Issue more`, 'INCREASE_ASSET'],
      [$localize`:@@chains.destroy-asset:Destroy asset`, 'DESTROY_ASSET'],
      [$localize`:@@chains.stake:Stake`, 'STAKE_ASSET'],
      [$localize`:@@chains.unstake:Unstake`, 'UNSTAKE_ASSET'],
      [$localize`:@@chains.issue-entity:Create DP`, 'ISSUE_ENTITY', 'ISSUE_ENTITY_MULTI'],
      [
        $localize`:@@chains.issue-entity-factory:Create DP template`,
        ...['ISSUE_ENTITY_FACTORY', 'ISSUE_ENTITY_FACTORY_V1'],
      ],
      [$localize`:@@chains.destroy-entity:Destroy DP`, 'DESTROY_ENTITY'],
      [$localize`:@@chains.issue-certificate:Issue certificate`, 'ISSUE_CERTIFICATE'],
      [$localize`:@@chains.destroy-certificate:Destroy certificate`, 'DESTROY_CERTIFICATE'],
      [$localize`:@@chains.location-name:Location name`, 'LOCATION_NAME'],
      [$localize`:@@chains.name-record:Set name record`, 'SET_LNS_RECORD_VALUE'],
      [$localize`:@@chains.name-manager:Set name manager`, 'SET_LNS_MANAGER'],
      [$localize`:@@chains.pay-password:Set transaction password`, 'SIGNATURE'],
      [$localize`:@@chains.username:Set username`, 'USERNAME'],
      [$localize`:@@chains.delegate:Register as delegate`, 'DELEGATE'],
      [$localize`:@@chains.vote:Vote`, 'VOTE'],
      [$localize`:@@chains.accept-votes:Accept votes`, 'ACCEPT_VOTE'],
      [$localize`:@@chains.reject-votes:Reject votes`, 'REJECT_VOTE'],
      [$localize`:@@chains.dapp:Publish DApp`, 'DAPP'],
      [$localize`:@@chains.dapp-purchase:Buy DApp`, 'DAPP_PURCHASING'],
      [$localize`:@@chains.register-chain:Register chain`, 'REGISTER_CHAIN'],
      [$localize`:@@chains.mark:Store data`, 'MARK', 'CUSTOM'],
      [$localize`:@@chains.several:Several transactions`, 'MULTIPLE'],
      [$localize`:@@chains.promise:Promise`, 'PROMISE'],
      [$localize`:@@chains.keep-promise:Keep promise`, 'PROMISE_RESOLVE'],
      [$localize`:@@chains.macro:Publish macro`, 'MACRO'],
      [$localize`:@@chains.macro-call:Run macro`, 'MACRO_CALL'],
    ] as [text: string, ...keys: string[]][]
  ).flatMap(([text, ...keys]) => keys.map((key) => [key, text] as const)),
);
