import type { Movement } from '../node/bookings';
import { Refusal } from '../routes';
import type { Row, Store } from '../store';
import type { Block, ChainLedger } from './chain';

/** An accepted transaction, with what the histories show of it. */
export interface Entry {
  readonly id: string;
  readonly sender: string;
  readonly recipient: string;
  /** The asset in whose history the transaction is listed. */
  readonly asset: string;
  readonly movements: readonly Movement[];
  /** Further data for the chain's own API. */
  readonly record: object;
}

export interface StoredEntry<R> extends Pick<Entry, 'id' | 'sender' | 'recipient' | 'asset'> {
  /** A running number of all entries, in the order in which they were accepted. */
  readonly n: number;
  readonly accepted: number;
  /** Null until the transaction is in a block. */
  readonly height: number | null;
  readonly record: R;
}

/** Which transactions a history shows. */
export interface HistoryFilter {
  /** The sender or the recipient. */
  readonly address: string;
  readonly asset: string;
  /** The `n` of an entry. The history shows only transactions that were accepted before that entry. */
  readonly before?: number;
}

const conditions: Readonly<Record<keyof HistoryFilter, string>> = {
  address: '(sender = :address OR recipient = :address)',
  asset: 'asset = :asset',
  before: 'n < :before',
};

/**
 * The balances and transactions of an outside chain. An accepted transaction reduces its sender's balance at once, so
 * that nobody pays twice with the same coins, but reaches the recipient with its block. Only gifts from the bank arrive
 * at once.
 */
export class OutsideLedger<R extends object = object> implements ChainLedger {
  constructor(
    readonly chain: string,
    private readonly store: Store,
    /** The address that owns the whole supply at first, pays the faucet's gifts and earns the fees. */
    readonly bank: string,
  ) {}

  /** Makes the first block of a new chain, and gives these assets to the bank. Does nothing if the chain has begun. */
  begin(time: number, assets: readonly { asset: string; amount: bigint }[]): void {
    if (this.findBlock(1)) return;
    this.store.atomically(() => {
      this.addBlock({ height: 1, time });
      for (const holding of assets) this.move({ ...holding, address: this.bank });
    });
  }

  get lastBlock(): Block {
    const sql = 'SELECT height, time FROM block WHERE chain = ? ORDER BY height DESC LIMIT 1';
    return this.store.get<Block>(sql, this.chain)!;
  }

  findBlock(height: number): Block | undefined {
    return this.store.get<Block>(
      'SELECT height, time FROM block WHERE chain = ? AND height = ?',
      this.chain,
      height,
    );
  }

  balance(address: string, asset: string): bigint {
    const sql = 'SELECT amount FROM balance WHERE chain = ? AND address = ? AND asset = ?';
    return BigInt(this.store.get<{ amount: string }>(sql, this.chain, address, asset)?.amount ?? 0);
  }

  holdings(address: string): { asset: string; amount: string }[] {
    return this.store.all(
      'SELECT asset, amount FROM balance WHERE chain = ? AND address = ?',
      this.chain,
      address,
    );
  }

  /**
   * Accepts a transaction for the next block. If it throws, nothing has changed.
   * @param settle makes further changes of the chain's state, in the same database transaction
   * @param replaced a waiting transaction that this one cancels
   */
  accept(
    { movements, record, ...entry }: Entry,
    time: number,
    settle?: () => void,
    replaced?: StoredEntry<R>,
  ): void {
    this.store.atomically(() => {
      if (replaced) this.cancel(replaced);
      const credits: Movement[] = [];
      for (const movement of summed(movements)) {
        if (movement.amount < 0n || entry.sender === this.bank) this.move(movement);
        else credits.push(movement);
      }
      settle?.();
      this.store.run(
        `INSERT INTO entry (chain, id, sender, recipient, asset, accepted, credits, record)
          VALUES (:chain, :id, :sender, :recipient, :asset, :time, :credits, :record)`,
        {
          ...entry,
          chain: this.chain,
          time,
          credits: JSON.stringify(credits.map((credit) => ({ ...credit, amount: String(credit.amount) }))),
          record: JSON.stringify(record),
        },
      );
    });
  }

  /** Cancels a waiting transaction. Its sender gets back what others would have received. */
  private cancel({ n, sender }: StoredEntry<R>): void {
    const { credits } = this.waiting().find((entry) => entry.n === n)!;
    for (const { asset, amount } of credits) this.move({ address: sender, asset, amount: BigInt(amount) });
    this.store.run('DELETE FROM entry WHERE n = ?', n);
  }

  readonly heldBack = new Set<string>();

  /** Makes the next block from all waiting transactions that are not held back. */
  forge(time: number): void {
    this.store.atomically(() => {
      const height = this.lastBlock.height + 1;
      this.addBlock({ height, time });
      for (const { n, sender, credits } of this.waiting()) {
        if (this.heldBack.has(sender)) continue;
        for (const { address, asset, amount } of credits)
          this.move({ address, asset, amount: BigInt(amount) });
        this.store.run('UPDATE entry SET height = ? WHERE n = ?', height, n);
      }
    });
  }

