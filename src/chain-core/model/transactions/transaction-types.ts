/*
 * Holds the table that ties each transaction type to its codes, its class name and the model of
 * its record, and derives the code lookups from it. `row` names the three positional codes of an
 * entry, and `codesOf` then walks the finished table once for each generation while the module
 * loads. `TransactionModelRegistry` reads both results: the lookups for its key and code maps, and
 * the rows to build one class for each type that its generation has. The registry is imported here
 * only as a type, because its own module needs this table at run time.
 */
import { spelled, type Generation, type GenerationName, type PerGeneration } from '../generation';
import type { MessageModel, ModelClass } from '../wire/message-model';
import {
  DAppModel,
  DAppPurchasingModel,
  MarkModel,
  RegisterChainModel,
  SignatureModel,
  UsernameModel,
  VoteModel,
} from './account-models';
import {
  DestroyAssetModel,
  EmigrateAssetModel,
  ImmigrateAssetModel,
  IncreaseAssetModel,
  IssueAssetModel,
  StakeAssetModel,
  TransferAnyModel,
  TransferAssetModel,
  UnstakeAssetModel,
} from './asset-models';
import {
  CustomModel,
  macroCallModel,
  macroModel,
  multipleModel,
  promiseModel,
  promiseResolveModel,
} from './composite-models';
import {
  BeExchangeAnyModel,
  BeExchangeAnyMultiAllModel,
  BeExchangeAnyMultiModel,
  BeExchangeAssetModel,
  BeExchangeSpecialAssetModel,
  ToExchangeAnyModel,
  ToExchangeAnyMultiAllModel,
  ToExchangeAnyMultiModel,
  ToExchangeAssetModel,
  ToExchangeSpecialAssetModel,
} from './exchange-models';
import {
  GiftAnyModel,
  GiftAssetModel,
  GrabAnyModel,
  GrabAssetModel,
  SignForAssetModel,
  TrustAssetModel,
} from './gift-models';
import {
  DestroyCertificateModel,
  DestroyEntityModel,
  IssueCertificateModel,
  IssueEntityFactoryModel,
  IssueEntityMultiV1Model,
  IssueEntityV1Model,
  LocationNameInfo,
  SetLnsManagerModel,
  SetLnsRecordValueModel,
} from './holding-models';
import type { TransactionModelRegistry } from './transaction-models';

/**
 * The types of transaction, one row for each: the codes of the general, the home-chain and the Dunmore generation,
 * the name of the typed class, and its asset. A code means nothing without its generation: "AST-02" destroys an
 * asset on most chains and transfers one on the home chain. A new type takes the next free codes of its group, and
 * `null` where a generation does not have it.
 */
