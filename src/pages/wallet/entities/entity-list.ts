/*
 * Shows the digital property of one address as a paged list of collections, of which at most one
 * is open, each with its own paged list of entities. An effect starts the list when it becomes
 * visible with a new chain or address, and a search starts it again with another keyword. Both set
 * the keyword first, because the page loader reads it when it builds its query. Pages after the
 * first are appended, whereas a fresh first page replaces the list but may take over entities that
 * are already loaded. A tap on an entity leads to one of two pages, depending on its type.
 */
import { Component, effect, inject, input, signal, untracked } from '@angular/core';
import { FormControl } from '@angular/forms';
import type { InternalChain } from '#chains/vocabulary/chain-names';
import {
  DpType,
  WalletDpService,
  type DpCollection,
  type DpEntity,
} from '#pages/payment/client/wallet-dp-service';
import { EmptyListComponent } from '#pages/shared/empty-list';
import { LoadFailureComponent } from '#pages/shared/load-failure';
import { PagedList, type ListPage } from '#pages/shared/paged-list';
import { SearchFormComponent } from '#pages/shared/search-form';
import { NavController } from '#shell/framework/navigation';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { IconComponent } from '#ui-kit/icons/icons';
import { InfiniteScrollDirective, InfiniteScrollSpinnerComponent } from '#ui-kit/lists/infinite-scroll';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import type { LimitedEdition } from './home-entity-list-page';

/** A collection, with the entities that the address owns. They are loaded when the collection is first opened. */
interface OwnedCollection extends DpCollection {
  readonly entities: PagedList<DpEntity>;
}

const COLLECTIONS_A_PAGE = 20;
const ENTITIES_A_PAGE = 10;

/** The digital property ("DP") of an address: collections to open, each with its entities. */
@Component({
  selector: 'w-entity-list',
  imports: [
    EmptyListComponent,
    IconComponent,
    InfiniteScrollDirective,
    InfiniteScrollSpinnerComponent,
    LoadFailureComponent,
    PAGE_KIT,
    SearchFormComponent,
    SpinnerComponent,
  ],
  templateUrl: './entity-list.html',
})
export class EntityListComponent {
  readonly address = input.required<string>();
  readonly chain = input.required<InternalChain>();
  /** Whether the list is visible. A hidden list loads nothing by itself. */
  readonly isShown = input(true);
  readonly showSearch = input(false);
  /** The scrolling element around the list. */
  readonly scroller = input.required<HTMLElement>();

  private readonly properties = inject(WalletDpService);
  private readonly nav = inject(NavController);

  /**
   * Templates reach only members of the class, so the enum is exposed here.
   */
  protected readonly DpType = DpType;
  /**
   * The text being typed. It has no effect on queries until searchEntity() copies it to the
   * keyword. As it is non-nullable, reset() brings back '' and not null, so trim() works on its
   * value.
   */
  protected readonly inputKeyword = new FormControl('', { nonNullable: true });
  private readonly keyword = signal('');
  protected readonly openFactoryId = signal<string | undefined>(undefined);
  /** The chain and the address whose list is shown. */
  private shownOwner?: string;
  /** Whether to reload the list once if a page brings nothing new: new collections may have shifted the pages. */
  private mayReload = true;

  /**
   * The loader gets no page number for the first page, hence the default of 1.
   */
  protected readonly collections = new PagedList<OwnedCollection>(
    (page = 1) => this.loadCollections(page),
    (shown, page, isFirst) => (isFirst ? this.renew(shown, page) : [...shown, ...page]),
  );

  constructor() {
    // The required inputs have no value yet while the constructor runs, so they are read in an
    // effect. It also depends on isShown, so an owner that changes while the list is hidden is
    // loaded once the list appears.
    effect(() => {
      const owner = `${this.chain()}-${this.address()}`;
      if (!this.isShown() || owner === this.shownOwner) return;
      this.shownOwner = owner;
      // Signals read during the restart, such as the keyword, must not become dependencies of the
      // effect.
      untracked(() => {
        this.inputKeyword.reset();
        this.begin('');
      });
    });
  }

  private begin(keyword: string): void {
    this.keyword.set(keyword);
    this.openFactoryId.set(undefined);
    this.mayReload = true;
    this.collections.restart();
  }

  refresh(): Promise<void> {
    this.mayReload = true;
    return this.collections.refresh();
  }

