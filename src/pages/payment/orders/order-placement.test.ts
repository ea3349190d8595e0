import '@angular/compiler';
import '@angular/localize/init';
import { expect, test, vi } from 'vitest';
import { ChainService } from '#chains/chain-service';
import { PaymentFlow } from '#pages/shared/payment/payment-flow';
import { Overlays } from '#ui-kit/overlays/overlays';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService } from '#wallet/services/wallet-service';
import { rootInjector } from '#wallet/testing/root-injector';
import type { OrderDraft } from './order-draft';
import type { OrderKind } from './order-kind';
import { OrderPlacement } from './order-placement';

test('nothing is paid for an order whose yield would go to a foreign address', async () => {
  const prepare = vi.fn();
  const placement = rootInjector(
    { provide: ChainService, useValue: { getChainService: () => ({ isAddress: async () => true }) } },
    { provide: PaymentFlow, useValue: { prepare } },
    { provide: Overlays, useValue: {} },
    { provide: WalletService, useValue: {} },
    {
      provide: AddressCheck,
      useValue: { confirm: async ({ address }: { address: string }) => address === 'own' },
    },
  ).get(OrderPlacement);
  const draft = {
    payer: { wallet: { address: 'own' }, asset: {} },
    receiver: { wallet: { address: 'foreign' } },
  };
  const placed = placement.place({} as OrderKind, draft as OrderDraft, async () => true);
  await expect(placed).rejects.toThrow("not this wallet's own");
  expect(prepare).not.toHaveBeenCalled();
});
