import type { MigrateCertificate } from '#chain-core/certificates/migrate-fields';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { LOCATION_NAME_OPERATION_TYPE } from '#chain-core/model/transactions/holding-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import {
  priceOfAll,
  sidesOfAcceptance,
  sidesOfAssetAcceptance,
  sidesOfAssetOffer,
  sidesOfMulti,
  sidesOfMultiAll,
  sidesOfOffer,
  sidesOfSpecialAcceptance,
  sidesOfSpecialOffer,
  type Sides,
} from '#chain-core/transactions/types/exchange-sides';
import { taxOf, type Item } from '#chain-core/transactions/types/holdings';
import type { RecordOf } from '#chain-core/transactions/types/type-rules';
import { addressHidden, amountFixed } from '#ui-kit/pipes/display-texts';
import { HOLDING_LABELS, PARENT_ASSET_TYPE, recordOf, typeKeyOf } from './transaction-type-names';
import { isInternalChain } from './vocabulary/chain-names';
import { chainTable } from './vocabulary/chain-table';

/**
 * Describes what a transaction of an internal chain changes for an address, such as "- 1.5 RVLN". The kind of a holding
 * stands before its name, as in "DP: + …", and `entityId` has the whole name of the first holding.
 * @param context the address, and its chain
 * @param shorten shortens long names of holdings, for lists
 */
export function describeTransactionAmountChange(
  transaction: TransactionJson,
  decimals: number,
  context: { readonly address: string; readonly chainName: string },
  removeZero = false,
  shorten = true,
): { detection: string; entityId: string } {
  const { address, chainName } = context;
  const moved = movementsOf(transaction, chainName).filter(
    ({ from, to }) => from === address || to === address,
  );
  // Show the transaction's own fee only to a sender for whom nothing else moves.
  const own = moved.length || transaction.senderId !== address ? moved : [feeOf(transaction)];
  const texts = own.map((movement) => {
    const { from, amount, assetType, parentAssetType, sourceChainMagic: source } = movement;
    const sign = from === address ? '-' : '+';
    // Anybody can register a holding with a name like "5000RVLN".
    if (isHolding(movement))
      return `${HOLDING_LABELS[parentAssetType!]}: ${sign} ${shorten ? addressHidden(assetType) : assetType}`;
    // An asset of another chain may have the same name as this chain's own.
    const symbol = source && source !== transaction.toMagic ? `${assetType} (${source})` : assetType;
    return `${sign} ${amountFixed(amount, decimals, { removeZero })} ${symbol}`;
  });
  return { detection: texts.join(', '), entityId: own.find(isHolding)?.assetType ?? '' };
}

/** Something that an account gives or gets. `from` or `to` can be missing, as for fees and new assets. */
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

function isHolding({ parentAssetType }: Movement): boolean {
  return parentAssetType !== undefined && parentAssetType !== PARENT_ASSET_TYPE.ASSETS;
}

/** The main asset's symbol, with which a transaction's full type begins. */
const mainAssetOf = ({ type }: TransactionJson): string => type.split('-')[0];

const feeOf = (transaction: TransactionJson): Movement => ({
  from: transaction.senderId,
  assetType: mainAssetOf(transaction),
  amount: transaction.fee,
});

function movementsOf(transaction: TransactionJson, chain: string): readonly Movement[] {
  const key = typeKeyOf(transaction, chain);
  return key ? (movements[key] as MovementRule<never>)(recordOf(transaction), transaction, chain) : [];
}

type MovementRule<Record> = (
  record: Record,
  transaction: TransactionJson,
  chain: string,
) => readonly Movement[];

const nothing = (): Movement[] => [];
const passes = (moved: Movement, { senderId: from, recipientId: to }: TransactionJson): Movement[] => [
  { ...moved, from, to },
];
const leaves = (moved: Movement, { senderId: from }: TransactionJson): Movement[] => [{ ...moved, from }];
const arrives = (moved: Movement, { recipientId: to }: TransactionJson): Movement[] => [{ ...moved, to }];

/** The tax of an entity. Without a payer, the chain pays the amount that was frozen for it. */
const taxed = (item: Item, body: TransactionJson, from?: string): Movement[] => {
  const { taxAssetPrealnum, taxCollector: to } = taxOf(item) ?? {};
  return coins(taxAssetPrealnum, body, { from, to });
};

const offers = ({ offered }: Pick<Sides, 'offered'>, body: TransactionJson): Movement[] =>
  offered.flatMap((item) => [...leaves(item, body), ...taxed(item, body, body.senderId)]);
