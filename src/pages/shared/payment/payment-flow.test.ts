import '@angular/localize/init';
import { expect, test } from 'vitest';
import { ChainService } from '#chains/chain-service';
import { TRANS_STATUS } from '#chains/chain-contract';
import { StandardDialogs } from '#shell/framework/dialogs';
import { FetchError } from '#shell/framework/fetch-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import { PaymentFlow, type SignedTransaction } from './payment-flow';

const timeOut = new FetchError('time out');
const refusal = new FetchError('nonce too low', 400, { success: false });
/** What the chain knows of the payment: whether it waits or is in a block, or nobody answers. */
type Knowledge = 'nothing' | 'waits' | 'inBlock' | 'noAnswer';

/** Sends a payment, with the server's answers in turn; the user wants it sent again as often as that. */
async function deliver(answers: readonly (readonly [broadcast: unknown, then: Knowledge])[]) {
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
  const payments = rootInjector(
    { provide: ChainService, useValue: { getChainService: () => service } },
    { provide: WalletDataStorageService, useValue: {} },
    { provide: StandardDialogs, useValue: { confirm: async () => sent.length < answers.length } },
  ).get(PaymentFlow);
  const created = { transaction: 'signed', txId: 'id', fee: '1' };
  const payment: SignedTransaction = { chain: 'Ethereum', senderAddress: 'me', created };
  const result = await payments.deliver(payment).catch((error: unknown) => error);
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
