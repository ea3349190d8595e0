/*
 * Drives one in-process operator through its HTTP-style paths and checks how it imitates Ethereum,
 * BNB Smart Chain and Tron. The same tests run for both EVM chains from a table, while Tron has
 * its own helpers, because there the server builds the transaction and the client signs its hash.
 * A test typically reads a balance, signs and broadcasts a transfer, looks at the waiting list,
 * calls `forge` to make a block, and then compares balances and histories to the last unit. The
 * operator and its ledgers are shared by the tests, so senders are fresh random addresses and
 * fixed accounts are compared by difference.
 */
import { secp256k1 } from '@noble/curves/secp256k1.js';
import { hexToBytes } from '@noble/hashes/utils.js';
import { addr, Transaction } from 'micro-eth-signer';
import { describe, expect, test } from 'vitest';
import { TestOperator } from '../testing/test-operator';
import { ACCOUNT_WITH_CODE, outsideAssets } from './outside-assets';
import { transferCall } from './outside-chain';

const operator = new TestOperator();
const { ask } = operator;
/**
 * The arrow function calls the method on `operator`, so `this` stays bound when tests call plain
 * `forge()`.
 */
const forge = () => operator.forge();

/**
 * The answer of `/trans/prep`. `txCount` serves as the next nonce, and `gasPrice` is a decimal
 * string that has to go through `BigInt`. `generalGas` applies to a transfer of the main coin,
 * `contractGas` to a call of a token's contract.
 */
interface Preparation {
  readonly txCount: number;
  readonly gasPrice: string;
  readonly contractGas: number;
  readonly generalGas: number;
}

