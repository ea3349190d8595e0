import { inject } from '@angular/core';
import { DevicePlugin } from '#shell/device/app';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { KyvoDataStorageService, WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressInfo, ChainAuthInfo } from '#wallet/stores/wallet-records';
import type { ChainEntry, ChainService } from './chain-service';
import { ChainServiceLoader } from './chain-service-loader';
import { CodeUnavailableError } from './load-once';
import { newAddressInfo, newChainWallet } from './new-wallet-records';

/**
 * Brings the stored identity wallet up to the present table of chains, in the background of every start: chains that
 * joined since get a wallet, addresses that lost their private key get it back, and the device its authorisations.
 */
export class IdentityCompletion {
  private readonly wallets = inject(WalletDataStorageService);
  private readonly authorisations = inject(KyvoDataStorageService);
  private readonly services = inject(ChainServiceLoader);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'chain');
  private stopped = false;
  private running?: Promise<void>;

  constructor(private readonly chains: ChainService) {}

  start(): void {
    this.running = this.step('the stored wallets', () => this.complete());
  }

  /** Before a sign-out: what is under way must not write a key after the stores are cleared. */
  async stop(): Promise<void> {
    this.stopped = true;
    await this.running;
  }

  private async complete(): Promise<void> {
    const [walleter, mainWallets] = await Promise.all([
      this.wallets.getWalleterInfo(),
      this.wallets.getAllChainMainWallet(),
    ]);
    if (!walleter || !mainWallets.length) return;
    const added: ChainAddressInfo[] = [];
    for (const entry of this.chains.chainConfig_Map.values()) {
      if (mainWallets.some(({ chain }) => chain === entry.chain)) continue;
      await this.step(`${entry.chain}'s wallet`, async () => {
        added.push(await this.addWallet(entry, walleter.mnemonic));
      });
    }
    for (const info of await this.wallets.getAllChainAddressInfoList()) {
      if (info.privateKey || !info.mnemonic) continue;
      await this.step(`the key of ${info.addressKey}`, async () => {
        const privateKey = await this.privateKeyOf(info);
        await this.wallets.updateChainAddressInfo(info.addressKey, { privateKey });
      });
    }
    await this.step('generateAuthorizedInfo', () => this.generateAuthorizedInfo(added));
  }

  /** One failure hinders nothing else. */
  private async step(name: string, run: () => Promise<void>): Promise<void> {
    if (this.stopped) return;
    try {
      await run();
    } catch (error) {
      this.console.error(`chain service:${name}`, error);
    }
  }

  private async addWallet(entry: ChainEntry, mnemonic: string): Promise<ChainAddressInfo> {
    const { chain, coinId } = entry;
    const account = await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic);
    const info = newAddressInfo(entry, account, mnemonic);
    // The wallet comes last: whoever finds it finds its address, too.
    await this.wallets.saveChainAddressInfo(info.addressKey, info);
    await this.wallets.saveChainWallet(chain, newChainWallet(entry, info.address));
    return info;
  }

  private async privateKeyOf({ chain, mnemonic }: ChainAddressInfo): Promise<string> {
    const { coinId } = this.chains.getChainInfo(chain);
    return (await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic)).privkey;
  }

  /**
   * Signs the device's first authorisations, of all addresses. To those that it has, it adds what is missing of the
   * addresses that were just added: the operator refuses any other.
   */
  readonly generateAuthorizedInfo = singleFlight(async (added: readonly ChainAddressInfo[] = []) => {
    const deviceId = await DevicePlugin.uuid();
    const known = await this.authorisations.getAuthorized(deviceId);
    if (!known) await this.authorisations.deleteAllAuthorized();
    const isKnown = ({ address }: ChainAuthInfo) => known?.authInfos.some((info) => info.address === address);
    const authInfos: ChainAuthInfo[] = [];
    for (const info of known ? added : await this.wallets.getAllChainAddressInfoList()) {
      const authorised = await this.authorise(info, deviceId);
      if (authorised && !isKnown(authorised)) authInfos.push(authorised);
    }
    if (authInfos.length === 0) return;
    await this.authorisations.appendAuthorized(deviceId, { authInfos, deviceId, dirty: true });
  });

  /** Nothing for an address that cannot be used any more: it must not cost the others theirs. */
  private async authorise(info: ChainAddressInfo, deviceId: string): Promise<ChainAuthInfo | undefined> {
    const entry = this.chains.chainConfig_Map.get(info.chain);
    const service = entry && (await this.services.load(entry.chain));
    try {
      const privateKey = info.privateKey || (info.mnemonic && (await this.privateKeyOf(info)));
      if (service && privateKey) return await service.getChainAuthInfo(privateKey, deviceId);
    } catch (error) {
      if (error instanceof CodeUnavailableError) throw error;
      // Any other might quote the key.
    }
    this.console.warn(`chain service:${info.addressKey} cannot be authorised`);
    return undefined;
  }
}
