/*
 * Shows the picture, name and size of a limited edition and, below, the ids of those of its
 * entities that one address owns. The header needs no request, since its data come with the
 * navigation, whereas the ids are loaded when the page starts. A tap on an id opens the details
 * page on the same chain.
 */
import { Component, inject } from '@angular/core';
import type { InternalChain } from '#chains/vocabulary/chain-names';
import { WalletDpService } from '#pages/payment/client/wallet-dp-service';
import { EmptyListComponent } from '#pages/shared/empty-list';
import { LoadFailureComponent } from '#pages/shared/load-failure';
import { PagedList } from '#pages/shared/paged-list';
import { PageBase } from '#shell/framework/bases';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/**
 * The whole description is the query of this page, so whoever navigates here must supply each
 * field of it.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/home-entity-list': LimitedEdition;
  }
}

/** A limited edition, described by the entity that the user tapped. */
export interface LimitedEdition {
  /**
   * Sent with the address to find the owned entities of the same edition, so any entity of the
   * edition that is passed here stands for all of it.
   */
  readonly entityId: string;
  /**
   * Used for the request, and passed on to the details page.
   */
  readonly chain: InternalChain;
  /**
   * Shown at once in the header, while the ids are still loading.
   */
  readonly pic: string;
  /** How many entities the edition has in all. */
  readonly quantity: number | string;
  readonly dpName: string;
  /** The owner's address. */
  readonly address: string;
}

/** Lists the entities of a limited edition that an address owns. */
@Component({
  selector: 'w-home-entity-list-page',
  imports: [EmptyListComponent, IconComponent, LoadFailureComponent, PAGE_KIT, SpinnerComponent],
  template: `
    <common-page contentSafeArea contentBackground="env-2">
      <header class="flex items-center gap-4 py-5">
        <img class="bg-line size-24 shrink-0 rounded-2xl object-cover" alt="" [src]="edition.pic" />
        <div class="min-w-0">
          <h2 class="text-title text-xl font-semibold wrap-anywhere">{{ edition.dpName }}</h2>
          <p class="text-text mt-1 text-sm" i18n="@@property.quantity">
            {{ edition.quantity }} in this edition
          </p>
        </div>
      </header>
      @if (!owned.isReady()) {
        <div class="text-text grid justify-items-center py-16" role="status">
          <vo-spinner class="text-3xl" />
        </div>
      } @else if (owned.failure()) {
        <w-load-failure [load]="owned.loadMore" />
      } @else {
        <ul class="mb-6 rounded-2xl bg-white py-1">
          @for (entityId of owned.entries(); track entityId) {
            <li>
              <button
                voRippleButton
                class="flex min-h-12 w-full items-center justify-between gap-3 px-4 py-2 text-start text-sm"
                (click)="goToDetails(entityId)"
              >
                <span class="text-title min-w-0" [voBreakEvenly]="entityId"></span>
                <ky-icon
                  role="img"
                  class="text-text"
                  name="right"
                  aria-label="DP Details"
                  i18n-aria-label="@@property.detailsTitle"
                />
              </button>
            </li>
          } @empty {
            <li><w-empty-list class="!pt-8 pb-8" i18n="@@property.empty">No DP found</w-empty-list></li>
          }
        </ul>
      }
    </common-page>
  `,
})
export class HomeEntityListPage extends PageBase {
  /**
   * Filled from the page's query. It is read by the template, by the loader below and on a tap.
   */
  @PageBase.QueryParams() protected readonly edition!: LimitedEdition;

  private readonly properties = inject(WalletDpService);
  /**
   * The loader reads the edition when it runs and not when this field is created, because the
   * query need not be there yet during construction.
   */
  protected readonly owned = new PagedList<string>(async () => {
    const { address, entityId, chain } = this.edition;
    // Without a `next`, this is the only page: the service returns all ids in one answer. The
    // template tracks the rows by id, so an id should occur only once.
    return { entries: await this.properties.getDpEntityId({ address, entityId }, chain) };
  });

  @PageBase.OnInit()
  protected load(): void {
    // Starts the request. The template then follows the state of the list: a spinner, a failure
    // with a way to load again, or the ids.
    this.owned.open();
  }

  /**
   * An id alone does not tell the chain, so the edition's chain goes with it. The address is not
   * needed there, as the details page gets the owner from the server.
   */
  protected goToDetails(entityId: string): void {
    void this.nav.routeTo('wallet/mnemonic/home-entity-details', { entityId, chain: this.edition.chain });
  }
}
