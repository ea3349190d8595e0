import { inject } from '@angular/core';
import { DevicePlugin } from '#shell/device/app';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import type { ChainAuthInfo } from '#wallet/stores/wallet-records';
import type { ChainRegistry, RegistryStores, StoredAddress } from './chain-registry';
import { ChainServiceLoader } from './chain-service-loader';
import { CodeUnavailableError } from './load-once';

/**
 * Brings stored wallets up to the present table of chains, in the background of every start: chains that joined since
 * get a wallet, addresses that lost their private key get it back, and the device its authorisations.
 */
export abstract class WalletCompletion {
  protected abstract readonly wallets: RegistryStores['wallets'];
  private readonly authorisations = inject(KyvoDataStorageService);
  private readonly services = inject(ChainServiceLoader);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'chain');
  private stopped = false;
  private running?: Promise<void>;

  constructor(protected readonly chains: ChainRegistry) {}

  start(): void {
    this.running = this.step('the stored wallets', () => this.complete());
  }

  /** Before a sign-out: what is under way must not write a key after the stores are cleared. */
  async stop(): Promise<void> {
    this.stopped = true;
    await this.running;
  }

  /**
   * Gives every wallet an address on each chain that it lacks. Answers those that the device must be authorised for, or
   * nothing when there is no wallet at all.
   */
  protected abstract addMissingChains(): Promise<readonly StoredAddress[] | undefined>;

  private async complete(): Promise<void> {
    const added = await this.addMissingChains();
    if (!added) return;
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
  protected async step(name: string, run: () => Promise<void>): Promise<void> {
    if (this.stopped) return;
    try {
      await run();
    } catch (error) {
      this.console.error(`chain service:${name}`, error);
    }
  }

  private async privateKeyOf({ chain, mnemonic, index, purpose }: StoredAddress): Promise<string> {
    const { coinId } = this.chains.getChainInfo(chain);
    const account = await this.chains.createAddressAndPrivkeyFromMnemonic(
      chain,
      coinId,
      mnemonic,
      index,
      purpose,
    );
    return account.privkey;
  }

  /**
   * Signs the device's first authorisations, of all addresses. To those that it has, it adds what is missing of the
   * addresses that were just added: the operator refuses any other.
   */
  readonly generateAuthorizedInfo = singleFlight(async (added: readonly StoredAddress[] = []) => {
    const deviceId = await DevicePlugin.uuid();
    const known = await this.authorisations.getAuthorized(deviceId);
    if (!known) await this.authorisations.deleteAllAuthorized();
    // Ethereum's family shares addresses, but no authorisations.
    const isKnown = ({ chainId, address }: ChainAuthInfo) =>
      known?.authInfos.some((info) => info.chainId === chainId && info.address === address);
    const authInfos: ChainAuthInfo[] = [];
    for (const info of known ? added : await this.wallets.getAllChainAddressInfoList()) {
      const authorised = await this.authorise(info, deviceId);
      if (authorised && !isKnown(authorised)) authInfos.push(authorised);
    }
    if (authInfos.length === 0) return;
    await this.authorisations.appendAuthorized(deviceId, { authInfos, deviceId, dirty: true });
  });

  /** Nothing for an address that cannot be used any more: it must not cost the others theirs. */
  private async authorise(info: StoredAddress, deviceId: string): Promise<ChainAuthInfo | undefined> {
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
