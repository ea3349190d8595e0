/*
 * Turns the events that transactions cause into changes of the node's state, through one lookup
 * table from event name to handler. A handler gets the event's data and the books, and writes
 * balances, accounts, assets, votes, claims or possessions through them. Most handlers are written
 * out by hand, while those that freeze, release or hand over possessions are generated from the
 * list of holding kinds. Order matters between events: some handlers rely on the balance change
 * that the preceding event has already booked. Handlers return nothing and keep no state of their
 * own.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { STATUS } from '#chain-core/model/statuses';
import type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from '#chain-core/node';
import type { PossessionEventName } from '#chain-core/transactions/types/apply-events';
import { holdingKinds, type HoldingKind } from '#chain-core/transactions/types/holdings';
import type { Bookings } from './bookings';
import { assetKey, type PossessionRow } from './chain-state';

/** A function that applies one event to the state. */
export type Booking<Name extends ApplyEventName = ApplyEventName> = (
  info: ApplyEvents[Name],
  books: Bookings,
  event: ApplyTransactionEvent,
) => void;
/**
 * Requires a handler for each name, so a new event without one fails to compile, unless it is a
 * possession event.
 */
type BookingsOf<Name extends ApplyEventName> = { readonly [N in Name]: Booking<N> };

/**
 * The keys with undefined are needed: spread into a set of changes, they overwrite the old freeze,
 * whereas missing keys would leave it in place.
 */
export const RELEASED = { status: 0, frozenId: undefined, frozenUntil: undefined };

/** Handles events that do not change the state: they serve checks or statistics, or announce another transaction. */
const nothing = (): void => undefined;

