import { hexToBytes } from '@noble/hashes/utils.js';
import type { SQLInputValue } from 'node:sqlite';
import type { BlockCore } from '#chain-core/blocks/block-core';
import { setPayload } from '#chain-core/blocks/payload';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { transactionModels } from '#chain-core/model/transactions/transaction-models';
import type { HeightRange } from '#chain-core/transactions/transaction-helper';
import type { Store } from '../store';

const SCHEMA = [
  `CREATE TABLE IF NOT EXISTS node_block (chain TEXT, height INTEGER, signature BLOB, generator BLOB, bytes BLOB,
    storedAt INTEGER, PRIMARY KEY (chain, height))`,
  'CREATE INDEX IF NOT EXISTS node_block_by_signature ON node_block (chain, signature)',
  `CREATE TABLE IF NOT EXISTS node_transaction (chain TEXT, height INTEGER, place INTEGER, type TEXT, sender TEXT,
    recipient TEXT, storageKey TEXT, storageValue TEXT, bytes BLOB, PRIMARY KEY (chain, height, place))`,
  'CREATE INDEX IF NOT EXISTS node_transaction_by_sender ON node_transaction (chain, sender, height, place)',
  'CREATE INDEX IF NOT EXISTS node_transaction_by_recipient ON node_transaction (chain, recipient, height, place)',
  `CREATE TABLE IF NOT EXISTS node_applied (chain TEXT, signature BLOB, height INTEGER, place INTEGER, type TEXT,
    sender TEXT, about TEXT, PRIMARY KEY (chain, signature, height)) WITHOUT ROWID`,
  'CREATE INDEX IF NOT EXISTS node_applied_by_height ON node_applied (chain, height)',
  'CREATE INDEX IF NOT EXISTS node_applied_about ON node_applied (chain, about, sender) WHERE about IS NOT NULL',
];

/**
 * The subject by which a transaction can be looked up: another transaction that it responds to, or the name or id that
 * it is about. Assets are no such subject, because too many transactions are about the same asset. Transfers, gifts and
 * offers have no subject at all, not even if they are about a holding.
 */
export function subjectOf({ storage }: Transaction): string | undefined {
  return storage?.key === 'assetType' ? undefined : storage?.value;
}

export interface RecordConditions {
  readonly minHeight?: number;
  readonly maxHeight?: number;
  readonly type?: string;
  readonly sender?: string;
  readonly recipient?: string;
  /** The sender or the recipient. */
  readonly address?: string;
  readonly storageValue?: string;
}

export interface SearchOptions {
  readonly isReversed?: boolean;
  readonly offset?: number;
  readonly limit?: number;
}

const RECENT_BLOCKS = 8;

/** The blocks of a chain. Each transaction has a row of its own, and can be read without the rest of its block. */
export class BlockStore {
  private readonly TransactionInBlock = transactionModels(this.config.generation.name).TransactionInBlock;

  private knownHeight?: number;

  /** A cache, because the last blocks are read again and again. Holds only a few, because blocks can be large. */
  private readonly recent = new Map<number, BlockModel>();

  constructor(
    private readonly store: Store,
    private readonly config: ChainConfig,
    private readonly core: BlockCore,
  ) {
    for (const sql of SCHEMA) store.run(sql);
  }

  /** @param applied all transactions that took effect, carried ones included, by their ids and in their order. */
  save(block: BlockModel, applied: Iterable<[id: string, transaction: Transaction]>): void {
    const { height, transactions } = block;
    const { magic } = this.config;
    this.knownHeight = undefined;
    const insertTransaction = this.store.prepare(
      'INSERT INTO node_transaction VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)',
    );
    const insertApplied = this.store.prepare('INSERT INTO node_applied VALUES (?, ?, ?, ?, ?, ?, ?)');
    this.store.run(
      'INSERT INTO node_block VALUES (?, ?, ?, ?, ?, ?)',
      magic,
      height,
      block.signatureBuffer,
      block.generatorPublicKeyBuffer,
      block.getBytes(false, false, true),
      Date.now(),
    );
    const encoded = block.transactionBufferList;
    const places = new Map<string, number>();
    for (const [place, record] of transactions.entries()) {
      const { transaction } = record;
      const { type, senderId, recipientId = null, storage } = transaction;
      insertTransaction.run(
        magic,
        height,
        place,
        type,
        senderId,
        recipientId,
        storage?.key ?? null,
        storage?.value ?? null,
        encoded[place],
      );
      places.set(transaction.signature, place);
    }
    let place = 0;
    for (const [id, transaction] of applied) {
      const { signature, type, senderId } = transaction;
      place = places.get(signature) ?? place;
      const about = subjectOf(transaction) ?? null;
      insertApplied.run(magic, hexToBytes(id), height, place, type, senderId, about);
    }
  }

