import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionClass, TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionJson } from '#chain-core/node';
import { loadOnce } from '#toolkit/call-once';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { ChainNode } from '../node/chain-node';
import type { PossessionKind, PossessionRow } from '../node/chain-state';
import { RIGHTS } from './internal-network';

/** A unique item on a chain, or one item of an edition. */
export interface Entity {
  readonly id: string;
  readonly factoryId: string;
  readonly owner: string;
  readonly creator: string;
  /** The transaction that issued the entity, perhaps together with others of the same edition. */
  readonly issueId: string;
}

/** The entities of an internal chain that wallets show. */
export interface EntityRegister {
  readonly magic: string;
  readonly chainName: string;
  /** The account's entities, in the order of their ids. */
  ownedBy(owner: string): Promise<Entity[]>;
  find(id: string): Promise<Entity | undefined>;
  /** How many entities the transaction has issued. */
  sizeOfIssue(issueId: string): number;
  /**
   * When the entity was issued, and when it was last transferred to its owner, in milliseconds since 1970. Purchases
   * and gifts don't count as transfers. A transfer counts once it is in a block. Without one, both are the same.
   */
  datesOf(entity: Entity): { readonly issuedAt: number; readonly ownedAt: number };
  /**
   * Issues entities of the operator's own factory, or none if the chain already has the first of them. Names consist of
   * lower-case letters and digits.
   */
  issue(owner: string, names: readonly string[]): Promise<void>;
}

type SeveralEntities = TransactionOf<'ISSUE_ENTITY_MULTI'>;

const FACTORY = {
  factoryId: 'ravelinarts',
  entityPrealnum: '100000',
  entityFrozenAssetPrealnum: '0',
  purchaseAssetPrealnum: '0',
};

export function entityRegister(
  node: ChainNode,
  broadcast: (transaction: TransactionJson) => Promise<unknown>,
): EntityRegister {
  const { magic, chainName, initials, beginEpochTime } = node.config;
  const secrets = { mainSecret: DEVELOPMENT_SECRET };
  const issuer = addressOf(createKeypair(DEVELOPMENT_SECRET).publicKey, initials);
  const { exchangeTransactionCtrl: create } = node.bundle;
  const options = () => ({ fee: 'AUTO', applyBlockHeight: node.height });

  const isThere = (kind: PossessionKind, id: string) =>
    node.ahead(({ possessions }) => !!possessions.get(kind, magic, id));

  const openFactory = loadOnce(async () => {
    if (await isThere('EntityFactory', FACTORY.factoryId)) return;
    const own = { ...options(), recipientId: issuer };
    await broadcast(await create.createIssueEntityFactoryTransactionJSON(secrets, own, FACTORY));
  });

  const findIssue = (issueId: string): Transaction | undefined => {
    const everywhere = { start: 1, end: node.height };
    return node.pool.get(issueId) ?? node.blocks.transaction(issueId, everywhere)?.record().transaction;
  };
  const { models } = node.core.transaction;

  return {
    magic,
    chainName,
    ownedBy: (possessor) =>
      node.ahead(({ possessions }) =>
        possessions
          .find({ kind: 'Entity', magic, possessor }, 'possessor')
          .filter(isShown)
          .map(entityOf)
          .sort((a, b) => (a.id < b.id ? -1 : 1)),
      ),
    find: (id) =>
      node.ahead(({ possessions }) => {
        const row = possessions.get('Entity', magic, id);
        return row && isShown(row) ? entityOf(row) : undefined;
      }),
    sizeOfIssue(issueId) {
      const Several = models.getModel(
        models.KV.get('ISSUE_ENTITY_MULTI')!,
      ) as TransactionClass<SeveralEntities>;
      const issue = findIssue(issueId)?.as(Several, issueId);
      return issue?.asset.issueEntityMulti.entityStructList.length ?? 1;
    },
    datesOf({ id, issueId, owner }) {
      const timeOf = (transaction?: Transaction) => beginEpochTime + 1000 * (transaction?.timestamp ?? 0);
      const issue = findIssue(issueId);
      const received = { recipient: owner, storageValue: id };
      const [latest] = node.blocks.search(received, { isReversed: true, limit: 1 });
      return { issuedAt: timeOf(issue), ownedAt: timeOf(latest?.record.transaction ?? issue) };
    },
    async issue(recipientId, names) {
      const entityStructList = names.map((name) => ({
        entityId: `m_${FACTORY.factoryId}_${name}`,
        taxAssetPrealnum: '0',
      }));
      if (await isThere('Entity', entityStructList[0].entityId)) return;
      await openFactory();
      const entities = {
        entityStructList,
        entityFactoryPossessor: issuer,
        entityFactory: FACTORY,
      };
      const to = { ...options(), recipientId };
      await broadcast(await create.createIssueEntityMultiTransactionJSON(secrets, to, entities));
    },
  };
}

/** Whether wallets get an entity: not if it was destroyed, or is one of `RIGHTS`, such as the right to make blocks. */
function isShown({ status, parent }: PossessionRow): boolean {
  return status !== 255 && !RIGHTS.includes(parent!);
}

function entityOf({ id, parent, possessor, applicant, details }: PossessionRow): Entity {
  return {
    id,
    factoryId: parent!,
    owner: possessor,
    creator: applicant,
    issueId: details['issueId'] as string,
  };
}
