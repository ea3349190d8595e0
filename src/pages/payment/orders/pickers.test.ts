/*
 * Checks the two plain functions behind the pickers: which wallets have a partner for a
 * transmission, and whether a balance exceeds a redemption's amount. Both take simple data, so no
 * component is created.
 */
import '@angular/compiler';
import '@angular/localize/init';
import { expect, it } from 'vitest';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { isEnoughFor, transmissionWallets } from './pickers';

it('for transfers between Ethereum and Virelle, lists only wallets with a counterpart on the other chain', () => {
  const wallet = (chain: CHAIN_NAME, name: string, address: string) =>
    ({ chain, name, address }) as SelectWalletItem;
  const ethereum = [wallet(CHAIN_NAME.Ethereum, 'ETH', '0xa'), wallet(CHAIN_NAME.Ethereum, 'ETH', '0xb')];
  const virelle = [wallet(CHAIN_NAME.Virelle, '0xb', 'b1'), wallet(CHAIN_NAME.Virelle, 'VRLX', 'b2')];
  const both = [...ethereum, ...virelle];
  expect(transmissionWallets([CHAIN_NAME.Ethereum], ethereum, both)).toEqual([ethereum[1]]);
  expect(transmissionWallets([CHAIN_NAME.Virelle], virelle, both)).toEqual([virelle[0]]);
  // With both chains asked for, no wallet is dropped, not even 0xa and b2, which have no
  // counterpart.
  expect(transmissionWallets([CHAIN_NAME.Ethereum, CHAIN_NAME.Virelle], both, both)).toEqual(both);
});

it.each([
  ['8.8', true],
  ['10', false],
  ['0', true],
  [undefined, true],
])('whether an asset can be chosen, with 10 coins held and a redemption of %s: %s', (amount, isChoosable) => {
  // The balance is 10,000,000 units of 6 decimals, or 10 coins. An amount of exactly 10 fails
  // because the balance has to be higher.
  expect(isEnoughFor({ balance: 10_000_000n, decimals: 6 }, amount)).toBe(isChoosable);
});
