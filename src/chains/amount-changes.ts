import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { RecordOf } from '#chain-core/transactions/types/type-rules';
import { addressHidden, amountFixed } from '#ui-kit/pipes/display-texts';
import { PARENT_ASSET_TYPE, recordOf, typeKeyOf } from './transaction-type-names';

/**
 * What a transaction of an internal chain changes for an address: "- 1.5 RVLN", or "DP: + …" for a thing with a name of
 * its own, which `entityId` gives in full.
 * @param context the address, and its chain
 * @param shorten long names, for a place in a list
 */
export function describeTransactionAmountChange(
  transaction: TransactionJson,
  decimals: number,
  context: { readonly address: string; readonly chainName: string },
  removeZero = false,
  shorten = true,
): { detection: string; entityId: string } {
  const { address, chainName } = context;
  const own = movementsOf(transaction, chainName).filter(
    ({ from, to }) => from === address || to === address,
  );
  const thing = own.find(isThing);
  const texts = own.map((movement) => {
    const { from, amount, assetType, sourceChainMagic: source } = movement;
    const name = shorten ? addressHidden(assetType) : assetType;
    // An asset of another chain may have the same name as this chain's own.
    const symbol = source && source !== transaction.fromMagic ? `${assetType} (${source})` : assetType;
    const moved = isThing(movement) ? name : `${amountFixed(amount, decimals, { removeZero })} ${symbol}`;
    return `${from === address ? '-' : '+'} ${moved}`;
  });
  const label = thing ? `${LABELS[thing.parentAssetType!]}: ` : '';
  return { detection: label + texts.join(', '), entityId: thing?.assetType ?? '' };
}

const LABELS: Readonly<Record<number, string>> = {
  [PARENT_ASSET_TYPE.DAPP]: 'DApp',
  [PARENT_ASSET_TYPE.LOCATION_NAME]: 'Name',
  [PARENT_ASSET_TYPE.ENTITY]: 'DP',
  [PARENT_ASSET_TYPE.CERTIFICATE]: 'Certificate',
};

/**
 * A transfer from one account to another. New things have no sender, and what the chain itself keeps has no receiver.
 */
interface Movement {
  readonly from?: string;
  readonly to?: string;
  readonly assetType: string;
  readonly amount: string;
  /** The chain of the asset; by default the transaction's own. */
  readonly sourceChainMagic?: string;
  /** The kind of asset; by default an amount. */
  readonly parentAssetType?: PARENT_ASSET_TYPE;
}

function isThing({ parentAssetType }: Movement): boolean {
  return parentAssetType !== undefined && parentAssetType !== PARENT_ASSET_TYPE.ASSETS;
}

function movementsOf(transaction: TransactionJson, chain: string): Movement[] {
  const key = typeKeyOf(transaction, chain);
  const read =
    key && (movements as Partial<Record<string, (record: never, body: TransactionJson) => Movement[]>>)[key];
  if (read) return read(recordOf(transaction), transaction);
  const { senderId: from, fee: amount } = transaction;
  return [{ from, amount, assetType: mainAssetOf(transaction) }];
}

/** The main asset's symbol, with which a transaction's full type begins. */
const mainAssetOf = ({ type }: TransactionJson): string => type.split('-')[0];

type Movements = {
  readonly [Key in TransactionTypeKey]?: (record: RecordOf<Key>, transaction: TransactionJson) => Movement[];
};

type ToSide = Record<'toExchangeSource' | 'toExchangeAssetType' | 'toExchangeAssetPrealnum', string> & {
  readonly toExchangeParentAssetType: PARENT_ASSET_TYPE;
};
type BeSide = Record<'beExchangeSource' | 'beExchangeAssetType', string> & {
  readonly beExchangeParentAssetType: PARENT_ASSET_TYPE;
};

/** What an offer gives away, and what it wants for it. */
const offered = (side: ToSide): Movement => ({
  assetType: side.toExchangeAssetType,
  amount: side.toExchangeAssetPrealnum,
  sourceChainMagic: side.toExchangeSource,
  parentAssetType: side.toExchangeParentAssetType,
});
const wanted = (side: BeSide, amount = '1'): Movement => ({
  assetType: side.beExchangeAssetType,
  amount,
  sourceChainMagic: side.beExchangeSource,
  parentAssetType: side.beExchangeParentAssetType,
});

