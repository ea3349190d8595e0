/*
 * Builds the effects that freeze, release and hand over possessions from one table of kinds and
 * one shared routine. The table says where a kind is stored, how refusals name it and which tests
 * each action runs, in which order. An effect finds the possession, runs the tests on it, merges
 * in the fields that the action changes and writes the result to the judgment's book. The writing
 * comes last, so a failed test leaves the entry as it was. The checks for new possessors and new
 * ids are exported for the effects that issue possessions.
 */
import type { LocationName, Possession } from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import type { TransactionErrorIdName } from '#chain-core/model/errors/transaction-error-ids';
import { spelled } from '#chain-core/model/generation';
import { STATUS } from '#chain-core/model/statuses';
import type { HoldingWord } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';
import type { Effect } from './effect';

/**
 * DApp ids, location names, entities and certificates are frozen, released and handed over in the same way. The kinds
 * differ in their tests, and in the order of the tests, which decides the refusal that callers see.
 */
interface Kind {
  /**
   * The book's method for reading this kind. The same word tells `book.write` which sort of entry
   * it gets.
   */
  readonly lookup: 'getDApp' | 'getLocationName' | 'getEntity' | 'getCertificate';
  /**
   * The verifier's method that finds an existing possession; `changing` uses the entry that it
   * returns.
   */
  readonly exists: 'isDAppExist' | 'isLocationNameExist' | 'isEntityExist' | 'isCertificateExist';
  /** The name of the id's field in events; `shownId` is its name in refusals. */
  readonly id: string;
  /**
   * The two differ for location names: events carry `name`, refusals show `locationName`.
   */
  readonly shownId: string;
  /** Names of the kind in refusals: "dapp frozenId", "dapp possessor". */
  readonly words: readonly [frozen: string, possessed: string];
  /**
   * The first item is the key of the refusal, the second the name that `judgment.errorId` turns
   * into an error id. `notPossessor` is built the same way.
   */
  readonly taken: readonly [ErrorKey, TransactionErrorIdName];
  readonly notPossessor: readonly [ErrorKey, TransactionErrorIdName];
  readonly alreadyFrozen: ErrorKey;
  readonly notFrozen: ErrorKey;
  /**
   * Passed through `spelled` with the judgment's generation before use, so the key in the refusal
   * can depend on the generation.
   */
  readonly gone: ErrorKey;
  /**
   * Tests run from left to right and stop at the first failure. A frozen DApp of another account
   * is refused for its possessor, because `isOwn` comes first; a certificate in the same state is
   * refused as already frozen.
   */
  readonly freeze: readonly TestName[];
  readonly release: readonly TestName[];
  readonly handOver: readonly TestName[];
}

/**
 * The order inside `freeze`, `release` and `handOver` is behavior, not style: sorting the names or
 * making the kinds alike would change refusals.
 */
export const possessionKinds: Readonly<Record<HoldingWord, Kind>> = {
  DApp: {
    lookup: 'getDApp',
    exists: 'isDAppExist',
    id: 'dappid',
    shownId: 'dappid',
    words: ['dapp', 'dapp'],
    taken: ['DAPPID_IS_ALREADY_EXIST', 'DAPP_ALREADY_EXISTS'],
    notPossessor: ['ACCOUNT_NOT_DAPPID_POSSESSOR', 'ACCOUNT_NOT_DAPPID_POSSESSOR'],
    alreadyFrozen: 'DAPPID_ALREADY_FROZEN',
    notFrozen: 'DAPPID_NOT_FROZEN',
    gone: 'DAPPID_IS_NOT_EXIST',
    freeze: ['isOwn', 'isNotFrozen'],
    release: ['isFrozen', 'isFrozenByThis', 'isOfRecipient'],
    handOver: ['isNotFrozen', 'isOfSender'],
  },
  LocationName: {
    lookup: 'getLocationName',
    exists: 'isLocationNameExist',
    id: 'name',
    shownId: 'locationName',
    words: ['location name', 'locationName'],
    taken: ['LOCATION_NAME_IS_ALREADY_EXIST', 'LOCATION_NAME_ALREADY_EXIST'],
    notPossessor: ['ACCOUNT_NOT_LOCATION_NAME_POSSESSOR', 'ACCOUNT_NOT_LNS_POSSESSOR'],
    alreadyFrozen: 'LOCATION_NAME_ALREADY_FROZEN',
    notFrozen: 'LOCATION_NAME_NOT_FROZEN',
    gone: 'LOCATION_NAME_IS_NOT_EXIST',
    freeze: ['isNotFrozen', 'isTopLevel', 'isOwn', 'isThere'],
    release: ['isFrozen', 'isFrozenByThis', 'isTopLevel', 'isOfRecipient'],
    handOver: ['isTopLevel', 'isNotFrozen', 'isOfSender', 'isThere'],
  },
  Entity: {
    lookup: 'getEntity',
    exists: 'isEntityExist',
    id: 'entityId',
    shownId: 'entityId',
    words: ['entity', 'entity'],
    taken: ['ENTITY_IS_ALREADY_EXIST', 'ENTITY_ALREADY_EXIST'],
    notPossessor: ['ACCOUNT_NOT_ENTITY_POSSESSOR', 'ACCOUNT_NOT_ENTITY_POSSESSOR'],
    alreadyFrozen: 'ENTITY_ALREADY_FROZEN',
    notFrozen: 'ENTITY_NOT_FROZEN',
    gone: 'ENTITY_ALREADY_DESTROY',
    freeze: ['isOwn', 'isNotFrozen', 'isThere'],
    release: ['isNotInUse', 'isFrozenByThis', 'isThere', 'isOfRecipient'],
    handOver: ['isNotFrozen', 'isThere', 'isOfSender'],
  },
  Certificate: {
    lookup: 'getCertificate',
    exists: 'isCertificateExist',
    id: 'certificateId',
    shownId: 'certificateId',
    words: ['certificate', 'Certificate'],
    taken: ['CERTIFICATE_IS_ALREADY_EXIST', 'CERTIFICATE_ALREADY_EXIST'],
    notPossessor: ['ACCOUNT_NOT_CERTIFICATE_POSSESSOR', 'ACCOUNT_NOT_CERTIFICATE_POSSESSOR'],
    alreadyFrozen: 'CERTIFICATE_ALREADY_FROZEN',
    notFrozen: 'CERTIFICATE_NOT_FROZEN',
    gone: 'CERTIFICATE_ALREADY_DESTROY',
    freeze: ['isThere', 'isNotFrozen', 'isOwn'],
    release: ['isThere', 'isFrozen', 'isFrozenByThis', 'isOfRecipient'],
    handOver: ['isThere', 'isNotFrozen', 'isOfSender'],
  },
};

