import { Component, inject, Output } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { EmptyListComponent } from '#pages/shared/empty-list';
import { showFailure } from '#pages/shared/failures';
import { PageBase } from '#shell/framework/bases';
import { PageReturnController, ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { InfiniteScrollDirective } from '#ui-kit/lists/infinite-scroll';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressBook } from '#wallet/stores/wallet-records';
import { ModifyAddressPage } from './modify-address-page';
import { OperateAddressPage } from './operate-address-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime/address-book': { chain?: string; symbol?: string };
  }
}

const STEP = 50;

/** The saved addresses. If opened with a `chain` (and its `symbol`), returns the address that the user taps. */
@Component({
  selector: 'w-address-book-page',
  imports: [EmptyListComponent, IconComponent, InfiniteScrollDirective, OperateAddressPage, PAGE_KIT],
  templateUrl: './address-book-page.html',
})
export class AddressBookPage extends PageBase {
  @Output() readonly returnValue$ = new ReturnValueSubject<{ readonly selectAddress: string }>();
  @PageBase.QueryParam('chain') protected chain?: string;
  @PageBase.QueryParam('symbol') protected symbol?: string;

  @PageBase.State() protected addressList?: readonly ChainAddressBook[];
  /** How many entries are drawn at most. A thousand at once would take seconds. */
  @PageBase.State() protected shownCount = STEP;
  /** The entry whose actions are shown in a sheet. */
  @PageBase.State() protected selectdAddress?: ChainAddressBook;

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly entryReturn = new PageReturnController(this, ModifyAddressPage);

  @PageBase.OnInit()
  protected watchPageReturn(): void {
    this.takeUntilDestroy(this.entryReturn.pageReturn$).subscribe(() => void this.initMenu());
  }

  @PageBase.OnInit()
  protected async initMenu(): Promise<void> {
    try {
      const entries = await this.walletStore.getAllChainAddressBook();
      const chains = this.chains.supportChainList().map(({ chain }) => chain as string);
      this.addressList = entries
        .filter(({ chain }) => !this.chain || chain === this.chain)
        .sort((a, b) => chains.indexOf(a.chain) - chains.indexOf(b.chain) || byName.compare(a.name, b.name));
    } catch (error) {
      showFailure(error);
    }
  }

  protected showMore(): void {
    this.shownCount += STEP;
  }

  protected selectSheet(entry: ChainAddressBook): void {
    if (!this.chain) {
      this.selectdAddress = entry;
      return;
    }
    this.returnValue$.return({ selectAddress: entry.address });
    this.nav.back();
  }
}

/** Sorts Chinese names by their sound, in every language of the app. "a" and "A" count as the same. */
const byName = new Intl.Collator('zh-CN', { sensitivity: 'accent' });
