/*
 * Lists the invite codes with a mark at the current one, and returns the tapped one to the opener.
 * The entries come from `PaymentService` through a `PagedList`, and the template tracks them by
 * code, so a code should occur only once. `opened` holds a single code, so showing the addresses
 * of one entry hides those of another.
 */
import { Component, inject, input, Output } from '@angular/core';
import { PagedList } from '#pages/shared/paged-list';
import { PagedListComponent } from '#pages/shared/paged-list-view';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { PaymentService } from '../client/payment-service';
import { AddressListComponent } from './address-list';

/**
 * The result is an object whose key has the same name as the input that marks the current code.
 */
export interface InviteCodeChoice {
  readonly selectInviteCode: string;
}

/** Lets the user pick one of their invite codes. Each code belongs to some of the user's addresses. */
@Component({
  selector: 'ky-my-invite-code-component',
  imports: [AddressListComponent, IconComponent, PAGE_KIT, PagedListComponent],
  template: `
    <common-page noScroll headerTitle="My Invite Code" i18n-headerTitle="@@invite.myCode">
      <w-paged-list [list]="list" emptyText="No invite codes yet" i18n-emptyText="@@invite.noCodes">
        <ul class="px-5">
          @for (entry of list.entries(); track entry.inviteCode) {
            @let isOpen = opened === entry.inviteCode;
            <li class="border-line border-b-(length:--ddpx) last:border-0">
              <div class="flex items-center">
                <button
                  voRippleButton
                  class="flex min-h-14 min-w-0 flex-1 items-center gap-3 text-start"
                  [attr.aria-current]="entry.inviteCode === selectInviteCode()"
                  (click)="select(entry.inviteCode)"
                >
                  <span class="border-line grid size-6 shrink-0 place-items-center rounded-lg border">
                    @if (entry.inviteCode === selectInviteCode()) {
                      <ky-icon name="language-selected" />
                    }
                  </span>
                  <b class="min-w-0 font-semibold wrap-anywhere">{{ entry.inviteCode }}</b>
                </button>
                <button
                  voRippleButton
                  class="bg-env-2 min-h-11 shrink-0 rounded-full px-4 text-sm"
                  i18n="@@invite.addressDetail"
                  [attr.aria-expanded]="isOpen"
                  (click)="opened = isOpen ? undefined : entry.inviteCode"
                >
                  Addr Detail
                </button>
              </div>
              @if (isOpen) {
                <w-address-list class="block max-h-80 overflow-auto pb-3" [addresses]="entry.addresses" />
              }
            </li>
          }
        </ul>
      </w-paged-list>
    </common-page>
  `,
})
export class MyInviteCodeComponent extends PageBase {
  /**
   * With the default '', no entry that has a code is marked.
   */
  readonly selectInviteCode = input('');
  /**
   * Carries the choice to the opener. This component stores nothing itself.
   */
  @Output() readonly returnValue$ = new ReturnValueSubject<InviteCodeChoice>();

  private readonly paymentServer = inject(PaymentService);
  /**
   * The loader takes no page number and returns nothing but `entries`, so calling it again asks
   * for the same list again.
   */
  protected readonly list = new PagedList(async () => ({
    entries: await this.paymentServer.getMyInviteCodeAddress(),
  }));
  /** The code whose addresses are shown. */
  @PageBase.State() protected opened?: string;

  @PageBase.OnInit()
  protected getMyInviteCodeAddress(): void {
    // Not awaited: the page appears at once, and the template's list view receives the same
    // `PagedList`.
    this.list.open();
  }

  /**
   * The mark does not move here, because it follows the input, which belongs to the opener.
   * Tapping the marked code returns it once more.
   */
  protected select(selectInviteCode: string): void {
    this.returnValue$.return({ selectInviteCode });
  }
}