/**
 * What each test receives. `possession` is the entry as found, before any change, and `info` is
 * the event that asks for the change.
 */
interface Tested {
  readonly kind: Kind;
  readonly possession: Possession & { readonly type?: unknown };
  readonly info: PossessionInfo;
  readonly judgment: Judgment;
  /** The id, as refusals show it. */
  readonly named: Readonly<Record<string, string>>;
}
/**
 * A test returns nothing: it either passes silently or throws a refusal through `ensure`.
 */
type Test = (tested: Tested) => void;
type TestName =
  | 'isOwn'
  | 'isNotFrozen'
  | 'isFrozen'
  | 'isNotInUse'
  | 'isThere'
  | 'isTopLevel'
  | 'isFrozenByThis'
  | 'isOfRecipient'
  | 'isOfSender';

const tests: Readonly<Record<TestName, Test>> = {
  // Compares the possessor with the event's `address`, whereas `isOfSender` and `isOfRecipient`
  // look at the transaction.
  isOwn({ kind, possession, info: { address }, judgment, named }) {
    const [key, errorId] = kind.notPossessor;
    const isOwn = possession.possessorAddress === address;
    ensure(isOwn, key, { address, ...named, errorId: judgment.errorId(errorId) });
  },
  isNotFrozen: ({ kind, possession, named }) =>
    ensure(possession.status !== STATUS.FROZEN, kind.alreadyFrozen, named),
  isFrozen: ({ kind, possession, named }) =>
    ensure(possession.status === STATUS.FROZEN, kind.notFrozen, named),
  // Refuses only status 0, so it is weaker than `isFrozen`: an entity that is GONE gets past it,
  // and `isThere` later refuses it with the kind's `gone` key.
  isNotInUse: ({ kind, possession, named }) => ensure(possession.status !== 0, kind.notFrozen, named),
  isThere: ({ kind, possession, judgment, named }) =>
    ensure(possession.status !== STATUS.GONE, spelled(kind.gone, judgment.generation) as ErrorKey, named),
  // Passes only the type that `registerLocationName` gives to names of two parts or fewer, so a
  // name such as "c.a.b" can't be frozen, released or handed over by itself.
  isTopLevel: ({ possession }) =>
    ensure(possession.type === 'TOP_LEVEL', 'ONLY_TOP_LEVEL_LOCATION_NAME_CAN_EXCHANGE'),
  // The release must quote the id stored by the freeze. If a possession was frozen with "f1", an
  // event with "f2" is refused.
  isFrozenByThis: ({ kind, possession: { frozenId }, info }) =>
    ensure(info.frozenId === frozenId, 'SHOULD_BE', {
      to_compare_prop: `frozenId ${info.frozenId}`,
      to_target: 'transaction',
      be_compare_prop: `${kind.words[0]} frozenId ${frozenId}`,
    }),
  // Used for releases: the transaction must be addressed to the possessor from before the release,
  // not to the one that the event names.
  isOfRecipient: (tested) => checkParty(tested, 'recipientId'),
  isOfSender: (tested) => checkParty(tested, 'senderId'),
};

/**
 * Compares one party of the transaction with the stored possessor, and puts both addresses into
 * the refusal.
 */
function checkParty({ kind, possession, judgment }: Tested, party: 'senderId' | 'recipientId'): void {
  const address = judgment.transaction[party];
  ensure(address === possession.possessorAddress, 'SHOULD_BE', {
    to_compare_prop: `${party} ${address}`,
    to_target: 'transaction',
    be_compare_prop: `${kind.words[1]} possessor ${possession.possessorAddress}`,
  });
}

