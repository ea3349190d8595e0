import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { addressOf } from '#chain-core/model/accounts/account-keys';
import type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from '#chain-core/node';
import { spelledEvent } from '#chain-core/transactions/types/apply-events';
import { BlockNotes } from './block-notes';
import {
  assetKey,
  type Account,
  type Asset,
  type ChainState,
  type FrozenAmount,
  type PossessionKind,
  type PossessionRow,
} from './chain-state';
import { eventBookings, RELEASED, type Booking } from './event-bookings';

/** A change of an account's balance; negative when the account pays. */
export interface Movement {
  readonly address: string;
  readonly asset: string;
  readonly amount: bigint;
}

/** The most expired amounts that a block returns, and the most possessions. Strangers can let any number expire. */
const MOST_RETURNED = 10_000;

/** Applies the events of transactions to a chain's state. Relies on the chain core to check them. */
export class Bookings {
  /** The functions that apply events, by the chain core's names for the events. */
  private readonly booking = new Map<string, Booking>();
  private readonly mainAsset: string;
  readonly notes = new BlockNotes(this.state);
  /** The balance changes since the last block, in their order: also those of refused transactions, but no rewards. */
  readonly movements: Movement[] = [];
  /** The height of the next block. */
  height = 0;

  constructor(
    readonly state: ChainState,
    readonly config: ChainConfig,
  ) {
    this.mainAsset = assetKey(config.magic, config.assetType);
    for (const [name, booking] of Object.entries(eventBookings)) {
      this.booking.set(spelledEvent(name as ApplyEventName, config.generation.name), booking as Booking);
    }
  }

  /** The round of the next block. */
  get round(): number {
    return this.roundOf(this.height);
  }

  roundOf(height: number): number {
    return Math.ceil(height / this.config.blockPerRound);
  }

  get events(): Iterable<string> {
    return this.booking.keys();
  }

  /** Begins the state of a new chain: the genesis account gets the first supply of the main asset. */
  beginChain(): void {
    const { config, state } = this;
    const { magic, assetType, chainName, generatorPublicKey, initials, genesisAmount } = config;
    const address = addressOf(generatorPublicKey, initials);
    this.begin(1);
    state.assets.put({
      magic,
      assetType,
      chainName,
      applyAddress: address,
      genesisAddress: address,
      issued: config.generation.delegates ? config.totalMainAssets : BigInt(config.maxSupply),
      destroyed: 0n,
      circulated: BigInt(genesisAmount),
    });
    state.claims.put({ kind: 'magic', name: magic, about: { chainName } });
    for (const name of [chainName, assetType]) state.claims.put({ kind: 'currency', name, about: { magic } });
    this.pay(address, BigInt(genesisAmount));
  }

  begin(height: number): void {
    this.height = height;
    this.notes.begin();
    this.movements.length = 0;
    this.returnExpired();
  }

  apply(event: ApplyTransactionEvent): void {
    const asset = (event.applyInfo as Partial<ApplyEvents['asset']> | undefined)?.assetInfo;
    if (asset) this.notes.noteStatistic(asset, event.transaction.type);
    this.booking.get(event.type)?.(event.applyInfo, this, event);
  }

  /**
   * Returns to their owners the frozen amounts and possessions that were not claimed in time. If too many have expired,
   * the next blocks return the rest. To be called before the block changes anything else.
   */
  private returnExpired(): void {
    const { state, height } = this;
    for (const frozen of state.frozen.settledBelow('maxEffectiveHeight', height, MOST_RETURNED)) {
      state.frozen.remove(frozen);
      if (frozen.amount) this.move(frozen.address, assetKey(frozen.magic, frozen.assetType), frozen.amount);
    }
    for (const possession of state.possessions.settledBelow('frozenUntil', height, MOST_RETURNED)) {
      state.possessions.put({ ...possession, ...RELEASED });
    }
  }

  move(address: string, asset: string, amount: bigint): void {
    this.state.move(address, asset, amount);
    this.notes.noteChange(address, asset, amount);
    this.movements.push({ address, asset, amount });
  }

  pay(address: string, amount: bigint): void {
    this.move(address, this.mainAsset, amount);
  }

  /** The account's balance of the main asset. */
  balanceOf(address: string): bigint {
    return this.state.account(address).assets.get(this.mainAsset) ?? 0n;
  }

  change(address: string, changes: Partial<Account>): void {
    this.state.accounts.put({ ...this.state.account(address), ...changes });
  }

  /** Counts a claim to a frozen amount, and pays the claimed part, which may be 0, to an account. */
  claim(frozen: FrozenAmount, amount: bigint, to: string): void {
    const { remainUnfrozenTimes: times } = frozen;
    if (amount > frozen.amount) throw new RangeError(`${frozen.frozenId} holds less than ${amount}`);
    this.state.frozen.put({
      ...frozen,
      amount: frozen.amount - amount,
      remainUnfrozenTimes: times === undefined ? undefined : times - 1,
    });
    if (amount) this.move(to, assetKey(frozen.magic, frozen.assetType), amount);
  }

  asset({ magic, assetType }: AssetInfo): Asset {
    return required(this.state.assets.get(magic, assetType), `There is no asset ${assetType}`);
  }

  frozen(address: string, frozenId: string, { magic, assetType }: AssetInfo): FrozenAmount {
    const frozen = this.state.frozen.get(address, frozenId, assetType, magic);
    return required(frozen, `${address} has frozen no ${assetType} by ${frozenId}`);
  }

  issue(kind: PossessionKind, id: string, info: Issue, more: Partial<PossessionRow> = {}): void {
    this.state.possessions.put({
      kind,
      id,
      magic: info.sourceChainMagic,
      chainName: info.sourceChainName,
      possessor: info.possessorAddress,
      applicant: info.address,
      status: info.status,
      details: {},
      ...more,
    });
  }

  changePossession(
    kind: PossessionKind,
    magic: string,
    id: string,
    changes: (possession: PossessionRow) => Partial<PossessionRow>,
  ): void {
    const possession = required(this.state.possessions.get(kind, magic, id), `There is no ${kind} ${id}`);
    this.state.possessions.put({ ...possession, ...changes(possession) });
  }
}

type AssetInfo = ApplyEvents['asset']['assetInfo'];

/** Fields that every possession has when it is issued. */
type Issue = Pick<
  ApplyEvents['registerLocationName'],
  'address' | 'sourceChainMagic' | 'sourceChainName' | 'possessorAddress' | 'status'
>;

function required<T>(value: T | undefined, lack: string): T {
  if (value === undefined) throw new ReferenceError(lack);
  return value;
}
