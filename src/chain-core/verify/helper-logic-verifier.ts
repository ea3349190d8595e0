import type {
  AccountAssets,
  AccountGetterHelper,
  AccountInfo,
  Found,
  FrozenAsset,
} from '#chain-core/host/host-modules';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { ensure } from '#chain-core/model/errors/refusals';
import {
  TransactionErrorId,
  type TransactionErrorIdName,
} from '#chain-core/model/errors/transaction-error-ids';
import { FROZEN_STATES, STATUS } from '#chain-core/model/statuses';
import { Inject, Injectable } from '#toolkit/module-store';
import type { Lookup, PossessionTest } from './ledger-book';

/** The source that the checks read: the host, or a `LedgerBook` with changes on top of it. */
export type ChainReader = Pick<
  AccountGetterHelper,
  Lookup | PossessionTest | 'getAccountInfo' | 'isPossessFrozenAssetExceptMain'
>;

const possessions = [
  'isDAppPossessor',
  'isLnsPossessorOrManager',
  'isEntityFactoryPossessor',
  'isEntityPossessor',
  'isCertApplicantOrPossessor',
] as const;
export type Possession = (typeof possessions)[number];

type Config = Pick<ChainConfig, 'magic' | 'assetType'>;

/** The lookups of assets, holdings and factories, by the name of their id in refusals. */
const existing = {
  assetType: { lookup: 'getAsset', missing: 'NOT_EXIST', errorId: undefined },
  dappid: { lookup: 'getDApp', missing: 'DAPPID_IS_NOT_EXIST', errorId: 'DAPPID_NOT_EXIST' },
  locationName: {
    lookup: 'getLocationName',
    missing: 'LOCATION_NAME_IS_NOT_EXIST',
    errorId: 'LOCATION_NAME_NOT_EXIST',
  },
  factoryId: {
    lookup: 'getEntityFactory',
    missing: 'ENTITY_FACTORY_IS_NOT_EXIST',
    errorId: 'ENTITY_FACTORY_NOT_EXIST',
  },
  entityId: { lookup: 'getEntity', missing: 'ENTITY_IS_NOT_EXIST', errorId: 'ENTITY_NOT_EXIST' },
  certificateId: {
    lookup: 'getCertificate',
    missing: 'CERTIFICATE_IS_NOT_EXIST',
    errorId: 'CERTIFICATE_NOT_EXIST',
  },
} as const satisfies Record<
  string,
  { lookup: Lookup; missing: ErrorKey; errorId: TransactionErrorIdName | undefined }
>;

type Kind = keyof typeof existing;
type Existing<K extends Kind> = NonNullable<
  Awaited<ReturnType<AccountGetterHelper[(typeof existing)[K]['lookup']]>>
>;

/**
 * Checks against the chain's state that many types share. Most of those called `is…` return no boolean: they throw.
 * They read from the host, unless the caller passes another `reader`.
 */
@Injectable('helperLogicVerifier', { dependencies: ['config'] })
export class HelperLogicVerifier {
  @Inject('accountGetterHelper', { dynamics: true }) readonly accountGetterHelper!: AccountGetterHelper;

  constructor(private readonly configHelper: ChainConfig) {}

  /** Copies records and lists to any depth. Instances of classes become plain records. */
  deepClone<T>(value: T): T {
    if (typeof value !== 'object') return value;
    const copy = (member: unknown) => (member === null ? null : this.deepClone(member));
    if (Array.isArray(value)) return value.map(copy) as T;
    return Object.fromEntries(Object.entries(value ?? {}).map(([key, member]) => [key, copy(member)])) as T;
  }

  // Existence: returns the record, and refuses one that is missing or comes from another chain than `chainName`

  readonly isDAppExist = this.existence('dappid');
  readonly isLocationNameExist = this.existence('locationName');
  readonly isEntityFactoryExist = this.existence('factoryId');
  readonly isEntityExist = this.existence('entityId');
  readonly isCertificateExist = this.existence('certificateId');

  async isAssetExist(chainName: string, magic: string, assetType: string, reader?: ChainReader) {
    return this.existence('assetType')(chainName, magic, assetType, 0, reader);
  }

  private existence<K extends Kind>(kind: K) {
    const { lookup, missing, errorId } = existing[kind];
    return async (
      chainName: string,
      magic: string,
      id: string,
      height: number,
      reader: ChainReader = this.accountGetterHelper,
    ): Promise<Existing<K>> => {
      const record = await (reader[lookup](magic, id, height) as Found<Existing<K>>);
      if (!record) {
        const asset = { prop: `asset with magic ${magic} assetType ${id}`, target: 'blockChain' };
        const ids = TransactionErrorId[this.configHelper.generation.name];
        ensure(false, missing, errorId ? { [kind]: id, errorId: ids[errorId] } : asset);
      }
      const { sourceChainName } = record as { sourceChainName: string };
      ensure(sourceChainName === chainName, 'NOT_MATCH', {
        to_compare_prop: `sourceChainName ${sourceChainName}`,
        be_compare_prop: `sourceChainName ${chainName}`,
        to_target: `blockChain magic ${magic} ${kind} ${id}`,
        be_target: `transaction magic ${magic} ${kind} ${id}`,
      });
      return record;
    };
  }

