/*
 * Runs whole orders against one test operator with its own chains, from the signed payment to the
 * payout, and compares balances before and after. Most tests create a customer, note the balances,
 * sign a payment with prepare, send it, and let the operator work with pass, then read the order
 * back through records. The operator, its pools, prices and settings are shared by the tests, so a
 * test that changes a price or a setting puts it back for the ones after it. Customers are told
 * apart by the name they are created with, which keeps their orders and balances separate.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { id, Wallet } from 'ethers';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { SwapType, type PaymentOrderRecord } from '#chains/vocabulary/payment-types';
import type { OperatorChain } from '../chains/chain';
import { fromEvm } from '../chains/tron-transactions';
import { Refusal } from '../routes';
import { customer, type Paid } from '../testing/customer';
import { TestOperator } from '../testing/test-operator';

const operator = new TestOperator();
const { ask } = operator;
const chainOf = (name: string) => operator.chain(name);
let before: Record<string, bigint>;

/**
 * The supply of each asset on the outside chains. Internal chains are left out, because their blocks are paid for with
 * new coins.
 */
const totals = () =>
  Object.fromEntries(
    operator.chains
      .filter(({ entities }) => !entities)
      .flatMap(({ name, ledger, coins }) =>
        coins.map(({ symbol, asset }) => [`${name} ${symbol}`, ledger.total(asset)]),
      ),
  );
// The totals are read before the first test, and void keeps the hook from returning them.
beforeAll(() => void (before = totals()));
// Runs once after the last test, so a net gain or loss of coins on an outside chain in any of them
// fails here. Payments, payouts and fees may only move coins between holders.
afterAll(() => expect(totals()).toEqual(before));

interface Received {
  readonly chain: string;
  readonly coin: string;
  readonly amount: bigint;
}

interface Case {
  readonly kind: 'recharge' | 'redemption' | 'swap';
  readonly swapType?: SwapType;
  readonly from: Omit<Paid, 'to'>;
  readonly to: Received;
  /** A second amount that the order pays, such as the gift of a mint. */
  readonly gift?: Received;
}

/**
 * Amounts are in base units. A mint of 100 USDT with 6 decimals gives 100 ZUSK with 8. A
 * redemption gives the amount times 0.98, less a fee of 1: 100 ZUSK become 97 USDT, and 20 ZUSK
 * become 18.6 USDC, which has 18 decimals on BSC. Later tests pick cases by position or by the
 * first match, so a new case belongs at the end.
 */
const cases: readonly Case[] = [
  {
    kind: 'recharge',
    from: { chain: 'TRON', coin: 'USDT', amount: 100_000_000n },
    to: { chain: 'RAVELIN', coin: 'ZUSK', amount: 10_000_000_000n },
    gift: { chain: 'RAVELIN', coin: 'RVLN', amount: 5_010_000_000n },
  },
  {
    kind: 'recharge',
    from: { chain: 'ETH', coin: 'USDC', amount: 12_345_678n },
    to: { chain: 'VIRELLE', coin: 'ZUSK', amount: 1_234_567_800n },
  },
  {
    kind: 'recharge',
    from: { chain: 'BSC', coin: 'USDT', amount: 20n * 10n ** 18n },
    to: { chain: 'PELLOR', coin: 'ZUSK', amount: 2_000_000_000n },
  },
  {
    kind: 'redemption',
    from: { chain: 'RAVELIN', coin: 'ZUSK', amount: 10_000_000_000n },
    to: { chain: 'TRON', coin: 'USDT', amount: 97_000_000n },
  },
  {
    kind: 'redemption',
    from: { chain: 'PELLOR', coin: 'ZUSK', amount: 2_000_000_000n },
    to: { chain: 'BSC', coin: 'USDC', amount: 186n * 10n ** 17n },
  },
  {
    kind: 'swap',
    swapType: SwapType.TIME_LIMITED_SWAP,
    from: { chain: 'BSC', coin: 'BNB', amount: 10n ** 17n },
    to: { chain: 'RAVELIN', coin: 'RVLN', amount: 300_000_000_000n },
  },
  {
    kind: 'swap',
    swapType: SwapType.NORMAL_SWAP,
    from: { chain: 'VIRELLE', coin: 'ZUSK', amount: 10_000_000_000n },
    to: { chain: 'CLQCHAIN', coin: 'CLQTEST', amount: 99_000_000_000n },
  },
  {
    kind: 'swap',
    swapType: SwapType.NORMAL_SWAP,
    from: { chain: 'PELLOR', coin: 'PWZ', amount: 10_000_000_000n },
    to: { chain: 'ORVANEV2', coin: 'OVT', amount: 990_000_000n },
  },
];

