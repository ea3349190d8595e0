/*
 * Judges factories and the entities that they issue, up to the destruction and the taxing of an
 * entity. A factory is written with a stock of entities; `issue` takes from this stock and writes
 * a record for each entity, and `destroyEntity` marks such a record as gone. If the transaction
 * carries a copy of the factory, both compare it with the factory on the chain. Checks come before
 * writes, so a refused event leaves the book without a half-made factory or issue.
 */
import type { EntityFactory } from '#chain-core/host/host-modules';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import type { ErrorKey } from '#chain-core/model/errors/error-codes';
import { ensure } from '#chain-core/model/errors/refusals';
import { spelled } from '#chain-core/model/generation';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { IssueEntityFactoryModel } from '#chain-core/model/transactions/holding-models';
import type { ApplyEvents } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';
import type { EffectsOf } from './effect';
import { checkMainBalance, checkOtherAssets, checkPossessions } from './freezing';
import { checkNewId, checkNewPossessor, possessionKinds } from './possessions';

/**
 * Both ways of issuing a factory share this shape, and `destroyEntity` reads the factory id from
 * it.
 */
type NewFactory = ApplyEvents['issueEntityFactoryByFrozen'];
/**
 * The two omitted fields differ from entity to entity. They travel in a list of `Struct`, so that
 * single and multiple issues can share `issue`.
 */
type EntityIssue = Omit<ApplyEvents['issueEntityV1'], 'entityId' | 'taxAssetPrealnum'>;

/** Issuing factories, and issuing, destroying and taxing their entities. */
export const entityEffects = {
  /** The more an account has of the main asset, the more entities its factory may issue. */
  async issueEntityFactoryByFrozen(info, judgment) {
    const { config, generation } = judgment;
    const { address, entityPrealnum } = info;
    await checkNewFactory(judgment, info);
    await checkOtherAssets(judgment, address);
    const ignored = generation === 'dunmore' ? 'isEntityFactoryPossessor' : undefined;
    await checkPossessions(judgment, address, ignored);
    const left = await checkMainBalance(judgment, address, config.issueEntityFactoryMinChainAsset);
    // The balance stays a fraction until after the multiplication, because rounding first would
    // lose entities. A balance of 250,000,000 is 2.5 coins; with a multiple of 3 that makes 7.5,
    // so 7 entities, where rounding first would give 6.
    const coins = { numerator: left, denominator: 100_000_000n };
    const most = jsbiHelper.multiplyFractionAndFloor(coins, config.maxMultipleOfEntityAndMainAsset);
    ensure(BigInt(entityPrealnum) <= most, 'PROP_SHOULD_LTE_FIELD', {
      prop: `entityPrealnum ${entityPrealnum}`,
      target: 'issueEntityFactory',
      field: `calc max entities ${most}`,
    });
    writeFactory(judgment, info);
  },
  async issueEntityFactoryByDestroy(info, judgment) {
    // No balance or possessions are judged on this path, unlike the one by freezing.
    await checkNewFactory(judgment, info);
    writeFactory(judgment, info);
  },

  async issueEntityV1(info, judgment) {
    const { entityId, taxAssetPrealnum } = info;
    // The label appears only in the refusal of a factory copy that doesn't match.
    const label = judgment.generation === 'homeChain' ? 'IssueEntityTransaction' : 'IssueEntityTransactionV1';
    await issue(judgment, info, [{ entityId, taxAssetPrealnum }], label);
  },
  async issueEntityMultiV1(info, judgment) {
    await issue(judgment, info, info.entityStructList as Struct[], 'IssueEntityMultiTransactionV1');
  },

  async destroyEntity(info, judgment) {
    const { verifiers, book, transaction, generation, height } = judgment;
    const { sourceChainName, sourceChainMagic, entityId } = info;
    const factory = await factoryOf(judgment, info, (info.entityFactory as NewFactory).factoryId);
    checkFactory(judgment, factory, spelled('DestroyEntityTransaction', generation));
    const target = spelled('destroyEntity', generation);
    // The event must name both parties of the factory as the chain knows them. Neither has to be
    // the sender; that is asked of the entity's possessor further down.
    checkFactoryParty(factory, 'applyAddress', 'entityFactoryApplicant', info, target);
    checkFactoryParty(factory, 'possessorAddress', 'entityFactoryPossessor', info, target);

    // The lookup is called apart from its verifier, so it has to work without `this`. It gets the
    // book, through which it can see changes that this judgment has already made.
    const find = verifiers.helperLogicVerifier.isEntityExist;
    const entity = await find(sourceChainName, sourceChainMagic, entityId, height, book);
    const refusal = spelled('CAN_NOT_DESTROY_ENTITY', generation) as ErrorKey;
    const check = (isAllowed: boolean, reason: string, key = refusal) =>
      ensure(isAllowed, key, { entityId, reason: spelled(reason, generation) });
    check(entity.status !== STATUS.FROZEN, 'Frozen entity can not be destroy');
    const isGone = entity.status === STATUS.GONE;
    // A destroyed entity has its own error key, except on Dunmore, where it shares the general
    // one.
    check(
      !isGone,
      'Entity already be destroy',
      generation === 'dunmore' ? refusal : 'ENTITY_ALREADY_DESTROY',
    );
    const isOwn = entity.possessorAddress === transaction.senderId;
    check(isOwn, `Only entity possessor can deestory entity ${entityId}`);
    // The record stays and only its status changes. That is how a second destruction is recognised
    // by the check above.
    book.write('getEntity', [sourceChainMagic, entityId], { ...entity, status: STATUS.GONE });
  },

  /** Above `lastLaxHeight`, refuses a tax that differs from the one set when the entity was issued. */
  async payTax({ sourceChainName, sourceChainMagic, parentAssetType, assetType, taxInformation }, judgment) {
    const { verifiers, book, config, height } = judgment;
    // The height `lastLaxHeight` itself is still lax: if it is 500, a wrong tax passes at 500 and
    // is refused from 501 on.
    const isJudged = height > config.lastLaxHeight;
    if (parentAssetType !== PARENT_ASSET_TYPE.ENTITY || !isJudged) return;
    const find = verifiers.helperLogicVerifier.isEntityExist;
    const entity = await find(sourceChainName, sourceChainMagic, assetType, height, book);
    const { taxCollector, taxAssetPrealnum } = taxInformation;
    const check = (known: string, given: string, names: readonly [string, string]) =>
      ensure(known === given, 'NOT_MATCH', {
        to_compare_prop: `${names[0]} ${known}`,
        be_compare_prop: `${names[1]} ${given}`,
        to_target: 'taxInformation',
        be_target: 'memEntity',
      });
    // The collector has to be the account that applied for the entity, not its present possessor.
    check(entity.applyAddress, taxCollector, ['entityApplicant', 'taxCollector']);
    // The amounts are compared as text, so they must be written alike: "10" and "010" would not
    // match.
    check(entity.taxAssetPrealnum, taxAssetPrealnum, ['taxAssetPrealnum', 'taxAssetPrealnum']);
  },
} satisfies EffectsOf<
  | 'issueEntityFactoryByFrozen'
  | 'issueEntityFactoryByDestroy'
  | 'issueEntityV1'
  | 'issueEntityMultiV1'
  | 'destroyEntity'
  | 'payTax'
