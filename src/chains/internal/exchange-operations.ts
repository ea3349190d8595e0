/*
 * Gives the chain core's functions for exchanges, entities and gifts one common shape: `create`
 * makes a transaction and `minFee` quotes its fee. `operation` builds each pair from a function
 * that picks the core's two functions and a converter that completes the caller's records. Both
 * methods run the same converter, so a quote rests on records completed in the same way as the
 * transaction's. Operations are tied to no chain: name, magic and default asset come from the core
 * passed with each call.
 */
import type { LarkspireChainBundleCore, TransactionJson } from '#chain-core/index';
import type {
  Acceptance,
  Entities,
  Entity,
  EntityFactory,
  ExchangeTransactionArgs,
  ExchangeTransactionCtrl,
  Gift,
  Grab,
  Offer,
  OfferedItem,
  WantedItem,
} from '#chain-core/transactions/exchange-controller';
import type { TransactionSecrets } from '#chain-core/transactions/transaction-creator';

/**
 * Transactions that other apps ask the user to sign: entities, exchanges and gifts. `Given` are the caller's records;
 * fields that callers may leave out are added for the chain core.
 */
export interface ExchangeOperation<Given extends readonly object[]> {
  /**
   * `given` is a tuple in the order of the converter's parameters after `core`, for example
   * `[acceptance, offer]` for `beExchangeAny`.
   */
  create(
    core: LarkspireChainBundleCore,
    secrets: TransactionSecrets,
    transaction: ExchangeTransactionArgs,
    given: Given,
  ): Promise<TransactionJson>;
  minFee(
    core: LarkspireChainBundleCore,
    transaction: Omit<ExchangeTransactionArgs, 'fee'>,
    given: Given,
  ): Promise<string>;
}

type OfferedChain = 'toExchangeChainName' | 'toExchangeSource';
type WantedChain = 'beExchangeChainName' | 'beExchangeSource';
type WantedAsset = WantedChain | 'beExchangeAssetType';
/**
 * Only the three wanted fields become optional; the others stay as strict as in `T`.
 */
type MayWant<T extends Pick<WantedItem, WantedAsset>> = Omit<T, WantedAsset> & Partial<Pick<T, WantedAsset>>;
type LocalGift = Omit<Gift, 'sourceChainName' | 'sourceChainMagic'>;

/**
 * `offeredOn` is spread last, so the offered side is this chain even if the record carries such
 * fields at run time. `operation` is a hoisted function declaration, which lets these constants
 * call it ahead of its place in the module.
 */
export const toExchangeAny = operation(
  (ctrl) => [ctrl.createToExchangeAnyTransactionJSON, ctrl.getCreateToExchangeAnyTransactionMinFee],
  (core, offer: Omit<MayWant<Offer>, OfferedChain>) => [{ ...fillWanted(offer, core), ...offeredOn(core) }],
);
/**
 * Mirrors `toExchangeAny`: the wanted asset is the one on this chain, and the offer has to name
 * the offered chain itself.
 */
export const beExchangeAny = operation(
  (ctrl) => [ctrl.createBeExchangeAnyTransactionJSON, ctrl.getCreateBeExchangeAnyTransactionMinFee],
  (core, acceptance: Acceptance, offer: Omit<Offer, WantedChain>) => [
    acceptance,
    { ...offer, ...wantedOn(core) },
  ],
);
/**
 * The offered items are copied, but `wanted` is passed on as the caller's own object, because
 * `fillWanted` returns the record it was given.
 */
