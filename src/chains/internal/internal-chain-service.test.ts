/*
 * Tests the services of the internal chains with real keys and genesis files, but with a server
 * that exists only in memory. `ask` logs each request in `requests` and answers from `lastBlock`
 * or `answers`, so a test sets these, calls a service from `serviceOf`, and checks the result or
 * the log. The three variables are shared by the whole module and set anew before each test. The
 * first import installs the global `$localize`, so it has to stay ahead of modules that use it
 * while they load.
 */
import '@angular/localize/init';
import { readFile } from 'node:fs/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { migrate, register } from '#chain-core/transactions/testing/sample-certificates';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import { rootInjector } from '#wallet/testing/root-injector';
import { FIND_TRANS_TYPE, PAYSECRET_CHECK_RESULT, TRANS_STATUS } from '../chain-contract';
import { ChainServiceLoader } from '../chain-service-loader';
import { CHAIN_NAME } from '../vocabulary/chain-names';
import type { InternalChain } from '../vocabulary/genesis-identities';
import { GENESIS_READER } from './internal-chain-service';

const { Caltris, Pellor, Ravelin, Virelle } = CHAIN_NAME;

/**
 * Answers by path without its first two parts: '/wallet/ravelin/transactions/query' is looked up
 * as 'transactions/query'. A path without an entry is answered with undefined.
 */
let answers: Record<string, unknown>;
/** Path and body of every request. */
let requests: [path: string, body?: unknown][];
/**
 * Affects only the reading of genesis files; `server` goes on answering. `beforeEach` does not
 * reset it, so a test that sets it has to clear it again.
 */
let isOffline = false;
let lastBlock: { height: number; timestamp: number };

const server = {
  APP_URL: (path: string) => path,
  get: async (path: string) => ask(path),
  post: async (path: string, body: unknown) => ask(path, body),
};
function ask(path: string, body?: unknown): unknown {
  requests.push([path, body]);
  // The last block has its own variable, because creating a transaction asks for it and most tests
  // need no other answer.
  return path.endsWith('/lastblock') ? lastBlock : answers[path.split('/').slice(3).join('/')];
}

beforeEach(() => {
  [answers, requests] = [{}, []];
  lastBlock = { height: 100, timestamp: 50_000 };
});
// Runs after a failed test as well, so a faked clock cannot leak into the next one.
afterEach(() => void vi.useRealTimers());

const serviceOf = (chain: InternalChain) =>
  rootInjector(
    { provide: Environment, useValue: new AppEnvironment('test') },
    { provide: WalletFetchService, useValue: server },
    {
      provide: GENESIS_READER,
      useValue: async (path: string) => {
        if (isOffline) throw new Error('offline');
        // The path is relative to the working directory, so the tests have to be started in the
        // directory that contains `src`.
        return JSON.parse(await readFile(`src${path}`, 'utf8'));
      },
    },
  )
    .get(ChainServiceLoader)
    .get(chain);

const mainSecret = 'a secret of nobody';
const transfer = { sendAddress: 'me', receiveAddress: '', amount: '5', assetType: 'RVLN', mainSecret };
/**
 * `transfer` has no recipient yet: the address is derived by the service itself, so that it has
 * the form this chain accepts. The asset type is replaced by the chain's own symbol.
 */
async function paymentOn(chain: InternalChain) {
  const service = serviceOf(chain);
  const { publicKey } = await service.createKeypair('a friend');
  const receiveAddress = await service.getAddressByPublicKeyString(Buffer.from(publicKey).toString('hex'));
  return { service, payment: { ...transfer, receiveAddress, assetType: service.config.symbol } };
}

