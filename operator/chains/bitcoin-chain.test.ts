/*
 * Runs the wallet's BitcoinChainService against the operator's BitcoinChain in one process, with a
 * small server object in place of the network. What one side signs, the other has to accept, and
 * the two are judged by their answers to each other. One store and one chain serve every test, so
 * each wallet takes a fresh account number to stay apart from the rest. A test can replace chosen
 * answers through `lies` and see which questions were put through `asked`; both start empty for
 * each test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Transaction } from 'bitcoinjs-lib';
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { TRANS_STATUS } from '#chains/chain-contract';
import { BitcoinChainService } from '#chains/outside/bitcoin-chain-service';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { VariableUrl, WalletFetchService } from '#wallet/client/wallet-fetch-service';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import { rootInjector } from '#wallet/testing/root-injector';
import { Store } from '../store';
import { BitcoinChain } from './bitcoin-chain';

const folder = mkdtempSync(join(tmpdir(), 'bitcoin-'));
const store = new Store(folder);
const chain = new BitcoinChain(store);
afterAll(() => {
  // The store is closed first, because its files lie in this folder.
  store.close();
  rmSync(folder, { recursive: true });
});

/** Functions that turn the proxy's true answers into false ones. The keys are beginnings of paths below /api/v2/. */
let lies: Record<string, (truth: never) => unknown>;
let asked: string[];
// A lie or a stopped clock left by one test would otherwise reach the next.
beforeEach(() => {
  [lies, asked] = [{}, []];
  vi.useRealTimers();
});

/**
 * Hands each request straight to the chain's first route. The chain answers before a lie is looked
 * up, so a lie about `sendtx` hides the result but does not undo the broadcast. The answer is
 * cloned, so what a lie or the service does to it can't reach the chain's own objects.
 */
const server = {
  APP_URL: (path: string) => path,
  VARIABLE_Url: (path: string) => new VariableUrl(path),
  async post(path: string, body: { url: string; method: string }) {
    expect(path).toBe('/wallet/btc/blockbook');
    asked.push(body.url);
    const truth = structuredClone(await chain.routes[0].answer({ ...body }, { now: Date.now() }));
    const lie = Object.entries(lies).find(([start]) => body.url.startsWith(`/api/v2/${start}`));
    return lie ? lie[1](truth as never) : truth;
  },
};
const newService = () =>
  rootInjector(
    { provide: Environment, useValue: new AppEnvironment('test') },
    { provide: WalletFetchService, useValue: server },
  ).get(BitcoinChainService);

const phrase = `${'abandon '.repeat(11)}about`;
const receiver = 'tb1qw508d6qejxtdg4y5r3zarvary0c5xw7kxpjzsx';
/**
 * Counts up across the whole file and serves as account index, so no two wallets share an address
 * or a history.
 */
let accounts = 0;

/** A new account that owns these outputs, or the chain's usual gift if there are none. */
async function wallet(purpose: number, values: readonly number[]) {
  const keys = new MnemonicService();
  const account = await keys.recoveryChainAccountByMnemonic(
    phrase,
    'BTC - Bitcoin Testnet',
    accounts++,
    purpose,
  );
  // Without values this makes a transaction with no outputs, which leaves the address without a
  // history. The first question about it then brings the gift.
  chain.give(account.address, values.map(BigInt));
  const service = newService();
  // Signs but does not broadcast. The outputs are asked for anew each time, so two payments in a
  // row can pick the same output.
  const pay = async (amount: number | string, receiveAddress = receiver) =>
    service.createTransaction({
      utxos: await service.getUtxos(account.address),
      privateKey: account.privkey,
      sendAddress: account.address,
      receiveAddress,
      amount: String(amount),
      assetType: 'BTC',
    });
  return { ...account, service, pay };
}

const FEE_RATE = 3;

