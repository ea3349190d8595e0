import { Component, inject } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { DetailRowsComponent, type DetailRow } from '#pages/shared/detail-rows';
import { showFailure } from '#pages/shared/failures';
import { PaymentFlow, type SignedTransaction } from '#pages/shared/payment/payment-flow';
import {
  PAYMENT_DETAILS_PAGE_STATUS,
  type PayPasswordCheckEntry,
  type PayPasswordKey,
} from '#pages/shared/payment/payment-records';
import { confirmPayment } from '#pages/shared/payment/transfer-payment-details-sheet';
import { PageBase } from '#shell/framework/bases';
import { singleFlight } from '#shell/framework/pacing';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';
import { EasyMap } from '#toolkit/collections';
import { SpinnerComponent } from '#ui-kit/components/spinner';
import { Overlays } from '#ui-kit/overlays/overlays';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { listText, type Amount } from './amounts';
import { CallerAppComponent } from './caller-app';
import { EntityPicturesComponent } from './entity-pictures';
import { visibleText } from './outside-text';
import { RequestDesk } from './request-desk';
import type { SignatureRequest } from './signature-request';
import { SignatureJobs, titleOf, type SignatureJob } from './signature-jobs';

/** Asks the user to sign what another app requests. The app gets all signatures, or none. */
@Component({
  selector: 'w-authorize-signature-page',
  imports: [
    ActionButtonComponent,
    CallerAppComponent,
    DetailRowsComponent,
    EntityPicturesComponent,
    PAGE_KIT,
    SpinnerComponent,
  ],
  templateUrl: './authorize-signature-page.html',
})
export class WalletAuthorizeSignaturePage extends PageBase {
  private readonly desk = inject(RequestDesk);
  private readonly bridge = inject(TesselAppBridge);
  private readonly overlays = inject(Overlays);
  private readonly payments = inject(PaymentFlow);
  private readonly signer = inject(SignatureJobs);
  private readonly walletStore = inject(WalletDataStorageService);

  protected readonly request = this.desk.take();
  /** One job for each request, in the same order. Jobs without rows are not ready yet. */
  @PageBase.State() protected jobs: readonly SignatureJob[] = [];

  @PageBase.OnInit()
  protected async init(): Promise<void> {
    this.jobs = this.request.signatures.map((request) => ({ title: titleOf(request), rows: [] }));
    const prepare = async (request: SignatureRequest, index: number) => {
      const job = await this.signer.prepare(request);
      this.jobs = this.jobs.with(index, job);
    };
    await Promise.all(this.request.signatures.map(prepare));
  }

  /** The total costs of several requests, because the last ones may be out of sight. */
  protected get sums(): readonly DetailRow[] {
    if (this.jobs.length === 1) return [];
    const sums = new EasyMap<string, Amount[]>(() => []);
    for (const { costs = [], payer } of this.jobs)
      if (costs.length) sums.forceGet(payer!.chain).push(...costs);
    return Array.from(sums, ([label, costs]) => ({ label, text: visibleText(listText(costs, label)) }));
  }

  /** The index of the first request that cannot be signed, or -1. Also -1 for a single request, which is in sight. */
  protected get refusedAt(): number {
    return this.jobs.length > 1 ? this.jobs.findIndex(({ problem }) => problem) : -1;
  }

  protected get isReady(): boolean {
    return this.jobs.every(({ sign, problem }) => sign && !problem);
  }

  protected readonly authorize = singleFlight(async () => {
    try {
      const passwords = await this.askPasswords();
      if (!passwords || this.isDestroyed) return;
      const turns = new EasyMap<string, number>(() => 0);
      const signatures: unknown[] = [];
      const payments: SignedTransaction[] = [];
      for (const { payer, sign, costs } of this.jobs) {
        const key = keyOf(payer!);
        const turn = turns.forceGet(key);
        signatures.push(await sign!(passwords.get(key), turn, payments));
        // The user may have left the page during the search for an earlier payment. Then the app gets nothing.
        if (this.isDestroyed) return;
        // A signed message costs nothing, and is no transaction.
        if (costs?.length) turns.set(key, turn + 1);
      }
      // Record the payments only now: those of one request must not count as repetitions of each other.
      for (const payment of payments) await this.payments.noteHandedOver(payment);
      this.bridge.respondWith(this.request.eventId, signatures);
      this.back();
    } catch (error) {
      showFailure(error);
      // Fees may have risen since, so the user has to confirm the new ones.
      void this.init();
    }
  });

  /**
   * Asks for the pay password of each payer that has one, and for the password of each wallet that signs. Returns
   * undefined if the user cancels.
   */
  private async askPasswords(): Promise<Map<string, PayPasswordCheckEntry> | undefined> {
    const payers = new Map<string, PayPasswordKey>();
    for (const { payer } of this.jobs) {
      const key = keyOf(payer!);
      // A message needs no pay password, but a payment from the same address may.
      if (!payers.get(key)?.larkspirePasswordPublicKey) payers.set(key, payer!);
    }
    const wallets = new EasyMap<string, PayPasswordKey[]>(() => []);
    for (const payer of payers.values()) {
      const { chain, address } = payer;
      const { notMainWalletKey, addressKey } = await this.walletStore.getChainWalletInfoByChainAndAddress(
        chain,
        address,
      );
      wallets.forceGet(notMainWalletKey ? addressKey : '').push(payer);
    }
    const passwords = new Map<string, PayPasswordCheckEntry>();
    for (const larkspirePasswordPublicKey of wallets.values()) {
      const { chain, address: senderAddress } = larkspirePasswordPublicKey[0]!;
      const status = PAYMENT_DETAILS_PAGE_STATUS.InputPassword;
      // The page has already shown the costs.
      const costs = { fee: '0', mainBalance: '0', symbol: '', decimals: 0 };
      const input = { status, chain, senderAddress, larkspirePasswordPublicKey, ...costs };
      const answer = await confirmPayment(this.overlays, input);
      if (!answer) return undefined;
      for (const entry of answer) passwords.set(keyOf(entry), entry);
    }
    return passwords;
  }

  protected back(): void {
    if (!this.isDestroyed) this.nav.back();
  }

  @PageBase.OnDestroy()
  protected removeEvent(): void {
    this.desk.leave();
  }
}

const keyOf = ({ chain, address }: PayPasswordKey): string => `${chain}-${address}`;
