/*
 * Runs `OrderPlacement.place` against stub services and checks how far an order gets. `placeOrder`
 * builds the stubs, starts one order and hands back its unsettled promise with the spies, so a
 * test settles `placed` first and then looks at what was called. The shared `steps` list records
 * the calls in order. It also drives the scenarios: leaving the form and a change of terms are
 * both tied to a step in it.
 */
import '@angular/compiler';
import '@angular/localize/init';
import { expect, test, vi } from 'vitest';
import { ChainService } from '#chains/chain-service';
import { PaymentFlow } from '#pages/shared/payment/payment-flow';
import { sleep } from '#toolkit/deferred';
import { Overlays } from '#ui-kit/overlays/overlays';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import type { DetailListRow } from '../details/order-detail-rows';
import type { OrderDraft } from './order-draft';
import type { OrderKind } from './order-kind';
import { OrderPlacement } from './order-placement';

type Step = 'prepare' | 'confirm' | 'sign' | 'deliver';

/**
 * Places an order whose payment is confirmed and accepted.
 * @param ends the step during which the user leaves the form, or the operator's terms change
 */
function placeOrder(
  receiver: object,
  isCustomAssets = false,
  ends: { readonly left?: Step; readonly changed?: Step } = {},
) {
  const steps: Step[] = [];
  const form = { isDestroyed: false };
  const take = (step: Step) => {
    steps.push(step);
    // The flag stays true once set, so later steps cannot bring the form back. It flips inside the
    // stub call, so `place` sees it as soon as that call resolves.
    form.isDestroyed ||= ends.left === step;
  };
  const prepare = vi.fn(async () => {
    take('prepare');
    return { detail: {} };
  });
  const openUnlocked = async () => {
    take('confirm');
    return { answer: { passwords: ['secret'] } };
  };
  const listToken = vi.fn();
  const holdings = { decimals: 8 };
  const payments = {
    prepare,
    async sign() {
      take('sign');
      return { created: {}, note: { amount: '700', fee: '5' } };
    },
    // The callback that `place` passes in is never called here, so `kind.place` is not needed and
    // an empty object can serve as the order kind.
    async deliver() {
      take('deliver');
      return true;
    },
    getHoldings: async () => holdings,
  };
  // `isAddress` accepts everything, so the payer's asset needs no deposit address. Only a receiver
  // with the address 'own' passes the address check.
  const placement = rootInjector(
    { provide: ChainService, useValue: { getChainService: () => ({ isAddress: async () => true }) } },
    { provide: PaymentFlow, useValue: payments },
    { provide: Overlays, useValue: { openUnlocked } },
    { provide: WalletService, useValue: { listToken } },
    {
      provide: WalletDataStorageService,
      useValue: { getPublicAddressInfo: async () => ({ isCustomAssets }) },
    },
    {
      provide: AddressCheck,
      useValue: { confirm: async ({ address }: { address: string }) => address === 'own' },
    },
  ).get(OrderPlacement);
  const wallet = { address: 'own', chain: 'Tron' };
  const payer = { wallet, asset: {}, symbol: 'TRX', holdings: () => holdings };
  const draft = { payer, receiver, received: [] } as unknown as OrderDraft;
  const checkTerms = async () => {
    // With `changed: 'sign'`, the first check passes because `steps` holds only 'prepare' and
    // 'confirm'; the second one, after signing, throws before `deliver`. Without `changed`,
    // nothing matches and the terms hold.
    if (steps.includes(ends.changed!)) throw new Error('The terms have changed');
  };
  return { placed: placement.place({} as OrderKind, draft, form, checkTerms), prepare, listToken, steps };
}

test('refuses to pay for an order whose payout would go to a foreign address', async () => {
  const { placed, prepare } = placeOrder({ wallet: { address: 'foreign' } });
  await expect(placed).rejects.toThrow('does not belong to this wallet');
  expect(prepare).not.toHaveBeenCalled();
});

// Each row lists the steps that still run. Leaving during 'sign' does not stop the delivery,
// because `place` no longer looks at the form once signing has begun.
test.each<[ends: { left?: Step; changed?: Step }, steps: Step[]]>([
  [{ left: 'prepare' }, ['prepare']],
  [{ left: 'confirm' }, ['prepare', 'confirm']],
  [{ changed: 'confirm' }, ['prepare', 'confirm']],
  // While the payment is signed, the user may have to decide whether to pay twice, perhaps on the next page.
  [{ changed: 'sign' }, ['prepare', 'confirm', 'sign']],
  [{ left: 'sign' }, ['prepare', 'confirm', 'sign', 'deliver']],
])(
  'pays only if the terms stay the same and the user stays until signing begins: %o',
  async (ends, expected) => {
    const { placed, steps } = placeOrder({ wallet: { address: 'own' }, asset: {} }, false, ends);
    // Leaving early resolves with undefined instead of rejecting, so only changed terms are
    // expected to throw.
    if (ends.changed) await expect(placed).rejects.toThrow('The terms have changed');
    else await placed;
    expect(steps).toEqual(expected);
  },
);

test('the detail page of a new order shows its fee', async () => {
  const { placed } = placeOrder({ wallet: { address: 'own' }, asset: {} });
  const rows = JSON.parse((await placed)!.detail.listData) as DetailListRow[];
  // The '5' comes from the note of the signed transaction, and 'TRX' from the payer's symbol.
  const { texts } = rows.find(({ title }) => title === 'Fee')!;
  expect(texts.map(({ value }) => value)).toEqual(['≈', '5', 'TRX']);
});

// The chain in each row is that of the received asset; the payer stays on Tron throughout.
test.each([
  ['always on an outside chain', 'Tron', false, 1],
  ['if the user has edited the list', 'Ravelin', true, 1],
  ['but not in a list that the app maintains, which would remove it until it arrives', 'Ravelin', false, 0],
])('adds the received asset to the wallet: %s', async (_, chain, isCustomAssets, times) => {
  const asset = { chain, assetType: 'ZUSK' };
  const { placed, listToken } = placeOrder({ wallet: { address: 'own' }, asset }, isCustomAssets);
  await placed;
  // `place` does not wait for this update, so without the pause even the row that expects 0 calls
  // would prove nothing.
  await sleep(1); // the list is updated in the background
  expect(listToken).toHaveBeenCalledTimes(times);
});