/** A time at which the limited swap is open. */
const morning = { 'operator-switches': JSON.stringify({ time: '2026-12-31T10:00:00+08:00' }) };

type Customer = Awaited<ReturnType<typeof customer>>;

/** Returns a function that returns how much the payer has received since this call. */
function gainOf(payer: Customer, { to, gift = to }: Case): () => bigint[] {
  // Without a gift, the same coin is read twice. The result then has two equal entries, as
  // wholeGain has, so one comparison serves both sorts of case. The second case, for example,
  // gives 1_234_567_800n twice.
  const held = () => [to, gift].map(({ chain, coin }) => operator.balance(chain, payer.address(chain), coin));
  // Read at once, not when the returned function is called, so gainOf has to be called before the
  // order can pay out.
  const had = held();
  return () => held().map((amount, i) => amount - had[i]);
}
const wholeGain = ({ to, gift = to }: Case) => [to.amount, gift.amount];

/** Signs an order's payment. Each call of the returned function sends the same order. */
async function prepare(payer: Customer, order: Case, headers: Record<string, string> = morning) {
  const { kind, from, to, swapType } = order;
  // The receiver is written into the signed payment and also sent beside it as toTrInfo, so the
  // two agree here. The test of refusals makes them differ.
  const remark = { chainName: to.chain, address: payer.address(to.chain), assetType: to.coin };
  const { treasury, ledger } = chainOf(from.chain);
  const fromTrJson = await payer.pay({ ...from, to: treasury, remark }, ledger.lastBlock.height);
  const body = { fromTrJson, toTrInfo: remark, swapType, Ticket: 'ticket', Randstr: 'text' };
  // The body is built once, so repeated calls carry the same signed payment and must lead to one
  // order. The headers given to prepare come last and replace the default ones: a test that passes
  // its own switches also loses the morning time unless it sets a time itself.
  return () => ask(`/payment/${kind}`, body, { ...payer.headers, ...headers });
}

/**
 * The names under which each kind of order expects the paying chain and address in its query.
 */
const walletKeys = {
  recharge: ['walletChain', 'walletAddress'],
  redemption: ['internalChain', 'internalAddress'],
  swap: ['fromChain', 'fromAddress'],
};
/**
 * Finds orders by the address that paid, so it returns all orders of this kind that the customer
 * paid for on that chain, up to ten.
 */
const records = async (payer: Customer, { kind, from }: Case) => {
  const wallet = walletKeys[kind];
  const query = new URLSearchParams({
    [wallet[0]]: from.chain,
    [wallet[1]]: payer.address(from.chain),
    page: '1',
    pageSize: '10',
  });
  const path = `/payment/${kind}/records?${query}`;
  const { result } = await ask<{ dataList: PaymentOrderRecord[] }>(path, undefined, payer.headers);
  return result.dataList;
};

/**
 * Some receipts state the fee itself, others only the gas. A gasUsed of 21_000 at a gasPrice of
 * 1_000_000_000 gives 21_000_000_000_000n. A stated fee of zero is kept, because only a missing
 * one falls back to the gas.
 */
const feeOf = ({ fromTxInfo }: PaymentOrderRecord) => {
  const { fee, gasUsed = 0, gasPrice = 0 } = fromTxInfo!.feeInfo!;
  return BigInt(fee ?? BigInt(gasUsed) * BigInt(gasPrice));
};

