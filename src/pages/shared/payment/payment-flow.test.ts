/*
 * Runs `PaymentFlow` against fake chain services to pin down what happens to a payment from its
 * preparation to its delivery. The helper `deliver` sends a signed transaction along a script of
 * server responses, `sign` signs a prepared payment, and `payerOnBinance` supplies a balance for
 * `prepare`. The main concern is money that may have moved unnoticed: a lost response must be told
 * apart from a refusal, and nothing may be paid twice without the user's consent. The fakes
 * therefore record what was sent, noted and asked, and the tests compare these lists in order.
 */
import '@angular/localize/init';
import { BehaviorSubject } from 'rxjs';
import { expect, test, vi } from 'vitest';
import { ChainService } from '#chains/chain-service';
import {
  FROM_TYPE,
  PAYSECRET_CHECK_RESULT,
  type CreateTransactionArgs,
  type DeliveryState,
  type EarlierPayment,
} from '#chains/chain-contract';
import type { InternalChainService } from '#chains/internal/internal-chain-service';
import { ToastPlugin } from '#shell/device/feedback';
import { NetworkPlugin } from '#shell/device/network';
import { StandardDialogs, type ConfirmDialogInput } from '#shell/framework/dialogs';
import { FetchError } from '#shell/framework/fetch-service';
import { UserFacingError } from '#toolkit/user-facing-error';
import { FeeError } from '#wallet/client/wallet-fetch-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import { InternalFee, TRANSFER_FEES, type SpeedFee } from './payment-fees';
import { ALL, PaymentFlow, type PreparedPayment, type SignedTransaction } from './payment-flow';

/**
 * Without a status or body, this error leaves open whether the payment went through. The next one
 * carries the server's explicit refusal, which settles a first try but not a repeated one.
 */
const timeOut = new FetchError('time out');
const refusal = new FetchError('nonce too low', 400, { success: false });
const expired =
  'The payment has expired without being confirmed. Check your transactions before you pay again';
/**
 * The chain's answer about the payment: it knows nothing, has it, or the payment has expired. Or there is no answer.
 */
type Knowledge = 'nothing' | 'arrived' | 'over' | 'noAnswer';

/**
 * By default, an ordinary transfer is sent from a single phone with working storage, and the user
 * agrees to each new try for which `answers` still has a response.
 */
interface Circumstances {
  readonly fee?: InternalFee;
  readonly isOrder?: boolean;
  /**
   * Another phone with the same keys has sent:
   * - same: this very transaction,
   * - another: a new one of the same amount to the same receiver,
   * - replacing: one with the same nonce, which this one would replace,
   * - unlisted: one with the same nonce, which the server does not list yet.
   */
  readonly otherPhone?: 'same' | 'another' | 'replacing' | 'unlisted';
  /** The user wants to send the payment again, but not to pay the same amount twice. */
  readonly isCareful?: boolean;
  /** The phone's storage is full. */
  readonly isFull?: boolean;
}

