/*
 * Drafts random transactions of all types for a random play. Each function reads what it needs
 * from the play, such as existing possessions, issued assets or earlier transactions, and returns
 * a record with the recipient and sender that fit it. Ids and names come from very small pools, so
 * that repeated and conflicting transactions turn up often. Types that answer another transaction,
 * such as grabbing a gift, build their record from the earlier one, and types that contain others
 * ask the play for further random transactions.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { MacroInputType } from '#chain-core/model/transactions/composite-models';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { generateTransaction } from '#chain-core/node';
import type { RandomPlay } from './random-play';
import { offers } from './offers';

/** The pay password's keys, the same for all accounts that have set one. */
export const payKeys = createKeypair('pay');

/** A transaction to send: its record, its recipient, and the account that can send it, if not everybody can. */
export interface Draft {
  readonly record?: object;
  readonly to?: string;
  readonly by?: string;
  /** Changes to the fields around the record. */
  readonly changes?: object;
}
/**
 * May be asynchronous, because some drafts wait for other transactions to be created or found.
 */
export type Attempt = (play: RandomPlay) => Draft | Promise<Draft>;

/**
 * The part that both types of gifts share. It allows two grabs, which GIFT_ANY overrides with one.
 */
const once = { cipherPublicKeys: [], totalGrabableTimes: 2, giftDistributionRule: 0 };
/**
 * Used both to issue factories and to describe them again in factoryOf. The two must agree, so the
 * values are kept in one place.
 */
export const prices = { entityPrealnum: '10', entityFrozenAssetPrealnum: '500', purchaseAssetPrealnum: '70' };

