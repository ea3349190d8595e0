import { randomBytes } from 'node:crypto';
import type { OperatorChainName } from '#chains/vocabulary/chain-names';
import { Exception } from '#toolkit/exceptions';
import type { OperatorChain } from '../chains/chain';
import { demand, Refusal, refusal } from '../routes';
import type { Store } from '../store';
import type { Counters } from './counters';

export type OrderKind = 'recharge' | 'redemption' | 'swap' | 'withdrawal';

/** 'taken': it is not known yet whether the chain has the payment. 'paying': the payment waits for its block. */
export type OrderState = 'taken' | 'paying' | 'paymentFailed' | 'payingOut' | 'payoutFailed' | 'done';

/** One side of an order: the customer's payment, or the operator's payout. */
export interface Leg {
  readonly chainName: OperatorChainName;
  readonly address: string;
  /** The coin's symbol. */
  readonly asset: string;
  /** In smallest units. */
  readonly amount: string;
  readonly decimals: number;
}

export interface SentLeg extends Leg {
  readonly txHash: string;
  /** The signed transaction. It is stored so that it can be sent again: a new one could pay twice. */
  readonly transaction: unknown;
}

export interface OrderDraft {
  readonly kind: OrderKind;
  /** Only this owner can see the order: an address with its chain, or an invite code. */
  readonly owner: string;
  /** Missing for withdrawals: the customer pays nothing for them. */
  readonly payment?: SentLeg;
  /** The request as a text, by which a repeated request is recognised. */
  readonly request?: string;
  readonly payouts: readonly (Leg | SentLeg)[];
  /** Further fields of the order's record, which depend on its kind. */
  readonly terms: Readonly<Record<string, string | number>>;
  /** Counters and the amounts to add to them. Subtracted again while the payment has failed or no block can take it. */
  readonly changes?: Readonly<Record<string, string>>;
  /** In ZUSK, with 8 decimals: the value of which the payer's inviters earn a share. Missing if they earn nothing. */
  readonly worth?: string;
  /** A fault to simulate, from the switches of the request. */
  readonly trouble?: OrderTrouble;
}

export type OrderTrouble = 'paymentFails' | 'payoutFails';

export interface Order extends OrderDraft {
  readonly id: string;
  readonly created: number;
  readonly state: OrderState;
  readonly failReason?: string;
  /**
   * The payment has failed, or no block can take it at the moment. Meanwhile, the order's changes to the counters are
   * undone.
   */
  readonly isSetAside?: boolean;
}

/** Why an order failed whose payment the chain refuses later. The chain's own error text would tell the payer little. */
const NOT_MADE = 'The chain has not made the payment';
/** How many failed orders one run of `advance` checks: anybody can cause many of them. */
const CHECKED_PER_RUN = 100;

/**
 * The orders of all kinds. Each step is stored before it is carried out, and repeated with the same signed bytes. A new
 * payout is signed only if the chain refuses the old one. So nothing is paid twice because the operator was killed.
 */
export class OrderBook {
  private readonly submissions = new Map<string, Promise<unknown>>();
  private advancing?: Promise<void>;
  private lastChecked = 0;

  constructor(
    private readonly store: Store,
    private readonly chains: readonly OperatorChain[],
    private readonly counters: Counters,
    /** Called when an order is complete, within the database transaction that stores this. */
    private readonly onDone: (order: Order) => void,
  ) {
    store.run(
      "CREATE INDEX IF NOT EXISTS payment_order_given_up ON payment_order (n) WHERE state = 'paymentFailed'",
    );
  }

  chain(name: string): OperatorChain {
    const chain = this.chains.find((chain) => chain.name === name);
    if (!chain) throw refusal('RECHARGE_NOT_SUPPORT_CHAIN');
    return chain;
  }

  /** Finds the order that a payment belongs to, because a payment pays for one order only. */
  ofPayment(txHash: string): Order | undefined {
    return this.read('payment = ?', txHash)[0];
  }

  find(id: string): Order {
    const [order] = this.read('id = ?', id);
    demand(order, `No such order: ${id}`);
    return order;
  }

  /** The owners' orders, the latest first. Returns one more than `pageSize` if there is another page. */
  list(kind: OrderKind, owners: readonly string[], page: number, pageSize: number, type?: number): Order[] {
    const sql = `kind = ? AND owner IN (SELECT value FROM json_each(?))
      AND (?3 IS NULL OR json_extract(content, '$.terms.swapType') = ?3) ORDER BY n DESC LIMIT ? OFFSET ?`;
    const skipped = (page - 1) * pageSize;
    return this.read(sql, kind, JSON.stringify(owners), type ?? null, pageSize + 1, skipped);
  }

  ofOwner(kind: OrderKind, owner: string): Order[] {
    return this.read('kind = ? AND owner = ?', kind, owner);
  }

