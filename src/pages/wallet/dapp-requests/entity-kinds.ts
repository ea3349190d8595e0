/*
 * Maps each transaction type that other apps may request to the calls that build it. entityKindOf
 * finds the kind, and its steps function turns the request into plain descriptions of
 * transactions, without calling the chain. priceStep and signStep then run such a description
 * against the chain's service. Both use the same remark and records, so the fee is asked for the
 * same content that gets signed.
 */
import { BASE_TRANSACTION_TYPE } from '#chains/transaction-type-names';
import type { TransactionJson } from '#chain-core/index';
import type { ChainBuildArgs, InternalChainService } from '#chains/internal/internal-chain-service';
import { UserFacingError } from '#toolkit/user-facing-error';
import type { OutsideRecord, SignatureRequest } from './signature-request';

type Parties = Pick<ChainBuildArgs, 'recipientId' | 'transactionSignature'>;

/** One transaction: the functions of the chain's service that price and sign it, and their arguments. */
export interface EntityStep {
  /**
   * The names of two service methods that belong together. The types check that each exists, but
   * not that the two fit each other or the records.
   */
  readonly minFee: MinFee;
  readonly create: Create;
  readonly remark: Record<string, string>;
  /**
   * Passed on as separate arguments in this order, so the order has to match the parameters of
   * both service methods.
   */
  readonly records: readonly (OutsideRecord | readonly OutsideRecord[])[];
  /**
   * Left out for offers, which anybody may accept. This also changes the arguments in priceStep.
   */
  readonly parties?: Parties;
}
type Operation<Pattern extends string> = Extract<keyof InternalChainService, Pattern>;
type MinFee = Operation<`getCreate${string}MinFee`>;
/**
 * These two fit the name pattern as well, but do not build a transaction of a requested kind.
 */
type Create = Exclude<Operation<`create${string}`>, 'createTransaction' | 'createKeypair'>;

interface EntityKind {
  /**
   * A kind without a code is never found by entityKindOf.
   */
  readonly code?: string;
  readonly label: string;
  /**
   * Marks payments that need a check: a purchase must get something in return, and the user is asked before a gift that
   * could repeat an earlier payment.
   */
  readonly pays?: 'purchase' | 'gift';
  /**
   * Throws a UserFacingError if a record that the kind needs is missing. Kinds that read details
   * return no steps when there are none.
   */
  readonly steps: (request: SignatureRequest) => readonly EntityStep[];
}

export const incompleteText = $localize`:@@dapp.incomplete:The request is not complete`;

const required = (record: OutsideRecord | undefined): OutsideRecord => {
  if (!record) throw new UserFacingError(incompleteText);
  return record;
};
/**
 * The request's receiveAddress goes by the name recipientId in the chain's service.
 */
const partiesOf = ({ receiveAddress: recipientId, transactionSignature }: SignatureRequest): Parties => ({
  recipientId,
  transactionSignature,
});

const initiate = $localize`:@@dapp.initiateExchange:Initiate exchange`;
const accept = $localize`:@@dapp.acceptExchange:Accept exchange`;
const createEntity = $localize`:@@dapp.createEntity:Create entity`;

const types = BASE_TRANSACTION_TYPE;

