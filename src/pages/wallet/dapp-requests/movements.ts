import type { TransactionJson } from '#chain-core/index';
import type { Offer, OfferedItem, WantedItem } from '#chain-core/transactions/exchange-controller';
import type { InternalChainService } from '#chains/internal/internal-chain-service';
import { PARENT_ASSET_TYPE } from '#chains/transaction-type-names';
import type { Amount } from './amounts';

/** The amounts that a transaction takes from its sender, without the fee, and those that the sender gets or wants. */
export interface Movements {
  readonly gives: readonly Amount[];
  readonly gets: readonly Amount[];
}

/** Reads the movements from the changes that nodes would book. The other app's own description does not count. */
export async function movementsOf(
  service: InternalChainService,
  signed: TransactionJson,
): Promise<Movements> {
  const { magic, decimals } = service.config;
  // Assets of different chains may have the same name.
  const amount = (source: string, name: string, units?: bigint): Amount => ({
    symbol: source === magic ? name : `${name} (${source})`,
    decimals,
    units,
  });
  const gives: Amount[] = [];
  const gets = wantedIn(signed.asset).map(({ beExchangeSource, beExchangeAssetType, units }) =>
    amount(beExchangeSource, beExchangeAssetType, units),
  );
  for (const { type, applyInfo } of await service.getTransactionChanges(signed)) {
    const change = (applyInfo ?? {}) as Change;
    const isSenders = change.address === signed.senderId;
    if (change.assetInfo && isSenders && amountEvents.includes(type)) {
      const { assetInfo, sourceAmount } = change;
      const moved = amount(assetInfo.magic, assetInfo.assetType, BigInt(sourceAmount!));
      if (moved.units) (change.amount!.startsWith('-') ? gives : gets).push(moved);
    }
    const holding = change.entityId ?? change.certificateId ?? change.dappid ?? change.name;
    if (holding === undefined) continue;
    const moved = amount(change.sourceChainMagic!, holding);
    if (/^(frozen|change)/.test(type)) gives.push(moved);
    if (type.startsWith('unfrozen') && change.possessorAddress === signed.senderId) gets.push(moved);
  }
  return { gives, gets };
}

/** The events by which a requested transaction changes an account's amounts, except for its fee. */
const amountEvents = ['asset', 'frozenAsset', 'unfrozenAsset'];

/** The members that matter here, for all kinds of events. */
interface Change {
  readonly address?: string;
  readonly possessorAddress?: string;
  readonly assetInfo?: { readonly magic: string; readonly assetType: string };
  readonly amount?: string;
  readonly sourceAmount?: string;
  readonly sourceChainMagic?: string;
  readonly entityId?: string;
  readonly certificateId?: string;
  readonly dappid?: string;
  readonly name?: string;
}

/**
 * The amounts that an offer asks for. They move only when somebody accepts the offer. If it offers several items, each
 * can be accepted separately.
 */
function wantedIn({ toExchangeAny, toExchangeAnyMulti }: Offers) {
  const { toExchangeAssets = [], beExchangeAsset } = toExchangeAnyMulti ?? {};
  const offers = toExchangeAny
    ? [toExchangeAny]
    : toExchangeAssets.map((item) => ({ ...item, ...beExchangeAsset! }));
  return offers.map((offer) => ({ ...offer, units: priceOf(offer) }));
}

interface Offers {
  readonly toExchangeAny?: Offer;
  readonly toExchangeAnyMulti?: {
    readonly toExchangeAssets: readonly OfferedItem[];
    readonly beExchangeAsset: WantedItem;
  };
}

/** An offer contains a price or an exchange rate. */
function priceOf(offer: OfferedItem & WantedItem): bigint | undefined {
  const {
    assetExchangeWeightRatio: rate,
    toExchangeAssetPrealnum: offered,
    beExchangeAssetPrealnum: price,
  } = offer;
  if (offer.beExchangeParentAssetType !== PARENT_ASSET_TYPE.ASSETS) return undefined;
  if (price) return BigInt(price);
  return rate && (BigInt(offered) * BigInt(rate.beExchangeAssetWeight)) / BigInt(rate.toExchangeAssetWeight);
}