const passes: MovementRule = (record, { senderId: from, recipientId: to }) => [{ ...record, from, to }];
const leaves: MovementRule = (record, { senderId: from }) => [{ ...record, from }];
const arrives: MovementRule = (record, { recipientId: to }) => [{ ...record, to }];
/** Exchanged things: whoever accepts the offer gets what was offered, and pays whoever made it. */
const exchanged = (got: Movement[], paid: Movement[], { senderId, recipientId }: TransactionJson) => [
  ...got.map((movement) => ({ ...movement, to: senderId })),
  ...paid.map((movement) => ({ ...movement, from: senderId, to: recipientId })),
];
type MovementRule = (record: Movement, transaction: TransactionJson) => Movement[];

/** What each type of transaction moves besides its fee. Other types move nothing. */
const movements: Movements = {
  TRANSFER_ASSET: passes,
  TRANSFER_ANY: passes,
  DESTROY_ASSET: leaves,
  GIFT_ASSET: leaves,
  GIFT_ANY: leaves,
  TRUST_ASSET: leaves,
  ISSUE_ASSET: ({ assetType, expectedIssuedAssets: amount }, body) => arrives({ assetType, amount }, body),
  INCREASE_ASSET: ({ assetType, increasedAssetPrealnum: amount }, body) =>
    arrives({ assetType, amount }, body),
  GRAB_ASSET: ({ amount, giftAsset }, { senderId: to }) => [{ ...giftAsset, amount, to }],
  GRAB_ANY: ({ amount, giftAny }, { senderId: to }) => [{ ...giftAny, amount, to }],
  SIGN_FOR_ASSET: ({ trustAsset, trustRecipientId: to }) => [{ ...trustAsset, to }],
  STAKE_ASSET: ({ assetType, assetPrealnum: amount }, body) => leaves({ assetType, amount }, body),
  UNSTAKE_ASSET: ({ assetType, assetPrealnum: amount }, { senderId: to }) => [{ assetType, amount, to }],

  TO_EXCHANGE_ASSET: ({ toExchangeAsset: assetType, toExchangeNumber: amount }, body) =>
    leaves({ assetType, amount }, body),
  BE_EXCHANGE_ASSET: ({ exchangeAsset: { toExchangeAsset, beExchangeAsset }, ...numbers }, body) =>
    exchanged(
      [{ assetType: toExchangeAsset, amount: numbers.toExchangeNumber }],
      [{ assetType: beExchangeAsset, amount: numbers.beExchangeNumber }],
      body,
    ),
  TO_EXCHANGE_ANY: (offer, body) => leaves(offered(offer), body),
  BE_EXCHANGE_ANY: ({ exchangeAny, toExchangeAssetPrealnum, beExchangeAssetPrealnum }, body) =>
    exchanged(
      [{ ...offered(exchangeAny), amount: toExchangeAssetPrealnum }],
      [wanted(exchangeAny, beExchangeAssetPrealnum)],
      body,
    ),
  TO_EXCHANGE_ANY_MULTI: ({ toExchangeAssets }, body) =>
    toExchangeAssets.flatMap((side) => leaves(offered(side), body)),
  BE_EXCHANGE_ANY_MULTI: ({ toExchangeAssets, beExchangeAsset: side }, body) =>
    exchanged(toExchangeAssets.map(offered), [wanted(side, side.beExchangeAssetPrealnum)], body),
  TO_EXCHANGE_ANY_MULTI_ALL: ({ toExchangeAssets }, body) =>
    toExchangeAssets.flatMap((side) => leaves(offered(side), body)),
  BE_EXCHANGE_ANY_MULTI_ALL: ({ toExchangeAssets, beExchangeAssets }, body) =>
    exchanged(
      toExchangeAssets.map(offered),
      beExchangeAssets.map((side) => wanted(side, side.beExchangeAssetPrealnum)),
      body,
    ),

  DAPP_PURCHASING: ({ dappAsset: { purchaseAsset: amount = '0' } }, body) =>
    passes({ assetType: mainAssetOf(body), amount }, body),
  ISSUE_ENTITY: ({ entityId }, body) => arrives(entity(entityId), body),
  ISSUE_ENTITY_MULTI: ({ entityStructList }, body) =>
    entityStructList.flatMap(({ entityId }) => arrives(entity(entityId), body)),
  DESTROY_ENTITY: ({ entityId }, body) => leaves(entity(entityId), body),
};

function entity(assetType: string): Movement {
  return { assetType, amount: '1', parentAssetType: PARENT_ASSET_TYPE.ENTITY };
}
