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

const timeOut = new FetchError('time out');
const refusal = new FetchError('nonce too low', 400, { success: false });
const expired =
  'The payment has expired without being confirmed. Check your transactions before you pay again';
/** What the chain knows of the payment: whether it has arrived or run out, or nobody answers. */
type Knowledge = 'nothing' | 'arrived' | 'over' | 'noAnswer';

interface Circumstances {
  readonly fee?: InternalFee;
  readonly isOrder?: boolean;
  /**
   * Another phone with the same keys has sent this very transaction, another one of the same amount since, or one that
   * this one would replace; or one that has its nonce, and is not listed yet.
   */
  readonly otherPhone?: 'same' | 'another' | 'replacing' | 'unlisted';
  /** The user wants the payment sent again, but not one of the same amount beside it. */
  readonly isCareful?: boolean;
  /** The phone has no room to note anything. */
  readonly isFull?: boolean;
}

/** Sends a payment, with the server's answers in turn; the user wants it sent again as often as that. */
async function deliver(
  answers: readonly (readonly [broadcast: unknown, then: Knowledge])[],
  { fee, isOrder, otherPhone, isCareful, isFull }: Circumstances = {},
) {
  const sent: unknown[] = [];
  const noted: DeliveryState[] = [];
  let notedFirst: readonly DeliveryState[] = [];
  const questions: string[] = [];
  const known = () => {
    const [, knowledge] = answers[sent.length - 1]!;
    if (knowledge === 'noAnswer') throw timeOut;
    return knowledge;
  };
  const service = {
    async broadcast(transaction: unknown) {
      if (!sent.length) notedFirst = [...noted];
      sent.push(transaction);
      const [answer] = answers[sent.length - 1]!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    async noteDelivery(_: SignedTransaction, state: DeliveryState) {
      noted.push(state);
      if (isFull) throw new Error('QuotaExceededError');
    },
    isReplaced: async () => otherPhone === 'replacing' && sent.length > 0,
    isLate: async () => otherPhone === 'unlisted',
    isOver: async () => known() === 'over',
    hasRepetition: async () => otherPhone === 'another',
    hasArrived: async () => (sent.length ? known() === 'arrived' : otherPhone === 'same'),
  };
  const confirm = async ({ bodyMessage }: ConfirmDialogInput) => {
    questions.push(bodyMessage!);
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
  const hand = isOrder ? () => service.broadcast('signed') : undefined;
  const result = await payments.deliver(payment, hand).catch((error: unknown) => error);
  return { result, sent, noted, notedFirst, questions };
}

test.each([
  ['an accepted payment', [['hash', 'nothing']], true],
  ['a refused one', [[refusal, 'nothing']], refusal],
  ['an answer that says no', [[false, 'nothing']], new UserFacingError('The payment was not accepted')],
  ['one that has run out', [[timeOut, 'over']], new UserFacingError(expired)],
  ['one that has run out, says the server, too', [[refusal, 'over']], new UserFacingError(expired)],
  ['an answer that was lost', [[timeOut, 'arrived']], true],
  ['nobody knows, and the user leaves it', [[timeOut, 'noAnswer']], false],
  [
    'nobody knows, then it is accepted',
    [
      [timeOut, 'nothing'],
      ['hash', 'nothing'],
    ],
    true,
  ],
  // The first try was paid: that the second one is refused does not mean that nothing was.
  [
    'the second try is refused since the first was paid',
    [
      [timeOut, 'noAnswer'],
      [refusal, 'arrived'],
    ],
    true,
  ],
  [
    'a refusal that nobody can explain',
    [
      [timeOut, 'noAnswer'],
      [refusal, 'noAnswer'],
    ],
    false,
  ],
] as const)('%s', async (_, answers, expected) => {
  const { result, sent, noted, notedFirst } = await deliver(answers);
  expect(result).toEqual(expected);
  expect(sent).toEqual(answers.map(() => 'signed'));
  // The chain's service has to know, also when the app is closed meanwhile: the next payment must not be made beside one
  // that nobody took.
  const end = expected instanceof Error ? ['refused'] : expected ? ['taken'] : [];
  expect(noted).toEqual(['unknown', ...end]);
  expect(notedFirst).toEqual(['unknown']);
  expect((await deliver(answers, { isFull: true })).result).toEqual(expected);
});

test('that a repetition is refused is no answer to the first try, unless the payment has run out', async () => {
  const noted = async (then: Knowledge) => {
    const { result, noted } = await deliver([
      [timeOut, 'nothing'],
      [refusal, then],
    ]);
    expect(result).toBeInstanceOf(Error);
    return noted;
  };
  expect(await noted('nothing')).toEqual(['unknown']);
  expect(await noted('over')).toEqual(['unknown', 'refused']);
});

test('two phones with the same keys pay once when one payment was meant', async () => {
  const same = await deliver([], { otherPhone: 'same' });
  expect(same).toMatchObject({
    result: new UserFacingError('Data has been updated, please resubmit'),
    sent: [],
  });
  const silence = [timeOut, 'nothing'] as const;
  const another = await deliver([silence, silence], { otherPhone: 'another' });
  expect(another.questions[1]).toContain('you pay twice');
  const careful = await deliver([silence, silence], { otherPhone: 'another', isCareful: true });
  expect(careful).toMatchObject({ result: false, sent: ['signed'] });
  const replacing = await deliver([silence, silence], { otherPhone: 'replacing' });
  expect(replacing).toMatchObject({ result: same.result, sent: ['signed'], noted: ['unknown', 'replaced'] });
  const atOnce = await deliver([[refusal, 'nothing']], { otherPhone: 'replacing' });
  expect(atOnce.result).toEqual(same.result);
  const unlisted = await deliver([[refusal, 'nothing']], { otherPhone: 'unlisted' });
  expect(unlisted).toMatchObject({ result: same.result, noted: ['unknown', 'refused'] });
});

/** Signs a prepared payment, after an earlier one of which the service says this. The user says yes, or no. */
async function sign(
  { args = {}, detail = {}, fee = { family: 'internal' } }: { [Part in keyof PreparedPayment]?: object },
  earlier?: EarlierPayment,
  answer = true,
) {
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
  const known = { fee: '10', mainBalance: '10', ...detail };
  const prepared = { args, detail: known, fee } as unknown as PreparedPayment;
  const password = { status: PAYSECRET_CHECK_RESULT.OLD_SUCCESS, paysecret: 'old' };
  const signed = await payments.sign(prepared, password);
  const questions = confirm.mock.calls.map(([{ bodyMessage }]) => bodyMessage);
  return { signed, questions, times: createTransaction.mock.calls.length };
}

test('a signed payment says to whom it goes, so that it can be remembered', async () => {
  const { signed } = await sign({ args: { sendAddress: 'me', receiveAddress: 'Bob' } });
  expect(signed?.note).toMatchObject({ from: 'me', to: 'Bob' });
});

test('a pay password of the earlier form signs in that form', async () => {
  const { signed, questions } = await sign({});
  expect(signed?.created.transaction).toEqual({ paySecret: 'old', usePaySecretV1: true });
  expect(questions).toEqual([]);
});

test.each([
  ['speeds', '10', []],
  ['speeds', '11', ['You would pay 11']],
  ['tron', '10', []],
  ['tron', '11', [expect.stringContaining('there is less TRX')]],
])('on a chain with the fees "%s", a fee of %s is asked about: %j', async (family, cost, expected) => {
  const warningOf = (units: bigint) => `You would pay ${units}`;
  const fee = { family, isOutrageous: (units: bigint) => units > 10n, warningOf };
  const accepted = await sign({ fee, detail: { fee: cost } });
  expect(accepted).toMatchObject({ signed: {}, questions: expected });
  const declined = await sign({ fee, detail: { fee: cost } }, undefined, false);
  expect(!declined.signed).toBe(expected.length > 0);
});

test.each<[EarlierPayment, object, question: string]>([
  ['open', {}, 'Your previous payment to this address was not confirmed, but may have gone through. Ask'],
  ['open', { fromType: FROM_TYPE.MINT }, 'Check your order history'],
  ['openElsewhere', {}, 'Ask its receiver, or check your order history'],
  ['arrived', {}, 'has gone through after all'],
])('after an earlier payment that is "%s", the user decides: %o', async (earlier, args, question) => {
  // The first signature may have run out meanwhile.
  const paid = await sign({ args }, earlier);
  expect(paid).toMatchObject({ signed: {}, questions: [expect.stringContaining(question)], times: 2 });
  expect((await sign({ args }, earlier, false)).signed).toBeUndefined();
});

test('an order that nobody answered may still be paid, whatever the operator says of its repetition', async () => {
  const first = [timeOut, 'nothing'] as const;
  const repeated = [refusal, 'nothing'] as const;
  expect((await deliver([repeated], { isOrder: true })).result).toBe(refusal);
  expect((await deliver([['hash', 'nothing']], { isOrder: true })).noted).toEqual(['unknown', 'ordered']);
  const told = vi.spyOn(ToastPlugin, 'show').mockResolvedValue();
  expect((await deliver([first, repeated], { isOrder: true })).result).toBe(false);
  expect(told).toHaveBeenCalledWith('nonce too low');
});

test.each([
  ['a little more is paid at the next try', 6000, [], '7200'],
  ['a fortune is asked about, and not paid', 75_000_000_000, ['900 PWZ', '0.00005 PWZ'], '5000'],
])('a refusal that asks for a higher fee: %s', async (_, minFee, figures, paid) => {
  const service = {
    config: { symbol: 'PWZ', decimals: 8 },
    getTransferTransactionMinFee: async () => '5000',
  };
  const draw = { factor: 0n, limit: 0, replacement: 0, offset: 0 };
  const fee = new InternalFee(service as unknown as InternalChainService, draw);
  await fee.settle({ isToken: false });
  const refused = new FeeError(new FetchError('fee', 400, { success: false }), String(minFee));
  const { result, questions } = await deliver([[refused, 'nothing']], { fee });
  expect(result).toBeInstanceOf(Error);
  expect(fee.args().fee).toBe(paid);
  expect(questions).toHaveLength(figures.length && 1);
  for (const figure of figures) expect(questions[0]).toContain(figure);
});

const contractAddress = `0x${'Ab'.repeat(20)}`;

/** Payments from an address that has a coin, and 20 of a token in units of this many decimals. */
function payerOnBinance(decimals: number, known: object = {}) {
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

test('an order pays a listed token with the decimals that its owner knows, whatever the server says now', async () => {
  const payments = payerOnBinance(9);
  const fee = payments.feeOf('Binance', 'me', TRANSFER_FEES);
  const order = { contractAddress: contractAddress.toLowerCase(), decimals: 9 };
  const prepared = payments.prepare({ ...payment, assetType: 'BTC', amount: '0.1', fee, order });
  await expect(prepared).rejects.toThrow('decimals of BTC have changed');
});

test('all of a token costs the gas of exactly that transfer; when it has risen, the form shows the new fee', async () => {
  const gasPrice = 5_000_000_000n;
  let gasLimit = 240_000n;
  const prepareTransfer = vi.fn(async () => ({ gasLimit, gasPrice }));
  const risen = new UserFacingError('The network fee has risen');
  const createTransaction = async () => Promise.reject(risen);
  const payments = payerOnBinance(8, { prepareTransfer, createTransaction });
  const fee = payments.feeOf('Binance', 'me', TRANSFER_FEES) as SpeedFee;
  const prepared = await payments.prepare({ ...payment, assetType: 'WBTC', amount: ALL, fee });
  expect(prepareTransfer.mock.calls).toMatchObject([[{ amount: '2000000000', contractAddress }]]);
  expect(prepared.args.fee).toBe(String((gasLimit * gasPrice * 3n) / 2n));
  // A token's contract uses up ten times as much as a transfer of coins.
  expect(fee.isOutrageous(210_000n * gasPrice * 100n)).toBe(false);
  gasLimit = 300_000n;
  await expect(payments.sign(prepared)).rejects.toBe(risen);
  await vi.waitFor(() => expect(fee.units()).toBe((gasLimit * gasPrice * 3n) / 2n));
});
