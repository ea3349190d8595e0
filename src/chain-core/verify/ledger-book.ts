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

/** The host's lookups by id, and whether they also take the height. */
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

/** The host's tests for possessions, with the lookup of each kind's records. */
const possessionTests = {
  isDAppPossessor: 'getDApp',
  isLnsPossessorOrManager: 'getLocationName',
  isLocationNamePossessor: 'getLocationName',
  isEntityFactoryPossessor: 'getEntityFactory',
  isEntityPossessor: 'getEntity',
  isCertApplicantOrPossessor: 'getCertificate',
} as const;
export type PossessionTest = keyof typeof possessionTests;

/** Methods that a book has in common with the host. Callers can leave out the height: the book has its own. */
type Answers = Pick<AccountGetterHelper, Lookup | PossessionTest>;

/** Reads the chain's state for a book. */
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
 * The chain's state at a height, plus the changes of the transactions under judgment. The host's records are read once
 * and never changed. A transaction inside another gets its own book on top of the outer one's: `close` makes its
 * changes visible there, and without `close` they are gone.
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

  /** Writes the changes into the book below, that of the outer transaction. */
  close(): void {
    for (const [key, change] of this.changes) this.below!.changes.set(key, change);
  }

  // Records with an id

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

  /** Yields all changes of one kind: those of this book, then those of the books below. */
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

  /** The account's balances of all assets. */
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

  /** Whether this is the first call with these ids for this book and those below. For what may happen only once. */
  isFirst(...ids: readonly string[]): boolean {
    const isKnown = this.findChange(keyOf('once', ids));
    this.change('once', ids, true);
    return !isKnown;
  }

  // Reading and changing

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

/** Puts a length before each id: strangers choose some of them, and one with a space must not look like two. */
function keyOf(kind: string, ids: readonly string[]): string {
  let key = kind;
  for (const id of ids) key += ` ${id.length} ${id}`;
  return key;
}

function numberIn(assets: AccountAssets, { magic, assetType }: AssetId): bigint {
  const types = Object.hasOwn(assets, magic) ? assets[magic] : {};
  return Object.hasOwn(types, assetType) ? types[assetType].assetNumber : 0n;
}