/** Functions that draft a random transaction, one for each type. Chains accept some of these transactions. */
export const attempts: Readonly<Record<TransactionTypeKey, Attempt>> = {
  ...offers,

  // Accounts and chains

  SIGNATURE: () => ({ record: { publicKey: bytesToHex(payKeys.publicKey) } }),
  USERNAME: ({ random }) => ({ record: { alias: random.pick(['ann', 'ben', 'cat']) } }),
  DELEGATE: () => ({}),
  ACCEPT_VOTE: (play) => ({ by: play.delegate() }),
  REJECT_VOTE: (play) => ({ by: play.delegate() }),
  // Zero is listed twice, so about two votes in three carry no equity.
  VOTE: (play) => ({ record: { equity: play.random.pick(['0', '0', '1']) }, to: play.delegate() }),
  CUSTOM: () => ({ record: { type: 'tip' } }),
  REGISTER_CHAIN: async (play) => ({ record: await play.neighbour.registration(), by: play.newcomer() }),
  async EMIGRATE_ASSET(play) {
    const { neighbour, chain } = play;
    // Chosen once, because the record is made for this account's name and holdings, and the same
    // account must send it.
    const by = play.newcomer();
    const record = await neighbour.leaving(play.nameOf(by), play.rest(by));
    return { record, to: chain.accounts.dave.address, by, changes: { toMagic: neighbour.magic } };
  },
  // The function `amount` is taken out of the play and called on its own, so it must work without
  // `this`. The same goes for `anybody` below.
  async IMMIGRATE_ASSET({ neighbour, chain, amount }) {
    const record = await neighbour.arriving(BigInt(amount()));
    return { record, to: chain.accounts.dave.address, changes: { fromMagic: neighbour.magic } };
  },

  // DApps, names and certificates

  DAPP({ random, source, anybody }) {
    // Only type 0 gets a purchase price; type 1 is drafted without one.
    const type = random.below(2);
    const dapp = { ...source, dappid: random.pick(['ABCDEFG8', 'ABCDEFG9', 'ABCDEFGH']), type };
    return { record: type ? dapp : { ...dapp, purchaseAsset: '100' }, to: anybody() };
  },
  DAPP_PURCHASING(play) {
    const { record: dappAsset, possessor: to } = dappOf(play);
    return { record: { dappAsset }, to };
  },
  MARK(play) {
    const { record: dapp, possessor: to } = dappOf(play);
    // The id appears twice, in the DApp's description and among the fields around the record, and
    // both must name the same DApp.
    return { record: { content: 'x', action: 'x', dapp }, to, changes: { dappid: dapp.dappid } };
  },

  LOCATION_NAME(play) {
    const { random, source } = play;
    // One draft in three takes an existing name, which its owner sends to himself; the others
    // register a name from the pool.
    if (random.below(3) === 0) {
      const { id: name, possessor: by } = play.possession('LocationName');
      return { record: { ...source, name, operationType: 1 }, to: by, by };
    }
    // The pool mixes parents and children: `a.shop` lies below `shop`, which may or may not be
    // registered by then.
    const name = `${random.pick(['shop', 'inn', 'a.shop', 'b.inn'])}.${source.sourceChainName}`;
    return { record: { ...source, name, operationType: 0 }, to: play.anybody() };
  },
  SET_LNS_MANAGER(play) {
    const { id: name, possessor: by } = play.possession('LocationName');
    return { record: { ...play.source, name }, to: play.anybody(), by };
  },
  SET_LNS_RECORD_VALUE(play) {
    const { random, source } = play;
    const { id: name, possessor, manager } = play.possession('LocationName');
    // The two pairs are mirror images, so the added and the deleted value always differ.
    // `constructor` is also a property that plain objects inherit, so a careless lookup in the
    // records would find it before anybody has added it.
    const [addRecord, deleteRecord] = random
      .pick([
        [0, 1],
        [1, 0],
      ])
      .map((n) => ({ recordType: 0, recordValue: ['one', 'constructor'][n] }));
    // Type 0 only adds, type 1 only deletes, and type 2 does both.
    const operation = random.pick([
      { operationType: 0, addRecord },
      { operationType: 1, deleteRecord },
      { operationType: 2, addRecord, deleteRecord },
    ]);
    // Either the owner or the manager sends it; without a manager, the owner is the choice in both
    // cases.
    return { record: { ...source, name, ...operation }, by: random.pick([possessor, manager ?? possessor]) };
  },

  ISSUE_CERTIFICATE: ({ random, source, anybody }) => ({
    record: {
      ...source,
      certificateId: random.pick(['diploma', 'licence', 'ticket']),
      type: random.below(3),
    },
    to: anybody(),
  }),
  DESTROY_CERTIFICATE(play) {
    // The type has to be the one from the issue, so it is read from the stored details instead of
    // being drawn again.
    const { id: certificateId, possessor: by, applicant: to, details } = play.possession('Certificate');
    return { record: { ...play.source, certificateId, type: details['type'] }, to, by };
  },

  // Entities

  ISSUE_ENTITY_FACTORY: (play) => ({
    record: { ...play.source, factoryId: play.random.pick(['baker', 'tailor']), ...prices },
    to: play.anybody(),
    by: play.newcomer(),
  }),
  // `baker` is also in the pool of ISSUE_ENTITY_FACTORY, so the two types can compete for one id.
  ISSUE_ENTITY_FACTORY_V1: ({ random, source, anybody }) => ({
    record: { ...source, factoryId: random.pick(['smith', 'potter', 'baker']), ...prices },
    to: anybody(),
  }),
  ISSUE_ENTITY(play) {
    const { factoryId, record } = factoryOf(play);
    // The id begins with that of the factory, for example `baker_one`.
    const entityId = `${factoryId}_${play.random.pick(['one', 'two', 'six'])}`;
    return {
      record: { ...record, entityId, taxAssetPrealnum: play.random.pick(['0', '3']) },
      to: play.anybody(),
    };
  },
  ISSUE_ENTITY_MULTI(play) {
    const { factoryId, record } = factoryOf(play);
    // `ten` and `eleven` each occur in two lists, so a later list can contain an entity that
    // already exists next to a new one.
    const names = play.random.pick([['ten'], ['ten', 'eleven'], ['eleven', 'twelve']]);
    // The prefix `m_` keeps these ids apart from those of ISSUE_ENTITY.
    const entityStructList = names.map((name) => ({
      entityId: `m_${factoryId}_${name}`,
      taxAssetPrealnum: '3',
    }));
    return { record: { ...record, entityStructList }, to: play.anybody() };
  },
  DESTROY_ENTITY(play) {
    const { id: entityId, possessor: by, applicant: to, parent, details } = play.possession('Entity');
    // Passes the entity's parent, since a randomly picked factory would seldom be the right one.
    const { record, applicant: entityFactoryApplicant } = factoryOf(play, parent);
    // The entity remembers the id of its issue, and the record wants it as that transaction's
    // signature.
    const transactionSignature = details['issueId'];
    return { record: { ...record, entityId, entityFactoryApplicant, transactionSignature }, to, by };
  },

  // Assets

  ISSUE_ASSET: (play) => ({
    record: {
      ...play.source,
      assetType: play.random.pick(['GOLD', 'TIN', 'LEAD']),
      expectedIssuedAssets: '1000',
    },
    to: play.anybody(),
    by: play.newcomer(),
  }),
  INCREASE_ASSET(play) {
    // The sender is the account that received the original issue, and the recipient is the one
    // that applied for the asset.
    const { assetType, applyAddress: to, genesisAddress: by } = play.issuedAsset();
    const amounts = { increasedAssetPrealnum: play.amount(), frozenMainAssetPrealnum: '7' };
    return { record: { ...play.source, assetType, ...amounts }, to, by };
  },
  TRANSFER_ASSET: (play) => ({ record: play.asset(), to: play.anybody() }),
  DESTROY_ASSET(play) {
    const { assetType, applyAddress: to } = play.issuedAsset();
    // The issued type must come after the spread to replace the one that `play.asset()` chose. The
    // recipient is the applicant, from whom destroyAsset then takes the amount.
    return { record: { ...play.asset(), assetType }, to };
  },
  TRANSFER_ANY(play) {
    const { by, item } = play.thing();
    return { record: item, to: play.anybody(), by };
  },
  STAKE_ASSET(play) {
    // Stakes call the amount `assetPrealnum`, so it is taken out under its old name and put back
    // under the new one.
    const { amount: assetPrealnum, ...asset } = play.asset();
    const beginUnstakeHeight = play.chain.node.height + 2;
    // The stake id is constant, so repeated stakes of one asset by the same account add up.
    return { record: { ...asset, stakeId: 'mine', assetPrealnum, beginUnstakeHeight } };
  },
  async UNSTAKE_ASSET(play) {
    const { record, senderId: by } = await play.earlier('STAKE_ASSET');
    // Repeats the record of the stake, but without the height, which only the stake itself sets.
    return { record: { ...record, beginUnstakeHeight: undefined }, by };
  },

  // Gifts and trusts

  GIFT_ASSET: (play) => ({ record: { ...play.asset(), ...once } }),
  async GRAB_ASSET(play) {
    const { record, senderId: to, signatures } = await play.earlier('GIFT_ASSET');
    // Takes half, so that two grabs fit into one gift: of 7, each takes 3. Half of 1 would round
    // down to zero, so at least 1 is taken.
    const amount = String(BigInt(record['amount']) / 2n || 1n);
    return { record: { ...signatures, amount, giftAsset: record }, to };
  },
  GIFT_ANY(play) {
    const { by, item } = play.thing();
    // The order of the spreads matters: the single grab has to come after the shared part to
    // replace its 2.
    return { record: { ...item, ...once, totalGrabableTimes: 1 }, by };
  },
  async GRAB_ANY(play) {
    const { record, senderId: to, signatures } = await play.earlier('GIFT_ANY');
    return { record: { ...signatures, amount: '1', giftAny: record }, to };
  },
  TRUST_ASSET: (play) => ({
    record: { ...play.coins(), trustees: play.everybody(), numberOfSignFor: 2 },
    to: play.anybody(),
  }),
  async SIGN_FOR_ASSET(play) {
    const { record: trustAsset, senderId, recipientId: to, signatures } = await play.earlier('TRUST_ASSET');
    const { transactionSignature } = signatures;
    const parties = { trustSenderId: senderId, trustRecipientId: to };
    // Names both parties of the trust in the record, because the sender of this transaction is a
    // trustee and may be neither of them.
    return { record: { transactionSignature, ...parties, trustAsset }, to };
  },

  // Transactions with others inside

  async MULTIPLE(play) {
    return { record: { transactions: await Promise.all([0, 1].map(() => play.anything())) } };
  },
  PROMISE: async (play) => ({ record: { transaction: await play.anything() }, to: play.anybody() }),
  async PROMISE_RESOLVE(play) {
    // The roles are swapped: the promise's recipient sends this transaction, and the promise's
    // sender receives it.
    const { record, senderId: to, recipientId: by, signatures } = await play.earlier('PROMISE');
    return { record: { promiseId: signatures.transactionSignature, ...record }, to, by };
  },
  async MACRO(play) {
    const { random } = play;
    const template = await play.anything(100);
    // No input changes the template's own fee, because the test expects the same fee for all transactions.
    const keyPath = random.pick([...pathsIn(template.toJSON())].filter((path) => path !== 'fee'));
    const input = { name: 'it', keyPath, type: MacroInputType.TEXT };
    // About one macro in three has no inputs. MACRO_CALL then passes none either.
    return { record: { inputs: random.below(3) ? [input] : [], template } };
  },
  async MACRO_CALL(play) {
    const { chain, random, amount, anybody } = play;
    const { record, signatures } = await play.earlier('MACRO');
    const { inputs: open, template } = record;
    // The key must match the name of the input in MACRO. The value is an amount or an address at
    // random, whatever the path holds, so it does not always fit.
    const inputs: Record<string, string> = open.length ? { it: random.pick([amount(), anybody()]) } : {};
    const { transaction: core, config } = chain.node.core;
    // A function, so that the template is filled in only on chains without delegates; on the
    // others, the record carries no transaction.
    const filledIn = async () =>
      generateTransaction(core, await core.recombineTransaction(template!), open, inputs);
    const transaction = config.generation.delegates ? undefined : await filledIn();
    const { transactionSignature: macroId } = signatures;
    // The caller must be the template's sender, since the filled-in transaction is his.
    return { record: { macroId, inputs, transaction }, by: template!.senderId };
  },
};

