/*
 * Checks the order and content of the lists from `SelectWalletService` against stubbed chains and
 * stores. The chains are listed as Ravelin, Tron, Virelle but the main wallets are stored as Tron,
 * Virelle, Ravelin, so a result that merely kept the stored order would fail. Both tests share one
 * instance and only read from it.
 */
import { expect, test } from 'vitest';
import { ChainService } from '#chains/chain-service';
import { rootInjector } from '#wallet/testing/root-injector';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { SelectWalletService } from './wallet-directory';

const wallet = (chain: string, name: string, imported = false) => ({
  chain,
  name,
  address: name,
  ...(imported && { importPhrase: 'secret' }),
});
const directory = rootInjector(
  {
    provide: ChainService,
    useValue: {
      supportChainList: () => ['Ravelin', 'Tron', 'Virelle'].map((chain) => ({ chain, symbol: chain })),
      // Tron alone has 6 decimals, so the expected pairs show that each wallet got the number of
      // its own chain.
      getChainInfo: (chain: string) => ({ decimals: chain === 'Tron' ? 6 : 8 }),
    },
  },
  {
    provide: WalletDataStorageService,
    useValue: {
      getAllChainMainWallet: async () => [
        wallet('Tron', 'T'),
        wallet('Virelle', 'V'),
        wallet('Ravelin', 'R'),
      ],
      // A list of lists, one of them empty, because the service flattens the result before sorting
      // it.
      getPublicNotMainWalletList: async () => [[wallet('Tron', 'T1', true), wallet('Tron', 'T2', true)], []],
      getPublicWalleter: async () => undefined,
    },
  },
  { provide: WalletService, useValue: { lastWalletActivate_subject: { value: undefined } } },
).get(SelectWalletService);
const names = (list: readonly { name: string }[]) => list.map(({ name }) => name).join(' ');

test('lists the wallets of some chains in their order, main wallets first, without secrets', async () => {
  const list = await directory.getWalletList(['Virelle', 'Tron']);
  expect(names(list)).toBe('V T T1 T2');
  expect(list.map(({ isMain, decimals }) => [isMain, decimals])).toEqual([
    [true, 8],
    [true, 6],
    [false, 6],
    [false, 6],
  ]);
  // The imported wallets carry this phrase in the store; `getWalletList` must copy named fields
  // only.
  expect(JSON.stringify(list)).not.toContain('secret');
  expect(await directory.getWalletList([])).toEqual([]);
});

test('shows all wallets, or those of some chains, in the order of the chains', async () => {
  const all = await directory.getWalletListData();
  expect([names(all.mainWalletList), names(all.notMainWalletList)]).toEqual(['R T V', 'T1 T2']);
  // Here the argument only filters the chain list, so Tron stays first, unlike in `getWalletList`.
  const some = await directory.getWalletListData(['Virelle', 'Tron']);
  expect([names(some.mainWalletList), some.chainList.length]).toEqual(['T V', 2]);
});
