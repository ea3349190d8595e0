import type { ChainAccount } from '#wallet/keys/chain-accounts';
import type { ChainAddressInfo, ChainWallet } from '#wallet/stores/wallet-records';
import type { ChainEntry } from './chain-registry';

/** The record of a new address, with only the chain's main asset. */
export function newAddressInfo(entry: ChainEntry, account: ChainAccount, mnemonic: string): ChainAddressInfo {
  const { chain, symbol: assetType, decimals } = entry;
  const { address, privkey: privateKey, pubkey: publicKey } = account;
  const assets = [{ assetType, decimals }];
  return { addressKey: `${chain}-${address}`, address, chain, mnemonic, privateKey, publicKey, assets };
}

/** The identity wallet's wallet on a chain. */
export function newChainWallet({ chain, symbol }: ChainEntry, address: string): ChainWallet {
  const notMainWalletKey = `${chain}-${symbol}`;
  return { notMainWalletKey, chain, symbol, name: symbol, address, addressKey: `${chain}-${address}` };
}
