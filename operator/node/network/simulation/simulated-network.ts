import { createKeypair, detachedSign } from '#chain-core/model/accounts/account-keys';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { ChainChannelMessage } from '#chain-core/network/messages';
import { linkedEndpoints } from '#chain-core/network/testing/linked-endpoints';
import { ChainChannel, type GenesisDocument } from '#chain-core/node';
import { Store } from '../../../store';
import type { Forgers } from '../../block-loop';
import { startNode, type ChainNode } from '../../chain-node';
import { assetKey, ChainState } from '../../chain-state';
import { firstBlockOf, FundedChain } from '../../testing/funded-chain';
import { saveBlob } from '../../testing/kept-blob';
import { SeededRandom } from '../../testing/seeded-random';
import { NodeNetwork } from '../node-network';
import { VirtualTime } from './virtual-time';

const SECOND = 1000;
const MINUTE = 60 * SECOND;

export interface SimulationOptions {
  readonly generation?: GenerationName;
  readonly nodes?: number;
  /** Hours with faults, which `quietHours` without faults follow. */
  readonly hours?: number;
  readonly quietHours?: number;
  /** Seconds between two blocks. */
  readonly forgeInterval?: number;
}

/** One machine: its store, which survives crashes, and the node that runs there. */
interface Machine {
  readonly name: string;
  readonly store: Store;
  readonly forgers: Forgers;
  /** How many milliseconds its clock is ahead. */
  readonly clock: number;
  network?: NodeNetwork;
  /** Milliseconds that are added to the delay of each message. */
  slowness: number;
  /** Only machines with the same number can reach each other. */
  island: number;
}

interface Link {
  readonly close: (reason: string) => void;
}

export interface SimulationResult {
  readonly height: number;
  readonly transfers: number;
  readonly forks: number;
  readonly faults: number;
  /** Minutes from the end of all faults until all nodes have the same last block. */
  readonly settled: number;
  readonly heap: readonly number[];
  /** Descriptions of what went wrong; empty after a good run. */
  readonly problems: readonly string[];
}

/**
 * Simulates several nodes of a chain in one process. They crash, lose their connections and receive false data. The
 * same seed gives the same run.
 */
export class SimulatedNetwork {
  private readonly random: SeededRandom;
  private readonly machines: Machine[] = [];
  private readonly links = new Map<string, Link>();
  private readonly payments: Payment[] = [];
  private readonly heap: number[] = [];
  private areFaulty = true;
  /** The coins in all accounts after the first block. */
  private coins = 0n;
  private faults = 0;
  private settled = Infinity;
  /** Connections that an honest node closed because it took another honest node for a liar. */
  private readonly wronglyDropped: string[] = [];
  private forks = 0;

  private constructor(
    seed: number,
    private readonly genesis: GenesisDocument,
    private readonly options: Required<SimulationOptions>,
  ) {
    this.random = new SeededRandom(Math.imul(seed, 0x9e3779b1) || 1);
  }

  static async run(seed: number, options: SimulationOptions = {}): Promise<SimulationResult> {
    const whole = {
      generation: 'homeChain',
      nodes: 7,
      hours: 24,
      quietHours: 1,
      forgeInterval: 120,
      ...options,
    } as const;
    const genesis = structuredClone(await firstBlockOf(whole.generation));
    Object.assign(genesis.asset.genesisAsset, { forgeInterval: whole.forgeInterval });
    const network = new SimulatedNetwork(seed, genesis, whole);
    const start = Number(genesis.asset.genesisAsset.beginEpochTime) + MINUTE;
    const time = new VirtualTime(start, () => network.random.below(2 ** 30) / 2 ** 30);
    try {
      return await network.play(time);
    } finally {
      time.end();
    }
  }