/**
 * The fields that events have for every kind. The field of the id differs: `Kind.id` is its name. Events that freeze
 * something lack `possessorAddress`.
 */
interface PossessionInfo {
  readonly address: string;
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  /**
   * The possessor after the change. A release can name a different account than before, which
   * hands the possession over in the same step.
   */
  readonly possessorAddress: string;
  /**
   * Links a freeze to its release: `freezing` stores it, `isFrozenByThis` compares it, and
   * `releasing` clears it.
   */
  readonly frozenId?: string;
}

/**
 * Makes the effect for one kind and one action. `order` picks the list of tests, and `change`
 * returns just the fields to replace.
 */
function changing(
  kind: Kind,
  order: 'freeze' | 'release' | 'handOver',
  change: (info: PossessionInfo) => Partial<Possession>,
): Effect {
  return async (event, judgment) => {
    // The cast allows the id to be read under a name known only at run time, such as `dappid` or
    // `entityId`.
    const info = event as PossessionInfo & Readonly<Record<string, string>>;
    const { verifiers, book, height } = judgment;
    const { sourceChainName, sourceChainMagic, [kind.id]: id } = info;
    // Runs before the possession is looked up, so a frozen new possessor is refused before any
    // fault of the possession. Releases skip this check.
    if (order === 'handOver') await checkNewPossessor(judgment, info);
    const find = verifiers.helperLogicVerifier[kind.exists];
    const possession: Possession & Partial<Pick<LocationName, 'manager'>> = await find(
      sourceChainName,
      sourceChainMagic,
      id,
      height,
      book,
    );
    const tested = { kind, possession, info, judgment, named: { [kind.shownId]: id } };
    // All tests see the same unchanged possession, so their order affects which refusal appears,
    // not whether there is one.
    for (const test of kind[order]) tests[test](tested);
    // The changed fields come last and win; the rest of the entry is carried over.
    const changed = { ...possession, ...change(info) };
    // A name that changes hands loses its manager.
    const isPassedOn = changed.possessorAddress !== possession.possessorAddress;
    // A freeze changes no possessor, so the manager stays. A release keeps him only if the
    // possessor remains the same.
    const manager = isPassedOn ? undefined : possession.manager;
    // `kind.lookup` may be any of four words here, so the compiler can't match the entry to one of
    // them; the cast settles that.
    book.write(kind.lookup, [sourceChainMagic, id], { ...changed, manager } as never);
  };
}

/** Refuses to give a possession to a frozen account. */
export async function checkNewPossessor(
  { verifiers, book, height }: Judgment,
  { address, possessorAddress }: Pick<PossessionInfo, 'address' | 'possessorAddress'>,
): Promise<void> {
  // An account that gives something to itself isn't looked up here.
  if (address === possessorAddress) return;
  await verifiers.helperLogicVerifier.isAccountFrozen(possessorAddress, height, book);
}

/** Refuses an id that is taken, even by a possession that no longer exists. */
export async function checkNewId(judgment: Judgment, kind: Kind, magic: string, id: string): Promise<void> {
  const { book } = judgment;
  const [key, errorId] = kind.taken;
  // The lookup includes the magic, so the same id under another magic doesn't count as taken.
  const isTaken = await book[kind.lookup](magic, id);
  ensure(!isTaken, key, { [kind.shownId]: id, errorId: judgment.errorId(errorId) });
}

const freezing = (word: HoldingWord) =>
  changing(possessionKinds[word], 'freeze', ({ frozenId }) => ({ status: STATUS.FROZEN, frozenId }));
/**
 * Setting `frozenId` to undefined overrides the stored value in the merge; leaving it out would
 * keep the old id on a possession that is no longer frozen.
 */
const releasing = (word: HoldingWord) =>
  changing(possessionKinds[word], 'release', ({ possessorAddress }) => ({
    status: 0,
    frozenId: undefined,
    possessorAddress,
  }));
/**
 * Touches neither status nor `frozenId`: the `handOver` lists have already refused a frozen
 * possession.
 */
const handingOver = (word: HoldingWord) =>
  changing(possessionKinds[word], 'handOver', ({ possessorAddress }) => ({ possessorAddress }));

/** Freezing, releasing and handing over possessions. */
export const possessionEffects = {
  frozenDApp: freezing('DApp'),
  unfrozenDApp: releasing('DApp'),
  changeDAppPossessor: handingOver('DApp'),
  frozenLocationName: freezing('LocationName'),
  unfrozenLocationName: releasing('LocationName'),
  changeLocationNamePossessor: handingOver('LocationName'),
  frozenEntity: freezing('Entity'),
  unfrozenEntity: releasing('Entity'),
  changeEntityPossessor: handingOver('Entity'),
  frozenCertificate: freezing('Certificate'),
  unfrozenCertificate: releasing('Certificate'),
  changeCertificatePossessor: handingOver('Certificate'),
};
