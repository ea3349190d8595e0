import { inject, Injectable, InjectionToken, Injector } from '@angular/core';
import { distinctUntilChanged } from 'rxjs';
import { ChainService } from '#chains/chain-service';
import { ChainV2Service } from '#chains/chain-v2-service';
import { newAddressInfo, newChainWallet } from '#chains/new-wallet-records';
import { CHAIN_NAME, isInternalChain } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import { isSameContract } from '#chains/vocabulary/known-tokens';
import { DevicePlugin } from '#shell/device/app';
import { LoggerService } from '#shell/framework/logger';
import { PromiseOut } from '#toolkit/deferred';
import { UserFacingError } from '#toolkit/user-facing-error';
import { saveAuthorizedAddress } from '#wallet/stores/authorized-address';
import {
  KyvoDataStorageService,
  WalletDataStorageService,
  WalletDataStorageV2Service,
} from '#wallet/stores/store-services';
import { walletExistsError } from '#wallet/stores/wallet-data-storage';
import type {
  AddressKey,
  ChainAddressAsset,
  ChainAddressInfo,
  ChainAuthInfo,
  ChainWallet,
  NotMainWallet,
  PublicWalleter,
  Walleter,
  WithTypedPassword,
} from '#wallet/stores/wallet-records';
import { ActiveBalances, type ActiveWallet } from './active-balances';
import { WalletAutoTaskService } from './wallet-auto-task-service';

export type { ActiveWallet };
/** The identity wallet with its wallet on each chain, without secrets: pages fetch a phrase when they need it. */
export type PublishedWalleter = PublicWalleter & { readonly chainList: readonly ChainWallet[] };
export type NewWalleter = Pick<Walleter, 'name' | 'mnemonic' | 'passwordTips' | 'passwordLock'> & {
  readonly password: string;
};
/** A wallet to import; its address comes from the phrase or key. */
export type ImportedWallet = Omit<WithTypedPassword<NotMainWallet>, 'address' | 'addressKey'>;

interface WalletName {
  readonly name: string;
  readonly prohibitChangeName?: boolean;
}

export interface WalletServiceExpansionTools {
  customCreateWalletName?(
    name: string,
    wallet: { chain: string; phrase: string; phraseType: 'mnemonic' },
  ): Promise<WalletName>;
  checkNotMainWalletName?(wallet: ImportedWallet): Promise<WalletName>;
  /** Tells whether a second wallet has to be imported together with this one, and which. */
  checkNotMainWalletNeedMappedAddress?(wallet: ImportedWallet): Promise<{
    readonly need: boolean;
    readonly mappedAddressInfo: ImportedWallet;
    readonly mappedAddressNotMainWalletKey: string;
  }>;
  /** The chain whose wallet is active at first. */
  readonly mainDefaultChain?: string;
  /** Asks for a wallet's assets as soon as it becomes the active one. */
  readonly enableQueryLastWalletAssets?: boolean;
}

export const WALLET_SERVICE_EXPANSION_TOOLS = new InjectionToken<WalletServiceExpansionTools>(
  'wallet.service.expansion-tools',
  { providedIn: 'root', factory: () => ({}) },
);

/**
 * Marks in the local storage that there is a wallet. If Chromium deletes the databases to make room, this mark stays;
 * other browsers may delete it, too.
 */
const HAS_WALLET = 'hasWallet';
/** Settings that are deleted when the identity signs out: the next one has invite codes of its own. */
const OWNERS_SETTINGS = ['inviteCode', 'superiorCode', HAS_WALLET];
/** The setting with the time at which a wallet was last deleted. Its change tells other windows. */
const DELETED_AT = 'walletDeletedAt';

