import type { TransactionJson } from '#chain-core/index';
import { sidesOfMulti, sidesOfOffer } from '#chain-core/transactions/types/exchange-sides';
import { holdingKinds, type HoldingKind, type Item } from '#chain-core/transactions/types/holdings';
import type { RecordOf } from '#chain-core/transactions/types/type-rules';
import type { InternalChainService } from '#chains/internal/internal-chain-service';
import { HOLDING_LABELS, PARENT_ASSET_TYPE } from '#chains/transaction-type-names';
import type { Amount, PricedItem } from './amounts';

/**
 * The amounts that a transaction takes from its sender, without the fee, and those that the sender gets at once or may
 * get later.
 */
export interface Movements {
  readonly gives: readonly Amount[];
  readonly gets: readonly Amount[];
  /**
   * Offered items with a price each, which is paid only if somebody accepts the offer. They are among `gives`, too.
   */
  readonly offers: readonly PricedItem[];
}

/** Reads the movements from the transaction and the changes that nodes would book, not from the other app's request. */
export async function movementsOf(
  service: InternalChainService,
  signed: TransactionJson,
): Promise<Movements> {
  const { magic, decimals } = service.config;
  const amountOf = ({ sourceChainMagic, parentAssetType, assetType, amount }: Moved): Amount => {
    const label = HOLDING_LABELS[parentAssetType];
    // Anybody can register a holding with a name like "5000RVLN".
    const name = label ? `${label}: ${assetType}` : assetType;
    // Assets of different chains may have the same name.
    const symbol = sourceChainMagic === magic ? name : `${name} (${sourceChainMagic})`;
    return { symbol, decimals, units: label ? undefined : BigInt(amount) };
  };
  const gives: Amount[] = [];
  const gets: Amount[] = [];
  for (const { type, applyInfo } of await service.getTransactionChanges(signed)) {
    const change = (applyInfo ?? {}) as Change;
    const isSenders = change.address === signed.senderId;
    if (change.assetInfo && isSenders && amountEvents.includes(type)) {
      const { assetInfo, sourceAmount: amount = '' } = change;
      const { magic: sourceChainMagic, assetType } = assetInfo;
      const { ASSETS: parentAssetType } = PARENT_ASSET_TYPE;
      const moved = amountOf({ sourceChainMagic, parentAssetType, assetType, amount });
      if (moved.units) (change.amount!.startsWith('-') ? gives : gets).push(moved);
    }
    for (const [kind, { id }] of Object.entries(holdingKinds)) {
      const { sourceChainMagic = '', [id]: assetType } = change;
      if (assetType === undefined) continue;
      const moved = amountOf({ sourceChainMagic, parentAssetType: Number(kind), assetType, amount: '1' });
      if (/^(frozen|change)/.test(type)) gives.push(moved);
      if (type.startsWith('unfrozen') && change.possessorAddress === signed.senderId) gets.push(moved);
    }
  }
  const offers = offersIn(signed.asset).map(({ item, price }) => ({
    item: amountOf(item),
    price: amountOf(price),
  }));
  // Anybody who hands over a wanted holding can take the whole list for it. So the holding is all that the sender gets.
  const [first] = offers;
  if (offers.length > 1 && first!.price.units === undefined)
    return { gives, gets: [first!.price], offers: [] };
  return { gives, gets, offers };
}

type Moved = Pick<Item, 'sourceChainMagic' | 'parentAssetType' | 'assetType' | 'amount'>;

/** The events by which a requested transaction changes an account's amounts, except for its fee. */
const amountEvents = ['asset', 'frozenAsset', 'unfrozenAsset'];

/** The members that matter here, for all kinds of events. */
interface Change extends Readonly<Partial<Record<HoldingKind['id'], string>>> {
  readonly address?: string;
  readonly possessorAddress?: string;
  readonly assetInfo?: { readonly magic: string; readonly assetType: string };
  readonly amount?: string;
  readonly sourceAmount?: string;
  readonly sourceChainMagic?: string;
}

interface Offers {
  readonly toExchangeAny?: RecordOf<'TO_EXCHANGE_ANY'>;
  readonly toExchangeAnyMulti?: RecordOf<'TO_EXCHANGE_ANY_MULTI'>;
}

/** Each offered item with its price, or none if the transaction is no offer. */
function offersIn({ toExchangeAny: one, toExchangeAnyMulti: several }: Offers) {
  if (!one && !several) return [];
  const { offered, wanted } = one ? sidesOfOffer(one) : sidesOfMulti(several!);
  const entries = one ? [one] : several!.toExchangeAssets;
  const price = wanted[0]!;
  return offered.map((item, index) => {
    const { assetExchangeWeightRatio: rate } = entries[index]!;
    // A list of items has one price for all holdings, but assets have exchange rates.
    const amount = rate
      ? (BigInt(item.amount) * BigInt(rate.beExchangeAssetWeight)) / BigInt(rate.toExchangeAssetWeight)
      : price.amount;
    return { item, price: { ...price, amount: String(amount) } };
  });
}
