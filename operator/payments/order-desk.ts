import type { OperatorChainName } from '#chains/vocabulary/chain-names';
import { multiplyByFraction, type FractionLike } from '#toolkit/exact-numbers';
import type { Coin, OperatorChain, Transfer } from '../chains/chain';
import type { Device, Devices } from '../devices';
import {
  demand,
  filled,
  get,
  post,
  read,
  record,
  refusal,
  whole,
  type RequestContext,
  type Route,
} from '../routes';
import type { Leg, OrderBook, OrderDraft, OrderKind } from './order-book';
import { orderRecord } from './order-records';
import { OPERATOR_DECIMALS } from './payment-settings';

/** A checked payment: signed by an address of the device, and made to the operator. */
export interface CheckedPayment {
  readonly device: Device;
  readonly chain: OperatorChain;
  readonly coin: Coin;
  readonly transfer: Transfer;
}

/** The wallet's request for an order: its signed payment, and what the customer wants in return. */
export interface OrderRequest {
  readonly fromTrJson: Readonly<Record<string, unknown>>;
  readonly toTrInfo?: Readonly<Record<string, unknown>>;
  readonly swapType?: number;
}

/** Decides what an order pays out for its payment. Throws if the terms for its kind of order do not allow it. */
export type Agreement = (
  payment: CheckedPayment,
) => Pick<OrderDraft, 'payouts' | 'terms' | 'changes' | 'worth'>;

/** Checks requests for orders: the payer, the payment and its signature. Shows orders only to their owners. */
export class OrderDesk {
  constructor(
    readonly book: OrderBook,
    readonly devices: Devices,
    readonly chains: readonly OperatorChain[],
  ) {}

  /** Accepts an order. A repeated request with the same payment makes no second order. */
  async accept(
    kind: OrderKind,
    { fromTrJson, ...wanted }: OrderRequest,
    context: RequestContext,
    agree: Agreement,
  ): Promise<void> {
    const device = this.devices.of(context);
    const { chain, transaction } = this.signedTransaction(fromTrJson);
    const transfer = await chain.readTransfer(transaction);
    this.devices.demandAddress(context, transfer.sender);
    const known = this.book.ofPayment(transfer.id);
    const request = JSON.stringify(wanted);
    if (known) {
      const isSame = known.kind === kind && known.request === request;
      demand(isSame, 'This payment belongs to another order');
      return this.book.waitForBroadcast(known);
    }

    demand(transfer.recipient === chain.treasury, `${transfer.recipient} does not belong to the operator`);
    const coin = chain.coins.find(({ asset }) => asset === transfer.asset);
    demand(coin && transfer.amount > 0n, 'This asset is not taken');
    const agreed = agree({ device, chain, coin, transfer });
    await this.book.accept(
      {
        kind,
        owner: ownerKey(chain.name, transfer.sender),
        payment: {
          ...legOf(chain, coin, transfer.sender, transfer.amount),
          txHash: transfer.id,
          transaction,
        },
        request,
        trouble: context.trouble,
        ...agreed,
      },
      context.now,
    );
  }

  /** The receiving side of an order. Throws if its chain, address or coin does not exist. */
  payout(chainName: string, address: string, symbol: string) {
    const chain = this.book.chain(chainName);
    const recipient = chain.addressOf(address);
    const coin = chain.coins.find((coin) => coin.symbol === symbol.toUpperCase());
    demand(recipient, `invaild address, can not broadcast transaction: ${address}`);
    demand(coin, `${symbol} is not paid out on ${chainName}`);
    return { coin, leg: (amount: bigint): Leg => legOf(chain, coin, recipient, amount) };
  }

  /** Routes for the orders of a kind: their list, the details of one, and the retry of a failed step. */
  routes(
    kind: OrderKind,
    owner: { readonly chain: string; readonly address: string },
    retries: Readonly<Record<string, 'paymentFailed' | 'payoutFailed'>>,
  ): Route[] {
    const own = (orderId: string, context: RequestContext) => {
      const order = this.book.find(orderId);
      demand(order.kind === kind, `No such order: ${orderId}`);
      this.devices.demandAddress(context, order.payment!.address);
      return order;
    };
    return [
      {
        method: 'GET',
        path: `/payment/${kind}/records`,
        answer: (args, context) => {
          const { page, pageSize } = read(args, { page: whole, pageSize: whole });
          const chainName = String(args[owner.chain] ?? '');
          const device = this.devices.of(context);
          const type = args['swapType'] ? Number(args['swapType']) : undefined;
          let owners = this.chains.flatMap(({ name }) =>
            device.addresses.map((address) => ownerKey(name, address)),
          );
          if (chainName) {
            const address = this.book.chain(chainName).addressOf(String(args[owner.address])) ?? '';
            this.devices.demandAddress(context, address);
            owners = [ownerKey(chainName, address)];
          }
          const orders = this.book.list(kind, owners, page, pageSize, type);
          return { dataList: orders.map((order) => orderRecord(order, this.book)), page, pageSize };
        },
      },
      get(`/payment/${kind}/recordDetail`, { orderId: filled }, ({ orderId }, context) =>
        orderRecord(own(orderId, context), this.book),
      ),
      ...Object.entries(retries).map(([path, failed]) =>
        post(`/payment/${kind}/${path}`, { orderId: filled }, async ({ orderId }, context) => {
          await this.book.retry(own(orderId, context).id, failed, context.trouble);
          return true;
        }),
      ),
    ];
  }

  /** Reads the signed transaction of a request. Its key in the JSON depends on the chain. */
  private signedTransaction(json: Readonly<Record<string, unknown>>) {
    const [[form, content] = []] = Object.entries(json);
    if (form === 'eth' || form === 'bsc') {
      const { signTransData: transaction } = read(Object(content), { signTransData: filled });
      return { chain: this.book.chain(form.toUpperCase()), transaction };
    }
    if (form === 'tron' || form === 'trc20') return { chain: this.book.chain('TRON'), transaction: content };
    if (form !== 'lsk') throw refusal('RECHARGE_TRAN_SIGN_MISSING');
    const { chainName, trJson } = read(Object(content), { chainName: filled, trJson: record });
    return { chain: this.book.chain(chainName), transaction: trJson };
  }
}

export function ownerKey(chainName: string, address: string): string {
  return `${chainName} ${address}`;
}

type Scale = Pick<Coin, 'decimals'>;

/** Converts an amount into another coin's smallest units, at a rate between whole coins. */
export function convert(amount: bigint, from: Scale, rate: FractionLike, to: Scale): bigint {
  return (
    multiplyByFraction(amount * 10n ** BigInt(to.decimals), rate, 'floor') / 10n ** BigInt(from.decimals)
  );
}

/** Throws if an amount is outside the limits, which have `OPERATOR_DECIMALS`. */
export function demandRange(amount: bigint, { symbol, decimals }: Coin, least: string, most: string): void {
  const scale = 10n ** BigInt(decimals);
  const units = amount * 10n ** BigInt(OPERATOR_DECIMALS);
  const isInside = units >= BigInt(least) * scale && units <= BigInt(most) * scale;
  demand(isInside, `The amount of ${symbol} is outside the limits`);
}

function legOf(chain: OperatorChain, { symbol, decimals }: Coin, address: string, amount: bigint): Leg {
  const chainName = chain.name as OperatorChainName;
  return { chainName, address, asset: symbol, amount: String(amount), decimals };
}
