/*
 * Turns the host's own tables into the shapes that the chain core asks for. `accountGetter`
 * returns one object of lookups over the same `bookings` and `elections`, which are read at the
 * time of each call. Small closures at its top handle claims, possessions and frozen amounts, and
 * two functions at the end convert holdings and possession rows. `mergeAccountMissedBlock` is the
 * one method here that calls `bookings.change`.
 */
import type {
  AccountAsset,
  AccountGetterHelper,
  Certificate,
  DApp,
  Entity,
  EntityFactory,
  KnownChain,
  LocationName,
  Possession,
} from '#chain-core/host/host-modules';
import { STATUS } from '#chain-core/model/statuses';
import type { Bookings } from './bookings';
import type { Claim, FrozenAmount, Holdings, PossessionKind, PossessionRow } from './chain-state';
import type { Elections } from './elections';

/** Answers the chain core's questions about accounts. The answers include the changes since the last block. */
export function accountGetter(bookings: Bookings, elections: Elections): AccountGetterHelper {
  // `state` is taken once, while `bookings.height` is read at each call. The getter would not
  // notice if `bookings` got another state object later.
  const { state, config } = bookings;
  const { magic: ownMagic, assetType: mainAsset } = config;

  // Chains, magics, currencies, aliases and migrations are all claims, told apart by `kind`. An
  // unclaimed name gives undefined.
  const claim = (kind: Claim['kind'], name: string) => state.claims.get(kind, name)?.about;
  // `T` is only a cast. Nothing checks at run time that it fits `kind`, so each caller must pair
  // them correctly.
  const possession = <T extends Possession>(kind: PossessionKind, magic: string, id: string) => {
    const row = state.possessions.get(kind, magic, id);
    return row && (possessionOf(row, bookings.height) as T);
  };
  type Role = 'possessor' | 'manager' | 'applicant' | 'parent';
  // Possessions with the status `GONE` do not count.
  const has = (kind: PossessionKind, magic: string, role: Role, value: string) =>
    state.possessions.has({ kind, magic, [role]: value }, [{ status: STATUS.GONE }], role);
  // A manager counts as much as a possessor, and this holds for `isLocationNamePossessor` too,
  // which uses the same function.
  const hasName = (magic: string, address: string) =>
    (['possessor', 'manager'] as const).some((role) => has('LocationName', magic, role, address));
  // Rows with an amount of 0 do not count as frozen. `others` names further rows to leave out,
  // such as those of the main asset.
  const hasFrozen = (address: string, ...others: Partial<FrozenAmount>[]) =>
    state.frozen.has({ address }, [{ amount: 0n }, ...others]);

  return {
    getAccounts: (addresses, round) => addresses.map((address) => elections.infoOf(address, round)),
    // Every address counts as an account, because otherwise nobody could receive a first payment.
    getAccountInfo: (address) =>
      Object.assign(elections.infoOf(address), { assets: assetsOf(state.account(address).assets) }),
    getAccountInfoAndAssets: (address) => ({
      accountInfo: elections.infoOf(address),
      accountAssets: assetsOf(state.account(address).assets),
    }),
    getAccountAssets: (address) => assetsOf(state.account(address).assets),
    // An address without an entry in the notes has sent nothing, which is 0 and not undefined.
    getAccountTxCountInBlock: (address) => bookings.notes.sent.get(address) ?? 0,

    // What remains is calculated: 1000 issued and 50 destroyed leave 950. The circulated amount is
    // stored on its own. An unknown asset gives undefined.
    getAsset(magic, assetType) {
      const asset = state.assets.get(magic, assetType);
      return (
        asset && {
          sourceChainName: asset.chainName,
          applyAddress: asset.applyAddress,
          genesisAddress: asset.genesisAddress,
          issuedAssetPrealnum: asset.issued,
          remainAssetPrealnum: asset.issued - asset.destroyed,
          circulatedAssetPrealnum: asset.circulated,
        }
      );
    },
    getFrozenAsset(address, frozenId, assetType) {
      // The chain core does not tell the asset's chain. If assets of two chains have the same type, prefer our own.
      const frozenFrom = (magic: string) => state.frozen.get(address, frozenId, assetType, magic);
      // The other chains are searched only if our own has no such row, and the first match wins.
      // Without a match the answer is undefined.
      const frozen =
        frozenFrom(ownMagic) ??
        state.assets
          .find({ assetType }, 'assetType')
          .map(({ magic }) => frozenFrom(magic))
          .find(Boolean);
      return (
        frozen && {
          sourceChainName: frozen.chainName,
          sourceChainMagic: frozen.magic,
          assetType,
          amount: String(frozen.amount),
          minEffectiveHeight: frozen.minEffectiveHeight,
          maxEffectiveHeight: frozen.maxEffectiveHeight,
          remainUnfrozenTimes: frozen.remainUnfrozenTimes,
        }
      );
    },
    getDApp: (magic, id) => possession<DApp>('DApp', magic, id),
    getLocationName: (magic, id) => possession<LocationName>('LocationName', magic, id),
    getEntityFactory: (magic, id) => possession<EntityFactory>('EntityFactory', magic, id),
    getEntity: (magic, id) => possession<Entity>('Entity', magic, id),
    getCertificate: (magic, id) => possession<Certificate>('Certificate', magic, id),

    // Only the genesis block is filled in; the cast covers the rest of `KnownChain`.
    getChain: (magic) => {
      const genesisBlock = claim('chain', magic);
      return genesisBlock && ({ genesisBlock } as KnownChain);
    },
    getMagic: (magic) => claim('magic', magic),
    getCurrency: (name) => claim('currency', name),
    getAlias: (alias) => claim('alias', alias),
    getMigrateCertificate: (id) => claim('migration', id),

    // This host forbids no names of assets or locations.
    isCurrencyForbidden: () => false,
    isLocationNameForbidden: () => false,
    isSubLocationNameExist: (magic, name) => has('LocationName', magic, 'parent', name),
    isFrozenAsset: (address) => hasFrozen(address),
    isPossessFrozenAssetExceptMain: (address) =>
      hasFrozen(address, { magic: ownMagic, assetType: mainAsset }),
    isDAppPossessor: (magic, address) => has('DApp', magic, 'possessor', address),
    isLnsPossessorOrManager: hasName,
    isLocationNamePossessor: hasName,
    isEntityFactoryPossessor: (magic, address) => has('EntityFactory', magic, 'possessor', address),
    isEntityPossessor: (magic, address) => has('Entity', magic, 'possessor', address),
    isCertApplicantOrPossessor: (magic, address) =>
      has('Certificate', magic, 'possessor', address) || has('Certificate', magic, 'applicant', address),

    getNextRoundDelegates: () => elections.elected(),
    // `round` selects the information about each delegate, not who is in the list, which is the
    // same as in `getMemoryDelegates`.
    getDelegates: (round) => elections.delegates().map(({ address }) => elections.infoOf(address, round)),
    getMemoryDelegates: () => elections.delegates().map(({ address }) => address),
    // Counts at the current height, whereas `getRecommendedNewDelegates` uses the height it is
    // given.
    getNumberOfNewDelegate: () => elections.newDelegates(bookings.height).length,
    getRecommendedNewDelegates: (count, height) =>
      elections
        .newDelegates(height)
        .slice(0, count)
        .map(({ address }) => elections.infoOf(address)),
    isVoteForDelegate: (voter, delegate, round) => !!state.votes.get(round, voter, delegate),
    // Recently means this round or the one before: for round 7, a vote in 7 or 6.
    isVoteRecently: (voter, round) =>
      [round, round - 1].some((recent) => state.votes.has({ round: recent, voter }, [])),
    // Votes are stored by round, so the height is first converted to its round.
    getAccountVoteInfo: (height, voter) =>
      state.votes.find({ round: bookings.roundOf(height), voter }).map(({ delegate }) => delegate),
    // Nothing to store: the sums are calculated from the stored votes.
    mergeAccountEquity: () => undefined,
    // Books the new total and not the difference: 3 missed blocks before and 2 now give 5. A
    // second call with the same blocks would count them again.
    mergeAccountMissedBlock(_height, missed) {
      for (const [address, blocks] of Object.entries(missed)) {
        bookings.change(address, { missedBlocks: state.account(address).missedBlocks + blocks });
      }
    },

    getNextRoundGenerators: () => elections.elected(),
    getAccountsAssetsChange: () => bookings.notes.assetsChange(),
    getShareEntityHolders: () =>
      Array.from(elections.entitiesOf('share'), ([address, numberOfShareEntities]) => ({
        address,
        numberOfShareEntities,
      })),
  };
}