describe('a transfer', () => {
  it('never has the time of an earlier transfer or fee request, even before the next block', async () => {
    const { service, payment } = await paymentOn(Ravelin);
    // The given fee matters: without it, computing one could use up a time as well, and the
    // expected times would no longer be consecutive.
    const timeOf = async () =>
      (await service.createTransaction({ ...payment, fee: '9000' })).transaction.timestamp;
    // Array elements are evaluated in order. The first call gets the block's time, and the second,
    // with a count of 1, one second less.
    expect([await timeOf(), await timeOf()]).toEqual([50_000, 49_999]);
    await service.getTransferTransactionMinFee();
    // The fee request has taken 49_998, the time for a count of 2.
    expect(await timeOf()).toBe(49_997);
    // A block with another time starts the count at 0 again, so its own time is used.
    lastBlock = { height: 101, timestamp: 50_015 };
    expect(await timeOf()).toBe(50_015);
  });

  it('is possible on a chain with only its first block', async () => {
    lastBlock = { height: 1, timestamp: 0 };
    const { service } = await paymentOn(Ravelin);
    const times = [1, 2, 3].map(async () => (await service.getCreateTransactionBlockInfo()).timestamp);
    // The service starts with a last time of 0, which equals this block's time, so the first count
    // is 1 instead of 0. The times would be -1, -2 and -3 without `Math.abs`. Calls that overlap
    // still differ, because the count is read and written without an await in between.
    expect(await Promise.all(times)).toEqual([1, 2, 3]);
  });

  it('expires one minute after the last block that could contain it', async () => {
    const { service, payment } = await paymentOn(Ravelin);
    const created = await service.createTransaction({ ...payment, fee: '9000' });
    const isOverAt = (height: number) => {
      lastBlock = { height, timestamp: 60_000 };
      return service.isOver({ senderAddress: 'me', created });
    };
    // At this height exactly 60 seconds have passed, and the service asks for more than 60. With a
    // block every 15 seconds, it would be 4 blocks after the last valid one, and the transaction
    // would be over at the fifth.
    const minute = created.transaction.effectiveBlockHeight + 60 / service.config.forgeInterval;
    expect([await isOverAt(minute), await isOverAt(minute + 1)]).toEqual([false, true]);
  });

  it('is recognised as repeated once another phone has paid the same', async () => {
    const { service, payment } = await paymentOn(Ravelin);
    const pay = async (amount = '5') =>
      (await service.createTransaction({ ...payment, amount, fee: '9000' })).transaction;
    const earlier = await pay();
    // Gives the following payments a higher `applyBlockHeight` than `earlier`, which is how an
    // older equal payment is told from a repetition.
    lastBlock = { height: 101, timestamp: 50_015 };
    // `own` and `repetition` have the same content but different times, 50_015 and 50_013, and so
    // different signatures. The signature is what keeps a payment from counting as its own
    // repetition.
    const [own, other, repetition] = [await pay(), await pay('6'), await pay()];
    const isRepeated = async (...transactions: object[]) => {
      answers['transactions/query'] = { trs: transactions.map((transaction) => ({ transaction })) };
      answers['pendingTr'] = [];
      return service.hasRepetition(own);
    };
    // Each is ruled out by another condition: `earlier` by its height, `own` by its signature,
    // `other` by its amount.
    expect(await isRepeated(earlier, own, other)).toBe(false);
    expect(await isRepeated(earlier, own, repetition)).toBe(true);
  });

  it('is refused if the last block is from the future', async () => {
    const { service, payment } = await paymentOn(Ravelin);
    const { beginEpochTime, forgeInterval } = service.config;
    // The height the chain would have now if no block had ever been left out. Rounding down keeps
    // it within the limit.
    const highest = Math.floor((Date.now() - beginEpochTime) / (1000 * forgeInterval));
    lastBlock = { height: highest, timestamp: 1 };
    expect((await service.createTransaction({ ...payment, fee: '9000' })).txId).toBeTruthy();
    // Far enough ahead to exceed the minute that clocks may differ. Only the height is compared
    // with the clock, not the block's timestamp.
    lastBlock = { height: highest + 100, timestamp: 2 };
    await expect(service.createTransaction({ ...payment, fee: '9000' })).rejects.toThrow('clock');
  });

  it("writes a computed fee into the caller's record, and keeps a given fee", async () => {
    const { service, payment } = await paymentOn(Virelle);
    // The cast lets the fee be read as a string later, although the property starts as undefined.
    const order = { ...payment, fee: undefined as string | undefined };
    const { fee, transaction } = await service.createTransaction(order);
    expect(Number(fee)).toBeGreaterThan(0);
    expect([order.fee, transaction.fee]).toEqual([fee, fee]);
    expect(transaction.remark).toEqual({ n: 'Ravelin', m: 'false', a: '' });
    // The text '0' counts as a given fee and is not replaced by a computed one.
    expect((await service.createTransaction({ ...payment, fee: '0' })).fee).toBe('0');
  });

  it('is valid for as long as its sender wants, but only on Caltris', async () => {
    const heights = ([Caltris, Virelle] as const).map(async (chain) => {
      const { service, payment } = await paymentOn(chain);
      const { transaction } = await service.createTransaction({
        ...payment,
        fee: '9000',
        validityHeight: 50,
      });
      return transaction.effectiveBlockHeight;
    });
    // Both start from height 100. Caltris adds the 50 blocks asked for; Virelle ignores them and
    // adds 28.
    expect(await Promise.all(heights)).toEqual([150, 128]);
  });

  it('is checked before any request is sent', async () => {
    const { service, payment } = await paymentOn(Ravelin);
    // `Number` would accept each of these, reading '' as 0, '0x10' as 16 and '1e5' as 100000, so
    // the check has to be stricter than a conversion.
    for (const amount of ['', '-1', '0x10', '1e5', '1.5']) {
      await expect(service.createTransaction({ ...payment, amount })).rejects.toThrow(
        `amount:${amount} is invalid number.`,
      );
    }
    await expect(service.createTransaction({ ...payment, mainSecret: '' })).rejects.toThrow(
      'Missing address:Ravelin-me mainSecret',
    );
    await expect(
      service.createPasswordTransaction({ ...payment, mainSecret: '', newPaySecret: 'x' }),
    ).rejects.toThrow('createPasswordTransaction Missing mainSecret');
    // Creating a transaction starts with a request for the last block, so an empty log shows that
    // the checks came first.
    expect(requests).toEqual([]);
  });

  it('has its fee multiplied by 15 to 20 on Pellor, if the fee is low', async () => {
    const [ravelin, pellor] = await Promise.all(
      ([Ravelin, Pellor] as const).map((chain) => serviceOf(chain)),
    );
    const usual = Number(await ravelin.getTransferTransactionMinFee());
    const factor = Number(await pellor.getTransferTransactionMinFee()) / usual;
    // The limits leave a margin of one on both sides of the range from 15 to 20.
    expect(factor).toBeGreaterThan(14);
    expect(factor).toBeLessThan(21);
  });
});

