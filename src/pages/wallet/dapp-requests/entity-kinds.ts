import { BASE_TRANSACTION_TYPE, PARENT_ASSET_TYPE } from '#chains/transaction-type-names';
import type { ChainBuildArgs, InternalChainService } from '#chains/internal/internal-chain-service';
import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import type { OutsideRecord, SignatureRequest } from './signature-request';

type Parties = Pick<ChainBuildArgs, 'recipientId' | 'transactionSignature'>;

/** One transaction: the operations of the chain's service that price and sign it, and the records they get. */
export interface EntityStep {
  readonly minFee: MinFee;
  readonly create: Create;
  readonly remark: Record<string, string>;
  readonly records: readonly (OutsideRecord | readonly OutsideRecord[])[];
  readonly parties?: Parties;
}
type Operation<Pattern extends string> = Extract<keyof InternalChainService, Pattern>;
type MinFee = Operation<`getCreate${string}MinFee`>;
type Create = Exclude<Operation<`create${string}`>, 'createTransaction' | 'createKeypair'>;

type Things = readonly OutsideRecord[];

interface EntityKind {
  readonly code?: string;
  readonly label: string;
  /** All that leaves the sender beside the fee, and what it gets for that. */
  readonly gives?: (request: SignatureRequest, service: InternalChainService) => Things | Promise<Things>;
  readonly gets?: (request: SignatureRequest) => Things;
  readonly steps: (request: SignatureRequest) => readonly EntityStep[];
}

const given = (record: OutsideRecord | undefined): OutsideRecord => {
  if (!record) throw new Error('The request is not complete.');
  return record;
};
const partiesOf = ({ receiveAddress: recipientId, transactionSignature }: SignatureRequest): Parties => ({
  recipientId,
  transactionSignature,
});

const initiate = $localize`:@@dapp.initiateExchange:Initiate exchange`;
const accept = $localize`:@@dapp.acceptExchange:Accept exchange`;
const createEntity = $localize`:@@dapp.createEntity:Create entity`;

const { TO_EXCHANGE_ANY, BE_EXCHANGE_ANY, TO_EXCHANGE_ANY_MULTI, BE_EXCHANGE_ANY_MULTI, ...types } =
  BASE_TRANSACTION_TYPE;