// The four purposes lead to the four kinds of addresses: legacy, nested segwit, native segwit and
// taproot. Each is signed differently, so every case runs for each of them.
describe.each([44, 49, 84, 86])('from an address of purpose %i', (purpose) => {
  // Fifteen outputs of 10000 make exactly 150000 and leave nothing for the fee, hence 16 inputs.
  // In the last row 900 satoshi remain for fee and change together; no change output is made and
  // the whole rest becomes the fee, which is why the fee rate is checked only where there is
  // change.
  test.each<[wallet: string, outputs: number[], amount: number, inputs: number, hasChange: boolean]>([
    ['many small outputs', Array(40).fill(10_000), 150_000, 16, true],
    ['one large output', [90_000_000], 1_000, 1, true],
    ['outputs that cost more than they bring', [50_000, 300, 300, 150], 40_000, 1, true],
    ['change that is dust', [100_000], 99_100, 1, false],
  ])('%s', async (_, outputs, amount, inputs, hasChange) => {
    const { address, service, pay } = await wallet(purpose, outputs);
    const { transaction, txId, fee } = await pay(amount);
    const signed = Transaction.fromHex(transaction);
    expect([signed.ins.length, signed.outs.length]).toEqual([inputs, hasChange ? 2 : 1]);
    // A signature is sometimes one byte shorter, so the fee rate is not exact.
    if (hasChange) expect(Math.abs(Number(fee) / signed.virtualSize() - FEE_RATE)).toBeLessThan(0.1);

    const before = BigInt(await service.getAddressBalance(address, true));
    await service.broadcast(transaction);
    const after = BigInt(await service.getAddressBalance(address, true));
    // The balance falls at once by amount and fee, because the chain counts the change while it
    // still waits for a block.
    expect(before - after).toBe(BigInt(amount) + BigInt(fee));
    const isKnown = async () => [
      await service.hasArrived(address, txId),
      await service.hasTransactionInBlockById(txId),
    ];
    expect(await isKnown()).toEqual([true, false]);
    chain.forge(Date.now());
    expect(await isKnown()).toEqual([true, true]);
    await expect(service.broadcast(transaction)).resolves.toBe(true); // sent again, it changes nothing
  });

  // Fifty outputs of 160 come to 8000, more than the amount of 1000. But at 3 satoshi per virtual
  // byte even a taproot input, about 58 bytes, costs some 172, so each one brings less than it
  // costs.
  test.each<[why: string, outputs: number[], amount: number]>([
    ['not enough', [10_000, 5_000], 20_000],
    ['the exact amount, without the fee', [10_000], 10_000],
    ['only dust', Array(50).fill(160), 1_000],
  ])('%s is refused', async (_, outputs, amount) => {
    const { pay } = await wallet(purpose, outputs);
    await expect(pay(amount)).rejects.toThrow('do not cover the amount and the fee');
  });

  test('a proxy that lies about a value gets no signature', async () => {
    const { pay } = await wallet(purpose, [100_000]);
    const lie = (value: string) => (outputs: { value: string }[]) =>
      outputs.map((output) => ({ ...output, value }));
    // The true value is 100000, and a claim below it is refused as well as one above. A legacy
    // signature does not cover the value of its input, so if 60000 were believed, the other 40000
    // would go to the fee unnoticed.
    for (const value of ['60000', '900000']) {
      lies = { utxo: lie(value) };
      await expect(pay(50_000)).rejects.toThrow(`made an output of 100000, not of ${value}`);
    }
    lies = { tx: () => ({ hex: '' }) };
    await expect(pay(50_000)).rejects.toThrow('is needed to prove its output');
    // The other wallet needs true answers to fetch its own transaction.
    lies = {};
    const other = await wallet(purpose, [100_000, 100_000]);
    const [{ txid }] = await other.service.getUtxos(other.address);
    const { hex } = await other.service.getTxInfo(txid);
    // A real, well-formed transaction, but its hash is not the txid that was asked for.
    lies = { tx: () => ({ hex }) };
    await expect(pay(50_000)).rejects.toThrow('wrong txid');
  });
});

test('the chain refuses a transaction that was changed after signing, or spends an output again', async () => {
  const { address, service, pay } = await wallet(84, [100_000, 100_000]);
  // Both are signed before either is sent, so both spend the same output.
  const [first, second] = [await pay(50_000), await pay(60_000)];
  const changed = Transaction.fromHex(first.transaction);
  // The signature covers the outputs, so one satoshi more is enough to break it. The chain checks
  // signatures before it looks at the fee, hence this error.
  changed.outs[0].value += 1n;
  await expect(service.broadcast(changed.toHex())).rejects.toThrow('script-verify-flag-failed');
  await service.broadcast(first.transaction);
  await expect(service.broadcast(second.transaction)).rejects.toThrow('missingorspent');
  expect(await service.getUtxos(address)).toHaveLength(1); // the change waits for its block
  chain.forge(Date.now());
  // The output that was never touched, and the change of the first payment.
  expect(await service.getUtxos(address)).toHaveLength(2);
});

test('a transaction that the indexer does not know has not arrived, and a refusal names its reason', async () => {
  const { address, service, pay } = await wallet(84, [100_000]);
  const { transaction, txId } = await pay(50_000);
  const isKnown = () =>
    Promise.all([service.hasArrived(address, txId), service.hasTransactionInBlockById(txId)]);
  // Nothing has been sent yet, so the chain itself answers that it can't find the transaction.
  expect(await isKnown()).toEqual([false, false]);
  // The chain does know the transaction after the broadcast, but the indexer's answer decides. An
  // answer without a transaction and one that says "not found" both count as unknown.
  for (const answer of [{ success: true }, { error: `Transaction '${txId}' not found` }]) {
    lies = { tx: () => answer };
    await service.broadcast(transaction);
    expect(await isKnown()).toEqual([false, false]);
  }
  // Another error must come through, or a busy indexer would look like a payment that never
  // arrived.
  lies = { tx: () => ({ error: 'busy' }) };
  await expect(isKnown()).rejects.toThrow('busy');
  // Here the reason sits inside an object, while the chain itself sends its error as a plain
  // string.
  lies = { sendtx: () => ({ error: { message: '-26: dust' } }) };
  await expect(service.broadcast(transaction)).rejects.toThrow('-26: dust');
});