/** The paths of amounts and addresses in a record, as macros write them. */
function* pathsIn(record: object, path = ''): Iterable<string> {
  // Array elements count as entries too, so `{a: [{amount: '5'}]}` yields `a.0.amount`.
  for (const [key, value] of Object.entries(record) as [string, unknown][]) {
    // Accepts strings of digits, or of exactly 34 word characters, which is the length of an
    // address. Real numbers, such as heights, are passed over.
    if (typeof value === 'string' && /^(\d+|\w{34})$/.test(value)) yield path + key;
    else if (value && typeof value === 'object') yield* pathsIn(value, `${path}${key}.`);
  }
}

function dappOf(play: RandomPlay) {
  const { id: dappid, possessor, details } = play.possession('DApp');
  // The details supply the type and the purchase price from the issue, so the record describes the
  // DApp as it was issued.
  return { record: { ...play.source, dappid, ...details }, possessor };
}

/** Returns what transactions about an entity say about its factory. Without an id, picks a random factory. */
function factoryOf(play: RandomPlay, factoryId?: string) {
  const { id, possessor, applicant } = play.possession('EntityFactory', factoryId);
  // Restates the factory with the shared prices, which holds because both types of attempts that
  // issue factories use them.
  const entityFactory = { ...play.source, factoryId: id, ...prices };
  return {
    factoryId: id,
    applicant,
    record: { ...play.source, entityFactoryPossessor: possessor, entityFactory },
  };
}
