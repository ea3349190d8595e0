import type { OrderFeeInfo } from '#chains/vocabulary/payment-types';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import type { Route } from '../routes';
import type { Entrance } from '../node/network/websocket-connections';
import type { EntityRegister } from './entities';

/** The secret of the accounts that customers pay to. It can be public: all coins here are worthless. */
export const TREASURY_SECRET = `${DEVELOPMENT_SECRET} treasury`;

/** An internal chain, an EVM chain or Tron, as the operator uses it. */
export interface OperatorChain {
  /** The operator's tag of the chain. Tamsin has none, so this is its name in capitals. */
  readonly name: string;
  readonly ledger: ChainLedger;
  /** The usual number of seconds from block to block while transactions wait. */
  readonly forgeInterval: number;
  /** The assets that the faucet gives, the main one first. The payment services handle no others. */
  readonly coins: readonly Coin[];
  readonly routes: readonly Route[];
  /** Converts an address to the form in which the ledger stores it. Undefined if the chain has no such addresses. */
  addressOf(text: string): string | undefined;
  /** Sends coins from the development account, by a signed transaction like everybody else's. */
  send(recipient: string, gift: Gift): void | Promise<void>;

  /** Only internal chains have entities. */
  readonly entities?: EntityRegister;
  /** Lets other nodes connect. Only internal chains have an entrance. */
  readonly entrance?: Entrance;

  /** The address of the account that receives customers' payments, and sends the payouts. */
  readonly treasury: string;
  /** Signs a transfer from the treasury without sending it. The memo tells equal payouts apart where nonces do not. */
  signPayout(recipient: string, gift: Gift, memo: string): SignedTransfer | Promise<SignedTransfer>;
  /** Reads a signed transfer without sending it. The returned `sender` is the account that signed it. */
  readTransfer(transaction: unknown): Transfer | Promise<Transfer>;
  /** Accepts a signed transaction for the next block. Changes nothing if the transaction waits already. */
  broadcast(transaction: unknown, now: number): unknown;
  /**
   * The state of an accepted transaction. Undefined once the chain has given it up, for example because it has expired,
   * was replaced or has failed in its block.
   */
  receiptOf(id: string): Receipt | undefined;
}

export interface Block {
  readonly height: number;
  /** When the operator made or received the block, in milliseconds since 1970. */
  readonly time: number;
}

/** A chain's balances and blocks, which the operator or a node of the chain keeps. Amounts are in smallest units. */
export interface ChainLedger {
  /** The address from which the faucet gives. */
  readonly bank: string;
  readonly lastBlock: Block;
  /** How many transactions the chain has, on outside chains with the waiting ones. */
  readonly size: number;
  /**
   * Internal chains only: whether no transaction waits, except held back ones. If so, the operator's timer makes no
   * block.
   */
  readonly isIdle?: boolean;
  /** Addresses whose transactions the operator leaves out of its blocks, for tests. */
  readonly heldBack: Set<string>;
  balance(address: string, asset: string): bigint;
  holdings(address: string): { readonly asset: string; readonly amount: string }[];
  /** The whole supply of an asset. */
  total(asset: string): bigint;
  /** Makes the next block from waiting transactions that are not held back. */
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
  /** How much the faucet gives to an address, in smallest units. */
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
  /** Internal chains only: the transaction's time in milliseconds since 1970. Wallets derive it from the last block. */
  readonly signedAt?: number;
}

export interface Receipt {
  readonly isInBlock: boolean;
  /**
   * Internal chains only: false if no block could take the transaction at the node's last try, for example because its
   * sender has spent the coins elsewhere.
   */
  readonly isPossible?: boolean;
  readonly feeInfo: OrderFeeInfo;
}
