import { expect } from 'vitest';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { holdingKinds, type Item } from '#chain-core/transactions/types/holdings';
import { Exception } from '#toolkit/exceptions';
import { Store } from '../../store';
import { assetKey, ChainState, type PossessionKind } from '../chain-state';
import { fundedChain, type FundedChain } from '../testing/funded-chain';
import { Lots } from '../testing/lots';
import { doings, payKeys, prices } from './doings';
import { Neighbour } from './neighbour';

const names = ['alice', 'bob', 'carol', 'dave'] as const;
/** They have coins and nothing else, so that they can do what freezes an account. */
const newcomers = ['erin', 'frank', 'grace', 'heidi', 'ivan', 'judy'] as const;
type Name = (typeof names)[number] | (typeof newcomers)[number];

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
  const counts = new Map<TransactionTypeKey, Count>();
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
  private readonly keys = (Object.keys(doings) as TransactionTypeKey[]).filter(
    (key) => this.chain.node.core.transaction.transactionHelper[key],
  );

  private constructor(
    readonly chain: FundedChain<Name>,
    private readonly store: Store,
    readonly lots: Lots,
    readonly neighbour: Neighbour,
  ) {}

  /** Alice has gold, Bob a factory of entities, Carol a name, and Dave a DApp. Soon, Carol cannot pay for what she says. */
  static async lay(generation: GenerationName, lots: Lots): Promise<Table> {
    const store = new Store();
    const chain = await fundedChain(generation, { names: [...names, ...newcomers], store });
    const neighbour = await Neighbour.of(chain);
    if (generation === 'homeChain') neighbour.register();
    chain.node.core.moduleMap.set('customTransactionCenter', {
      verify: async () => ({ ret: true, message: '' }),
      logicVerify: async () => ({ ret: true }),
      apply: async ({ senderId }: Transaction) =>
        [senderId, chain.accounts.alice.address].map((address, n) => {
          const assetInfo = chain.node.config;
          return ['asset', { address, assetInfo, amount: ['-5', '5'][n], sourceAmount: '5' }];
        }),
    });
    const { source, accounts } = chain;
    const name = { ...source, name: `shop.${source.sourceChainName}`, operationType: 0 };
    const gold = { ...source, assetType: 'GOLD', expectedIssuedAssets: '1000' };
    const give = (to: Name, key: TransactionTypeKey, record: object) =>
      chain.create('genesis', key, record, { recipientId: accounts[to].address, fee: FEE });
    await chain.apply(
      await give('alice', 'ISSUE_ASSET', gold),
      await give('bob', 'ISSUE_ENTITY_FACTORY_V1', { ...source, factoryId: 'smith', ...prices }),
      await give('carol', 'LOCATION_NAME', name),
      await give('dave', 'DAPP', { ...source, dappid: 'ABCDEFG8', type: 1 }),
    );
    const table = new Table(chain, store, lots, neighbour);
    const spent = table.rest(accounts.carol.address) - 20n * BigInt(FEE) - 50n;
    const toAlice = { recipientId: accounts.alice.address, fee: FEE };
    await chain.forge(await chain.create('carol', 'TRANSFER_ASSET', chain.coins(spent), toAlice));
    table.state.forgetStored();
    return table;
  }

  async play(counts: Map<TransactionTypeKey, Count>): Promise<void> {
    const [sums, owned] = [this.sums(), this.owned()];
    const transactions: Transaction[] = [];
    while (transactions.length < TRANSACTIONS) {
      // What is wrong in itself is no matter of the chain's state.
      const made = await this.anything().catch(() => undefined);
      if (made && transactions.every(({ signature }) => signature !== made.signature))
        transactions.push(made);
    }
    const { block, refused } = await this.chain.forgeAccepted(transactions);
    for (const reason of refused.values()) if (!(reason instanceof Exception)) throw reason;
    this.state.forgetStored();
    this.rewards += BigInt(block.reward);
    this.accepted.push(...transactions.filter(({ signature }) => !refused.has(signature)));
    for (const made of transactions) {
      const key = this.keyOf(made);
      const { accepted, refused: others } = counts.get(key) ?? { accepted: 0, refused: 0 };
      const isRefused = refused.has(made.signature) ? 1 : 0;
      counts.set(key, { accepted: accepted + 1 - isRefused, refused: others + isRefused });
    }
    expect(this.sums()).toEqual(sums);
    this.checkSenders(block, owned);
  }

  /** Has a block made for one transaction. Answers whether the chain has taken it. */
  async takes(made: Transaction): Promise<boolean> {
    const { refused } = await this.chain.forgeAccepted([made]);
    this.state.forgetStored();
    if (!refused.size) this.accepted.push(made);
    return !refused.size;
  }

  /** By how much there is more of an asset, what is gone included, than issues and rewards say. */
  private sums(): Readonly<Record<string, bigint>> {
    const { state, chain } = this;
    const { magic, assetType } = chain.node.config;
    const sums: Record<string, bigint> = { [assetKey(magic, assetType)]: -this.rewards };
    const add = (asset: string, amount: bigint) => (sums[asset] = (sums[asset] ?? 0n) + amount);
    const addOwned = (asset: string, amount: bigint) => {
      expect(amount).toBeGreaterThanOrEqual(0n);
      add(asset, amount);
    };
    for (const { assets } of state.accounts.find({}))
      for (const [asset, amount] of assets) addOwned(asset, amount);
    for (const frozen of state.frozen.find({}))
      addOwned(assetKey(frozen.magic, frozen.assetType), frozen.amount);
    for (const { magic, assetType, issued, destroyed } of state.assets.find({}))
      add(assetKey(magic, assetType), destroyed - issued);
    return Object.fromEntries(Object.entries(sums).filter(([, amount]) => amount));
  }

  /** What everybody can dispose of: the amounts, and 1 for what is held as a whole. */
  owned(): Map<string, [address: string, amount: bigint]> {
    const { accounts, possessions } = this.state;
    const owned = new Map<string, [string, bigint]>();
    for (const { address, assets } of accounts.find({}))
      for (const [asset, amount] of assets) owned.set(`${address} ${asset}`, [address, amount]);
    for (const { possessor, kind, id } of possessions.find({ status: 0 }))
      owned.set(`${possessor} ${kind} ${id}`, [possessor, 1n]);
    return owned;
  }

  /** Nothing takes effect twice, and only who has sent something has less than before. */
  private checkSenders({ height, statisticInfo }: BlockModel, before: ReturnType<Table['owned']>): void {
    const sql = 'SELECT hex(signature) AS id, sender FROM node_applied WHERE height = ?';
    const applied = this.store.all<{ id: string; sender: string }>(sql, height);
    expect(BigInt(statisticInfo!.totalFee)).toBe(BigInt(applied.length) * BigInt(FEE));
    for (const { id } of applied) {
      expect(this.done).not.toContain(id);
      this.done.add(id);
    }
    const after = this.owned();
    const senders = applied.map(({ sender }) => sender);
    for (const [key, [address, amount]] of before)
      if ((after.get(key)?.[1] ?? 0n) < amount) expect(senders).toContain(address);
  }

  /** Mostly by an account that may do it, and as it should be. */
  async anything(lasts = this.lots.of([2, 6, 100])): Promise<Transaction> {
    const { chain, lots, state } = this;
    const key = lots.of(this.keys);
    const { record, to: recipientId, by = this.anybody(), changes } = await doings[key](this);
    const sender = this.nameOf(lots.below(8) ? by : this.anybody());
    const { secondPublicKey: senderSecondPublicKey } = state.account(chain.accounts[sender].address);
    const said = record && (lots.below(6) ? record : this.forge(record));
    const around = {
      recipientId,
      fee: FEE,
      timestamp: lots.below(1000),
      // What nobody claims goes back to its owner.
      effectiveBlockHeight: chain.node.height + lasts,
      senderSecondPublicKey,
      ...changes,
    };
    return chain.create(sender, key, said, around, senderSecondPublicKey ? payKeys : undefined);
  }

  /** With another amount somewhere, or with a text where another one belongs. */
  private forge(record: object): object {
    const { lots } = this;
    const text = JSON.stringify(record);
    const amounts = text.match(/"\d+"/g) ?? ['""'];
    const texts = text.match(/(?<=[:[])"[^"\\]*"/g) ?? ['""'];
    const [before, after] = lots.below(2)
      ? [lots.of(amounts), `"${this.amount()}"`]
      : [lots.of(texts), lots.of([...texts, '"0"', '"constructor"', `"${this.anybody()}"`])];
    return JSON.parse(text.replace(before, after)) as object;
  }

  // Accounts

  readonly everybody = (): string[] => names.map((name) => this.chain.accounts[name].address);
  readonly anybody = (): string => this.lots.of(this.everybody());

  /** One that is not frozen yet, while there are any. */
  newcomer(): string {
    const all = newcomers.map((name) => this.chain.accounts[name].address);
    return all.find((address) => !this.state.account(address).accountStatus) ?? all[0];
  }

  delegate(): string {
    const found = this.everybody().filter((address) => this.state.account(address).delegateSince);
    return found.length ? this.lots.of(found) : this.anybody();
  }

  nameOf(address: string): Name {
    const all = [...names, ...newcomers];
    return all.find((name) => this.chain.accounts[name].address === address) ?? 'alice';
  }

  /** All coins of the account, but for a fee. */
  rest(address: string): bigint {
    const { magic, assetType } = this.chain.node.config;
    return (this.state.account(address).assets.get(assetKey(magic, assetType)) ?? 0n) - BigInt(FEE);
  }

  // What transactions are about

  get source() {
    return this.chain.source;
  }

  readonly amount = (): string => this.lots.of(amountsOf);

  asset() {
    const { chainName, magic, assetType } = this.lots.of(this.state.assets.find({}));
    return { sourceChainName: chainName, sourceChainMagic: magic, assetType, amount: this.amount() };
  }

  coins() {
    return this.chain.coins(BigInt(this.amount()));
  }

  issuedAsset() {
    const { magic, assetType } = this.chain.node.config;
    const found = this.state.assets.find({ magic });
    return this.lots.of(found.filter((asset) => asset.assetType !== assetType));
  }

  /** One that is in use, while there are any. */
  possession(kind: PossessionKind, id?: string) {
    const found = this.state.possessions.find(id ? { kind, id } : { kind });
    const all = this.everybody();
    const open = found.filter(({ status, possessor }) => status === 0 && all.includes(possessor));
    return this.lots.of(open.length ? open : found);
  }

  /** All that can be given as a whole, and who has it. */
  things(): { readonly item: Item; readonly by: string }[] {
    return Object.entries(holdingKinds).flatMap(([type, { word }]) =>
      this.state.possessions
        .find({ kind: word, status: 0 })
        .filter(({ possessor }) => this.everybody().includes(possessor))
        .map(({ id: assetType, possessor: by, applicant: taxCollector, details }) => {
          const parentAssetType = Number(type) as PARENT_ASSET_TYPE;
          const item = { ...this.source, parentAssetType, assetType, amount: '1' };
          const taxInformation = { taxCollector, taxAssetPrealnum: details['taxAssetPrealnum'] as string };
          return { by, item: word === 'Entity' ? { ...item, taxInformation } : item };
        }),
    );
  }

  thing() {
    return this.lots.of(this.things());
  }

  /** One of the last transactions that can be answered, its record, and what names it. */
  async earlier(key: TransactionTypeKey) {
    const { host } = this.chain.node;
    const found = this.lots.of(this.accepted.filter((made) => this.keyOf(made) === key).slice(-4));
    const { signature: transactionSignature, senderId, recipientId } = found;
    const block = await host.transactionGetterHelper.getTransactionAndBlockSignatureBySignature(
      transactionSignature,
      { start: 1, end: 10_000 },
    );
    const { blockSignature } = block!;
    const record = found.record!.toJSON() as object as Record<string, string>;
    return { record, senderId, recipientId, signatures: { transactionSignature, blockSignature } };
  }

  private keyOf({ type }: Transaction): TransactionTypeKey {
    return this.chain.node.core.transaction.transactionHelper.keyOf(type)!;
  }
}

const amountsOf = ['1', '5', '100', '700', '60000000000000'];
