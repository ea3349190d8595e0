import { bytesToHex } from '@noble/hashes/utils.js';
import type { AssetsChange } from '#chain-core/host/chain-state';
import { addressOf } from '#chain-core/model/accounts/account-keys';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from '#chain-core/node';
import { spelledEvent, type HoldingWord } from '#chain-core/transactions/types/apply-events';
import { holdingKinds, type HoldingKind } from '#chain-core/transactions/types/holdings';
import { subjectOf } from './block-store';
import {
  assetKey,
  type Account,
  type ChainState,
  type FrozenAmount,
  type PossessionKind,
  type PossessionRow,
} from './chain-state';

/** Brings the events of transactions into the state of a chain. Whether they may happen was judged before. */
export class Bookings {
  /** Under the words that the chain has for the events. */
  private readonly booking = new Map<string, Booking>();
  private readonly mainAsset: string;
  height = 0;
  /** All transactions that took effect in the block, those inside others included, by their ids. */
  readonly applied = new Map<string, Transaction>();
  /** Ids of transactions that do not go by their signatures. */
  private readonly ids = new Map<string, string>();
  private lastId = '';
  /** Who has sent something about what, as `aboutKey` puts it: of any type, and of each. */
  private readonly about = new Map<string, true>();
  /** How many of them each account has sent. */
  readonly sent = new Map<string, number>();
  /** What they gave and took: by account, then by asset. */
  readonly changes = new Map<string, Map<string, bigint>>();

  constructor(
    readonly state: ChainState,
    readonly config: ChainConfig,
  ) {
    this.mainAsset = assetKey(config.magic, config.assetType);
    for (const [name, booking] of Object.entries({ ...ownBookings, ...possessionBookings })) {
      this.booking.set(spelledEvent(name as ApplyEventName, config.generation.name), booking as Booking);
    }
  }

  get events(): Iterable<string> {
    return this.booking.keys();
  }

  /** The first block begins with the main asset, all of which the genesis account has. */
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
    this.applied.clear();
    this.about.clear();
    this.ids.clear();
    this.sent.clear();
    this.changes.clear();
    this.returnExpired();
  }

  take(event: ApplyTransactionEvent): void {
    this.booking.get(event.type)?.(event.applyInfo as never, this, event);
  }

  /** What nobody claimed in time goes back to those from whom it came. */
  private returnExpired(): void {
    const { state, height } = this;
    for (const frozen of state.frozen.findBelow('maxEffectiveHeight', height)) {
      state.frozen.remove(frozen);
      if (frozen.amount) this.move(frozen.address, assetKey(frozen.magic, frozen.assetType), frozen.amount);
    }
    for (const possession of state.possessions.findBelow('frozenUntil', height)) {
      state.possessions.put({ ...possession, ...RELEASED });
    }
  }

  move(address: string, asset: string, amount: bigint): void {
    this.state.move(address, asset, amount);
    let changes = this.changes.get(address);
    if (!changes) this.changes.set(address, (changes = new Map()));
    this.note(changes, asset, (changes.get(asset) ?? 0n) + amount);
  }

  /** Whether the block in the making has such a transaction of the account. */
  hasSent(sender: string, about: string, type?: string): boolean {
    return this.about.has(aboutKey(sender, about, type));
  }

  noteTransaction(transaction: Transaction): void {
    const { signature, senderId, type } = transaction;
    const call = this.ids.get(MACRO_CALL);
    if (call) this.nameResult(call, transaction);
    this.lastId = this.ids.get(signature) ?? signature;
    if (this.lastId !== signature) this.note(this.ids, signature, undefined);
    this.note(this.applied, this.lastId, transaction);
    this.note(this.sent, senderId, (this.sent.get(senderId) ?? 0) + 1);
    const about = subjectOf(transaction);
    if (!about) return;
    this.note(this.about, aboutKey(senderId, about), true);
    this.note(this.about, aboutKey(senderId, about, type), true);
  }

  /** The transaction of which the last event told has a macro called: its result comes next. */
  noteMacroCall(): void {
    this.note(this.ids, MACRO_CALL, this.lastId);
  }

  /** What a macro yields has the signatures of its template. By these, the next call would be a repetition. */
  private nameResult(call: string, result: Transaction): void {
    this.note(this.ids, MACRO_CALL, undefined);
    const whole = [result];
    for (const { carried } of whole) whole.push(...carried);
    for (const [place, { signature }] of whole.entries()) {
      this.note(this.ids, signature, call + place.toString(16).padStart(4, '0'));
    }
  }

  /** Sets what is known of the block that is being made, or unsets it. With a refused transaction it is as before. */
  note<K, V>(notes: Map<K, V>, key: K, value: V | undefined): void {
    const before = notes.get(key);
    const set = (value: V | undefined) => (value === undefined ? notes.delete(key) : notes.set(key, value));
    set(value);
    this.state.remember(() => set(before));
  }

  pay(address: string, amount: bigint): void {
    this.move(address, this.mainAsset, amount);
  }

  /** Of the main asset. */
  balanceOf(address: string): bigint {
    return this.state.account(address).assets.get(this.mainAsset) ?? 0n;
  }

  change(address: string, changes: Partial<Account>): void {
    this.state.accounts.put({ ...this.state.account(address), ...changes });
  }

  /** Gives a part of a frozen amount to an account. */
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

  /** The same, as the chain core asks for it. */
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
/** What all issued possessions tell of themselves. */
type Issue = Pick<
  ApplyEvents['registerLocationName'],
  'address' | 'sourceChainMagic' | 'sourceChainName' | 'possessorAddress' | 'status'