test.each(cases)('$kind: takes $from.coin on $from.chain once, and pays out once', async (order) => {
  const payer = await customer(ask, `${order.kind} ${order.from.chain}`);
  const { from, to } = order;
  const paid = () => operator.balance(from.chain, payer.address(from.chain), from.coin);
  const [had, gain] = [paid(), gainOf(payer, order)];
  const send = await prepare(payer, order);

  // The same order arrives twice at the same moment. Both senders are told that it succeeded, yet
  // the next line finds a single record.
  for (const answer of await Promise.all([send(), send()])) expect(answer).toMatchObject({ success: true });
  // The pairs of codes follow the order: 1 and 2 while the payment waits for its block, 2 and 3
  // while the payout does, 3 and 4 when it is done.
  expect(await records(payer, order)).toMatchObject([{ state: 1, orderState: 2 }]);
  // The restarts fall between the steps, once before the payment is in a block and once before the
  // payout is, so the order has to continue from what was stored.
  await operator.restart();
  expect(await send()).toMatchObject({ success: true });
  await operator.pass();
  expect(await records(payer, order)).toMatchObject([{ state: 2, orderState: 3 }]);
  await operator.restart();
  // The order is sent again while the operator is at work on it, and once more after it is done.
  // None of this may start a second payout.
  await Promise.all([send(), operator.pass()]);
  await operator.pass();
  await send();
  await operator.pass();

  const [record, ...others] = await records(payer, order);
  expect(others).toEqual([]);
  expect(record).toMatchObject({ state: 3, orderState: 4, fromTxInfo: { amount: String(from.amount) } });
  const { result: detail } = await ask<PaymentOrderRecord>(
    `/payment/${order.kind}/recordDetail?orderId=${record.orderId}`,
    undefined,
    payer.headers,
  );
  // Recharges list their payouts in an array, with the bought coin first and the gift after it.
  // Other kinds have a single toTxInfo.
  const { amount, txHash } = detail.toTxInfo ?? detail.toTxInfoArray![0];
  expect(amount).toBe(String(to.amount));
  expect(chainOf(to.chain).receiptOf(txHash!)).toMatchObject({ isInBlock: true });
  // The first coin of a chain is the one that pays its fees. Whoever pays in BNB on BSC loses the
  // amount and the fee from the same balance, while a payment in USDT on TRON leaves the USDT
  // balance short of the amount alone.
  const fee = from.coin === chainOf(from.chain).coins[0].symbol ? feeOf(detail) : 0n;
  expect([had - paid(), gain()]).toEqual([from.amount + fee, wholeGain(order)]);
});

test('a retry repeats a failed payout, and further retries pay nothing', async () => {
  const payer = await customer(ask, 'patient');
  const [order] = cases;
  const gain = gainOf(payer, order);
  const trouble = { 'operator-switches': JSON.stringify({ order: 'payoutFails' }) };
  expect(await (await prepare(payer, order, trouble))()).toMatchObject({ success: true });
  // The first pass brings the payment into a block, and the second meets the failing payout.
  await operator.pass(2);
  const [{ orderId, state, orderState }] = await records(payer, order);
  // State 4 with 301 marks a failed payout, as opposed to 201 for a failed payment. Neither the
  // coin nor the gift has arrived.
  expect([state, orderState, gain()]).toEqual([4, 301, [0n, 0n]]);

  const retry = (by: Customer) =>
    ask('/payment/recharge/retryInteranlOnChain', { orderId }, by.headers as Record<string, string>);
  // Only the customer who owns the order may retry it, so knowing its id is not enough.
  expect(await retry(await customer(ask, 'stranger'))).toMatchObject({ error: { code: 10203 } });
  expect(await retry(payer)).toMatchObject({ success: true });
  // The first retry has already taken the order out of its failed state, so a second one is
  // refused even before the payout is in a block. After the payout, a retry is refused as well.
  expect(await retry(payer)).toMatchObject({ success: false });
  await operator.pass(2);
  expect(await records(payer, order)).toMatchObject([{ state: 3 }]);
  expect(gain()).toEqual(wholeGain(order));
  expect(await retry(payer)).toMatchObject({ success: false });

  // A payout from an almost empty treasury fails in the same way, and can be repeated.
  const usdt = { chain: 'TRON', asset: 'USDT' };
  // Leaves 5 base units of USDT in the treasury, far below the 97_000_000 that the redemption has
  // to pay out.
  await ask('/desk/pool', { ...usdt, amount: '5' });
  const back = cases[3];
  await (
    await prepare(payer, back)
  )();
  await operator.pass(2);
  const [failed] = await records(payer, back);
  expect(failed).toMatchObject({ state: 4, orderFailReason: expect.stringContaining('not enough') });
  // Fills the pool again before the retry, which would otherwise fail for the same reason. Later
  // tests need the USDT too.
  await ask('/desk/pool', { ...usdt, amount: String(10n ** 14n) });
  await ask('/payment/redemption/retryExternalOnChain', { orderId: failed.orderId }, payer.headers);
  await operator.pass(2);
  expect(await records(payer, back)).toMatchObject([{ state: 3 }]);
});

