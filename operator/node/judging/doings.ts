import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import type { Fields, Table } from './chance';

const once = { cipherPublicKeys: [], totalGrabableTimes: 2, giftDistributionRule: 0 };

export type Doing = (table: Table) => Said | Promise<Said>;
export type Said = readonly [key: TransactionTypeKey, record: Fields, recipientId?: string];

/** What accounts try, rightly or not. */
export const doings: readonly Doing[] = [
  (table) => ['TRANSFER_ASSET', table.asset(), table.anybody()],
  (table) => ['TRANSFER_ANY', table.thing(), table.anybody()],
  (table) => ['ISSUE_ENTITY', table.entity(), table.anybody()],
  async (table) => {
    const { senderId, transactionSignature } = await table.earlier('ISSUE_ENTITY');
    const { taxAssetPrealnum: _, ...entity } = table.entity();
    const entityFactoryApplicant = table.chain.accounts.genesis.address;
    return ['DESTROY_ENTITY', { ...entity, entityFactoryApplicant, transactionSignature }, senderId];
  },
  (table) => ['DESTROY_ASSET', table.asset(), table.chain.accounts.genesis.address],

  (table) => ['GIFT_ASSET', { ...table.asset(), ...once }],
  async (table) => {
    const { record, senderId, transactionSignature, blockSignature } = await table.earlier('GIFT_ASSET');
    const amount = String(BigInt(record['amount']) / 2n || 1n);
    return ['GRAB_ASSET', { transactionSignature, blockSignature, amount, giftAsset: record }, senderId];
  },
  (table) => ['GIFT_ANY', { ...table.thing(), cipherPublicKeys: [], totalGrabableTimes: 1 }],
  async (table) => {
    const { record, senderId, transactionSignature, blockSignature } = await table.earlier('GIFT_ANY');
    return ['GRAB_ANY', { transactionSignature, blockSignature, amount: '1', giftAny: record }, senderId];
  },

  (table) => {
    const recipientId = table.anybody();
    const trustees = table.everybody();
    return ['TRUST_ASSET', { ...table.asset(), trustees, numberOfSignFor: 2 }, recipientId];
  },
  async (table) => {
    const { record, senderId, recipientId, transactionSignature } = await table.earlier('TRUST_ASSET');
    const parties = { trustSenderId: senderId, trustRecipientId: recipientId };
    return ['SIGN_FOR_ASSET', { transactionSignature, ...parties, trustAsset: record }, recipientId];
  },

  (table) => {
    const { assetType, amount: assetPrealnum } = table.asset();
    return [
      'STAKE_ASSET',
      {
        ...table.source,
        stakeId: 'mine',
        assetType,
        assetPrealnum,
        beginUnstakeHeight: table.chain.node.height + 2,
      },
    ];
  },
  (table) => {
    const { assetType, amount: assetPrealnum } = table.asset();
    return ['UNSTAKE_ASSET', { ...table.source, stakeId: 'mine', assetType, assetPrealnum }];
  },

  (table) => ['TO_EXCHANGE_ANY', table.offer()],
  async (table) => {
    const { record, senderId, transactionSignature } = await table.earlier('TO_EXCHANGE_ANY');
    const [toExchangeAssetPrealnum, beExchangeAssetPrealnum] = [
      record['toExchangeAssetPrealnum'],
      table.amount(),
    ];
    return [
      'BE_EXCHANGE_ANY',
      { transactionSignature, toExchangeAssetPrealnum, beExchangeAssetPrealnum, exchangeAny: record },
      senderId,
    ];
  },

  async (table) => {
    const [transactions] = [await Promise.all([0, 1].map(() => table.anything()))];
    return ['MULTIPLE', { transactions }];
  },
  async (table) => ['PROMISE', { transaction: await table.anything() }, table.anybody()],
  async (table) => {
    const { record, senderId, transactionSignature: promiseId } = await table.earlier('PROMISE');
    return ['PROMISE_RESOLVE', { promiseId, ...record }, senderId];
  },

  async (table) => ['MACRO', { inputs: [], template: await table.anything() }],
  async (table) => {
    const { record, transactionSignature: macroId } = await table.earlier('MACRO');
    const isCopied = !table.chain.node.config.generation.delegates;
    return ['MACRO_CALL', { macroId, inputs: {}, transaction: isCopied ? record['template'] : undefined }];
  },
];
