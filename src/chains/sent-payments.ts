import { inject, Injectable } from '@angular/core';
import { sleep } from '#toolkit/deferred';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, SentPayment } from '#wallet/stores/wallet-records';
import type { DeliveryState, EarlierPayment } from './chain-contract';

/** How many milliseconds a healthy server may take to show a payment in its history. */
const LATE_MS = 5000;
/** Milliseconds during which the app expects that a refused payment may still be carried out. */
const DOUBT_MS = 24 * 3_600_000;
/** How many payments are remembered for each address. */
const MOST_PAYMENTS = 50;
/** If several earlier payments matter, only the first of these states is reported. */
const ANSWERS = ['arrived', 'open', 'openElsewhere'] as const;

/**
 * Remembers the last payments of each address, so that nobody pays twice by mistake: a server may refuse a payment and
 * still carry it out. Callers store a payment before they send it, because the app may be closed at any moment.
 */
@Injectable({ providedIn: 'root' })
export class SentPaymentStore {
  private readonly walletStore = inject(WalletDataStorageService);

  /**
   * Records what happened to a payment. One that was taken, handed over or ordered replaces such payments to the same
   * receiver. Other payments to this receiver are then only reported if they arrive within a day. Payments with the same
   * nonce are removed if this one was taken, and otherwise stay as they are.
   */
  async note(addressKey: AddressKey, payment: SentPayment, state: DeliveryState): Promise<void> {
    // An accepted order's payment causes no question: the operator may send it later, and the order's history shows it.
    const isExempt = state === 'ordered';
    const isTaken = state === 'unknown' ? undefined : ['taken', 'handedOver', 'ordered'].includes(state);
    const doubtEnd = Date.now() + DOUBT_MS;
    const keep = (other: SentPayment): SentPayment | SentPayment[] => {
      if (other.txId === payment.txId) return noted;
      if (!isTaken) return other;
      // Other apps and the operator may never send their payment. The one with the same nonce can then be carried out.
      if (excludes(other, payment)) return state === 'taken' ? [] : other;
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
   * The state of an earlier payment that this one could repeat. Undefined if the user doesn't have to be asked. The
   * very last payment counts for every receiver until it is answered, because shops give each invoice a new address.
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
    let end = 0; // by a clock that nobody can set back
    for (let last: string | undefined; ; await sleep(1000)) {
      known = await this.read(addressKey);
      // Another window may have paid meanwhile.
      if (known.at(-1)?.txId !== last) end = performance.now() + LATE_MS;
      last = known.at(-1)?.txId;
      // Read the clock before the requests: if the phone sleeps during a request, look once more.
      const isLastLook = performance.now() >= end;
      const found = await Promise.all(known.map(look));
      const answer = ANSWERS.find((one) => found.includes(one));
      // Don't report a payment before the last look: another window may still get the server's answer, and record it.
      if (answer && !isLastLook) continue;
      // Settle only arrivals at this receiver. Those at others are reported again before the next payment to them.
      const settled = known.filter((one, index) => found[index] === 'arrived' && isOwn(one));
      if (settled.length) await this.settle(addressKey, settled);
      return answer;
    }
  }

  /** Records that payments have arrived. This says nothing about others to the same receiver. */
  private async settle(addressKey: AddressKey, arrived: readonly SentPayment[]): Promise<void> {
    const ids = arrived.map(({ txId }) => txId);
    await this.walletStore.updateSentPayments(addressKey, (known) =>
      known.map((one) => (ids.includes(one.txId) ? { ...one, isTaken: true, until: undefined } : one)),
    );
  }

  /** The recorded payments of an address. Empty if they can't be read. */
  private async read(addressKey: AddressKey): Promise<readonly SentPayment[]> {
    const stored = await this.walletStore.getPublicAddressInfo(addressKey).catch(() => undefined);
    return stored?.sentPayments ?? [];
  }
}

/** Addresses of EVM chains can be typed with or without "0x", and in upper or lower case. */
const hasReceiver = (payment: SentPayment, receiver: string): boolean => {
  const [one, other] = [payment.receiver, receiver].map((text) => text.toLowerCase().replace(/^0x/, ''));
  return one === other;
};

/** Whether at most one of the two payments can be carried out. */
const excludes = (one: SentPayment, other: SentPayment): boolean =>
  one.txId === other.txId || (one.nonce !== undefined && one.nonce === other.nonce);