test('after a lost answer, a chain gets the same signed transactions again, never new ones', async () => {
  const payer = await customer(ask, 'unlucky');
  const [order] = cases;
  const gain = gainOf(payer, order);
  const errors = vi.spyOn(console, 'error').mockReturnValue();
  // The payment arrives at once, the payout much later.
  let arrive!: () => unknown;
  for (const name of ['TRON', 'RAVELIN']) {
    // The cast only removes readonly, so that broadcast can be replaced on the chain object that
    // the operator itself uses.
    const chain = chainOf(name) as { -readonly [Key in keyof OperatorChain]: OperatorChain[Key] };
    const { broadcast } = chain;
    chain.broadcast = async (...args) => {
      // The real method is put back before the error is thrown, so just one broadcast on each
      // chain loses its answer and the operator's next attempt gets through.
      chain.broadcast = broadcast;
      // Both chains share this variable. The payout is sent after the payment, so in the end it
      // holds the payout, which has not reached its chain yet.
      arrive = () => broadcast(...args);
      if (name === 'TRON') await arrive();
      throw new Error('The line is broken');
    };
  }
  const send = await prepare(payer, order);
  expect(await send()).toMatchObject({ success: true });
  await send();
  await operator.pass(4);
  expect(await records(payer, order)).toMatchObject([{ state: 3 }]);
  // The delayed payout arrives after the order is done. Because the operator repeated the same
  // signed transaction, the chain can tell that it is a duplicate. A newly signed one would have
  // paid the customer twice.
  await Promise.resolve(arrive()).catch(() => {}); // the chain may refuse a transaction that it already has
  await operator.pass();
  expect(gain()).toEqual(wholeGain(order));
  // One error for each chain, from its one lost answer.
  expect(errors).toHaveBeenCalledTimes(2);
  errors.mockRestore();
});

test('refusals after lost answers lose no order, and a payment or payout that still arrives counts once', async () => {
  const payer = await customer(ask, 'very unlucky');
  const [order] = cases;
  const gain = gainOf(payer, order);
  const errors = vi.spyOn(console, 'error').mockReturnValue();
  /** Loses the answer to the next transaction, and refuses others. The returned function lets the first one arrive. */
  const breakDown = (name: string, refusals: number) => {
    const chain = chainOf(name);
    const broken = vi.spyOn(chain, 'broadcast').mockRejectedValueOnce(new Error('The line is broken'));
    // Queued behind the lost answer: with two refusals, the first call fails with a broken line,
    // the next two with a Refusal, and later calls reach the real chain.
    while (refusals--) broken.mockRejectedValueOnce(new Refusal('Not now'));
    return async () => {
      // The arguments are taken before the spy is removed, because restoring it can clear the
      // recorded calls. The broadcast below then goes to the real chain.
      const [first] = broken.mock.calls;
      broken.mockRestore();
      await chain.broadcast(...first);
    };
  };
  const letPaymentArrive = breakDown('TRON', 1);
  expect(await (await prepare(payer, order))()).toMatchObject({ success: true });
  await operator.pass();
  // The refusal makes the payment look failed, although the chain could still receive the first
  // transaction. When it does arrive, the order has to go on from this state.
  expect(await records(payer, order)).toMatchObject([{ state: 4, orderState: 201 }]);
  await letPaymentArrive();

  // Has to be set up before the next passes, since the payout is first tried in them.
  const letPayoutArrive = breakDown('RAVELIN', 2);
  await operator.pass(3);
  const [{ orderId, orderState }] = await records(payer, order);
  expect(orderState).toBe(301);
  // The first payout reaches the chain before the retry asks for it again. The retry must end with
  // that payout counted, not with a second one, which the comparison of gains would show as a
  // double amount.
  await letPayoutArrive();
  await ask('/payment/recharge/retryInteranlOnChain', { orderId }, payer.headers);
  await operator.pass(2);
  expect(await records(payer, order)).toMatchObject([{ state: 3 }]);
  expect(gain()).toEqual(wholeGain(order));
  errors.mockRestore();
});

