/*
 * Checks entity and factory records, and turns accepted ones into the events that change accounts
 * and holdings. Every record holds a factory, either as the record itself or nested in it, and
 * `verifyFactory` is the shared check for both. Single and multiple issues share `issue` and
 * `movedByIssue`, which take their amounts from `costsOf`, so the applied and the reported amounts
 * agree. The signature of an issue links it to later destructions: the deposit is frozen under it
 * and released by it. The generators parse and use amounts without checking them, so `verify` has
 * to come first.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import type {
  IssueEntityFactoryModel,
  IssueEntityMultiV1Model,
  IssueEntityV1Model,
} from '#chain-core/model/transactions/holding-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { ApplyStep } from './apply-events';
import { checkLength, type BodyChecks } from './body-checks';
import { isZero } from './holdings';
import type { TransactionTypeBase } from './type-base';
import type { AssetAmount, Parties, TransactionBody, TypeTable } from './type-rules';

/**
 * Types that register factories of entities, and issue and destroy entities. The issuer of an entity pays the possessor
 * of its factory, and freezes a deposit until the entity is destroyed.
 */
export const entityTypes = {
  /** The sender pays for the factory with the account, which is frozen for ever. */
  ISSUE_ENTITY_FACTORY: {
    recipient: 'required',
    storageKey: 'factoryId',
    verify(record, body) {
      verifyNewFactory.call(this, record, body);
      // The factory and the storage entry are checked before the recipient, which decides the
      // message when several are wrong. ISSUE_ENTITY_FACTORY_V1 has no such check, so its sender
      // may also be the recipient.
      this.checkOtherRecipient(body);
    },
    *changes(record, parties) {
      yield ['frozenAccount', { ...parties.sender, accountStatus: STATUS.SILENT }];
      yield ['issueEntityFactoryByFrozen', newFactory(record, parties)];
    },
  },

  /** The sender destroys an amount of the main asset for the factory. */
  ISSUE_ENTITY_FACTORY_V1: {
    recipient: 'required',
    storageKey: 'factoryId',
    verify: verifyNewFactory,
    *changes(record, parties) {
      const { mainAsset: assetInfo, transactionHelper } = this;
      const price = transactionHelper.calcDestroyMainAssetsOfIsseuEntityFactory(record.entityPrealnum);
      // Both events below share this change. `amount` is signed, because it is taken from the
      // sender, and `sourceAmount` is the same number without the sign. For a price of 100000000
      // they are '-100000000' and '100000000'.
      const change = { ...parties.sender, assetInfo, amount: `-${price}`, sourceAmount: String(price) };
      yield ['asset', change];
      yield ['destroyMainAsset', change];
      yield ['issueEntityFactoryByDestroy', newFactory(record, parties)];
    },
  },

  ISSUE_ENTITY: {
    recipient: 'required',
    storageKey: 'entityId',
    frozenReason: 'ENTITY',
    verify(record, body) {
      const { entityId, entityFactory, entityFactoryPossessor, taxAssetPrealnum } = record;
      const is = this.baseHelper;
      const target = 'issueEntityAsset';
      this.checkOwnSource(record, true);
      checkAccount(this, entityFactoryPossessor, 'entityFactoryPossessor', 'issueEntity');

      this.checkField(entityId, is.isString, 'entityId', target);
      // The id must have exactly two parts: `forge_one` gives `forge` and `one`. `forge` leaves
      // `name` undefined, and `m_forge_abc`, the form used for multiple issues, leaves a third
      // part in `more`. Both are refused.
      const [factoryId, name, ...more] = entityId.split('_');
      ensure(name !== undefined && !more.length, 'PROP_IS_INVALID', { prop: `entityId ${entityId}`, target });
      this.checkForm(factoryId, is.isValidEntityFactoryId, 'factoryId', target);
      // The limits apply to the part after the underscore, not to the whole id, and the message
      // shows that part too: `forge_ab` is refused as `entityId ab`.
      checkLength(name, 3, 30, 'entityId', target);
      this.checkForm(name, is.isLowerCaseLetterOrNumber, 'entityId', target);

      const checkTax = () =>
        this.checkField(taxAssetPrealnum, is.isValidAssetPrealnum, 'taxAssetPrealnum', target);
      // The home chain checks the tax before the storage entry and the factory.
      if (this.generation === 'homeChain') checkTax();
      this.verifyStorageValue(body, record, target);
      verifyFactory(this, entityFactory, [entityId]);
      // On the home chain this repeats a check that has already passed. On the others it is the
      // first look at the tax, so a wrong storage entry or factory is reported before it.
      checkTax();
    },
    changes: issue,
    moved: movedByIssue,
  },

  ISSUE_ENTITY_MULTI: {
    recipient: 'required',
    storageKey: 'factoryId',
    // One issue holds many entity ids, so the storage entry names their common factory. A record
    // without a factory gives undefined here, and `verifyFactory` refuses it later.
    storageValue: ({ entityFactory }) => entityFactory?.factoryId,
    frozenReason: 'ENTITY',
    verify(record, body) {
      const { entityStructList: entities, entityFactory, entityFactoryPossessor } = record;
      const { isValidEntityId, isValidAssetPrealnum } = this.baseHelper;
      const target = 'issueEntityMultiAsset';
      this.checkOwnSource(record, true);
      checkAccount(this, entityFactoryPossessor, 'entityFactoryPossessor', 'issueEntityMulti');
      // A missing and an empty list get the same message. Accepted records therefore have at least
      // one entity, and `costsOf` never multiplies by zero.
      ensure(entities?.length, 'PROP_IS_REQUIRE', { prop: 'entityStructList', target });
      this.checkRecords(entities, 'entityStructList', target);
      for (const { entityId, taxAssetPrealnum } of entities) {
        this.checkField(entityId, isValidEntityId, 'entityId', target);
        this.checkField(taxAssetPrealnum, isValidAssetPrealnum, 'taxAssetPrealnum', target);
      }
      const ids = entities.map(({ entityId }) => entityId);
      // The set drops repeated ids, so a smaller size means a duplicate. Without this, the issuer
      // would pay and freeze twice for one id, as the costs follow the length of the list.
      ensure(new Set(ids).size === ids.length, 'SHOULD_NOT_DUPLICATE', { prop: 'entityStructList', target });
      this.verifyStorageValue(body, record, target);
      verifyFactory(this, entityFactory, ids);
    },
    changes: issue,
    moved: movedByIssue,
  },

  /** The recipient is the account that issued the entity and froze its deposit. The deposit goes to the sender. */
  DESTROY_ENTITY: {
    recipient: 'required',
    storageKey: 'entityId',
    frozenReason: 'ENTITY',
    verify(record, body) {
      const { entityId, entityFactory, transactionSignature } = record;
      const { isValidEntityId, isValidTransactionSignature } = this.baseHelper;
      const target = this.recordName;
      // Dunmore's nodes name the wrong record in the messages of two checks. The texts must stay the same.
      const ids = this.generation === 'dunmore' ? 'destoryAssetAsset' : target;
      this.checkOwnSource(record);
      this.checkField(entityId, isValidEntityId, 'entityId', ids);
      this.verifyStorageValue(body, record, target);
      checkAccount(this, record.entityFactoryPossessor, 'entityFactoryPossessor', target);
      checkAccount(this, record.entityFactoryApplicant, 'entityFactoryApplicant', target);
      verifyFactory(this, entityFactory, [entityId]);
      this.checkField(transactionSignature, isValidTransactionSignature, 'transactionSignature', ids);
    },
    *changes(record, { sender, recipientId }) {
      // The signature named by the record is that of the issue. It serves as `frozenId`, under
      // which the deposit was frozen.
      const { sourceChainName, sourceChainMagic, entityId, transactionSignature: frozenId } = record;
      const entity = { ...sender, sourceChainName, sourceChainMagic, entityId, status: STATUS.GONE } as const;
      const factory = {
        entityFactoryApplicantAddress: record.entityFactoryApplicant,
        entityFactoryPossessorAddress: record.entityFactoryPossessor,
        entityFactory: record.entityFactory.toJSON(),
      };
      yield ['destroyEntity', { ...entity, ...factory, frozenId }];
      const { entityFrozenAssetPrealnum: deposit } = record.entityFactory;
      // `issue` freezes nothing when the deposit is zero, so there is nothing to release.
      if (isZero(deposit)) return;
      // This is the deposit of one entity, even if it was issued with others. After an issue of
      // three at 5 each, 15 are frozen, and each destruction releases 5.
      yield this.releaseAmount(this.mainAsset, deposit, sender, { frozenId, recipientId });
    },
    moved({ entityFactory: { sourceChainMagic, entityFrozenAssetPrealnum: amount } }) {
      return [{ sourceChainMagic, assetType: this.configHelper.assetType, amount }];
    },
  },
} satisfies TypeTable;