  /**
   * Loads the next page. If the list has not grown, it is reloaded from the start, but only once
   * until the next search, change of owner or refresh().
   */
  protected async loadMore(): Promise<void> {
    const shown = this.collections.entries().length;
    await this.collections.loadMore();
    if (this.collections.entries().length > shown || !this.mayReload) return;
    // Cleared before the reload, which calls the list directly: this component's refresh() would
    // set the flag again, and a list that no longer grows could be reloaded over and over.
    this.mayReload = false;
    await this.collections.refresh();
  }

  private async loadCollections(page: number): Promise<ListPage<OwnedCollection>> {
    // Read before the request, so that the entities of these collections are later queried with
    // the same owner and keyword, even if the inputs change meanwhile.
    const [address, chain, keyword] = [this.address(), this.chain(), this.keyword()];
    const { dataList, hasMore } = await this.properties.getAddressCollection(
      { address, page, pageSize: COLLECTIONS_A_PAGE, keyword },
      chain,
    );
    const isListed = ({ factoryId }: DpCollection) =>
      this.collections.entries().some((known) => known.factoryId === factoryId);
    // A known collection on a later page means that the pages have shifted. If one new collection
    // appears at the top, the 20th becomes the 21st and comes again on page 2. The page is then
    // dropped as a whole, and loadMore() sees that nothing was added and reloads.
    if (page > 1 && dataList.some(isListed)) return { entries: [] };
    const entries = dataList.map((collection) => ({
      ...collection,
      entities: this.entitiesOf(collection.factoryId, { address, chain, keyword }),
    }));
    return { entries, next: hasMore ? page + 1 : undefined };
  }

  /**
   * Collections keep their loaded entities. But if the number in any of them has changed, the open one closes, and all
   * load their entities again when they are opened.
   */
  private renew(
    shown: readonly OwnedCollection[],
    page: readonly OwnedCollection[],
  ): readonly OwnedCollection[] {
    const known = new Map(shown.map((collection) => [collection.factoryId, collection]));
    const isChanged = page.some(({ factoryId, dpAmount }) => {
      const before = known.get(factoryId);
      // A collection that was not listed before does not count as a change, but one whose amount
      // goes from 3 to 4 does.
      return before && before.dpAmount !== dpAmount;
    });
    if (!isChanged)
      return page.map((collection) => ({
        ...collection,
        entities: known.get(collection.factoryId)?.entities ?? collection.entities,
      }));
    // The new collections carry entity lists that nobody has opened yet, so none of them may be
    // shown as open.
    this.openFactoryId.set(undefined);
    return page;
  }

  private entitiesOf(
    factoryId: string,
    { chain, ...owner }: { address: string; keyword: string; chain: InternalChain },
  ): PagedList<DpEntity> {
    // Each collection pages on its own: while the server reports more, page 1 is followed by 2,
    // then 3. The owner and keyword stay those with which the collection was loaded.
    return new PagedList<DpEntity>(async (page = 1) => {
      const query = { ...owner, page, factoryId, pageSize: ENTITIES_A_PAGE };
      const { dataList, hasMore } = await this.properties.getAddressCollectiondpSet(query, chain);
      return { entries: dataList, next: hasMore ? page + 1 : undefined };
    });
  }

  protected toggle({ factoryId, entities }: OwnedCollection): void {
    this.openFactoryId.update((open) => (open === factoryId ? undefined : factoryId));
    // The signal is already updated here, so it is undefined if this tap closed the collection,
    // and nothing is loaded.
    if (this.openFactoryId()) entities.open();
  }

  /**
   * Ignored while the list is not ready or if the trimmed text is the keyword in force: " cat "
   * after "cat" does nothing.
   */
  protected searchEntity(): void {
    const keyword = this.inputKeyword.value.trim();
    if (this.collections.isReady() && keyword !== this.keyword()) this.begin(keyword);
  }

  protected goToDpDetails({ entityId, type, pic, quantity, name: dpName }: DpEntity): void {
    const [chain, address] = [this.chain(), this.address()];
    // A limited edition can have several entities with this owner, so it leads to a list of them,
    // while any other entity opens directly.
    if (type !== DpType.homogenization) {
      void this.nav.routeTo('wallet/mnemonic/home-entity-details', { entityId, chain });
      return;
    }
    const edition: LimitedEdition = { entityId, chain, pic, quantity, dpName, address };
    void this.nav.routeTo('wallet/mnemonic/home-entity-list', edition);
  }
}
