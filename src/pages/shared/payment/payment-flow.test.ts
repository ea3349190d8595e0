import '@angular/localize/init';
import { expect, test, vi } from 'vitest';
import { ChainService } from '#chains/chain-service';
import { TRANS_STATUS } from '#chains/chain-contract';
import type { InternalChainService } from '#chains/internal/internal-chain-service';
import { ToastPlugin } from '#shell/device/feedback';
import { StandardDialogs, type ConfirmDialogInput } from '#shell/framework/dialogs';
import { FetchError } from '#shell/framework/fetch-service';
import { FeeError } from '#wallet/client/wallet-fetch-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import { InternalFee } from './payment-fees';
import { PaymentFlow, type SignedTransaction } from './payment-flow';

const timeOut = new FetchError('time out');
const refusal = new FetchError('nonce too low', 400, { success: false });
/** What the chain knows of the payment: whether it waits or is in a block, or nobody answers. */
type Knowledge = 'nothing' | 'waits' | 'inBlock' | 'noAnswer';

/** Sends a payment, with the server's answers in turn; the user wants it sent again as often as that. */
async function deliver(
  answers: readonly (readonly [broadcast: unknown, then: Knowledge])[],
  fee?: InternalFee,
  questions: string[] = [],
  isOrder = false,
) {
  const sent: unknown[] = [];
  const known = () => {
    const [, knowledge] = answers[sent.length - 1]!;
    if (knowledge === 'noAnswer') throw timeOut;
    return knowledge;
  };
  const service = {
    async broadcast(transaction: unknown) {
      sent.push(transaction);
      const [answer] = answers[sent.length - 1]!;
      if (answer instanceof Error) throw answer;
      return answer;
    },
    noteRefusal: async () => undefined,
    hasTransactionInBlockById: async () => known() === 'inBlock',
    getAssetTypePendingTrans: async () =>
      known() === 'waits' ? [{ signature: 'id', status: TRANS_STATUS.BROADCASTED }] : [],
  };
  const confirm = async ({ bodyMessage }: ConfirmDialogInput) => {
    questions.push(bodyMessage!);
    return sent.length < answers.length;
  };
  const payments = rootInjector(
    {
      provide: ChainService,
      useValue: { getChainService: () => service, getChainInfo: () => ({ symbol: 'PWZ' }) },
    },
    { provide: WalletDataStorageService, useValue: {} },
    { provide: StandardDialogs, useValue: { confirm } },
  ).get(PaymentFlow);
  const created = { transaction: 'signed', txId: 'id', fee: '1' };
  const payment: SignedTransaction = { chain: 'Ethereum', senderAddress: 'me', created, fee };
  const hand = isOrder ? () => service.broadcast('signed') : undefined;
  const result = await payments.deliver(payment, hand).catch((error: unknown) => error);
  return { result, sent };
}

test.each([
  ['an accepted payment', [['hash', 'nothing']], true],
  ['a refused one', [[refusal, 'nothing']], refusal],
  ['an answer that was lost', [[timeOut, 'waits']], true],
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
      [refusal, 'inBlock'],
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
  const { result, sent } = await deliver(answers);
  expect(result).toBe(expected);
  expect(sent).toEqual(answers.map(() => 'signed'));
});

test('an order that nobody answered may still be paid, whatever the operator says of its repetition', async () => {
  const first = [timeOut, 'nothing'] as const;
  const repeated = [refusal, 'nothing'] as const;
  expect((await deliver([repeated], undefined, [], true)).result).toBe(refusal);
  const told = vi.spyOn(ToastPlugin, 'show').mockResolvedValue();
  expect((await deliver([first, repeated], undefined, [], true)).result).toBe(false);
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
  const questions: string[] = [];
  const refused = new FeeError(new FetchError('fee', 400, { success: false }), String(minFee));
  const { result } = await deliver([[refused, 'nothing']], fee, questions);
  expect(result).toBeInstanceOf(Error);
  expect(fee.args().fee).toBe(paid);
  expect(questions).toHaveLength(figures.length && 1);
  for (const figure of figures) expect(questions[0]).toContain(figure);
});
