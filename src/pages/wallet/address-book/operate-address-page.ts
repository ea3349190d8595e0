/*
 * Offers copying, editing and deleting for the single entry that its parent binds to `data`.
 * Editing hands the whole entry to the modify page, while deleting happens here after a
 * confirmation and is reported through `returnValue$`. Copying and cancelling change nothing in
 * the store.
 */
import { Component, inject, input, Output } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressBook } from '#wallet/stores/wallet-records';

/** A sheet with the actions for an entry of the address book. Returns a value when the entry has been deleted. */
@Component({
  selector: 'w-operate-address-page',
  imports: [PAGE_KIT],
  template: `
    <common-page hideHeader>
      <div class="grid gap-2 px-5 py-6">
        <button voRippleButton [wClickToCopy]="data().address" i18n="@@addressBook.copy" (click)="nav.back()">
          Copy Address
        </button>
        <button voRippleButton i18n="@@addressBook.edit" (click)="editAddress()">Edit</button>
        <button voRippleButton class="text-error" i18n="@@addressBook.delete" (click)="deleteAddress()">
          Delete
        </button>
        <button voRippleButton class="text-text" i18n="@@addressBook.cancel" (click)="nav.back()">
          Cancel
        </button>
      </div>
    </common-page>
  `,
  styles: `
    @layer components {
      button {
        height: 48px;
        border-radius: 12px;
        font-weight: 500;
      }
    }
  `,
})
export class OperateAddressPage extends PageBase {
  /**
   * A required input can be read only after the parent has bound it, so field initializers and the
   * constructor must not call it.
   */
  readonly data = input.required<ChainAddressBook>();
  @Output() readonly returnValue$ = new ReturnValueSubject<{ readonly isRefresh: true }>();
  private readonly walletStore = inject(WalletDataStorageService);

  protected async editAddress(): Promise<void> {
    // The record travels as the query. Its `addressBookId` makes the resolver of the modify page
    // edit this entry instead of starting a new one.
    await this.nav.routeTo('wallet/mime/modify-address', this.data());
  }

  protected async deleteAddress(): Promise<void> {
    const isSure = await this.confirm({
      headerTitle: $localize`:@@addressBook.confirmDelete:Are you sure you want to delete this address?`,
      footerTheme: 'warn',
    });
    if (!isSure) return;
    try {
      await this.walletStore.deleteChainAddressBook(this.data().addressBookId);
      // Comes after the awaited deletion, so a failure shows its message without reporting a
      // deleted entry.
      this.returnValue$.return({ isRefresh: true });
    } catch (error) {
      showFailure(error);
    }
  }
}
