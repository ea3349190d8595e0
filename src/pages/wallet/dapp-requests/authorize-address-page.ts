/*
 * Answers another app's request for wallet addresses. The request is taken from the desk while the
 * page is built, and its query fixes the kind of access and the first chain shown. After the user
 * enters the password, the matching wallets are collected, checked one by one, described and sent
 * over the bridge under the request's event id. Leaving the page in whatever way releases the
 * desk.
 */
import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import type { Choice } from '#pages/payment/orders/choice-list';
import { ChoiceSheetComponent } from '#pages/payment/orders/choice-sheet';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { SelectWalletService } from '#pages/shared/wallet-directory';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { PermissionService } from '#shell/services/permission-service';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';
import { sleep } from '#toolkit/deferred';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService, type ActiveWallet } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { CallerAppComponent } from './caller-app';
import { RequestDesk } from './request-desk';

/**
 * Only tells the compiler about a global; its value has to be supplied from outside this module
 * before `current` reads it.
 */
declare const APP_NAME: string;

/** The addresses that the other app may see: those of the identity wallet, all on one chain, or all. */
type AddressType = 'main' | 'network' | 'all';

/** An address as the other app receives it. */
interface AuthorizedAddress {
  readonly name: string;
  readonly address: string;
  readonly chainName: string;
  readonly publicKey: string;
  /** The magic of an internal chain; empty for other chains. */
  readonly magic: string;
}

const texts: Readonly<Record<AddressType, { readonly title: string; readonly tip: string }>> = {
  main: {
    title: $localize`:@@dapp.selectWallet:Select Authorized Wallet`,
    tip: $localize`:@@dapp.mainTip:Allows to get the address of each network of the current wallet`,
  },
  network: {
    title: $localize`:@@dapp.selectNetwork:Select Authorized Network`,
    tip: $localize`:@@dapp.networkTip:Allow access to all addresses on this network`,
  },
  all: {
    title: $localize`:@@dapp.allWallets:Authorized Wallet`,
    tip: $localize`:@@dapp.allTip:Allows getting the addresses of all wallets in the application`,
  },
};

/** Asks the user whether another app may see addresses. */
@Component({
  selector: 'w-authorize-address-page',
  imports: [ActionButtonComponent, CallerAppComponent, ChoiceSheetComponent, PAGE_KIT],
  templateUrl: './authorize-address-page.html',
})
export class WalletAuthorizeAddressPage extends PageBase {
  private readonly desk = inject(RequestDesk);
  private readonly bridge = inject(TesselAppBridge);
  private readonly chains = inject(ChainService);
  private readonly directory = inject(SelectWalletService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly check = inject(AddressCheck);

  /**
   * The fields from here on depend on their order: `readType` and `readChain` read `request`, and
   * `text` needs `type`.
   */
  protected readonly request = this.desk.take();
  protected readonly type = this.readType();
  protected readonly text = texts[this.type];
  @PageBase.State() protected walletName = '';
  @PageBase.State() protected chainName = this.readChain();
  private readonly chainList = this.chains.supportChainList();

  /** An unknown type counts as "all", and the page says so. */
  private readType(): AddressType {
    // A missing type means "main", but an empty string is not replaced by `??` and ends as "all".
    const type = this.request.query.get('type') ?? 'main';
    return type === 'main' || type === 'network' ? type : 'all';
  }

  private readChain(): string {
    const wanted = this.request.query.get('chainName');
    const list = this.chains.supportChainList();
    // An unknown or absent chain falls back to the first supported one, so `chainName` starts as a
    // listed chain. This needs a list with at least one entry.
    return (list.find(({ chain }) => chain === wanted) ?? list[0]!).chain;
  }

  @PageBase.OnInit()
  protected async initWalletName(): Promise<void> {
    this.walletName = (await this.injectorForceGet(WalletService).getMainWalletInfo()).name;
  }

  private get choices(): readonly Choice<string>[] {
    // Built anew on each read, so `isChosen` follows the current `chainName`.
    return this.chainList.map(({ chain, symbol }) => ({
      item: chain,
      chain,
      assetType: symbol,
      title: chain,
      detail: symbol,
      isChosen: chain === this.chainName,
    }));
  }
  protected readonly listChains = async (show: (choices: readonly Choice<string>[]) => void) =>
    show(this.choices);

  protected get current(): Choice<string> {
    // Finds a match as long as `chainName` is one of the supported chains, so code that sets it
    // must keep to that list.
    const chosen = this.choices.find(({ isChosen }) => isChosen)!;
    if (this.type === 'network') return chosen;
    const all = $localize`:@@dapp.allIn:All wallets in ${APP_NAME}:app:`;
    // For the other two types the chain plays no part in what is shared, so its symbol is blanked
    // and a wallet name or a general text takes the title.
    return { ...chosen, assetType: '', title: this.type === 'main' ? this.walletName : all, detail: '' };
  }

  protected readonly authorize = singleFlight(async () => {
    // Without the password nothing is sent, and the page stays open for another try.
    if (!(await this.injectorForceGet(PermissionService).requestPassword())) return;
    try {
      // The reply is all or nothing: if describing one wallet fails, `Promise.all` rejects and no
      // addresses go out. Otherwise they keep the order of the collected wallets.
      const addresses = await Promise.all((await this.collect()).map((wallet) => this.describe(wallet)));
      this.bridge.respondWith(this.request.eventId, addresses);
    } catch (error) {
      this.console.error(error);
      void ToastPlugin.show($localize`:@@dapp.fail:fail`);
      return;
    }
    await sleep(500);
    this.back();
  });

  /**
   * The wallets whose addresses the app may see. It may pay to them, so each address is first compared with its key.
   */
  private async collect(): Promise<readonly ActiveWallet[]> {
    // Only "network" narrows the chains. The other types pass undefined and differ below: "main"
    // takes the main wallets alone, while "all" adds the others.
    const chains = this.type === 'network' ? [this.chainName] : undefined;
    const { mainWalletList, notMainWalletList } = await this.directory.getWalletListData(chains);
    const own: ActiveWallet[] = [];
    for (const wallet of this.type === 'main' ? mainWalletList : [...mainWalletList, ...notMainWalletList]) {
      // A wallet that is not confirmed is left out without a message, so the reply can be shorter
      // than the list, or even empty.
      if (await this.check.confirm(wallet)) own.push(wallet);
    }
    return own;
  }

  /**
   * Computes the public key from the phrase, because a thief of the locked device could have replaced the stored one.
   * Without a phrase, the app gets no public key.
   */
  private async describe({ name, address, addressKey }: ActiveWallet): Promise<AuthorizedAddress> {
    const { chain, mnemonic } = await this.walletStore.getChainAddressInfo(addressKey);
    const { coinId } = this.chains.getChainInfo(chain);
    // Derives the key pair again for the wallet's own chain and keeps only the public half;
    // neither the phrase nor the private key enters the reply.
    const publicKey = mnemonic
      ? (await this.chains.createAddressAndPrivkeyFromMnemonic(chain, coinId, mnemonic)).pubkey
      : '';
    const magic = isInternalChain(chain) ? this.chains.getChainService(chain).config.magic : '';
    return { name, address, chainName: chain, publicKey, magic };
  }

  protected back(): void {
    // The user may leave during the half second after the reply. Going back again would then close
    // the page underneath.
    if (!this.isDestroyed) this.nav.back();
  }

  @PageBase.OnDestroy()
  protected removeEvent(): void {
    // Pairs with `take` above and runs however the page ends, including when the user declines by
    // leaving.
    this.desk.leave();
  }
}