  private async play(time: VirtualTime): Promise<SimulationResult> {
    const { nodes, hours, quietHours, forgeInterval, generation } = this.options;
    const store = new Store();
    const wallet = new FundedChain(await startNode(this.genesis, generation, store), receivers);
    const { forgers } = wallet;
    this.coins = coinsIn(store, wallet.node);
    for (let i = 0; i < nodes; i++) {
      const own = [...forgers].filter((_, n) => n % nodes === i);
      const clock = this.random.below(4 * SECOND) - 2 * SECOND;
      const machine = {
        name: `node ${i}`,
        store: new Store(),
        forgers: new Map(own),
        clock,
        slowness: 0,
        island: 0,
      };
      this.machines.push(machine);
      await this.start(machine);
    }
    const start = time.time;
    for (let minute = 0; minute < (hours + quietHours) * 60; minute++) {
      if (minute === hours * 60) await this.endFaults();
      if (this.areFaulty) await this.causeFault();
      this.connectAll();
      if (minute % 5 === 0 && this.areFaulty) await this.pay(wallet);
      if (minute % 20 === 0) await this.resendRefused();
      if (minute % 60 === 0) this.heap.push(measureHeap());
      await time.runUntil(start + (minute + 1) * MINUTE);
      if (!this.areFaulty && this.haveSameLastBlock())
        this.settled = Math.min(this.settled, minute + 1 - hours * 60);
    }
    // End in the middle between two blocks, when all nodes have received the last one.
    const interval = forgeInterval * SECOND;
    await time.runUntil(Math.ceil(time.time / interval) * interval + interval / 2);
    const problems = this.check();
    for (const { network } of this.machines) network?.stop();
    const { height } = this.machines[0].network!.node;
    const { payments, forks, faults, settled, heap } = this;
    return { height, transfers: payments.length, forks, faults, settled, heap, problems };
  }

  // Machines and their connections

  private async start(machine: Machine): Promise<void> {
    const node = await startNode(this.genesis, this.options.generation, machine.store);
    const { rollBack } = node.steps;
    node.steps.rollBack = () => {
      this.forks++;
      return rollBack();
    };
    // Each node's clock is a little wrong.
    const { time } = node.core;
    const now = time.now.bind(time);
    time.now = (whole) => now(whole) + machine.clock;
    machine.network = new NodeNetwork(node);
    void machine.network.forge(machine.forgers);
  }

  private get running(): Machine[] {
    return this.machines.filter(({ network }) => network);
  }

  private connectAll(): void {
    for (const [i, one] of this.machines.entries()) {
      for (const other of this.machines.slice(i + 1)) {
        const name = `${one.name} and ${other.name}`;
        if (!one.network || !other.network || one.island !== other.island || this.links.has(name)) continue;
        this.connect(name, one, other);
      }
    }
  }

  private connect(name: string, one: Machine, other: Machine): void {
    let arrival = 0;
    const delay = 10 + this.random.below(200);
    const ends = linkedEndpoints((deliver) => {
      if (one.island !== other.island || (this.areFaulty && this.random.below(500) === 0)) return;
      // Messages of one connection arrive in the order in which they were sent.
      arrival = Math.max(arrival, Date.now() + delay + one.slowness + other.slowness + this.random.below(50));
      setTimeout(deliver, arrival - Date.now());
    });
    this.links.set(name, ends[0]);
    ends[0].onClose((reason) => {
      this.links.delete(name);
      if (String(reason).startsWith('No more of this'))
        this.wronglyDropped.push(`${name}: ${String(reason)}`);
    });
    one.network!.add(ends[0], other.name);
    other.network!.add(ends[1], one.name);
  }

  // Faults

  private async causeFault(): Promise<void> {
    if (this.random.below(10)) return;
    this.faults++;
    const machine = this.random.pick(this.machines);
    const last = (1 + this.random.below(90)) * MINUTE;
    const undo = await this.random.pick([
      () => this.crash(machine),
      () => this.slowDown(machine),
      () => this.divide(),
      () => this.cut(),
      () => this.letLie(machine),
    ])();
    setTimeout(() => void undo?.(), last);
  }

  private crash(machine: Machine) {
    machine.network?.stop();
    machine.network = undefined;
    return () => this.restart(machine);
  }

  private async restart(machine: Machine): Promise<void> {
    if (!machine.network) await this.start(machine);
  }

