/*
 * Sets up a registry limited to chains registered as 'both', with one store serving wallets and
 * tokens alike, then starts completing the identity's wallets.
 */
import { inject, Injectable } from '@angular/core';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { ChainRegistry } from './chain-registry';
import { IdentityCompletion } from './identity-completion';

export { CHAIN_SERVICE_EXPANSION_TOOLS, type ChainEntry } from './chain-registry';

/** The registry of chains that most pages use. */
@Injectable({ providedIn: 'root' })
export class ChainService extends ChainRegistry {
  protected readonly completion: IdentityCompletion = new IdentityCompletion(this);

  constructor() {
    const wallets = inject(WalletDataStorageService);
    super({ wallets, tokens: wallets }, ({ registry }) => registry === 'both');
    // `completion` is initialised when `super()` returns, so it cannot be started any earlier.
    this.completion.start();
  }
}
