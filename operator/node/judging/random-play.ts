import { expect } from 'vitest';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { holdingKinds, type Item } from '#chain-core/transactions/types/holdings';
import type { RecordOf } from '#chain-core/transactions/types/type-rules';
import { Exception } from '#toolkit/exceptions';
import { Store } from '../../store';
import type { ChainNode } from '../chain-node';
import { assetKey, ChainState, type PossessionKind } from '../chain-state';
import { fundedChain, type FundedChain } from '../testing/funded-chain';
import { SeededRandom } from '../testing/seeded-random';
import { keepBlob } from '../testing/kept-blob';
import { attempts, payKeys, prices } from './attempts';
import { Follower } from './follower';
import { Neighbour } from './neighbour';

const names = ['alice', 'bob', 'carol', 'dave'] as const;
/** Accounts with nothing but coins, which can send the transactions that freeze an account. */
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
 * Lets a few accounts send random transactions, valid and invalid ones, and respond to each other's. Checks after each
 * block that no amount has appeared or vanished, and that another node follows.
 * @returns how many transactions were accepted and refused, by type
 */
export async function playRandomly(generation: GenerationName, seed: number, sequences: number) {
  const random = new SeededRandom(seed);
  const counts = new Map<TransactionTypeKey, Count>();
  for (let left = sequences; left > 0; left -= SEQUENCES_PER_CHAIN) {
    const play = await RandomPlay.start(generation, random);
    const follower = await play.follow();
    for (let n = 0; n < Math.min(left, SEQUENCES_PER_CHAIN); n++) await play.run(counts, follower);
    follower.stop();
  }
  return counts;
}

export class RandomPlay {
  private readonly accepted: Transaction[] = [];
  private rewards = 0n;
  /** A blob that this node has and others have to fetch. */
  private picture?: string;
  /** The ids of the transactions that have taken effect, in hexadecimal digits. */
  private readonly done = new Set<string>();
  private readonly state = new ChainState(this.store, this.chain.node.config.magic);
  private readonly keys = (Object.keys(attempts) as TransactionTypeKey[]).filter(
    (key) => this.chain.node.core.transaction.transactionHelper[key],
  );

  private constructor(
    readonly chain: FundedChain<Name>,
    private readonly store: Store,
    readonly random: SeededRandom,
    readonly neighbour: Neighbour,
  ) {}

  /**
   * Gives Alice gold, Bob a factory of entities, Carol a name, and Dave a DApp. Carol has few coins, so that she soon
   * cannot pay her fees.
   */
  static async start(generation: GenerationName, random: SeededRandom): Promise<RandomPlay> {
    const store = new Store();
    const chain = await fundedChain(generation, { names: [...names, ...newcomers], store });
    const neighbour = await Neighbour.of(chain);
    const play = new RandomPlay(chain, store, random, neighbour);
    play.prepare(chain.node);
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
    const spent = play.rest(accounts.carol.address) - 20n * BigInt(FEE) - 50n;
    const toAlice = { recipientId: accounts.alice.address, fee: FEE };
    await chain.forge(await chain.create('carol', 'TRANSFER_ASSET', chain.coins(spent), toAlice));
    play.state.clearCache();
    return play;
  }

  /**
   * Gives a node what it needs beside its first block: rules for custom transactions and, on the home chain, the
   * neighbour chain, which no transaction can register there.
   */
  private prepare(node: ChainNode): void {
    const { core, config: assetInfo } = node;
    if (!assetInfo.generation.delegates) this.neighbour.register(node);
    core.moduleMap.set('customTransactionCenter', {
      verify: async () => ({ ret: true, message: '' }),
      logicVerify: async () => ({ ret: true }),
      apply: async ({ senderId }: Transaction) =>
        [senderId, this.chain.accounts.alice.address].map((address, n) => {
          return ['asset', { address, assetInfo, amount: ['-5', '5'][n], sourceAmount: '5' }];
        }),
    });
  }

