import type { KyvoDataStorage } from './kyvo-data-storage';
import type { WalletDataStorage } from './wallet-data-storage';
import type { ChainAddressInfo, ChainAuthInfo } from './wallet-records';

/**
 * Stores an address with its keys, then its signed authorisation for this device. Callers add the address to a wallet
 * or list only afterwards: after an interruption in between, it can simply be stored again.
 */
export async function saveAuthorizedAddress(
  wallets: WalletDataStorage,
  authorisations: KyvoDataStorage,
  info: ChainAddressInfo,
  deviceId: string,
  authorize: (privateKey: string, deviceId: string) => Promise<ChainAuthInfo>,
): Promise<void> {
  await wallets.saveChainAddressInfo(info.addressKey, info);
  const authInfos = [await authorize(info.privateKey, deviceId)];
  await authorisations.appendAuthorized(deviceId, { authInfos, deviceId, dirty: true });
}