  remove(height: number): void {
    this.knownHeight = undefined;
    this.recent.delete(height);
    for (const table of ['node_block', 'node_transaction', 'node_applied INDEXED BY node_applied_by_height'])
      this.store.run(`DELETE FROM ${table} WHERE chain = ? AND height = ?`, this.config.magic, height);
  }

  // Blocks

  /** The height of the last block. Cached only until the next change, because that change may be undone. */
  get height(): number {
    const sql = 'SELECT max(height) AS height FROM node_block WHERE chain = ?';
    return (this.knownHeight ??=
      this.store.get<{ height: number | null }>(sql, this.config.magic)?.height ?? 0);
  }

  /** The last block. It always exists, because every node stores the chain's first block when it starts. */
  get last(): BlockModel {
    return this.byHeight(this.height)!;
  }

  byHeight(height: number): BlockModel | undefined {
    const known = this.recent.get(height);
    if (known) return known;
    const block = this.read(height);
    if (!block) return undefined;
    this.recent.set(height, block);
    if (this.recent.size > RECENT_BLOCKS) this.recent.delete(this.recent.keys().next().value!);
    return block;
  }

  private read(height: number): BlockModel | undefined {
    const bytes = this.column<Uint8Array>('bytes', height);
    if (!bytes) return undefined;
    const block = this.core.parseBytesToSomeBlock(bytes, height);
    const sql = 'SELECT bytes FROM node_transaction WHERE chain = ? AND height = ? ORDER BY place';
    const transactions = this.store.all<{ bytes: Uint8Array }>(sql, this.config.magic, height);
    setPayload(
      block,
      transactions.map(({ bytes }) => bytes),
    );
    return block;
  }

  heightOf(signature: string): number | undefined {
    const sql = 'SELECT height FROM node_block WHERE chain = ? AND signature = ?';
    return this.store.get<{ height: number }>(sql, this.config.magic, hexToBytes(signature))?.height;
  }

  column<T extends SQLInputValue>(
    name: 'signature' | 'generator' | 'bytes' | 'storedAt',
    height: number,
  ): T | undefined {
    const sql = `SELECT ${name} AS value FROM node_block WHERE chain = ? AND height = ?`;
    return this.store.get<{ value: T }>(sql, this.config.magic, height)?.value;
  }

  // Transactions

  /** Finds the transaction with this signature, or the one with which it took effect. `record` reads it. */
  transaction(
    signature: string,
    { start, end }: HeightRange,
  ): { readonly height: number; record(): TransactionInBlock } | undefined {
    const sql = `SELECT height, place FROM node_applied
      WHERE chain = ? AND signature = ? AND height BETWEEN ? AND ? ORDER BY height DESC LIMIT 1`;
    const found = this.store.get<{ height: number; place: number }>(
      sql,
      this.config.magic,
      hexToBytes(signature),
      start,
      end,
    );
    if (!found) return undefined;
    const { height, place } = found;
    return { height, record: () => this.records(height, place, 1)[0] };
  }

  /** Transactions of one block, in their order. @param from the place of the first in the block, counted from 0. */
  records(height: number, from: number, count: number): TransactionInBlock[] {
    const sql = `SELECT bytes FROM node_transaction WHERE chain = ? AND height = ? AND place >= ?
      ORDER BY place LIMIT ?`;
    const rows = this.store.all<{ bytes: Uint8Array }>(sql, this.config.magic, height, from, count);
    return rows.map(({ bytes }) => this.TransactionInBlock.decode(bytes));
  }

