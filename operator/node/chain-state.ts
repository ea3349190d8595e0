import { createHash } from 'node:crypto';
import type { Store } from '../store';
import {
  amount,
  integer,
  json,
  maybeInteger,
  maybeText,
  StateTable,
  text,
  type Change,
  type Column,
  type TableShape,
} from './state-table';

export interface Account {
  readonly address: string;
  /** Unknown until the account has sent its first transaction. */
  readonly publicKey?: string;
  /** A value of the chain core's `STATUS`, which limits what the account can send and receive. */
  readonly accountStatus: number;
  readonly secondPublicKey?: string;
  readonly username?: string;
  /** The height at which the account became a delegate. */
  readonly delegateSince?: number;
  readonly acceptsVotes: number;
  readonly producedBlocks: number;
  /** How many of its turns to forge passed without a block. Not counted on the home chain. */
  readonly missedBlocks: number;
  readonly assets: Holdings;
}

/** Balances by chain magic and asset type: "RVDEH/RVLN". */
export type Holdings = ReadonlyMap<string, bigint>;

export function assetKey(magic: string, assetType: string): string {
  return `${magic}/${assetType}`;
}

/** An amount that was taken out of an account's balance until it is claimed or expires, such as a gift or a stake. */
export interface FrozenAmount {
  readonly address: string;
  readonly frozenId: string;
  readonly assetType: string;
  readonly magic: string;
  readonly chainName: string;
  readonly amount: bigint;
  readonly minEffectiveHeight: number;
  readonly maxEffectiveHeight: number;
  readonly remainUnfrozenTimes?: number;
}

export interface Asset {
  readonly magic: string;
  readonly assetType: string;
  readonly chainName: string;
  readonly applyAddress: string;
  readonly genesisAddress: string;
  readonly issued: bigint;
  readonly destroyed: bigint;
  /** How much of `issued` was paid out so far. Not updated for the main asset where delegates make the blocks. */
  readonly circulated: bigint;
}

/** The kinds of things that an account can own besides amounts, by the names that their events use. */
export type PossessionKind = 'DApp' | 'LocationName' | 'EntityFactory' | 'Entity' | 'Certificate';

export interface PossessionRow {
  readonly kind: PossessionKind;
  readonly magic: string;
  readonly id: string;
  readonly chainName: string;
  readonly possessor: string;
  readonly applicant: string;
  readonly manager?: string;
  /** A value of the chain core's `STATUS`: free, frozen or gone. */
  readonly status: number;
  readonly frozenId?: string;
  /** The last height at which the frozen possession can be claimed. */
  readonly frozenUntil?: number;
  /** For a location name, the name above it; for an entity, its factory. */
  readonly parent?: string;
  /** Fields that only some kinds have, mostly in the form in which the host answers the chain core. */
  readonly details: Readonly<Record<string, unknown>>;
}

/** A name that can be used only once: a username, a magic, a chain's or asset's name, or a migration's id. */
export interface Claim {
  readonly kind: 'alias' | 'magic' | 'currency' | 'chain' | 'migration';
  readonly name: string;
  readonly about: object;
}

export interface Vote {
  readonly round: number;
  readonly voter: string;
  readonly delegate: string;
  readonly equity: bigint;
}

const holdings: Column<Holdings> = {
  type: 'TEXT',
  // Writes the assets in sorted order: their order in the map depends on refused transactions, which only some nodes
  // have tried.
  write(assets) {
    let written = '';
    for (const key of [...assets.keys()].sort()) written += `${written && ' '}${key} ${assets.get(key)}`;
    return written;
  },
  read(stored) {
    const assets = new Map<string, bigint>();
    if (stored === '') return assets;
    const parts = (stored as string).split(' ');
    for (let i = 0; i < parts.length; i += 2) assets.set(parts[i], BigInt(parts[i + 1]));
    return assets;
  },
};

const accounts: TableShape<Account> = {
  name: 'account',
  columns: {
    address: text,
    publicKey: maybeText,
    accountStatus: integer,
    secondPublicKey: maybeText,
    username: maybeText,
    delegateSince: maybeInteger,
    acceptsVotes: integer,
    producedBlocks: integer,
    missedBlocks: integer,
    assets: holdings,
  },
  key: ['address'],
  indexes: [['delegateSince']],
};

const frozenAmounts: TableShape<FrozenAmount> = {
  name: 'frozen',
  columns: {
    address: text,
    frozenId: text,
    assetType: text,
    magic: text,
    chainName: text,
    amount,
    minEffectiveHeight: integer,
    maxEffectiveHeight: integer,
    remainUnfrozenTimes: maybeInteger,
  },
  key: ['address', 'frozenId', 'assetType', 'magic'],
  indexes: [['maxEffectiveHeight']],
};

const assets: TableShape<Asset> = {
  name: 'asset',
  columns: {
    magic: text,
    assetType: text,
    chainName: text,
    applyAddress: text,
    genesisAddress: text,
    issued: amount,
    destroyed: amount,
    circulated: amount,
  },
  key: ['magic', 'assetType'],
  indexes: [['assetType']],
};

