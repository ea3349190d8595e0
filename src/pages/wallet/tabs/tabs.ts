import { Component, inject, viewChildren, ViewContainerRef, type Type } from '@angular/core';
import { NEVER } from 'rxjs';
import type { NoQuery } from '#shell/framework/navigation';
import { loadOnce } from '#toolkit/call-once';
import { SplashScreenPlugin } from '#shell/device/bars';
import { PageBase, type PauseReason } from '#shell/framework/bases';
import { StandardDialogs } from '#shell/framework/dialogs';
import { explainMissingPage } from '#shell/framework/missing-page';
import { whenIdle } from '#shell/framework/pacing';
import { ThemeStorageDirective } from '#shell/framework/theme-storage';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService } from '#wallet/services/wallet-service';
import { HomePage } from '../home/home-page';
import { TabShell, type TabPage } from './tab-shell';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/tabs': NoQuery;
  }
}

interface TabLink {
  readonly href: string;
  readonly icon: string;
  /** The tab's name for screen readers, because the bar only shows icons. */
  readonly label_text: string;
  readonly load: () => Promise<Type<TabPage>>;
}

/** The app's main page. Each tab's page is created when first opened or when the phone is idle. */
@Component({
  selector: 'w-tabs',
  imports: [IconComponent, PAGE_KIT],
  hostDirectives: [ThemeStorageDirective],
  providers: [{ provide: TabShell, useExisting: TabsComponent }],
  templateUrl: './tabs.html',
  styleUrl: './tabs.css',
})
export class TabsComponent extends PageBase implements TabShell {
  protected readonly links: readonly TabLink[] = [
    {
      href: 'home',
      icon: 'btn-wallet',
      label_text: $localize`:@@tabs.wallet:Wallet`,
      load: async () => HomePage,
    },
    {
      href: 'swap',
      icon: 'btn-swap',
      label_text: $localize`:@@tabs.swap:Swap`,
      load: async () => (await import('#pages/payment/swap/swap-page')).SwapPage,
    },
    {
      href: 'mint',
      icon: 'btn-redemption',
      label_text: $localize`:@@tabs.mint:Mint`,
      load: async () => (await import('#pages/payment/staking/staking-page')).StakingPage,
    },
    {
      href: 'mime',
      icon: 'btn-me',
      label_text: $localize`:@@tabs.me:Me`,
      load: async () => (await import('../me/mime-page')).MimePage,
    },
  ];
  @PageBase.State() selectIndex = 0;

  private readonly panels = viewChildren('panel', { read: ViewContainerRef });
  private readonly pages = this.links.map(({ load }, index) =>
    loadOnce(async () => {
      const type = await load();
      return this.panels()[index]!.createComponent(type).instance;
    }),
  );

  constructor() {
    super();
    inject(ThemeStorageDirective).background = 'primary';
  }

  /** Opens a tab. Does nothing if its page is shown already. */
  async selectTab(index: number, subTab?: string): Promise<void> {
    if (index === this.selectIndex && this.panels()[index]!.length > 0) return;
    this.selectIndex = index;
    try {
      (await this.pages[index]!()).updatePageInfo?.(subTab);
    } catch (error) {
      this.console.warn(error);
      await explainMissingPage(this.links[index]!.href, false, this.injectorForceGet(StandardDialogs));
    }
  }

  @PageBase.AfterViewInit()
  protected async buildPages(): Promise<void> {
    void SplashScreenPlugin.hide();
    for (const build of this.pages) {
      // If a page cannot be loaded now, opening its tab tries again.
      await build().catch((error: unknown) => this.console.warn(error));
      await whenIdle();
      if (this.isDestroyed) return;
    }
    // Load the receive page ahead, so that it also opens without a network.
    await import('../receive/home-receive-page').catch((error: unknown) => this.console.warn(error));
    await this.injectorForceGet(AddressCheck)
      .run()
      .catch((error: unknown) => this.console.warn(error));
  }

  /** Shows the requests of other apps on the Tessel platform, now that the app is unlocked. */
  @PageBase.OnReady()
  protected async openRequestDesk(): Promise<void> {
    if (!this.environment.TESSEL_APP) return;
    const { RequestDesk } = await import('../dapp-requests/request-desk');
    if (this.isDestroyed) return;
    // closes the desk when the tabs are destroyed
    this.takeUntilDestroy(NEVER).subscribe({ complete: this.injectorForceGet(RequestDesk).open() });
  }

  /** Reads the wallet again, because other pages may have changed it. */
  @PageBase.OnResume()
  protected async takeUp(): Promise<void> {
    try {
      await this.injectorForceGet(WalletService).initMainWallet();
    } catch (error) {
      this.console.warn(error);
    }
  }

  override ngOnPause(reason: PauseReason): void {
    super.ngOnPause(reason);
    void this.pages[this.selectIndex]!().then((page) => page.ngOnPause(reason));
  }

  override ngOnResume(reason: PauseReason): void {
    super.ngOnResume(reason);
    void this.pages[this.selectIndex]!().then((page) => page.ngOnResume(reason));
  }
}
