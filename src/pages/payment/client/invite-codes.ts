import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AuthorizedFetchService } from './authorized-fetch-service';
import { PaymentService } from './payment-service';

/** The codes under which the operator knows the device's addresses. */
@Injectable({ providedIn: 'root' })
export class InviteCodes {
  private readonly chains = inject(ChainService);
  private readonly device = inject(AuthorizedFetchService);
  private readonly payments = inject(PaymentService);

  /** Fails for an address without one, and for a device that the operator does not know. */
  async of(chain: string, address: string): Promise<string> {
    // The operator writes Tron's addresses in hex.
    const isTron = chain === CHAIN_NAME.Tron;
    const key = isTron ? await this.chains.getChainService(chain).addressToHex(address) : address;
    const stored = (await this.device.getVerifyToken(false))?.addressCode;
    const codes = stored?.[key] ? stored : (await this.payments.getInviteMyCode()).addressCode;
    const code = codes[key] ?? codes[address];
    if (!code) throw new Error($localize`:@@orders.noCode:cannot get the corresponding invite code`);
    return code;
  }
}
