/*
 * Lists the chains of the stored main wallets and returns the tapped one to the page that opened
 * this one. The wallets are read once the page is ready and reduced to chain, symbol and icon
 * name, which is also the form in which the choice is returned.
 */
import { Component, inject, Output } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { addressTypeOf, type AddressType } from './address-types';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime/select-address-type': NoQuery;
  }
}

/** Lets the user choose one of the chains on which the identity wallet has a wallet. */
@Component({
  selector: 'w-select-address-type-page',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <common-page contentBackground="env-2">
      <ul listFadeInRight class="mx-5 my-3 overflow-hidden rounded-2xl bg-white py-1">
        @for (item of chainList; track item.chain) {
          <li>
            <button
              voRippleButton
              class="flex min-h-16 w-full items-center gap-3 px-4 text-start -outline-offset-2"
              (click)="select(item)"
            >
              <ky-icon class="text-4xl" [name]="item.iconName" />
              {{ item.chain }}
            </button>
          </li>
        }
      </ul>
    </common-page>
  `,
})
export class SelectAddressTypePage extends PageBase {
  @Output() readonly returnValue$ = new ReturnValueSubject<AddressType>();
  /**
   * Empty until the wallets have been read, so the page first draws an empty list.
   */
  @PageBase.State() protected chainList: readonly AddressType[] = [];
  private readonly walletStore = inject(WalletDataStorageService);

  @PageBase.OnReady()
  protected async initMenu(): Promise<void> {
    // Drops the other wallet fields and derives the icon: chain "Foo" with symbol "BAR" gives
    // "Foo-bar". The index that `map` also passes is ignored.
    this.chainList = (await this.walletStore.getAllChainMainWallet()).map(addressTypeOf);
  }

  protected select(item: AddressType): void {
    // The value is handed over before the page is left, as in the modify page.
    this.returnValue$.return(item);
    this.nav.back();
  }
}