  async getFrozenAssetForce(
    frozenAddress: string,
    signature: string,
    assetType: string,
    reader: Pick<AccountGetterHelper, 'getFrozenAsset'> = this.accountGetterHelper,
  ): Promise<FrozenAsset> {
    const frozen = await reader.getFrozenAsset(frozenAddress, signature, assetType);
    ensure(frozen, 'FROZEN_ASSET_NOT_EXIST_OR_EXPIRED', { frozenAddress, signature, assetType });
    return frozen;
  }

  // Accounts

  /** @param accounts known records by address. This account's record is added to them, for later calls. */
  async getAccountForce(
    accounts: Record<string, AccountInfo>,
    address: string,
    height: number,
    reader: Pick<AccountGetterHelper, 'getAccountInfo'> = this.accountGetterHelper,
  ): Promise<AccountInfo> {
    if (Object.hasOwn(accounts, address)) return accounts[address];
    const account = await reader.getAccountInfo(address, height);
    ensure(account, 'NOT_EXIST', { prop: `Account with address ${address}`, target: 'blockChain' });
    return (accounts[address] = account);
  }

  /** On the home chain, any status but `FREE` counts as frozen. */
  isFrozen({ accountStatus }: Pick<AccountInfo, 'accountStatus'>): boolean {
    return this.configHelper.generation.name === 'homeChain'
      ? accountStatus !== STATUS.FREE
      : FROZEN_STATES.includes(accountStatus);
  }

  /** Despite its name, throws if the account is frozen. An unknown account passes. */
  async isAccountFrozen(
    address: string,
    height: number,
    reader: ChainReader = this.accountGetterHelper,
  ): Promise<void> {
    const account = await reader.getAccountInfo(address, height);
    ensure(!account || !this.isFrozen(account), 'ACCOUNT_FROZEN', {
      address,
      status: account?.accountStatus,
    });
  }

  /**
   * Despite its name, throws if the account has assets of another type than the main asset: they would be lost when the
   * account is frozen. An asset of another chain passes if its type has the same name as the main asset.
   */
  async isPossessAssetExceptChainAsset(
    address: string,
    assets: AccountAssets,
    reader: ChainReader | Config = this.accountGetterHelper,
    { assetType: mainAssetType }: Config = this.configHelper,
  ): Promise<void> {
    // Hosts of the home chain pass their configuration in place of a reader.
    if ('assetType' in reader) return this.isPossessAssetExceptChainAsset(address, assets, undefined, reader);
    for (const types of Object.values(assets))
      for (const [assetType, { assetNumber }] of Object.entries(types))
        ensure(assetType === mainAssetType || assetNumber <= 0n, 'POSSESS_ASSET_EXCEPT_CHAIN_ASSET');
    const hasFrozen = await reader.isPossessFrozenAssetExceptMain(address);
    ensure(!hasFrozen, 'POSSESS_FROZEN_ASSET_EXCEPT_CHAIN_ASSET');
  }

  // Possessions: despite their names, these methods throw if the account has such a possession

  readonly isDAppPossessor = this.possession('isDAppPossessor', 'DApp id possessor');
  readonly isLnsPossessorOrManager = this.possession(
    this.configHelper.generation.name === 'general' ? 'isLnsPossessorOrManager' : 'isLocationNamePossessor',
    'Location name possessor or manager',
  );
  readonly isEntityFactoryPossessor = this.possession('isEntityFactoryPossessor', 'EntityFactory possessor');
  readonly isEntityPossessor = this.possession('isEntityPossessor', 'Entity possessor');
  readonly isCertApplicantOrPossessor = this.possession(
    'isCertApplicantOrPossessor',
    'Certificate applicant or possessor',
  );

  /**
   * Throws if the account has a possession of any kind, manages a location name, or has issued a certificate.
   * @param ignored a kind of possession that the account may have.
   */
  async isChainAssetPossessor(
    address: string,
    config?: Config,
    reader?: ChainReader,
    ignored?: Possession,
  ): Promise<void> {
    const { certificates: hasCertificates } = this.configHelper.generation;
    for (const test of possessions) {
      const isKnown = test !== 'isCertApplicantOrPossessor' || hasCertificates;
      if (isKnown && test !== ignored) await this[test](address, config, reader);
    }
  }

  private possession(test: PossessionTest, who: string) {
    return async (
      address: string,
      { magic }: Config = this.configHelper,
      reader: ChainReader = this.accountGetterHelper,
    ): Promise<void> => {
      const reason = `${who} can not initiate a frozen account transaction`;
      ensure(!(await reader[test](magic, address)), 'ACCOUNT_CAN_NOT_BE_FROZEN', { address, reason });
    };
  }
}