>;

// Factories

async function checkNewFactory(judgment: Judgment, info: NewFactory): Promise<void> {
  const { verifiers, book, height } = judgment;
  const { possessorAddress, sourceChainMagic, factoryId } = info;
  // The account that will possess the factory is examined, which need not be the one that applies
  // for it. The result is dropped, so the call counts for what it throws.
  await verifiers.helperLogicVerifier.isAccountFrozen(possessorAddress, height, book);
  const isTaken = await book.getEntityFactory(sourceChainMagic, factoryId);
  const errorId = judgment.errorId('ENTITY_FACTORY_ALREADY_EXIST');
  ensure(!isTaken, 'ENTITY_FACTORY_IS_ALREADY_EXIST', { factoryId, errorId });
}

function writeFactory({ book }: Judgment, info: NewFactory): void {
  const { sourceChainName, sourceChainMagic, factoryId, possessorAddress, address, status } = info;
  const { entityFrozenAssetPrealnum, purchaseAssetPrealnum } = info;
  // The total and the remaining stock start out equal. `issue` relies on this: as long as they are
  // equal, it takes the factory to have no entities yet.
  const entityPrealnum = BigInt(info.entityPrealnum);
  book.write('getEntityFactory', [sourceChainMagic, factoryId], {
    sourceChainName,
    sourceChainMagic,
    factoryId,
    possessorAddress,
    applyAddress: address,
    status,
    entityPrealnum,
    remainEntityPrealnum: entityPrealnum,
    entityFrozenAssetPrealnum,
    purchaseAssetPrealnum,
  });
}

type Source = Pick<EntityIssue, 'sourceChainName' | 'sourceChainMagic'>;

/**
 * Callers use the factory without testing for a missing one, so they depend on the lookup to
 * refuse an unknown id.
 */
function factoryOf({ verifiers, book, height }: Judgment, source: Source, factoryId: string) {
  const { sourceChainName, sourceChainMagic } = source;
  const { isEntityFactoryExist } = verifiers.helperLogicVerifier;
  return isEntityFactoryExist(sourceChainName, sourceChainMagic, factoryId, height, book);
}

