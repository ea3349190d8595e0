/*
 * Follows the active wallet and shows it as one WalletView, read from the device's store. The
 * active wallet feeds two subscriptions: one reads the stored record again when its balances
 * change, the other starts requests to the network once for each change of wallet. Fetched
 * balances are not drawn directly but reach the page through the store and the chain's balance
 * subject. The answer of the freeze check is stored too, and also patched into the current view.
 * Prices live in AssetPrices and are loaded beside all this, so the assets never wait for them.
 */
import { Component, computed, inject, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import {
  catchError,
  distinctUntilChanged,
  EMPTY,
  filter,
  from,
  map,
  skip,
  switchMap,
  type Observable,
} from 'rxjs';
import { ChainService } from '#chains/chain-service';
import { isInternalChain, rowOf, type InternalChain } from '#chains/vocabulary/chain-names';
import { AssetAmountComponent } from '#pages/shared/asset-amount';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { showFailure } from '#pages/shared/failures';
import { ForeignAddressComponent } from '#pages/shared/foreign-address';
import { isImported, SelectWalletService, type WalletListData } from '#pages/shared/wallet-directory';
import { WalletLinks } from '#pages/shared/wallet-links';
import { NetworkPlugin } from '#shell/device/network';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight, whenIdle } from '#shell/framework/pacing';
import { isRecent } from '#toolkit/is-recent';
import { KIT_COMPONENTS } from '#ui-kit/components/kit-components';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent } from '#ui-kit/icons/icons';
import { InfiniteScrollDirective } from '#ui-kit/lists/infinite-scroll';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressHiddenPipe } from '#ui-kit/pipes/pipes';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService, type ActiveWallet } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressAsset } from '#wallet/stores/wallet-records';
import { EntityListComponent } from '../entities/entity-list';
import { TabShell } from '../tabs/tab-shell';
import { SelectWalletListPage } from '../wallets/wallet-pages';
import { AssetPrices } from './asset-prices';
import { ScannedPaymentComponent } from './scanned-payment';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home': NoQuery;
  }
}

/** The wallet that the page shows. Always replaced as a whole, so that the data of two wallets is never mixed. */
interface WalletView {
  readonly wallet: ActiveWallet;
  readonly assets: readonly ChainAddressAsset[];
  /**
   * Comes from the stored record at first, and is replaced when checkAddressHasFreezed gets an
   * answer for this wallet.
   */
  readonly isFreezed: boolean;
  /** Whether the user still has to back the wallet up. */
  readonly skipBackup: boolean;
}

/** Milliseconds for which the page relies on an answer whether an address is frozen. */
const FREEZE_CHECK_MS = 180_000;

/**
 * Serves as the first limit and as the growth for each call of showMore: 20, then 40, then 60.
 */
const STEP = 20;