type Factory = JsonOf<IssueEntityFactoryModel>;
type Issue = IssueEntityV1Model | IssueEntityMultiV1Model;

/**
 * It takes the type as `this` because ISSUE_ENTITY_FACTORY_V1 uses it directly as its `verify`.
 * Other callers have to pass the type with `call`.
 */
function verifyNewFactory(this: TransactionTypeBase, record: Factory, body: TransactionBody): void {
  verifyFactory(this, record);
  this.verifyStorageValue(body, record, 'issueEntityFactory');
}

/** @param entityIds must belong to the factory. */
function verifyFactory(
  checks: TransactionTypeBase,
  factory: Factory | undefined,
  entityIds: readonly string[] = [],
): void {
  // The factory is checked in full even when it is only nested in an entity record, and its faults
  // are reported under this name. For a new factory `entityIds` is empty, and the loop at the end
  // does nothing.
  const target = 'issueEntityFactory';
  ensure(factory, 'PARAM_LOST', { param: target });
  const { factoryId, entityPrealnum, entityFrozenAssetPrealnum, purchaseAssetPrealnum } = factory;
  const { isString, isLowerCaseLetterOrNumber, isPositiveStringNumber, isValidAssetPrealnum } =
    checks.baseHelper;
  checks.checkOwnSource(factory, true);
  checks.checkField(factoryId, isString, 'factoryId', target);
  checkLength(factoryId, 3, 15, 'factoryId', target);
  checks.checkForm(factoryId, isLowerCaseLetterOrNumber, 'factoryId', target);
  // The number of entities must be positive, so '0' is refused. The deposit and the price below
  // may be '0', which makes entities free.
  checks.checkForm(entityPrealnum, isPositiveStringNumber, 'entityPrealnum', target);
  checks.checkField(entityFrozenAssetPrealnum, isValidAssetPrealnum, 'entityFrozenAssetPrealnum', target);
  checks.checkField(purchaseAssetPrealnum, isValidAssetPrealnum, 'purchaseAssetPrealnum', target);
  for (const entityId of entityIds) {
    // The factory is read out of either form of id: `share_one` and `m_share_one` both name
    // `share`, and are refused if the record holds the factory `forge`.
    const named = checks.transactionHelper.getFactoryIdByEntityId(entityId);
    ensure(named === factoryId, 'NOT_MATCH', {
      to_compare_prop: `factoryId ${named}`,
      be_compare_prop: `factoryId ${factoryId}`,
      to_target: 'entityId',
      be_target: 'entityFactory',
    });
  }
}

