import { bytesToHex } from '@noble/hashes/utils.js';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { MacroInputType } from '#chain-core/model/transactions/composite-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { generateTransaction } from '#chain-core/node';
import type { Table } from './chance';
import { offers } from './offers';

/** The pay-secret keys of all accounts that have set one. */
export const payKeys = createKeypair('pay');

/** A transaction to send: its record, its recipient, and the account that may send it, if not everybody may. */
export interface Said {
  readonly record?: object;
  readonly to?: string;
  readonly by?: string;
  /** Changes to the fields around the record. */
  readonly changes?: object;
}
export type Doing = (table: Table) => Said | Promise<Said>;

const once = { cipherPublicKeys: [], totalGrabableTimes: 2, giftDistributionRule: 0 };
export const prices = { entityPrealnum: '10', entityFrozenAssetPrealnum: '500', purchaseAssetPrealnum: '70' };

/** For each type, a function that makes a random transaction, mostly a correct one. */
export const doings: Readonly<Record<TransactionTypeKey, Doing>> = {
  ...offers,

  // Accounts and chains

  SIGNATURE: () => ({ record: { publicKey: bytesToHex(payKeys.publicKey) } }),
  USERNAME: ({ lots }) => ({ record: { alias: lots.of(['ann', 'ben', 'cat']) } }),
  DELEGATE: () => ({}),
  ACCEPT_VOTE: (table) => ({ by: table.delegate() }),
  REJECT_VOTE: (table) => ({ by: table.delegate() }),
  VOTE: (table) => ({ record: { equity: table.lots.of(['0', '0', '1']) }, to: table.delegate() }),
  CUSTOM: () => ({ record: { type: 'tip' } }),
  REGISTER_CHAIN: async (table) => ({ record: await table.neighbour.registration(), by: table.newcomer() }),
  async EMIGRATE_ASSET(table) {
    const { neighbour, chain } = table;
    const by = table.newcomer();
    const record = await neighbour.leaving(table.nameOf(by), table.rest(by));
    return { record, to: chain.accounts.dave.address, by, changes: { toMagic: neighbour.magic } };
  },
  async IMMIGRATE_ASSET({ neighbour, chain, amount }) {
    const record = await neighbour.arriving(BigInt(amount()));
    return { record, to: chain.accounts.dave.address, changes: { fromMagic: neighbour.magic } };
  },

  // DApps, names and certificates

  DAPP({ lots, source, anybody }) {
    const type = lots.below(2);
    const dapp = { ...source, dappid: lots.of(['ABCDEFG8', 'ABCDEFG9', 'ABCDEFGH']), type };
    return { record: type ? dapp : { ...dapp, purchaseAsset: '100' }, to: anybody() };
  },
  DAPP_PURCHASING(table) {
    const { record: dappAsset, possessor: to } = dappOf(table);
    return { record: { dappAsset }, to };
  },
  MARK(table) {
    const { record: dapp, possessor: to } = dappOf(table);
    return { record: { content: 'x', action: 'x', dapp }, to, changes: { dappid: dapp.dappid } };
  },

  LOCATION_NAME(table) {
    const { lots, source } = table;
    if (lots.below(3) === 0) {
      const { id: name, possessor: by } = table.possession('LocationName');
      return { record: { ...source, name, operationType: 1 }, to: by, by };
    }
    const name = `${lots.of(['shop', 'inn', 'a.shop', 'b.inn'])}.${source.sourceChainName}`;
    return { record: { ...source, name, operationType: 0 }, to: table.anybody() };
  },
  SET_LNS_MANAGER(table) {
    const { id: name, possessor: by } = table.possession('LocationName');
    return { record: { ...table.source, name }, to: table.anybody(), by };
  },
  SET_LNS_RECORD_VALUE(table) {
    const { lots, source } = table;
    const { id: name, possessor, manager } = table.possession('LocationName');
    const [addRecord, deleteRecord] = lots
      .of([
        [0, 1],
        [1, 0],
      ])
      .map((n) => ({ recordType: 0, recordValue: ['one', 'constructor'][n] }));
    const operation = lots.of([
      { operationType: 0, addRecord },
      { operationType: 1, deleteRecord },
      { operationType: 2, addRecord, deleteRecord },
    ]);
    return { record: { ...source, name, ...operation }, by: lots.of([possessor, manager ?? possessor]) };
  },

  ISSUE_CERTIFICATE: ({ lots, source, anybody }) => ({
    record: { ...source, certificateId: lots.of(['diploma', 'licence', 'ticket']), type: lots.below(3) },
    to: anybody(),
  }),
  DESTROY_CERTIFICATE(table) {
    const { id: certificateId, possessor: by, applicant: to, details } = table.possession('Certificate');
    return { record: { ...table.source, certificateId, type: details['type'] }, to, by };
  },

  // Entities

  ISSUE_ENTITY_FACTORY: (table) => ({
    record: { ...table.source, factoryId: table.lots.of(['baker', 'tailor']), ...prices },
    to: table.anybody(),
    by: table.newcomer(),
  }),
  ISSUE_ENTITY_FACTORY_V1: ({ lots, source, anybody }) => ({
    record: { ...source, factoryId: lots.of(['smith', 'potter', 'baker']), ...prices },
    to: anybody(),
  }),
  ISSUE_ENTITY(table) {
    const { factoryId, record } = factoryOf(table);
    const entityId = `${factoryId}_${table.lots.of(['one', 'two', 'six'])}`;
    return {
      record: { ...record, entityId, taxAssetPrealnum: table.lots.of(['0', '3']) },
      to: table.anybody(),
    };
  },
  ISSUE_ENTITY_MULTI(table) {
    const { factoryId, record } = factoryOf(table);
    const names = table.lots.of([['ten'], ['ten', 'eleven'], ['eleven', 'twelve']]);
    const entityStructList = names.map((name) => ({
      entityId: `m_${factoryId}_${name}`,
      taxAssetPrealnum: '3',
    }));
    return { record: { ...record, entityStructList }, to: table.anybody() };
  },
  DESTROY_ENTITY(table) {
    const { id: entityId, possessor: by, applicant: to, parent, details } = table.possession('Entity');
    const { record, applicant: entityFactoryApplicant } = factoryOf(table, parent);
    const transactionSignature = details['issueId'];
    return { record: { ...record, entityId, entityFactoryApplicant, transactionSignature }, to, by };
  },

  // Assets

  ISSUE_ASSET: (table) => ({
    record: {
      ...table.source,
      assetType: table.lots.of(['GOLD', 'TIN', 'LEAD']),
      expectedIssuedAssets: '1000',
    },
    to: table.anybody(),
    by: table.newcomer(),
  }),
  INCREASE_ASSET(table) {
    const { assetType, applyAddress: to, genesisAddress: by } = table.issuedAsset();
    const amounts = { increasedAssetPrealnum: table.amount(), frozenMainAssetPrealnum: '7' };
    return { record: { ...table.source, assetType, ...amounts }, to, by };
  },
  TRANSFER_ASSET: (table) => ({ record: table.asset(), to: table.anybody() }),
  DESTROY_ASSET(table) {
    const { assetType, applyAddress: to } = table.issuedAsset();
    return { record: { ...table.asset(), assetType }, to };
  },
  TRANSFER_ANY(table) {
    const { by, item } = table.thing();
    return { record: item, to: table.anybody(), by };
  },
  STAKE_ASSET(table) {
    const { amount: assetPrealnum, ...asset } = table.asset();
    const beginUnstakeHeight = table.chain.node.height + 2;
    return { record: { ...asset, stakeId: 'mine', assetPrealnum, beginUnstakeHeight } };
  },
  async UNSTAKE_ASSET(table) {
    const { record, senderId: by } = await table.earlier('STAKE_ASSET');
    return { record: { ...record, beginUnstakeHeight: undefined }, by };
  },

  // Gifts and trusts

  GIFT_ASSET: (table) => ({ record: { ...table.asset(), ...once } }),
  async GRAB_ASSET(table) {
    const { record, senderId: to, signatures } = await table.earlier('GIFT_ASSET');
    const amount = String(BigInt(record['amount']) / 2n || 1n);
    return { record: { ...signatures, amount, giftAsset: record }, to };
  },
  GIFT_ANY(table) {
    const { by, item } = table.thing();
    return { record: { ...item, ...once, totalGrabableTimes: 1 }, by };
  },
  async GRAB_ANY(table) {
    const { record, senderId: to, signatures } = await table.earlier('GIFT_ANY');
    return { record: { ...signatures, amount: '1', giftAny: record }, to };
  },
  TRUST_ASSET: (table) => ({
    record: { ...table.coins(), trustees: table.everybody(), numberOfSignFor: 2 },
    to: table.anybody(),
  }),
  async SIGN_FOR_ASSET(table) {
    const { record: trustAsset, senderId, recipientId: to, signatures } = await table.earlier('TRUST_ASSET');
    const { transactionSignature } = signatures;
    const parties = { trustSenderId: senderId, trustRecipientId: to };
    return { record: { transactionSignature, ...parties, trustAsset }, to };
  },

  // Transactions with others inside

  async MULTIPLE(table) {
    return { record: { transactions: await Promise.all([0, 1].map(() => table.anything())) } };
  },
  PROMISE: async (table) => ({ record: { transaction: await table.anything() }, to: table.anybody() }),
  async PROMISE_RESOLVE(table) {
    const { record, senderId: to, recipientId: by, signatures } = await table.earlier('PROMISE');
    return { record: { promiseId: signatures.transactionSignature, ...record }, to, by };
  },
  async MACRO(table) {
    const { lots } = table;
    const template = await table.anything(100);
    // Fees are left out: all of them are the same.
    const keyPath = lots.of([...pathsIn(template.toJSON())].filter((path) => path !== 'fee'));
    const input = { name: 'it', keyPath, type: MacroInputType.TEXT };
    return { record: { inputs: lots.below(3) ? [input] : [], template } };
  },
  async MACRO_CALL(table) {
    const { chain, lots, amount, anybody } = table;
    const { record, signatures } = await table.earlier('MACRO');
    const { inputs: open, template } = record;
    const inputs: Record<string, string> = open.length ? { it: lots.of([amount(), anybody()]) } : {};
    const { transaction: core, config } = chain.node.core;
    const filledIn = async () =>
      generateTransaction(core, await core.recombineTransaction(template!), open, inputs);
    const transaction = config.generation.delegates ? undefined : await filledIn();
    const { transactionSignature: macroId } = signatures;
    return { record: { macroId, inputs, transaction }, by: template!.senderId };
  },
};

/** Paths of all amounts and addresses in a record, written as macros refer to them. */
function* pathsIn(record: object, path = ''): Iterable<string> {
  for (const [key, value] of Object.entries(record) as [string, unknown][]) {
    if (typeof value === 'string' && /^(\d+|\w{34})$/.test(value)) yield path + key;
    else if (value && typeof value === 'object') yield* pathsIn(value, `${path}${key}.`);
  }
}

function dappOf(table: Table) {
  const { id: dappid, possessor, details } = table.possession('DApp');
  return { record: { ...table.source, dappid, ...details }, possessor };
}

/** What an issue of entities has to say about their factory; a random factory if no id is given. */
function factoryOf(table: Table, factoryId?: string) {
  const { id, possessor, applicant } = table.possession('EntityFactory', factoryId);
  const entityFactory = { ...table.source, factoryId: id, ...prices };
  return {
    factoryId: id,
    applicant,
    record: { ...table.source, entityFactoryPossessor: possessor, entityFactory },
  };
}