  /**
   * Whether the transaction waits for a block: then a repeated broadcast has nothing to do. Throws if a block has the
   * transaction.
   */
  waits(id: string): boolean {
    const entry = this.find(id);
    if (entry?.height) throw new Refusal(`Transaction with signature ${id} in blockChain already exist`);
    return entry !== undefined;
  }

  /** How many transactions the chain has, waiting ones included. Cancelled ones do not count. */
  get size(): number {
    return this.store.get<{ count: number }>(
      'SELECT COUNT(*) AS count FROM entry WHERE chain = ?',
      this.chain,
    )!.count;
  }

  /** How many transactions the address has sent. On EVM chains, this is the next nonce. */
  countSentBy(sender: string): number {
    const sql = 'SELECT COUNT(*) AS count FROM entry WHERE chain = ? AND sender = ?';
    return this.store.get<{ count: number }>(sql, this.chain, sender)!.count;
  }

  find(id: string): StoredEntry<R> | undefined {
    const row = this.store.get('SELECT * FROM entry WHERE chain = ? AND id = ?', this.chain, id);
    return row && stored(row);
  }

  /** Transactions in blocks, the last accepted first. */
  history(filter: HistoryFilter, pageSize: number, page = 1): StoredEntry<R>[] {
    const given = Object.entries(filter).filter(([, value]) => value !== undefined && value !== '');
    const where = given.map(([name]) => ` AND ${conditions[name as keyof HistoryFilter]}`).join('');
    const sql = `SELECT * FROM entry WHERE chain = :chain AND height IS NOT NULL${where}
      ORDER BY n DESC LIMIT :pageSize OFFSET :skipped`;
    const values = {
      ...Object.fromEntries(given),
      chain: this.chain,
      pageSize,
      skipped: (page - 1) * pageSize,
    };
    return this.store.all(sql, values).map((row) => stored<R>(row));
  }

  /** Transactions of the address that wait for a block, the latest first. */
  pending(sender: string): StoredEntry<R>[] {
    const sql = 'SELECT * FROM entry WHERE chain = ? AND height IS NULL AND sender = ? ORDER BY n DESC';
    return this.store.all(sql, this.chain, sender).map((row) => stored<R>(row));
  }

  /** Transactions of the address that failed in their blocks, the latest first. */
  failed(sender: string): StoredEntry<R>[] {
    const sql = `SELECT * FROM entry WHERE chain = ? AND sender = ? AND height IS NOT NULL
      AND record ->> '$.hasFailed' ORDER BY n DESC`;
    return this.store.all(sql, this.chain, sender).map((row) => stored(row));
  }

  /** Further stored data of the chain, under a key of the caller's choice. */
  fact<T>(key: string): T | undefined {
    return this.store.fact(this.chain, key);
  }

  setFact(key: string, value: object): void {
    this.store.setFact(this.chain, key, value);
  }

  /** The whole supply of an asset: in accounts, and in transactions that wait for a block. */
  total(asset: string): bigint {
    const held = this.store.all<Credit>(
      'SELECT * FROM balance WHERE chain = ? AND asset = ?',
      this.chain,
      asset,
    );
    const coming = this.waiting().flatMap(({ credits }) =>
      credits.filter((credit) => credit.asset === asset),
    );
    return [...held, ...coming].reduce((sum, { amount }) => sum + BigInt(amount), 0n);
  }

  private waiting(): { n: number; sender: string; credits: Credit[] }[] {
    const sql = 'SELECT n, sender, credits FROM entry WHERE chain = ? AND height IS NULL ORDER BY n';
    return this.store
      .all<{ n: number; sender: string; credits: string }>(sql, this.chain)
      .map((entry) => ({ ...entry, credits: JSON.parse(entry.credits) }));
  }

  private move({ address, asset, amount }: Movement): void {
    const before = this.balance(address, asset);
    if (before + amount < 0n) {
      throw new Refusal(`Asset not enough, reason ${address} holds ${before} ${asset} and spends ${-amount}`);
    }
    this.store.run(
      'INSERT OR REPLACE INTO balance VALUES (?, ?, ?, ?)',
      this.chain,
      address,
      asset,
      String(before + amount),
    );
  }

  private addBlock({ height, time }: Block): void {
    this.store.run('INSERT INTO block VALUES (?, ?, ?)', this.chain, height, time);
  }
}

/** Adds up the movements of each balance, so that a balance has to cover only their sum. */
function summed(movements: readonly Movement[]): Movement[] {
  const sums = new Map<string, Movement>();
  for (const { address, asset, amount } of movements) {
    const key = `${address} ${asset}`;
    sums.set(key, { address, asset, amount: amount + (sums.get(key)?.amount ?? 0n) });
  }
  return [...sums.values()];
}

interface Credit {
  readonly address: string;
  readonly asset: string;
  readonly amount: string;
}

function stored<R>(row: Row): StoredEntry<R> {
  return { ...row, record: JSON.parse(row['record'] as string) } as StoredEntry<R>;
}
