import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { ChainNode } from '../node/chain-node';
import type { Block, ChainLedger } from './chain';

/**
 * An internal chain as the operator's wallet and payment servers see it. A waiting transfer reduces its sender's
 * balance at once, but reaches the recipient with its block. Only gifts from the bank arrive at once.
 */
export class NodeLedger implements ChainLedger {
  readonly heldBack = new Set<string>();
  private forging?: Promise<unknown>;

  constructor(
    readonly bank: string,
    private readonly node: ChainNode,
    /** Makes a block. If this function adds transactions, such as votes, it must do so before it reads `waiting`. */
    private readonly makeBlock: (waiting: Iterable<Transaction>) => Promise<unknown>,
  ) {}

  /**
   * Finds a block, with the time at which the node stored it. Its slot's time would mislead users: these chains began
   * years before anybody ran them, and their slots follow one another without the gaps of real time.
   */
  findBlock(height: number): Block | undefined {
    const time = this.node.blocks.column<number>('storedAt', height);
    return time === undefined ? undefined : { height, time };
  }

  get lastBlock(): Block {
    return this.findBlock(this.node.height)!;
  }

  get size(): number {
    return this.node.blocks.size;
  }

  balance(address: string, asset: string): bigint {
    return this.balances(address).get(asset) ?? 0n;
  }

  holdings(address: string): { asset: string; amount: string }[] {
    return Array.from(this.balances(address), ([asset, amount]) => ({ asset, amount: String(amount) }));
  }

  private balances(address: string): Map<string, bigint> {
    const balances = new Map(this.node.account(address).assets);
    for (const { asset, amount, sender } of this.node.pool.movementsOf(address)) {
      if (amount < 0n || sender === this.bank) balances.set(asset, (balances.get(asset) ?? 0n) + amount);
    }
    // A sender may spend coins that are still on their way. Its balance then shows as 0, not as a negative amount.
    for (const [asset, amount] of balances) if (amount < 0n) balances.set(asset, 0n);
    return balances;
  }

  total(asset: string): bigint {
    return this.node.supplyOf(asset.split('/')[1]);
  }

  // Blocks

  /** Whether no transaction waits for a block, except held back ones. If so, the operator's timer makes no block. */
  get isIdle(): boolean {
    return this.waiting().next().done === true;
  }

  /** Makes a block. Calls made meanwhile wait for the same block: the bank's votes do not suffice for two at once. */
  async forge(): Promise<void> {
    await (this.forging ??= this.makeBlock(this.waiting()).finally(() => (this.forging = undefined)));
  }

  /**
   * Makes a block if the last one is older than `longest` milliseconds, because wallets date their transactions by it.
   * Also makes a block if the last one's time lies in the future, after a fast clock was set right.
   */
  async refresh(longest: number): Promise<void> {
    const age = Date.now() - this.lastBlock.time;
    if (age >= 0 && age < longest) return;
    await this.forge();
  }

  private *waiting() {
    for (const transaction of this.node.pool.values())
      if (!this.heldBack.has(transaction.senderId)) yield transaction;
  }
}
