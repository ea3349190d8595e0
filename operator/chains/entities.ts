import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import type { LarkspireChainBundleCore, TransactionJson } from '#chain-core/node';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { Ledger } from '../ledger';
import type { EntityHolding } from './apply-events';

/** A thing that a chain knows one of, or a few alike. */
export interface Entity {
  readonly id: string;
  readonly factoryId: string;
  readonly owner: string;
  readonly creator: string;
  /** The transaction that issued it, perhaps with others of the same edition. */
  readonly issueId: string;
  /** Milliseconds since 1970. */
  readonly issuedAt: number;
  readonly ownedAt: number;
}

/** The entities of an internal chain. */
export interface EntityRegister {
  readonly magic: string;
  readonly chainName: string;
  list(): Entity[];
  /** Issues entities of the operator's own factory, each with a name of small letters and digits. */
  issue(owner: string, names: readonly string[]): Promise<void>;
}

const FACTORY = {
  factoryId: 'ravelinarts',
  entityPrealnum: '100000',
  entityFrozenAssetPrealnum: '0',
  purchaseAssetPrealnum: '0',
};

export function entityRegister(
  core: LarkspireChainBundleCore,
  ledger: Ledger<TransactionJson>,
  broadcast: (transaction: TransactionJson) => Promise<unknown>,
): EntityRegister {
  const { magic, chainName, bnid } = core.orvaneCore.config;
  const secrets = { mainSecret: DEVELOPMENT_SECRET };
  const issuer = addressOf(createKeypair(DEVELOPMENT_SECRET).publicKey, bnid);
  const { exchangeTransactionCtrl: create } = core;
  const options = () => ({ fee: 'AUTO', applyBlockHeight: ledger.lastBlock.height });
  let factory: Promise<unknown> | undefined;

  const openFactory = async () => {
    if (ledger.fact('factory')) return;
    const own = { ...options(), recipientId: issuer };
    await broadcast(await create.createIssueEntityFactoryTransactionJSON(secrets, own, FACTORY));
    ledger.setFact('factory', FACTORY);
  };

  return {
    magic,
    chainName,
    list: () =>
      ledger.facts<EntityHolding>('holding ').flatMap(([id, { status, possessor, issueId }]) => {
        const issue = issueId && status !== 255 && ledger.find(issueId);
        if (!issue) return [];
        const [latest = issue] = ledger.history({ asset: id }, 1);
        return {
          id,
          factoryId: id.split('_').at(-2)!,
          owner: possessor,
          creator: issue.sender,
          issueId: issue.id,
          issuedAt: issue.accepted,
          ownedAt: latest.accepted,
        };
      }),
    async issue(recipientId, names) {
      await (factory ??= openFactory());
      const entities = {
        entityStructList: names.map((name) => ({
          entityId: `m_${FACTORY.factoryId}_${name}`,
          taxAssetPrealnum: '0',
        })),
        entityFactoryPossessor: issuer,
        entityFactory: FACTORY,
      };
      const to = { ...options(), recipientId };
      await broadcast(await create.createIssueEntityMultiTransactionJSON(secrets, to, entities));
    },
  };
}