test('refuses to pay at an impossible fee rate, and asks for the fee rate again after ten minutes', async () => {
  // Only the date is faked, so real timers go on running while the test moves the clock.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { service, pay } = await wallet(84, [100_000]);
  const estimates = () => asked.filter((url) => url.includes('estimatefee')).length;
  // The estimate is BTC for 1000 bytes, the rate satoshi for one: 0.00012345 is 12345 satoshi, or
  // 12.345 a byte, and becomes 12. The second, 0.9 a byte, becomes 1.
  for (const [estimate, rate] of [
    ['0.00012345', '12'],
    ['0.00000900', '1'],
  ]) {
    lies = { estimatefee: () => estimate };
    expect(await service.getFeeRate()).toBe(rate);
  }
  for (const estimate of ['-1', '0']) {
    lies = { estimatefee: () => estimate };
    await expect(pay(10_000)).rejects.toThrow('Nobody knows the fee rate now');
  }
  lies = {};
  const before = estimates();
  // The refused estimates were not kept, so the first payment asks again and the second uses its
  // answer.
  await pay(10_000);
  await pay(10_000);
  expect(estimates()).toBe(before + 1);
  vi.advanceTimersByTime(600_000);
  await pay(10_000);
  expect(estimates()).toBe(before + 2);
});

test('the history shows sender and receiver, page by page', async () => {
  // The payee is not asked about before the payment reaches it. By then it has a history, so it
  // gets no gift and the payment is its only entry.
  const [payer, payee] = [await wallet(84, [100_000]), await wallet(49, [])];
  const { transaction, txId: signature, fee } = await payer.pay(30_000, payee.address);
  await payer.service.broadcast(transaction);
  const pageOf = (address: string) =>
    payer.service.getAssetTypeTrans({ address, page: 1, pageSize: 1, decimals: 8 });
  const entry = { signature, senderId: payer.address, recipientId: payee.address, amount: '30000', fee };
  const { BROADCASTED: waits, CONFIRM } = TRANS_STATUS;
  expect(await pageOf(payer.address)).toMatchObject({ list: [{ ...entry, status: waits }], hasMore: true });
  chain.forge(Date.now());
  // The payer has two entries, so there are two pages. Asked for page 3, the chain answers with
  // page 2 again, and the service has to notice this instead of listing the old entry twice.
  const beyond = { address: payer.address, page: 3, pageSize: 1 };
  expect(await payer.service.getAssetTypeTrans(beyond)).toEqual({ list: [], hasMore: false });
  expect((await pageOf(payee.address)).list).toMatchObject([{ ...entry, status: CONFIRM }]);
  // An output without a real address now comes first, and the recipient must still be the payee.
  const note = { addresses: ['OP_RETURN (hello)'], isAddress: false, value: '0' };
  lies = {
    address: ({ transactions: [first] }: { transactions: { vout: object[] }[] }) => ({
      transactions: [{ ...first, vout: [note, ...first.vout] }],
    }),
  };
  expect((await pageOf(payer.address)).list).toMatchObject([entry]);
});

test('refuses a wrong address on the device, before it asks a server', async () => {
  const service = newService();
  // One changed character breaks the checksum of the first; the second is well formed but belongs
  // to the main network.
  const [spoilt, foreign] = [receiver.replace('w508', 'w509'), 'bc1qar0srrr7xfkvy5l643lydnw9re59gtzzwf5mdq'];
  for (const address of [spoilt, foreign, '../../secrets', '']) {
    expect(await service.isAddress(address)).toBe(false);
    await expect(service.getAddressBalance(address, true)).rejects.toThrow(
      `address:${address} is not address.`,
    );
  }
  expect(asked).toEqual([]);
  expect(await service.isAddress(receiver)).toBe(true);
});

test('has no tokens, no device signature, and refuses a broken private key', async () => {
  const service = newService();
  const { privkey, address } = await wallet(44, []);
  expect(await service.getTokenList({ page: 1, pageSize: 10 })).toMatchObject({
    dataList: [],
    total: 0,
    page: 1,
  });
  expect(await service.getChainAuthInfo(privkey, 'device')).toEqual({
    chainId: 'BITCOIN',
    address,
    signature: '',
  });
  expect([await service.toUnit('1.5'), await service.fromUnit('1')]).toEqual(['150000000', '0.00000001']);
  // The pattern spans the whole message, so the key can't appear in it.
  await expect(service.getAddressByPrivateKey(`${privkey}x`)).rejects.toThrow(/^privateKey input error$/);
});
