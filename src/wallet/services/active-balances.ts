import { inject, Injectable, signal } from '@angular/core';
import { BehaviorSubject } from 'rxjs';
import { ChainService } from '#chains/chain-service';
import { LoggerService } from '#shell/framework/logger';
import { whenVisible } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainWallet, NotMainWallet, PublicAddressInfo } from '#wallet/stores/wallet-records';
import { AssetRefresh, balancesOf } from './asset-refresh';

export type ActiveWallet = ChainWallet | NotMainWallet;

const REFRESH_MS = 30_000;

/** The balances of the active wallet: first the stored ones, then those that its chain reports. */
@Injectable({ providedIn: 'root' })
export class ActiveBalances {
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly chains = inject(ChainService);
  private readonly assets = inject(AssetRefresh);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'WalletServiceError');

  readonly wallet$ = new BehaviorSubject<ActiveWallet | undefined>(undefined);
  private readonly isUnanswered = signal(false);
  /** Whether the last refresh of the active wallet's balances has failed, so that the page shows older ones. */
  readonly isOutdated = this.isUnanswered.asReadonly();
  /** Replaced at each sign-out, so that results of earlier requests are not published. */
  private session = {};
  private shownAddressKey?: string;
  /** The number of refreshes and sign-outs, so that only the latest refresh is repeated. */
  private questions = 0;

  constructor() {
    this.wallet$.subscribe((wallet) => void this.logged(this.showStored(wallet)));
  }

  /** Shows the stored amounts of a newly active wallet until its chain answers. */
  private async showStored(wallet: ActiveWallet | undefined): Promise<void> {
    if (!wallet || wallet.addressKey === this.shownAddressKey) return;
    this.isUnanswered.set(false);
    const { session } = this;
    const info = await this.walletStore.getPublicAddressInfo(wallet.addressKey);
    if (session !== this.session) return;
    this.shownAddressKey = wallet.addressKey;
    this.publish(info);
  }

  /** Passes the balances of an address on to the pages that show them. */
  publish({ chain, address, assets }: PublicAddressInfo): void {
    this.chains.updateChainBalance(chain, address, balancesOf(assets));
  }

  /** Asks the active wallet's chain for its balances now, and again every half a minute while the app is visible. */
  async refresh(): Promise<void> {
    const wallet = this.wallet$.value;
    if (!wallet) return;
    const { session } = this;
    const question = ++this.questions;
    const isAnswered = await this.logged(this.ask(wallet, session));
    // The failure of an earlier request says nothing about a later one, nor about another wallet.
    if (question !== this.questions) return;
    if (wallet.addressKey === this.wallet$.value?.addressKey) this.isUnanswered.set(!isAnswered);
    void this.logged(this.refreshLater(question));
  }

  private async refreshLater(question: number): Promise<void> {
    await sleep(REFRESH_MS);
    await whenVisible();
    if (question === this.questions) await this.refresh();
  }

  private async ask({ addressKey }: ActiveWallet, session: object): Promise<void> {
    const info = await this.walletStore.getPublicAddressInfo(addressKey);
    const balances = await this.assets.refresh(info);
    if (balances && session === this.session) {
      this.chains.updateChainBalance(info.chain, info.address, balances);
    }
  }

  /** Forgets the active wallet and all balances after a sign-out. */
  clear(): void {
    this.session = {};
    this.questions++;
    this.shownAddressKey = undefined;
    this.wallet$.next(undefined);
    this.chains.chainBalanceReturnZero();
  }

  /** Logs a failure, and returns whether the work succeeded. */
  private async logged(work: Promise<unknown>): Promise<boolean> {
    try {
      await work;
      return true;
    } catch (error) {
      this.console.error(error);
      return false;
    }
  }
}