describe('the history', () => {
  const transaction = {
    signature: 'ab',
    senderId: 'cS',
    recipientId: 'cR',
    timestamp: 10,
    storageValue: 'ZUSK',
  };

  it('can be limited to sent payments, and to the blocks that existed when its first page was read', async () => {
    // The block needs no timestamp here, since the history uses only its height, as `maxHeight`.
    answers = {
      'transactions/query': { trs: [{ transaction }] },
      'block/query': { blocks: [{ height: 7 }] },
    };
    const service = serviceOf(Ravelin);
    const query = { address: 'cS', pageSize: 1, assetType: 'ZUSK' };
    const { list, hasMore } = await service.getAssetTypeTrans({
      ...query,
      page: 2,
      height: 7,
      findType: FIND_TRANS_TYPE.OUT,
    });
    // The chain counts seconds from its own beginning: 10 seconds become 10_000 milliseconds after
    // `beginEpochTime`.
    const timestamp = service.config.beginEpochTime + 10_000;
    expect(list).toMatchObject([
      { chain: Ravelin, status: TRANS_STATUS.CONFIRM, timestamp, signature: 'ab' },
    ]);
    // One entry fills a page of size 1, and a full page is taken as a sign that more may follow.
    expect(hasMore).toBe(true);
    // Only the field for the requested side holds the address; the other two are sent as empty
    // strings.
    const body = {
      maxHeight: 7,
      page: 2,
      senderId: 'cS',
      recipientId: '',
      address: '',
      storageValue: 'ZUSK',
    };
    // The block at height 7 is requested first, so the query for transactions is the last entry.
    expect(requests.at(-1)).toEqual([
      '/wallet/ravelin/transactions/query',
      { ...body, pageSize: 1, sort: -1 },
    ]);
    await expect(service.getAssetTypeTrans({ ...query, page: 2 })).rejects.toThrow(
      'query transaction page > 1, {height} must be passed in.',
    );
    requests = [];
    // Failed transactions have no field to query by, so the service returns an empty page before
    // it asks for anything.
    expect((await service.getAssetTypeTrans({ ...query, findType: FIND_TRANS_TYPE.FAIL })).list).toEqual([]);
    expect(requests).toEqual([]);
  });

  it('shows the state of waiting transactions', async () => {
    const service = serviceOf(Ravelin);
    const other = { ...transaction, storageValue: 'RVLN' };
    // Servers send states as numbers or as text. The entry with state '2' is the only one in the
    // chain's main asset.
    answers['pendingTr'] = [1, '2', 3, 201].map((state) => ({
      state,
      trJson: state === '2' ? other : transaction,
      createdTime: '2026-01-01T00:00:00Z',
    }));
    const statesOf = async (assetType?: string) =>
      (await service.getAssetTypePendingTrans('cS', assetType)).map(({ status }) => TRANS_STATUS[status]);
    // Without an asset type, the main asset is assumed, and that stands for all assets: the 'ZUSK'
    // entries are listed, too.
    expect(await statesOf()).toEqual(['BROADCASTED', 'BROADCASTED', 'CONFIRM', 'FAILED']);
    expect(await statesOf('ZUSK')).toEqual(['BROADCASTED', 'CONFIRM', 'FAILED']);
  });
});

