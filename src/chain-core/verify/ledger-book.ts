import type {
  AccountAssets,
  AccountGetterHelper,
  AccountInfo,
  AccountInfoAndAssets,
  Found,
  FrozenAsset,
} from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import { MAX_DEPTH } from '#chain-core/transactions/types/composite-types';

/** What a host is asked for by ids, and whether it is told the height. */
const lookups = {
  getAsset: false,
  getFrozenAsset: false,
  getDApp: true,
  getLocationName: true,
  getEntityFactory: true,
  getEntity: true,
  getCertificate: true,
  getChain: false,
  getMagic: false,
  getCurrency: false,
  getAlias: false,
  getMigrateCertificate: false,
} as const;
export type Lookup = keyof typeof lookups;
export type Entry<L extends Lookup> = NonNullable<Awaited<ReturnType<AccountGetterHelper[L]>>>;

/** Whether an account possesses something of a kind. */
const possessionTests = {
  isDAppPossessor: 'getDApp',
  isLnsPossessorOrManager: 'getLocationName',
  isLocationNamePossessor: 'getLocationName',
  isEntityFactoryPossessor: 'getEntityFactory',
  isEntityPossessor: 'getEntity',
  isCertApplicantOrPossessor: 'getCertificate',
} as const;
export type PossessionTest = keyof typeof possessionTests;

/** The questions that a book answers as a host does. The height is its own. */
type Answers = Pick<AccountGetterHelper, Lookup | PossessionTest>;

/** Where a book begins. */
export interface ChainSource {
  readonly accounts: AccountGetterHelper;
  readonly mainAssetType: string;
  readAccount(address: string, height: number): Found<AccountInfoAndAssets>;
}

export interface AssetId {
  readonly magic: string;
  readonly assetType: string;
}

interface Change {
  readonly kind: Lookup | 'account' | 'balance' | 'once';
  readonly ids: readonly string[];
  readonly entry: unknown;
}

/**
 * The state of the chain at a height, with what the transactions under judgment change in it. The host's records are
 * read once and never changed. A transaction that others carry gets a book over theirs: what it changes counts for the
 * others when it passes, and is forgotten when it does not.
 */
export class LedgerBook implements Answers {
  private readonly changes = new Map<string, Change>();
  private readonly known: Map<string, unknown> = this.below?.known ?? new Map();
  private readonly depth: number = (this.below?.depth ?? 0) + 1;

  constructor(
    private readonly source: ChainSource,
    readonly height: number,
    private readonly below?: LedgerBook,
  ) {
    ensure(this.depth <= MAX_DEPTH, 'PROP_SHOULD_LTE_FIELD', {
      prop: 'depth',
      field: MAX_DEPTH,
      target: 'transactions',
    });
  }

  open(): LedgerBook {
    return new LedgerBook(this.source, this.height, this);
  }

  /** Writes the changes into the book below. */
  close(): void {
    for (const [key, change] of this.changes) this.below!.changes.set(key, change);
  }

  // What goes by an id

  async find<L extends Lookup>(lookup: L, ids: readonly string[]): Promise<Entry<L> | undefined> {
    const ask = this.source.accounts[lookup] as (...ids: unknown[]) => unknown;
    return this.read(lookup, ids, () =>
      ask.call(this.source.accounts, ...ids, ...(lookups[lookup] ? [this.height] : [])),
    );
  }

  getAsset(magic: string, assetType: string) {
    return this.find('getAsset', [magic, assetType]);
  }
  getFrozenAsset(address: string, frozenId: string, assetType: string) {
    return this.find('getFrozenAsset', [address, frozenId, assetType]);
  }
  getDApp(magic: string, dappid: string) {
    return this.find('getDApp', [magic, dappid]);
  }
  getLocationName(magic: string, name: string) {
    return this.find('getLocationName', [magic, name]);
  }
  getEntityFactory(magic: string, factoryId: string) {
    return this.find('getEntityFactory', [magic, factoryId]);
  }
  getEntity(magic: string, entityId: string) {
    return this.find('getEntity', [magic, entityId]);
  }
  getCertificate(magic: string, certificateId: string) {
    return this.find('getCertificate', [magic, certificateId]);
  }
  getChain(magic: string) {
    return this.find('getChain', [magic]);
  }
  getMagic(magic: string) {
    return this.find('getMagic', [magic]);
  }
  getCurrency(assetTypeOrChainName: string) {
    return this.find('getCurrency', [assetTypeOrChainName]);
  }
  getAlias(alias: string) {
    return this.find('getAlias', [alias]);
  }
  getMigrateCertificate(migrateCertificateId: string) {
    return this.find('getMigrateCertificate', [migrateCertificateId]);
  }

  write<L extends Lookup>(lookup: L, ids: readonly string[], entry: Entry<L>): void {
    this.change(lookup, ids, entry);
  }

  /** What the transactions have changed of a kind, with its ids. */
  *changed(kind: Change['kind']): Iterable<Change> {
    for (const change of this.changes.values()) if (change.kind === kind) yield change;
    if (this.below) yield* this.below.changed(kind);
  }