  /**
   * Finds transactions one by one, the oldest first, or with `isReversed` the latest. Missing conditions do not count.
   */
  *search(
    { minHeight = 0, maxHeight = Number.MAX_SAFE_INTEGER, address, ...columns }: RecordConditions,
    { isReversed = false, offset = 0, limit = -1 }: SearchOptions = {},
  ): Generator<{ record: TransactionInBlock; height: number }> {
    const direction = isReversed ? 'DESC' : 'ASC';
    const order = `ORDER BY height ${direction}, place ${direction}`;
    const given = Object.entries(columns).filter(([, value]) => value);
    const select = (side?: 'sender' | 'recipient') => `SELECT height, place, bytes FROM node_transaction
      WHERE chain = :chain AND height BETWEEN :minHeight AND :maxHeight
      ${given.map(([name]) => `AND ${name} = :${name}`).join(' ')} ${side ? `AND ${side} = :address` : ''}
      ${order} LIMIT :most`;
    // Searches senders and recipients apart, because each column has its index. A search with OR would read the whole
    // chain.
    const found = address
      ? `SELECT * FROM (${select('sender')}) UNION SELECT * FROM (${select('recipient')})`
      : `SELECT * FROM (${select()})`;
    const values: Record<string, SQLInputValue> = {
      ...Object.fromEntries(given),
      chain: this.config.magic,
      minHeight,
      maxHeight,
      most: limit < 0 ? limit : offset + limit,
      limit,
      offset,
    };
    if (address) values['address'] = address;
    const statement = this.store.prepare(`${found} ${order} LIMIT :limit OFFSET :offset`);
    for (const row of statement.iterate(values)) {
      const record = this.TransactionInBlock.decode(row['bytes'] as Uint8Array);
      yield { record, height: row['height'] as number };
    }
  }

  /** How many transactions the chain's blocks have. */
  get size(): number {
    const sql = 'SELECT count(*) AS count FROM node_transaction WHERE chain = ?';
    return this.store.get<{ count: number }>(sql, this.config.magic)!.count;
  }

  countSignatures(signatures: readonly string[], { start, end }: HeightRange): number {
    const sql = `SELECT count(*) AS count FROM node_applied
      WHERE chain = ? AND signature = ? AND height BETWEEN ? AND ?`;
    const statement = this.store.prepare(sql);
    const counts = signatures.map((signature) =>
      Number(statement.get(this.config.magic, hexToBytes(signature), start, end)!['count']),
    );
    return counts.reduce((sum, count) => sum + count, 0);
  }

  countSent(sender: string, { start, end }: HeightRange): number {
    const sql =
      'SELECT count(*) AS count FROM node_transaction WHERE chain = ? AND sender = ? AND height BETWEEN ? AND ?';
    return this.store.get<{ count: number }>(sql, this.config.magic, sender, start, end)!.count;
  }

  /** How many transactions each account has sent in these blocks. */
  senders({ start, end }: HeightRange): { sender: string; count: number }[] {
    // The "+" keeps SQLite from using the index by sender, with which it would read the whole chain.
    const sql = `SELECT sender, count(*) AS count FROM node_transaction
      WHERE chain = ? AND height BETWEEN ? AND ? GROUP BY +sender`;
    return this.store.all(sql, this.config.magic, start, end);
  }

  /** Whether the account has sent a transaction about this subject, as `subjectOf` returns it. */
  hasSent(sender: string, about: string, { start, end }: HeightRange, type?: string): boolean {
    const sql = `SELECT 1 FROM node_applied INDEXED BY node_applied_about
      WHERE chain = ? AND about = ? AND sender = ? AND height BETWEEN ? AND ? AND type = ifnull(?, type)`;
    return !!this.store.get(sql, this.config.magic, about, sender, start, end, type ?? null);
  }
}