const ownBookings: BookingsOf<Exclude<ApplyEventName, PossessionEventName>> = {
  // Amounts

  fee({ address, amount, publicKeyBuffer }, books, { transaction }) {
    books.notes.noteTransaction(transaction);
    books.pay(address, BigInt(amount));
    // The key is stored only while the account has none, so later fees do not write it again. The
    // event must carry the key in that case, because the assertion does not check it at run time.
    if (!books.state.account(address).publicKey)
      books.change(address, { publicKey: bytesToHex(publicKeyBuffer!) });
  },
  count: nothing,
  payTax: nothing,
  // The amount is a signed change of the balance: a payment arrives as a negative number and a
  // receipt as a positive one.
  asset({ address, assetInfo, amount }, books) {
    books.move(address, assetKey(assetInfo.magic, assetInfo.assetType), BigInt(amount));
  },

  // Two amounts play different parts here: `amount` is the signed change of the balance, and
  // `sourceAmount` is the positive sum that is set aside. Freezing 100 moves -100 and adds 100 to
  // the frozen row.
  frozenAsset({ address, assetInfo, amount, sourceAmount, frozenId, ...info }, books) {
    const { totalUnfrozenTimes: times } = info;
    const { magic, assetType } = assetInfo;
    const { state, config } = books;
    books.move(address, assetKey(magic, assetType), BigInt(amount));
    // Adds up, because a stake can grow, and so can the deposit for the entities that a macro issues.
    const before = state.frozen.get(address, frozenId, assetType, magic);
    // The row belongs to one account, frozenId and asset, so a second event with the same key is
    // merged into it. For example, 100 frozen until 50 and then 30 until 20 give 130 with a
    // minimum height of 50. The maximum height comes from the latest event, and the remaining
    // times add up only if that event brings a count.
    state.frozen.put({
      address,
      frozenId,
      magic,
      assetType,
      chainName: state.assets.get(magic, assetType)?.chainName ?? config.chainName,
      amount: (before?.amount ?? 0n) + BigInt(sourceAmount),
      // An addition to a stake must not release the earlier part sooner.
      minEffectiveHeight: Math.max(before?.minEffectiveHeight ?? 0, info.minEffectiveHeight),
      maxEffectiveHeight: info.maxEffectiveHeight,
      remainUnfrozenTimes: times && times + (before?.remainUnfrozenTimes ?? 0),
    });
  },
  // Here `recipientId` is the account under which the amount was frozen, and `address` is the one
  // that receives it. A grabbed gift shows why: its transaction goes to the giver, but the grabber
  // gets the money.
  unfrozenAsset({ address, recipientId, frozenId, assetInfo, sourceAmount }, books) {
    books.claim(books.frozen(recipientId, frozenId, assetInfo), BigInt(sourceAmount), address);
  },
  /** The recipient gets the whole amount once enough trustees have signed. */
  signForAsset({ frozenAddress, frozenId, assetInfo, recipientId }, books) {
    const frozen = books.frozen(frozenAddress, frozenId, assetInfo);
    // Must be read before the claim, as nothing else in this handler lowers the count. With a
    // count of 2, the first signature claims 0n and leaves the amount whole; the next one finds 1
    // and claims all of it.
    const isLast = frozen.remainUnfrozenTimes === 1;
    books.claim(frozen, isLast ? frozen.amount : 0n, recipientId);
  },

  // Assets

  issueAsset({ address, genesisAddress, assetInfo, sourceAmount, sourceChainName }, books) {
    // The applicant and the owner of the new amount are different accounts: `address` is only
    // recorded as the applicant, while the whole issue goes to `genesisAddress`.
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
    // Uses the same kind of claim as the names in registerChain, so asset types and the names of
    // registered chains share one namespace.
    books.state.claims.put({ kind: 'currency', name: assetType, about: { magic } });
    books.move(genesisAddress, assetKey(magic, assetType), issued);
  },
  increaseAsset({ address, assetInfo, sourceAmount }, books) {
    const asset = books.asset(assetInfo);
    // Both sums grow by the same amount: after an issue of 1000, an increase by 500 makes both
    // 1500. What has been destroyed stays as it was.
    const [issued, circulated] = [asset.issued, asset.circulated].map((sum) => sum + BigInt(sourceAmount));
    books.state.assets.put({ ...asset, issued, circulated });
    books.move(address, assetKey(asset.magic, asset.assetType), BigInt(sourceAmount));
  },
  /** The event before this one has paid the amount to the account that applied for the asset. */
  destroyAsset({ assetsApplyAddress, assetInfo, sourceAmount }, books) {
    const { magic, assetType } = assetInfo;
    // Takes back what the preceding event paid in, so the applicant's balance ends where it began.
    // Without that earlier payment, this would take the applicant's own holdings.
    books.move(assetsApplyAddress, assetKey(magic, assetType), -BigInt(sourceAmount));
    destroy(books, assetInfo, sourceAmount);
  },
  /** The event before this one has subtracted the amount from the sender's balance. */
  destroyMainAsset({ assetInfo, sourceAmount }, books) {
    // Only the asset's totals change here. Subtracting from a balance as well would charge the
    // sender twice.
    destroy(books, assetInfo, sourceAmount);
  },

  // Accounts

  setUsername({ address, alias }, books) {
    // The claim leads from the name to the address, and the account's own field leads back, so
    // both must be written together.
    books.state.claims.put({ kind: 'alias', name: alias, about: { address } });
    books.change(address, { username: alias });
  },
  setSecondPublicKey({ address, secondPublicKeyBuffer }, books) {
    books.change(address, { secondPublicKey: bytesToHex(secondPublicKeyBuffer) });
  },
  frozenAccount: ({ address, accountStatus }, books) => books.change(address, { accountStatus }),
  // Stores the height instead of a flag, because the elections look up a round's new delegates by
  // a range of heights.
  registerToDelegate: ({ address }, books) => books.change(address, { delegateSince: books.height }),
  acceptVote: ({ address }, books) => books.change(address, { acceptsVotes: 1 }),
  rejectVote: ({ address }, books) => books.change(address, { acceptsVotes: 0 }),
  voteEquity({ address: voter, recipientId: delegate, sourceEquity }, { state, round }) {
    // Votes of one voter for the same delegate add up within a round: 5 and then 3 are stored as
    // 8. Overwriting would lower the delegate's rank and give the voter back equity that he has
    // spent.
    const before = state.votes.get(round, voter, delegate)?.equity ?? 0n;
    state.votes.put({ round, voter, delegate, equity: before + BigInt(sourceEquity) });
  },

  // Possessions

  issueDApp(info, books) {
    const { type, purchaseAsset } = info;
    books.issue('DApp', info.dappid, info, { details: { type, purchaseAsset } });
  },
  registerLocationName(info, books) {
    // Cuts off the first label; the rest is the parent. With a chain called `main`, `shop.main`
    // has the parent `main` and is TOP_LEVEL, while `a.shop.main` has the parent `shop.main` and
    // is MULTI_LEVEL.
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
      // Works on a deep copy, since the deletion below would otherwise alter the records inside
      // the previous row.
      const records = structuredClone(details['records']) as Record<string, Record<string, true>>;
      const [added, deleted] = [addRecord, deleteRecord] as (NameRecord | undefined)[];
      // Deletes before it adds, so a value named in both stays. Replacing `one` by `two` under
      // type 0 turns `{0: {one: true}}` into `{0: {two: true}}`. A type that has no records yet is
      // no error in either step.
      if (deleted) delete records[deleted.recordType]?.[deleted.recordValue];
      if (added) records[added.recordType] = { ...records[added.recordType], [added.recordValue]: true };
      return { details: { ...details, records } };
    });
  },
  issueEntityFactoryByFrozen: issueFactory,
  issueEntityFactoryByDestroy: issueFactory,
  // The event of a single entity has the fields of an entity struct itself, so it serves as its
  // own list of one.
  issueEntityV1: (info, books) => issueEntities(info, [info], books),
  issueEntityMultiV1: (info, books) => issueEntities(info, info.entityStructList as EntityStruct[], books),
  // The factory's `issued` figure is not lowered, so it counts the entities ever issued and not
  // those that still exist.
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
    // The magic is claimed twice: `chain` keeps the whole genesis block, from which
    // migrateCertificate later reads the chain's name, and `magic` keeps the name alone.
    state.claims.put({ kind: 'chain', name: magic, about: genesisBlock });
    state.claims.put({ kind: 'magic', name: magic, about: { chainName } });
    for (const name of [chainName, assetType]) state.claims.put({ kind: 'currency', name, about: { magic } });
  },
  /** The event before this one has paid the amount to the recipient. The asset may be new on this chain. */
  migrateCertificate({ migrateCertificateId, assetInfo: { magic, assetType }, assets }, { state }) {
    // The claim's existence is the whole information, so it has nothing to say about itself.
    state.claims.put({ kind: 'migration', name: migrateCertificateId, about: {} });
    // For a known asset, the incoming amount is added to its totals and its other fields are kept.
    // For a new one, the sums start at zero and the chain's name comes from its registration, if
    // there is one.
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
  macroCall: nothing,
};

