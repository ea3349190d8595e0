import { inject } from '@angular/core';
import { DevicePlugin } from '#shell/device/app';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, ChainAuthInfo } from '#wallet/stores/wallet-records';
import type { ChainRegistry, RegistryStores, StoredAddress } from './chain-registry';
import { ChainServiceLoader } from './chain-service-loader';
import { CodeUnavailableError } from './code-unavailable';

/**
 * Adapts stored wallets to the present table of chains, in the background after a start. As far as possible, it adds
 * wallets on new chains, restores lost private keys from their phrases, and creates the device's authorisations.
 */
export abstract class WalletCompletion {
  protected abstract readonly walletStore: RegistryStores['wallets'];
  private readonly authorisations = inject(KyvoDataStorageService);
  private readonly services = inject(ChainServiceLoader);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'chain');
  private stopped = false;
  private running?: Promise<void>;

  constructor(protected readonly chains: ChainRegistry) {}

  start(): void {
    this.running = this.step('the stored wallets', () => this.complete());
  }

  /** Stops the work before a sign-out: it must not write a key after the stores are cleared. */
  async stop(): Promise<void> {
    this.stopped = true;
    await this.running;
  }

  /** The addresses that belong to a wallet. Others may be left from an interrupted import. */
  protected abstract getListedAddressKeys(): Promise<readonly AddressKey[]>;

  /** Adds missing chains to identity wallets, if possible. Returns whether there is an identity wallet at all. */
  protected abstract addMissingChains(): Promise<boolean>;

  private async complete(): Promise<void> {
    if (!(await this.addMissingChains())) return;
    for (const info of await this.walletStore.getKeylessAddressInfos()) {
      await this.step(`the key of ${info.addressKey}`, async () => {
        const privateKey = await this.privateKeyOf(info);
        await this.walletStore.updateChainAddressInfo(info.addressKey, { privateKey });
      });
    }
    await this.step('generateAuthorizedInfo', () => this.generateAuthorizedInfo());
  }

  /** Runs one step, unless `stop` was called. Logs a failure instead of throwing it. */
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

  /** If the device has no authorisations, creates them for all wallets' addresses that have a usable key. */
  readonly generateAuthorizedInfo = singleFlight(async () => {
    const deviceId = await DevicePlugin.uuid();
    if (await this.authorisations.getAuthorized(deviceId)) return;
    await this.authorisations.deleteAllAuthorized();
    const authInfos: ChainAuthInfo[] = [];
    const listed = await this.getListedAddressKeys();
    for (const info of await this.walletStore.getAllChainAddressInfoList()) {
      if (!listed.includes(info.addressKey)) continue;
      const authorised = await this.authorise(info, deviceId);
      if (authorised) authInfos.push(authorised);
    }
    if (authInfos.length === 0) return;
    await this.authorisations.appendAuthorized(deviceId, { authInfos, deviceId, dirty: true });
  });

  /** Adds a new address to the device's authorisations, if there are any: the operator refuses orders from others. */
  protected async addAuthorisation(info: StoredAddress): Promise<void> {
    const deviceId = await DevicePlugin.uuid();
    const known = await this.authorisations.getAuthorized(deviceId);
    const added = known && (await this.authorise(info, deviceId));
    if (!added) return;
    // Internal chains usually share an address and its authorisation, EVM chains only the address.
    const isKnown = known.authInfos.some(
      ({ chainId, address }) => chainId === added.chainId && address === added.address,
    );
    if (isKnown) return;
    await this.authorisations.appendAuthorized(deviceId, { authInfos: [added], deviceId, dirty: true });
  }

  /**
   * Creates the authorisation of an address. Returns undefined if its chain is gone or its key is unusable, so that the
   * other addresses still get theirs. Throws if the signing code cannot be loaded.
   */
  private async authorise(info: StoredAddress, deviceId: string): Promise<ChainAuthInfo | undefined> {
    const entry = this.chains.chainConfig_Map.get(info.chain);
    const service = entry && (await this.services.load(entry.chain));
    try {
      const privateKey = info.privateKey || (info.mnemonic && (await this.privateKeyOf(info)));
      if (service && privateKey) return await service.getChainAuthInfo(privateKey, deviceId);
    } catch (error) {
      if (error instanceof CodeUnavailableError) throw error;
      // Not logged, because the error could contain the key.
    }
    this.console.warn(`chain service:${info.addressKey} cannot be authorised`);
    return undefined;
  }
}