  private slowDown(machine: Machine) {
    machine.slowness = this.random.pick([500, 5 * SECOND, 40 * SECOND]);
    return () => (machine.slowness = 0);
  }

  /** Splits the machines into islands. Messages between them are lost without an error. */
  private divide() {
    const from = this.random.below(this.machines.length);
    const size = 1 + this.random.below(3);
    const island = 1 + this.random.below(1000);
    const away = Array.from({ length: size }, (_, i) => this.machines[(from + i) % this.machines.length]);
    for (const machine of away) machine.island = island;
    return () => {
      for (const machine of away) machine.island = 0;
    };
  }

  private cut() {
    const [name, link] = this.random.pick([...this.links]) ?? [];
    link?.close(`${name} is cut`);
    return undefined;
  }

  /** Connects a peer that knows the protocol and sends false answers. */
  private letLie(machine: Machine) {
    const { network } = machine;
    if (!network) return undefined;
    const [near, far] = linkedEndpoints((deliver) => setTimeout(deliver, 20));
    const liar = new Liar(network.node, far, this.random);
    network.add(near, 'liar');
    liar.begin();
    return () => near.close('enough lies');
  }

  private async endFaults(): Promise<void> {
    this.areFaulty = false;
    for (const machine of this.machines) {
      Object.assign(machine, { slowness: 0, island: 0 });
      await this.restart(machine);
    }
  }

  // Money

  /** Sends a wallet's transfer to some node. About half of them spend coins that came with an earlier transfer. */
  private async pay(wallet: FundedChain<Receiver>): Promise<void> {
    const machine = this.random.pick(this.running);
    if (!machine) return;
    const { height } = machine.network!.node;
    // Fees are random, so that a competing block with fewer transactions can earn more.
    const fee = 100_000 * (1 + this.random.below(100));
    const got = this.random.below(2)
      ? this.random.pick(this.payments.filter(({ state }) => state === 'taken'))
      : undefined;
    const amount = got ? got.amount - BigInt(fee) : BigInt(1e10 + this.payments.length);
    const to = this.random.pick(receivers.filter((name) => name !== got?.to));
    const picture = Buffer.from(`Picture ${this.payments.length}`);
    const remark = { picture: await saveBlob(wallet.node, picture) };
    const transfer = await wallet.create(got?.to ?? 'genesis', 'TRANSFER_ASSET', wallet.coins(amount), {
      recipientId: wallet.accounts[to].address,
      remark,
      fee: String(fee),
      timestamp: height * this.options.forgeInterval,
      applyBlockHeight: height + 1,
      effectiveBlockHeight: height + 5000,
    });
    if (got) got.state = 'passed on';
    const payment: Payment = { transfer, picture, to, amount, state: 'refused' };
    this.payments.push(payment);
    await send(machine, payment);
  }

  /** Sends transfers again that no node has accepted yet. */
  private async resendRefused(): Promise<void> {
    const machine = this.random.pick(this.running);
    if (!machine) return;
    for (const payment of this.payments) if (payment.state === 'refused') await send(machine, payment);
  }

  // Checks at the end

  private haveSameLastBlock(): boolean {
    const ends = this.machines.map(({ network }) =>
      String(network!.node.blocks.column('signature', network!.node.height)),
    );
    return new Set(ends).size === 1;
  }

  private check(): string[] {
    const problems = [...this.wronglyDropped];
    const [first] = this.machines;
    const { node } = first.network!;
    const chains = this.machines.map(({ network }) => `${network!.node.height} ${network!.node.stateHash()}`);
    if (new Set(chains).size > 1) problems.push(`Several chains: ${chains.join(', ')}`);
    const lost = this.payments.filter(({ transfer }) => countOf(first, transfer) !== 1);
    if (lost.length) problems.push(`${lost.length} transfers are not there once`);
    for (const { name, store } of this.machines) {
      const blobs = store.all('SELECT hash FROM node_blob').length;
      if (blobs !== this.payments.length) problems.push(`${name} has ${blobs} pictures`);
    }

    let rewards = 0n;
    for (let height = 2; height <= node.height; height++)
      rewards += BigInt(node.blocks.byHeight(height)!.reward);
    const coins = coinsIn(first.store, node);
    const expected = this.coins + rewards;
    if (coins !== expected) problems.push(`There are ${coins} coins, not ${expected}`);
    return problems;
  }
}

