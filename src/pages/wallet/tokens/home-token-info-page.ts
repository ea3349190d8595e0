/*
 * Shows the details of the token named in the query, first from the store and then from the
 * chain's server. `getTokenDetail` fills `tokenInfo` with the stored record, and
 * `queryTokenDetail` merges the server's answer into it and stores the result. `rows` turns the
 * current `tokenInfo` into labelled lines, with a different set for internal and outside chains.
 * The query's own chain, name and address take precedence over the server's throughout.
 */
import { Component, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { DetailRowsComponent, type DetailRow } from '#pages/shared/detail-rows';
import { showFailure } from '#pages/shared/failures';
import { PageBase } from '#shell/framework/bases';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { amountFixed } from '#ui-kit/pipes/display-texts';
import { DayFormatPipe } from '#ui-kit/pipes/pipes';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainTokenDetail } from '#wallet/stores/wallet-records';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/home-token-info': TokenQuery;
  }
}

/** Identifies a token. Queries contain texts, so `decimals` may be one. */
export interface TokenQuery {
  readonly chain: string;
  readonly assetType: string;
  /** The issuer's address, or the contract's. Missing if it is unknown, and for the main asset of an outside chain. */
  readonly applyAddress?: string;
  readonly decimals?: string | number;
}

/** Shows who issued a token, when, and how much of it. */
@Component({
  selector: 'w-home-token-info-page',
  imports: [AssetPictureComponent, DetailRowsComponent, PAGE_KIT],
  providers: [DayFormatPipe],
  template: `
    <common-page contentSafeArea contentBackground="env-2" [headerTitle]="query.assetType">
      <header class="grid justify-items-center gap-3 pt-6 pb-8">
        <w-asset-picture
          class="text-6xl"
          [assetType]="query.assetType"
          [chain]="query.chain"
          [logoUrl]="tokenInfo.logoUrl"
          [contract]="query.applyAddress"
        />
        <h2 class="text-title text-center text-xl font-semibold wrap-anywhere">{{ query.assetType }}</h2>
      </header>
      <w-detail-rows class="mb-6 block" [rows]="rows" />
    </common-page>
  `,
})
export class HomeTokenInfoPage extends PageBase {
  @PageBase.QueryParams() protected readonly query!: TokenQuery;
  /**
   * Empty until the store has answered, so each field may be missing and `rows` must cope with
   * that.
   */
  @PageBase.State() protected tokenInfo: Partial<ChainTokenDetail> = {};

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly days = inject(DayFormatPipe);

  /** Shows the stored details until the chain's server has answered. */
  @PageBase.OnInit()
  protected async getTokenDetail(): Promise<void> {
    const { chain, assetType, applyAddress } = this.query;
    try {
      // Must come first, because `queryTokenDetail` merges the answer into this record. If the
      // server then fails, the stored details stay on screen below the error.
      this.tokenInfo = await this.walletStore.getChainTokenDetail(chain, assetType, applyAddress);
      await this.queryTokenDetail();
    } catch (error) {
      showFailure(error);
    }
  }

  private async queryTokenDetail(): Promise<void> {
    const { chain, assetType, applyAddress = '' } = this.query;
    const service = this.chains.getChainService(chain);
    const answer = await service.getTokenDetail({ assetType, address: applyAddress });
    // The addresses are compared only if both are known. A query without an address accepts the
    // answer, and a mismatch leaves the stored details as they are.
    const address = answer.applyAddress ?? '';
    // Servers of outside chains search only by name, and may find another token with the same name.
    if (applyAddress && address && !(await this.chains.isAddressEqual(chain, applyAddress, address))) return;
    // Keep the app's own names: servers use others for the chain, and another form of Tron's addresses.
    const own = { chain, assetType, applyAddress: applyAddress || address };
    // Later parts win: the answer overrides the stored record, and `own` overrides both. The
    // record is thus saved under the same chain and name with which `getTokenDetail` reads the
    // store.
    const detail = { ...this.tokenInfo, ...answer, ...own };
    this.tokenInfo = detail;
    await this.walletStore.updateChainTokenDetail(detail);
  }

  /**
   * Builds the lines anew at each read, so they follow `tokenInfo` without any further state.
   */
  protected get rows(): DetailRow[] {
    const { chain, assetType } = this.query;
    const { publishTime, project, website, genesisAddress } = this.tokenInfo;
    const { issuedAssetPrealnum, remainAssetPrealnum, frozenMainAssetPrealnum } = this.tokenInfo;
    // Uses `||` so that an empty address in the query also falls back to the one from the store or
    // the server.
    const applyAddress = this.query.applyAddress || this.tokenInfo.applyAddress;
    const { symbol } = this.chains.getChainInfo(chain);
    const issued = $localize`:@@tokens.issued:Issued amount`;
    const published = fact(
      $localize`:@@tokens.published:Issue date`,
      publishTime ? this.days.transform(publishTime, 'YYYY-MM-DD') : '',
    );
    if (!isInternalChain(chain)) {
      return [
        fact($localize`:@@tokens.project:Project`, project),
        fact($localize`:@@tokens.website:Website`, website),
        address($localize`:@@tokens.contract:Contract address`, applyAddress),
        fact(issued, this.amount(issuedAssetPrealnum)),
        published,
      ];
    }
    const frozen = fact(
      $localize`:@@tokens.frozen:Frozen ${symbol}:symbol:`,
      this.amount(frozenMainAssetPrealnum, symbol),
    );
    // The main asset itself gets no line for the frozen amount. An unknown remaining amount still
    // names its unit, as in "-- ABC".
    return [
      published,
      ...(assetType === symbol ? [] : [frozen]),
      fact(issued, this.amount(issuedAssetPrealnum, assetType)),
      fact(
        $localize`:@@tokens.remaining:Remaining amount`,
        this.amount(remainAssetPrealnum, assetType) || `${UNKNOWN} ${assetType}`,
      ),
      address($localize`:@@tokens.issuer:Issuer address`, applyAddress),
      address($localize`:@@tokens.genesis:Genesis address`, genesisAddress),
    ];
  }

  /** An amount in whole units; empty if it is unknown. */
  private amount(units = '', unit = ''): string {
    // An empty text passes straight through, so that `fact` can replace it with the dashes. The
    // text "0" is truthy, so an amount of zero is formatted like any other.
    return units && `${amountFixed(units, this.query.decimals, { round: true, useGrouping: true })} ${unit}`;
  }
}

/**
 * These constants may stand below the class because `rows` reads them only when it runs, after the
 * module has been evaluated.
 */
const UNKNOWN = '--';
const fact = (label: string, text?: string): DetailRow => ({ label, text: text || UNKNOWN });
/**
 * `copy` gets the original text and not the dashes, so an unknown address offers no placeholder to
 * copy.
 */
const address = (label: string, text?: string): DetailRow => ({ ...fact(label, text), copy: text });