test('a failed order is carried out if its payment still comes into a block', async () => {
  const payer = await customer(ask, 'late');
  const order = cases.find(({ kind }) => kind === 'redemption')!;
  const gain = gainOf(payer, order);
  const chain = chainOf(order.from.chain);
  // Only watches the calls, which still reach the chain. It is a way to get hold of the signed
  // payment in the form in which the operator reads it.
  const read = vi.spyOn(chain, 'readTransfer');
  const trouble = { 'operator-switches': JSON.stringify({ order: 'paymentFails' }) };
  expect(await (await prepare(payer, order, trouble))()).toMatchObject({ success: true });
  await operator.pass();
  expect(await records(payer, order)).toMatchObject([{ state: 4, orderState: 201 }]);
  // Has to be read before the other customer's orders, because they pay on the same chain and
  // would replace the last call.
  const [payment] = read.mock.lastCall!;
  // More failed orders than one run checks.
  const other = await customer(ask, 'busy');
  // Makes 101 orders, from 10_000_000_000n to 10_000_000_100n. The amounts differ so that each is
  // a payment of its own and not a repeat of an earlier one.
  for (let amount = order.from.amount; amount < order.from.amount + 101n; amount++)
    await (
      await prepare(other, { ...order, from: { ...order.from, amount } }, trouble)
    )();
  // Goes straight to the chain, not through an order route, so the operator can only learn of the
  // payment by checking its failed orders again.
  await chain.broadcast(payment, Date.now());
  read.mockRestore();
  await operator.pass(3);
  expect(await records(payer, order)).toMatchObject([{ state: 3 }]);
  expect(gain()).toEqual(wholeGain(order));
});

test('an order waits while no block can take its payment, and leaves the pools unchanged meanwhile', async () => {
  const payer = await customer(ask, 'waiting');
  const order = cases.find(({ swapType }) => swapType === SwapType.NORMAL_SWAP)!;
  const pools = async () => (await ask('/desk/market')).result;
  const untouched = await pools();
  await (
    await prepare(payer, order)
  )();
  const used = await pools();
  // The pools change as soon as the order is taken, before its payment is in a block.
  expect(used).not.toEqual(untouched);

  const chain = chainOf(order.from.chain) as { -readonly [Key in keyof OperatorChain]: OperatorChain[Key] };
  const { receiptOf } = chain;
  // Keeps the real receipt but says that the payment cannot be made at present. The order must
  // then give its change to the pools back without failing.
  chain.receiptOf = (id) => ({ ...receiptOf(id)!, isPossible: false });
  await operator.advanceOrders();
  expect(await pools()).toEqual(untouched);
  chain.receiptOf = receiptOf;
  await operator.pass(2);
  expect(await records(payer, order)).toMatchObject([{ state: 3 }]);
  // Once the payment is possible again, the same change is made a second time, so the pools end
  // exactly where they were after the order was taken.
  expect(await pools()).toEqual(used);
});