/** Sends a payment. `answers` has the server's response to each try; the user sends again until none is left. */
async function deliver(
  answers: readonly (readonly [broadcast: unknown, then: Knowledge])[],
  { fee, isOrder, otherPhone, isCareful, isFull }: Circumstances = {},
) {
  // The length of `sent` drives the whole script: it selects the current response, and it tells
  // the fakes below whether anything has been sent yet.
  const sent: unknown[] = [];
  const noted: DeliveryState[] = [];
  let notedFirst: readonly DeliveryState[] = [];
  const questions: string[] = [];
  // What the chain knows belongs to the latest try. This may only be called after a broadcast,
  // because there is no entry for zero tries.
  const known = () => {
    const [, knowledge] = answers[sent.length - 1]!;
    if (knowledge === 'noAnswer') throw timeOut;
    return knowledge;
  };
  const service = {
    async broadcast(transaction: unknown) {
      // Copies the notes at the moment of the first broadcast, because `noted` itself keeps
      // growing. This is how a test can prove that the record came before the sending.
      if (!sent.length) notedFirst = [...noted];
      sent.push(transaction);
      const [answer] = answers[sent.length - 1]!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    async noteDelivery(_: SignedTransaction, state: DeliveryState) {
      // Noted before the error is thrown, so the attempt is visible even if the storage is full.
      noted.push(state);
      if (isFull) throw new Error('QuotaExceededError');
    },
    // The rival shows up only after the first broadcast. Otherwise the flow could stop before it
    // sends anything, and the case of a second try would not be reached.
    hasRival: async () => otherPhone === 'replacing' && sent.length > 0,
    isLate: async () => otherPhone === 'unlisted',
    isOver: async () => known() === 'over',
    hasRepetition: async () => otherPhone === 'another',
    // Before the first broadcast, only the same transaction from another phone can have arrived,
    // and `known` must not be asked.
    hasArrived: async () => (sent.length ? known() === 'arrived' : otherPhone === 'same'),
  };
  const confirm = async ({ bodyMessage }: ConfirmDialogInput) => {
    questions.push(bodyMessage!);
    // Agrees as long as a response is left, so two entries allow for two tries and the question
    // after the last one is declined. A careful user also declines as soon as a question mentions
    // paying twice.
    return sent.length < answers.length && !(isCareful && bodyMessage!.includes('pay twice'));
  };
  const payments = rootInjector(
    {
      provide: ChainService,
      useValue: {
        getChainService: () => service,
        getChainInfo: () => ({ symbol: 'PWZ' }),
      },
    },
    { provide: WalletDataStorageService, useValue: {} },
    { provide: StandardDialogs, useValue: { confirm } },
  ).get(PaymentFlow);
  const created = { transaction: 'signed', txId: 'id', fee: '1' };
  const payment: SignedTransaction = { chain: 'Pellor', senderAddress: 'me', created, fee };
  // An order goes out through its own callback. It ends in the same fake broadcast, so the script
  // and `sent` work alike for both kinds.
  const sendOrder = isOrder ? () => service.broadcast('signed') : undefined;
  // Turns a rejection into a value, so that each outcome can be compared in one way: true for a
  // payment that went through, false for an unknown result, an error for a failure.
  const result = await payments.deliver(payment, sendOrder).catch((error: unknown) => error);
  return { result, sent, noted, notedFirst, questions };
}

// Each entry pairs the response to a broadcast with what the chain knows afterwards. After a lost
// response, "arrived" makes the result true and "over" makes it an error, while "nothing" and
// "noAnswer" leave it open and lead to the question whether to try again.
test.each([
  ['an accepted payment', [['hash', 'nothing']], true],
  ['a refused payment', [[refusal, 'nothing']], refusal],
  ['a response of "false"', [[false, 'nothing']], new UserFacingError('The payment was not accepted')],
  ['an expired payment', [[timeOut, 'over']], new UserFacingError(expired)],
  ['an expired payment that the server refuses', [[refusal, 'over']], new UserFacingError(expired)],
  ['a payment that arrived, although the response was lost', [[timeOut, 'arrived']], true],
  ['an unknown result, and the user does not try again', [[timeOut, 'noAnswer']], false],
  [
    'an unknown result, then a second try that is accepted',
    [
      [timeOut, 'nothing'],
      ['hash', 'nothing'],
    ],
    true,
  ],
  // A refused second try does not mean that the first one failed.
  [
    'a second try that is refused because the first one was paid',
    [
      [timeOut, 'noAnswer'],
      [refusal, 'arrived'],
    ],
    true,
  ],
  [
    'a refused second try while the chain does not respond',
    [
      [timeOut, 'noAnswer'],
      [refusal, 'noAnswer'],
    ],
    false,
  ],
] as const)('%s', async (_, answers, expected) => {
  const { result, sent, noted, notedFirst } = await deliver(answers);
  expect(result).toEqual(expected);
  // Each try sends the identical signed transaction. A newly signed one could be paid in addition
  // to the first.
  expect(sent).toEqual(answers.map(() => 'signed'));
  // The payment must be recorded before it is sent, because the app may be closed at any moment. The next payment must
  // not silently repeat one that may have gone through.
  const end = expected instanceof Error ? ['refused'] : expected ? ['taken'] : [];
  expect(noted).toEqual(['unknown', ...end]);
  expect(notedFirst).toEqual(['unknown']);
  // Full storage must not change the outcome: a note that can't be written neither stops the
  // payment nor hides its result.
  expect((await deliver(answers, { isFull: true })).result).toEqual(expected);
});

test.each([false, true])(
  'a refused second try says nothing about the first, unless the payment has expired (order: %s)',
  async (isOrder) => {
    const told = vi.spyOn(ToastPlugin, 'show').mockResolvedValue();
    const second = (then: Knowledge) =>
      deliver(
        [
          [timeOut, 'nothing'],
          [refusal, then],
        ],
        { isOrder },
      );
    // The note stays at "unknown", because the first try may still be paid. The user nevertheless
    // learns the reason for the refusal from a toast.
    expect(await second('nothing')).toMatchObject({ result: false, noted: ['unknown'] });
    expect(told).toHaveBeenCalledWith('nonce too low');
    const over = { result: new UserFacingError(expired), noted: ['unknown', 'refused'] };
    // Once the payment has expired, neither try can succeed any more, so the result is final and
    // the note may change to "refused".
    expect(await second('over')).toMatchObject(over);
  },
);

test('two phones with the same keys pay twice only if the user confirms it', async () => {
  // Needs no responses: the transaction is found on the chain before the first broadcast, so
  // nothing is sent.
  const same = await deliver([], { otherPhone: 'same' });
  expect(same).toMatchObject({
    result: new UserFacingError('Data has been updated, please resubmit'),
    sent: [],
  });
  const silence = [timeOut, 'nothing'] as const;
  // The first question asks whether to try again. Only then does the other phone's payment lead to
  // the second question, which warns of paying twice; the careful user below stops there, after
  // one broadcast.
  const another = await deliver([silence, silence], { otherPhone: 'another' });
  expect(another.questions[1]).toContain('you pay twice');
  const careful = await deliver([silence, silence], { otherPhone: 'another', isCareful: true });
  expect(careful).toMatchObject({ result: false, sent: ['signed'] });
  // A second try could displace the other phone's payment with the same nonce. The flow gives up
  // after one broadcast and notes its own payment as "replaced".
  const replacing = await deliver([silence, silence], { otherPhone: 'replacing' });
  expect(replacing).toMatchObject({ result: same.result, sent: ['signed'], noted: ['unknown', 'replaced'] });
  const atOnce = await deliver([[refusal, 'nothing']], { otherPhone: 'replacing' });
  expect(atOnce.result).toEqual(same.result);
  // The server lists no rival, yet the nonce is used up. The user gets the same advice to
  // resubmit, but the note says "refused" because no replacing payment is known.
  const unlisted = await deliver([[refusal, 'nothing']], { otherPhone: 'unlisted' });
  expect(unlisted).toMatchObject({ result: same.result, noted: ['unknown', 'refused'] });
});

/** Signs a prepared payment. `earlier` is what the service reports about an earlier one, `answer` the user's choice. */
async function sign(
  { args = {}, detail = {}, fee = { family: 'internal' } }: { [Part in keyof PreparedPayment]?: object },
  earlier?: EarlierPayment,
  answer = true,
) {
  // Returns its arguments as the transaction, so that tests can read what the flow passed on for
  // signing. The signed fee is "11" in each case; the questions about fees depend on the fee in
  // `detail`.
  const createTransaction = vi.fn(async (transaction: CreateTransactionArgs) => {
    return { transaction, txId: 'id', fee: '11' };
  });
  const service = { createTransaction, earlierPayment: async () => earlier };
  const confirm = vi.fn(async (_: ConfirmDialogInput) => answer);
  const payments = rootInjector(
    { provide: ChainService, useValue: { getChainService: () => service } },
    { provide: WalletDataStorageService, useValue: {} },
    { provide: StandardDialogs, useValue: { confirm } },
  ).get(PaymentFlow);
  // By default the balance covers the fee exactly, so no question comes up unless a test raises
  // the fee.
  const known = { fee: '10', mainBalance: '10', ...detail };
  const prepared = { args, detail: known, fee } as PreparedPayment;
  const password = { status: PAYSECRET_CHECK_RESULT.OLD_SUCCESS, paysecret: 'old' };
  const signed = await payments.sign(prepared, password);
  const questions = confirm.mock.calls.map(([{ bodyMessage }]) => bodyMessage);
  return { signed, questions, times: createTransaction.mock.calls.length };
}

test('a signed payment names its sender and receiver, so that it can be recorded', async () => {
  const { signed } = await sign({ args: { sendAddress: 'me', receiveAddress: 'Bob' } });
  expect(signed?.note).toMatchObject({ from: 'me', to: 'Bob' });
});

test('a pay password that was registered in the earlier form signs in that form', async () => {
  const { signed, questions } = await sign({});
  expect(signed?.created.transaction).toEqual({ paySecret: 'old', usePaySecretV1: true });
  expect(questions).toEqual([]);
});

// A fee of 10 is at the threshold and equals the balance, so neither family asks. At 11, "speeds"
// warns of an outrageous fee, while "tron" warns that the balance of 10 is too low. Both are
// questions and not errors: the user may go on, and declining yields no signature.
test.each([
  ['speeds', '10', []],
  ['speeds', '11', ['You would pay 11']],
  ['tron', '10', []],
  ['tron', '11', [expect.stringContaining('there is less TRX')]],
])('with fees of the kind "%s", a fee of %s leads to the questions %j', async (family, cost, expected) => {
  const warningOf = (units: bigint) => `You would pay ${units}`;
  const fee = { family, isOutrageous: (units: bigint) => units > 10n, warningOf };
  const accepted = await sign({ fee, detail: { fee: cost } });
  expect(accepted).toMatchObject({ signed: {}, questions: expected });
  const declined = await sign({ fee, detail: { fee: cost } }, undefined, false);
  expect(!declined.signed).toBe(expected.length > 0);
});

// The advice depends on where the earlier payment can be looked up: with the receiver, in the
// order history, or both. Even one that has arrived after all leads to a question, since the user
// may not want to pay again.
test.each<[EarlierPayment, object, question: string]>([
  ['open', {}, 'Your previous payment to this address was not confirmed, but may have gone through. Ask'],
  ['open', { fromType: FROM_TYPE.MINT }, 'Check your order history'],
  ['openElsewhere', {}, 'Ask its receiver, or check your order history'],
  ['arrived', {}, 'has gone through after all'],
])('after an earlier payment that is "%s", the user decides: %o', async (earlier, args, question) => {
  // The payment is signed twice, because the first signature may have expired while the user decided.
  const paid = await sign({ args }, earlier);
  expect(paid).toMatchObject({ signed: {}, questions: [expect.stringContaining(question)], times: 2 });
  expect((await sign({ args }, earlier, false)).signed).toBeUndefined();
});

// A refusal of the first try is passed on as the very same error. An accepted order is noted as
// "ordered" where a transfer would be "taken".
test('an order fails if the operator refuses it at once, and is recorded as an order if not', async () => {
  expect((await deliver([[refusal, 'nothing']], { isOrder: true })).result).toBe(refusal);
  expect((await deliver([['hash', 'nothing']], { isOrder: true })).noted).toEqual(['unknown', 'ordered']);
});

// The flow adds a fifth to the demanded fee: 6000 becomes 7200. A demand of 75,000,000,000 becomes
// 90,000,000,000, which is 900 PWZ at 8 decimals and far above a hundred times the suggested 5000.
// That needs consent, which `deliver` declines here because no response is left, so the fee stays
// at 5000.
test.each([
  ['the next try pays a little more', 6000, [], '7200'],
  ['a very high fee is only paid if the user agrees', 75_000_000_000, ['900 PWZ', '0.00005 PWZ'], '5000'],
])('a refusal that asks for a higher fee: %s', async (_, minFee, figures, paid) => {
  const service = {
    config: { symbol: 'PWZ', decimals: 8 },
    getTransferTransactionMinFee: async () => '5000',
  };
  // With zeros throughout, the draw yields 0 and the minimum takes its place, so the suggestion is
  // exactly 5000 without mocking `Math.random`.
  const draw = { factor: 0n, limit: 0, replacement: 0, offset: 0 };
  const fee = new InternalFee(service as InternalChainService, draw);
  await fee.settle({ isToken: false });
  const refused = new FeeError(new FetchError('fee', 400, { success: false }), String(minFee));
  const { result, questions } = await deliver([[refused, 'nothing']], { fee });
  expect(result).toBeInstanceOf(Error);
  expect(fee.args().fee).toBe(paid);
  expect(questions).toHaveLength(figures.length && 1);
  for (const figure of figures) expect(questions[0]).toContain(figure);
});

const contractAddress = `0x${'Ab'.repeat(20)}`;

/** A `PaymentFlow` for an address that has 1 BNB, and 20 of a token with this many decimals. */
function payerOnBinance(decimals: number, known: object = {}) {
  // `known` comes last in this object, so a test can replace single methods, such as `isDeadEnd`,
  // and keep the rest.
  const service = {
    config: { symbol: 'BNB', decimals: 18 },
    isDeadEnd: async () => false,
    getAddressBalance: async () => String(10n ** 18n),
    getBalanceV2: async () => [{ amount: String(20n * 10n ** BigInt(decimals)), decimals }],
    ...known,
  };
  const assets = [{ assetType: 'WBTC', decimals: 8, contractAddress }];
  const readAddress = async () => ({ address: 'me', assets });
  vi.spyOn(NetworkPlugin, 'getOnlineStatus$').mockReturnValue(new BehaviorSubject(true));
  return rootInjector(
    {
      provide: ChainService,
      useValue: {
        getChainService: () => service,
        getChainInfo: () => ({ service, ...service.config }),
        getChainBalanceSubject: () => new BehaviorSubject({}),
      },
    },
    {
      provide: WalletDataStorageService,
      useValue: { getPublicAddressInfo: readAddress, getChainAddressInfo: readAddress },
    },
  ).get(PaymentFlow);
}
const payment = { chain: 'Binance', addressKey: 'Binance-me', receiveAddress: 'Bob' } as const;

test('refuses an order in a token whose decimals differ from those in the wallet', async () => {
  const payments = payerOnBinance(9);
  const fee = payments.feeOf('Binance', 'me', TRANSFER_FEES);
  // The wallet stores this contract as WBTC, in mixed case and with 8 decimals, while the order
  // calls it BTC and writes it in lower case. The refusal shows that the contract identifies the
  // token, regardless of its case and name. The chain also reports 9 decimals, so only the
  // wallet's entry disagrees.
  const order = { contractAddress: contractAddress.toLowerCase(), decimals: 9 };
  const prepared = payments.prepare({ ...payment, assetType: 'BTC', amount: '0.1', fee, order });
  await expect(prepared).rejects.toThrow('decimals of BTC have changed');
});

test("refuses to pay with a known token's contract that is stored under another token's name", async () => {
  const isDeadEnd = async (address: string) => address === contractAddress;
  // Wallet and chain agree on 8 decimals here, so the contract alone causes the refusal.
  const payments = payerOnBinance(8, { isDeadEnd });
  const fee = payments.feeOf('Binance', 'me', TRANSFER_FEES);
  const prepared = payments.prepare({ ...payment, assetType: 'WBTC', amount: '3', fee });
  await expect(prepared).rejects.toThrow('The contract stored for WBTC belongs to another token');
});

test('estimates the gas for exactly the payment of "all" of a token, and shows the new fee if it rises', async () => {
  const gasPrice = 5_000_000_000n;
  // Read anew at each call of `prepareTransfer`, so the assignment further down makes the next
  // estimate higher.
  let gasLimit = 240_000n;
  const prepareTransfer = vi.fn(async () => ({ gasLimit, gasPrice }));
  const risen = new UserFacingError('The network fee has risen');
  const createTransaction = async () => Promise.reject(risen);
  const payments = payerOnBinance(8, { prepareTransfer, createTransaction });
  const fee = payments.feeOf('Binance', 'me', TRANSFER_FEES) as SpeedFee;
  const prepared = await payments.prepare({ ...payment, assetType: 'WBTC', amount: ALL, fee });
  // "All" has become the full balance, 20 tokens at 8 decimals, before the gas is estimated, and
  // one estimate is enough. Nothing is deducted for the fee, which is paid in BNB.
  expect(prepareTransfer.mock.calls).toMatchObject([[{ amount: '2000000000', contractAddress }]]);
  expect(prepared.args.fee).toBe(String((gasLimit * gasPrice * 3n) / 2n));
  // A usual token transfer needs ten times as much gas as one of coins.
  expect(fee.isOutrageous(210_000n * gasPrice * 100n)).toBe(false);
  gasLimit = 300_000n;
  await expect(payments.sign(prepared)).rejects.toBe(risen);
  // The refusal reaches the caller without waiting for the new estimate, so the test polls until
  // the fee has grown from 240,000 to 300,000 gas, at one and a half times the gas price.
  await vi.waitFor(() => expect(fee.units()).toBe((gasLimit * gasPrice * 3n) / 2n));
});