  /**
   * Stores an order and broadcasts its payment. If the chain refuses the payment, deletes the order and throws. If the
   * chain's answer is unknown, the order stays, and the next run of `advance` sends the same payment if the chain lacks
   * it. If the chain then refuses the payment, the order has failed, but stays: the payment may still come into a
   * block.
   */
  async accept(draft: OrderDraft, now: number): Promise<void> {
    const order: Order = {
      ...draft,
      id: randomBytes(16).toString('hex'),
      created: now,
      state: draft.payment ? 'taken' : 'payingOut',
    };
    this.store.atomically(() => {
      this.store.run(
        'INSERT INTO payment_order (id, kind, owner, state, payment, content) VALUES (?, ?, ?, ?, ?, ?)',
        order.id,
        order.kind,
        order.owner,
        order.state,
        order.payment?.txHash ?? null,
        JSON.stringify(order),
      );
      this.counters.change(order.changes ?? {}, 1n);
    });
    await this.submit(order, true);
  }

  /** Waits for a running broadcast of the payment, so that a repeated request gets the same answer as the first. */
  async waitForBroadcast({ id }: Order): Promise<void> {
    await this.submissions.get(id);
  }

  /**
   * Lets `advance` continue an order that has failed at this step. Throws if it has not, or if the chain refuses the
   * payment again.
   */
  async retry(id: string, failed: 'paymentFailed' | 'payoutFailed', trouble?: OrderTrouble): Promise<void> {
    const isPayment = failed === 'paymentFailed';
    const { state: before, payment } = this.find(id);
    if (isPayment && before === failed && !trouble) {
      // If the chain's answer is unknown, the next run of `advance` looks for the payment.
      const refusal = await this.send(payment!).catch(() => undefined);
      demand(!refusal, 'This payment can no longer be made. Please place a new order');
    }
    const order = this.find(id);
    demand(order.state === failed, 'This order has no such step to repeat');
    const state = isPayment ? 'paying' : 'payingOut';
    this.update(
      { ...order, isSetAside: isPayment },
      { isSetAside: false, state, failReason: undefined, trouble },
    );
  }

  /** Carries out the next steps of all orders, as far as their chains allow it. */
  advance(): Promise<void> {
    return (this.advancing ??= this.advanceAll().finally(() => (this.advancing = undefined)));
  }

  private async advanceAll(): Promise<void> {
    const ignoreRefusal = (id: string) => (error: unknown) => {
      if (!isRefusal(error)) logUnknown(id, error);
    };
    for (const id of this.revivedOrders()) await this.retry(id, 'paymentFailed').catch(ignoreRefusal(id));
    // One after the other, the oldest first: on EVM chains, the treasury's transactions need consecutive nonces.
    for (const { id } of this.read("state IN ('taken', 'paying', 'payingOut') ORDER BY n")) {
      for (const step of [this.submit, this.watchPayment, this.payOut]) {
        const [order] = this.read('id = ?', id);
        // The order no longer exists if the chain has refused its payment at the first broadcast.
        if (order) await step.call(this, order).catch(ignoreRefusal(id));
      }
    }
  }

  /**
   * Failed orders whose payment is in a block after all: when a chain changes to another fork, payments can come back
   * long after they have expired. Each run checks the next `CHECKED_PER_RUN` failed orders, and after the last begins
   * again.
   */
  private revivedOrders(): string[] {
    const givenUp = this.store.all<{ n: number; id: string; payment: string; chain: string }>(
      `SELECT n, id, payment, json_extract(content, '$.payment.chainName') AS chain FROM payment_order
        WHERE state = 'paymentFailed' AND n > ? ORDER BY n LIMIT ?`,
      this.lastChecked,
      CHECKED_PER_RUN,
    );
    this.lastChecked = givenUp.length < CHECKED_PER_RUN ? 0 : givenUp.at(-1)!.n;
    const isInBlock = (name: string, payment: string) =>
      this.chains.find((chain) => chain.name === name)?.receiptOf(payment)?.isInBlock;
    return givenUp.filter(({ chain, payment }) => isInBlock(chain, payment)).map(({ id }) => id);
  }

  /**
   * Broadcasts an order's payment if it is not known yet whether the chain has it. Calls made meanwhile wait for the
   * same broadcast.
   */
  private async submit(order: Order, isFirst = false): Promise<void> {
    let submission = this.submissions.get(order.id);
    if (!submission && order.state === 'taken') {
      submission = this.broadcastPayment(order, isFirst)
        .catch((error: unknown) => {
          if (isRefusal(error)) throw error;
          logUnknown(order.id, error);
        })
        .finally(() => this.submissions.delete(order.id));
      this.submissions.set(order.id, submission);
    }
    await submission;
  }