  async possesses(test: PossessionTest, magic: string, address: string): Promise<boolean> {
    for (const { entry } of this.changed(possessionTests[test])) {
      const { possessorAddress, manager, applyAddress, status } = entry as Record<string, unknown>;
      const holders = [possessorAddress, manager, test === 'isCertApplicantOrPossessor' && applyAddress];
      if (status !== 255 && holders.includes(address)) return true;
    }
    return this.source.accounts[test](magic, address);
  }

  isDAppPossessor(magic: string, address: string) {
    return this.possesses('isDAppPossessor', magic, address);
  }
  isLnsPossessorOrManager(magic: string, address: string) {
    return this.possesses('isLnsPossessorOrManager', magic, address);
  }
  isLocationNamePossessor(magic: string, address: string) {
    return this.possesses('isLocationNamePossessor', magic, address);
  }
  isEntityFactoryPossessor(magic: string, address: string) {
    return this.possesses('isEntityFactoryPossessor', magic, address);
  }
  isEntityPossessor(magic: string, address: string) {
    return this.possesses('isEntityPossessor', magic, address);
  }
  isCertApplicantOrPossessor(magic: string, address: string) {
    return this.possesses('isCertApplicantOrPossessor', magic, address);
  }

  // Accounts

  async getAccountInfo(address: string): Promise<AccountInfo | undefined> {
    const changed = this.findChange(keyOf('account', [address]));
    return (changed?.entry as AccountInfo | undefined) ?? (await this.readAccount(address))?.accountInfo;
  }

  async changeAccount(address: string, changes: Partial<AccountInfo>): Promise<void> {
    this.change('account', [address], { ...(await this.getAccountInfo(address)), address, ...changes });
  }

  /** 0 for an asset that the account does not have. */
  async balance(address: string, asset: AssetId): Promise<bigint> {
    const changed = this.findChange(keyOf('balance', [address, asset.magic, asset.assetType]));
    if (changed) return changed.entry as bigint;
    const account = await this.readAccount(address);
    return account ? numberIn(account.accountAssets, asset) : 0n;
  }

  setBalance(address: string, { magic, assetType }: AssetId, amount: bigint): void {
    this.change('balance', [address, magic, assetType], amount);
  }

  /** All that the account has, of any asset. */
  async holdings(address: string): Promise<AccountAssets> {
    const { accountAssets = {} } = (await this.readAccount(address)) ?? {};
    const ids = [...this.changed('balance')].flatMap(({ ids }) => (ids[0] === address ? [ids.slice(1)] : []));
    for (const [magic, types] of Object.entries(accountAssets))
      for (const assetType of Object.keys(types)) ids.push([magic, assetType]);

    const holdings: AccountAssets = Object.create(null);
    for (const [magic, assetType] of ids) {
      const assetNumber = await this.balance(address, { magic, assetType });
      (holdings[magic] ??= Object.create(null))[assetType] = {
        sourceChainMagic: magic,
        assetType,
        assetNumber,
      };
    }
    return holdings;
  }

  async isFrozenAsset(address: string): Promise<boolean> {
    return this.hasFrozen(address, () => true) || this.source.accounts.isFrozenAsset(address);
  }

  async isPossessFrozenAssetExceptMain(address: string): Promise<boolean> {
    const isOther = ({ assetType }: FrozenAsset) => assetType !== this.source.mainAssetType;
    return this.hasFrozen(address, isOther) || this.source.accounts.isPossessFrozenAssetExceptMain(address);
  }

  private hasFrozen(address: string, isMeant: (frozen: FrozenAsset) => boolean): boolean {
    for (const { ids, entry } of this.changed('getFrozenAsset')) {
      const frozen = entry as FrozenAsset;
      if (ids[0] === address && BigInt(frozen.amount) > 0n && isMeant(frozen)) return true;
    }
    return false;
  }

  private async readAccount(address: string): Promise<AccountInfoAndAssets | undefined> {
    return this.read('readAccount', [address], () => this.source.readAccount(address, this.height));
  }

  /** False when it was asked for the same ids before: some things may happen only once. */
  isFirst(...ids: readonly string[]): boolean {
    const isKnown = this.findChange(keyOf('once', ids));
    this.change('once', ids, true);
    return !isKnown;
  }

  // Pages

  private async read<T>(
    kind: Lookup | 'readAccount',
    ids: readonly string[],
    ask: () => unknown,
  ): Promise<T | undefined> {
    const key = keyOf(kind, ids);
    const change = this.findChange(key);
    if (change) return change.entry as T;
    if (!this.known.has(key)) this.known.set(key, await ask());
    return this.known.get(key) as T | undefined;
  }

  private findChange(key: string): Change | undefined {
    return this.changes.get(key) ?? this.below?.findChange(key);
  }

  private change(kind: Change['kind'], ids: readonly string[], entry: unknown): void {
    this.changes.set(keyOf(kind, ids), { kind, ids, entry });
  }
}

/** Strangers choose some of the ids: one that holds a separator must not look like two. */
function keyOf(kind: string, ids: readonly string[]): string {
  let key = kind;
  for (const id of ids) key += ` ${id.length} ${id}`;
  return key;
}

function numberIn(assets: AccountAssets, { magic, assetType }: AssetId): bigint {
  const types = Object.hasOwn(assets, magic) ? assets[magic] : {};
  return Object.hasOwn(types, assetType) ? types[assetType].assetNumber : 0n;
}