const possessions: TableShape<PossessionRow> = {
  name: 'possession',
  columns: {
    kind: text as Column<PossessionKind>,
    magic: text,
    id: text,
    chainName: text,
    possessor: text,
    applicant: text,
    manager: maybeText,
    status: integer,
    frozenId: maybeText,
    frozenUntil: maybeInteger,
    parent: maybeText,
    details: json(),
  },
  key: ['kind', 'magic', 'id'],
  indexes: [['possessor'], ['applicant'], ['manager'], ['parent', 'status', 'possessor'], ['frozenUntil']],
};

const claims: TableShape<Claim> = {
  name: 'claim',
  columns: { kind: text as Column<Claim['kind']>, name: text, about: json() },
  key: ['kind', 'name'],
};

const votes: TableShape<Vote> = {
  name: 'vote',
  columns: { round: integer, voter: text, delegate: text, equity: amount },
  key: ['round', 'voter', 'delegate'],
  indexes: [['delegate', 'round']],
};

/**
 * The state of a chain after the last block, and on top the changes of the block that is being applied, or of the
 * waiting transactions.
 */
export class ChainState {
  private readonly journal: Change[] = [];
  /** Balances that were copied since the last block, and so can be changed in place. */
  private copied = new WeakSet<Holdings>();
  readonly accounts = this.table(accounts);
  readonly frozen = this.table(frozenAmounts);
  readonly assets = this.table(assets);
  readonly possessions = this.table(possessions);
  readonly claims = this.table(claims);
  readonly votes = this.table(votes);
  private readonly tables = [
    this.accounts,
    this.frozen,
    this.assets,
    this.possessions,
    this.claims,
    this.votes,
  ] as const;

  constructor(
    private readonly store: Store,
    private readonly chain: string,
  ) {}

  private table<Row extends object>(shape: TableShape<Row>): StateTable<Row> {
    return new StateTable(this.store, this.chain, shape, this.journal);
  }

  account(address: string): Account {
    return this.accounts.get(address) ?? { ...NEW_ACCOUNT, address };
  }

  settledAccount(address: string): Account {
    return this.accounts.settled(address) ?? { ...NEW_ACCOUNT, address };
  }

  /**
   * Adds an amount to a balance. Throws if the balance would fall below zero. Does not copy the account's balances for
   * each change: there can be thousands, and a block can change them thousands of times.
   */
  move(address: string, asset: string, amount: bigint): void {
    const account = this.account(address);
    const before = account.assets.get(asset) ?? 0n;
    const balance = before + amount;
    if (balance < 0n) throw new RangeError(`${address} lacks ${-balance} of ${asset}`);
    let assets = account.assets as Map<string, bigint>;
    if (!this.copied.has(assets)) {
      assets = new Map(assets);
      this.copied.add(assets);
      this.accounts.put({ ...account, assets });
    }
    const set = (balance: bigint) => (balance ? assets.set(asset, balance) : assets.delete(asset));
    set(balance);
    this.journal.push(() => set(before));
  }

  /** Runs a function, and undoes its changes to the state if it throws. */
  async attempt<T>(change: () => Promise<T>): Promise<T> {
    const begin = this.journal.length;
    try {
      return await change();
    } catch (error) {
      this.revert(begin);
      throw error;
    }
  }

  /** Undoes all changes since the last block. */
  discard(): void {
    this.revert(0);
  }

  /** The number of changes since the last block, for `revert`. */
  get mark(): number {
    return this.journal.length;
  }

  /** Adds a function with which `revert` undoes a change outside the tables. */
  remember(undo: Change): void {
    this.journal.push(undo);
  }

  revert(begin: number): void {
    while (this.journal.length > begin) this.journal.pop()!();
  }

  /**
   * Stores the changes of a block, within the database transaction that also stores the block.
   * @param finalHeight the block of this height can never be undone from now on
   */
  save(height: number, finalHeight: number): void {
    for (const table of this.tables) {
      table.save(height);
      if (finalHeight > 0) table.forget(finalHeight);
    }
  }

  settle(): void {
    for (const table of this.tables) table.settle();
    this.copied = new WeakSet();
    this.journal.length = 0;
  }

  /** Undoes the last block. Throws if the block is too old: the rows from before it are no longer stored. */
  restore(height: number): void {
    // Every block changes its forger's account. Without a stored change, the block is too old.
    if (!this.accounts.hasChanged(height)) throw new RangeError(`Block ${height} is final`);
    for (const table of this.tables) table.restore(height);
  }

  clearCache(): void {
    for (const table of this.tables) table.clearCache();
  }

  /** A hash of the whole state after the last block. The same blocks give the same hash. */
  hash(): string {
    const hash = createHash('sha256');
    for (const table of this.tables) for (const value of table.values()) hash.update(`${value}\n`);
    return hash.digest('hex');
  }
}

const NEW_ACCOUNT: Omit<Account, 'address'> = {
  accountStatus: 0,
  acceptsVotes: 0,
  producedBlocks: 0,
  missedBlocks: 0,
  assets: new Map(),
};