it('reads answers about an unknown address, empty lists and codes in all forms that servers send', async () => {
  const service = serviceOf(Ravelin);
  const query = { address: 'cS', pageSize: 1 };
  for (const nothing of [null, { success: true }]) {
    for (const path of ['address/info', 'address/asset', 'address/balance', 'pendingTr'])
      answers[path] = nothing;
    // Gives null in the first round, and in the second an object whose list is null.
    answers['transactions/query'] = nothing && { trs: null };
    expect(await service.getAddressInfo('cS')).toEqual({ address: 'cS', isFreezed: false });
    expect(await service.getAddressAssets('cS')).toBeNull();
    expect(await service.getAssetBalance('cS', 'RVLN')).toBeUndefined();
    // An unknown balance is an error here, while `getAssetBalance` returns undefined. Showing 0
    // instead would be a false statement about the account.
    await expect(service.getAddressBalance('cS')).rejects.toThrow(TypeError);
    expect(await service.getAssetTypeTrans(query)).toEqual({ list: [], hasMore: false });
    expect(await service.getAssetTypePendingTrans('cS')).toEqual([]);
  }
  answers['assets'] = { page: 1, dataList: null };
  expect(await service.getTokenList({ page: 1, pageSize: 10 })).toMatchObject({ page: 1, dataList: [] });
  // Any status other than 0 means frozen, whether it comes as a number or as text.
  for (const [accountStatus, isFreezed] of [
    [0, false],
    ['0', false],
    [16, true],
    ['16', true],
  ]) {
    answers['address/info'] = { accountStatus };
    expect(await service.getAddressInfo('cS')).toMatchObject({ isFreezed });
  }
});

it('asks for a balance at most once in half a minute, unless forced', async () => {
  // Only `Date` is faked, so promises and timers work as usual. The faked time stands still
  // between calls, which makes the limit testable to the millisecond.
  vi.useFakeTimers({ toFake: ['Date'] });
  const service = serviceOf(Caltris);
  // The server's amount changes with every call, so the returned amount tells whether the server
  // was asked or the stored balance was used.
  const balanceAfter = async (ms: number, amount: string, force?: boolean) => {
    vi.setSystemTime(Date.now() + ms);
    answers['address/balance'] = { amount };
    return service.getAddressBalance('cA', force);
  };
  expect(await balanceAfter(0, '1')).toBe('1');
  // A balance that is exactly 30 seconds old is still used; one millisecond later, it is requested
  // again.
  expect(await balanceAfter(30_000, '2')).toBe('1');
  expect(await balanceAfter(1, '3')).toBe('3');
  expect(await balanceAfter(0, '4', true)).toBe('4');
  // The user sets the clock back by an hour.
  expect(await balanceAfter(-3_600_000, '5')).toBe('5');
  expect(requests[0][0]).toBe('/wallet/clq/address/balance');
});

