/*
 * Lists a chain's tokens page by page and adds or removes them for one address. The list calls
 * `queryTokenList` for each page, and the first page also re-reads the address's stored assets,
 * against which `isAdded` compares each token. A search changes the keywords and restarts the
 * list. A tap goes through a queue to `change`, which updates the store, informs the wallet
 * service and reads the assets again.
 */
import { Component, inject } from '@angular/core';
import { FormControl } from '@angular/forms';
import { ChainService } from '#chains/chain-service';
import type { TokenEntry } from '#chains/chain-contract';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { isSameContract, namesakeOf } from '#chains/vocabulary/known-tokens';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { showFailure } from '#pages/shared/failures';
import { PagedList, type ListPage } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { SearchFormComponent } from '#pages/shared/search-form';
import { PageBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressHiddenPipe } from '#ui-kit/pipes/pipes';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, ChainAddressAsset } from '#wallet/stores/wallet-records';
import type { TokenQuery } from './home-token-info-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-add-token': { chain: string; addressKey: AddressKey; chainSymbol: string };
  }
}

const PAGE_SIZE = 200;

/** Lets the user choose which of the chain's tokens are listed for an address. */
@Component({
  selector: 'w-home-add-token-page',
  imports: [
    AddressHiddenPipe,
    AssetPictureComponent,
    IconComponent,
    PAGE_KIT,
    PagedListComponent,
    SearchFormComponent,
  ],
  templateUrl: './home-add-token-page.html',
})
export class HomeAddTokenPage extends PageBase {
  @PageBase.QueryParam('chain') protected readonly chain: string = '';
  @PageBase.QueryParam('addressKey') private readonly addressKey: AddressKey = '';
  @PageBase.QueryParam('chainSymbol') protected readonly chainSymbol: string = '';

  /** The assets that are listed for the address now. */
  @PageBase.State() private showAsset: readonly ChainAddressAsset[] = [];
  /**
   * What the user is typing. `searchKeywords` holds the words that the list was last started with,
   * and changes only in `search`.
   */
  @PageBase.State() protected readonly inputKeywords = new FormControl('', { nonNullable: true });
  private searchKeywords = '';
  protected readonly tokenListInfo = new PagedList<TokenEntry>((page) => this.queryTokenList(page));
  protected readonly texts = {
    add: $localize`:@@tokens.add:Add`,
    remove: $localize`:@@tokens.remove:Remove`,
  };

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly wallets = inject(WalletService);

  protected get isLarkspireChain(): boolean {
    return isInternalChain(this.chain);
  }

  protected get placeholder(): string {
    return this.isLarkspireChain
      ? $localize`:@@tokens.name:Token Name`
      : $localize`:@@tokens.nameOrContract:Token Name/Contract Address`;
  }

  @PageBase.OnInit()
  protected getTokenList(): void {
    this.tokenListInfo.open();
  }

  private async queryTokenList(page = 1): Promise<ListPage<TokenEntry>> {
    // Only the first page needs this, since a restart begins there too and `change` reads the
    // assets again itself.
    if (page === 1) await this.readAddress();
    // Kept for the whole request, so that the server's search and the match of the main asset
    // below use the same words even if the user searches again meanwhile.
    const keywords = this.searchKeywords;
    const service = this.chains.getChainService(this.chain);
    const { dataList } = await service.getTokenList({ page, pageSize: PAGE_SIZE, keywords });
    // Drops the chain's main asset from the answer, because the first page puts it at the top
    // itself.
    const tokens = dataList.filter(({ assetType }) => assetType !== this.chainSymbol);
    // An empty search matches any symbol, so the unfiltered list starts with the main asset.
    const isMainFound = this.chainSymbol.toLowerCase().includes(keywords.toLowerCase());
    return {
      entries: page === 1 && isMainFound ? [await this.mainAsset(), ...tokens] : tokens,
      next: dataList.length < PAGE_SIZE ? undefined : page + 1,
    };
  }