export const transactionTypes = {
  SIGNATURE: row(['BSE-01', 'BSE-01', 'BSE-01'], 'SignatureTransaction', { signature: SignatureModel }),
  DELEGATE: row(['BSE-02', null, 'BSE-02'], 'DelegateTransaction', {}),
  VOTE: row(['BSE-03', null, 'BSE-03'], 'VoteTransaction', { vote: VoteModel }),
  USERNAME: row(['BSE-04', null, 'BSE-04'], 'UsernameTransaction', { username: UsernameModel }),
  ACCEPT_VOTE: row(['BSE-05', null, 'BSE-05'], 'AcceptVoteTransaction', {}),
  REJECT_VOTE: row(['BSE-06', null, 'BSE-06'], 'RejectVoteTransaction', {}),
  DAPP: row(['WOD-00', 'WOD-00', 'WOD-00'], 'DAppTransaction', { dapp: DAppModel }),
  DAPP_PURCHASING: row(['WOD-01', 'WOD-01', 'WOD-01'], 'DAppPurchasingTransaction', {
    dappPurchasing: DAppPurchasingModel,
  }),
  REGISTER_CHAIN: row(['WOD-02', 'WOD-02', 'WOD-02'], 'RegisterChainTransaction', {
    registerChain: RegisterChainModel,
  }),
  MARK: row(['EXT-00', 'EXT-00', 'EXT-00'], 'MarkTransaction', { mark: MarkModel }),
  ISSUE_ASSET: row(['AST-00', 'AST-00', 'AST-00'], 'IssueAssetTransaction', { issueAsset: IssueAssetModel }),
  INCREASE_ASSET: row([null, 'AST-01', null], 'IncreaseAssetTransaction', {
    increaseAsset: IncreaseAssetModel,
  }),
  TRANSFER_ASSET: row(['AST-01', 'AST-02', 'AST-01'], 'TransferAssetTransaction', {
    transferAsset: TransferAssetModel,
  }),
  DESTROY_ASSET: row(['AST-02', 'AST-03', 'AST-02'], 'DestroyAssetTransaction', {
    destroyAsset: DestroyAssetModel,
  }),
  GIFT_ASSET: row(['AST-03', 'AST-04', 'AST-03'], 'GiftAssetTransaction', { giftAsset: GiftAssetModel }),
  GRAB_ASSET: row(['AST-04', 'AST-05', 'AST-04'], 'GrabAssetTransaction', { grabAsset: GrabAssetModel }),
  TRUST_ASSET: row(['AST-05', 'AST-06', 'AST-05'], 'TrustAssetTransaction', { trustAsset: TrustAssetModel }),
  SIGN_FOR_ASSET: row(['AST-06', 'AST-07', 'AST-06'], 'SignForAssetTransaction', {
    signForAsset: SignForAssetModel,
  }),
  EMIGRATE_ASSET: row(['AST-07', 'AST-08', 'AST-07'], 'EmigrateAssetTransaction', {
    emigrateAsset: EmigrateAssetModel,
  }),
  IMMIGRATE_ASSET: row(['AST-08', 'AST-09', 'AST-08'], 'ImmigrateAssetTransaction', {
    immigrateAsset: ImmigrateAssetModel,
  }),
  TO_EXCHANGE_ASSET: row(['AST-09', 'AST-10', 'AST-09'], 'ToExchangeAssetTransaction', {
    toExchangeAsset: ToExchangeAssetModel,
  }),
  BE_EXCHANGE_ASSET: row(['AST-10', 'AST-11', 'AST-10'], 'BeExchangeAssetTransaction', {
    beExchangeAsset: BeExchangeAssetModel,
  }),
  TO_EXCHANGE_SPECIAL_ASSET: row(['AST-11', null, 'AST-11'], 'ToExchangeSpecialAssetTransaction', {
    toExchangeSpecialAsset: ToExchangeSpecialAssetModel,
  }),
  BE_EXCHANGE_SPECIAL_ASSET: row(['AST-12', null, 'AST-12'], 'BeExchangeSpecialAssetTransaction', {
    beExchangeSpecialAsset: BeExchangeSpecialAssetModel,
  }),
  STAKE_ASSET: row([null, 'AST-12', null], 'StakeAssetTransaction', { stakeAsset: StakeAssetModel }),
  UNSTAKE_ASSET: row([null, 'AST-13', null], 'UnstakeAssetTransaction', { unstakeAsset: UnstakeAssetModel }),
  LOCATION_NAME: row(['LNS-00', 'LNS-00', 'LNS-00'], 'LocationNameTransaction', {
    locationName: LocationNameInfo,
  }),
  SET_LNS_RECORD_VALUE: row(['LNS-01', 'LNS-01', 'LNS-01'], 'SetLnsRecordValueTransaction', {
    lnsRecordValue: SetLnsRecordValueModel,
  }),
  SET_LNS_MANAGER: row(['LNS-02', 'LNS-02', 'LNS-02'], 'SetLnsManagerTransaction', {
    lnsManager: SetLnsManagerModel,
  }),
  ISSUE_ENTITY_FACTORY: row(['ETY-00', 'ETY-00', 'ETY-00'], 'IssueEntityFactoryTransaction', {
    issueEntityFactory: IssueEntityFactoryModel,
  }),
  ISSUE_ENTITY_FACTORY_V1: row(['ETY-03', 'ETY-01', 'ETY-03'], 'IssueEntityFactoryTransactionV1', {
    issueEntityFactory: IssueEntityFactoryModel,
  }),
  ISSUE_ENTITY: row(['ETY-01', 'ETY-02', 'ETY-01'], 'IssueEntityTransactionV1', {
    issueEntity: IssueEntityV1Model,
  }),
  DESTROY_ENTITY: row(['ETY-02', 'ETY-03', 'ETY-02'], 'DestroyEntityTransaction', {
    destroyEntity: DestroyEntityModel,
  }),
  ISSUE_ENTITY_MULTI: row(['ETY-04', 'ETY-04', 'ETY-04'], 'IssueEntityMultiTransactionV1', {
    issueEntityMulti: IssueEntityMultiV1Model,
  }),
  TRANSFER_ANY: row(['AST-13', 'ANY-00', 'AST-13'], 'TransferAnyTransaction', {
    transferAny: TransferAnyModel,
  }),
  GIFT_ANY: row(['AST-14', 'ANY-01', 'AST-14'], 'GiftAnyTransaction', { giftAny: GiftAnyModel }),
  GRAB_ANY: row(['AST-15', 'ANY-02', 'AST-15'], 'GrabAnyTransaction', { grabAny: GrabAnyModel }),
  TO_EXCHANGE_ANY: row(['ECA-00', 'ANY-03', 'ECA-00'], 'ToExchangeAnyTransaction', {
    toExchangeAny: ToExchangeAnyModel,
  }),
  BE_EXCHANGE_ANY: row(['ECA-01', 'ANY-04', 'ECA-01'], 'BeExchangeAnyTransaction', {
    beExchangeAny: BeExchangeAnyModel,
  }),
  TO_EXCHANGE_ANY_MULTI: row(['ECA-02', 'ANY-05', 'ECA-02'], 'ToExchangeAnyMultiTransaction', {
    toExchangeAnyMulti: ToExchangeAnyMultiModel,
  }),
  BE_EXCHANGE_ANY_MULTI: row(['ECA-03', 'ANY-06', 'ECA-03'], 'BeExchangeAnyMultiTransaction', {
    beExchangeAnyMulti: BeExchangeAnyMultiModel,
  }),
  TO_EXCHANGE_ANY_MULTI_ALL: row(['ECA-04', 'ANY-07', null], 'ToExchangeAnyMultiAllTransaction', {
    toExchangeAnyMultiAll: ToExchangeAnyMultiAllModel,
  }),
  BE_EXCHANGE_ANY_MULTI_ALL: row(['ECA-05', 'ANY-08', null], 'BeExchangeAnyMultiAllTransaction', {
    beExchangeAnyMultiAll: BeExchangeAnyMultiAllModel,
  }),
  ISSUE_CERTIFICATE: row(['CRT-00', 'CRT-00', null], 'IssueCertificateTransaction', {
    issueCertificate: IssueCertificateModel,
  }),
  DESTROY_CERTIFICATE: row(['CRT-01', 'CRT-01', null], 'DestroyCertificateTransaction', {
    destroyCertificate: DestroyCertificateModel,
  }),
  CUSTOM: row(['CUS-00', null, 'CUS-00'], 'CustomTransaction', { custom: CustomModel }),
  MULTIPLE: row(['MTP-00', 'MTP-00', null], 'MultipleTransaction', { multiple: multipleModel }),
  PROMISE: row(['PMS-00', 'PMS-00', null], 'PromiseTransaction', { promise: promiseModel }),
  PROMISE_RESOLVE: row(['PMS-01', 'PMS-01', null], 'PromiseResolveTransaction', {
    resolve: promiseResolveModel,
  }),
  MACRO: row(['MAC-00', 'MAC-00', null], 'MacroTransaction', { macro: macroModel }),
  MACRO_CALL: row(['MAC-01', 'MAC-01', null], 'MacroCallTransaction', { call: macroCallModel }),
};

