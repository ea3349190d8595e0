import { expect } from 'vitest';
import type { GenerationName } from '#chain-core/model/generation';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { Exception } from '#toolkit/exceptions';
import { Store } from '../../store';
import { assetKey, ChainState } from '../chain-state';
import { fundedChain, type FundedChain } from '../testing/funded-chain';
import { Lots } from '../testing/lots';
import { doings } from './doings';

const names = ['alice', 'bob', 'carol'] as const;
type Name = (typeof names)[number];
export type Fields = Readonly<Record<string, unknown>>;

const FEE = '10000000';
const SEQUENCES_PER_CHAIN = 50;
const TRANSACTIONS = 4;

interface Count {
  readonly accepted: number;
  readonly refused: number;
}

/**
 * Has few accounts do anything with what they have and have not, and answer each other rightly and wrongly. Whatever the
 * chain accepts, nothing comes up or gets lost.
 * @returns how many transactions were accepted and refused, by type.
 */
export async function play(generation: GenerationName, seed: number, sequences: number) {
  const lots = new Lots(seed);
  const counts = new Map<string, Count>();
  let table: Table | undefined;
  for (let n = 0; n < sequences; n++) {
    if (n % SEQUENCES_PER_CHAIN === 0) table = await Table.lay(generation, lots);
    await table!.play(counts);
  }
  return counts;
}

export class Table {
  private readonly accepted: Transaction[] = [];
  private rewards = 0n;
  /** What has taken effect, by its signature in hexadecimal digits. */
  private readonly done = new Set<string>();
  private readonly state = new ChainState(this.store, this.chain.node.config.magic);

  private constructor(
    readonly chain: FundedChain<Name>,
    private readonly store: Store,
    readonly lots: Lots,
  ) {}

  /** Alice has gold, Bob a DApp and a factory of entities, and Carol a name. */
  static async lay(generation: GenerationName, lots: Lots): Promise<Table> {
    const store = new Store();
    const chain = await fundedChain(generation, { names, store });
    const { source, accounts } = chain;
    const to = (name: Name) => ({ recipientId: accounts[name].address, fee: FEE });
    const name = { ...source, name: `shop.${source.sourceChainName}`, operationType: 0 };
    const gold = { ...source, assetType: 'GOLD', expectedIssuedAssets: '1000' };
    await chain.apply(
      await chain.create('genesis', 'DAPP', { ...source, dappid: 'ABCDEFG8', type: 1 }, to('bob')),
      await chain.create('genesis', 'LOCATION_NAME', name, to('carol')),
      await chain.create('genesis', 'ISSUE_ENTITY_FACTORY_V1', factoryOf(source), to('bob')),
      await chain.create('genesis', 'ISSUE_ASSET', gold, to('alice')),
    );
    return new Table(chain, store, lots);
  }

  async play(counts: Map<string, Count>): Promise<void> {
    const [sums, balances] = [this.sums(), this.balances()];
    const transactions: Transaction[] = [];
    while (transactions.length < TRANSACTIONS) {
      // What is wrong in itself is no matter of the chain's state.
      const made = await this.anything().catch(() => undefined);
      if (made && transactions.every(({ signature }) => signature !== made.signature))
        transactions.push(made);
    }
    const { block, refused } = await this.chain.forgeAccepted(transactions);
    for (const reason of refused.values()) if (!(reason instanceof Exception)) throw reason;
    this.rewards += BigInt(block.reward);
    this.accepted.push(...transactions.filter(({ signature }) => !refused.has(signature)));
    for (const made of transactions) {
      const key = this.chain.node.core.transaction.transactionHelper.keyOf(made.type)!;
      const { accepted, refused: others } = counts.get(key) ?? { accepted: 0, refused: 0 };
      const isRefused = refused.has(made.signature) ? 1 : 0;
      counts.set(key, { accepted: accepted + 1 - isRefused, refused: others + isRefused });
    }
    expect(this.sums()).toEqual(sums);
    this.checkSenders(block, balances);
  }

  /** What there is of each asset, with what is gone and without what has come. */
  private sums(): Readonly<Record<string, bigint>> {
    const { state, chain } = this;
    const { magic, assetType } = chain.node.config;
    const sums: Record<string, bigint> = { [assetKey(magic, assetType)]: -this.rewards };
    const add = (asset: string, amount: bigint) => (sums[asset] = (sums[asset] ?? 0n) + amount);
    for (const { assets } of state.accounts.find({})) {
      for (const [asset, amount] of assets) add(asset, amount);
    }
    for (const frozen of state.frozen.find({})) add(assetKey(frozen.magic, frozen.assetType), frozen.amount);
    for (const asset of state.assets.find({})) add(assetKey(asset.magic, asset.assetType), asset.destroyed);
    return sums;
  }

  private balances(): Map<string, [address: string, amount: bigint]> {
    const found = this.state.accounts
      .find({})
      .flatMap(({ address, assets }) =>
        [...assets].map(([asset, amount]) => [`${address} ${asset}`, [address, amount]] as const),
      );
    return new Map(found as [string, [string, bigint]][]);
  }

