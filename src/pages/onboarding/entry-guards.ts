import { inject, Injectable } from '@angular/core';
import {
  Router,
  type CanActivate,
  type CanActivateChildFn,
  type CanActivateFn,
  type Resolve,
  type ResolveData,
  type UrlTree,
} from '@angular/router';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import type { BackupQuery } from '#pages/shared/backup-request';
import { Environment } from '#shell/framework/environment';
import { LoggerService } from '#shell/framework/logger';
import { NavController, type PageAddress } from '#shell/framework/navigation';
import { PermissionService } from '#shell/services/permission-service';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import { WalletService } from '#wallet/services/wallet-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { NewPhrase } from './new-phrase';

/** The page for a stored wallet that cannot be read. At the start, a failed guard would open no page at all. */
const UNREADABLE_WALLET: PageAddress = 'wallet/mnemonic/unreadable-wallet';

/** Decides whether the sign-in page or another one opens. */
@Injectable({ providedIn: 'root' })
export class WalletSignInGuard implements CanActivate {
  private readonly router = inject(Router);
  private readonly nav = inject(NavController);
  private readonly environment = inject(Environment);
  private readonly wallets = inject(WalletService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly console = inject(LoggerService).createLoggerForGuard(this, 'WalletSignInGuard');
  /** Whether the guard has run since the app started. */
  hasRun = false;

  async canActivate(): Promise<boolean | UrlTree> {
    try {
      return await this.findEntry();
    } catch (error) {
      this.console.error(error);
      return this.router.parseUrl(UNREADABLE_WALLET);
    }
  }

  private async findEntry(): Promise<boolean | UrlTree> {
    const isStart = !this.hasRun;
    this.hasRun = true;
    // A page can ask for the password even if the lock is off.
    if (!isStart && this.nav.getQueryParams()['onlyPwd'] === 'true') return this.wallets.initMainWallet();
    const isRestart = this.languageWasChanged();
    if (isRestart) await this.walletStore.lock.takeOver(window.name);
    window.name = '';
    const isFree = this.environment.development || isRestart;
    if (isFree && !(await this.walletStore.lock.isClosed()))
      return this.router.parseUrl('wallet/tabs' satisfies PageAddress);
    const hasWallet = await (isStart ? this.wallets.wasFound : this.wallets.initMainWallet());
    if (!hasWallet) return this.router.parseUrl('wallet/mnemonic' satisfies PageAddress);
    const { passwordLock } = await this.wallets.getMainWalletInfo();
    return passwordLock === true || this.router.parseUrl('wallet/tabs' satisfies PageAddress);
  }

  /** Whether the app has restarted to change its language. If possible, that restart does not ask for the password. */
  private languageWasChanged(): boolean {
    const isChanged = sessionStorage.getItem('SELECT_LANGUAGE') !== null;
    sessionStorage.removeItem('SELECT_LANGUAGE');
    return isChanged;
  }
}

/** Each start of the app begins at the sign-in route, whatever its address, so that no address bypasses the lock. */
export const beginAtSignIn: CanActivateChildFn = ({ routeConfig }) =>
  inject(WalletSignInGuard).hasRun ||
  routeConfig?.path === 'wallet/wallet-sign-in' ||
  inject(Router).parseUrl('wallet/wallet-sign-in' satisfies PageAddress);

/**
 * Guards pages that only the app itself may open, for example after a password check: the browser's "forward" button
 * does not open them again. Returning to them from a later page does.
 */
export const openedByApp: CanActivateFn = () =>
  inject(NavController).direction === 'back' || inject(Router).currentNavigation()?.trigger === 'imperative';

/** Opens the tabs only if there is an identity wallet. */
@Injectable({ providedIn: 'root' })
export class TabsGuard implements CanActivate {
  private readonly router = inject(Router);
  private readonly nav = inject(NavController);
  private readonly wallets = inject(WalletService);
  private readonly console = inject(LoggerService).createLoggerForGuard(this, 'tabs');

  async canActivate(): Promise<true | UrlTree> {
    try {
      const isStart = !this.nav.url;
      const hasLogin = await (isStart ? this.wallets.wasFound : this.wallets.initMainWallet());
      this.console.log('hasLogin:', hasLogin);
      return hasLogin || this.router.parseUrl('wallet/mnemonic' satisfies PageAddress);
    } catch (error) {
      this.console.error(error);
      return this.router.parseUrl(UNREADABLE_WALLET);
    }
  }
}

@Injectable({ providedIn: 'root' })
export class ScannerGuard implements CanActivate {
  private readonly permissions = inject(PermissionService);
  private readonly console = inject(LoggerService).createLoggerForGuard(this, 'ScannerGuard');

  async canActivate(): Promise<boolean> {
    try {
      const hasPermission = await this.permissions.requestCamera();
      this.console.log('hasPermission:', hasPermission);
      return hasPermission;
    } catch (error) {
      this.console.error(error);
      return false;
    }
  }
}

const INSTALLED_AT = '⏲APP_INSTALL_TIMESTAMP';
const [WEEK, TEN_MINUTES] = [604_800_000, 600_000];

export const tabsRouteResolve: ResolveData = {
  installedFor7Day: () => {
    const { production } = inject(Environment);
    const installedAt = localStorage.getItem(INSTALLED_AT);
    if (installedAt === null) localStorage.setItem(INSTALLED_AT, String(Date.now()));
    return installedAt !== null && Date.now() > Number(installedAt) + (production ? WEEK : TEN_MINUTES);
  },
};

export interface ShownMnemonic {
  readonly mnemonicString: string;
  readonly mnemonicArr: readonly string[];
}

/** The phrase that was passed to the page, or else the one for the next wallet. */
@Injectable({ providedIn: 'root' })
export class MnemonicResolver implements Resolve<ShownMnemonic> {
  private readonly nav = inject(NavController);
  private readonly mnemonics = inject(MnemonicService);
  private readonly newPhrase = inject(NewPhrase);

  async resolve(): Promise<ShownMnemonic> {
    const query = this.nav.getQueryParams() as BackupQuery;
    const mnemonicString = query.mnemonicString ?? (await this.newPhrase.get(query));
    return { mnemonicString, mnemonicArr: await this.mnemonics.getMnemonicArray(mnemonicString) };
  }
}

@Injectable({ providedIn: 'root' })
export class IsLarkspireChainResolver implements Resolve<boolean> {
  private readonly nav = inject(NavController);

  resolve(): boolean {
    return isInternalChain(this.nav.getQueryParams()['chain'] as string | undefined);
  }
}