test('an order fails once its payment has expired, and its change to the pools is undone', async () => {
  const payer = await customer(ask, 'late at night');
  const order = cases.find(({ swapType }) => swapType === SwapType.NORMAL_SWAP)!;
  const chain = chainOf(order.from.chain);
  const pools = async () => (await ask('/desk/market')).result;
  const untouched = await pools();
  // Keeps this customer's payment out of the blocks until the set is cleared.
  chain.ledger.heldBack.add(payer.address(chain.name));
  await (
    await prepare(payer, order)
  )();
  const [{ fromTxInfo }] = await records(payer, order);
  // Passes until the chain no longer has a receipt for the payment, which is how it shows that the
  // payment has expired. The hash was read beforehand, while the order was still waiting.
  while (chain.receiptOf(fromTxInfo!.txHash!)) await operator.pass();
  chain.ledger.heldBack.clear();
  const failed = { state: 4, orderFailReason: 'The chain has not made the payment' };
  const [{ orderId }] = await records(payer, order);
  // A retry could only send the same expired transaction, so the customer is told to place a new
  // order, and the order stays failed.
  expect(await ask('/payment/swap/retryFromTxOnChain', { orderId }, payer.headers)).toMatchObject({
    error: { message: 'This payment can no longer be made. Please place a new order' },
  });
  expect(await records(payer, order)).toMatchObject([failed]);
  expect(await pools()).toEqual(untouched);
});

test('an order fails if its payment fails in a block', async () => {
  const [order] = cases;
  // An address that already has a token gets no TRX from the faucet, and cannot pay for the transfer.
  const usdt = { asset: order.from.coin, amount: order.from.amount };
  // Must come before the customer is created, since that is when the faucet is asked. The key is
  // the hash of the name, which gives the same address that the customer called poor gets.
  await chainOf('TRON').send(fromEvm(new Wallet(id('poor')).address), usdt);
  const payer = await customer(ask, 'poor');
  const gain = gainOf(payer, order);
  // The order is accepted, because the lack of TRX only shows when the payment is carried out in a
  // block.
  expect(await (await prepare(payer, order))()).toMatchObject({ success: true });
  await operator.pass(3);
  const orderFailReason = 'The chain has not made the payment';
  expect(await records(payer, order)).toMatchObject([{ state: 4, orderState: 201, orderFailReason }]);
  expect(gain()).toEqual([0n, 0n]);
});

