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

/** What the active wallet holds: first as it was stored, then as its chain says, every half a minute. */
@Injectable({ providedIn: 'root' })
export class ActiveBalances {
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly chains = inject(ChainService);
  private readonly assets = inject(AssetRefresh);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'WalletServiceError');

  readonly wallet$ = new BehaviorSubject<ActiveWallet | undefined>(undefined);
  private readonly isUnanswered = signal(false);
  /** Whether the active wallet's chain could not be asked last time: its assets are shown as they were. */
  readonly isOutdated = this.isUnanswered.asReadonly();
  /** Another one after each sign-out: what began before must not be published. */
  private session = {};
  private shownAddressKey?: string;
  /** How often the active wallet's chain was asked. */
  private questions = 0;

  constructor() {
    this.wallet$.subscribe((wallet) => void this.logged(this.showStored(wallet)));
  }

  /** The stored amounts of a newly active wallet, until its chain answers. */
  private async showStored(wallet: ActiveWallet | undefined): Promise<void> {
    if (!wallet || wallet.addressKey === this.shownAddressKey) return;
    const { session } = this;
    const info = await this.walletStore.getPublicAddressInfo(wallet.addressKey);
    if (session !== this.session) return;
    this.shownAddressKey = wallet.addressKey;
    this.publish(info);
  }

  /** The pages that show the address follow its balances. */
  publish({ chain, address, assets }: PublicAddressInfo): void {
    this.chains.updateChainBalance(chain, address, balancesOf(assets));
  }

  /** Takes over what the active wallet's chain reports, now and every half a minute from now on. */
  async refresh(): Promise<void> {
    const wallet = this.wallet$.value;
    if (!wallet) return;
    const { session } = this;
    const question = ++this.questions;
    const info = await this.walletStore.getPublicAddressInfo(wallet.addressKey);
    const isAnswered = await this.logged(this.ask(info, session));
    // The failure of an earlier question says nothing about a later one, nor about another wallet.
    if (question !== this.questions) return;
    if (wallet.addressKey === this.wallet$.value?.addressKey) this.isUnanswered.set(!isAnswered);
    void this.logged(this.refreshLater(question));
  }

  private async refreshLater(question: number): Promise<void> {
    await sleep(REFRESH_MS);
    await whenVisible();
    if (question === this.questions) await this.refresh();
  }

  private async ask(info: PublicAddressInfo, session: object): Promise<void> {
    const balances = await this.assets.refresh(info);
    if (balances && session === this.session) {
      this.chains.updateChainBalance(info.chain, info.address, balances);
    }
  }

  /** After a sign-out nothing is known. */
  clear(): void {
    this.session = {};
    this.questions++;
    this.shownAddressKey = undefined;
    this.wallet$.next(undefined);
    this.chains.chainBalanceReturnZero();
  }

  /** Whether the work succeeded. */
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
