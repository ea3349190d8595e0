import { randomBytes } from 'node:crypto';
import type { OperatorChainName } from '#chains/vocabulary/chain-names';
import { Exception } from '#toolkit/exceptions';
import type { OperatorChain } from '../chains/chain';
import { demand, Refusal, refusal } from '../routes';
import type { Store } from '../store';
import type { Counters } from './counters';

export type OrderKind = 'recharge' | 'redemption' | 'swap' | 'withdrawal';

/** First the customer's payment has to be in a block, then what the operator pays out. */
export type OrderState = 'taken' | 'paying' | 'paymentFailed' | 'payingOut' | 'payoutFailed' | 'done';

/** Where something is paid, or who has paid it. */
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
  /** The signed bytes: only they are ever sent again. */
  readonly transaction: unknown;
}

export interface OrderDraft {
  readonly kind: OrderKind;
  /** Under whom the order is listed: an address behind its chain, or an invite code. */
  readonly owner: string;
  /** A withdrawal has none. */
  readonly payment?: SentLeg;
  /** What was asked for, in the words in which it was asked. */
  readonly request?: string;
  readonly payouts: readonly (Leg | SentLeg)[];
  /** What the kind's own records tell besides. */
  readonly terms: Readonly<Record<string, string | number>>;
  /** What changes with the order, and back when its payment is refused: names of counters and amounts. */
  readonly changes?: Readonly<Record<string, string>>;
  /** In ZUSK with 8 decimals, when whoever invited the payer earns by the order. */
  readonly worth?: string;
  /** A trouble that someone has switched on for this order. */
  readonly trouble?: OrderTrouble;
}

export type OrderTrouble = 'paymentFails' | 'payoutFails';

export interface Order extends OrderDraft {
  readonly id: string;
  readonly created: number;
  readonly state: OrderState;
  readonly failReason?: string;
  /** Its payment has failed, or can not be made at the moment: meanwhile the order uses up nothing. */
  readonly isSetAside?: boolean;
}

/**
 * The orders of all kinds. Every step is written down before it is taken, and a step that may have happened is repeated
 * with the same signed bytes only: so each order is paid once and paid out once, whatever breaks in between.
 */
export class OrderBook {
  private readonly submissions = new Map<string, Promise<unknown>>();
  private advancing?: Promise<void>;

  constructor(
    private readonly store: Store,
    private readonly chains: readonly OperatorChain[],
    private readonly counters: Counters,
    /** Stands or falls with the order's last step. */
    private readonly onDone: (order: Order) => void,
  ) {}

  chain(name: string): OperatorChain {
    const chain = this.chains.find((chain) => chain.name === name);
    if (!chain) throw refusal('RECHARGE_NOT_SUPPORT_CHAIN');
    return chain;
  }

  /** The order that a payment belongs to: the same payment is never taken for another one. */
  ofPayment(txHash: string): Order | undefined {
    return this.read('payment = ?', txHash)[0];
  }

  find(id: string): Order {
    const [order] = this.read('id = ?', id);
    demand(order, `No such order: ${id}`);
    return order;
  }

  /** The latest first. One more than the page holds tells that there is another page. */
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
   * Takes an order and broadcasts its payment. When the chain refuses that, there is no order; when nobody knows what the
   * chain did, there is one, and the next turn looks.
   */
  async take(draft: OrderDraft, now: number): Promise<void> {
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
    await this.submit(order);
  }

  /** Whoever sends the same payment once more hears how it went. */
  async repeated({ id }: Order): Promise<void> {
    await this.submissions.get(id);
  }

  /** Takes a failed step again. */
  retry(id: string, failed: 'paymentFailed' | 'payoutFailed', trouble?: OrderTrouble): void {
    const order = this.find(id);
    demand(order.state === failed, 'This order has no such step to repeat');
    const isPayment = failed === 'paymentFailed';
    const state = isPayment ? 'paying' : 'payingOut';
    this.setAside({ ...order, isSetAside: isPayment }, false, { state, failReason: undefined, trouble });
  }

  /** Moves every order as far as the chains allow by now. */
  advance(): Promise<void> {
    return (this.advancing ??= this.advanceAll().finally(() => (this.advancing = undefined)));
  }