  /** Nothing takes effect twice, and only who has sent something has less than before. */
  private checkSenders({ height, statisticInfo }: BlockModel, before: ReturnType<Table['balances']>): void {
    const sql = 'SELECT hex(signature) AS id, sender FROM node_applied WHERE height = ?';
    const applied = this.store.all<{ id: string; sender: string }>(sql, height);
    expect(BigInt(statisticInfo!.totalFee)).toBe(BigInt(applied.length) * BigInt(FEE));
    for (const { id } of applied) {
      expect(this.done).not.toContain(id);
      this.done.add(id);
    }
    const after = this.balances();
    const senders = applied.map(({ sender }) => sender);
    for (const [key, [address, amount]] of before)
      if ((after.get(key)?.[1] ?? 0n) < amount) expect(senders).toContain(address);
  }

  async anything(): Promise<Transaction> {
    const { chain, lots } = this;
    const [key, record, recipientId] = await lots.of(doings)(this);
    const said = lots.below(6) ? record : this.forge(record);
    return chain.create(lots.of(names), key, said, { recipientId, fee: FEE, timestamp: lots.below(1000) });
  }

  /** With another amount somewhere. */
  private forge(record: Fields): Fields {
    const text = JSON.stringify(record);
    const amounts = text.match(/"\d+"/g) ?? ['""'];
    return JSON.parse(text.replace(this.lots.of(amounts), `"${this.lots.of(amountsOf)}"`)) as Fields;
  }

  // What transactions are about

  get source() {
    return this.chain.source;
  }

  everybody(): string[] {
    return names.map((name) => this.chain.accounts[name].address);
  }

  anybody(): string {
    return this.lots.of(this.everybody());
  }

  amount(): string {
    return this.lots.of(amountsOf);
  }

  asset() {
    const assetType = this.lots.of(['GOLD', this.chain.node.config.assetType]);
    return { ...this.source, assetType, amount: this.amount() };
  }

  thing() {
    const { sourceChainName } = this.source;
    const [parentAssetType, assetType] = this.lots.of([
      [1, 'ABCDEFG8'],
      [2, `shop.${sourceChainName}`],
      [3, 'smith_one'],
    ] as const);
    const tax = { taxCollector: this.anybody(), taxAssetPrealnum: '3' };
    const taxInformation = parentAssetType === 3 ? tax : undefined;
    return { ...this.source, parentAssetType, assetType, amount: '1', taxInformation };
  }

  /** Of the factory that Bob has. */
  entity() {
    const entityFactoryPossessor = this.chain.accounts.bob.address;
    const entityFactory = factoryOf(this.source);
    return {
      ...this.source,
      entityId: 'smith_one',
      taxAssetPrealnum: '3',
      entityFactoryPossessor,
      entityFactory,
    };
  }

  /** A thing for coins, or gold for coins at a rate. */
  offer() {
    const { sourceChainName: chainName, sourceChainMagic: magic } = this.source;
    const isGold = this.lots.below(2) === 0;
    const thing = isGold ? { parentAssetType: 5, assetType: 'GOLD', amount: this.amount() } : this.thing();
    return {
      cipherPublicKeys: [],
      toExchangeSource: magic,
      toExchangeChainName: chainName,
      toExchangeParentAssetType: thing.parentAssetType,
      toExchangeAssetType: thing.assetType,
      toExchangeAssetPrealnum: thing.amount,
      taxInformation: 'taxInformation' in thing ? thing.taxInformation : undefined,
      beExchangeSource: magic,
      beExchangeChainName: chainName,
      beExchangeParentAssetType: 5,
      beExchangeAssetType: this.chain.node.config.assetType,
      ...(isGold
        ? { assetExchangeWeightRatio: { toExchangeAssetWeight: '2', beExchangeAssetWeight: '3' } }
        : { beExchangeAssetPrealnum: '70' }),
    };
  }

  /** An earlier transaction that can be answered, and its record. */
  async earlier(key: TransactionTypeKey) {
    const { core, host } = this.chain.node;
    const { transactionHelper } = core.transaction;
    const found = this.lots.of(this.accepted.filter(({ type }) => transactionHelper.keyOf(type) === key));
    const { signature: transactionSignature, senderId, recipientId } = found;
    const block = await host.transactionGetterHelper.getTransactionAndBlockSignatureBySignature(
      transactionSignature,
      { start: 1, end: 10_000 },
    );
    const { blockSignature } = block!;
    const record = found.record!.toJSON() as object as Fields & Record<string, string>;
    return { record, senderId, recipientId, transactionSignature, blockSignature };
  }
}

function factoryOf(source: object) {
  const prices = { entityFrozenAssetPrealnum: '500', purchaseAssetPrealnum: '70' };
  return { ...source, factoryId: 'smith', entityPrealnum: '10', ...prices };
}

const amountsOf = ['1', '5', '100', '700', '60000000000000'];