/** The Wallet tab: the active wallet, its assets, and the actions for it. */
@Component({
  selector: 'w-home-page',
  imports: [
    PAGE_KIT,
    KIT_COMPONENTS,
    AddressHiddenPipe,
    AssetAmountComponent,
    AssetPictureComponent,
    ChainIconPipe,
    EntityListComponent,
    ForeignAddressComponent,
    IconComponent,
    InfiniteScrollDirective,
    ScannedPaymentComponent,
    SelectWalletListPage,
  ],
  templateUrl: './home-page.html',
})
export class HomePage extends PageBase {
  private readonly wallets = inject(WalletService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly chains = inject(ChainService);
  private readonly directory = inject(SelectWalletService);
  private readonly tabs = inject(TabShell, { optional: true });
  protected readonly links = inject(WalletLinks);
  protected readonly prices = inject(AssetPrices);
  protected readonly check = inject(AddressCheck);

  @PageBase.State() protected view?: WalletView;
  /** How many assets are drawn at most. Strangers can send hundreds. */
  @PageBase.State() protected shownCount = STEP;
  /** Set while the sheet is open in which the user switches to another wallet. */
  @PageBase.State() protected walletList?: WalletListData;

  /**
   * Has to emit its current state as soon as it is subscribed to: toSignal throws with requireSync
   * if no value is there at once.
   */
  private readonly online$ = NetworkPlugin.getOnlineStatus$();
  private readonly isOnline = toSignal(this.online$, { requireSync: true });
  /**
   * Being offline is tested first, so only one text appears even if the balances are outdated as
   * well.
   */
  protected readonly notice = computed(() => {
    if (!this.isOnline())
      return $localize`:@@home.offline:You are offline. These are your last known balances.`;
    if (this.wallets.isOutdated())
      return $localize`:@@home.unanswered:Balances could not be updated. Trying again…`;
    return undefined;
  });

  /**
   * All fields, also those declared further down such as refreshAssets and freezeChecks, are
   * initialised as soon as super() returns. The subscriptions may therefore use them even if a
   * value arrives at once.
   */
  constructor() {
    super();
    const active$ = this.wallets.lastWalletActivate_subject.pipe(filter((wallet) => wallet !== undefined));
    // The switchMap drops the stream of the previous wallet, so a slow read for it cannot replace
    // the view of the wallet that was activated after it.
    this.takeUntilDestroy(active$.pipe(switchMap((wallet) => this.follow(wallet)))).subscribe((view) => {
      this.view = view;
      void this.prices.refreshMarket();
    });
    // Compares keys, not objects: a new object for the same wallet starts no further requests
    // here, though the subscription above still reads the view again.
    const changes$ = active$.pipe(distinctUntilChanged((a, b) => a.addressKey === b.addressKey));
    this.takeUntilDestroy(changes$).subscribe((wallet) => {
      void this.wallets.getActivateWalletAssets();
      void this.checkAddressHasFreezed(wallet);
      void whenIdle().then(() => this.check.confirm(wallet));
    });
    // The first value is the state at subscription, not a change. Without the skip, a start with a
    // network would refresh a second time beside the request for the new wallet.
    const reconnections$ = this.online$.pipe(skip(1), filter(Boolean));
    this.takeUntilDestroy(reconnections$).subscribe(async () => {
      await this.refreshAssets.running; // a refresh that began without a network will fail soon
      void this.refreshAssets();
    });
    void this.prices.refreshPools();
  }

  /** Emits the stored assets, and emits them again whenever the wallet service has stored new ones. */
  private follow(wallet: ActiveWallet): Observable<WalletView> {
    // The subject carries the balances of a whole chain, by address. The entry of this wallet only
    // serves as a trigger: its content is dropped and the record is read from the store. As
    // distinctUntilChanged lets the first value through even if it is undefined, a wallet without
    // an entry is read too.
    return this.chains.getChainBalanceSubject(wallet.chain).pipe(
      map((balances) => balances[wallet.address]),
      distinctUntilChanged(),
      switchMap(() =>
        from(this.read(wallet)).pipe(
          catchError((error: unknown) => {
            // Caught inside the switchMap, so a failed read ends only itself and the last view
            // stays. Caught further out, it would end the stream, and later balances would not
            // reach the page.
            this.console.error(error);
            return EMPTY;
          }),
        ),
      ),
    );
  }

  private async read(wallet: ActiveWallet): Promise<WalletView> {
    const { assets, isFreezed = false } = await this.walletStore.getPublicAddressInfo(wallet.addressKey);
    // False for a wallet that is not imported, otherwise a flat list. Even an empty list is
    // truthy, so an imported wallet never falls through to the main wallet's record below.
    const imported = isImported(wallet) && (await this.walletStore.getPublicNotMainWalletList()).flat();
    const backedUp = imported
      ? imported.find(({ addressKey }) => addressKey === wallet.addressKey)
      : await this.wallets.getMainWalletInfo();
    // A missing record or flag counts as nothing left to back up.
    return { wallet, assets, isFreezed, skipBackup: backedUp?.skipBackup === true };
  }

  /** Whether the user has chosen digital property in place of assets. Chains without it show the assets anyway. */
  @PageBase.State() protected isPropertyChosen = false;
  @PageBase.State() protected isPropertySearched = false;
  private readonly entities = viewChild<{ refresh(): Promise<void> }>('entities');

  /** The wallet's chain, if the page shows digital property there. */
  protected propertyChainOf({ wallet }: WalletView): InternalChain | undefined {
    const { chain } = wallet;
    return isInternalChain(chain) && rowOf(chain)?.showsProperty ? chain : undefined;
  }

  /** Refreshes the list that the user sees and has pulled down. */
  protected refreshList(view?: WalletView): Promise<unknown> {
    // The choice alone is not enough, because it can outlast a switch to a chain without property.
    // The list must also be drawn; if any condition fails, the assets are refreshed.
    const entities = this.isPropertyChosen && view && this.propertyChainOf(view) && this.entities();
    return entities ? entities.refresh() : this.refreshAssets();
  }

  /** Runs when the user pulls the assets down, when they return to the page, and when the network is back. */
  @PageBase.OnResume()
  protected readonly refreshAssets = singleFlight(async () => {
    // Not awaited, so a pulled list is done as soon as the balances are; the pools arrive later
    // through a signal.
    void this.prices.refreshPools();
    await this.wallets.getActivateWalletAssets();
  });

  /**
   * The time of the last freeze request by address key, in milliseconds. It is lost with the page.
   */
  private readonly freezeChecks = new Map<string, number>();

  private async checkAddressHasFreezed({ addressKey, chain, address }: ActiveWallet): Promise<void> {
    // A wallet without an entry counts as asked infinitely long ago. With an entry 100,000 ms old
    // the method returns, with one 200,000 ms old it asks again.
    const isFresh = isRecent(this.freezeChecks.get(addressKey) ?? -Infinity, FREEZE_CHECK_MS);
    if (isFresh || !isInternalChain(chain)) return;
    // Noted before the request, so that switching away and back meanwhile does not send a second
    // one. A failure removes the entry, and the next change to this wallet asks again.
    this.freezeChecks.set(addressKey, Date.now());
    try {
      const { isFreezed } = await this.chains.getChainService(chain).getAddressInfo(address);
      await this.chains.updateChainAddressInfo(addressKey, { isFreezed });
      // The user may have switched wallets during the request, so the answer only goes into a view
      // of the same wallet.
      if (this.view?.wallet.addressKey === addressKey) this.view = { ...this.view, isFreezed };
    } catch (error) {
      this.freezeChecks.delete(addressKey);
      this.console.warn(error);
    }
  }

  protected showMore(): void {
    this.shownCount += STEP;
  }

  protected async openSelectWallet(): Promise<void> {
    this.walletList = await this.directory.getWalletListData();
  }

  protected onSelectWallet(wallet: ActiveWallet): void {
    // The view is not touched here: it follows once the wallet service announces the active
    // wallet.
    this.wallets.activate(wallet).catch(showFailure);
  }

  protected goToMint(): void {
    // Does nothing where the page is drawn outside the tabs.
    void this.tabs?.selectTab(2, 'mint');
  }

  protected goBackup({ wallet }: WalletView): void {
    // Undefined stands for the main wallet, whose backup covers the wallets that are not imported.
    void this.links.backUp('wallet/tabs', isImported(wallet) ? wallet : undefined);
  }

  protected goToReceive({ wallet: { chain, symbol, address, addressKey } }: WalletView): void {
    void this.nav.routeTo('wallet/home-receive', { chain, address, addressKey, assetType: symbol });
  }

  protected goToTokenDetails({ assetType, decimals }: ChainAddressAsset, { wallet }: WalletView): void {
    const { addressKey, chain } = wallet;
    void this.nav.routeTo('wallet/mnemonic/home-token-details', { assetType, decimals, addressKey, chain });
  }

  protected goToAddToken({ wallet }: WalletView): void {
    const { chain, addressKey, symbol: chainSymbol } = wallet;
    void this.nav.routeTo('wallet/home-add-token', { chain, addressKey, chainSymbol });
  }
}
