import { Pipe, type PipeTransform } from '@angular/core';
import { ICON_CHAIN_LIST, NODE_CHAIN_NAME_TRANSFER } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';

export interface ChainIconOptions {
  /** The app's name of a chain, or the operator's tag. */
  chain?: string;
  prefix?: string;
  suffix?: string;
}

/** The icon name of an asset: USDT on Tron is "Tron-usdt"; with the prefix "bg" and no chain it is "bg-usdt". */
@Pipe({ name: 'chainIcon' })
export class ChainIconPipe implements PipeTransform {
  transform(asset?: string | null, { chain, prefix, suffix }: ChainIconOptions = {}): string | undefined {
    if (!asset || typeof asset !== 'string') return undefined;
    const isIconChain = !chain || ICON_CHAIN_LIST.includes(chain);
    const iconChain = isIconChain ? chain : (NODE_CHAIN_NAME_TRANSFER[chain] ?? chain);
    const name = iconChain ? `${iconChain}-${asset.toLowerCase()}` : asset.toLowerCase();
    return [prefix, name, suffix].filter((part) => part !== undefined).join('-');
  }
}

/** The names of the assets' own icons. "Binance-fil-bep20" and "Bitcoin-usdt" are old names without an icon. */
export const CHAIN_ASSET_ICON_KEYS: ReadonlySet<string> = new Set([
  ...Object.entries(chainTable)
    .filter(([, { hasIcon }]) => hasIcon)
    .map(([chain, { symbol }]) => `${chain}-${symbol.toLowerCase()}`),
  'Caltris-clqtest',
  'Caltris-qrv',
  'Caltris-ybd',
  'Caltris-wux',
  'Caltris-hjn',
  'Caltris-zusk',
  'OrvaneV2-zusk',
  'Virelle-xtp',
  'Pellor Chain-zusk',
  'Pellor Chain-noxa',
  'Binance-busd-bep20',
  'Binance-usdc-bep20',
  'Binance-usdt-bep20',
  'Binance-link-bep20',
  'Ethereum-usdt-erc20',
  'Tron-usdc-trc20',
  'Tron-usdt-trc20',
  'Binance-usdc',
  'Ethereum-usdc',
  'Tron-usdc',
  'Binance-usdt',
  'Ethereum-usdt',
  'Tron-usdt',
  'Ethereum-dai',
  'Ethereum-fil',
  'Ethereum-hfil',
  'Binance-fil',
  'Binance-fil-bep20',
  'Ravelin-zusk',
  'Virelle-zusk',
  'Bitcoin-usdt',
]);