  private async broadcastPayment(order: Order, isFirst: boolean): Promise<void> {
    if (order.trouble === 'paymentFails') {
      return this.failPayment(order, 'The payment did not reach its chain');
    }
    const refusal = await this.send(order.payment!);
    if (!refusal) this.write({ ...order, state: 'paying' });
    else if (!isFirst) this.failPayment(order, NOT_MADE);
    else {
      this.store.atomically(() => {
        this.store.run('DELETE FROM payment_order WHERE id = ?', order.id);
        this.counters.change(order.changes ?? {}, -1n);
      });
      throw refusal;
    }
  }

  private async watchPayment(order: Order): Promise<void> {
    if (order.state !== 'paying') return;
    const payment = order.payment!;
    const receipt = this.chain(payment.chainName).receiptOf(payment.txHash);
    if (receipt) {
      const isSetAside = receipt.isPossible === false;
      if (receipt.isInBlock) this.update(order, { isSetAside: false, state: 'payingOut' });
      else if (isSetAside !== !!order.isSetAside) this.update(order, { isSetAside });
      return;
    }
    // For example, the payment has expired or failed in its block. If the chain refuses it now, the order fails, too.
    if (await this.send(payment)) this.failPayment(order, NOT_MADE);
  }

  /** Marks the payment as failed. Until a retry, the order's changes to the counters are undone. */
  private failPayment(order: Order, failReason: string): void {
    this.update(order, { isSetAside: true, state: 'paymentFailed', failReason });
  }

  /** Stores changes of an order. If `isSetAside` changes, undoes or repeats the order's changes to the counters. */
  private update(order: Order, changes: Partial<Order> & { readonly isSetAside: boolean }): void {
    const { isSetAside } = changes;
    this.store.atomically(() => {
      this.write({ ...order, ...changes });
      if (isSetAside !== !!order.isSetAside) this.counters.change(order.changes ?? {}, isSetAside ? -1n : 1n);
    });
  }

  private async payOut(order: Order): Promise<void> {
    if (order.state !== 'payingOut') return;
    if (order.trouble === 'payoutFails') {
      this.write({ ...order, state: 'payoutFailed', failReason: 'The payout was not accepted by its chain' });
      return;
    }
    const payouts = [...order.payouts];
    let isDone = true;
    for (const [i, payout] of payouts.entries()) {
      const chain = this.chain(payout.chainName);
      // An earlier payout may have expired. If the chain refuses it, assumes that it never arrives, and signs another.
      if (!('txHash' in payout) || (await this.send(payout))) {
        const { address, asset: symbol, amount } = payout;
        const { asset } = chain.coins.find((coin) => coin.symbol === symbol)!;
        const gift = { asset, amount: BigInt(amount) };
        const { id: txHash, transaction } = await chain.signPayout(address, gift, `${order.id} ${i}`);
        const sent = { ...payout, txHash, transaction };
        payouts[i] = sent;
        this.write({ ...order, payouts });
        const refusal = await this.send(sent);
        if (refusal) {
          // Keeps the earlier payout, if there was one: the next retry looks for it before it signs another.
          payouts[i] = payout;
          this.write({ ...order, payouts, state: 'payoutFailed', failReason: refusal.message });
          return;
        }
      }
      isDone &&= chain.receiptOf((payouts[i] as SentLeg).txHash)?.isInBlock === true;
    }
    if (!isDone) return;
    this.store.atomically(() => {
      this.write({ ...order, payouts, state: 'done' });
      this.onDone(order);
    });
  }

  /**
   * Broadcasts a transaction unless the chain has it already. Returns the error if the chain refuses it. Throws if the
   * chain's answer is unknown.
   */
  private async send({ chainName, txHash, transaction }: SentLeg): Promise<Error | undefined> {
    const chain = this.chain(chainName);
    if (chain.receiptOf(txHash)) return undefined;
    try {
      await chain.broadcast(transaction, Date.now());
    } catch (error) {
      if (!isRefusal(error)) throw error;
      // A block may have included the transaction while the chain was checking it again.
      return chain.receiptOf(txHash) ? undefined : error;
    }
    return undefined;
  }

  private read(condition: string, ...values: (string | number | null)[]): Order[] {
    const rows = this.store.all<{ content: string }>(
      `SELECT content FROM payment_order WHERE ${condition}`,
      ...values,
    );
    return rows.map(({ content }) => JSON.parse(content) as Order);
  }

  private write(order: Order): void {
    const sql = 'UPDATE payment_order SET state = ?, content = ? WHERE id = ?';
    this.store.run(sql, order.state, JSON.stringify(order), order.id);
  }
}

/** Logs an error that is no refusal, such as a lost answer. A later run of `advance` tries again. */
function logUnknown(id: string, error: unknown): void {
  console.error(`order ${id}`, error);
}

/** Whether an error is a refusal by the operator's checks or the chain core's, not a fault. */
function isRefusal(error: unknown): error is Error {
  return error instanceof Refusal || error instanceof Exception;
}