>;
type Booking<Name extends ApplyEventName = ApplyEventName> = (
  info: ApplyEvents[Name],
  books: Bookings,
  event: ApplyTransactionEvent,
) => void;
type BookingsOf<Name extends ApplyEventName> = { readonly [N in Name]: Booking<N> };

/** The key of the last macro call, until its result is there. */
const MACRO_CALL = '';
const RELEASED = { status: 0, frozenId: undefined, frozenUntil: undefined };

/** The events that every kind of possession but the factories has. */
type PossessionEvent = `${'frozen' | 'unfrozen'}${HoldingWord}` | `change${HoldingWord}Possessor`;

/** For events that only have something checked, or announce a transaction that follows. */
const nothing = (): void => undefined;

const ownBookings: BookingsOf<Exclude<ApplyEventName, PossessionEvent>> = {
  // Amounts

  fee({ address, amount, publicKeyBuffer }, books, { transaction }) {
    books.noteTransaction(transaction);
    books.pay(address, BigInt(amount));
    if (!books.state.account(address).publicKey)
      books.change(address, { publicKey: bytesToHex(publicKeyBuffer!) });
  },
  count: nothing,
  payTax: nothing,
  asset({ address, assetInfo, amount }, books) {
    books.move(address, assetKey(assetInfo.magic, assetInfo.assetType), BigInt(amount));
  },

  frozenAsset({ address, assetInfo, amount, sourceAmount, frozenId, ...info }, books) {
    const { magic, assetType } = assetInfo;
    const { state, config } = books;
    books.move(address, assetKey(magic, assetType), BigInt(amount));
    // One offer can hold back an amount of an asset, and in the same asset the taxes of other things.
    const before = state.frozen.get(address, frozenId, assetType, magic)?.amount ?? 0n;
    state.frozen.put({
      address,
      frozenId,
      magic,
      assetType,
      chainName: state.assets.get(magic, assetType)?.chainName ?? config.chainName,
      amount: before + BigInt(sourceAmount),
      minEffectiveHeight: info.minEffectiveHeight,
      maxEffectiveHeight: info.maxEffectiveHeight,
      remainUnfrozenTimes: info.totalUnfrozenTimes,
    });
  },
  unfrozenAsset({ address, recipientId, frozenId, assetInfo, sourceAmount }, books) {
    books.claim(books.frozen(recipientId, frozenId, assetInfo), BigInt(sourceAmount), address);
  },
  /** With the last signature that is needed, the recipient gets the amount. */
  signForAsset({ frozenAddress, frozenId, assetInfo, recipientId }, books) {
    const frozen = books.frozen(frozenAddress, frozenId, assetInfo);
    const isLast = frozen.remainUnfrozenTimes === 1;
    books.claim(frozen, isLast ? frozen.amount : 0n, recipientId);
  },

  // Assets

  issueAsset({ address, genesisAddress, assetInfo, sourceAmount, sourceChainName }, books) {
    const { magic, assetType } = assetInfo;
    const issued = BigInt(sourceAmount);
    books.state.assets.put({
      magic,
      assetType,
      chainName: sourceChainName,
      applyAddress: address,
      genesisAddress,
      issued,
      destroyed: 0n,
      circulated: issued,
    });
    books.state.claims.put({ kind: 'currency', name: assetType, about: { magic } });
    books.move(genesisAddress, assetKey(magic, assetType), issued);
  },
  increaseAsset({ address, assetInfo: { magic, assetType }, sourceAmount }, books) {
    const asset = required(books.state.assets.get(magic, assetType), `There is no asset ${assetType}`);
    const [issued, circulated] = [asset.issued, asset.circulated].map((sum) => sum + BigInt(sourceAmount));
    books.state.assets.put({ ...asset, issued, circulated });
    books.move(address, assetKey(magic, assetType), BigInt(sourceAmount));
  },
  /** The account that applied for the asset was given the amount just before. */
  destroyAsset({ assetsApplyAddress, assetInfo, sourceAmount }, books) {
    const { magic, assetType } = assetInfo;
    books.move(assetsApplyAddress, assetKey(magic, assetType), -BigInt(sourceAmount));
    destroy(books, assetInfo, sourceAmount);
  },
  /** The sender has paid the amount just before. */
  destroyMainAsset({ assetInfo, sourceAmount }, books) {
    destroy(books, assetInfo, sourceAmount);
  },

  // Accounts

  setUsername({ address, alias }, books) {
    books.state.claims.put({ kind: 'alias', name: alias, about: { address } });
    books.change(address, { username: alias });
  },
  setSecondPublicKey({ address, secondPublicKeyBuffer }, books) {
    books.change(address, { secondPublicKey: bytesToHex(secondPublicKeyBuffer) });
  },
  frozenAccount: ({ address, accountStatus }, books) => books.change(address, { accountStatus }),
  registerToDelegate: ({ address }, books) => books.change(address, { delegateSince: books.height }),
  acceptVote: ({ address }, books) => books.change(address, { acceptsVotes: 1 }),
  rejectVote: ({ address }, books) => books.change(address, { acceptsVotes: 0 }),
  voteEquity({ address: voter, recipientId: delegate, sourceEquity }, { state, config, height }) {
    const round = String(Math.ceil(height / config.blockPerRound));
    const before = state.votes.get(round, voter, delegate)?.equity ?? 0n;
    state.votes.put({ round, voter, delegate, equity: before + BigInt(sourceEquity) });
  },

  // Possessions

  issueDApp(info, books) {
    const { type, purchaseAsset } = info;
    books.issue('DApp', info.dappid, info, { details: { type, purchaseAsset } });
  },
  registerLocationName(info, books) {
    const [, ...parent] = info.name.split('.');
    const type = parent.length > 1 ? 'MULTI_LEVEL' : 'TOP_LEVEL';
    books.issue('LocationName', info.name, info, {
      parent: parent.join('.'),
      details: { type, records: {} },
    });
  },
  cancelLocationName({ sourceChainMagic, name, status }, books) {
    books.changePossession('LocationName', sourceChainMagic, name, () => ({ status }));
  },
  setLnsManager({ sourceChainMagic, name, manager }, books) {
    books.changePossession('LocationName', sourceChainMagic, name, () => ({ manager }));
  },
  setLnsRecordValue({ sourceChainMagic, name, addRecord, deleteRecord }, books) {
    books.changePossession('LocationName', sourceChainMagic, name, ({ details }) => {
      const records = structuredClone(details['records']) as Record<string, Record<string, true>>;
      const [added, deleted] = [addRecord, deleteRecord] as (NameRecord | undefined)[];
      if (deleted) delete records[deleted.recordType]?.[deleted.recordValue];
      if (added) records[added.recordType] = { ...records[added.recordType], [added.recordValue]: true };
      return { details: { ...details, records } };
    });
  },
  issueEntityFactoryByFrozen: issueFactory,
  issueEntityFactoryByDestroy: issueFactory,
  issueEntityV1: (info, books) => issueEntities(info, [info], books),
  issueEntityMultiV1: (info, books) => issueEntities(info, info.entityStructList as EntityStruct[], books),
  destroyEntity({ sourceChainMagic, entityId, status }, books) {
    books.changePossession('Entity', sourceChainMagic, entityId, () => ({ status }));
  },
  issueCertificate(info, books) {
    const { type, issueId } = info;
    books.issue('Certificate', info.certificateId, info, { details: { type, issueId } });
  },
  destroyCertificate({ sourceChainMagic, certificateId, status }, books) {
    books.changePossession('Certificate', sourceChainMagic, certificateId, () => ({ status }));
  },

  // Chains

  registerChain({ genesisBlock }, { state }) {
    const { magic, chainName, assetType } = genesisBlock as Record<string, string>;
    state.claims.put({ kind: 'chain', name: magic, about: genesisBlock });
    state.claims.put({ kind: 'magic', name: magic, about: { chainName } });
    for (const name of [chainName, assetType]) state.claims.put({ kind: 'currency', name, about: { magic } });
  },
  /** The recipient has been given the amount just before. It may be the first of its asset here. */
  migrateCertificate({ migrateCertificateId, assetInfo: { magic, assetType }, assets }, { state }) {
    state.claims.put({ kind: 'migration', name: migrateCertificateId, about: {} });
    const asset = state.assets.get(magic, assetType);
    const chain = state.claims.get('chain', magic)?.about as { chainName?: string } | undefined;
    state.assets.put({
      magic,
      assetType,
      chainName: asset?.chainName ?? chain?.chainName ?? '',
      applyAddress: asset?.applyAddress ?? '',
      genesisAddress: asset?.genesisAddress ?? '',
      issued: (asset?.issued ?? 0n) + BigInt(assets),
      destroyed: asset?.destroyed ?? 0n,
      circulated: (asset?.circulated ?? 0n) + BigInt(assets),
    });
  },
  promiseResolve: nothing,
  macroCall: (_, books) => books.noteMacroCall(),
};