/**
 * Derived from the table, so a new row extends this union by itself. It has only the table's own
 * spellings; `TransactionKey` adds those of Dunmore.
 */
export type TransactionTypeKey = keyof typeof transactionTypes;

/**
 * One row of the table. The parameter keeps the exact asset of a row, from which `AssetOf` infers
 * the record's type: the asset of `GIFT_ASSET` has a `giftAsset` of type `GiftAssetModel`. With
 * the default parameter, as in the registry's loop, the property names are plain strings.
 */
export interface TransactionType<Asset extends AssetModels = AssetModels> {
  /**
   * Undefined where a generation lacks the type. The registry makes no class for such a row and
   * `codesOf` makes no key, so `INCREASE_ASSET` exists only on the home chain, as "AST-01". Within
   * one generation a code must not occur twice, or the later row would replace the earlier one in
   * the registry's maps from codes.
   */
  readonly codes: PerGeneration<string | undefined>;
  /**
   * The name must end in `Transaction` or `TransactionV1`, because the name of the asset's model
   * is made by replacing that ending: `IssueEntityTransactionV1` gives `IssueEntityAssetV1Model`.
   * With another ending, the asset's model would get the same name as the transaction's class.
   */
  readonly transactionName: string;
  /** The only field of the asset. Some types have none. */
  readonly asset: Asset;
}

