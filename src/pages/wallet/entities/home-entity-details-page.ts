/*
 * Loads one entity by the id and chain in the page's query and shows it as a picture, a name and
 * two groups of rows. The spinner stays until the detail is stored, and a failure leads back to
 * the previous page after a pause. From here the user can open the entity's transaction in the
 * explorer or go to the partner's application.
 */
import { Component, inject } from '@angular/core';
import { ChainV2Service } from '#chains/chain-v2-service';
import type { InternalChain } from '#chains/vocabulary/chain-names';
import { DpType, WalletDpService, type DpDetail } from '#pages/payment/client/wallet-dp-service';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { DetailRowsComponent, type DetailRow } from '#pages/shared/detail-rows';
import { showFailure } from '#pages/shared/failures';
import { BrowserPlugin } from '#shell/device/app';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { addressHidden } from '#ui-kit/pipes/display-texts';
import { DayFormatPipe } from '#ui-kit/pipes/pipes';
import { PartnerApp } from './partner-app';

/**
 * Adds this page's path and query to the navigation's types, so that callers of routeTo() must
 * pass both values.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/home-entity-details': { entityId: string; chain: string };
  }
}

// How long the spinner is shown at least, before the entity or before a failure
const SHORTEST_LOADING_MS = 350;
/**
 * The pause after a failed request, before the message appears and the page closes.
 */
const FAILURE_MS = 2_000;

/** One entity of a chain's digital property: what it is, who made it and who owns it. */
@Component({
  selector: 'w-home-entity-details-page',
  imports: [ActionButtonComponent, DetailRowsComponent, IconComponent, PAGE_KIT, SpinnerComponent],
  providers: [DayFormatPipe],
  template: `
    <common-page contentSafeArea contentBackground="env-2">
      @if (dpInfo?.dpName) {
        <header class="grid justify-items-center gap-4 py-5 text-center">
          <img
            class="bg-line aspect-square w-56 max-w-full rounded-3xl object-cover"
            alt=""
            [src]="dpInfo!.pic"
          />
          <h2 class="text-title text-xl font-semibold wrap-anywhere">{{ dpInfo!.dpName }}</h2>
        </header>
        <div class="mb-6 grid gap-3">
          @for (group of groups; track $index) {
            <w-detail-rows [rows]="group" />
          }
          <button
            voRippleButton
            class="text-title flex min-h-12 items-center justify-between gap-3 rounded-2xl bg-white px-4 text-start text-sm"
            (click)="goScanDetail()"
          >
            <ng-container i18n="@@transaction.explorer">View in the explorer</ng-container>
            <ky-icon class="text-text" name="right" />
          </button>
        </div>
      } @else {
        <div class="text-text grid justify-items-center pt-32" role="status">
          <vo-spinner class="text-3xl" />
        </div>
      }
      <button footer wAction i18n="@@property.partner" (click)="goToNebrivo()">Open Nebrivo</button>
    </common-page>
  `,
})
export class HomeEntityDetailsPage extends PageBase {
  @PageBase.QueryParam('entityId') private readonly entityId!: string;
  @PageBase.QueryParam('chain') private readonly chain!: InternalChain;
  /**
   * Switches the template from the spinner to the content, so it is set last, when the rows are
   * ready.
   */
  @PageBase.State() protected dpInfo?: DpDetail;
  /**
   * Each inner array becomes one block of rows.
   */
  @PageBase.State() protected groups: readonly DetailRow[][] = [];

  private readonly properties = inject(WalletDpService);
  private readonly chains = inject(ChainV2Service);
  /**
   * The pipe is injected because the rows are built in code and not in the template. This is why
   * it is listed in the component's providers.
   */
  private readonly days = inject(DayFormatPipe);
  private readonly partner = inject(PartnerApp);

  @PageBase.OnInit()
  protected async pageInit(): Promise<void> {
    try {
      // Both run at the same time, so the shortest wait is not added to the request: an answer
      // after 100 ms is shown after 350 ms, one after 900 ms at once. A failed request does not
      // wait for the sleep to end.
      const [detail] = await Promise.all([
        this.properties.getDpDetail(this.entityId, this.chain),
        sleep(SHORTEST_LOADING_MS),
      ]);
      // Comes before dpInfo is set: if describe() throws, the spinner stays and the error is
      // handled like a failed request.
      this.groups = this.describe(detail);
      this.dpInfo = detail;
    } catch (error) {
      // A request that fails after 100 ms is thus reported after about 2,100 ms, with the spinner
      // shown until then.
      await sleep(FAILURE_MS);
      // The user may have left during the pause. Without this check, the message would appear on
      // another page, and going back would close that one.
      if (this.isDestroyed) return;
      showFailure(error);
      await this.nav.back();
    }
  }

  /**
   * Turns the detail into two groups: what the entity is, then who made and owns it, and since
   * when. The addresses are shortened for display, while the id is shown in full and can be
   * copied.
   */
  private describe(detail: DpDetail): DetailRow[][] {
    const { dpName, dpType, collectionName, creator, owner, issueAt, ownAt } = detail;
    // An empty or absent id in the answer is replaced by the one with which the page was opened.
    const entityId = detail.entityId || this.entityId;
    const showDpType =
      dpType === DpType.homogenization
        ? $localize`:@@property.typeLimited:Limited edition DP`
        : $localize`:@@property.typeNormal:Non Limited edition DP`;
    return [
      [
        { label: $localize`:@@property.name:Name`, text: dpName },
        { label: $localize`:@@property.collection:Collection`, text: collectionName },
        { label: $localize`:@@property.type:Type`, text: showDpType },
        { label: $localize`:@@property.chain:Network`, text: this.chain },
        { label: $localize`:@@property.id:DP ID`, text: entityId, copy: entityId },
      ],
      [
        { label: $localize`:@@property.creator:Creator`, text: addressHidden(creator) },
        { label: $localize`:@@property.issued:Issue time`, text: this.days.transform(issueAt) },
        { label: $localize`:@@property.owner:Owner`, text: addressHidden(owner) },
        { label: $localize`:@@property.owned:Owned since`, text: this.days.transform(ownAt) },
      ],
    ];
  }

  /**
   * The button exists only once dpInfo is set, so the assertion below holds.
   */
  protected async goScanDetail(): Promise<void> {
    const { scan } = this.chains.getChainInfo(this.chain);
    // The signature is encoded so that characters such as "+" or "&" stay part of its value.
    // Nothing is put between the explorer's address and the path, so `scan` must bring its own
    // separator.
    const url = `${scan}info/event?signature=${encodeURIComponent(this.dpInfo!.signature)}&trsType=1`;
    await BrowserPlugin.open({ url });
  }

  /**
   * PartnerApp itself turns to the web site if it finds no package. What is reported here are the
   * remaining errors, such as an app or a browser that does not open.
   */
  protected readonly goToNebrivo = singleFlight(() => this.partner.goToNebrivo().catch(showFailure));
}