/** Gives a possession to an account. If that is a new owner, the manager loses his right. */
function handOver({ possessor, manager }: PossessionRow, to: string): Partial<PossessionRow> {
  // The comparison matters for a release, which can return a possession to the account that
  // already owns it. The manager then stays.
  return { possessor: to, manager: to === possessor ? manager : undefined };
}

/**
 * Builds three handlers for each kind of holding, under the event names that the kind itself
 * lists. These names must differ between kinds, because a later entry replaces an earlier one with
 * the same name.
 */
const possessionBookings = Object.fromEntries(
  Object.values(holdingKinds).flatMap(({ word, id, events }: HoldingKind) => {
    // The property that holds the id differs by kind and is known only at run time, hence this
    // loose type.
    type Info = Record<string, string> & { readonly maxEffectiveHeight: number };
    // Wraps a function that calculates changes into a full handler: it finds the row by kind,
    // chain and id, and passes the row as it was before the event.
    const change =
      (changes: (info: Info, before: PossessionRow) => Partial<PossessionRow>) =>
      (info: Info, books: Bookings): void =>
        books.changePossession(word, info['sourceChainMagic'], info[id], (before) => changes(info, before));
    return Object.entries({
      [events.freeze]: change((info) => ({
        status: STATUS.FROZEN,
        frozenId: info['frozenId'],
        frozenUntil: info.maxEffectiveHeight,
      })),
      [events.release]: change(({ possessorAddress }, before) => ({
        ...RELEASED,
        ...handOver(before, possessorAddress),
      })),
      [events.handOver]: change(({ possessorAddress }, before) => handOver(before, possessorAddress)),
    });
  }),
);

/**
 * The generated part is keyed by plain strings, so the compiler does not notice a possession event
 * without a handler, as it does for the handwritten part.
 */
export const eventBookings = { ...ownBookings, ...possessionBookings };

interface NameRecord {
  readonly recordType: number;
  readonly recordValue: string;
}

interface EntityStruct {
  readonly entityId: string;
  readonly taxAssetPrealnum: string;
}

/**
 * Touches no balance; each caller has to make sure that the amount has left one.
 */
function destroy(books: Bookings, assetInfo: ApplyEvents['asset']['assetInfo'], amount: string): void {
  const asset = books.asset(assetInfo);
  books.state.assets.put({ ...asset, destroyed: asset.destroyed + BigInt(amount) });
}

function issueFactory(info: ApplyEvents['issueEntityFactoryByFrozen'], books: Bookings): void {
  const { factoryId, entityPrealnum, entityFrozenAssetPrealnum, purchaseAssetPrealnum } = info;
  // The count starts at zero and is raised by issueEntities. The prices are kept with the factory.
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
    // The parent links the entity to its factory; the elections count the entities of `forge` by
    // this field.
    books.issue('Entity', entityId, info, { parent: factoryId, details: { issueId, taxAssetPrealnum } });
  }
  // Raises the count once by the length of the list, so 4 issued and a list of 2 give 6. The
  // spread keeps the prices, which would be lost if `details` held the count alone.
  books.changePossession('EntityFactory', sourceChainMagic, factoryId, ({ details }) => ({
    details: { ...details, issued: (details['issued'] as number) + entities.length },
  }));
}