/**
 * The type permits several entries, but a row must have one at most. The registry gives every
 * entry the field number 1, and `Transaction.record` reads only the first value.
 */
type AssetModels = Readonly<Record<string, RecordModel>>;

/**
 * The model of a type's record. Records that contain transactions have a function that makes the model of each
 * generation.
 */
export type RecordModel<M extends MessageModel = MessageModel> =
  ModelClass<M> | ((models: TransactionModelRegistry, generation: Generation) => ModelClass<M>);

/**
 * Builds a row from codes in the fixed order general, home chain, Dunmore. The compiler can't
 * notice swapped codes, since all three have the same type. `Asset` is inferred from the argument,
 * which keeps the property name and model class of each row in the type of the table. This must
 * stay a function declaration: the table above calls it while the module loads, when a `const`
 * down here would not be initialized yet.
 */
function row<Asset extends AssetModels>(
  [general, homeChain, dunmore]: readonly [string | null, string | null, string | null],
  transactionName: string,
  asset: Asset,
): TransactionType<Asset> {
  // Turns the `null` that marks a gap in the table into `undefined`, as `TransactionType` declares
  // it. For `STAKE_ASSET`, `[null, 'AST-12', null]` becomes a `homeChain` of "AST-12" and two
  // undefined codes.
  const codes = {
    general: general ?? undefined,
    homeChain: homeChain ?? undefined,
    dunmore: dunmore ?? undefined,
  };
  return { codes, transactionName, asset };
}

/** The keys of all generations. Dunmore misspells "DESTROY" as "DESTORY". */
export type TransactionKey = TransactionTypeKey | 'DESTORY_ASSET' | 'DESTORY_ENTITY';

/**
 * From the key of a type to its code, for each generation. It is computed as the module loads, so
 * it has to stand below `transactionTypes`. The same key can give different codes:
 * `TRANSFER_ASSET` is "AST-01" in `general` and "AST-02" in `homeChain`.
 */
export const TransactionTypeCode: PerGeneration<Readonly<Record<string, string>>> = {
  general: codesOf('general'),
  homeChain: codesOf('homeChain'),
  dunmore: codesOf('dunmore'),
};

/**
 * Collects the codes of one generation under the keys as that generation spells them. A lookup by
 * key must therefore use the generation's own spelling, while the rows of the table keep the
 * common one.
 */
function codesOf(generation: GenerationName): Record<string, string> {
  const entries = Object.entries(transactionTypes).flatMap(([key, { codes }]) => {
    const code = codes[generation];
    // `flatMap` removes one level of arrays, so the outer brackets keep the key and code together
    // as a pair, and the empty array drops a type without a code. For `homeChain`, `DELEGATE` adds
    // nothing and `GIFT_ASSET` adds one pair with "AST-04".
    return code ? [[spelled(key, generation), code]] : [];
  });
  // The pairs are inferred as arrays of strings, not as tuples, so `Object.fromEntries` returns
  // `any` here and the assertion restores a useful type.
  return Object.fromEntries(entries) as Record<string, string>;
}
