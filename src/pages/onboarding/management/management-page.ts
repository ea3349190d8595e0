import { Component, Directive, inject, input } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { WalletLinks } from '#pages/shared/wallet-links';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import type { PageAddress } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { PermissionService } from '#shell/services/permission-service';
import { RippleButtonDirective } from '#ui-kit/directives/ripple-button';
import { IconComponent } from '#ui-kit/icons/icons';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { NotMainWallet, WalletImportType } from '#wallet/stores/wallet-records';

export interface ManagementRow {
  readonly title: string;
  /** Shows the avatar of the identity. */
  readonly isIdentity?: boolean;
  /** The text at the end of the row: its value, or what a tap does. */
  readonly value?: string;
  readonly warning?: string;
  readonly hide?: boolean;
  /** Called at a tap. A row without it only shows its value. */
  readonly open?: () => unknown;
}

/** A list of a wallet's properties, and of what the user can do with it. */
@Component({
  selector: 'w-management-rows',
  imports: [IconComponent, RippleButtonDirective],
  template: `
    <ul class="rounded-2xl bg-white py-1">
      @for (row of rows(); track row.title) {
        @if (!row.hide) {
          <li>
            <button
              voRippleButton
              class="flex min-h-14 w-full items-center gap-3 px-4 py-2 text-start"
              [disabled]="!row.open"
              (click)="run(row)"
            >
              @if (row.isIdentity) {
                <ky-icon
                  role="img"
                  class="text-[2.75rem]"
                  name="head"
                  aria-label="User avatar and nickname"
                  i18n-aria-label="@@manage.avatar"
                />
              }
              <span class="flex min-w-0 flex-1 flex-wrap items-center justify-between gap-x-3">
                <span class="text-title wrap-anywhere" [class.font-semibold]="row.isIdentity">{{
                  row.title
                }}</span>
                @if (row.warning) {
                  <span class="text-error flex items-center gap-1 text-sm">
                    <ky-icon class="[--color-1:currentcolor]" name="warn-grey" />{{ row.warning }}
                  </span>
                }
                @if (row.value) {
                  <span class="text-text text-sm wrap-anywhere">{{ row.value }}</span>
                }
              </span>
              @if (row.open) {
                <ky-icon class="text-subtext" name="right" />
              }
            </button>
          </li>
        }
      }
    </ul>
  `,
  host: { class: 'block' },
})
export class ManagementRowsComponent {
  readonly rows = input.required<readonly ManagementRow[]>();

  protected readonly run = singleFlight(async ({ open }: ManagementRow) => {
    try {
      await open!();
    } catch (error) {
      showFailure(error);
    }
  });
}

/** The common part of the pages that manage a wallet. */
@Directive()
export abstract class ManagementPage extends PageBase {
  protected readonly walletStore = inject(WalletDataStorageService);
  protected readonly permissions = inject(PermissionService);
  protected readonly links = inject(WalletLinks);

  /** Reads the data that the page shows. */
  protected abstract initWalletInfo(): Promise<void>;

  /** Also runs when the user returns, because the pages opened from here can change the wallet. */
  @PageBase.OnInit()
  @PageBase.OnResume()
  protected async refresh(): Promise<void> {
    try {
      await this.initWalletInfo();
    } catch (error) {
      showFailure(error);
    }
  }

  /**
   * Offers a backup instead of deleting a wallet that was never backed up. Without the parameter `wallet`, the identity
   * wallet is meant.
   */
  protected async offerBackup(backUrl: PageAddress, wallet?: NotMainWallet): Promise<void> {
    const backsUp = await this.confirm({
      headerTitle: wallet
        ? $localize`:@@manage.walletNotBackedUp:Wallet Not Backed Up`
        : $localize`:@@manage.notBackedUp:Identity Not Backed Up`,
      bodyMessage: wallet
        ? $localize`:@@manage.backUpWalletFirst:${wallet.name}:name: has never been backed up. Without its mnemonic, nobody can restore the wallet: back it up before you delete it.`
        : $localize`:@@manage.backUpFirst:The identity is not backed up, you can only exit after the backup is completed.`,
      confirmText: $localize`:@@manage.backUpNow:Backup Now`,
    });
    if (backsUp) await this.links.backUp(backUrl, wallet);
  }

  protected async rename(
    headerTitle: string,
    present: string,
    save: (name: string) => Promise<unknown>,
  ): Promise<void> {
    const name = (await this.prompt({ headerTitle, value: present }))?.trim();
    if (name === undefined || name === present) return;
    if (name.length < 1 || name.length > 12) {
      return ToastPlugin.show($localize`:@@manage.nameLength:wallet name must be 1~12 characters long`);
    }
    await save(name);
    await this.initWalletInfo();
    void ToastPlugin.show($localize`:@@manage.success:success`);
  }

  /** The rows for a wallet with a password of its own. */
  protected passwordRows(bodyMessage: string, wallet: PasswordOwner): ManagementRow[] {
    const headerTitle = $localize`:@@manage.passwordHint:Password Hint`;
    const buttonText = $localize`:@@manage.confirm:Confirm`;
    return [
      {
        title: headerTitle,
        hide: !bodyMessage,
        open: () => this.alert({ headerTitle, bodyMessage, buttonText }),
      },
      {
        title: $localize`:@@manage.changePassword:Change Password`,
        open: () => this.nav.routeTo('wallet/mnemonic/change-password', wallet),
      },
      {
        title: $localize`:@@manage.resetPassword:Reset Password`,
        open: () => this.nav.routeTo('wallet/mnemonic/reset-password', wallet),
      },
    ];
  }
}

/** Identifies an imported wallet. The identity wallet needs no address. */
interface PasswordOwner extends Partial<Pick<NotMainWallet, 'chain' | 'address' | 'notMainWalletKey'>> {
  readonly importType: WalletImportType;
}