  private async mainAsset(): Promise<TokenEntry> {
    const { chain } = this;
    const { symbol: assetType, decimals } = this.chains.getChainInfo(chain);
    const main = { assetType, decimals, logoUrl: '' };
    // On outside chains the main asset has no contract, so `applyAddress` stays unset. On internal
    // chains the genesis address stands in as its issuer.
    if (!isInternalChain(chain)) return main;
    return { ...main, applyAddress: await this.chains.getChainService(chain).getGenesisAddress() };
  }

  private async readAddress(): Promise<void> {
    this.showAsset = (await this.walletStore.getPublicAddressInfo(this.addressKey)).assets;
  }

  protected search(): void {
    const keywords = this.inputKeywords.value.trim();
    if (keywords === this.searchKeywords) return;
    // Set before the restart, because `queryTokenList` reads the words from this field.
    this.searchKeywords = keywords;
    this.tokenListInfo.restart();
  }

  protected gotoTokenDetail({ applyAddress, assetType, decimals }: TokenEntry): void {
    // Passes only what identifies the token; the detail page loads the logo and the rest itself.
    const query: TokenQuery = { chain: this.chain, applyAddress, assetType, decimals };
    void this.nav.routeTo('wallet/home-token-info', query);
  }

  /** Anybody can issue a token under any name, so the contract identifies it on outside chains. */
  protected isAdded({ assetType, applyAddress }: TokenEntry): boolean {
    return this.showAsset.some(
      (asset) =>
        asset.assetType === assetType &&
        (this.isLarkspireChain || isSameContract(this.chain, asset.contractAddress, applyAddress)),
    );
  }

  /** Handles taps one after the other, so that each sees what the previous one has stored. */
  protected changeIcon(token: TokenEntry): void {
    // The `catch` shows the failure and also leaves a resolved promise behind. Without it, one
    // failed change would block all later taps.
    this.changes = this.changes.then(() => this.change(token)).catch(showFailure);
  }
  private changes = Promise.resolve();

  private async change(token: TokenEntry): Promise<void> {
    const { assetType, decimals, logoUrl, applyAddress: contractAddress } = token;
    // Decided once, when this tap's turn comes. A search can replace `showAsset` during the waits
    // below, and the tap must not turn from adding into removing halfway.
    const isAdded = this.isAdded(token);
    // Only adding may need the user's consent. A refusal ends here, before anything is stored.
    if (!isAdded && !(await this.confirmName(token))) return;
    // The token goes into `delAssets` even when it is being added: `listToken` then adds the new
    // entry, which replaces one of the same name, as the dialog tells the user.
    const options = { delAssets: [token], isCustomAssets: true };
    await this.walletStore.updateChainAddressAssetsInfo(this.addressKey, [], options);
    if (isAdded) await this.wallets.publishAssets(this.addressKey);
    else await this.wallets.listToken(this.addressKey, { assetType, decimals, logoUrl, contractAddress });
    // Updates the icons, and gives the next tap in the queue the new state.
    await this.readAddress();
  }

  /**
   * Transfers name a token only by its symbol. If a token of an outside chain could be taken for a well-known one, asks
   * the user to confirm.
   */
  private async confirmName({ assetType, applyAddress = '' }: TokenEntry): Promise<boolean> {
    // Internal chains are exempt, as in `isAdded`, where the symbol alone identifies their tokens.
    const namesake = this.isLarkspireChain ? undefined : namesakeOf(this.chain, applyAddress, assetType);
    if (!namesake) return true;
    return this.confirm({
      headerTitle: $localize`:@@tokens.namesakeTitle:Same name, different token`,
      bodyMessage: $localize`:@@tokens.namesake:This is not the well-known ${namesake}:asset:, but a different token. If you add it, it replaces any token of that name in your token list. Check its contract address first.`,
      confirmText: $localize`:@@tokens.addAnyway:Add anyway`,
      footerTheme: 'warn',
    });
  }
}
