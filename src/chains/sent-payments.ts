import { inject, Injectable } from '@angular/core';
import { sleep } from '#toolkit/deferred';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, PublicAddressInfo, SentPayment } from '#wallet/stores/wallet-records';
import type { DeliveryState, EarlierPayment } from './chain-contract';

/** Answers from the chain about an address's payments. */
interface Witness {
  /** Whether the transaction is in a block, or waits for one. */
  hasArrived(txId: string): Promise<boolean>;
  isInBlock(txId: string): Promise<boolean>;
}

/** How late a healthy server's history may show a payment. */
const LATE_MS = 5000;
/** For how long a refusal is doubted. */
const DOUBT_MS = 24 * 3_600_000;
/** How many payments are remembered for each address. */
const MOST_PAYMENTS = 50;

/**
 * Remembers the last payment to each receiver. Only the server says what came of it, and could take the next one as
 * well: if the chain doesn't show the last payment, the user is asked before the next. Stored with the sender before a
 * payment is sent, because the app may be closed at any moment.
 */
@Injectable({ providedIn: 'root' })
export class SentPaymentStore {
  private readonly walletStore = inject(WalletDataStorageService);

  /**
   * Records what happened to a payment. An accepted one takes the place of earlier ones to its receiver, and of those
   * that it excludes. What the user has been asked about only counts if it arrives within a day.
   */
  async note(addressKey: AddressKey, payment: SentPayment, state: DeliveryState): Promise<void> {
    // Nobody is asked about an order's payment: the operator may send it later, and the history of the orders shows it.
    const isAsked = state === 'ordered';
    const isTaken = isAsked || state === 'taken';
    const doubtEnd = Date.now() + DOUBT_MS;
    const keep = (other: SentPayment): SentPayment | [] => {
      if (other.txId === payment.txId) return [];
      if (!isTaken) return other;
      if (excludes(other, payment)) return [];
      if (!hasReceiver(other, payment.receiver)) return other;
      return other.isTaken ? [] : { ...other, isAsked: true, until: doubtEnd };
    };
    const until = state === 'refused' ? doubtEnd : undefined;
    const noted = state === 'replaced' ? [] : [{ ...payment, isTaken, isAsked, until }];
    await this.walletStore.updateSentPayments(addressKey, (known) =>
      [...known.flatMap(keep), ...noted].slice(-MOST_PAYMENTS),
    );
  }

  /**
   * What came of an earlier payment that a signed one could repeat. Nothing if all is well with it. In Ethereum's family,
   * the very last payment counts for every receiver until it is answered: shops give each invoice an address of its own.
   */
  async earlierPayment(
    addressKey: AddressKey,
    payment: SentPayment,
    witness: Witness,
  ): Promise<EarlierPayment | undefined> {
    await this.adoptRecords(addressKey, witness);
    const hasArrived = ({ txId }: SentPayment) => witness.hasArrived(txId).catch(() => false);
    let end = 0;
    for (let last: SentPayment | undefined; ; await sleep(1000)) {
      const { refusedTransfers: known = [] } = await this.read(addressKey);
      // Another window may have paid meanwhile.
      if (!end || known.at(-1)?.txId !== last?.txId) end = Date.now() + LATE_MS;
      last = known.at(-1);
      // The phone may sleep between a look and what follows from it.
      const isLastLook = Date.now() >= end;
      const arrived: SentPayment[] = [];
      const open: SentPayment[] = [];
      const look = async (one: SentPayment): Promise<void> => {
        const isConcerned =
          hasReceiver(one, payment.receiver) || (payment.nonce && one === last && !one.isTaken);
        if (!isConcerned || excludes(one, payment) || one.until! < Date.now()) return;
        if (await hasArrived(one)) {
          if (!one.isTaken) arrived.push(one);
          return;
        }
        if (one.isAsked) return;
        const rivals = known.filter((other) => other !== one && excludes(other, one));
        if (!(await Promise.all(rivals.map(hasArrived))).includes(true)) open.push(one);
      };
      await Promise.all(known.map(look));
      if (!arrived.length && !open.length) return undefined;
      // Also what has arrived gets some time: another window may be waiting for the server's answer.
      if (!isLastLook) continue;
      for (const one of arrived) await this.note(addressKey, one, 'taken');
      if (arrived.length) return 'arrived';
      return open.some((one) => one.receiver && hasReceiver(one, payment.receiver))
        ? 'open'
        : 'openElsewhere';
    }
  }

  /** Takes over what earlier releases remembered in Ethereum's family, unless a later payment has used up the nonce. */
  private async adoptRecords(addressKey: AddressKey, { isInBlock }: Witness): Promise<void> {
    const { refusedPayments } = await this.read(addressKey);
    if (!refusedPayments) return;
    const { txIds, isMixed, successor, later } = refusedPayments;
    const nonce = isMixed ? undefined : refusedPayments.nonce;
    const followers = [successor, later].flatMap((txId) => txId ?? []);
    const found = await Promise.all(followers.map((txId) => isInBlock(txId).catch(() => false)));
    const adopted = found.includes(true) ? [] : txIds.map((txId) => ({ txId, receiver: '', nonce }));
    await this.walletStore.updateSentPayments(addressKey, (known) => [...known, ...adopted]);
    await this.walletStore.updateChainAddressInfo(addressKey, { refusedPayments: undefined });
  }

  /** The stored address; nothing for an unknown one, which has no payments. */
  private read(
    addressKey: AddressKey,
  ): Promise<Pick<PublicAddressInfo, 'refusedPayments' | 'refusedTransfers'>> {
    return this.walletStore.getPublicAddressInfo(addressKey).catch(() => ({}));
  }
}

/** Records of earlier releases name no receiver, and count for each. */
const hasReceiver = (payment: SentPayment, receiver: string): boolean =>
  !payment.receiver || payment.receiver.toLowerCase() === receiver.toLowerCase();

/** Whether at most one of them can be made. */
const excludes = (one: SentPayment, other: SentPayment): boolean =>
  one.txId === other.txId || (one.nonce !== undefined && one.nonce === other.nonce);
