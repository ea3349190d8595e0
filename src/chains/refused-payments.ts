import { inject, Injectable } from '@angular/core';
import { UserFacingError } from '#toolkit/user-facing-error';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type {
  AddressKey,
  PublicAddressInfo,
  RefusedPayments,
  RefusedTransfer,
} from '#wallet/stores/wallet-records';

/** What a chain knows of an address's payments. */
interface Witness {
  /** In a block, or waiting for one. */
  hasArrived(txId: string): Promise<boolean>;
  isInBlock(txId: string): Promise<boolean>;
  /** Whether another payment that the address has signed waits under the nonce, beside these. */
  isTaken(nonce: bigint, except: readonly string[]): Promise<boolean>;
}

/** Of those that run out, an address remembers so many. */
const MOST_TRANSFERS = 50;

/**
 * Whoever refused a payment still has it, and could send it beside the next one. In Ethereum's family the next payment
 * takes its nonce: a chain carries out only one of the two. Where that cannot be, and elsewhere until a payment has run
 * out, the user is asked before the next one. Kept with the sender, as a new start of the app changes nothing.
 */
@Injectable({ providedIn: 'root' })
export class RefusedPaymentStore {
  private readonly wallets = inject(WalletDataStorageService);

  // Payments with a nonce

  /** Refused since another phone with the same keys has paid under the nonce, it can never be made beside that. */
  async note(addressKey: AddressKey, nonce: bigint, txId: string, witness: Witness): Promise<void> {
    const known = (await this.read(addressKey)).refusedPayments;
    const txIds = [...(known?.txIds ?? []), txId];
    if (await witness.isTaken(nonce, txIds).catch(() => false)) return;
    await this.write(addressKey, { nonce: known?.nonce ?? String(nonce), txIds });
  }

  /**
   * The nonce for the next payment, and whether a refused one could still be made beside it.
   * @param next the server's next nonce
   */
  async placeOf(
    addressKey: AddressKey,
    next: bigint,
    witness: Witness,
  ): Promise<{ nonce: bigint; isOpen: boolean }> {
    const known = (await this.read(addressKey)).refusedPayments;
    if (!known || next === BigInt(known.nonce)) return { nonce: next, isOpen: false };
    const { txIds, successor, later } = known;
    const nonce = BigInt(known.nonce);
    const isSettled =
      (successor && (await witness.hasArrived(successor))) ||
      (later && (await witness.isInBlock(later))) ||
      (await witness.isTaken(nonce, txIds));
    const arrivals = isSettled ? [] : await Promise.all(txIds.map((txId) => witness.hasArrived(txId)));
    const hasArrived = arrivals.includes(true);
    if (isSettled || hasArrived) await this.write(addressKey, undefined);
    if (hasArrived) throw arrivedError();
    if (isSettled) return { nonce: next, isOpen: false };
    // Refused twice, the nonce may have been used up from another wallet with the same key. And one that was too high
    // belongs to a payment that can be made once those below it are.
    const isOpen = txIds.length > 1 || next < nonce;
    return { nonce: isOpen ? next : nonce, isOpen };
  }

  /** A payment that was signed in the place of the refused one, or after it. */
  async succeed(addressKey: AddressKey, nonce: bigint, txId: string): Promise<void> {
    const known = (await this.read(addressKey)).refusedPayments;
    if (!known || nonce < BigInt(known.nonce)) return;
    const isSuccessor = nonce === BigInt(known.nonce);
    await this.write(addressKey, { ...known, [isSuccessor ? 'successor' : 'later']: txId });
  }

  private async write(addressKey: AddressKey, refusedPayments: RefusedPayments | undefined): Promise<void> {
    await this.wallets.updateChainAddressInfo(addressKey, { refusedPayments });
  }

  // Payments that run out

  async noteTransfer(addressKey: AddressKey, transfer: RefusedTransfer): Promise<void> {
    const { refusedTransfers = [] } = await this.read(addressKey);
    await this.writeTransfers(addressKey, [...refusedTransfers, transfer].slice(-MOST_TRANSFERS));
  }

  /** Whether one to the receiver could still be made. Fails, once, when one has been made after all. */
  async hasOpenTransfer(
    addressKey: AddressKey,
    receiver: string,
    hasArrived: Witness['hasArrived'],
    isOver: (transfer: RefusedTransfer) => Promise<boolean>,
  ): Promise<boolean> {
    const { refusedTransfers = [] } = await this.read(addressKey);
    const isConcerned = (transfer: RefusedTransfer) => transfer.receiver === receiver;
    const [open, arrived]: [RefusedTransfer[], RefusedTransfer[]] = [[], []];
    for (const transfer of refusedTransfers.filter(isConcerned)) {
      // In this order: what a chain does not have once it is over, it will never have.
      const isPast = await isOver(transfer);
      if (await hasArrived(transfer.txId)) arrived.push(transfer);
      else if (!isPast) open.push(transfer);
    }
    const others = refusedTransfers.filter((transfer) => !isConcerned(transfer));
    if (others.length + open.length < refusedTransfers.length) {
      await this.writeTransfers(addressKey, [...others, ...open]);
    }
    if (arrived.length) throw arrivedError();
    return open.length > 0;
  }

  private async writeTransfers(
    addressKey: AddressKey,
    refusedTransfers: readonly RefusedTransfer[],
  ): Promise<void> {
    await this.wallets.updateChainAddressInfo(addressKey, { refusedTransfers });
  }

  /** An address that is not stored has no payments. */
  private async read(
    addressKey: AddressKey,
  ): Promise<Pick<PublicAddressInfo, 'refusedPayments' | 'refusedTransfers'>> {
    return this.wallets.getPublicAddressInfo(addressKey).catch(() => ({}));
  }
}

const arrivedError = () =>
  new UserFacingError(
    $localize`:@@chains.refused-arrived:An earlier payment that was refused has been made after all. Look at the history before you pay again`,
  );

export const refusalOpenText = (): string =>
  $localize`:@@chains.refused-open:A payment that was refused may still go through, so you might pay twice. Check your transactions before you pay again`;
