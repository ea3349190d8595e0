import { idOf } from '#chain-core/blocks/applied-transactions';
import type { AssetsChange } from '#chain-core/host/host-modules';
import type { ChainAssetInfo } from '#chain-core/model/config/chain-asset-info';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { subjectOf } from './block-store';
import type { ChainState } from './chain-state';

/** Notes about what happened since the last block. */
export class BlockNotes {
  /** All transactions that took effect, carried ones included, by their ids. */
  readonly applied = new Map<string, Transaction>();
  /** How many transactions of each account took effect, carried ones included. */
  readonly sent = new Map<string, number>();
  /** Two keys for each transaction that has a subject: `aboutKey` with and without the transaction's type. */
  private readonly about = new Map<string, true>();
  /** The entries that the block's statistics may get: one for each asset and type of transaction. */
  readonly statistics = new Map<string, true>();
  /** How balances have changed so far, without rewards, by account and then by asset. */
  private readonly changes = new Map<string, Map<string, bigint>>();

  constructor(private readonly state: ChainState) {}

  begin(): void {
    for (const notes of [this.applied, this.sent, this.about, this.statistics, this.changes]) notes.clear();
  }

  /** Sets a note, or removes it if `value` is undefined. Undone if the transaction is refused. */
  private note<K, V>(notes: Map<K, V>, key: K, value: V | undefined): void {
    const before = notes.get(key);
    const set = (value: V | undefined) => (value === undefined ? notes.delete(key) : notes.set(key, value));
    set(value);
    this.state.remember(() => set(before));
  }

  // Transactions

  noteTransaction(transaction: Transaction): void {
    const { senderId, type } = transaction;
    this.note(this.applied, idOf(transaction), transaction);
    this.note(this.sent, senderId, (this.sent.get(senderId) ?? 0) + 1);
    const about = subjectOf(transaction);
    if (!about) return;
    this.note(this.about, aboutKey(senderId, about), true);
    this.note(this.about, aboutKey(senderId, about, type), true);
  }

  hasSent(sender: string, about: string, type?: string): boolean {
    return this.about.has(aboutKey(sender, about, type));
  }

  // Amounts

  noteStatistic({ magic, assetType }: ChainAssetInfo, type: string): void {
    const key = `${type} ${magic} ${assetType}`;
    if (!this.statistics.has(key)) this.note(this.statistics, key, true);
  }

  noteChange(address: string, asset: string, amount: bigint): void {
    let changes = this.changes.get(address);
    if (!changes) this.changes.set(address, (changes = new Map()));
    this.note(changes, asset, (changes.get(asset) ?? 0n) + amount);
  }

  /** The changes in the form that the chain core expects, without those that add up to zero. */
  assetsChange(): AssetsChange {
    const assets = ([address, changes]: [string, Map<string, bigint>]) => {
      const byMagic: Record<string, Record<string, bigint>> = {};
      for (const [key, change] of changes) {
        const [magic, assetType] = key.split('/');
        if (change) (byMagic[magic] ??= {})[assetType] = change;
      }
      return [address, byMagic] as const;
    };
    return Object.fromEntries([...this.changes].map(assets));
  }
}

function aboutKey(sender: string, about: string, type = ''): string {
  return `${sender} ${type} ${about}`;
}