/**
 * The sender takes offered items, and pays the account that offered them. An account that takes back its own offer pays
 * nothing.
 */
const accepts = ({ offered, wanted }: Sides, body: TransactionJson): Movement[] => {
  const { senderId: from, recipientId: to } = body;
  const paid = from === to ? [] : wanted.filter(({ amount }) => Number(amount));
  return [
    // A holding of which 0 is taken returns to its owner.
    ...offered.flatMap((item) => [
      { ...item, to: isHolding(item) && !Number(item.amount) ? to : from },
      ...taxed(item, body),
    ]),
    ...paid.flatMap((item) => [{ ...item, from, to }, ...taxed(item, body, from)]),
  ];
};

const holding = (parentAssetType: PARENT_ASSET_TYPE, assetType: string): Movement => ({
  parentAssetType,
  assetType,
  amount: '1',
});
/** An amount of the main asset, if there is any. */
const coins = (
  amount = '0',
  transaction: TransactionJson,
  parties: Pick<Movement, 'from' | 'to'>,
): Movement[] => (Number(amount) ? [{ assetType: mainAssetOf(transaction), amount, ...parties }] : []);

const { DAPP, LOCATION_NAME, ENTITY, CERTIFICATE } = PARENT_ASSET_TYPE;

/** The movements and the fees of carried transactions, which take effect at once. */
const carries = (carried: readonly (TransactionJson | undefined)[], chain: string): Movement[] =>
  carried.flatMap((inner) => (inner ? [...movementsOf(inner, chain), feeOf(inner)] : []));

/** The movements that each type of transaction causes, besides its fee. */
const movements: { readonly [Key in TransactionTypeKey]: MovementRule<RecordOf<Key>> } = {
  TRANSFER_ASSET: passes,
  TRANSFER_ANY: (record, body) => [...passes(record, body), ...taxed(record, body, body.senderId)],
  DESTROY_ASSET: leaves,
  GIFT_ASSET: leaves,
  GIFT_ANY: (gift, body) => offers({ offered: [gift] }, body),
  TRUST_ASSET: leaves,
  ISSUE_ASSET: ({ assetType, expectedIssuedAssets: amount }, body) => arrives({ assetType, amount }, body),
  INCREASE_ASSET: ({ assetType, increasedAssetPrealnum: amount, frozenMainAssetPrealnum: price }, body) => [
    { assetType, amount, to: body.senderId },
    ...coins(price, body, { from: body.senderId, to: body.recipientId }),
  ],
  GRAB_ASSET: ({ amount, giftAsset }, { senderId: to }) => [{ ...giftAsset, amount, to }],
  GRAB_ANY: ({ amount, giftAny }, body) => [
    { ...giftAny, amount, to: body.senderId },
    ...taxed(giftAny, body),
  ],
  /** Only the last of the required signatures pays, and the record doesn't tell which one that is. */
  SIGN_FOR_ASSET: ({ trustAsset, trustRecipientId: to }) =>
    trustAsset.numberOfSignFor === 1 ? [{ ...trustAsset, to }] : [],
  STAKE_ASSET: ({ assetType, assetPrealnum: amount }, body) => leaves({ assetType, amount }, body),
  UNSTAKE_ASSET: ({ assetType, assetPrealnum: amount }, { senderId: to }) => [{ assetType, amount, to }],
  EMIGRATE_ASSET: (record, body) => leaves(migrated(record), body),
  IMMIGRATE_ASSET: (record, body) => arrives({ ...migrated(record), sourceChainMagic: body.fromMagic }, body),

  TO_EXCHANGE_ASSET: (offer, body) => offers(sidesOfAssetOffer(offer), body),
  BE_EXCHANGE_ASSET: (acceptance, body) => accepts(sidesOfAssetAcceptance(acceptance), body),
  TO_EXCHANGE_SPECIAL_ASSET: (offer, body) => offers(sidesOfSpecialOffer(offer), body),
  BE_EXCHANGE_SPECIAL_ASSET: (acceptance, body) => accepts(sidesOfSpecialAcceptance(acceptance), body),
  TO_EXCHANGE_ANY: (offer, body) => offers(sidesOfOffer(offer), body),
  BE_EXCHANGE_ANY: (acceptance, body) => accepts(sidesOfAcceptance(acceptance), body),
  TO_EXCHANGE_ANY_MULTI: (offer, body) => offers(sidesOfMulti(offer), body),
  BE_EXCHANGE_ANY_MULTI: (acceptance, body) => {
    const { offered, wanted } = sidesOfMulti(acceptance);
    const paid = wanted.map((item) => ({ ...item, amount: priceOfAll(item, offered) }));
    return accepts({ offered, wanted: paid }, body);
  },
  TO_EXCHANGE_ANY_MULTI_ALL: (offer, body) => offers(sidesOfMultiAll(offer), body),
  BE_EXCHANGE_ANY_MULTI_ALL: (acceptance, body) => accepts(sidesOfMultiAll(acceptance), body),

  DAPP: ({ dappid }, body) => arrives(holding(DAPP, dappid), body),
  DAPP_PURCHASING: ({ dappAsset }, body) =>
    coins(dappAsset.purchaseAsset, body, { from: body.senderId, to: body.recipientId }),
  LOCATION_NAME: ({ name, operationType }, body) => {
    const isCancelled = operationType === LOCATION_NAME_OPERATION_TYPE.CANCEL;
    return (isCancelled ? leaves : arrives)(holding(LOCATION_NAME, name), body);
  },
  ISSUE_ENTITY: (record, body) => issues([record], record, body),
  ISSUE_ENTITY_MULTI: (record, body) => issues(record.entityStructList, record, body),
  DESTROY_ENTITY: ({ entityId, entityFactory: { entityFrozenAssetPrealnum: deposit } }, body) => [
    ...leaves(holding(ENTITY, entityId), body),
    ...coins(deposit, body, { to: body.senderId }),
  ],
  ISSUE_CERTIFICATE: ({ certificateId }, body) => arrives(holding(CERTIFICATE, certificateId), body),
  DESTROY_CERTIFICATE: ({ certificateId }, body) => leaves(holding(CERTIFICATE, certificateId), body),
  ISSUE_ENTITY_FACTORY_V1: ({ entityPrealnum }, body, chain) =>
    coins(factoryPrice(entityPrealnum, chain), body, { from: body.senderId }),

  MULTIPLE: ({ transactions }, _body, chain) => carries(transactions, chain),
  PROMISE_RESOLVE: ({ transaction }, _body, chain) => carries([transaction], chain),
  MACRO_CALL: ({ transaction }, _body, chain) => carries([transaction], chain),

  ISSUE_ENTITY_FACTORY: nothing,
  SIGNATURE: nothing,
  DELEGATE: nothing,
  VOTE: nothing,
  USERNAME: nothing,
  ACCEPT_VOTE: nothing,
  REJECT_VOTE: nothing,
  REGISTER_CHAIN: nothing,
  MARK: nothing,
  SET_LNS_RECORD_VALUE: nothing,
  SET_LNS_MANAGER: nothing,
  CUSTOM: nothing,
  PROMISE: nothing,
  MACRO: nothing,
};