const possessionBookings = Object.fromEntries(
  Object.values(holdingKinds).flatMap(({ word, id }: HoldingKind) => {
    type Info = Record<string, string> & { readonly maxEffectiveHeight: number };
    const change =
      (changes: (info: Info) => Partial<PossessionRow>) =>
      (info: Info, books: Bookings): void =>
        books.changePossession(word, info['sourceChainMagic'], info[id], () => changes(info));
    return Object.entries({
      [`frozen${word}`]: change((info) => ({
        status: 17,
        frozenId: info['frozenId'],
        frozenUntil: info.maxEffectiveHeight,
      })),
      [`unfrozen${word}`]: change((info) => ({ ...RELEASED, possessor: info['possessorAddress'] })),
      [`change${word}Possessor`]: change((info) => ({ possessor: info['possessorAddress'] })),
    });
  }),
);

interface NameRecord {
  readonly recordType: number;
  readonly recordValue: string;
}

interface EntityStruct {
  readonly entityId: string;
  readonly taxAssetPrealnum: string;
}

function aboutKey(sender: string, about: string, type = ''): string {
  return `${sender} ${type} ${about}`;
}

function destroy({ state }: Bookings, { magic, assetType }: AssetInfo, amount: string): void {
  const asset = required(state.assets.get(magic, assetType), `There is no asset ${assetType}`);
  state.assets.put({ ...asset, destroyed: asset.destroyed + BigInt(amount) });
}

function issueFactory(info: ApplyEvents['issueEntityFactoryByFrozen'], books: Bookings): void {
  const { factoryId, entityPrealnum, entityFrozenAssetPrealnum, purchaseAssetPrealnum } = info;
  const details = { entityPrealnum, issued: 0, entityFrozenAssetPrealnum, purchaseAssetPrealnum };
  books.issue('EntityFactory', factoryId, info, { details });
}

function issueEntities(
  info: ApplyEvents['issueEntityV1' | 'issueEntityMultiV1'],
  entities: readonly EntityStruct[],
  books: Bookings,
): void {
  const { factoryId, issueId, sourceChainMagic } = info;
  for (const { entityId, taxAssetPrealnum } of entities) {
    books.issue('Entity', entityId, info, { parent: factoryId, details: { issueId, taxAssetPrealnum } });
  }
  books.changePossession('EntityFactory', sourceChainMagic, factoryId, ({ details }) => ({
    details: { ...details, issued: (details['issued'] as number) + entities.length },
  }));
}

function required<T>(value: T | undefined, lack: string): T {
  if (value === undefined) throw new ReferenceError(lack);
  return value;
}
