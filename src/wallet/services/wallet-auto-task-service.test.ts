/*
 * Drives the auto task with fake timers against fake chains, and judges it by what those chains
 * were asked and sent. The first test follows one task through its bursts, the change to another
 * wallet and the stop. The second one counts the rounds while the page is hidden.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChainService } from '#chains/chain-service';
import { TRANS_STATUS } from '#chains/chain-contract';
import { rootInjector } from '#wallet/testing/root-injector';
import { WalletAutoTaskService } from './wallet-auto-task-service';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A chain with these transactions, which wait unless they have another status. It refuses the second one it gets. */
function chainWith(pending: object[]) {
  const sent: unknown[] = [];
  const service = {
    config: { forgeInterval: 15 },
    getAssetTypePendingTrans: async () =>
      pending.map((record) => ({ status: TRANS_STATUS.BROADCASTED, ...record })),
    broadcast: async (...args: unknown[]) => {
      sent.push(args);
      // The call is recorded before it fails, so the refused `t1` counts as sent, and `t2` after
      // it shows that a refusal doesn't end the round.
      if (sent.length === 2) throw new Error('refused');
    },
  };
  return { service, sent };
}

test('sends waiting transactions again with each block, four at a time, until the wallet changes', async () => {
  const ravelin = chainWith([
    ...Array.from({ length: 6 }, (_, i) => ({ transaction: `t${i}` })),
    { transaction: 'done', status: TRANS_STATUS.CONFIRM },
  ]);
  const tron = chainWith([
    { type: 0, transaction: { signTransData: 'raw' }, senderId: 'T1', amount: '5', assetSymbol: 'TRX' },
    { type: 1, transaction: 'old' },
  ]);
  const chains = {
    chainConfig_Map: new Map(Object.entries({ Ravelin: ravelin, Tron: tron })),
  };
  const task = rootInjector({ provide: ChainService, useValue: chains }).get(WalletAutoTaskService);

  task.startLarkspireChainAutoBroadcast('Ravelin', 'bA');
  // A repeated start for the same service and address returns early, so the loop that is already
  // waiting goes on undisturbed.
  task.startLarkspireChainAutoBroadcast('Ravelin', 'bA');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(ravelin.sent).toHaveLength(4);
  await vi.advanceTimersByTimeAsync(500);
  expect(ravelin.sent).toEqual([0, 1, 2, 3, 4, 5].map((i) => [`t${i}`]));

  // This replaces the task, so the Ravelin loop finds another one after its sleep and ends. Of
  // Tron's two transactions, the one with type 1 is skipped.
  task.startLarkspireChainAutoBroadcast('Tron', 'T1');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ravelin.sent).toHaveLength(6);
  expect(tron.sent).toEqual([['raw', { from: 'T1', to: '', amount: '5', fee: '', assetSymbol: 'TRX' }]]);
  task.stopLarkspireChainAutoBroadcast();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(tron.sent).toHaveLength(1);
});

test('goes on in the background only while a payment waits', async () => {
  const page = Object.assign(new EventTarget(), { hidden: true });
  vi.stubGlobal('document', page);
  const pending = [{ transaction: 'paid just before' }];
  const { service } = chainWith(pending);
  const questions = vi.spyOn(service, 'getAssetTypePendingTrans');
  const chains = {
    chainConfig_Map: new Map([['Ravelin', { service }]]),
  };
  const task = rootInjector({ provide: ChainService, useValue: chains }).get(WalletAutoTaskService);
  task.startLarkspireChainAutoBroadcast('Ravelin', 'bA');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(questions).toHaveBeenCalledTimes(2);
  // The fake reads this same array at each question. So the third round, at 45 s, finds nothing,
  // and the loop waits until the page is visible.
  pending.length = 0;
  await vi.advanceTimersByTimeAsync(150_000);
  expect(questions).toHaveBeenCalledTimes(3);

  // Each round starts with a sleep of 15 s, so 30 s add two questions: 3 + 2 = 5.
  page.hidden = false;
  page.dispatchEvent(new Event('visibilitychange'));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(questions).toHaveBeenCalledTimes(5);
});