  follow(): Promise<Follower> {
    return Follower.of(this.chain.node, (node) => this.prepare(node));
  }

  async run(counts: Map<TransactionTypeKey, Count>, follower: Follower): Promise<void> {
    const { node } = this.chain;
    this.picture = await keepBlob(node, Buffer.from(`Picture ${node.height}`));
    const [sums, owned] = [this.sums(), this.owned()];
    const transactions: Transaction[] = [];
    while (transactions.length < TRANSACTIONS) {
      // Skips transactions that cannot even be made, for example because there is no gift yet to grab.
      const made = await this.anything().catch(() => undefined);
      if (made && transactions.every(({ signature }) => signature !== made.signature))
        transactions.push(made);
    }
    const refused = new Set<string>();
    const send = async (made: Transaction) =>
      node.accept(await node.core.transaction.recombineTransaction(made.toJSON()));
    for (const made of transactions)
      await send(made).catch((reason: unknown) => {
        if (!(reason instanceof Exception)) throw reason;
        refused.add(made.signature);
      });
    // The next block must include all accepted transactions, and a node that does not know them must accept the block.
    const block = await this.chain.forge();
    expect(block.transactions).toHaveLength(transactions.length - refused.size);
    await follower.waitForBlock(block);
    this.state.clearCache();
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

  /** Makes a block for one transaction. Returns whether the chain has accepted the transaction. */
  async tryInBlock(made: Transaction): Promise<boolean> {
    const { refused } = await this.chain.forgeAccepted([made]);
    this.state.clearCache();
    if (!refused.size) this.accepted.push(made);
    return !refused.size;
  }

  /**
   * For each asset, how much more exists (destroyed amounts included) than was issued or paid as rewards. It must never
   * change.
   */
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

  /** Everything that accounts own and can spend: amounts, and 1 for each indivisible thing. */
  owned(): Map<string, [address: string, amount: bigint]> {
    const { accounts, possessions } = this.state;
    const owned = new Map<string, [string, bigint]>();
    for (const { address, assets } of accounts.find({}))
      for (const [asset, amount] of assets) owned.set(`${address} ${asset}`, [address, amount]);
    for (const { possessor, kind, id } of possessions.find({ status: 0 }))
      owned.set(`${possessor} ${kind} ${id}`, [possessor, 1n]);
    return owned;
  }

  /**
   * Checks that no transaction takes effect twice, and that only senders of transactions own less than before.
   */
  private checkSenders({ height, statisticInfo }: BlockModel, before: ReturnType<RandomPlay['owned']>): void {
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

  /** A random transaction, mostly from an account that can send it. Chains accept some of them. */
  async anything(lasts = this.random.pick([2, 6, 100])): Promise<Transaction> {
    const { chain, random, state } = this;
    const key = random.pick(this.keys);
    const { record, to: recipientId, by = this.anybody(), changes } = await attempts[key](this);
    const sender = this.nameOf(random.below(8) ? by : this.anybody());
    const { secondPublicKey: senderSecondPublicKey } = state.account(chain.accounts[sender].address);
    const sentRecord = record && (random.below(6) ? record : this.damage(record));
    const around = {
      recipientId,
      fee: FEE,
      timestamp: random.below(1000),
      // Unclaimed gifts, offers and amounts in trust then go back to their sender. Stakes and deposits stay frozen.
      effectiveBlockHeight: chain.node.height + lasts,
      senderSecondPublicKey,
      remark: this.remark(),
      ...changes,
    };
    return chain.create(sender, key, sentRecord, around, senderSecondPublicKey ? payKeys : undefined);
  }

  /**
   * Mostly an empty remark. Others name a blob: one that this node has, one with a wrong size, or one that nobody has.
   * Or they have two keys that are no valid Unicode, and are the same key for other nodes.
   */
  private remark(): Readonly<Record<string, string>> {
    const { random, picture } = this;
    if (!picture || random.below(4)) return {};
    const upperCase = picture.replace(/\w{64}/, (hash) => hash.toUpperCase());
    const missing = picture.replace(/\w{64}/, 'ab'.repeat(32));
    const blobs = [picture, upperCase, `${picture}0`, `${picture}000000000`, missing];
    return random.pick([...blobs.map((blob) => ({ picture: blob })), { '\ud800': 'a', '\ud801': 'b' }]);
  }

  /** Changes an amount somewhere in the record, or replaces a text by another. */
  private damage(record: object): object {
    const { random } = this;
    const text = JSON.stringify(record);
    const amounts = text.match(/"\d+"/g) ?? ['""'];
    const texts = text.match(/(?<=[:[])"[^"\\]*"/g) ?? ['""'];
    const [before, after] = random.below(2)
      ? [random.pick(amounts), `"${this.amount()}"`]
      : [random.pick(texts), random.pick([...texts, '"0"', '"constructor"', `"${this.anybody()}"`])];
    return JSON.parse(text.replace(before, after)) as object;
  }

  // Accounts

  readonly everybody = (): string[] => names.map((name) => this.chain.accounts[name].address);
  readonly anybody = (): string => this.random.pick(this.everybody());

  /** A newcomer whose account is not frozen yet, if there is any left. */
  newcomer(): string {
    const all = newcomers.map((name) => this.chain.accounts[name].address);
    return all.find((address) => !this.state.account(address).accountStatus) ?? all[0];
  }

  delegate(): string {
    const found = this.everybody().filter((address) => this.state.account(address).delegateSince);
    return found.length ? this.random.pick(found) : this.anybody();
  }

  nameOf(address: string): Name {
    const all = [...names, ...newcomers];
    return all.find((name) => this.chain.accounts[name].address === address) ?? 'alice';
  }

  /** All coins of the account except a fee. */
  rest(address: string): bigint {
    const { magic, assetType } = this.chain.node.config;
    return (this.state.account(address).assets.get(assetKey(magic, assetType)) ?? 0n) - BigInt(FEE);
  }

  // Subjects of transactions

  get source() {
    return this.chain.source;
  }

  readonly amount = (): string => this.random.pick(amountsOf);

  asset() {
    const { chainName, magic, assetType } = this.random.pick(this.state.assets.find({}));
    return { sourceChainName: chainName, sourceChainMagic: magic, assetType, amount: this.amount() };
  }

  coins() {
    return this.chain.coins(BigInt(this.amount()));
  }

  issuedAsset() {
    const { magic, assetType } = this.chain.node.config;
    const found = this.state.assets.find({ magic });
    return this.random.pick(found.filter((asset) => asset.assetType !== assetType));
  }

  /** A random possession, if possible one that is not frozen and belongs to a player. */
  possession(kind: PossessionKind, id?: string) {
    const found = this.state.possessions.find(id ? { kind, id } : { kind });
    const all = this.everybody();
    const open = found.filter(({ status, possessor }) => status === 0 && all.includes(possessor));
    return this.random.pick(open.length ? open : found);
  }

  /** The players' indivisible things that are not frozen, each with its owner. */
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
    return this.random.pick(this.things());
  }

  /** One of the last four accepted transactions of this type, with its record and the signatures that name it. */
  async earlier<Key extends TransactionTypeKey>(key: Key) {
    const { host } = this.chain.node;
    const found = this.random.pick(this.accepted.filter((made) => this.keyOf(made) === key).slice(-4));
    const { signature: transactionSignature, senderId, recipientId } = found;
    const block = await host.transactionGetterHelper.getTransactionAndBlockSignatureBySignature(
      transactionSignature,
      { start: 1, end: 10_000 },
    );
    const { blockSignature } = block!;
    const record = found.record!.toJSON() as RecordOf<Key>;
    return { record, senderId, recipientId, signatures: { transactionSignature, blockSignature } };
  }

  private keyOf({ type }: Transaction): TransactionTypeKey {
    return this.chain.node.core.transaction.transactionHelper.keyOf(type)!;
  }
}

const amountsOf = ['1', '5', '100', '700', '60000000000000'];
