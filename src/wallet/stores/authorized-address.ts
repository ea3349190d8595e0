import type { KyvoDataStorage } from './kyvo-data-storage';
import type { WalletDataStorage } from './wallet-data-storage';
import type { ChainAddressInfo, ChainAuthInfo } from './wallet-records';

/**
 * Stores an address with its keys, then its signed authorisation for this device. What lists the address, a wallet or a
 * list of imported ones, is stored after it: a stop in between leaves nothing that hinders a second try.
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
