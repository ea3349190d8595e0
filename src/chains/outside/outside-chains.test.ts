/*
 * Runs the chain services for Ethereum, BNB Smart Chain and Tron against a local operator, which
 * `beforeAll` starts as a child process and `afterAll` stops. `chains` builds the services,
 * `transferOf` prepares a payment from a funded account to an unused address, and the tests then
 * create, sign and broadcast it. `cheat` replaces the global `fetch`, so that the operator answers
 * falsely and a test can see what the app refuses. The real signing library runs under spies,
 * which shows whether a refusal came before the signature. The operator's state lasts for the
 * whole run, while stubs and recorded calls are reset after each test.
 */
import '@angular/localize/init';
import 'fake-indexeddb/auto';
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getAddress, Transaction } from 'ethers';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { Environment } from '#shell/framework/environment';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';
import { rootInjector } from '#wallet/testing/root-injector';
import { FROM_TYPE, TRANS_STATUS, type CreateTransactionArgs, type SentTransaction } from '../chain-contract';
import { knownContracts } from '../vocabulary/known-tokens';
import { BinanceChainService, EthereumChainService, TronChainService } from './index';
import * as web3Service from './web3-service';

// With `spy`, the module keeps its real functions and merely records their calls. So transfers are
// really signed, and a test can still prove that nothing was.
vi.mock('./web3-service', { spy: true });

/** The local operator, in a process of its own. */
let operator: ChildProcess;
/**
 * The operator's data for this run; `afterAll` deletes it.
 */
let folder: string;
/**
 * The base URL of the operator's interface, without a slash at the end. It is known once
 * `beforeAll` has finished.
 */
let server: string;

// Port 0 lets the system choose a free port, so the address has to be read from what the operator
// prints.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'outside-chains-'));
  const args = ['--import', 'tsx', 'operator/main.ts', '--port', '0', '--data', folder];
  operator = spawn(process.execPath, [...args, '--forge-interval', '0.2'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // If the operator ends before it has named its address, this rejects at once instead of waiting
  // for the timeout. After the address is found, the promise is settled, and the exit that
  // `afterAll` causes changes nothing.
  server = await new Promise((resolve, reject) => {
    operator.on('exit', (code) => reject(new Error(`The operator ended with ${code}`)));
    // Output without an address gives null from `exec`; the empty array then leaves `address`
    // undefined, and the wait goes on.
    operator.stdout!.on('data', (text) => {
      const [address] = /http:\/\/localhost:\d+/.exec(String(text)) ?? [];
      if (address) resolve(`${address}/operator`);
    });
  });
});

// Listens for the exit before it sends the signal, so that the event cannot be missed. The folder
// goes last, because a running operator could still write to it.
afterAll(async () => {
  const ended = once(operator, 'exit');
  operator.kill();
  await ended;
  await rm(folder, { recursive: true });
});