/** Used memory in megabytes. With `--expose-gc`, garbage is collected first. */
function measureHeap(): number {
  void globalThis.gc?.();
  return Math.round(process.memoryUsage().heapUsed / 1e6);
}

const receivers = ['alice', 'bob', 'carol'] as const;
type Receiver = (typeof receivers)[number];

interface Payment {
  readonly transfer: Transaction;
  readonly picture: Uint8Array;
  readonly to: Receiver;
  readonly amount: bigint;
  /** 'taken': a node has accepted the transfer. 'passed on': a later transfer spends its coins. */
  state: 'refused' | 'taken' | 'passed on';
}

/** The sum of the main asset in all accounts. */
function coinsIn(store: Store, { config: { magic, assetType } }: ChainNode): bigint {
  const accounts = new ChainState(store, magic).accounts.find({});
  return accounts.reduce((sum, { assets }) => sum + (assets.get(assetKey(magic, assetType)) ?? 0n), 0n);
}

/** Sends a transfer to a node. A node that is behind may refuse the transfer for now. */
async function send({ network }: Machine, payment: Payment): Promise<void> {
  await saveBlob(network!.node, payment.picture);
  await network!.send(payment.transfer).then(
    () => (payment.state = 'taken'),
    () => undefined,
  );
}

function countOf({ network }: Machine, { signature }: Transaction): number {
  return network!.node.blocks.countSignatures([signature], { start: 1, end: Number.MAX_SAFE_INTEGER });
}

/**
 * A peer that announces blocks which nobody has. Asked for them, it sends true blocks mixed with invented ones, or an
 * error, or nothing at all.
 */
class Liar {
  private readonly channel: ChainChannel;
  private readonly keypair = createKeypair('liar');
  private promised?: BlockModel;

  constructor(
    private readonly victim: ChainNode,
    private readonly endpoint: Parameters<typeof ChainChannel.create>[1],
    private readonly random: SeededRandom,
  ) {
    this.channel = ChainChannel.create(victim.core.moduleMap, endpoint);
    this.channel.on('onQueryBlock', ({ query }) => {
      const mood = this.random.below(8);
      if (mood === 0) return new Promise(() => {});
      if (mood === 1) throw new Error('No');
      if (query.signature) return { block: this.promised };
      return { block: this.victim.blocks.byHeight(query.height) ?? this.forge(query.height) };
    });
    this.channel.on('onNewBlock', () => {
      this.begin();
      return true;
    });
  }

  begin(): void {
    this.promised = this.forge(this.victim.height + this.random.below(5));
    const [cmd, binary] = this.channel.initBroadcastBlockArg(this.promised);
    void this.channel._sendWithBinaryData(cmd, binary);
    const noise = Uint8Array.from({ length: this.random.below(100) }, () => this.random.below(256));
    this.endpoint.postMessage(this.random.below(2) ? noise : this.nonsense(noise));
  }

  private nonsense(binary: Uint8Array): Uint8Array {
    const cmd = this.random.below(5000);
    return new ChainChannelMessage({
      version: 1,
      req_id: this.random.below(50),
      cmd,
      binary,
      messageVersion: 2,
    }).getBytes();
  }

  private forge(height: number): BlockModel {
    const { blocks, config } = this.victim;
    const previous = blocks.byHeight(height - 1);
    const block = (previous ?? blocks.last).with({
      height,
      timestamp: (previous ?? blocks.last).timestamp + config.forgeInterval,
      previousBlockSignature: previous?.signature ?? 'ab'.repeat(64),
      generatorPublicKeyBuffer: this.keypair.publicKey,
    });
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), this.keypair.secretKey);
    return block;
  }
}
