import { inject, Injectable } from '@angular/core';
import { sleep } from '#toolkit/deferred';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, SentPayment } from '#wallet/stores/wallet-records';
import type { DeliveryState, EarlierPayment } from './chain-contract';

/** How late a healthy server's history may show a payment. */
const LATE_MS = 5000;
/** For how long a refusal is doubted. */
const DOUBT_MS = 24 * 3_600_000;
/** How many payments are remembered for each address. */
const MOST_PAYMENTS = 50;
/** The most important first. */
const ANSWERS = ['arrived', 'open', 'openElsewhere'] as const;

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
    const isExempt = state === 'ordered';
    const isTaken = state === 'unknown' ? undefined : isExempt || state === 'taken';
    const doubtEnd = Date.now() + DOUBT_MS;
    const keep = (other: SentPayment): SentPayment | SentPayment[] => {
      if (other.txId === payment.txId) return noted;
      if (!isTaken) return other;
      if (excludes(other, payment)) return [];
      if (!hasReceiver(other, payment.receiver)) return other;
      return other.isTaken ? [] : { ...other, isAsked: true, until: doubtEnd };
    };
    const until = state === 'refused' ? doubtEnd : undefined;
    const noted = state === 'replaced' ? [] : [{ ...payment, isTaken, isAsked: isExempt, until }];
    await this.walletStore.updateSentPayments(addressKey, (known) => {
      const isKnown = known.some(({ txId }) => txId === payment.txId);
      return [...known.flatMap(keep), ...(isKnown ? [] : noted)].slice(-MOST_PAYMENTS);
    });
  }

  /**
   * What came of an earlier payment that a signed one could repeat. Nothing if all is well with it. The very last payment
   * counts for every receiver until it is answered: shops give each invoice an address of its own.
   */
  async earlierPayment(
    addressKey: AddressKey,
    payment: SentPayment,
    isShown: (txId: string) => Promise<boolean>,
  ): Promise<EarlierPayment | undefined> {
    const isOwn = (one: SentPayment) => hasReceiver(one, payment.receiver);
    const hasArrived = ({ txId }: SentPayment) => isShown(txId).catch(() => false);
    let known: readonly SentPayment[] = [];
    const look = async (one: SentPayment): Promise<EarlierPayment | undefined> => {
      const isUnanswered = one === known.at(-1) && one.isTaken === undefined;
      if (!isOwn(one) && !isUnanswered) return undefined;
      if (excludes(one, payment) || one.until! < Date.now()) return undefined;
      if (await hasArrived(one)) return one.isTaken ? undefined : 'arrived';
      if (one.isAsked) return undefined;
      const rivals = known.filter((other) => other !== one && excludes(other, one));
      if ((await Promise.all(rivals.map(hasArrived))).includes(true)) return undefined;
      return isOwn(one) ? 'open' : 'openElsewhere';
    };
    let end = 0;
    for (let last: string | undefined; ; await sleep(1000)) {
      known = await this.read(addressKey);
      // Another window may have paid meanwhile.
      if (known.at(-1)?.txId !== last) end = Date.now() + LATE_MS;
      last = known.at(-1)?.txId;
      // The phone may sleep between a look and what follows from it.
      const isLastLook = Date.now() >= end;
      const found = await Promise.all(known.map(look));
      const answer = ANSWERS.find((one) => found.includes(one));
      // Also what has arrived gets some time: another window may be waiting for the server's answer.
      if (answer && !isLastLook) continue;
      // Whoever pays others is told of an arrival, too, but could still pay its own receiver again.
      const told = known.filter((one, index) => found[index] === 'arrived' && isOwn(one));
      for (const one of told) await this.note(addressKey, one, 'taken');
      return answer;
    }
  }

  /** Nothing for an unknown address, which has no payments. */
  private async read(addressKey: AddressKey): Promise<readonly SentPayment[]> {
    const stored = await this.walletStore.getPublicAddressInfo(addressKey).catch(() => undefined);
    return stored?.sentPayments ?? [];
  }
}

const hasReceiver = (payment: SentPayment, receiver: string): boolean =>
  payment.receiver.toLowerCase() === receiver.toLowerCase();

/** Whether at most one of them can be made. */
const excludes = (one: SentPayment, other: SentPayment): boolean =>
  one.txId === other.txId || (one.nonce !== undefined && one.nonce === other.nonce);
