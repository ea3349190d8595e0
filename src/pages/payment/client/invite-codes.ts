import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { FETCH_FAILURE, FetchError } from '#shell/framework/fetch-service';
import { UserFacingError } from '#toolkit/user-facing-error';
import { WalletService } from '#wallet/services/wallet-service';
import { AuthorizedFetchService } from './authorized-fetch-service';
import { QUIETLY } from './operator-service';
import { PaymentService } from './payment-service';

/** The setting for the chosen code. It is deleted at a sign-out. */
const CHOSEN_CODE = 'inviteCode';

/** The codes under which the operator knows the device's addresses. */
@Injectable({ providedIn: 'root' })
export class InviteCodes {
  private readonly chains = inject(ChainService);
  private readonly device = inject(AuthorizedFetchService);
  private readonly paymentServer = inject(PaymentService);
  private readonly wallets = inject(WalletService);

  /** The invite code of an address. Throws if it has none, or if the operator does not know the device. */
  async of(chain: string, address: string): Promise<string> {
    const key = await this.chains.toOperatorAddress(address, chain);
    // The device's record contains the codes, too, but a thief of the locked device could have replaced them.
    const codes = (await this.paymentServer.getInviteMyCode(QUIETLY))?.addressCode;
    const code = codes?.[key] ?? codes?.[address];
    if (!code)
      throw new UserFacingError($localize`:@@orders.noCode:cannot get the corresponding invite code`);
    return code;
  }

  /** The active wallet's invite code. Unlike `of`, this may ask the user to verify their identity, and then throws. */
  async ofActiveWallet(): Promise<string> {
    if (!(await this.device.getVerifyToken())) throw new FetchError(FETCH_FAILURE.unknownDevice);
    const { chain, address } = this.wallets.lastWalletActivate_subject.value!;
    return this.of(chain, address);
  }

  /** The code that the pages for rewards and withdrawals show first. A user may have several codes. */
  get chosen(): string {
    return localStorage.getItem(CHOSEN_CODE) ?? '';
  }
  set chosen(code: string) {
    localStorage.setItem(CHOSEN_CODE, code);
  }
}