/** Creates, imports, activates and deletes wallets, and publishes the identity wallet to the pages. */
@Injectable({ providedIn: 'root' })
export class WalletService {
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly authorisations = inject(KyvoDataStorageService);
  private readonly chains = inject(ChainService);
  /** For services that the app does not need at its start. */
  private readonly injector = inject(Injector);
  private readonly balances = inject(ActiveBalances);
  private readonly autoTask = inject(WalletAutoTaskService);
  private readonly tools = inject(WALLET_SERVICE_EXPANSION_TOOLS);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'WalletServiceError');

  /** The active wallet, for pages to read and follow. They change it with `activate`. */
  readonly lastWalletActivate_subject = this.balances.wallet$;
  /** Whether the last refresh of the active wallet's balances has failed, so that the page shows older ones. */
  readonly isOutdated = this.balances.isOutdated;
  private mainWalleter = new PromiseOut<PublishedWalleter>();
  /** An object that is replaced at each sign-out, so that a wallet that was read before is not published. */
  private session = {};
  /** Imports that are running. */
  private readonly imports = new Set<Promise<string>>();

  /** Whether there was an identity wallet when the app started. Read only once, because the first page waits for it. */
  readonly wasFound: Promise<boolean>;

  constructor() {
    if (this.tools.enableQueryLastWalletAssets) {
      this.lastWalletActivate_subject
        .pipe(distinctUntilChanged((a, b) => a?.addressKey === b?.addressKey))
        .subscribe(() => void this.logged(this.getActivateWalletAssets()));
    }
    this.wasFound = this.initMainWallet();
    void this.logged(this.wasFound);
    globalThis.addEventListener?.('storage', ({ key }) => key === DELETED_AT && void this.leaveDeleted());
  }

  /** Resolves with the identity wallet as soon as there is one. */
  getMainWalletInfo(): Promise<PublishedWalleter> {
    return this.mainWalleter.promise;
  }

  /** Publishes the stored identity wallet, if there is one. */
  async initMainWallet(): Promise<boolean> {
    return (await this.upDateMainWalleter()) !== undefined;
  }

  async upDateMainWalleter(): Promise<PublishedWalleter | undefined> {
    const { session } = this;
    const [stored, chainList] = await Promise.all([
      this.walletStore.getPublicWalleter(),
      this.walletStore.getAllChainMainWallet(),
    ]);
    if (!stored || session !== this.session) return undefined;
    globalThis.localStorage?.setItem(HAS_WALLET, '1');
    const walleter = { ...stored, chainList };
    // The stored choice may be another window's. This window must not pay from a wallet that it doesn't show.
    const lastWalletActivate = this.lastWalletActivate_subject.value ?? stored.lastWalletActivate;
    this.withdraw();
    this.lastWalletActivate_subject.next(lastWalletActivate);
    this.autoTask.startLarkspireChainAutoBroadcast(lastWalletActivate.chain, lastWalletActivate.address);
    this.mainWalleter.resolve(walleter);
    return walleter;
  }

  /**
   * Makes a wallet the active one on all pages of this window. Throws and changes nothing if another window has deleted
   * the wallet. If the device is too full to store the choice, throws, but the wallet stays active until the next start.
   */
  async activate(wallet: ActiveWallet): Promise<void> {
    await this.walletStore.getPublicAddressInfo(wallet.addressKey);
    this.lastWalletActivate_subject.next(wallet);
    await this.walletStore.updateWalleterInfo({ lastWalletActivate: wallet });
    await this.initMainWallet();
  }

  /**
   * Creates the identity wallet with a wallet on every chain of `ChainService`. An interruption leaves either the whole
   * wallet or none, because its records are stored in one step.
   */
  async createMainWallet({ mnemonic, ...walleter }: NewWalleter, skipBackup = false): Promise<void> {
    if (await this.walletStore.getPublicWalleter()) throw walletExistsError();
    const deviceId = await DevicePlugin.uuid();
    const created: ChainWallet[] = [];
    const addresses: ChainAddressInfo[] = [];
    /** Authorisations by their JSON texts, because internal chains share one. */
    const authInfos = new Map<string, ChainAuthInfo>();
    for (const entry of this.chains.chainConfig_Map.values()) {
      const { chain, coinId, symbol } = entry;
      const account = await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic);
      const usual = chainTable[chain].walletName ?? symbol;
      const named = await this.tools.customCreateWalletName?.(usual, {
        chain,
        phrase: mnemonic,
        phraseType: 'mnemonic',
      });
      const wallet = newChainWallet(entry, account.address);
      created.push({ ...wallet, name: usual, prohibitChangeName: false, ...named });
      addresses.push(newAddressInfo(entry, account, mnemonic));
      const authInfo = await this.chains.getChainService(chain).getChainAuthInfo(account.privkey, deviceId);
      authInfos.set(JSON.stringify(authInfo), authInfo);
    }
    const { mainDefaultChain = CHAIN_NAME.Pellor } = this.tools;
    const lastWalletActivate = created.find(({ chain }) => chain === mainDefaultChain) ?? created[0];
    await this.walletStore.createWalleter(
      { ...walleter, mnemonic, lastWalletActivate, skipBackup },
      created,
      addresses,
    );
    // Stores the authorisations after the wallet: if another window has just created one, that wallet's authorisations
    // must stay. If they can't be stored, the next start or import signs them again.
    const authorisation = { deviceId, authInfos: [...authInfos.values()], dirty: true };
    await this.logged(this.authorisations.saveAuthorized(deviceId, authorisation));
    await this.upDateMainWalleter();
  }

  /** Adds an imported wallet and returns its address. The active wallet stays. */
  async createNotMainWallet(listKey: string, imported: ImportedWallet, followMapped = true): Promise<string> {
    const address = this.importWallet(listKey, imported, followMapped);
    this.imports.add(address);
    try {
      return await address;
    } finally {
      this.imports.delete(address);
    }
  }

  private async importWallet(
    listKey: string,
    imported: ImportedWallet,
    followMapped: boolean,
  ): Promise<string> {
    const wallet = { ...imported, ...(await this.tools.checkNotMainWalletName?.({ ...imported })) };
    const { chain, coinId, importPhrase, importType } = wallet;
    const isKey = importType === 'privateKey';
    const account = isKey
      ? {
          address: await this.chains.getChainAddressByPrivateKey(importPhrase, chain),
          privkey: importPhrase,
          pubkey: '',
        }
      : await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, importPhrase);
    const { address } = account;
    const known = await this.walletStore.getChainAllWalletInfoByChain(chain);
    if (known.some((other) => other.address === address))
      throw new UserFacingError($localize`:@@addressBook.known:The Address already exists`);

    const info = newAddressInfo(this.chains.getChainInfo(chain), account, isKey ? '' : importPhrase);
    const service = this.chains.getChainService(chain);
    // The other wallets' authorisations may be missing, which nobody would notice once this one's is there.
    await this.chains.generateAuthorizedInfo();
    await saveAuthorizedAddress(
      this.walletStore,
      this.authorisations,
      info,
      await DevicePlugin.uuid(),
      (privateKey, deviceId) => service.getChainAuthInfo(privateKey, deviceId),
    );
    await this.walletStore.updateNotMainWallet(listKey, { ...wallet, address, addressKey: info.addressKey });
    if (followMapped) await this.importMapped(wallet);
    return address;
  }

  private async importMapped(wallet: ImportedWallet): Promise<void> {
    try {
      const mapped = await this.tools.checkNotMainWalletNeedMappedAddress?.({ ...wallet });
      if (mapped?.need) {
        await this.importWallet(mapped.mappedAddressNotMainWalletKey, mapped.mappedAddressInfo, false);
      }
    } catch (error) {
      this.console.error('createNotMainWallet: mapped address ->', error);
    }
  }

  async deleteNotMainWallet(listKey: string, address: string): Promise<void> {
    await this.walletStore.deleteNotMainWallet(listKey, address);
    tellDeletion();
  }

  /** Reloads the app if another window has deleted the active wallet, so that nobody pays to its address. */
  private async leaveDeleted(): Promise<void> {
    const active = this.lastWalletActivate_subject.value;
    if (active) await this.walletStore.getPublicAddressInfo(active.addressKey).catch(() => location.reload());
  }

  async mainWalletSignOut(): Promise<void> {
    // Wait for the imports and the background work to end: they must not store a key after the stores are cleared.
    const allChains = this.injector.get(ChainV2Service);
    const stopping = [this.chains.stopCompletion(), allChains.stopCompletion(), ...this.imports];
    this.walletStore.lock.abandon();
    await Promise.allSettled(stopping);
    await this.authorisations.clearAll();
    await this.injector.get(WalletDataStorageV2Service).clearAll();
    await this.walletStore.clearAll();
    for (const setting of OWNERS_SETTINGS) globalThis.localStorage?.removeItem(setting);
    tellDeletion();
    this.session = {};
    this.autoTask.stopLarkspireChainAutoBroadcast();
    this.withdraw();
    this.balances.clear();
  }

  /** Whether a wallet was lost without a sign-out. To be asked only while there is no wallet. */
  get wasCleared(): boolean {
    return localStorage.getItem(HAS_WALLET) !== null;
  }

  private withdraw(): void {
    if (this.mainWalleter.is_finished) this.mainWalleter = new PromiseOut();
  }

  // Assets

  /** Adds a token to the assets of an address. Replaces a token of the same name that has another contract. */
  async listToken(addressKey: AddressKey, token: ChainAddressAsset): Promise<void> {
    const { chain, assets } = await this.walletStore.getPublicAddressInfo(addressKey);
    const namesake = assets.find(({ assetType }) => assetType === token.assetType);
    // On an internal chain, an asset has no contract, only its name.
    const isNameEnough = isInternalChain(chain);
    if (namesake && (isNameEnough || isSameContract(chain, namesake.contractAddress, token.contractAddress)))
      return;
    // Remove the old token first: if both were merged, the old contract would stay.
    await this.walletStore.updateChainAddressAssetsInfo(addressKey, [], { delAssets: [token] });
    await this.walletStore.updateChainAddressAssetsInfo(addressKey, [token]);
    await this.publishAssets(addressKey);
  }

  /** Tells the pages that the list of an address's assets has changed. */
  async publishAssets(addressKey: AddressKey): Promise<void> {
    this.balances.publish(await this.walletStore.getPublicAddressInfo(addressKey));
  }

  /** Asks the active wallet's chain for its balances now, and again every half a minute while the app is visible. */
  getActivateWalletAssets(): Promise<void> {
    return this.balances.refresh();
  }

  private async logged(work: Promise<unknown>): Promise<void> {
    await work.catch((error: unknown) => this.console.error(error));
  }
}

const tellDeletion = () => globalThis.localStorage?.setItem(DELETED_AT, String(Date.now()));