// `tokens` is a segment of two paths, the one that encodes a token transfer and the one for its
// history. `type` decides in `sign` which fee fields a transaction carries.
describe.each([
  { chain: 'ETH', path: '/wallet/eth', tokens: 'erc20', chainId: 5n, type: 'eip1559' },
  { chain: 'BSC', path: '/wallet/bsc', tokens: 'bep20', chainId: 97n, type: 'legacy' },
] as const)('$chain', ({ chain, path, tokens, chainId, type }) => {
  const [main, token] = outsideAssets[chain];
  // Amounts here are compared as bigint, because balances in the smallest unit can exceed what a
  // number holds exactly.
  const balanceOf = async (address: string) =>
    BigInt((await ask<string>(`${path}/balance?address=${address}`)).result);
  const send = (signTransData: string) => ask<string>(`${path}/trans/send`, { signTransData, detail: {} });

  /** Signs with the library that the wallet uses. */
  const sign = (
    privateKey: string,
    changes: Partial<
      Record<'to' | 'data', string> & Record<'value' | 'nonce' | 'chainId' | 'gasPrice' | 'gasLimit', bigint>
    >,
  ) => {
    // `gasPrice` is taken out of the merged fields because only legacy transactions have a field
    // of that name. Its default of 10 ** 10 matters to the tests below that compute fees without
    // passing a price.
    const { gasPrice = 10n ** 10n, ...fields } = {
      value: 0n,
      nonce: 0n,
      chainId,
      gasLimit: 100_000n,
      data: '',
      to: addr.random().address,
      ...changes,
    };
    // With a priority fee of 0, `maxFeePerGas` plays the part of the legacy price, so one
    // `gasPrice` argument gives comparable fees on both chains.
    const priced =
      type === 'legacy' ? { type, gasPrice } : { type, maxFeePerGas: gasPrice, maxPriorityFeePerGas: 0n };
    return Transaction.prepare({ ...fields, ...priced })
      .signBy(privateKey)
      .toHex();
  };

  test('transfers of coins and tokens wait, then arrive with the next block and cost their fees', async () => {
    const [sender, recipient] = [addr.random(), addr.random().address];
    const gift = await balanceOf(sender.address);
    const question = { from: sender.address, to: recipient, amount: '7', contractAddress: token.contract };
    const { result: prepared } = await ask<Preparation>(`${path}/trans/prep`, question);
    const { result: data } = await ask<string>(`${path}/trans/${tokens}/data`, question);
    const gasPrice = BigInt(prepared.gasPrice);
    const nonce = BigInt(prepared.txCount);
    // The two transfers take consecutive nonces, so both can wait for the same block.
    const raw = sign(sender.privateKey, { to: recipient, value: 5n, nonce, gasPrice });
    const { result: coinHash } = await send(raw);
    // A repeated broadcast of a transaction that still waits succeeds with the same hash and books
    // nothing twice. Once a block has it, the same broadcast is refused, as the next test shows.
    expect(await send(raw)).toMatchObject({ success: true, result: coinHash });
    const { result: tokenHash } = await send(
      sign(sender.privateKey, { to: token.contract, data, nonce: nonce + 1n, gasPrice }),
    );

    const query = { address: sender.address, assetSymbol: '' };
    const { result: waiting } = await ask(`${path}/trans/pending`, query);
    // The latest comes first, so the token transfer precedes the coin transfer that was sent
    // before it.
    expect(waiting).toMatchObject([
      { txHash: tokenHash, state: 2, value: '7', assetSymbol: token.symbol },
      { txHash: coinHash, state: 2, value: '5', assetSymbol: main.symbol, extra: { signTransData: raw } },
    ]);
    expect((await ask(`${path}/trans/query?txHash=${coinHash}`)).result).toBe(null);
    await forge();
    expect((await ask(`${path}/trans/pending`, query)).result).toEqual([]);
    expect((await ask(`${path}/trans/query?txHash=${coinHash}`)).result).toBeTruthy();
    for (const [contractaddress, history, hash, value] of [
      ['', 'normal', coinHash, '5'],
      [token.contract, tokens, tokenHash, '7'],
    ]) {
      const page = { address: recipient, contractaddress, page: 1, offset: 10 };
      const { result } = await ask(`${path}/trans/${history}/history`, page);
      expect(result).toMatchObject({
        status: '1',
        result: [{ hash, value, from: sender.address, to: recipient }],
      });
    }
    // Fees follow the gas used, not the limit of 100,000 that `sign` sets. The 7 token units do
    // not appear in the sum, since they leave a separate balance.
    const fees = BigInt(prepared.generalGas + prepared.contractGas) * gasPrice;
    expect(await balanceOf(sender.address)).toBe(gift - 5n - fees);
    // The recipient's coin balance is asked for only now, after the coins have arrived, and is
    // exactly 5.
    expect(await balanceOf(recipient)).toBe(5n);
    const contracts = [token.contract];
    const { result: held } = await ask(`${path}/account/balance/v2`, { address: recipient, contracts });
    expect(held).toMatchObject([{ symbol: token.symbol, amount: '7', contractAddress: token.contract }]);
  });

  test('refuses what a real node refuses', async () => {
    const { address, privateKey } = addr.random();
    const gift = await balanceOf(address);
    const sent = sign(privateKey, {});
    await send(sent);
    // The block is needed for the first case: the ledger throws "already exist" only for a
    // transaction that has a height.
    await forge();
    // The sender has used nonce 0, so 1 is the only one that fits. The case with nonce 0 has
    // another gas price and thus another hash; otherwise it would end as "already exist". The
    // later cases use nonce 1, so that the nonce is not what stops them. Sending the whole `gift`
    // leaves nothing for the fee, and the token call with 0 units is refused although it needs no
    // token balance.
    const cases: [message: string, raw: string][] = [
      ['already exist', sent],
      ['nonce too low', sign(privateKey, { nonce: 0n, gasPrice: 10n ** 11n })],
      ['nonce too high', sign(privateKey, { nonce: 2n })],
      ['chain id', sign(privateKey, { nonce: 1n, chainId: 1n })],
      ['base fee', sign(privateKey, { nonce: 1n, gasPrice: 1n })],
      ['insufficient funds', sign(privateKey, { nonce: 1n, value: gift })],
      ['reverted', sign(privateKey, { nonce: 1n, to: token.contract, data: '0x1234' })],
      [
        'reverted',
        sign(privateKey, { nonce: 1n, to: token.contract, data: transferCall(address, 0n), value: 1n }),
      ],
      ['no signed transaction', '0x1234'],
    ];
    for (const [message, raw] of cases) {
      const { success, error } = await send(raw);
      expect([success, error?.message]).toEqual([false, expect.stringContaining(message)]);
    }
    // The count is still 1: none of the refused transactions was stored, so none used up a nonce.
    expect(await ask(`${path}/trans/count?address=${address}`)).toMatchObject({ result: 1 });
  });

  test('a transfer with too little gas fails in its block, and costs all its gas', async () => {
    const friend = addr.random().address;
    const failed = { isError: '1', value: '7', to: ACCOUNT_WITH_CODE };
    const failedCall = { isError: '1', value: '0', to: token.contract };
    // Row 2 needs 50,000 gas of its 60,000 and pays only for what it used. Row 3 is one unit short
    // of that, so it pays for all 49,999 and moves nothing. Row 4 fails likewise as a token call,
    // and the normal history then lists it as a call of the contract with value 0.
    for (const [to, asset, gasLimit, gasUsed, arrived, listed] of [
      [friend, main, 21_000n, 21_000n, 7n, { isError: '0' }],
      [ACCOUNT_WITH_CODE, main, 60_000n, 50_000n, 7n, { isError: '0' }],
      [ACCOUNT_WITH_CODE, main, 49_999n, 49_999n, 0n, failed],
      [friend, token, 59_999n, 59_999n, 0n, failedCall],
    ] as const) {
      const { address, privateKey } = addr.random();
      const gift = await balanceOf(address);
      // `ACCOUNT_WITH_CODE` receives transfers in more than one row, so only the difference to
      // this balance tells what arrived.
      const had = operator.balance(chain, to, asset.symbol);
      const { result: prepared } = await ask<Preparation>(`${path}/trans/prep`, { from: address, to });
      const needed = asset === main ? prepared.generalGas : prepared.contractGas;
      // JavaScript compares a bigint with a number by value, so no conversion is needed here.
      expect(gasLimit >= needed).toBe(arrived > 0n);

      const call = asset === main ? { to, value: 7n } : { to: token.contract, data: transferCall(to, 7n) };
      const { result: hash } = await send(sign(privateKey, { ...call, gasLimit }));
      const { result: waiting } = await ask(`${path}/trans/pending`, { address, assetSymbol: asset.symbol });
      // A token transfer that is bound to fail still shows the intended recipient and 7 units
      // while it waits. The ledger stores it under the main asset, but its `awaited` fields
      // override that before the list is filtered by symbol.
      expect(waiting).toMatchObject([{ txHash: hash, to, value: '7' }]);
      await forge();
      const { result: left } = await ask(`${path}/trans/pending`, { address, assetSymbol: asset.symbol });
      // `toMatchObject` also compares the length of arrays, so `[]` demands that nothing is left.
      // A failed transfer stays in this list with state 201.
      expect(left).toMatchObject(arrived ? [] : [{ state: 201, txHash: hash, to, value: '7' }]);
      expect(operator.balance(chain, to, asset.symbol) - had).toBe(arrived);
      // The price is the default of `sign`. For row 2 this gives 50,000 * 10 ** 10 + 7. Token
      // units are left out, as they do not reduce the coin balance.
      const spent = gasUsed * 10n ** 10n + (asset === main ? arrived : 0n);
      expect(gift - (await balanceOf(address))).toBe(spent);
      const page = { address, page: 1, offset: 1 };
      const { result: history } = await ask(`${path}/trans/normal/history`, page);
      expect(history).toMatchObject({ result: [{ hash, ...listed }] });
    }
  });

  test('replaces a waiting payment by one with the same nonce only if that pays a tenth more', async () => {
    const { address, privateKey } = addr.random();
    const second = addr.random().address;
    const gift = await balanceOf(address);
    // Slightly more than half, so that two such payments exceed the balance: with a gift of 100
    // they would be 51 + 51. The replacement can therefore succeed only if the first payment is
    // given back before the second is booked.
    const value = gift / 2n + 1n;
    await send(sign(privateKey, { value }));
    // A tenth more than 10 ** 10 is 11 * 10 ** 9. This price is one unit below that, the next one
    // meets it exactly.
    const slightly = await send(sign(privateKey, { to: second, value, gasPrice: 10_999_999_999n }));
    expect(slightly.error?.message).toContain('underpriced');
    expect(await send(sign(privateKey, { to: second, value, gasPrice: 11n * 10n ** 9n }))).toMatchObject({
      success: true,
    });
    await forge();
    expect(await balanceOf(second)).toBe(value);
    // The margin of 10 ** 15 covers the fee: 21,000 gas at 11 * 10 ** 9 costs 2.31 * 10 ** 14. A
    // second deduction of `value` would go far beyond it.
    expect(await balanceOf(address)).toBeGreaterThan(gift - value - 10n ** 15n);
    // The replaced payment is deleted from the ledger, so the two accepted broadcasts count as
    // one.
    expect(await ask(`${path}/trans/count?address=${address}`)).toMatchObject({ result: 1 });
  });
});

