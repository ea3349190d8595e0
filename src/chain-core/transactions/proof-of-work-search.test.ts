/*
 * Creates transfers that need proof of work, and follows the search for a nonce through its
 * events. `create` builds and signs a transfer with two keys, and `search` adds listeners that
 * record the events and can answer them, then waits for "done" or "error". The tests compare the
 * order of events with the nonce and signatures that the transaction has at the end. One test
 * replaces the built-in search by a calculator of its own.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it, vi } from 'vitest';
import { PromiseOut } from '#toolkit/deferred';
import { QueneEventEmitter } from '#toolkit/emitters';
import genesis from '../../assets/genesis/dunmore-DNMD3.json';
import { createKeypair } from '../model/accounts/account-keys';
import type { Transaction } from '../model/transactions/transaction';
import type { PowEvents, TransactionPowOptions } from './proof-of-work-search';
import { DunmoreBundleSetup, type GenesisDocument } from './setup';

const { orvaneCore } = await DunmoreBundleSetup(genesis as unknown as GenesisDocument);
const { transaction: core, transactionHelper, config, accountBaseHelper } = orvaneCore;
/**
 * The mock of `nonceWriter` is set on this object, so it takes effect only if the search uses the
 * same one.
 */
const tpowHelper = await transactionHelper.getTpowHelper();
const [keypair, secondKeypair] = [createKeypair('sender'), createKeypair('pay secret')];

async function create(options: TransactionPowOptions): Promise<Transaction> {
  const [senderPublicKey, senderSecondPublicKey] = [keypair, secondKeypair].map(({ publicKey }) =>
    bytesToHex(publicKey),
  );
  const { magic, assetType, chainName } = config;
  const body = {
    version: 1,
    senderId: await accountBaseHelper.getAddressFromPublicKey(keypair.publicKey),
    senderPublicKey,
    senderSecondPublicKey,
    recipientId: await accountBaseHelper.getAddressFromSecret('recipient'),
    rangeType: 0,
    range: [],
    fee: '1500',
    timestamp: 7,
    fromMagic: magic,
    toMagic: magic,
    applyBlockHeight: 1,
    effectiveBlockHeight: 9,
    remark: {},
    storage: { key: 'assetType', value: assetType },
  };
  const transferAsset = { sourceChainName: chainName, sourceChainMagic: magic, assetType, amount: '1' };
  return core.createTransaction('TRANSFER_ASSET', body, { transferAsset }, keypair, secondKeypair, options);
}

/** Creates a transaction, and returns the names of all events and the content of the last one. */
async function search(
  answers: { [Name in keyof PowEvents]?: () => unknown },
  participation = '10000000000000',
) {
  const event = new QueneEventEmitter<PowEvents>();
  const names: string[] = [];
  // Settled by "done" or "error", whichever ends the search. If neither came, the test would time
  // out.
  const end = new PromiseOut<PowEvents['error'] | PowEvents['done']>();
  for (const name of ['start', 'work', 'done', 'error'] as const) {
    // Records the name before it answers, so an event is listed even if its answer ends the search
    // or fails. The returned value is what the search examines for a `break`.
    event.on(name, (payload: PowEvents[typeof name]) => {
      names.push(name);
      if (name === 'done' || name === 'error') end.resolve(payload as PowEvents['error']);
      return answers[name]?.();
    });
  }
  const transaction = await create({ count: 1, participation, event });
  // Read before waiting for the end, so that tests can tell whether the search has left this
  // signature in place.
  const { signature } = transaction;
  const last = await end.promise;
  // The search changes the transaction that the caller already holds, and doesn't make a copy.
  expect(last.transaction).toBe(transaction);
  return { transaction, created: signature, names, last };
}

/**
 * Turns a rejection into false, so that tests can expect a plain boolean.
 */
const isVerified = (transaction: Transaction) =>
  transactionHelper.verifyTransactionSignature(transaction).then(
    () => true,
    () => false,
  );

it('finds the first nonce whose signature shows the work, and signs the result twice', async () => {
  const { transaction, names, last } = await search({});
  const { signatureBuffer, nonce } = transaction;
  expect(await transactionHelper.checkTransactionProfOfWork(signatureBuffer, 1, '10000000000000')).toBe(true);
  expect(await isVerified(transaction)).toBe(true);
  // Nonces count up from 0 and each one emits "work", the accepted one included: a nonce of 3
  // means four such events.
  expect(names).toEqual(['start', ...Array(nonce + 1).fill('work'), 'done']);
  expect(last.nonce).toBe(nonce);
});

it('searches nothing if no work is required', async () => {
  // With so high a participation the difficulty is at most 1, so the search returns before "start"
  // and only "done" follows.
  const { transaction, created, names } = await search({}, '9'.repeat(19));
  expect(names).toEqual(['done']);
  expect([transaction.nonce, transaction.signature]).toEqual([0, created]);
});

it.each(['start', 'work'] as const)(
  'ends with an error if a listener of "%s" returns a break',
  async (name) => {
    const { transaction, created, names } = await search({ [name]: () => ({ break: 'enough' }) });
    expect(names).toEqual(name === 'start' ? ['start', 'error'] : ['start', 'work', 'error']);
    // A break at "start" comes before any candidate is signed. A break at the first "work" stores
    // nonce 0 and its signature, which must equal the first signature, since the signed content is
    // the same.
    expect([transaction.nonce, transaction.signature]).toEqual([0, created]);
  },
);

it('leaves a valid transaction if a listener ends the search after some nonces', async () => {
  let seen = 0;
  // The listener returns false for nonce 0 and the break for nonce 1. This needs a difficulty that
  // nonce 0 misses; otherwise the search would end with "done" after one "work".
  const { transaction, names } = await search({ work: () => ++seen === 2 && { break: 'enough' } }, '1');
  expect(names).toEqual(['start', 'work', 'work', 'error']);
  expect(transaction.nonce).toBe(1);
  expect(await isVerified(transaction)).toBe(true);
});

it.each([
  ['a listener fails', { work: () => Promise.reject(new Error('broken')) }, 'broken'],
  ['no nonce will do', {}, 'No nonce up to 1 reaches the difficulty 27'],
])('ends with an error when %s', async (_, answers, reason) => {
  // Offers just two candidates, so that the search runs out of nonces at once. It must be in place
  // before the transaction is created, and is removed only after the last event.
  vi.spyOn(tpowHelper, 'nonceWriter').mockImplementation(function* () {
    yield { uint8array: Uint8Array.of(0), nonce: 0 };
    yield { uint8array: Uint8Array.of(1), nonce: 1 };
  });
  const { transaction, names, last } = await search(answers);
  vi.restoreAllMocks();
  expect(names.at(-1)).toBe('error');
  expect((last as PowEvents['error']).reason).toEqual(new Error(reason));
  // The nonce and signature are stored only with an accepted candidate or a break. After a failure
  // the transaction still has its first ones, and the second signature still fits.
  expect(await isVerified(transaction)).toBe(true);
});

// Without an `event`, there is no listener to hear of the failure, so the test looks for it in the
// console.
it('lets the caller search, and logs a failure', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const calculator = vi.fn(() => Promise.reject(new Error('no worker')));
  const options = { count: 1, participation: '0', calculator };
  const transaction = await create(options);
  expect(calculator).toHaveBeenCalledExactlyOnceWith(transaction, options, keypair, secondKeypair);
  // Polls for the warning, because it may come after `create` has returned.
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce());
  warn.mockRestore();
});
