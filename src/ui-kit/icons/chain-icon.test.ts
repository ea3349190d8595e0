/*
 * Checks the names that the pipe builds and compares the list of asset icons with the glyph table.
 */
import '@angular/compiler';
import { expect, it } from 'vitest';
import glyphTable from '../../assets/icons/icon-glyph-table.json';
import { CHAIN_ASSET_ICON_KEYS, ChainIconPipe } from './chain-icon';

// TRON is translated to Tron, an unknown chain stays as it is, and an empty one counts as no
// chain.
it.each([
  ['USDT', { chain: 'Tron' }, 'Tron-usdt'],
  ['USDT', { chain: 'TRON' }, 'Tron-usdt'],
  ['PWZ', { chain: 'PELLOR' }, 'Pellor Chain-pwz'],
  ['USDT', { chain: 'nowhere' }, 'nowhere-usdt'],
  ['USDT', { prefix: 'bg' }, 'bg-usdt'],
  ['USDT', { chain: '', suffix: 'n' }, 'usdt-n'],
  ['ETH', undefined, 'eth'],
  ['', { chain: 'Tron' }, undefined],
])('the icon of %j with %j is %s', (asset, options, name) => {
  expect(new ChainIconPipe().transform(asset, options)).toBe(name);
});

it('every name in the list of asset icons has an icon, except for two old spellings', () => {
  // The order matters in the comparison below: the set keeps the order in which its names were
  // added.
  const missing = [...CHAIN_ASSET_ICON_KEYS].filter((key) => !(key in glyphTable));
  expect(missing).toEqual(['Binance-fil-bep20', 'Bitcoin-usdt']);
});