test('refuses an order with a wrong payer, receiver, coin or amount, and moves nothing', async () => {
  const payer = await customer(ask, 'careless');
  const stranger = await customer(ask, 'thief');
  const [mint, , , redeem] = cases;
  const holdings = () =>
    operator.chains.map(({ name, ledger }) =>
      ledger.holdings(payer.address(name)).map(({ amount }) => amount),
    );
  const had = holdings();
  const toTrInfo = { chainName: 'RAVELIN', address: payer.address('RAVELIN') };
  const good = { ...mint.from, to: chainOf('TRON').treasury };
  const remark = { chainName: 'TRON', address: payer.address('TRON'), assetType: 'USDT' };
  const redeemed = { ...redeem.from, to: chainOf('RAVELIN').treasury, remark };
  // Each row changes one thing in an otherwise good order and names a part of the expected
  // message. 9_999_999n is one unit below the minimum of 10 USDT. 900_000_000_000n is 9000 ZUSK,
  // within the maximum of 10000, so the order gets past the limits and fails for want of funds.
  // The address with 41 in place of 0x has the form of a TRON address but is not the treasury.
  const wrong: [message: string, kind: string, paid: Paid, by?: Customer, target?: object][] = [
    [
      'does not belong to the operator',
      'recharge',
      { ...good, to: payer.address('ETH').replace('0x', '41') },
    ],
    ['address is not auth', 'recharge', good, stranger],
    ['outside the limits', 'recharge', { ...good, amount: 9_999_999n }],
    ['invaild address', 'recharge', good, payer, { chainName: 'RAVELIN', address: 'nowhere' }],
    ['not taken for a mint', 'recharge', { ...good, chain: 'ETH', coin: 'ETH', to: chainOf('ETH').treasury }],
    ['not redeemed', 'redemption', { ...redeemed, coin: 'RVLN' }],
    ['PARAMETER ERROR, chainName', 'redemption', { ...redeemed, remark: undefined }],
    ['DOGE is not paid out', 'redemption', { ...redeemed, remark: { ...remark, assetType: 'DOGE' } }],
    ['Asset not enough', 'redemption', { ...redeemed, amount: 900_000_000_000n }],
    ['for another receiver', 'swap', redeemed, payer, { ...remark, address: stranger.address('TRON') }],
    ['USDT on TRON is swapped at certain hours only', 'swap', redeemed, payer, remark],
  ];
  for (const [message, kind, paid, by = payer, target = toTrInfo] of wrong) {
    const fromTrJson = await payer.pay(paid, chainOf(paid.chain).ledger.lastBlock.height);
    const body = { fromTrJson, toTrInfo: target, swapType: SwapType.NORMAL_SWAP };
    const { error } = await ask(`/payment/${kind}`, body, by.headers);
    expect(error?.message).toContain(message);
  }
  // An order that was kept in spite of its refusal would move coins in this pass.
  await operator.pass();
  expect(holdings()).toEqual(had);
  expect([await records(payer, mint), await records(payer, redeem)]).toEqual([[], []]);

  // One payment must not pay for two orders.
  const paid = await payer.pay(good);
  // Sends the same signed payment with a receiver of choice. A changed receiver makes it a
  // different order, not a repeat, so it is refused instead of being answered with success.
  const orderFor = (toTrInfo: object) =>
    ask('/payment/recharge', { fromTrJson: paid, toTrInfo }, payer.headers);
  expect(await orderFor(toTrInfo)).toMatchObject({ success: true });
  expect(await orderFor({ ...toTrInfo, address: stranger.address('RAVELIN') })).toMatchObject({
    error: { message: 'This payment belongs to another order' },
  });

  // The ratio changes after the payment was signed.
  const late = await prepare(payer, redeem);
  // The settings record the time of their change. The pause makes that time more than a second
  // later than the signing, so the order of the two is clear.
  await sleep(1100);
  await ask('/desk/payments', { redemptionRatio: '0.5' });
  expect(await late()).toMatchObject({ error: { message: 'Data has been updated, please resubmit' } });
  // Puts the default ratio back for the shared operator.
  await ask('/desk/payments', { redemptionRatio: '0.98' });
});

test('accepts exactly the lowest and the highest amount that the payer was told', async () => {
  const payer = await customer(ask, 'exact');
  const limited = cases.find(({ swapType }) => swapType === SwapType.TIME_LIMITED_SWAP)!;
  const headers = { ...payer.headers, ...morning };
  await ask('/desk/market', { coin: 'BNB', price: '597.77' });
  // Asking for the price fixes a quote for this customer, on which both bounds below depend.
  await ask('/payment/swap/limitedSwapPrice', undefined, headers);
  for (const bound of ['min', 'max']) {
    const path = `/payment/swap/range?inviteCode=${payer.code}&assetType=BNB&chainName=BSC`;
    const { result } = await ask<Record<string, string>>(path, undefined, headers);
    const left = BigInt(result['eachAddSwapPerDay']) - BigInt(result['alreadySwapValue']);
    // The range has 8 decimals and BNB on BSC has 18, hence the factor of 10^10. The second round
    // reads the range again, so the highest amount is what the first swap has left of the day's
    // limit.
    const amount = (bound === 'min' ? BigInt(result['min']) : left) * 10n ** 10n;
    const send = await prepare(payer, { ...limited, from: { ...limited.from, amount } });
    expect(await send()).toMatchObject({ success: true });
    // Other people's swaps change the market's price, but not the price that was quoted to this payer.
    await ask('/desk/market', { coin: 'BNB', price: '600' });
  }
});

