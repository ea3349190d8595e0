import type { OperatorChain } from './chains/chain';

/** Gives addresses some of each asset. New ones get it unasked, so that a newcomer can send at once. */
export class Faucet {
  private readonly welcomed = new Map<string, Promise<unknown>>();

  constructor(private readonly chains: readonly OperatorChain[]) {}

  /**
   * Gives some of each asset on all chains where the address owns nothing. After a success, further calls for the
   * address do nothing until the operator is started again.
   */
  async welcome(address: string): Promise<void> {
    let gifts = this.welcomed.get(address);
    if (!gifts) {
      this.welcomed.set(address, (gifts = this.give(address, true)));
      gifts.catch(() => this.welcomed.delete(address));
    }
    await gifts;
  }

  /**
   * Gives some of each asset on every chain that has such an address, or only on those where the address owns nothing
   * yet. Returns the names of the chains that gave.
   */
  async give(text: string, onlyToNewcomers = false): Promise<string[]> {
    const given: string[] = [];
    for (const chain of this.chains) {
      const address = chain.addressOf(text);
      if (!address || (onlyToNewcomers && chain.ledger.holdings(address).length > 0)) continue;
      for (const { asset, gift: amount } of chain.coins) await chain.send(address, { asset, amount });
      given.push(chain.name);
    }
    return given;
  }
}
