import type { Ledger } from '../ledger';
import type { Route } from '../routes';

/** What the operator does with a chain of any family. */
export interface OperatorChain {
  /** The operator's tag of the chain. */
  readonly name: string;
  readonly ledger: Ledger;
  /** Seconds from block to block. */
  readonly forgeInterval: number;
  /** What a new address gets, in smallest units; the main asset first. */
  readonly gifts: readonly Gift[];
  readonly decimals: number;
  readonly routes: readonly Route[];
  /** The form in which the ledger knows an address, or nothing when it is none of this chain. */
  addressOf(text: string): string | undefined;
  /** Sends from the development account, by a signed transaction like everyone's. */
  send(recipient: string, gift: Gift): void | Promise<void>;
}

export interface Gift {
  /** As the ledger names it. */
  readonly asset: string;
  readonly amount: bigint;
}