export const toExchangeAnyMulti = operation(
  (ctrl) => [ctrl.createToExchangeAnyMultiTransactionJSON, ctrl.getCreateToExchangeAnyMultiTransactionMinFee],
  (core, offered: readonly Omit<OfferedItem, OfferedChain>[], wanted: MayWant<WantedItem>) => [
    offered.map((item) => ({ ...item, ...offeredOn(core) })),
    fillWanted(wanted, core),
  ],
);
export const beExchangeAnyMulti = operation(
  (ctrl) => [ctrl.createBeExchangeAnyMultiTransactionJSON, ctrl.getCreateBeExchangeAnyMultiTransactionMinFee],
  (core, offered: readonly OfferedItem[], wanted: Omit<WantedItem, WantedChain>) => [
    offered,
    { ...wanted, ...wantedOn(core) },
  ],
);
export const issueEntity = operation(
  (ctrl) => [ctrl.createIssueEntityTransactionJSON, ctrl.getCreateIssueEntityTransactionMinFee],
  (_core, entity: Entity) => [entity],
);
export const issueEntityMulti = operation(
  (ctrl) => [ctrl.createIssueEntityMultiTransactionJSON, ctrl.getCreateIssueEntityMultiTransactionMinFee],
  (_core, entities: Entities) => [entities],
);
export const issueEntityFactory = operation(
  (ctrl) => [ctrl.createIssueEntityFactoryTransactionJSON, ctrl.getCreateIssueEntityFactoryTransactionMinFee],
  (_core, factory: EntityFactory) => [factory],
);
export const giftAny = operation(
  (ctrl) => [ctrl.createGiftAnyTransactionJSON, ctrl.getCreateGiftAnyTransactionMinFee],
  (core, gift: LocalGift) => [giftOn(core, gift)],
);
/**
 * The caller passes the gift first, but the core's functions take the grab first, so the converter
 * swaps them.
 */
export const grabAny = operation(
  (ctrl) => [ctrl.createGrabAnyTransactionJSON, ctrl.getCreateGrabAnyTransactionMinFee],
  (core, gift: LocalGift, grab: Grab) => [grab, giftOn(core, gift)],
);

/**
 * @param ofCore returns the core's functions that create the transaction and quote a fee for it
 * @param records converts the caller's records into the core's
 */
function operation<Given extends readonly object[], Records extends readonly [] | readonly object[]>(
  ofCore: (
    controller: ExchangeTransactionCtrl,
  ) => readonly [
    create: (
      secrets: TransactionSecrets,
      transaction: ExchangeTransactionArgs,
      ...records: Records
    ) => Promise<TransactionJson>,
    minFee: (transaction: Omit<ExchangeTransactionArgs, 'fee'>, ...records: Records) => Promise<string>,
  ],
  records: (core: LarkspireChainBundleCore, ...given: Given) => Records,
): ExchangeOperation<Given> {
  return {
    create(core, secrets, transaction, given) {
      const [create] = ofCore(core.exchangeTransactionCtrl);
      // The converter runs before the core's function, so what `fillWanted` wrote into a record
      // stays there even if the creation then fails.
      return create(secrets, transaction, ...records(core, ...given));
    },
    minFee(core, transaction, given) {
      const [, minFee] = ofCore(core.exchangeTransactionCtrl);
      return minFee(transaction, ...records(core, ...given));
    },
  };
}

function offeredOn(core: LarkspireChainBundleCore) {
  return { toExchangeChainName: core.getChainName(), toExchangeSource: core.getMagic() };
}

function wantedOn(core: LarkspireChainBundleCore) {
  return { beExchangeChainName: core.getChainName(), beExchangeSource: core.getMagic() };
}

function giftOn(core: LarkspireChainBundleCore, gift: LocalGift): Gift {
  return { ...gift, sourceChainName: core.getChainName(), sourceChainMagic: core.getMagic() };
}

/**
 * Fills in the wanted asset, by default the chain's main one. The caller's record is changed, too, so that it shows the
 * result.
 */
function fillWanted<T extends Partial<Pick<WantedItem, WantedAsset>>>(
  record: T,
  core: LarkspireChainBundleCore,
) {
  // `||` replaces empty strings, too, and each field is decided by itself: a record with only the
  // asset type 'ZUSK' keeps it and gets this chain's name and magic. Fields filled by one call
  // count as given in the next, so a record used again with another core keeps the first chain's
  // values.
  return Object.assign(record, {
    beExchangeChainName: record.beExchangeChainName || core.getChainName(),
    beExchangeSource: record.beExchangeSource || core.getMagic(),
    beExchangeAssetType: record.beExchangeAssetType || core.getAssetType(),
  });
}
