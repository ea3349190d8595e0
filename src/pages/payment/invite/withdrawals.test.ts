import '@angular/compiler';
import '@angular/localize/init';
import { expect, test, vi } from 'vitest';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { StandardDialogs } from '#shell/framework/dialogs';
import { NavController } from '#shell/framework/navigation';
import { PromiseOut } from '#toolkit/deferred';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import { InviteCodes } from '../client/invite-codes';
import { WithdrawService } from '../client/order-services';
import { Withdrawals } from './withdrawals';

test('while a withdrawal is on its way, nothing more can be withdrawn; a count that cannot be kept does not undo it', async () => {
  const answer = new PromiseOut<boolean>();
  const routeTo = vi.fn();
  const operator = {
    getWithdrawRecords: async () => ({ dataList: [], pageSize: 1 }),
    getWithdrawInfo: async () => ({ withdrawable: '5' }),
    initiateWithdraw: () => answer.promise,
  };
  const fullStore = { getWithdrawTimes: async () => Promise.reject(new Error('QuotaExceededError')) };
  const withdrawals = rootInjector(
    { provide: WithdrawService, useValue: operator },
    { provide: KyvoDataStorageService, useValue: fullStore },
    { provide: NavController, useValue: { routeTo } },
    { provide: StandardDialogs, useValue: {} },
    { provide: InviteCodes, useValue: {} },
  ).get(Withdrawals);

  const wallet = { chain: CHAIN_NAME.Ravelin, address: 'b' } as SelectWalletItem;
  const order = { inviteCode: 'AB', amount: '2', wallet, fromType: FROM_TYPE.INVITE };
  const withdrawn = withdrawals.withdraw(order);
  await expect(withdrawals.getWithdrawable('AB')).rejects.toThrow('has not been confirmed yet');
  answer.resolve(true);
  expect(await withdrawn).toBe(true);
  expect(routeTo).toHaveBeenCalledWith('/history/submitted', expect.objectContaining({ amount: '2' }));
  expect(await withdrawals.getWithdrawable('AB')).toBe('5');
});
