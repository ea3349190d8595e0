import type { OrderFeeInfo } from '#chains/vocabulary/payment-types';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { Route } from '../routes';
import type { ChainPeers } from './chain-peers';
import type { EntityRegister } from './entities';

/** Of the account on each chain that customers pay to. Like every coin here, its coins are worth nothing. */
export const TREASURY_SECRET = `${DEVELOPMENT_SECRET} treasury`;

/** What the operator does with a chain of any family. */
export interface OperatorChain {
  /** The operator's tag of the chain. */
  readonly name: string;
  readonly ledger: ChainLedger;
  /** Seconds from block to block. */
  readonly forgeInterval: number;
  /** What a new address gets, in smallest units; the main asset first. */
  readonly gifts: readonly Gift[];
  /** What the operator deals in, the main asset first. */
  readonly coins: readonly Coin[];
  readonly decimals: number;
  readonly routes: readonly Route[];
  /** The form in which the ledger knows an address, or nothing when it is none of this chain. */
  addressOf(text: string): string | undefined;
  /** Sends from the development account, by a signed transaction like everyone's. */
  send(recipient: string, gift: Gift): void | Promise<void>;

  /** Internal chains have entities as well. */
  readonly entities?: EntityRegister;
  /** Other nodes can join them. */
  readonly peers?: ChainPeers;

  /** The account that takes what customers pay and pays out what they get. */
  readonly treasury: string;
  /** A transfer from the treasury that nobody has seen yet; two with different memos are never the same transaction. */
  signPayout(recipient: string, gift: Gift, memo: string): SignedTransfer | Promise<SignedTransfer>;
  /** What a signed transaction would move; refuses what is no transfer or wrongly signed. Nothing happens yet. */
  readTransfer(transaction: unknown): Transfer | Promise<Transfer>;
  /** Takes a signed transaction into the next block. Sent again while it waits, it changes nothing. */
  broadcast(transaction: unknown, now: number): unknown;
  /** How a transaction fares that the chain has taken. */
  receiptOf(id: string): Receipt | undefined;
}

export interface Block {
  readonly height: number;
  /** When it was made, in milliseconds since 1970. */
  readonly time: number;
}

/** What the operator asks of any chain: of a ledger that it keeps itself, or of a node. Amounts are in smallest units. */
export interface ChainLedger {
  /** Owns what the chain began with, and gives to newcomers. */
  readonly bank: string;
  readonly lastBlock: Block;
  /** How many transactions the chain has taken. */
  readonly size: number;
  /** Whether a block would be of no use. Chains that do not say make them all. */
  readonly isIdle?: boolean;
  /** The senders whose transactions no block takes. */
  readonly heldBack: Set<string>;
  balance(address: string, asset: string): bigint;
  holdings(address: string): { readonly asset: string; readonly amount: string }[];
  /** All there is of an asset. */
  total(asset: string): bigint;
  /** Makes the next block of everything that waits. */
  forge(time: number): void | Promise<void>;
  /** What else is known about the chain. */
  fact<T>(key: string): T | undefined;
  setFact(key: string, value: object): void;
}

export interface Gift {
  /** As the ledger names it. */
  readonly asset: string;
  readonly amount: bigint;
}

export interface Coin {
  readonly symbol: string;
  /** As the ledger names it. */
  readonly asset: string;
  readonly decimals: number;
  /** Empty for the main asset of an outside chain and for every asset of an internal one. */
  readonly contract: string;
}

export interface SignedTransfer {
  readonly id: string;
  /** As `broadcast` takes it; it can be stored as JSON. */
  readonly transaction: unknown;
}

export interface Transfer extends Gift {
  readonly id: string;
  readonly sender: string;
  readonly recipient: string;
  /** What the sender wrote beside it, on internal chains. */
  readonly remark?: Readonly<Record<string, string>>;
  /** When it was signed, in milliseconds since 1970, on chains whose transactions tell. */
  readonly signedAt?: number;
}

export interface Receipt {
  readonly isInBlock: boolean;
  /** False while it waits and can not be made, as when its sender has spent the amount otherwise. */
  readonly isPossible?: boolean;
  readonly feeInfo: OrderFeeInfo;
}