  private async advanceAll(): Promise<void> {
    // The oldest first, one after the other: the treasury's transactions on Ethereum are numbered.
    const open = this.read("state IN ('taken', 'paying', 'payingOut') ORDER BY n");
    const givenUp = this.read("state = 'paymentFailed' AND n > (SELECT max(n) FROM payment_order) - 100");
    for (const { id } of [...open, ...givenUp]) {
      for (const step of [this.submit, this.resume, this.watchPayment, this.payOut]) {
        const [order] = this.read('id = ?', id);
        // A refused payment takes its order along.
        if (order)
          await step
            .call(this, order)
            .catch((error: unknown) => {
              if (isRefusal(error)) throw error;
              logUnknown(order, error);
            })
            .catch(() => undefined);
      }
    }
  }

  /** Brings an order's payment to its chain, once for everybody who waits for it. */
  private async submit(order: Order): Promise<void> {
    let submission = this.submissions.get(order.id);
    if (!submission && order.state === 'taken') {
      submission = this.broadcastPayment(order)
        .catch((error: unknown) => {
          if (isRefusal(error)) throw error;
          logUnknown(order, error);
        })
        .finally(() => this.submissions.delete(order.id));
      this.submissions.set(order.id, submission);
    }
    await submission;
  }

  private async broadcastPayment(order: Order): Promise<void> {
    if (order.trouble === 'paymentFails') {
      return this.failPayment(order, 'The payment did not reach its chain');
    }
    const refusal = await this.send(order.payment!);
    if (!refusal) this.write({ ...order, state: 'paying' });
    else {
      this.store.atomically(() => {
        this.store.run('DELETE FROM payment_order WHERE id = ?', order.id);
        this.counters.change(order.changes ?? {}, -1n);
      });
      throw refusal;
    }
  }

  /** A fork may still bring a payment that was given up since its last height had passed: its order goes on. */
  private async resume({ id, state, payment }: Order): Promise<void> {
    if (state !== 'paymentFailed') return;
    const { chainName, txHash } = payment!;
    if (this.chain(chainName).receiptOf(txHash)?.isInBlock) this.retry(id, state);
  }

  private async watchPayment(order: Order): Promise<void> {
    if (order.state !== 'paying') return;
    const payment = order.payment!;
    const receipt = this.chain(payment.chainName).receiptOf(payment.txHash);
    if (receipt) {
      const isSetAside = receipt.isPossible === false;
      if (receipt.isInBlock) this.setAside(order, false, { state: 'payingOut' });
      else if (isSetAside !== !!order.isSetAside) this.setAside(order, isSetAside);
      return;
    }
    const refusal = await this.send(payment);
    if (refusal) this.failPayment(order, refusal.message);
  }

  /** Until it is tried again, the order uses up nothing. */
  private failPayment(order: Order, failReason: string): void {
    this.setAside(order, true, { state: 'paymentFailed', failReason });
  }

  /** What an order uses up goes back while it is set aside. */
  private setAside(order: Order, isSetAside: boolean, changes: Partial<Order> = {}): void {
    this.store.atomically(() => {
      this.write({ ...order, ...changes, isSetAside });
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
      // One that was signed earlier may be too old by now. Refused, it can never arrive, and a new one takes its place.
      if (!('txHash' in payout) || (await this.send(payout))) {
        const { chainName, address, asset: symbol, amount, decimals } = payout;
        const { asset } = chain.coins.find((coin) => coin.symbol === symbol)!;
        const gift = { asset, amount: BigInt(amount) };
        const { id: txHash, transaction } = await chain.signPayout(address, gift, `${order.id} ${i}`);
        const sent = { chainName, address, asset: symbol, amount, decimals, txHash, transaction };
        payouts[i] = sent;
        this.write({ ...order, payouts });
        const refusal = await this.send(sent);
        if (refusal) {
          payouts[i] = { chainName, address, asset: symbol, amount, decimals };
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

  /** Broadcasts what the chain does not have yet. A refusal means that it does not have it now either. */
  private async send({ chainName, txHash, transaction }: SentLeg): Promise<Error | undefined> {
    const chain = this.chain(chainName);
    if (chain.receiptOf(txHash)) return undefined;
    try {
      await chain.broadcast(transaction, Date.now());
    } catch (error) {
      if (!isRefusal(error)) throw error;
      // It may have come into a block while the chain was judging it again.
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

/** Nobody knows what has happened: the next turn looks. */
function logUnknown({ id }: Order, error: unknown): void {
  console.error(`order ${id}`, error);
}

/** Both the operator's own checks and those of the chain core say no by an error of theirs. */
function isRefusal(error: unknown): error is Error {
  return error instanceof Refusal || error instanceof Exception;
}
