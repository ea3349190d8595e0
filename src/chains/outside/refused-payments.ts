import { inject, Injectable } from '@angular/core';
import { UserFacingError } from '#toolkit/user-facing-error';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, RefusedPayments } from '#wallet/stores/wallet-records';

/** What the chain knows of a transaction. */
export interface Arrival {
  readonly isInBlock: boolean;
  readonly isWaiting: boolean;
}

/**
 * Whoever refused a payment still has it, and could send it beside the next one. The next payment therefore takes its
 * nonce: a chain carries out only one of the two. Kept with the address, as a new start of the app changes nothing.
 */
@Injectable({ providedIn: 'root' })
export class RefusedPaymentStore {
  private readonly wallets = inject(WalletDataStorageService);

  async note(addressKey: AddressKey, nonce: bigint, txId: string): Promise<void> {
    const known = await this.read(addressKey);
    const earlier = known && BigInt(known.nonce) === nonce ? known.txIds : [];
    await this.write(addressKey, { nonce: String(nonce), txIds: [...earlier, txId] });
  }

  /** @param next the server's next nonce */
  async nonceFor(
    addressKey: AddressKey,
    next: bigint,
    ask: (txId: string) => Promise<Arrival>,
  ): Promise<bigint> {
    const known = await this.read(addressKey);
    if (!known || next === BigInt(known.nonce)) return next;
    const { nonce, txIds, successor } = known;
    const last = successor && (await ask(successor));
    if (last && (last.isInBlock || last.isWaiting)) {
      await this.write(addressKey, undefined);
      return next;
    }
    const arrivals = await Promise.all(txIds.map(ask));
    if (arrivals.some(({ isInBlock }) => isInBlock)) {
      await this.write(addressKey, undefined);
      throw new UserFacingError(
        $localize`:@@chains.refused-arrived:An earlier payment that was refused has been made after all. Look at the history before you pay again`,
      );
    }
    // Refused twice, the nonce may have been used up from another wallet with the same key. And one that was too high
    // belongs to a payment that can be made once those below it are.
    if (txIds.length > 1 || next < BigInt(nonce)) {
      await this.write(addressKey, undefined);
      throw new UserFacingError(
        $localize`:@@chains.refused-open:A payment that was refused may still go through, so you might pay twice. Check your transactions before you pay again`,
      );
    }
    return BigInt(nonce);
  }

  /** A payment that was signed in the place of the refused one. */
  async succeed(addressKey: AddressKey, nonce: bigint, successor: string): Promise<void> {
    const known = await this.read(addressKey);
    if (known && BigInt(known.nonce) === nonce) await this.write(addressKey, { ...known, successor });
  }

  private async read(addressKey: AddressKey): Promise<RefusedPayments | undefined> {
    // An address that is not stored has no payments.
    const info = await this.wallets.getPublicAddressInfo(addressKey).catch(() => undefined);
    return info?.refusedPayments;
  }

  private async write(addressKey: AddressKey, refusedPayments: RefusedPayments | undefined): Promise<void> {
    await this.wallets.updateChainAddressInfo(addressKey, { refusedPayments });
  }
}