// The expected forms belong to `usePaySecretV1` being false and true, in this order. Ravelin
// reports the old form for both.
it.each([
  [Ravelin, [PAYSECRET_CHECK_RESULT.OLD_SUCCESS, PAYSECRET_CHECK_RESULT.OLD_SUCCESS]],
  [Virelle, [PAYSECRET_CHECK_RESULT.V2_SUCCESS, PAYSECRET_CHECK_RESULT.OLD_SUCCESS]],
] as const)(
  'on %s, recognises the form of the pay password that has signed a payment',
  async (chain, forms) => {
    const { service, payment } = await paymentOn(chain);
    const found = [false, true].map(async (usePaySecretV1) => {
      const order = { ...payment, fee: '9000', paySecret: 'pay', usePaySecretV1 };
      // The key that the transaction was made with takes the place of the one registered for the
      // account, so no answer from the server is needed.
      const { senderSecondPublicKey = '' } = (await service.createTransaction(order)).transaction;
      const wrong = await service.verifySecondPassphrase(mainSecret, 'other', senderSecondPublicKey);
      expect(wrong).toBe(PAYSECRET_CHECK_RESULT.FAIL);
      return service.verifySecondPassphrase(mainSecret, 'pay', senderSecondPublicKey);
    });
    expect(await Promise.all(found)).toEqual(forms);
  },
);

it('refuses messages whose signature would be valid for the operator or for a chain', async () => {
  const service = serviceOf(Ravelin);
  const signatureOf = (message: string) => service.signMessage(message, mainSecret);
  const [certificate, { body, publicKey }] = await Promise.all([
    migrate('homeChain', 'general'),
    register('general'),
  ]);
  // This is refused by the check that `readMessage` inherits, as neither error of
  // `refuseChainDocument` mentions an authorisation.
  await expect(signatureOf(`my device:LSK-c${'A'.repeat(33)}-ab`)).rejects.toThrow('authorisation');
  // The member "body" alone decides, so both are refused, whatever other members they have.
  for (const signed of [
    { body: certificate.body, signature: '1' },
    { body, publicKey },
  ])
    await expect(signatureOf(JSON.stringify(signed))).rejects.toThrow('certificate');
  // This is not JSON, so it passes the check for certificates and is refused for its control
  // characters.
  await expect(signatureOf('\b\x01\x12\x0fRVLN-RAVELIN-AST')).rejects.toThrow('Only text');
  // Tabs and line breaks are allowed, and so is JSON that is no object or has no member "body".
  for (const harmless of ['hello\n\t你好', '{"nonce":1}', '5', 'null'])
    expect(await signatureOf(harmless)).toMatch(/^[\da-f]{128}$/);
});

it("escapes a token's name in its generated logo", async () => {
  const service = serviceOf(Ravelin);
  // `encodeURIComponent` escapes commas, so the only one left is the separator after the prefix.
  const [prefix, svg] = (await service.getAssetsLogoUrl(`<a b="c">#%&'`)).split(',');
  expect(prefix).toBe('data:image/svg+xml;utf8');
  // `#` and `%` need no escape in XML. All characters are replaced in a single pass, so the `&` of
  // a new escape is not escaped again.
  expect(decodeURIComponent(svg)).toContain('>&#60;a b=&#34;c&#34;&#62;#%&#38;&#39;</text>');
  // A bare `#` would end the data of the URL, so everything outside this set has to be
  // percent-encoded.
  expect(svg).toMatch(/^[\w%.!~*'()-]+$/);
  expect(await service.getAssetsLogoUrl('ABC')).toBe(await service.getAssetsLogoUrl('ABC'));
});

it('loads the chain core again after a failure', async () => {
  const { service, payment } = await paymentOn(Ravelin);
  // Deriving the friend's address has not needed the genesis file, so the first attempt to read it
  // falls into the offline phase.
  isOffline = true;
  await expect(service.createTransaction({ ...payment, fee: '1' })).rejects.toThrow('offline');
  isOffline = false;
  // The same service is used again: a failed load must not be kept, or every later transaction
  // would fail with it.
  expect(await service.createTransaction({ ...payment, fee: '1' })).toBeTruthy();
});
