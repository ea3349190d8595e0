import { expect, test } from 'vitest';
import { rootInjector } from '#wallet/testing/root-injector'; // first, because it loads Angular's compiler
import { PaymentService } from '#pages/payment/client/payment-service';
import { SwapService } from '#pages/payment/client/swap-service';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import { AssetPrices } from './asset-prices';

const pool = (anchorCoinsName: string, anchors: number, quotes: number, quoteCoinsName = 'ZUSK') => ({
  anchorCoinsName,
  quoteCoinsName,
  anchorCoinsAmount: String(anchors),
  quoteCoinsAmount: String(quotes),
});

test('values assets at market prices, or at the price of their pool until the market has answered', async () => {
  const stored = new Map([['TRX', pool('trx', 4, 1)]]);
  const prices = rootInjector(
    {
      provide: KyvoDataStorageService,
      useValue: {
        savePoolInfo: async (name: string, one: ReturnType<typeof pool>) =>
          stored.set(name.toUpperCase(), one),
        getAllPoolInfo: async () => [...stored.values()],
      },
    },
    {
      provide: PaymentService,
      useValue: {
        getLiquidityPoolListRemote: async () => [
          pool('RVLN', 50, 1),
          pool('PWZ', 1, 1, 'RVLN'),
          pool('NEW', 0, 0),
        ],
      },
    },
    {
      provide: SwapService,
      useValue: { getAssetsPrice: async () => ({ RVLN: { numerator: '1', denominator: '3' } }) },
    },
  ).get(AssetPrices);
  const worth = (assetType: string, amount?: string, decimals = 8) =>
    prices.valueOf({ assetType, amount, decimals }, assetType === 'TRX' ? 'Tron' : 'Ravelin');

  await prices.refreshPools();
  expect(worth('RVLN', '123456789012')).toBe('$24.69');
  expect(worth('TRX', '4000000000', 6)).toBe('$1,000.00');
  expect(worth('RVLN', '1')).toBe('< $0.01');
  expect(worth('RVLN', '0')).toBe('$0.00');
  // An asset has no value if its amount is unknown, if no pool trades it for ZUSK, or if the app does not know it.
  expect([worth('RVLN'), worth('PWZ', '1'), worth('NEW', '1')]).toEqual([undefined, undefined, undefined]);

  await prices.refreshMarket();
  expect(worth('RVLN', '100000000')).toBe('$3.00');

  // Invalid figures from a server are stored on the device, and must not break the next start.
  for (const amount of ['0x1', '9'.repeat(1e7)]) {
    stored.set('TRX', { ...pool('trx', 4, 1), anchorCoinsAmount: amount });
    await prices.refreshPools();
    expect(worth('TRX', '4000000000', 6)).toBeUndefined();
  }

  // Anybody can issue an asset with the name of another one.
  stored.set('USDT', pool('USDT', 1, 1));
  await prices.refreshPools();
  const usdt = { assetType: 'USDT', amount: '1000000', decimals: 6 };
  const contractAddress = 'TR7NHqjeKQxGTCi8q8ZY4pL8otSzgjLj6t';
  expect([
    prices.valueOf({ ...usdt, contractAddress }, 'Tron'),
    prices.valueOf({ ...usdt, contractAddress: 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs93' }, 'Tron'),
    prices.valueOf(usdt, 'Ravelin'),
    prices.valueOf({ assetType: 'TRX', amount: '4000000', decimals: 6 }, 'Ravelin'),
  ]).toEqual(['$1.00', undefined, undefined, undefined]);
});