test('a swap uses the price that was quoted to its payer, or is refused with the reason', async () => {
  const payer = await customer(ask, 'trader');
  const [limited, , normal] = cases.filter(({ kind }) => kind === 'swap');
  const at = (time: string) => ({ 'operator-switches': JSON.stringify({ time }) });
  const prices = (path: string) => ask<object>(`/payment/swap/${path}`, undefined, payer.headers);
  // Adds amounts of two different coins. The sum has no meaning as a value and serves only to show
  // that neither balance has changed.
  const holdings = () =>
    operator.balance('BSC', payer.address('BSC'), 'BNB') +
    operator.balance('PELLOR', payer.address('PELLOR'), 'PWZ');
  const had = holdings();
  const refused = async (order: Case, message: string, headers?: Record<string, string>) => {
    const { error } = await (await prepare(payer, order, headers))();
    expect(error?.message).toContain(message);
  };

  // Fetches a quote, after which the market moves away from it. The old price is set again below
  // so that the next refusals have their own reason.
  await prices('normalSwapPrice');
  await ask('/desk/market', { coin: 'PWZ', price: '0.04' });
  await refused(normal, 'The price has changed');
  await ask('/desk/market', { coin: 'PWZ', price: '0.05' });
  await prices('limitedSwapPrice');
  await ask('/desk/market', { coin: 'BNB', price: '500' });
  await refused(limited, 'Data has been updated');
  await ask('/desk/market', { coin: 'BNB', price: '600' });

  // The swap is closed one second before nine and at one o'clock sharp, so the end of the period
  // is not part of it.
  await refused(limited, 'has not begun', at('2026-12-31T08:59:59+08:00'));
  await refused(limited, 'has not begun', at('2026-12-31T13:00:00+08:00'));
  // At a price of 600 the day's limit is 1.66666666 BNB, so 2 BNB exceed it. The 6 BNB in the next
  // line exceed it too but are refused for the customer's holdings, which shows that these are
  // checked first.
  await refused({ ...limited, from: { ...limited.from, amount: 2n * 10n ** 18n } }, "today's limit");
  await refused({ ...limited, from: { ...limited.from, amount: 6n * 10n ** 18n } }, 'has to hold');
  await refused({ ...limited, from: normal.from }, 'not taken');
  await refused({ ...normal, from: limited.from }, 'certain hours only');
  await refused({ ...normal, to: { ...normal.to, coin: 'PWZ', chain: 'PELLOR' } }, 'for itself');
  const pools = async () => (await ask('/desk/market')).result;
  const untouched = await pools();
  await refused({ ...normal, from: { ...normal.from, amount: 200_000_000_000n } }, 'Asset not enough');
  // The refusal comes without a trace in the pools, even though a swap that is accepted changes
  // them at once.
  expect(await pools()).toEqual(untouched);
  await operator.pass();
  expect(holdings()).toBe(had);

  // A swap counts for its day's limit only while its payment has not failed.
  const rangeAt = async (headers: Record<string, string>) => {
    const path = `/payment/swap/range?inviteCode=${payer.code}&assetType=BNB&chainName=BSC`;
    const { result } = await ask<Record<string, string>>(path, undefined, { ...payer.headers, ...headers });
    return Number(result['eachAddSwapPerDay']) - Number(result['alreadySwapValue']);
  };
  const failing = {
    'operator-switches': JSON.stringify({ time: '2026-12-31T10:00:00+08:00', order: 'paymentFails' }),
  };
  expect(await (await prepare(payer, limited, failing))()).toMatchObject({ success: true });
  // The failed swap of 0.1 BNB takes nothing from the limit, so all of it is left.
  expect(await rangeAt(morning)).toBe(166_666_666);
  const [{ orderId }] = await records(payer, limited);
  expect(await ask('/payment/swap/retryFromTxOnChain', { orderId }, payer.headers)).toMatchObject({
    success: true,
  });
  // After the retry the swap counts: 10^17 base units are 10_000_000 with 8 decimals, and
  // 166_666_666 less that is 156_666_666. The next day starts with the whole limit again.
  expect([await rangeAt(morning), await rangeAt(at('2027-01-01T10:00:00+08:00'))]).toEqual([
    156_666_666, 166_666_666,
  ]);
});