const kinds: readonly EntityKind[] = [
  {
    code: TO_EXCHANGE_ANY,
    label: initiate,
    gives: ({ details = [] }) => details.flatMap(({ assetInfo }) => withTax(side('to', given(assetInfo)))),
    gets: ({ details = [] }) => details.map(({ assetInfo }) => side('be', given(assetInfo))),
    steps: ({ details = [] }) =>
      details.map(({ remark = {}, assetInfo }) => ({
        minFee: 'getCreateToExchangeAnyTransactionMinFee',
        create: 'createToExchangeAnyTransaction',
        remark,
        records: [given(assetInfo)],
      })),
  },
  {
    code: BE_EXCHANGE_ANY,
    label: accept,
    gives: (request) => withTax(side('be', accepted(request))),
    gets: (request) => [side('to', accepted(request))],
    steps: (request) => [
      {
        minFee: 'getCreateBeExchangeAnyTransactionMinFee',
        create: 'createBeExchangeAnyTransaction',
        remark: request.remark ?? {},
        records: [given(request.beExchangeInfo), given(request.toExchangeInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: TO_EXCHANGE_ANY_MULTI,
    label: initiate,
    gives: ({ toExchangeInfoList = [] }) =>
      toExchangeInfoList.flatMap((record) => withTax(side('to', record))),
    gets: ({ beExchangeInfo }) => [side('be', given(beExchangeInfo))],
    steps: ({ remark = {}, toExchangeInfoList = [], beExchangeInfo }) => [
      {
        minFee: 'getCreateToExchangeAnyMultiTransactionMinFee',
        create: 'createToExchangeAnyMultiTransaction',
        remark,
        records: [toExchangeInfoList, given(beExchangeInfo)],
      },
    ],
  },
  {
    code: BE_EXCHANGE_ANY_MULTI,
    label: accept,
    gives: ({ beExchangeInfo, toExchangeInfoList = [] }) => {
      const thing = side('be', given(beExchangeInfo));
      // The price is that of each thing. Nodes do not count certificates.
      const items = toExchangeInfoList.filter(
        (item) => item['toExchangeParentAssetType'] !== PARENT_ASSET_TYPE.CERTIFICATE,
      );
      return withTax({ ...thing, amount: String(unitsOf(thing['amount']) * BigInt(items.length)) });
    },
    gets: ({ toExchangeInfoList = [] }) => toExchangeInfoList.map((record) => side('to', record)),
    steps: (request) => [
      {
        minFee: 'getCreateBeExchangeAnyMultiTransactionMinFee',
        create: 'createBeExchangeAnyMultiTransaction',
        remark: request.remark ?? {},
        records: [request.toExchangeInfoList ?? [], given(request.beExchangeInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.ISSUE_ENTITY,
    label: createEntity,
    gives: ({ details = [], assetInfo }) =>
      coins(details.reduce((sum, detail) => sum + priceOfEntity(detail.assetInfo ?? assetInfo), 0n)),
    steps: (request) =>
      (request.details ?? []).map(({ remark = {}, assetInfo = request.assetInfo, entityId }) => ({
        minFee: 'getCreateIssueEntityTransactionMinFee',
        create: 'createIssueEntityTransactionJSON',
        remark,
        records: [{ ...given(assetInfo), entityId: `${factoryIdOf(assetInfo)}_${entityId}` }],
        parties: partiesOf(request),
      })),
  },
  {
    code: types.ISSUE_ENTITY_MULTI,
    label: createEntity,
    gives: ({ assetInfo }) => {
      const { length } = (assetInfo?.['entityStructList'] ?? []) as Things;
      return coins(BigInt(length) * priceOfEntity(assetInfo));
    },
    steps: (request) => [
      {
        minFee: 'getCreateIssueEntityMultiTransactionMinFee',
        create: 'createIssueEntityMultiTransactionJSON',
        remark: request.remark ?? {},
        records: [withBatchIds(given(request.assetInfo))],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.ISSUE_ENTITY_FACTORY_V1,
    label: $localize`:@@dapp.createFactory:Create entity factory`,
    gives: async ({ assetInfo }, service) =>
      coins(await service.getEntityFactoryPrice(String(unitsOf(assetInfo?.['entityPrealnum'])))),
    steps: (request) => [
      {
        minFee: 'getCreateIssueEntityFactoryTransactionMinFee',
        create: 'createIssueEntityFactoryTransactionJSON',
        remark: request.remark ?? {},
        records: [given(request.assetInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.GIFT_ANY,
    label: 'Initate gifts',
    gives: ({ giftInfo }) => withTax(given(giftInfo)),
    steps: (request) => [
      {
        minFee: 'getCreateGiftTransactionMinFee',
        create: 'createGiftAnyTransactionJSON',
        remark: request.remark ?? {},
        records: [given(request.giftInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.GRAB_ANY,
    label: 'Receiving gifts',
    gets: ({ giftInfo, assetInfo }) => [{ ...giftInfo, amount: assetInfo?.['amount'] }],
    steps: (request) => [
      {
        minFee: 'getCreateGrabTransactionMinFee',
        create: 'createGrabAnyTransactionJSON',
        remark: request.remark ?? {},
        records: [given(request.giftInfo), given(request.assetInfo)],
        parties: partiesOf(request),
      },
    ],
  },
];

/** Nothing for a type that is not made for other apps. */
export const entityKindOf = ({ transactionType }: SignatureRequest): EntityKind | undefined =>
  kinds.find(({ code }) => code !== undefined && code === transactionType);

// The records come from outside: the chain core judges them.

export function priceStep(service: InternalChainService, step: EntityStep): Promise<string> {
  const { minFee, remark, records, parties } = step;
  const ask = service[minFee] as (...args: unknown[]) => Promise<string>;
  return parties ? ask(parties, remark, ...records) : ask(remark, ...records);
}

export function signStep(
  service: InternalChainService,
  { create, remark, records, parties }: EntityStep,
  args: ChainBuildArgs,
): Promise<unknown> {
  return (service[create] as (...args: unknown[]) => Promise<unknown>)(
    { ...args, ...parties },
    remark,
    ...records,
  );
}

/** The copy of an offer, with the few things that an acceptance says itself. Whatever else it names is not signed. */
function accepted({ toExchangeInfo, beExchangeInfo }: SignatureRequest): OutsideRecord {
  const { toExchangeAssetPrealnum, beExchangeAssetPrealnum, taxInformation } = given(beExchangeInfo);
  return { ...toExchangeInfo, toExchangeAssetPrealnum, beExchangeAssetPrealnum, taxInformation };
}

/** One side of an exchange, in the members that gifts have, too. */
function side(name: 'to' | 'be', record: OutsideRecord): OutsideRecord {
  return {
    taxInformation: record['taxInformation'],
    parentAssetType: record[`${name}ExchangeParentAssetType`],
    assetType: record[`${name}ExchangeAssetType`],
    amount: record[`${name}ExchangeAssetPrealnum`] ?? wantedByRatio(record),
  };
}

/** An offer may name a price in place of what it wants. */
function wantedByRatio({ toExchangeAssetPrealnum: offered, assetExchangeWeightRatio }: OutsideRecord) {
  const { toExchangeAssetWeight: to, beExchangeAssetWeight: be } = (assetExchangeWeightRatio ??
    {}) as OutsideRecord;
  const isPriced = [offered, to, be].every((number) => /^[1-9]\d*$/.test(String(number)));
  return isPriced ? String((BigInt(String(offered)) * BigInt(String(be))) / BigInt(String(to))) : undefined;
}

/** Some of the chain's main asset. */
const coins = (units: bigint): Things =>
  units ? [{ parentAssetType: PARENT_ASSET_TYPE.ASSETS, amount: String(units) }] : [];

const unitsOf = (amount: unknown): bigint => BigInt(/^\d+$/.test(String(amount)) ? String(amount) : 0);

/** Whoever gives an entity away pays its tax. */
function withTax(thing: OutsideRecord): Things {
  const { taxAssetPrealnum } = (thing['taxInformation'] ?? {}) as OutsideRecord;
  const isTaxed = thing['parentAssetType'] === PARENT_ASSET_TYPE.ENTITY;
  return isTaxed ? [thing, ...coins(unitsOf(taxAssetPrealnum))] : [thing];
}

/** The issuer pays the factory's owner, and lays down a deposit. */
function priceOfEntity(assetInfo: OutsideRecord | undefined): bigint {
  const factory = (assetInfo?.['entityFactory'] ?? {}) as OutsideRecord;
  return unitsOf(factory['purchaseAssetPrealnum']) + unitsOf(factory['entityFrozenAssetPrealnum']);
}

/** Amounts for assets, names for everything else. */
export function thingText(thing: OutsideRecord, decimals: number, symbol: string): string {
  const { parentAssetType, amount } = thing;
  const name = String(thing['assetType'] || symbol);
  const isCounted = parentAssetType === PARENT_ASSET_TYPE.ASSETS && /^\d+$/.test(String(amount));
  return isCounted ? `${trimZeros(fromBaseUnits(String(amount), decimals))} ${name}` : name;
}

const factoryIdOf = (assetInfo: OutsideRecord | undefined): unknown =>
  (assetInfo?.['entityFactory'] as OutsideRecord | undefined)?.['factoryId'];

/** Entities that are made together have names of their own kind. */
function withBatchIds(assetInfo: OutsideRecord): OutsideRecord {
  const entityStructList = (assetInfo['entityStructList'] as readonly OutsideRecord[] | undefined) ?? [];
  const named = entityStructList.map((entity) => {
    const entityId = String(entity['entityId']);
    return {
      ...entity,
      entityId: entityId.startsWith('m_') ? entityId : `m_${factoryIdOf(assetInfo)}_${entityId}`,
    };
  });
  return { ...assetInfo, entityStructList: named };
}