describe('TRON', () => {
  interface Unsigned {
    txID: string;
    raw_data: { expiration: number };
    raw_data_hex: string;
  }
  const [, token] = outsideAssets.TRON;
  // Makes a random key pair in Tron's form: the address is the Ethereum one with the prefix `41`
  // in place of `0x`, in lower case.
  const account = () => {
    const { address, privateKey } = addr.random();
    const sign = ({ txID, ...transaction }: Unsigned) => {
      // `txID` is already a hash, so `prehash: false` keeps the library from hashing it again. The
      // slice removes `0x` from the key.
      const signature = secp256k1.sign(hexToBytes(txID), hexToBytes(privateKey.slice(2)), {
        prehash: false,
        format: 'recovered',
      });
      // The library puts the recovery byte first, while the broadcast takes it last, after r and
      // s.
      const [recovery, ...rs] = signature;
      return { ...transaction, txID, signature: [Buffer.from([...rs, recovery]).toString('hex')] };
    };
    return { address: `41${address.slice(2).toLowerCase()}`, sign };
  };
  const balanceOf = async (address: string) =>
    Number((await ask<string>(`/wallet/tron/balance?address=${address}`)).result);

  // Lets the server build a transfer of 7 token units and returns it unsigned. `fee_limit` caps
  // what the sender pays for energy, in the smallest unit of TRX.
  const callToken = async (owner_address: string, to: string, fee_limit = 10 ** 8) => {
    const { result } = await ask<{ transaction: Unsigned }>('/wallet/tron/trans/contract', {
      owner_address,
      contract_address: token.contract,
      function_selector: 'transfer(address,uint256)',
      input: [
        { type: 'address', value: to },
        { type: 'uint256', value: '7' },
      ],
      fee_limit,
      call_value: 0,
    });
    return result.transaction;
  };

  test('a transfer of TRX creates a new account, one of a token costs energy, and both arrive', async () => {
    const [sender, recipient] = [account(), account()];
    const gift = await balanceOf(sender.address);
    const addresses = { owner_address: sender.address, to_address: recipient.address };
    const isActive = async () =>
      (await ask<{ active: boolean }>(`/wallet/tron/account?address=${recipient.address}`)).result.active;
    expect(await isActive()).toBe(false);
    const { result: coin } = await ask<Unsigned>('/wallet/tron/trans/create', { ...addresses, amount: 5 });
    expect(await ask('/wallet/tron/trans/broadcast', sender.sign(coin))).toMatchObject({
      result: { result: true },
    });
    const call = await callToken(sender.address, recipient.address);
    expect(await ask('/wallet/tron/trans/trc20/broadcast', sender.sign(call))).toMatchObject({
      success: true,
    });
    await forge();
    expect(await isActive()).toBe(true);
    const { result: receipt } = await ask<{ fee: string }>('/wallet/tron/trans/receipt', { txId: call.txID });
    expect(receipt).toMatchObject({ receipt: { energy_usage_total: 130_285, result: 'SUCCESS' } });
    // Besides the 5 units, the coin transfer costs 1,100,000 because its recipient has no account
    // yet. The fee of the token transfer comes from its receipt.
    expect(await balanceOf(sender.address)).toBe(gift - 5 - 1_100_000 - Number(receipt.fee));
    expect(await balanceOf(recipient.address)).toBe(5);
    const history = { address: recipient.address, limit: 1, contract_address: token.contract };
    expect((await ask('/wallet/tron/trans/trc20/history', history)).result).toMatchObject({
      success: true,
      data: [{ txID: call.txID, value: '7', token_symbol: 'USDT', from: sender.address }],
    });
  });

  test('a token transfer costs more energy for a new holder, and fails if the energy is not paid for', async () => {
    const chain = operator.chain('TRON');
    const friend = account().address;
    // One unit makes `friend` a holder of the token before the first row, which lowers the energy
    // that a transfer to it needs.
    await chain.send(friend, { asset: 'USDT', amount: 1n });
    const [SUCCESS, OUT_OF_ENERGY] = ['SUCCESS', 'OUT_OF_ENERGY'];
    // Energy costs 100 units each: 64,285 for a holder makes 6,428,500, and 130,285 for a new one
    // makes 13,028,500. Row 2 lacks a single unit and loses all it has. Row 4 has too little TRX
    // for a new holder. Row 5 has enough, but its limit of 10 ** 7 stops it, so it pays just that
    // limit.
    for (const [trx, to, feeLimit, cost, outcome] of [
      [6_428_500, friend, 10 ** 8, 6_428_500, SUCCESS],
      [6_428_499, friend, 10 ** 8, 6_428_499, OUT_OF_ENERGY],
      [20_000_000, account().address, 10 ** 8, 13_028_500, SUCCESS],
      [11_000_000, account().address, 10 ** 8, 11_000_000, OUT_OF_ENERGY],
      [20_000_000, account().address, 10 ** 7, 10_000_000, OUT_OF_ENERGY],
    ] as const) {
      const sender = account();
      const arrived = outcome === SUCCESS ? 7n : 0n;
      // These amounts arrive without a block, so the payment below can spend them at once. The
      // sender then owns exactly `trx`, which the check of its balance relies on.
      for (const [asset, amount] of Object.entries({ TRX: trx, USDT: 10 }))
        await chain.send(sender.address, { asset, amount: BigInt(amount) });
      const had = operator.balance('TRON', to, 'USDT');
      const pay = async () => {
        const call = await callToken(sender.address, to, feeLimit);
        return ask<{ txid: string }>('/wallet/tron/trans/trc20/broadcast', sender.sign(call));
      };
      const { txid: txID } = (await pay()).result;
      const waiting = { address: sender.address, assetSymbol: 'USDT' };
      const pending = async () => (await ask('/wallet/tron/trans/pending', waiting)).result;
      expect(await pending()).toMatchObject([{ state: 2, to, value: '7' }]);
      await forge();

      expect(await pending()).toMatchObject(arrived ? [] : [{ state: 201, to, value: '7' }]);
      expect(operator.balance('TRON', to, 'USDT') - had).toBe(arrived);
      // A failed transfer gives the tokens back, so the sender has 10 again; after a successful
      // one it has 3.
      expect(operator.balance('TRON', sender.address, 'USDT')).toBe(10n - arrived);
      expect(await balanceOf(sender.address)).toBe(trx - cost);
      // The token's history lists only transfers that arrived.
      const [path, contract_address] = arrived ? ['trc20', token.contract] : ['common'];
      const history = { address: sender.address, limit: 1, contract_address };
      expect((await ask(`/wallet/tron/trans/${path}/history`, history)).result).toMatchObject({
        data: [{ txID, value: String(arrived), ret: [{ contractRet: outcome }] }],
      });
      // The free bandwidth is not enough for a second transfer.
      if (trx === cost) expect((await pay()).error?.message).toContain('resource insufficient');
    }
  });

  test('refuses transfers that the owner did not sign, that have expired, or that move nothing', async () => {
    const [sender, thief] = [account(), account()];
    // The answer is not used. As in the tests above, the balance of a new address is asked for
    // before it pays.
    await balanceOf(sender.address);
    const create = async (amount: number, to_address = thief.address) => {
      const wanted = { owner_address: sender.address, to_address, amount };
      return (await ask<Unsigned>('/wallet/tron/trans/create', wanted)).result;
    };
    const [small, large] = [await create(1), await create(1000)];
    const late = { time: Date.now() + 120_000 };
    // The second case joins the ID and signature of one transfer with the raw data of another, so
    // the ID no longer matches the data. The third is signed correctly, but a clock two minutes
    // ahead puts it past its expiration. The last two carry the owner's valid signature and fail
    // for their content: a negative amount, and a recipient who is the sender.
    for (const [transaction, switches] of [
      [thief.sign(small), {}],
      [{ ...sender.sign(small), raw_data_hex: large.raw_data_hex }, {}],
      [sender.sign(small), late],
      [sender.sign(await create(-5)), {}],
      [sender.sign(await create(5, sender.address)), {}],
    ]) {
      // The switches travel as JSON in a header, so the changed time is sent along with the one
      // request that needs it.
      const headers = { 'operator-switches': JSON.stringify(switches) };
      expect(await ask('/wallet/tron/trans/broadcast', transaction, headers)).toMatchObject({
        success: false,
      });
    }
  });
});
