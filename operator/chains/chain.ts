import type { OrderFeeInfo } from '#chains/vocabulary/payment-types';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { Route } from '../routes';
import type { Entrance } from '../node/network/websocket-connections';
import type { EntityRegister } from './entities';

/** The secret of the account on each chain that customers pay to. Like every coin here, its coins are worth nothing. */
export const TREASURY_SECRET = `${DEVELOPMENT_SECRET} treasury`;

/** What the operator does with a chain of any family. */
export interface OperatorChain {
  /** The operator's tag of the chain. */
  readonly name: string;
  readonly ledger: ChainLedger;
  /** Seconds from block to block. */
  readonly forgeInterval: number;
  /** The assets that the faucet gives, and that the payment services accept and pay out; the main one first. */
  readonly coins: readonly Coin[];
  readonly routes: readonly Route[];
  /** The form in which the ledger stores an address; nothing if the text is no address of this chain. */
  addressOf(text: string): string | undefined;
  /** Sends coins from the development account, by a signed transaction like everyone's. */
  send(recipient: string, gift: Gift): void | Promise<void>;

  /** Only internal chains have entities. */
  readonly entities?: EntityRegister;
  /** Where other nodes come in; only internal chains have it. */
  readonly entrance?: Entrance;

  /** The address of the account that takes customers' payments and pays them out. */
  readonly treasury: string;
  /** Signs a transfer from the treasury without sending it. Two with different memos are never the same transaction. */
  signPayout(recipient: string, gift: Gift, memo: string): SignedTransfer | Promise<SignedTransfer>;
  /** Reads what a signed transaction would move, without sending it. Fails if it is no transfer or wrongly signed. */
  readTransfer(transaction: unknown): Transfer | Promise<Transfer>;
  /** Takes a signed transaction into the next block. Sent again while it waits, it changes nothing. */
  broadcast(transaction: unknown, now: number): unknown;
  /** The state of a transaction that the chain has accepted. Nothing once it has failed in its block. */
  receiptOf(id: string): Receipt | undefined;
}

export interface Block {
  readonly height: number;
  /** When the block was made, in milliseconds since 1970. */
  readonly time: number;
}

/** What the operator asks of any chain: of a ledger that it keeps itself, or of a node. Amounts are in smallest units. */
export interface ChainLedger {
  /** The address that owned all coins when the chain began, and from which the faucet gives. */
  readonly bank: string;
  readonly lastBlock: Block;
  /** How many transactions the chain has taken. */
  readonly size: number;
  /** Whether nothing waits for a block. Chains that do not say make every block. */
  readonly isIdle?: boolean;
  /** Addresses whose transactions wait until the operator's page releases them. */
  readonly heldBack: Set<string>;
  balance(address: string, asset: string): bigint;
  holdings(address: string): { readonly asset: string; readonly amount: string }[];
  /** The whole supply of an asset. */
  total(asset: string): bigint;
  /** Makes the next block from all waiting transactions. */
  forge(time: number): void | Promise<void>;
}

export interface Gift {
  /** The asset's name in the ledger. */
  readonly asset: string;
  readonly amount: bigint;
}

export interface Coin {
  readonly symbol: string;
  /** The asset's name in the ledger. */
  readonly asset: string;
  readonly decimals: number;
  /** Empty for the main asset of an outside chain and for every asset of an internal one. */
  readonly contract: string;
  /** What the faucet gives to a new address, in smallest units. */
  readonly gift: bigint;
}

export interface SignedTransfer {
  readonly id: string;
  /** In the form that `broadcast` takes; it can be stored as JSON. */
  readonly transaction: unknown;
}

export interface Transfer extends Gift {
  readonly id: string;
  readonly sender: string;
  readonly recipient: string;
  /** The sender's remark, on internal chains. */
  readonly remark?: Readonly<Record<string, string>>;
  /** When it was signed, in milliseconds since 1970; missing on chains whose transactions hold no time. */
  readonly signedAt?: number;
}

export interface Receipt {
  readonly isInBlock: boolean;
  /** False while no block can take it, for example because its sender has spent the amount otherwise. */
  readonly isPossible?: boolean;
  readonly feeInfo: OrderFeeInfo;
}
