/*
 * Tests `Withdrawals` with stubs in place of the operator, storage, navigation and dialogs. The
 * cases cover overlapping withdrawals, a lost response and the checks before an order is sent.
 * Each test builds its own instance, but the mocks below are shared and not reset, so their calls
 * add up and one-time answers must be used up by the test that queues them. The first two imports
 * must stay first, because other modules may need the compiler and `$localize` while they load.
 */
import '@angular/compiler';
import '@angular/localize/init';
import { expect, test, vi } from 'vitest';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { ToastPlugin } from '#shell/device/feedback';
import { StandardDialogs } from '#shell/framework/dialogs';
import { NavController } from '#shell/framework/navigation';
import { PermissionService } from '#shell/services/permission-service';
import { PromiseOut } from '#toolkit/deferred';
import { AddressCheck } from '#wallet/services/address-check';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import { InviteCodes } from '../client/invite-codes';
import { WithdrawService } from '../client/order-services';
import { Withdrawals } from './withdrawals';

const routeTo = vi.fn(async () => true);
/**
 * Has no default answer, so tests that reach it queue one: `false` for a refusal, an object for a
 * granted request.
 */
const requestPassword = vi.fn();
const confirm = vi.fn(async () => true);
const alert = vi.fn();
/** Withdrawals with this operator, on a device whose storage is full. */
function withdrawalsWith(operator: object): Withdrawals {
  // Counting withdrawals fails in each test, so a `true` result also shows that this failure does
  // not undo a withdrawal.
  const fullStore = { getWithdrawTimes: async () => Promise.reject(new Error('QuotaExceededError')) };
  return rootInjector(
    { provide: WithdrawService, useValue: operator },
    { provide: KyvoDataStorageService, useValue: fullStore },
    { provide: NavController, useValue: { routeTo } },
    { provide: StandardDialogs, useValue: { confirm: async () => false, alert } },
    { provide: InviteCodes, useValue: {} },
    { provide: AddressCheck, useValue: { confirm } },
    { provide: PermissionService, useValue: { requestPassword } },
  ).get(Withdrawals);
}
/**
 * A main wallet, for which no password is queued. The cast allows the fields that are not needed
 * here to be left out.
 */
const wallet = { chain: CHAIN_NAME.Ravelin, address: 'b', isMain: true } as SelectWalletItem;
const order = { inviteCode: 'AB', amount: '2', wallet, fromType: FROM_TYPE.INVITE };

test('refuses a second withdrawal while one is running; a failure to count withdrawals does no harm', async () => {
  // Stays open until it is resolved below, which keeps the first withdrawal running.
  const answer = new PromiseOut<boolean>();
  const withdrawals = withdrawalsWith({
    getWithdrawRecords: async () => ({ dataList: [], pageSize: 1 }),
    getWithdrawInfo: async () => ({ withdrawable: '5' }),
    initiateWithdraw: () => answer.promise,
  });
  // Not awaited yet, because it cannot finish before `answer` is resolved.
  const withdrawn = withdrawals.withdraw(order);
  await expect(withdrawals.getWithdrawable('AB')).rejects.toThrow('is not confirmed yet');
  answer.resolve(true);
  expect(await withdrawn).toBe(true);
  expect(routeTo).toHaveBeenCalledWith('history/submitted', expect.objectContaining({ amount: '2' }));
  // The same call that was refused above succeeds, so the finished withdrawal no longer blocks it.
  expect(await withdrawals.getWithdrawable('AB')).toBe('5');
  // Only the next navigation fails. The order has been accepted by then, so the result stays
  // `true` and an alert replaces the page.
  routeTo.mockRejectedValueOnce(new Error('the page could not be loaded'));
  expect(await withdrawals.withdraw(order)).toBe(true);
  expect(alert).toHaveBeenCalledWith({ bodyMessage: 'submitted successfully' });
});

test('reports a withdrawal that was accepted without a response, before another one is possible', async () => {
  // `initiateWithdraw` adds to this array and then throws, as if the operator had accepted the
  // order but its response was lost.
  const dataList: { orderId: string }[] = [];
  let isReachable = true;
  const withdrawals = withdrawalsWith({
    getWithdrawRecords: async () => {
      if (!isReachable) throw new Error('time out');
      return { dataList, pageSize: 1 };
    },
    getWithdrawInfo: async () => ({ withdrawable: '5' }),
    initiateWithdraw: async () => {
      dataList.push({ orderId: 'taken' });
      isReachable = false;
      throw new Error('time out');
    },
  });
  expect(await withdrawals.withdraw(order)).toBe(false);
  // While the records cannot be read, the outcome is unknown, so no amount is given out.
  await expect(withdrawals.getWithdrawable('AB')).rejects.toThrow('time out');
  isReachable = true;
  // The records now contain 'taken', which was not there before the attempt. This is reported
  // once; the next call returns the amount again.
  await expect(withdrawals.getWithdrawable('AB')).rejects.toThrow('was accepted');
  expect(await withdrawals.getWithdrawable('AB')).toBe('5');
});

test('never withdraws to a foreign address, nor to an imported wallet without the main password', async () => {
  const initiateWithdraw = vi.fn(async () => true);
  const getWithdrawRecords = async () => ({ dataList: [] });
  const withdrawals = withdrawalsWith({ getWithdrawRecords, initiateWithdraw });
  const toImported = { ...order, wallet: { ...wallet, isMain: false } };
  requestPassword.mockResolvedValueOnce(false);
  expect(await withdrawals.withdraw(toImported)).toBe(false);
  // Replaces the real toast, so that its text can be checked.
  const tell = vi.spyOn(ToastPlugin, 'show').mockResolvedValue();
  // Overrides the default `true` for one call, so the address counts as foreign.
  confirm.mockResolvedValueOnce(false);
  expect(await withdrawals.withdraw(order)).toBe(false);
  expect(tell).toHaveBeenCalledWith(expect.stringContaining('does not belong to this wallet'));
  // Must come before the successful withdrawal below, which does call the mock. It covers both
  // refusals above.
  expect(initiateWithdraw).not.toHaveBeenCalled();
  requestPassword.mockResolvedValueOnce({});
  expect(await withdrawals.withdraw(toImported)).toBe(true);
  expect(requestPassword).toHaveBeenCalledWith();
});