/**
 * A missing address is reported against the body, a malformed one against `target`. The order
 * matters, since the form is only checked on an address that is present.
 */
function checkAccount(checks: BodyChecks, address: string, name: string, target: string): void {
  ensure(address, 'PROP_IS_REQUIRE', { prop: name, target: 'body' });
  checks.checkForm(address, checks.isAddress, name, target);
}

function newFactory(factory: IssueEntityFactoryModel, { sender, recipientId }: Parties) {
  // Later entries win in this object: the possessor and the status are set last, so fields of the
  // record cannot replace them.
  return { ...sender, ...factory.toJSON(), possessorAddress: recipientId, status: 0 } as const;
}

/**
 * Yields the issue first, then the freezing of the deposit, then the payment. The recipient
 * becomes the possessor of the entity, while the price goes to the possessor of the factory, who
 * may be another account.
 */
function* issue(
  this: TransactionTypeBase,
  record: Issue,
  { sender, recipientId }: Parties,
  transaction: Transaction,
): Iterable<ApplyStep> {
  const { sourceChainName, sourceChainMagic, entityFactory, entityFactoryPossessor } = record;
  const { factoryId, entityFrozenAssetPrealnum } = entityFactory;
  const issued = {
    ...sender,
    sourceChainName,
    sourceChainMagic,
    factoryId,
    entityFrozenAssetPrealnum,
    possessorAddress: recipientId,
    entityFactoryPossessorAddress: entityFactoryPossessor,
    issueId: transaction.signature,
    status: 0,
  } as const;
  // Only the record of a multiple issue has this list. The check also narrows the type, so that
  // each branch can read its own fields.
  if ('entityStructList' in record) {
    const entityStructList = record.entityStructList.map((entity) => entity.toJSON());
    yield ['issueEntityMultiV1', { ...issued, entityStructList }];
  } else {
    const { entityId, taxAssetPrealnum } = record;
    yield ['issueEntityV1', { ...issued, entityId, taxAssetPrealnum }];
  }

  const { count, deposit, price } = costsOf(record);
  // `deposit` is a BigInt, and 0n is falsy, so entities without a deposit emit no freezing event.
  if (deposit) {
    const frozen = this.frozenBy(transaction);
    // The deposit never expires. The home chain and the other chains write "never" as different heights.
    const maxEffectiveHeight =
      this.generation === 'homeChain' ? frozen.maxEffectiveHeight : Number.MAX_SAFE_INTEGER;
    // All deposits are frozen as one amount, which must be releasable once for each entity. Three
    // entities at 5 give an amount of 15 and three releases.
    const deposited = { ...frozen, maxEffectiveHeight, totalUnfrozenTimes: count };
    yield this.freezeAmount(this.mainAsset, String(deposit), sender, deposited);
  }
  // `pay` is called for a price of zero too. Whether that emits events depends on the chain.
  yield* this.pay(String(price), sender, entityFactoryPossessor);
}

function movedByIssue(this: TransactionTypeBase, record: Issue): AssetAmount[] {
  const { deposit, price } = costsOf(record);
  const { sourceChainMagic } = record.entityFactory;
  // Deposit and price are both in the main asset, so they form a single entry: 5 + 7 is reported
  // as '12'.
  return [{ sourceChainMagic, assetType: this.configHelper.assetType, amount: String(deposit + price) }];
}

/** The amounts that the issuer freezes and pays for all entities together. */
function costsOf(record: Issue) {
  const { entityFrozenAssetPrealnum: deposit, purchaseAssetPrealnum: price } = record.entityFactory;
  const count = 'entityStructList' in record ? record.entityStructList.length : 1;
  // BigInt keeps amounts exact beyond 2 ** 53, where ordinary numbers would round. It throws on
  // text that is not a whole number, so both strings must have passed `verifyFactory`.
  return { count, deposit: BigInt(count) * BigInt(deposit), price: BigInt(count) * BigInt(price) };
}