/** Refuses a wrong copy of the factory. The signer of the transaction saw the price of an entity in this copy. */
function checkFactory({ transaction }: Judgment, factory: EntityFactory, label: string): void {
  // Just the first record of the transaction is read. If it has no copy of the factory, there is
  // nothing to compare and the event goes on.
  const [record] = transaction.asset.values as { readonly entityFactory?: IssueEntityFactoryModel }[];
  const copy = record.entityFactory?.toJSON();
  if (!copy) return;
  const { sourceChainName, sourceChainMagic, factoryId, entityFrozenAssetPrealnum } = factory;
  // The fields that must match. The remaining stock is left out, since it shrinks with each issue
  // and a copy would soon be outdated. `entityPrealnum` is a bigint in the book, and has to become
  // text both to equal the copy and to be written as JSON.
  const known = {
    sourceChainName,
    sourceChainMagic,
    factoryId,
    entityPrealnum: String(factory.entityPrealnum),
    entityFrozenAssetPrealnum,
    purchaseAssetPrealnum: factory.purchaseAssetPrealnum,
  };
  const names = Object.keys(known) as (keyof typeof known)[];
  // Fields that only the copy has are not compared.
  const isSame = names.every((name) => copy[name] === known[name]);
  if (isSame) return;
  ensure(false, 'NOT_MATCH', {
    to_compare_prop: `entityFactory ${JSON.stringify(copy)}`,
    be_compare_prop: `entityFactory ${JSON.stringify(known)}`,
    to_target: label,
    be_target: 'blockChain',
  });
}

function checkFactoryParty<Word extends 'entityFactoryApplicant' | 'entityFactoryPossessor'>(
  factory: EntityFactory,
  role: 'applyAddress' | 'possessorAddress',
  word: Word,
  info: Readonly<Record<`${Word}Address`, string>>,
  target: string,
): void {
  // The word selects the field of the event: `entityFactoryApplicant` reads
  // `entityFactoryApplicantAddress`. The parameter type makes the compiler demand that this field
  // exists.
  const address = info[`${word}Address`];
  ensure(address === factory[role], 'NOT_MATCH', {
    to_compare_prop: `${word} ${address}`,
    be_compare_prop: `${role} ${factory[role]}`,
    to_target: target,
    be_target: 'memEntityFactory',
  });
}

// Entities

interface Struct {
  readonly entityId: string;
  readonly taxAssetPrealnum: string;
}

async function issue(
  judgment: Judgment,
  info: EntityIssue,
  entities: readonly Struct[],
  label: string,
): Promise<void> {
  const { book, mainAsset } = judgment;
  const { address, possessorAddress, sourceChainName, sourceChainMagic, factoryId, issueId, status } = info;
  await checkNewPossessor(judgment, info);
  const factory = await factoryOf(judgment, info, factoryId);
  checkFactory(judgment, factory, label);
  checkFactoryParty(factory, 'possessorAddress', 'entityFactoryPossessor', info, 'issueEntity');
  const { remainEntityPrealnum: left, purchaseAssetPrealnum: price } = factory;
  // Asked apart from the next check so that an empty factory gets its own refusal. With 0 left,
  // the times are used up; with 2 left and 3 entities wanted, they are not enough.
  ensure(left > 0n, 'ISSUE_ENTITY_TIMES_USE_UP', { entityFactory: factoryId });
  ensure(left >= entities.length, 'NOT_ENOUGH_ISSUE_ENTITY_TIMES', { entityFactory: factoryId });
  // A new factory has no entities yet, which saves the lookups for a long list.
  if (!('entityStructList' in info) || left !== factory.entityPrealnum)
    for (const { entityId } of entities)
      await checkNewId(judgment, possessionKinds.Entity, sourceChainMagic, entityId);

  // The book has subtracted only the fee so far: price and deposit are still to be paid.
  const balance = (await book.balance(address, mainAsset)) - BigInt(price);
  const checkBalance = (isEnough: boolean, least: string) =>
    ensure(isEnough, 'ASSET_NOT_ENOUGH', {
      reason: `No enough asset, Min account asset ${least}, remain Assets: ${balance}`,
      errorId: judgment.errorId('CHAIN_ASSET_NOT_ENOUGH'),
    });
  // Nothing is debited here; the account must merely be able to pay both. From a balance of 1000
  // and a price of 300, 700 remain, which covers a deposit of 700 but not one of 701. The two
  // calls differ in the least amount that the refusal names.
  checkBalance(balance >= 0n, price);
  checkBalance(balance >= BigInt(info.entityFrozenAssetPrealnum), info.entityFrozenAssetPrealnum);

  // Can't become negative, as the stock was compared with the length of the list above. From 10
  // left, a list of 3 leaves 7.
  const remainEntityPrealnum = left - BigInt(entities.length);
  // The other fields of the factory are kept. The reduced stock is what the next issue finds, and
  // it also ends the shortcut for new factories.
  book.write('getEntityFactory', [sourceChainMagic, factoryId], { ...factory, remainEntityPrealnum });
  for (const { entityId, taxAssetPrealnum } of entities) {
    book.write('getEntity', [sourceChainMagic, entityId], {
      sourceChainName,
      sourceChainMagic,
      entityId,
      factoryId,
      issueId,
      possessorAddress,
      applyAddress: address,
      status,
      taxAssetPrealnum,
    });
  }
}
