import { inject, Injectable } from '@angular/core';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type {
  AddressKey,
  PublicAddressInfo,
  RefusedPayments,
  RefusedTransfer,
} from '#wallet/stores/wallet-records';
import type { DeliveryState, EarlierPayment } from './chain-contract';

/** Answers from the chain about an address's payments. */
interface Witness {
  /** Whether the transaction is in a block, or waits for one. */
  hasArrived(txId: string): Promise<boolean>;
  isInBlock(txId: string): Promise<boolean>;
  /** Whether another payment that the address has signed waits with this nonce. */
  isTaken(nonce: bigint, except: readonly string[]): Promise<boolean>;
}

/** How many payments that can expire are remembered for each address. */
const MOST_TRANSFERS = 50;

/**
 * Remembers payments that were refused or never answered: whoever received one could still send it to the chain beside
 * the next payment. So could a server that says "taken" and shows the payment nowhere: one that was taken is forgotten
 * when it is seen. In Ethereum's family the next payment takes the same nonce, so that only one of them can be carried
 * out. Where that is not possible, and on other chains until the payment has expired, the user is asked before paying
 * again. Stored with the sender before a payment is sent, because the app may be closed at any moment.
 */
@Injectable({ providedIn: 'root' })
export class RefusedPaymentStore {
  private readonly walletStore = inject(WalletDataStorageService);

  // Payments with a nonce

  /**
   * Records what happened to a payment. A refused one is forgotten if another phone with the same keys has paid with
   * its nonce: then it can never be carried out.
   */
  async note(
    addressKey: AddressKey,
    { nonce, txId }: { readonly nonce: bigint; readonly txId: string },
    state: DeliveryState,
    witness: Witness,
  ): Promise<void> {
    const known = (await this.read(addressKey)).refusedPayments;
    const others = known?.txIds.filter((id) => id !== txId) ?? [];
    const isAccepted = state === 'taken' || state === 'ordered';
    const isSettled =
      isAccepted ||
      (state === 'refused' && (await witness.isTaken(nonce, [...others, txId]).catch(() => false)));
    const txIds = isSettled ? others : [...others, txId];
    const first = others.length ? known!.nonce : String(nonce);
    const isMixed = (others.length > 0 && known!.isMixed) || first !== String(nonce);
    const isUnanswered = state !== 'refused';
    // A payment that the server has taken is remembered, too, because the server may hide it.
    const isOpen = txIds.length > 0 || state === 'taken';
    await this.write(addressKey, isOpen ? { nonce: first, txIds, isMixed, isUnanswered } : undefined);
    if (isAccepted) await this.succeed(addressKey, nonce, txId);
  }

  /**
   * The nonce for the next payment, and what came of an earlier one that does not exclude it.
   * @param next the server's next nonce
   */
  async placeOf(
    addressKey: AddressKey,
    next: bigint,
    witness: Witness,
  ): Promise<{ nonce: bigint; earlier?: EarlierPayment }> {
    const known = (await this.read(addressKey)).refusedPayments;
    if (!known || (next === BigInt(known.nonce) && !known.isMixed)) return { nonce: next };
    const { txIds, isUnanswered, successor, later } = known;
    const nonce = BigInt(known.nonce);
    const findSettlement = async () =>
      (successor !== undefined && (await witness.hasArrived(successor))) ||
      (later !== undefined && (await witness.isInBlock(later))) ||
      (await witness.isTaken(nonce, txIds));
    const isSettled = await seen(findSettlement(), txIds.length === 0);
    const arrivals = isSettled ? [] : await Promise.all(txIds.map((txId) => witness.hasArrived(txId)));
    const hasArrived = arrivals.includes(true);
    if (isSettled || hasArrived) await this.write(addressKey, undefined);
    if (hasArrived) return { nonce: next, earlier: 'arrived' };
    if (isSettled) return { nonce: next };
    // After two refusals, or without an answer, another wallet with the same key may have used the nonce. And a payment
    // whose nonce was too high can be carried out once those below it are.
    const isOpen = txIds.length > 1 || isUnanswered || next < nonce;
    return isOpen ? { nonce: next, earlier: 'open' } : { nonce };
  }

