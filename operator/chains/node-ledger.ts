import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { Forgers } from '../node/block-loop';
import type { ChainNode } from '../node/chain-node';
import type { Store } from '../store';
import type { Block, ChainLedger } from './chain';

/**
 * What the operator's wallet and payment servers ask of an internal chain. What somebody sends is gone at once, and
 * arrives with its block; only gifts from the bank arrive at once.
 */
export class NodeLedger implements ChainLedger {
  /** The senders whose transactions no block takes. */
  readonly heldBack = new Set<string>();
  private refreshing?: Promise<void>;

  constructor(
    /** Under this name facts are kept. */
    private readonly name: string,
    readonly bank: string,
    private readonly node: ChainNode,
    private readonly forgers: Forgers,
    private readonly store: Store,
    private readonly onBlock: (block: BlockModel) => void,
    /** What the operator itself has wait for a block that is about to be made. */
    private readonly prepareBlock = async (): Promise<void> => undefined,
  ) {}

  /**
   * These chains began years before anybody ran them. So their slots follow one another without the gaps of real time,
   * and a block's time is here that of its making.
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
    // Who passes on what is still on its way has nothing, not less.
    for (const [asset, amount] of balances) if (amount < 0n) balances.set(asset, 0n);
    return balances;
  }

  total(asset: string): bigint {
    return this.node.supplyOf(asset.split('/')[1]);
  }

  // Blocks

  /** An idle chain makes no blocks. */
  get isIdle(): boolean {
    return this.waiting().next().done === true;
  }

  async forge(): Promise<void> {
    await this.prepareBlock();
    // The slot follows from the block before.
    const block = await this.node.inTurn(async (steps) =>
      steps.forge(this.forgers, { transactions: this.waiting(), timestamp: await this.nextSlot() }),
    );
    this.onBlock(block);
  }

  /**
   * For whoever signs by the last block's time, which after a quiet while would be long past. Once a clock that was ahead is
   * set right, it is still to come.
   */
  async refresh(longest: number): Promise<void> {
    const age = Date.now() - this.lastBlock.time;
    if (age >= 0 && age < longest) return;
    await (this.refreshing ??= this.forge().finally(() => (this.refreshing = undefined)));
  }

  /**
   * Anybody can be elected. The slots of those whose keys are not here pass, or there would never be a block again: after as
   * many rounds as the chain has, it is the turn of those with whom it began.
   */
  private async nextSlot(): Promise<number | undefined> {
    const { blocks, config, core } = this.node;
    const { last } = blocks;
    const toTimestamp = last.timestamp + (last.height + 2 * config.blockPerRound) * config.forgeInterval;
    const slots = core.blockGeneratorCalculator.calcGenerateBlockDelegateGenerator(last, { toTimestamp });
    for await (const { address, timestamp } of slots)
      if (this.forgers.has(address) && !this.node.account(address).secondPublicKey) return timestamp;
    return undefined;
  }

  private *waiting() {
    for (const transaction of this.node.pool.values())
      if (!this.heldBack.has(transaction.senderId)) yield transaction;
  }

  // Facts

  fact<T>(key: string): T | undefined {
    return this.store.fact(this.name, key);
  }

  setFact(key: string, value: object): void {
    this.store.setFact(this.name, key, value);
  }
}
