/*
 * Numbers the conditions that can refuse a transaction, separately for each generation. One
 * ordered list serves all generations, and `absent` says which names a generation leaves out.
 * `numbered` drops those names and gives the rest their positions, counted from 0. This happens
 * once, when the module loads, so both lists must be initialized before the exported table is
 * built.
 */
import type { GenerationName, PerGeneration } from '../generation';

/**
 * Conditions that can refuse a transaction. An error message can contain the number of the condition, which depends on
 * its place in this list.
 */
const names = [
  'FEE_LESS_THAN_WEB_FEE',
  'TRS_EXPRIED',
  'TRANSACTION_IN_UNTREATEDTR',
  'TRANSACTION_IN_TRS',
  'TRANSACTION_BASE_TYPE_NOT_FOUND',
  'TRANSACTION_BASE_NOT_FOUND',
  'CHAIN_ASSET_NOT_ENOUGH',
  'ASSET_NOT_ENOUGH',
  'TRANSACTION_SENDER_ASSET_FROZEN',
  'TRANSACTION_RECIPIENT_ASSET_FROZEN',
  'TRANSACTION_FEE_NOT_ENOUGH',
  'MUSET_VOTE_FOR_DAPP_POSSESSOR',
  'TRANSACTION_ASSET_DEBT',
  'LOCATION_NAME_NOT_EXIST',
  'ACCOUNT_NOT_LNS_POSSESSOR',
  'DAPP_ALREADY_EXISTS',
  'ACCOUNT_ALREADY_DELEGATE',
  'ASSETTYPE_ALREADY_EXIST',
  'CHAINNAME_ALREADY_EXIST',
  'ASSET_ALREADY_EXIST',
  'LOCATION_NAME_ALREADY_EXIST',
  'CAN_NOT_SET_FROZEN_ACCOUNT_AS_MANAGER',
  'CAN_NOT_SET_SAME_ACCOUNT_AS_MANAGER',
  'SET_LNS_MANAGER_PERMISSION_DENIED',
  'SET_LNS_RECORD_VALUE_PERMISSION_DENIED',
  'ACCOUNT_ALREADY_HAVE_USERNAME',
  'USERNAME_ALREADY_EXIST',
  'ACCOUNT_ALREADY_VOTED_FOR_DELEGATE',
  'TRS_IN_FEATURE',
  'TRANSACTION_POW_CHECK_FIELD',
  'TRUST_MAIN_ASSET_ONLY',
  'USE_MAIN_ASSET_PURCHASE_ONLY',
  'ACCOUNT_REMAIN_EQUITY_NOT_ENOUGH',
  'ACCOUNT_IS_NOT_AN_DELEGATE',
  'DELEGATE_IS_ALREADY_REJECT_VOTE',
  'MIGRATE_MAIN_ASSET_ONLY',
  'ASSET_IS_ALREADY_MIGRATION',
  'MAGIC_ALREADY_EXIST',
  'ENTITY_FACTORY_ALREADY_EXIST',
  'ENTITY_FACTORY_NOT_EXIST',
  'ENTITY_ALREADY_EXIST',
  'ENTITY_NOT_EXIST',
  'ACCOUNT_NOT_ENTITY_POSSESSOR',
  'DELEGATE_IS_ALREADY_ACCEPT_VOTE',
  'ACCOUNT_NOT_DAPPID_POSSESSOR',
  'ASSET_NOT_EXIST',
  'DAPPID_NOT_EXIST',
  'CERTIFICATE_ALREADY_EXIST',
  'CERTIFICATE_NOT_EXIST',
  'ACCOUNT_NOT_CERTIFICATE_POSSESSOR',
] as const;

export type TransactionErrorIdName = (typeof names)[number];

/**
 * Leaving out a name lowers the number of each later name in that generation by one. All nine
 * names missing from `homeChain` come before `ACCOUNT_NOT_DAPPID_POSSESSOR`, so it has 35 there
 * and 44 in `general`. The three missing from `dunmore` end the list, so its other numbers equal
 * the general ones.
 */
const absent: PerGeneration<readonly TransactionErrorIdName[]> = {
  general: [],
  homeChain: [
    'MUSET_VOTE_FOR_DAPP_POSSESSOR',
    'ACCOUNT_ALREADY_DELEGATE',
    'ACCOUNT_ALREADY_HAVE_USERNAME',
    'USERNAME_ALREADY_EXIST',
    'ACCOUNT_ALREADY_VOTED_FOR_DELEGATE',
    'TRANSACTION_POW_CHECK_FIELD',
    'ACCOUNT_IS_NOT_AN_DELEGATE',
    'DELEGATE_IS_ALREADY_REJECT_VOTE',
    'DELEGATE_IS_ALREADY_ACCEPT_VOTE',
  ],
  dunmore: ['CERTIFICATE_ALREADY_EXIST', 'CERTIFICATE_NOT_EXIST', 'ACCOUNT_NOT_CERTIFICATE_POSSESSOR'],
};

/**
 * Each generation numbers only the conditions that it has, so a number can mean different things in two generations.
 */
export const TransactionErrorId: PerGeneration<Readonly<Record<TransactionErrorIdName, number>>> = {
  general: numbered('general'),
  homeChain: numbered('homeChain'),
  dunmore: numbered('dunmore'),
};

function numbered(generation: GenerationName): Record<TransactionErrorIdName, number> {
  // Filtering has to come before numbering, or the left-out names would leave gaps.
  const present = names.filter((name) => !absent[generation].includes(name));
  // The cast promises a number for each name, but a name that is absent from the generation has no
  // entry and reads as undefined.
  return Object.fromEntries(present.map((name, id) => [name, id])) as Record<TransactionErrorIdName, number>;
}