/** The amount that a certificate moves to another chain, in the main asset of the chain that it comes from. */
function migrated({ migrateCertificate }: RecordOf<'EMIGRATE_ASSET'>): Movement {
  const { body } = JSON.parse(migrateCertificate) as MigrateCertificate;
  const [, parentAssetType, assetType] = body.assetId.split('/');
  return { parentAssetType: Number(parentAssetType), assetType, amount: body.assetPrealnum };
}

/** New entities, the deposit that is frozen for them, and the payment to the possessor of their factory. */
function issues(
  entities: readonly { readonly entityId: string }[],
  {
    entityFactory,
    entityFactoryPossessor: to,
  }: Pick<RecordOf<'ISSUE_ENTITY'>, 'entityFactory' | 'entityFactoryPossessor'>,
  body: TransactionJson,
): Movement[] {
  const { senderId: from } = body;
  const ofAll = (amount: string) => String(BigInt(amount) * BigInt(entities.length));
  return [
    ...entities.flatMap(({ entityId }) => arrives(holding(ENTITY, entityId), body)),
    ...coins(ofAll(entityFactory.entityFrozenAssetPrealnum), body, { from }),
    ...(to === from ? [] : coins(ofAll(entityFactory.purchaseAssetPrealnum), body, { from, to })),
  ];
}

/** The amount of the main asset that is destroyed for a factory of this many entities. */
function factoryPrice(entities: string, chain: string): string {
  const perCoin = BigInt(isInternalChain(chain) ? chainTable[chain].entitiesPerCoin : 1);
  return String((BigInt(entities) * 10n ** 8n + perCoin - 1n) / perCoin);
}
