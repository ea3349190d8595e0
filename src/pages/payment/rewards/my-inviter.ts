/*
 * Lists the addresses that the payment service returns for the code in `sourceCode`, which is also
 * the page's title.
 */
import { Component, inject, input } from '@angular/core';
import { PagedList } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { PageBase } from '#shell/framework/bases';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { PaymentService } from '../client/payment-service';

/** The addresses that belong to an invite code. */
@Component({
  selector: 'ky-my-inviter',
  imports: [PAGE_KIT, PagedListComponent],
  template: `
    <common-page noScroll [headerTitle]="sourceCode()">
      <w-paged-list [list]="list" emptyText="No addresses" i18n-emptyText="@@invite.noAddresses">
        <ul class="px-5">
          @for (address of list.entries(); track address) {
            <li
              class="border-line border-b-(length:--ddpx) py-3 text-sm last:border-0"
              [voBreakEvenly]="address"
            ></li>
          }
        </ul>
      </w-paged-list>
    </common-page>
  `,
})
export class MyInviterComponent extends PageBase {
  readonly sourceCode = input('');

  private readonly paymentServer = inject(PaymentService);
  /**
   * The loader ignores page numbers and returns entries alone, since the service is asked by code
   * only. It reads `sourceCode` when it runs, not when the list is created.
   */
  protected readonly list = new PagedList(async () => ({
    entries: await this.paymentServer.getAddressByCode(this.sourceCode()),
  }));

  /**
   * The list is opened here and not beside its field, because Angular sets inputs only after the
   * field initialisers have run; until then, `sourceCode` has its default value.
   */
  @PageBase.OnInit()
  protected initMyInviterComponentInfo(): void {
    this.list.open();
  }
}