  /** Records a payment with the nonce of the refused one, or with a later one. */
  async succeed(addressKey: AddressKey, nonce: bigint, txId: string): Promise<void> {
    const known = (await this.read(addressKey)).refusedPayments;
    if (!known || nonce < BigInt(known.nonce)) return;
    const isSuccessor = nonce === BigInt(known.nonce);
    await this.write(addressKey, { ...known, [isSuccessor ? 'successor' : 'later']: txId });
  }

  private async write(addressKey: AddressKey, refusedPayments: RefusedPayments | undefined): Promise<void> {
    await this.walletStore.updateChainAddressInfo(addressKey, { refusedPayments });
  }

  // Payments that run out

  /**
   * Records what happened to a payment that can expire. Once one is accepted, the others to its receiver are forgotten,
   * because the user has been asked about them.
   */
  async noteTransfer(addressKey: AddressKey, transfer: RefusedTransfer, state: DeliveryState): Promise<void> {
    const { refusedTransfers = [] } = await this.read(addressKey);
    const known = refusedTransfers.find(({ txId }) => txId === transfer.txId) ?? transfer;
    const isTaken = state === 'taken';
    const isAccepted = isTaken || state === 'ordered';
    const others = refusedTransfers.filter(
      ({ txId, receiver }) => txId !== transfer.txId && !(isAccepted && receiver === transfer.receiver),
    );
    const noted = state === 'ordered' ? [] : [{ ...known, isTaken }];
    await this.writeTransfers(addressKey, [...others, ...noted].slice(-MOST_TRANSFERS));
  }

  /** Whether an earlier payment to the receiver has arrived, or still could. */
  async earlierTransfer(
    addressKey: AddressKey,
    receiver: string,
    hasArrived: Witness['hasArrived'],
    isOver: (transfer: RefusedTransfer) => Promise<boolean>,
  ): Promise<EarlierPayment | undefined> {
    const { refusedTransfers = [] } = await this.read(addressKey);
    const concerned = refusedTransfers.filter((transfer) => transfer.receiver === receiver);
    const [settled, arrived]: [Set<string>, Set<string>] = [new Set(), new Set()];
    for (const transfer of concerned) {
      const { txId, until = 0, isTaken } = transfer;
      // Ask in this order: what the chain does not have after the expiry, it will never have. The device's clock must
      // agree, because the server could name a later block than there is.
      const isPast = Date.now() > until && (await isOver(transfer));
      const isThere = await seen(hasArrived(txId), isTaken);
      if (isThere && !isTaken) arrived.add(txId);
      if (isThere || isPast) settled.add(txId);
    }
    if (settled.size) {
      // Read again: another window may have paid meanwhile.
      const { refusedTransfers: latest = [] } = await this.read(addressKey);
      await this.writeTransfers(
        addressKey,
        latest.filter(({ txId }) => !settled.has(txId)),
      );
    }
    if (arrived.size) return 'arrived';
    return settled.size < concerned.length ? 'open' : undefined;
  }

  private async writeTransfers(
    addressKey: AddressKey,
    refusedTransfers: readonly RefusedTransfer[],
  ): Promise<void> {
    await this.walletStore.updateChainAddressInfo(addressKey, { refusedTransfers });
  }

  /** The stored address; nothing for an unknown one, which has no payments. */
  private async read(
    addressKey: AddressKey,
  ): Promise<Pick<PublicAddressInfo, 'refusedPayments' | 'refusedTransfers'>> {
    return this.walletStore.getPublicAddressInfo(addressKey).catch(() => ({}));
  }
}

/**
 * Whether the chain shows a payment. Where it cannot be asked, one that was taken counts as hidden: the user decides
 * about the next one, who could otherwise pay only once while the history is out of order.
 */
const seen = (answer: Promise<boolean>, isTaken = false): Promise<boolean> =>
  isTaken ? answer.catch(() => false) : answer;

export const earlierPaymentText = (earlier: EarlierPayment): string =>
  earlier === 'arrived'
    ? $localize`:@@chains.refused-arrived:An earlier payment has been made after all. Check your transactions before you pay again`
    : $localize`:@@chains.refused-open:An earlier payment that was not confirmed may still go through, so you might pay twice. Check your transactions before you pay again`;