/**
 * Splits each key into magic and asset type and nests the result: `AB12/RVLN` with 5 becomes an
 * entry `RVLN` under `AB12` with the `assetNumber` 5. `history` is left empty.
 */
function assetsOf(holdings: Holdings): Record<string, Record<string, AccountAsset>> {
  const assets: Record<string, Record<string, AccountAsset>> = {};
  for (const [key, assetNumber] of holdings) {
    const [sourceChainMagic, assetType] = key.split('/');
    (assets[sourceChainMagic] ??= {})[assetType] = { sourceChainMagic, assetType, assetNumber, history: {} };
  }
  return assets;
}

function possessionOf({ kind, id, details, ...row }: PossessionRow, height: number): Possession {
  // The owner may get an expired possession back only some blocks later. Until then, nobody can claim it.
  const isExpired = row.frozenUntil !== undefined && row.frozenUntil < height;
  // An expired possession keeps its status but loses its `frozenId`. With `frozenUntil` 100 it is
  // still frozen at height 100 and expired from 101 on; without `frozenUntil` it never expires.
  const possession = {
    sourceChainName: row.chainName,
    sourceChainMagic: row.magic,
    possessorAddress: row.possessor,
    applyAddress: row.applicant,
    status: row.status,
    frozenId: isExpired ? undefined : row.frozenId,
  };
  // Each case adds its own fields to the common ones. Where `details` is merged last, a field of
  // the same name in it replaces the common one.
  switch (kind) {
    // Passes on chosen fields only. The total is stored as text and the issued count as a number,
    // so both become bigint before the subtraction: "1000" and 30 leave 970n.
    case 'EntityFactory':
      return Object.assign(possession, {
        factoryId: id,
        entityPrealnum: BigInt(details['entityPrealnum'] as string),
        remainEntityPrealnum:
          BigInt(details['entityPrealnum'] as string) - BigInt(details['issued'] as number),
        entityFrozenAssetPrealnum: details['entityFrozenAssetPrealnum'],
        purchaseAssetPrealnum: details['purchaseAssetPrealnum'],
      });
    case 'Entity':
      return Object.assign(possession, { entityId: id, factoryId: row.parent }, details);
    // The manager is a column of the row, because `hasName` searches by it, so it must be added to
    // `details` here.
    case 'LocationName':
      return Object.assign(possession, { manager: row.manager }, details);
    // For a `DApp` or a `Certificate` the row's `id` is not added, so the result has it only if
    // `details` does.
    default:
      return Object.assign(possession, details);
  }
}
