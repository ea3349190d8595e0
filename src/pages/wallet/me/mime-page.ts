/*
 * Draws the Me tab from two fixed lists, one of banners and one of menu entries, whose buttons
 * route to the address in their entry. The version row stands apart because it starts an action:
 * it opens the upgrade dialog, and reports back only if there is nothing newer or the check
 * failed. Its dot comes from the upgrade service and can appear without a tap.
 */
import { Component, inject } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { PageBase } from '#shell/framework/bases';
import { NamedDialogs } from '#shell/framework/dialogs';
import type { NoQuery, PageAddress } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { VersionUpgradeService } from '#shell/services/version-upgrade';
import { LoadingWrapperComponent } from '#ui-kit/components/loading-wrapper';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/**
 * Merges this address into the shared table of pages. NoQuery states that the page is opened
 * without parameters.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime': NoQuery;
  }
}

/**
 * A row of the menu. The label is already translated when it gets here, because the template
 * prints it as it is.
 */
interface MenuItem {
  readonly iconName: string;
  /**
   * Also identifies the row in the template's loop, so two rows must not share an address.
   */
  readonly routePath: PageAddress;
  readonly label: string;
}

/**
 * A banner above the menu, with text_1 in bold and text_2 in small type under it. As with the
 * menu, the address identifies it in the loop.
 */
interface Activity {
  readonly path: PageAddress;
  readonly text_1: string;
  readonly text_2: string;
}

/** The Me tab: links to offers, wallets, addresses and settings, and the check for a new version. */
@Component({
  selector: 'w-mime-page',
  imports: [IconComponent, LoadingWrapperComponent, PAGE_KIT],
  template: `
    <common-page
      headerTitle="Me"
      i18n-headerTitle="@@tabs.me"
      contentBackground="env-2"
      footerSpacerTheme="strict"
      [backButtonDisable]="true"
      [headerTranslucent]="false"
    >
      <div class="mx-5 mt-3 grid grid-cols-2 gap-3">
        @for (activity of activitySlides; track activity.path) {
          <button
            voRippleButton
            class="grid min-h-20 content-center rounded-2xl bg-linear-to-br from-[#6f46f9] to-[#3403c7] px-4 py-3 text-start text-white"
            (click)="nav.routeTo(activity.path)"
          >
            <b class="font-semibold">{{ activity.text_1 }}</b>
            <span class="text-sm">{{ activity.text_2 }}</span>
          </button>
        }
      </div>
      <ul class="mx-5 mt-3 rounded-2xl bg-white py-1">
        @for (item of btnList; track item.routePath) {
          <li>
            <button
              voRippleButton
              class="flex min-h-14 w-full items-center gap-3 px-4 text-start"
              (click)="nav.routeTo(item.routePath)"
            >
              <ky-icon class="text-2xl" [name]="item.iconName" />
              <span class="text-title">{{ item.label }}</span>
              <ky-icon class="text-subtext ml-auto" name="right" />
            </button>
          </li>
        }
      </ul>
      <div class="mx-5 mt-3 rounded-2xl bg-white py-1">
        <button
          voRippleButton
          class="flex min-h-14 w-full items-center gap-3 px-4 text-start"
          (click)="versionClick()"
        >
          <ky-icon class="text-2xl" name="version" />
          <span class="text-title" i18n="@@me.version">Version</span>
          <span class="text-text ml-auto text-sm whitespace-nowrap">V {{ appVersion }}</span>
          @if (showneedUpgradeAppTips()) {
            <span
              role="img"
              class="bg-error size-2 rounded-full"
              aria-label="New version"
              i18n-aria-label="@@me.newVersion"
            ></span>
          }
          <vo-loading-wrapper [waitFor]="versionClick.running">
            <ky-icon class="text-subtext" name="right" />
          </vo-loading-wrapper>
        </button>
      </div>
    </common-page>
  `,
})
export class MimePage extends PageBase {
  /**
   * The labels are translated once, when the page is created. That is enough, because choosing
   * another language restarts the app. A new entry needs an address that is declared in
   * PageQueries and an icon name that ky-icon can draw.
   */
  protected readonly btnList: readonly MenuItem[] = [
    {
      iconName: 'manage-wallets',
      routePath: 'wallet/home-manage-wallets',
      label: $localize`:@@me.manageWallets:Manage Wallets`,
    },
    {
      iconName: 'address-book',
      routePath: 'wallet/mime/address-book',
      label: $localize`:@@me.addressBook:Address Book`,
    },
    {
      iconName: 'language',
      routePath: 'wallet/mime/mime-language',
      label: $localize`:@@me.language:Language`,
    },
    {
      iconName: 'al-wallet-password',
      routePath: 'wallet/mime/application-lock',
      label: $localize`:@@me.applicationLock:Application lock`,
    },
  ];
  /**
   * Drawn in two columns, so these two banners fill one row and a third would begin another.
   */
  protected readonly activitySlides: readonly Activity[] = [
    {
      path: 'invite',
      text_1: $localize`:@@invite.friends:Invite friends`,
      text_2: $localize`:@@invite.benefits:enjoy benefits`,
    },
    {
      path: 'recharge',
      text_1: $localize`:@@recharge.minting:Minting ZUSK`,
      text_2: $localize`:@@recharge.bannerHint:RVLN bonus`,
    },
  ];
  protected readonly appVersion = this.environment.APP_VERSION;
  /**
   * A signal of the upgrade service, not a copy of its value: the template calls it, and the dot
   * appears or goes when the service changes it.
   */
  protected readonly showneedUpgradeAppTips = inject(VersionUpgradeService).needUpgradeApp.hasNeed;
  private readonly dialogs = inject(NamedDialogs);

  /** Offers a newer version. Tells the user if there is none, or if the server did not answer. */
  protected readonly versionClick = singleFlight(async () => {
    // The click handler in the template ignores the returned promise, so a failure has to be
    // caught and shown here.
    try {
      // Only the exact value false leads to the message below. A plain test for falsiness would
      // also take undefined, for example from a dialog that closes without a result, for the
      // absence of a newer version.
      if ((await this.dialogs.openDialogByName('checkVersionUpgrade')) !== false) return;
      // Not awaited, so that the run ends as soon as the message is up. Otherwise the row's
      // loading sign would stay until the user has closed the message.
      void this.alert({ bodyMessage: $localize`:@@me.latestVersion:This is the latest version` });
    } catch (error) {
      showFailure(error);
    }
  });
}