// Without the first call, a test would inherit the `fetch` of `cheat` or a stubbed `localStorage`.
// Without the second, signatures of earlier tests would count in `toHaveBeenCalledOnce` and
// `not.toHaveBeenCalled`.
afterEach(() => {
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

/**
 * Builds the services from an injector for the calling test. The constructors of `ETH` and `BSC`
 * already ask for a chain id, so a test that alters this answer must call `cheat` first.
 */
function chains() {
  // `binanceGasPrice` is what `BSC.getGasPrice` falls back to when the server refuses; a test
  // below expects exactly this number.
  const environment = { test: true, SERVER_URL: server, binanceGasPrice: 5_000_000_000 };
  const injector = rootInjector({ provide: Environment, useValue: environment });
  return {
    ETH: injector.get(EthereumChainService),
    BSC: injector.get(BinanceChainService),
    TRON: injector.get(TronChainService),
    wallets: injector.get(WalletDataStorageService),
  };
}

/**
 * Kept before anything is stubbed. The stub in `cheat` calls this function; if it called the
 * global `fetch`, it would call itself without end.
 */
const send = fetch;

/** Makes the operator answer the app's next requests as these switches describe. */
function cheat(switches: object): void {
  // Adds the switches as a header and leaves the rest of the request alone. A second call replaces
  // the first stub, so switches do not add up: the latest ones hold until the next call or the end
  // of the test.
  vi.stubGlobal('fetch', (url: string, init: RequestInit) =>
    send(url, { ...init, headers: { ...init.headers, 'operator-switches': JSON.stringify(switches) } }),
  );
}

/**
 * The sender of most payments. Its nonce and history grow from test to test; tests that depend on
 * a fresh nonce use `payerOn` instead.
 */
const OWN_KEY = `0x${'11'.repeat(32)}`;
/**
 * The same key under the name that the calls below use. `transferOf` needs the other name, because
 * a parameter's default cannot refer to an outer variable of the parameter's own name.
 */
const privateKey = OWN_KEY;
let receivers = 0;

/**
 * Posts to the operator directly. It uses the kept `fetch`, so the switches of `cheat` do not
 * touch these requests.
 */
const ask = (path: string, body: object) =>
  send(`${server}/${path}`, { method: 'POST', body: JSON.stringify(body) });

/** A transfer to an address that has nothing yet. */
async function transferOf(
  chain: ReturnType<typeof chains>[ChainTag],
  assetType: string,
  privateKey = OWN_KEY,
) {
  // The search may also find other tokens, so the contract is taken from the entry with exactly
  // this symbol. Without such an entry it stays undefined, which `contractOf` accepts for the main
  // asset and refuses for a token.
  const { dataList } = await chain.getTokenList({ page: 1, pageSize: 10, keywords: assetType });
  // Counts up to give each transfer its own receiver: the keys end in 222222, 222223 and so on,
  // after 58 zeros. Tests can therefore expect the receiver's balance to equal the amount, and its
  // history to have a single entry.
  const receiverKey = (0x222222 + receivers++).toString(16).padStart(64, '0');
  // The amount is in the smallest unit. Expected messages and altered values further down repeat
  // it as 2000000, or exceed it by one, so they must change together.
  const args: CreateTransactionArgs = {
    sendAddress: await chain.getAddressByPrivateKey(privateKey),
    receiveAddress: await chain.getAddressByPrivateKey(receiverKey),
    amount: '2000000',
    assetType,
    contractAddress: dataList.find((token) => token.assetType === assetType)?.applyAddress,
    privateKey,
  };
  // The operator gives coins to an empty address when somebody asks for its balance.
  await chain.getAddressBalance(args.sendAddress);
  return args;
}

/**
 * Leaves out the wallet storage, so that `chains()[tag]` is always a chain's service.
 */
type ChainTag = Exclude<keyof ReturnType<typeof chains>, 'wallets'>;

// The main asset and a token are both tried on each chain, because `createTransaction` takes
// different paths for them.
test.each<[ChainTag, string]>([
  ['ETH', 'ETH'],
  ['ETH', 'USDT'],
  ['BSC', 'BNB'],
  ['BSC', 'USDT'],
  ['TRON', 'TRX'],
  ['TRON', 'USDT'],
])('on %s, a transfer of %s arrives', async (tag, symbol) => {
  const chain = chains()[tag];
  const args = await transferOf(chain, symbol);
  const { sendAddress: from, receiveAddress: to, amount, contractAddress } = args;
  const { transaction, txId } = await chain.createTransaction(args);
  expect(web3Service[tag === 'TRON' ? 'signDigest' : 'signTransaction']).toHaveBeenCalledOnce();
  await chain.broadcast(transaction as never, { from, to, amount, fee: '', assetSymbol: symbol });
  await vi.waitFor(async () => expect(await chain.hasTransactionInBlockById(txId)).toBe(true), 30_000);

  // With an empty list of contracts, `getAddressAssets` does not ask for token balances at all.
  const { assets } = await chain.getAddressAssets(to, contractAddress ? [contractAddress] : []);
  expect(assets[symbol].amount).toBe(amount);
  const history = await chain.getAssetTypeTrans({
    address: to,
    page: 1,
    pageSize: 10,
    decimals: 7,
    contractaddress: contractAddress,
  });
  // The 7 is simply what the query named. On the Ethereum side, `confirmed` uses the chain's own
  // decimals just when the query has none.
  expect(history.list).toMatchObject([
    { signature: txId, senderId: from, recipientId: to, decimals: 7, status: TRANS_STATUS.CONFIRM },
  ]);
  // Catches a mix-up of seconds and milliseconds: the Ethereum history comes in seconds and is
  // multiplied by 1000, and without that the difference would be far more than a minute.
  expect(Math.abs(history.list[0].timestamp - Date.now())).toBeLessThan(60_000);
});

/**
 * Twenty bytes in hex without a prefix, so that the rows can put `0x` or Tron's `41` in front.
 */
const someone = '77'.repeat(20);
/**
 * An address that no test wants to pay. If it turns up in a prepared transaction, the app must
 * refuse to sign.
 */
const thief = '99'.repeat(20);
/**
 * Has the same layout as the result of `tokenTransferCall`, an address and an amount of 64 digits
 * each, but begins with another method than `a9059cbb`. A check of the length or the layout alone
 * would let it pass.
 */
const approval = `0x095ea7b3${thief.padStart(64, '0')}${'f'.repeat(64)}`;
/**
 * The parameters of a Tron token call with the right amount and a wrong receiver.
 */
const toThief = [{ value: `41${thief}` }, { value: '2000000' }];
/**
 * The opposite case: the receiver is the one that the test below sets, and the amount is a single
 * unit too high.
 */
const tooMuch = [{ value: `41${someone}` }, { value: '2000001' }];
/**
 * Thrown by `createTransaction` if gas price times gas limit exceeds `HIGHEST_FEE`, which is 10^18
 * wei.
 */
const tooDear = /is beyond all measure$/;
/**
 * The space at the end belongs to the message in `createERC20Transaction`.
 */
const noCall = /^get transaction contract data error $/;
const otherCall = /^The server prepared another call than the transfer of 2000000 units to 0x/;
const otherTransaction = /^The server prepared another transaction than the wanted one/;

// Rows with `request` let the operator prepare a consistent answer to a changed question; rows
// with `result` change the answer itself. For the excessive prices, 10^14 wei at the 60,000 gas of
// USDT on BNB Smart Chain makes 6 × 10^18 wei, six times the limit. The text in the fourth column
// appears in the test's name only.
test.each<[ChainTag, string, path: string, what: string, RegExp, switches: object]>([
  ['ETH', 'ETH', 'prep', 'gas price', tooDear, { result: { gasPrice: String(10n ** 14n) } }],
  ['ETH', 'ETH', 'prep', 'gas limit', tooDear, { result: { generalGas: 10 ** 9 } }],
  ['BSC', 'USDT', 'prep', 'gas price', tooDear, { result: { gasPrice: String(10n ** 14n) } }],
  ['BSC', 'USDT', 'prep', 'gas limit', tooDear, { result: { contractGas: 10 ** 9 } }],
  ['BSC', 'USDT', 'bep20/data', 'receiver', otherCall, { request: { to: `0x${thief}` } }],
  ['ETH', 'USDT', 'erc20/data', 'receiver', otherCall, { request: { to: `0x${thief}` } }],
  ['ETH', 'USDT', 'erc20/data', 'amount', otherCall, { request: { amount: '2000001' } }],
  ['ETH', 'USDT', 'erc20/data', 'method', otherCall, { result: { '': approval } }],
  ['ETH', 'USDT', 'erc20/data', 'whole call', noCall, { result: { '': '' } }],
  ['TRON', 'TRX', 'create', 'receiver', otherTransaction, { request: { to_address: `41${thief}` } }],
  ['TRON', 'TRX', 'create', 'owner', otherTransaction, { request: { owner_address: `41${thief}` } }],
  ['TRON', 'TRX', 'create', 'amount', otherTransaction, { request: { amount: 2_000_001 } }],
  ['TRON', 'TRX', 'create', 'memo', otherTransaction, { request: { extra_data: 'x' } }],
  ['TRON', 'TRX', 'create', 'end', otherTransaction, { result: { 'raw_data.expiration': 1 } }],
  ['TRON', 'TRX', 'create', 'last block', /device's clock/, { time: '+7200000' }],
  ['TRON', 'TRX', 'create', 'id', otherTransaction, { result: { txID: '00'.repeat(32) } }],
  ['TRON', 'USDT', 'contract', 'receiver', otherTransaction, { request: { input: toThief } }],
  ['TRON', 'USDT', 'contract', 'amount', otherTransaction, { request: { input: tooMuch } }],
  ['TRON', 'USDT', 'contract', 'owner', otherTransaction, { request: { owner_address: `41${thief}` } }],
  ['TRON', 'USDT', 'contract', 'fee limit', otherTransaction, { request: { fee_limit: 10 ** 9 } }],
  ['TRON', 'USDT', 'contract', 'method', /^Contract validate error/, { request: { function_selector: 'x' } }],
])('on %s, a transfer of %s is not signed when %s answers with another %s', async (...row) => {
  const [tag, symbol, path, , refusal, switches] = row;
  const chain = chains()[tag];
  // Tron gets the hex form here, so that this receiver is the same text as in `tooMuch`, and the
  // amount is the sole difference.
  const receiveAddress = `${tag === 'TRON' ? '41' : '0x'}${someone}`;
  const args = { ...(await transferOf(chain, symbol)), receiveAddress };
  // Comes after `transferOf`, whose own requests need honest answers, and concerns a single path.
  // The refusal is thus caused by this one answer.
  cheat({ paths: `/wallet/${tag.toLowerCase()}/trans/${path}`, ...switches });
  await expect(chain.createTransaction(args)).rejects.toThrow(refusal);
  // An error alone would not be enough, because it could follow the signature. Both functions are
  // checked, as Tron signs with `signDigest` and the other chains with `signTransaction`.
  expect(web3Service.signTransaction).not.toHaveBeenCalled();
  expect(web3Service.signDigest).not.toHaveBeenCalled();
});

test('on Tron, signs nothing if the server calls another contract, or prepares another type of transaction', async () => {
  const { TRON } = chains();
  // Takes the contract out, so that `transfer` can serve for a payment of coins as well as of
  // tokens.
  const { contractAddress = '', ...transfer } = await transferOf(TRON, 'USDT');
  // A genuine token call. The next step returns it as the answer to a request for a plain transfer
  // of coins, which must be refused although the call itself is well formed.
  const prepared = await TRON.createTRC20Transaction(transfer, contractAddress);
  cheat({ request: { contract_address: contractAddress }, result: { '': prepared } });
  await expect(TRON.createTrxTransaction(transfer)).rejects.toThrow(otherTransaction);
  // An empty answer needs a message of its own instead of a failure while its fields are read.
  cheat({ paths: '/wallet/tron/trans/create', result: { '': null } });
  await expect(TRON.createTrxTransaction(transfer)).rejects.toThrow('The server prepared no transaction');
  // Here the app wants a call of the contract at the receiver's address, and the operator prepares
  // one of the USDT contract.
  cheat({ request: { contract_address: contractAddress } });
  await expect(TRON.createTRC20Transaction(transfer, transfer.receiveAddress)).rejects.toThrow(
    otherTransaction,
  );
});

test('on Tron, only the owner can sign a transaction, only once, and only if nobody has altered it', async () => {
  const { TRON } = chains();
  const transfer = await transferOf(TRON, 'TRX');
  const transaction = await TRON.createTrxTransaction(transfer);
  await expect(TRON.broadcast(transaction, {} as never)).rejects.toThrow(
    /^broadcast transaction:.* need sign$/,
  );
  // 64 nines: a usable private key, but of another account than the transaction's owner.
  await expect(TRON.sign(transaction, thief.padEnd(64, '9'))).rejects.toThrow(
    'Private key does not match address in transaction',
  );
  // Works on a copy, because the untouched original must still be signed below. The change affects
  // the readable amount and leaves the other fields as they were prepared.
  const altered = structuredClone(transaction);
  Object.assign(altered.raw_data.contract[0].parameter.value, { amount: 1 });
  await expect(TRON.sign(altered, privateKey)).rejects.toThrow(otherTransaction);
  // `sign` returns the very object that it was given, now with its signature. That is why a second
  // call with the same object is refused.
  expect(await TRON.sign(transaction, privateKey)).toBe(transaction);
  await expect(TRON.sign(transaction, privateKey)).rejects.toThrow('Transaction is already signed');
});

// The columns are the chain, the chosen network, the id that the server names and the id that must
// be signed. On `pub`, the own id is in `MAIN_NETWORKS`, so `adoptChainId` does not even ask, and
// 137 has no effect. On a test network, 11155111 is taken over, but 1, 56 and 137 belong to main
// networks, so the configured 5 or 97 stays.
test.each([
  ['ETH', 'pub', 137, 1],
  ['BSC', 'pub', 137, 56],
  ['ETH', 'dev', 11155111, 11155111],
  ['ETH', 'dev', 1, 5],
  ['BSC', 'self', 56, 97],
  ['BSC', 'dev', 137, 97],
] as const)('%s on "%s", if the server names chain id %i, signs for %i', async (tag, network, said, id) => {
  // Must precede `chains()`, since the constructor already uses the chosen network's
  // configuration.
  vi.stubGlobal('localStorage', { getItem: () => network });
  // Also needed before `chains()`: the constructor sends this request.
  cheat({ paths: `/wallet/${tag.toLowerCase()}/getChainId`, result: { '': said } });
  const chain = chains()[tag];
  const args = await transferOf(chain, chain.config.symbol);
  const { transaction } = await chain.createTransaction(args);
  // Reads the id from the signed bytes, which are what counts for a network, and not from the
  // configuration.
  expect(Transaction.from(transaction).chainId).toBe(BigInt(id));
});

/** In wei. */
const GWEI = 10n ** 9n;
/** The whole fee of a payment that uses the usual gas, at this price. */
const feeAt = (price: bigint) => ({ fee: String(21_000n * price) });
/** The fields of an order's payment that was confirmed at this price, in Gwei. */
const order = (price: bigint) => ({
  ...feeAt(price * GWEI),
  gasPrice: String(price * GWEI),
  fromType: FROM_TYPE.MINT,
});

// The operator's price on Ethereum is 10 Gwei. With a tip of 7 wei and no confirmed fee, the
// maximum is 10 Gwei + 7 wei + 10 Gwei = 20,000,000,007 wei. If more gas is needed than confirmed,
// `singlePrice` spreads the fee: 21,000 × 20 Gwei over 30,000 gas gives 14 Gwei, which is still at
// least the present price. The caller's gas limit counts on BNB Smart Chain for the main asset
// alone. A limit of null falls back to 21,000 or 150,000.
test.each<[string, 'ETH' | 'BSC', string, Partial<CreateTransactionArgs>, prepared: object, signed: object]>([
  ['a payment', 'ETH', 'ETH', {}, {}, { type: 2, maxPriorityFeePerGas: 1_500_000_000n }],
  ['a tip', 'ETH', 'ETH', { maxPriorityFeePerGas: '7' }, {}, { type: 2, maxFeePerGas: 20_000_000_007n }],
  ['a confirmed fee', 'ETH', 'ETH', feeAt(15n * GWEI), {}, { maxFeePerGas: 15n * GWEI }],
  ['a redemption', 'ETH', 'ETH', { fromType: FROM_TYPE.REDEMPTION }, {}, { type: 2 }],
  ['a swap', 'ETH', 'ETH', { fromType: FROM_TYPE.SWAP }, {}, { type: 0, gasPrice: 10_000_000_000n }],
  ['chosen gas', 'ETH', 'ETH', { gasLimit: 1, gasPrice: 1 }, {}, { gasLimit: 21_000n }],
  ['chosen gas', 'BSC', 'BNB', { gasLimit: 30_000, gasPrice: '6' }, {}, { gasLimit: 30_000n, gasPrice: 6n }],
  ['chosen gas', 'BSC', 'USDT', { gasLimit: 30_000, gasPrice: '6' }, {}, { gasLimit: 60_000n, gasPrice: 6n }],
  ['more gas than confirmed', 'ETH', 'ETH', order(20n), { generalGas: 30_000 }, { gasPrice: 14n * GWEI }],
  ['more gas than confirmed', 'BSC', 'BNB', order(10n), { generalGas: 30_000 }, { gasPrice: 7n * GWEI }],
  ['an unknown limit', 'ETH', 'ETH', {}, { generalGas: null }, { gasLimit: 21_000n }],
  ['an unknown limit', 'ETH', 'USDT', {}, { contractGas: null }, { gasLimit: 150_000n }],
  ['a needless contract', 'BSC', 'BNB', { contractAddress: `0x${someone}` }, {}, { type: 0, data: '0x' }],
])(
  '%s on %s, in %s, is signed with the right gas and price',
  async (_, tag, symbol, choice, prepared, expected) => {
    const chain = chains()[tag];
    // `choice` comes last, so a row can override any field of the usual transfer, even its
    // contract.
    const args = { ...(await transferOf(chain, symbol)), ...choice };
    cheat({ paths: `/wallet/${tag.toLowerCase()}/trans/prep`, result: prepared });
    // The spy passes the call on, so the operator still answers.
    const asked = vi.spyOn(chain, 'getTransactionPrepInfo');
    const { transaction, txId } = await chain.createTransaction(args);
    // Parses the serialised transaction. `from` is then recovered from the signature, so the
    // comparison below also proves which key has signed.
    const signed = Transaction.from(transaction);
    expect(signed).toMatchObject({ ...expected, hash: txId, from: args.sendAddress });
    const { sendAddress: from, receiveAddress: to, amount } = args;
    // 2 and 1 are the values of `EXTERNAL_TRANS_KIND`. In the row with the needless contract, the
    // contract must be empty, because `contractOf` ignores it for BNB.
    const [type, contractAddress] = symbol === 'USDT' ? [2, args.contractAddress] : [1, ''];
    // A token's transfer goes to its contract and moves no coins; the receiver and the amount are
    // in the call's data.
    expect([signed.to, signed.value]).toEqual(contractAddress ? [contractAddress, 0n] : [to, 2_000_000n]);
    // The server must be asked about exactly this transfer: another one may need less gas.
    expect(asked).toHaveBeenCalledWith({ from, to, amount, type, contractAddress });
  },
);

// The user confirmed 21,000 × 15 Gwei = 315,000 Gwei. At a price of 14 Gwei, Ethereum needs at
// least 15.5 Gwei with the tip, which is above 15. At 70,000 gas, the fee covers just 4.5 Gwei per
// unit. This is below the present price, so BNB Smart Chain keeps the chosen 5 Gwei, and 350,000
// Gwei exceed the confirmed fee.
test.each([
  ['ETH', 'price', { gasPrice: String(14n * GWEI) }],
  ['ETH', 'gas', { generalGas: 70_000 }],
  ['BSC', 'gas', { generalGas: 70_000 }],
] as const)(
  'on %s, nothing is signed when more %s is needed than was confirmed',
  async (tag, _, prepared) => {
    const chain = chains()[tag];
    const args = {
      ...(await transferOf(chain, chain.config.symbol)),
      gasPrice: String(5n * GWEI),
      ...feeAt(15n * GWEI),
    };
    // The same payment passes with honest answers. A fee that exactly equals the confirmed one is
    // allowed, as on Ethereum here.
    await chain.createTransaction(args);
    cheat({ paths: `/wallet/${tag.toLowerCase()}/trans/prep`, result: prepared });
    await expect(chain.createTransaction(args)).rejects.toThrow('The network fee has risen');
  },
);

describe('a payment that was refused', () => {
  // Begins far from the keys of the receivers in `transferOf`, so a new sender has neither been
  // paid nor made a payment before.
  let keys = 0x333333;

  /** Stores a new account, which has coins, and describes a transfer from it. */
  async function accountOn(tag: ChainTag) {
    // Both services must come from one call of `chains`, so that the chain's service finds the
    // account in the same storage.
    const { [tag]: chain, wallets } = chains();
    const args = await transferOf(chain, chain.config.symbol, (keys++).toString(16).padStart(64, '0'));
    const address = args.sendAddress;
    const addressKey: AddressKey = `${chainOf[tag]}-${address}`;
    // The stored record needs these fields but holds no key: `createTransaction` gets the key from
    // `args`.
    const keyFields = { mnemonic: '', privateKey: '', publicKey: '' };
    await wallets.saveChainAddressInfo(addressKey, {
      addressKey,
      address,
      chain: chainOf[tag],
      assets: [],
      ...keyFields,
    });
    return { chain, args };
  }
  // `accountOn` may refer to this constant above its declaration, because the tests run after the
  // body of `describe` has finished.
  const chainOf = { ETH: 'Ethereum', BSC: 'Binance', TRON: 'Tron' } as const;

  /** Signs payments of a new account, and sends them. */
  async function payerOn(tag: ChainTag) {
    const { chain, args } = await accountOn(tag);
    const { sendAddress: senderAddress } = args;
    // Rises with each signature. Two Ethereum payments with the same nonce, receiver and amount
    // could be identical and share one id, and `hasRival` tells payments apart by their ids.
    let amount = 1;
    // Signs without sending. Until something is broadcast, the operator's count of transactions
    // stays the same, so consecutive Ethereum payments get the same nonce.
    const sign = async (receiveAddress = args.receiveAddress): Promise<SentTransaction> => {
      const created = await chain.createTransaction({ ...args, receiveAddress, amount: String(amount++) });
      const note = { from: senderAddress, to: receiveAddress, amount: created.amount! };
      return { senderAddress, created, note: { ...note, fee: '', assetSymbol: chain.config.symbol } };
    };
    // Hides the outer `send` in this function: here it broadcasts a signed payment.
    const send = ({ created, note }: SentTransaction) =>
      chain.broadcast(created.transaction as never, { ...note! });
    const arrival = ({ created }: SentTransaction) =>
      vi.waitFor(async () => expect(await chain.hasTransactionInBlockById(created.txId)).toBe(true), 30_000);
    return { chain, senderAddress, sign, send, arrival };
  }

  test('can never be carried out in addition to the payment that used its nonce', async () => {
    const { chain, sign, send, arrival } = await payerOn('ETH');
    const refused = await sign();
    await chain.noteDelivery(refused, 'refused');
    const next = await sign();
    // The operator never received the refused payment, so its nonce 0 is given out again. As a
    // nonce can be used once, at most one of the two payments can be carried out.
    expect([refused, next].map(({ created }) => created.nonce)).toEqual(['0', '0']);
    expect(await chain.earlierPayment(next)).toBeUndefined();
    await send(next);
    // The refused payment may be sent only after this, since its nonce counts as used once the
    // other one is in a block.
    await arrival(next);
    await expect(send(refused)).rejects.toThrow('nonce too low');
  });

  test('counts as replaced only by a payment that its own sender signed', async () => {
    const { chain, senderAddress, sign, send } = await payerOn('ETH');
    // Keeps the sender's payments out of the blocks, so that `theirs` is still waiting when
    // `hasRival` looks for it.
    await ask('desk/hold', { address: senderAddress });
    // Signed one after the other with nonce 0 and the amounts 1 and 2, as if two phones paid from
    // one account.
    const [theirs, own] = [await sign(), await sign()];
    await send(theirs);
    // `theirs` is in the waiting list too, but does not count as its own rival, because `hasRival`
    // skips the same id.
    expect([await chain.hasRival(own), await chain.hasRival(theirs)]).toEqual([true, false]);
    // After one broadcast, the operator counts 1 transaction. That is more than the nonce 0 of
    // `own`, but not more than the nonce 1 of a payment signed now.
    expect([await chain.isLate(own), await chain.isLate(await sign())]).toEqual([true, false]);
    await ask('desk/release', { address: senderAddress });
    const stranger = await payerOn('ETH');
    const { created } = await stranger.sign();
    const extra = { signTransData: created.transaction };
    // The entry names this account as the sender, while the transaction inside is signed by the
    // stranger. Its nonce is 0 as well, so the sender recovered from the signature is what rules
    // it out.
    const invented = { state: 2, txHash: created.txId, from: senderAddress, to: senderAddress, extra };
    // A genuine payment of the same sender and nonce, but in a failed state: `hasRival` counts
    // those with the status BROADCASTED.
    const failed = { ...invented, state: 201, extra: { signTransData: theirs.created.transaction } };
    cheat({ paths: '/wallet/eth/trans/pending', result: { '': [invented, failed] } });
    expect(await chain.hasRival(own)).toBe(false);
  });

  test(
    'causes a question before the next payment to the same address, in either form of the address',
    { timeout: 30_000 },
    async () => {
      const { chain, sign, send, arrival } = await payerOn('TRON');
      const TRON = chain as TronChainService;
      const refused = await sign();
      await chain.noteDelivery(refused, 'refused');
      // The second payment names the same receiver in hex. The question must come for both, or the
      // other spelling would get around it.
      const [again, inHex] = [await sign(), await sign(await TRON.addressToHex(refused.note!.to))];
      expect(await Promise.all([again, inHex].map((sent) => chain.earlierPayment(sent)))).toEqual([
        'open',
        'open',
      ]);
      // A payment that was reported as refused can still be delivered, which is why the user has
      // to be asked.
      await send(refused);
      await arrival(refused);
      expect(await chain.earlierPayment(again)).toBe('arrived');
      // The arrival is reported once; after that, the earlier payment no longer stands in the way.
      expect(await chain.earlierPayment(again)).toBeUndefined();
    },
  );

  test('on Tron, expires only when no branch of the chain can contain it any more', async () => {
    const { chain, sign } = await payerOn('TRON');
    const sent = await sign();
    // The two offsets lie on either side of the moment at which `isOver` changes its answer.
    // Whoever changes a transaction's lifetime or the margin must adjust both.
    cheat({ time: '+110000' });
    expect(await chain.isOver(sent)).toBe(false);
    cheat({ time: '+130000' });
    expect(await chain.isOver(sent)).toBe(true);
  });
});

test('an answer without content means that the chain does not have the transaction', async () => {
  const { ETH, TRON } = chains();
  // `hasContent` ignores the field `success`, so this object counts as no answer. The paths are a
  // pattern that covers the requests of both chains.
  cheat({ paths: '/wallet/(eth|tron)/trans/(query|receipt)', result: { '': { success: true } } });
  const found = [ETH, TRON].map((chain) => chain.hasTransactionInBlockById('id'));
  expect(await Promise.all(found)).toEqual([false, false]);
  // Now the list of waiting payments has the same form. `getAssetTypePendingTrans` takes anything
  // but an array as an empty list.
  cheat({ paths: '/wallet/eth/trans/(pending|query)', result: { '': { success: true } } });
  expect(await ETH.hasArrived(await ETH.getAddressByPrivateKey(privateKey), 'id')).toBe(false);
});

test("refuses payments without a token's contract, or with an invalid address or amount", async () => {
  const { ETH, TRON } = chains();
  const args = await transferOf(ETH, 'USDT');
  const create = (changes: object) => ETH.createTransaction({ ...args, ...changes });
  // `contractOf` throws before anything is requested. Otherwise 2000000 units of ETH could be sent
  // in place of the token.
  await expect(create({ contractAddress: '' })).rejects.toThrow('USDT has no contract address');
  // For a token, the check runs in `createERC20Transaction` before its `try`-free request for the
  // call, so the caller sees the exact message.
  await expect(create({ receiveAddress: '0x1' })).rejects.toThrow('receiveAddress:0x1 is not address.');
  // For the main asset, errors arise inside the `try` of `createEthTransaction`. The caller gets
  // the general message, with the original error as its cause.
  await expect(create({ assetType: 'ETH', amount: '1.5' })).rejects.toThrow(/^create transaction error$/);
  await expect(TRON.createTransaction({ ...args, assetType: 'TRX' })).rejects.toThrow(/ is not address\.$/);
});

test('recognises addresses without a key: contracts of tokens, and addresses such as the zero address', async () => {
  const { ETH, TRON } = chains();
  // Known to nobody but the caller, who passes it as one of the contracts in the second argument.
  const listed = `0x${'12'.repeat(20)}`;
  const own = await ETH.getAddressByPrivateKey(privateKey);
  const usdt = '0xdAC17F958D2ee523a2206206994597C13D831ec7';
  // The rows include a spelling without `0x` and in lower case, because `isDeadEnd` compares the
  // last 40 digits in lower case. The address that ends in `dEaD` counts since it begins with 36
  // zeros, and 32 equal digits are enough. The address is part of the expected value, so that a
  // failure names it.
  for (const [address, isLost] of [
    [usdt, true],
    [usdt.slice(2).toLowerCase(), true],
    ['0x55d398326f99059fF775485246999027B3197955', true],
    [listed, true],
    [`0x${'0'.repeat(40)}`, true],
    ['0x000000000000000000000000000000000000dEaD', true],
    [own, false],
  ] as const)
    expect([address, await ETH.isDeadEnd(address, [listed])]).toEqual([address, isLost]);
  // Here the digits are compared after conversion to hex, where the last 40 leave out Tron's
  // prefix `41`.
  for (const [address, isLost] of [
    ['TR7NHqjeKQxGTCi8q8ZY4pL8otSzgjLj6t', true],
    ['T9yD14Nj9j7xAB4dbGeiX9h8unkKHxuWwb', true],
    [await TRON.addressfromHex(own), false],
  ] as const)
    expect([address, await TRON.isDeadEnd(address, [])]).toEqual([address, isLost]);
  // A mistyped contract would hardly fit its own checksum.
  for (const contract of knownContracts('Ethereum')) expect(getAddress(contract)).toBe(contract);
  for (const contract of knownContracts('Tron')) expect(await TRON.isAddress(contract)).toBe(true);
});

test('if the server refuses, uses default gas prices on BNB Smart Chain, and treats receivers on Tron as new', async () => {
  // Set before `chains()`, so even the chain ids are refused. The constructor catches that error
  // and only logs a warning.
  cheat({ refuse: { message: 'busy' } });
  const { ETH, BSC, TRON } = chains();
  const own = await TRON.getAddressByPrivateKey(privateKey);
  expect([await TRON.hasToken(own, own), await TRON.isAddressActive(own)]).toEqual([false, false]);
  expect(await BSC.getGasInfo()).toEqual({ contractGas: 2_100_000, generalGas: 21_000 });
  // The value of `binanceGasPrice` in `chains`.
  expect(await BSC.getGasPrice()).toBe(5_000_000_000);
  // Ethereum has no default price, so the server's error reaches the caller.
  await expect(ETH.getGasPrice()).rejects.toThrow('busy');
});

test('a token with the name of another asset does not take its place', async () => {
  const { ETH } = chains();
  const { sendAddress, contractAddress: usdt = '' } = await transferOf(ETH, 'USDT');
  const { contractAddress: usdc = '' } = await transferOf(ETH, 'USDC');
  // Read before the answers are altered, to have the true balance for comparison.
  const balance = await ETH.getAddressBalance(sendAddress);
  const unknown = `0x${'12'.repeat(20)}`;
  // Each row gives the first token of the answer a symbol and a contract, and names the key under
  // which it must appear. An unknown token whose symbol is taken goes under its contract. The
  // known contract of USDC stays "USDC", since the app's own symbol replaces the server's.
  for (const [symbol, contract, name] of [
    ['ETH', unknown, unknown],
    ['USDT', unknown, unknown],
    ['USDT', usdc, 'USDC'], // whatever the server calls it
  ]) {
    const result = { '0.symbol': symbol, '0.contractAddress': contract, '0.amount': '7' };
    cheat({ paths: '/wallet/eth/account', result });
    const { assets } = await ETH.getAddressAssets(sendAddress, [usdc, usdt, unknown]);
    expect(Object.keys(assets).sort()).toEqual(['ETH', 'USDT', name].sort());
    expect(assets['ETH']).toEqual({ assetType: 'ETH', amount: balance, decimals: 18 });
    // `getAddressAssets` sorts known tokens first, so the real USDT gets its name even if the
    // other token came earlier in the answer. The amount of 7 identifies the altered token.
    expect([assets['USDT'].contractAddress, assets[name!].amount]).toEqual([usdt, '7']);
  }
});

test('known tokens keep their decimals, whatever the server says', async () => {
  const { ETH, TRON } = chains();
  const { sendAddress, contractAddress = '' } = await transferOf(ETH, 'USDT');
  const decimalsOf = async () =>
    (await ETH.getBalanceV2(sendAddress, [contractAddress])).map(({ decimals }) => decimals);
  cheat({ paths: '/wallet/eth/account', result: { '0.decimals': 3 } });
  expect(await decimalsOf()).toEqual([6]);
  const unknown = `0x${'12'.repeat(20)}`;
  // Nobody asked about this contract, so `getBalanceV2` drops the answer instead of showing a
  // token that the caller does not have in its list.
  cheat({ paths: '/wallet/eth/account', result: { '0.contractAddress': unknown, '0.decimals': 3 } });
  expect(await decimalsOf()).toEqual([]);
  // The list of tokens obeys the same rule: for a known contract, both the symbol and the decimals
  // come from the app.
  cheat({ paths: '/wallet/tron/contract', result: { 'data.0.decimals': 3, 'data.0.symbol': 'MINE' } });
  const { dataList } = await TRON.getTokenList({ page: 1, pageSize: 10, keywords: 'USDT' });
  expect(dataList).toMatchObject([{ assetType: 'USDT', decimals: 6 }]);
});

test('the operator accepts the authorisations, but other apps cannot get them signed', async () => {
  const { ETH, BSC, TRON } = chains();
  const services = [ETH, BSC, TRON];
  const authInfos = await Promise.all(services.map((chain) => chain.getChainAuthInfo(privateKey, 'device')));
  const answer = await ask('payment/verify/token', { deviceId: 'device', authInfos });
  expect(await answer.json()).toMatchObject({ success: true });

  // The form of an authorisation for Tron. A signature of it as an ordinary message would be as
  // good as one from `getChainAuthInfo`, so `signMessage` has to refuse the text on each of the
  // chains.
  const text = `device:TRON-${authInfos[2].address}`;
  for (const chain of services) {
    // 130 hex digits are the 65 bytes of a signature.
    expect(await chain.signMessage('hello', privateKey)).toMatch(/^0x[\da-f]{130}$/);
    await expect(chain.signMessage(text, privateKey)).rejects.toThrow('authorisation');
  }
  // The same text, written as hex. Tron must recognise it in this form too.
  const hex = `0x${Buffer.from(text).toString('hex')}`;
  await expect(chains().TRON.signMessage(hex, privateKey)).rejects.toThrow('authorisation');
});

// Numbers become hex numbers, with sign and fraction: 1.5 is 1.8 in base 16. Other text becomes
// its UTF-8 bytes, so "é" gives two. A single space is text, although JavaScript would convert it
// to the number 0, and an invalid hex text stays as it is.
test.each([
  ['12', '0xc'],
  ['-12', '-0xc'],
  ['1.5', '0x1.8'],
  [' ', '0x20'],
  ['0xZ', '0xZ'],
  ['é', '0xc3a9'],
])('on Tron, the message "%s" is signed as %s', async (message, hex) => {
  await chains().TRON.signMessage(message, privateKey);
  expect(web3Service.signMessage).toHaveBeenCalledWith(hex, privateKey, 'TRON');
});

test.each([
  [{ trxAddressNotActive: true, assetBalance: '2000000' }, '3100000', '1100000'],
  [{ trxAddressNotActive: true, assetBalance: '2000001' }, '2000000', '1100000'],
  [{ trxAddressNotActive: false, assetBalance: '2000000' }, '2000000', '266000'],
])('on Tron, a transfer with %o sends %s for a fee of %s', async (choice, amount, fee) => {
  const { TRON } = chains();
  const args = { ...(await transferOf(TRON, 'TRX')), precisionInteger: '1100000', ...choice };
  expect(await TRON.createTransaction(args)).toMatchObject({ amount, fee });
});

test('on Tron, the bandwidth that is left is never negative', async () => {
  const { TRON } = chains();
  const address = await TRON.getAddressByPrivateKey(privateKey);
  // With 5 used and a `NetLimit` of 5, the two cancel out and 600 are left. With 700 used, the
  // result would be -95, and 0 is reported. The second call returns the same quantity times 1000.
  const left = async (freeNetUsed: number) => {
    cheat({ paths: '/wallet/tron/account/resource', result: { freeNetUsed, NetLimit: 5 } });
    return [await TRON.getAddressBandwidth(address), await TRON.getAddressBandwidth(address, true)];
  };
  expect(await left(5)).toEqual(['600', '600000']);
  expect(await left(700)).toEqual(['0', '0']);
  const transaction = { raw_data_hex: '00'.repeat(135), signature: ['00'.repeat(65)] } as never;
  expect(TRON.getTrsFee(transaction)).toBe('268000');
  // The second argument is in whole coins: 10 of them are 10,000,000 units, added to the fee of
  // 268,000.
  expect(TRON.getTrsFee(transaction, '10')).toBe('10268000');
});

test('converts Tron addresses between their two forms, and accepts no Ethereum addresses', async () => {
  const { TRON } = chains();
  const [shown, hex] = ['TJRabPrwbZy45sbavfcjinPJC18kjpRTv8', '415cbdd86a2fa8dc4bddd8a8f69dba48572eec07fb'];
  expect(await TRON.addressToHex(shown)).toBe(hex);
  // Upper case and the prefix `0x` are accepted as input, but the result is always in lower case
  // with `41`.
  expect(await TRON.addressToHex(hex.toUpperCase().replace('41', '0x'))).toBe(hex);
  expect(await TRON.addressfromHex(hex)).toBe(shown);
  expect(await TRON.addressfromHex(hex.replace('41', '0x'))).toBe(shown);
  expect(await TRON.addressfromHex(shown)).toBe(shown);
  // `isAddress` is stricter than the conversions: the form with `0x` is refused, as are a
  // shortened address and an empty one.
  const accepted = [shown, hex, hex.replace('41', '0x'), shown.slice(0, -1), ''].map((text) =>
    TRON.isAddress(text),
  );
  expect(await Promise.all(accepted)).toEqual([true, true, false, false, false]);
});

test('marks payments that failed in their block, and accepts null as an empty history', async () => {
  const { ETH, TRON } = chains();
  const entry = { hash: 'id', from: 'a', to: 'b', timeStamp: '1', value: '1' };
  const historyOf = async (result: unknown, chain: typeof ETH | typeof TRON = ETH) => {
    const address = await chain.getAddressByPrivateKey(privateKey);
    // Replaced by the next `cheat`, so the two answers are tested separately.
    cheat({ paths: '/wallet/.*/pending', result: { '': null } });
    expect(await chain.getAssetTypePendingTrans(address)).toEqual([]);
    cheat({ paths: '/wallet/.*/history', result: { '': result } });
    return (await chain.getAssetTypeTrans({ address, page: 1, pageSize: 10 })).list;
  };
  // The flag may be a number or a text, or may be absent. `Number` makes 1 of both forms, and NaN
  // of a missing one, which does not count as a failure.
  const lines = [{}, { isError: '0' }, { isError: 0 }, { isError: '1' }, { isError: 1 }];
  const list = await historyOf({ status: '1', result: lines.map((line) => ({ ...entry, ...line })) });
  const { CONFIRM, FAILED } = TRANS_STATUS;
  expect(list.map(({ status }) => status)).toEqual([CONFIRM, CONFIRM, CONFIRM, FAILED, FAILED]);
  // On Tron, an entry without `ret` counts as confirmed, and a result other than SUCCESS as
  // failed.
  const calls = [{}, { ret: [{ contractRet: 'SUCCESS' }] }, { ret: [{ contractRet: 'OUT_OF_ENERGY' }] }];
  const data = calls.map((call) => ({ ...entry, ...call, txID: 'id', timestamp: 1 }));
  const onTron = await historyOf({ success: true, data }, TRON);
  expect(onTron.map(({ status }) => status)).toEqual([CONFIRM, CONFIRM, FAILED]);
  expect(await historyOf({ status: '0', result: null })).toEqual([]);
  expect(await historyOf({ success: true, data: null }, TRON)).toEqual([]);
});

test('waiting transfers have the details that the operator stored', async () => {
  const { ETH, TRON } = chains();
  const { sendAddress: from, receiveAddress: to } = await transferOf(TRON, 'TRX');
  const entry = {
    txHash: 'id',
    value: '5',
    assetSymbol: 'TRX',
    extra: 'raw',
    createdTime: '2026-01-02T03:04:05Z',
    from: await TRON.addressToHex(from),
    to: await TRON.addressToHex(to),
  };
  // 7 stands for a state that the app does not know. It must be shown as failed, like 201.
  const states = [1, 2, 3, 201, 7].map((state) => ({ ...entry, state }));
  cheat({ paths: '/wallet/(tron|eth)/trans/pending', result: { '': states } });
  const { BROADCASTED, CONFIRM, FAILED } = TRANS_STATUS;
  const waiting = await TRON.getAssetTypePendingTrans(from, '', 6);
  expect(waiting.map(({ status }) => status)).toEqual([BROADCASTED, BROADCASTED, CONFIRM, FAILED, FAILED]);
  // The stored addresses are in hex and come back in the form that users see. The entry has no
  // fee, which becomes "0", and the type of a waiting transfer is 0.
  expect(waiting[0]).toMatchObject({
    signature: 'id',
    senderId: from,
    recipientId: to,
    amount: '5',
    fee: '0',
    type: 0,
    transaction: 'raw',
    timestamp: Date.UTC(2026, 0, 2, 3, 4, 5),
    decimals: 6,
    assetSymbol: 'TRX',
  });
  const own = await ETH.getAddressByPrivateKey(privateKey);
  // On Ethereum, `toShownAddress` returns its argument, so even this Tron address passes
  // unchanged.
  expect((await ETH.getAssetTypePendingTrans(own))[0].senderId).toBe(entry.from);

  // A failed transaction has not arrived, even if a block contains it: users who read "failed" pay again.
  const isThere = async (state: number) => {
    // The query gets the same answer, so the transaction seems to be in a block in both cases, and
    // the state alone makes the difference.
    cheat({ paths: '/wallet/eth/trans/(pending|query)', result: { '': [{ ...entry, state }] } });
    return ETH.hasArrived(own, 'id');
  };
  expect([await isThere(2), await isThere(201)]).toEqual([true, false]);
});