const kinds: readonly EntityKind[] = [
  {
    code: types.TO_EXCHANGE_ANY,
    label: initiate,
    // Each detail becomes a transaction of its own, with its own remark and fee.
    steps: ({ details = [] }) =>
      details.map(({ remark = {}, assetInfo }) => ({
        minFee: 'getCreateToExchangeAnyTransactionMinFee',
        create: 'createToExchangeAnyTransaction',
        remark,
        records: [required(assetInfo)],
      })),
  },
  {
    code: types.BE_EXCHANGE_ANY,
    label: accept,
    pays: 'purchase',
    // What the sender hands over comes first, then the offer that it accepts. The transaction
    // signature in the parties names that offer.
    steps: (request) => [
      {
        minFee: 'getCreateBeExchangeAnyTransactionMinFee',
        create: 'createBeExchangeAnyTransaction',
        remark: request.remark ?? {},
        records: [required(request.beExchangeInfo), required(request.toExchangeInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.TO_EXCHANGE_ANY_MULTI,
    label: initiate,
    // The list is a single argument, not spread: records holds the array as its first member. A
    // missing list is passed on as an empty one.
    steps: ({ remark = {}, toExchangeInfoList = [], beExchangeInfo }) => [
      {
        minFee: 'getCreateToExchangeAnyMultiTransactionMinFee',
        create: 'createToExchangeAnyMultiTransaction',
        remark,
        records: [toExchangeInfoList, required(beExchangeInfo)],
      },
    ],
  },
  {
    code: types.BE_EXCHANGE_ANY_MULTI,
    label: accept,
    pays: 'purchase',
    steps: (request) => [
      {
        minFee: 'getCreateBeExchangeAnyMultiTransactionMinFee',
        create: 'createBeExchangeAnyMultiTransaction',
        remark: request.remark ?? {},
        records: [request.toExchangeInfoList ?? [], required(request.beExchangeInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.ISSUE_ENTITY,
    label: createEntity,
    // A detail without its own assetInfo uses that of the request. The id gets the factory's id in
    // front: "one" from the factory "forge" becomes "forge_one". The check by required runs first,
    // so a missing record ends in the message for the user and not in a wrong id.
    steps: (request) =>
      (request.details ?? []).map(({ remark = {}, assetInfo = request.assetInfo, entityId }) => ({
        minFee: 'getCreateIssueEntityTransactionMinFee',
        create: 'createIssueEntityTransactionJSON',
        remark,
        records: [{ ...required(assetInfo), entityId: `${factoryIdOf(assetInfo)}_${entityId}` }],
        parties: partiesOf(request),
      })),
  },
  {
    code: types.ISSUE_ENTITY_MULTI,
    label: createEntity,
    // The whole batch is one transaction, so it has one fee and one remark, unlike the kind above.
    steps: (request) => [
      {
        minFee: 'getCreateIssueEntityMultiTransactionMinFee',
        create: 'createIssueEntityMultiTransactionJSON',
        remark: request.remark ?? {},
        records: [withBatchIds(required(request.assetInfo))],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.ISSUE_ENTITY_FACTORY_V1,
    label: $localize`:@@dapp.createFactory:Create entity factory`,
    steps: (request) => [
      {
        minFee: 'getCreateIssueEntityFactoryTransactionMinFee',
        create: 'createIssueEntityFactoryTransactionJSON',
        remark: request.remark ?? {},
        records: [required(request.assetInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.GIFT_ANY,
    label: 'Initate gifts',
    pays: 'gift',
    steps: (request) => [
      {
        minFee: 'getCreateGiftTransactionMinFee',
        create: 'createGiftAnyTransactionJSON',
        remark: request.remark ?? {},
        records: [required(request.giftInfo)],
        parties: partiesOf(request),
      },
    ],
  },
  {
    code: types.GRAB_ANY,
    label: 'Receiving gifts',
    // The gift comes first, then the record that says which gift is received and how much of it.
    steps: (request) => [
      {
        minFee: 'getCreateGrabTransactionMinFee',
        create: 'createGrabAnyTransactionJSON',
        remark: request.remark ?? {},
        records: [required(request.giftInfo), required(request.assetInfo)],
        parties: partiesOf(request),
      },
    ],
  },
];

/** Returns undefined for a type that other apps cannot request. */
export const entityKindOf = ({ transactionType }: SignatureRequest): EntityKind | undefined =>
  kinds.find(({ code }) => code !== undefined && code === transactionType);

// The records come from other apps. The chain core checks them.

export function priceStep(service: InternalChainService, step: EntityStep): Promise<string> {
  const { minFee, remark, records, parties } = step;
  const ask = service[minFee] as (...args: unknown[]) => Promise<string>;
  // Without parties the remark moves up to the first place, because the fee methods for offers
  // take no parties.
  return parties ? ask(parties, remark, ...records) : ask(remark, ...records);
}

export function signStep(
  service: InternalChainService,
  { create, remark, records, parties }: EntityStep,
  args: ChainBuildArgs,
): Promise<TransactionJson> {
  // Unlike the fee methods, these always take an object first, so the parties are merged into it.
  // Being spread last, they win over members of the same name in args.
  return (service[create] as (...args: unknown[]) => Promise<TransactionJson>)(
    { ...args, ...parties },
    remark,
    ...records,
  );
}

/**
 * Gives undefined instead of failing when the record or its factory is missing.
 */
const factoryIdOf = (assetInfo: OutsideRecord | undefined): unknown =>
  (assetInfo?.['entityFactory'] as OutsideRecord | undefined)?.['factoryId'];

/** Entities that are created in one batch have ids that begin with "m_". */
function withBatchIds(assetInfo: OutsideRecord): OutsideRecord {
  const entityStructList = (assetInfo['entityStructList'] as readonly OutsideRecord[] | undefined) ?? [];
  // Ids that already have the prefix stay as they are, so "m_forge_two" is kept, while "one"
  // becomes "m_forge_one".
  const named = entityStructList.map((entity) => {
    const entityId = String(entity['entityId']);
    return {
      ...entity,
      entityId: entityId.startsWith('m_') ? entityId : `m_${factoryIdOf(assetInfo)}_${entityId}`,
    };
  });
  // Returns a copy, so the other app's request stays unchanged and its steps can be worked out
  // again with the same result.
  return { ...assetInfo, entityStructList: named };
}
