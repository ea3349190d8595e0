import type { DETAIL_ORDER_TYPE } from '#chains/vocabulary/payment-types';
import type { HistoryQuery } from '../history/history-kinds';

/** The state of an order on its detail page. */
export enum DETAIL_TYPE {
  FAIL = 'FAIL',
  PENDING = 'PENDING',
  POSTED = 'POSTED',
  TOBEPOSTED = 'TOBEPOSTED',
}

/** How a value has to be converted for display. */
export enum TEXT_TYPE {
  DATE = 'DATE',
  /** An integer with the number of decimals that the formatter names. */
  DECIMAL_TEXT = 'DECIMAL_TEXT',
  /** An address of Tron in hex. Users see the usual form. */
  TRANSFORM_TEXT = 'TRANSFORM_TEXT',
}

export interface DetailText {
  readonly value: string | number;
  readonly style?: Readonly<Record<string, string>>;
  readonly formatter?: { readonly type: TEXT_TYPE; readonly decimal?: number };
}

export interface DetailListRow {
  readonly title?: string;
  readonly subTitle?: string;
  readonly texts: readonly DetailText[];
  readonly prefixIcon?: {
    readonly assetType: string;
    readonly chain: string;
    readonly logoUrl?: string;
  };
  readonly actionIcon?: string;
  /** The asset and chain of the row's transaction. Set if the explorer may already show the transaction. */
  readonly remarks?: { readonly assetType: string; readonly chain: string };
}

/** Rows that belong together, or a single one. */
export type DetailListGroup =
  DetailListRow | { readonly title?: string; readonly list: readonly DetailListRow[] };

/** The parameters of the detail page, which is the same for all kinds of orders. */
export interface TransactionDetailQuery {
  readonly headerTitle: string;
  /** The list of `DetailListGroup` as JSON. */
  readonly listData: string;
  readonly status: DETAIL_TYPE;
  readonly orderState: DETAIL_ORDER_TYPE;
  readonly orderFailReason?: string;
  /** Where the user's money is, until the order is complete. */
  readonly note?: string;
  readonly orderId?: string;
  /** The chain that the page names if a step has failed there and the operator has given no reason. */
  readonly chainName?: string;
  /** The history with the order, as the JSON of a `HistoryLink`. Missing if the page is opened from there. */
  readonly history?: string;
  /** Set if the history can repeat the failed step. */
  readonly canResubmit?: 'true';
}

export interface HistoryLink {
  readonly path: 'staking/history' | 'swap/history';
  readonly query: HistoryQuery;
}

/** Explains what an unfinished order waits for, because the detail page is not updated. */
export const PROGRESS_NOTES: Readonly<Partial<Record<DETAIL_TYPE, string>>> = {
  [DETAIL_TYPE.PENDING]: $localize`:@@orders.pendingNote:Your tokens are sent as soon as your payment has arrived. You can follow the order in the history.`,
  [DETAIL_TYPE.TOBEPOSTED]: $localize`:@@orders.toBePostedNote:Your payment has arrived. Your tokens are on their way.`,
};

/** One side of an order. */
export interface OrderLeg {
  readonly chain: string;
  readonly assetType: string;
  /** An integer with `decimals` decimals, which may be more than the asset has. */
  readonly amount: string;
  readonly decimals: number;
  readonly logoUrl?: string;
  readonly txHash?: string;
}

/** An order, from its form or from the operator's records. Missing fields get no row. */
export interface OrderSummary {
  readonly paid?: OrderLeg;
  readonly received: readonly OrderLeg[];
  /** Describes the bonus for each paid coin, such as "+ 0.5 RVLN per USDT, on Ravelin". */
  readonly bonus?: string;
  readonly fee?: readonly DetailText[];
  /** The operator's fee for a redemption's payout, with 8 decimals. */
  readonly payoutFee?: string;
  readonly ratio?: string | number;
  readonly created?: string | number;
  readonly from?: string;
  readonly to?: string;
  /** The contract of the token on the outside chain. */
  readonly contractAddress?: string;
  /** Whether the order comes from the operator's records, not from the form. */
  readonly isRecorded: boolean;
}

export type OrderDetailKind =
  'Mint Detail' | 'Redemption Detail' | 'Swap Detail' | 'IWO Detail' | 'Withdraw Detail';

const BIG = { 'font-weight': '500', 'font-size': '1rem', color: '#1F2333' };
const SMALL = { 'font-size': '0.75rem' };

/** The rows for all kinds of orders, in the order in which they are shown. */
export function orderDetailRows(kind: OrderDetailKind, order: OrderSummary): DetailListGroup[] {
  const { paid, received, fee, payoutFee, ratio, created, from, to, contractAddress, isRecorded } = order;
  const [first] = received;
  const rows: (DetailListGroup | undefined)[] = [
    ...(kind === 'Mint Detail' ? mintAmounts(order) : [exchangedAmounts(order)]),
    fee && { title: $localize`:@@orders.fee:Fee`, texts: fee },
    payoutFee !== undefined && first
      ? {
          title: $localize`:@@orders.payoutFee:Redemption TX Fee`,
          texts: [amountText(payoutFee, 8), { value: assetOf(first), style: SMALL }],
        }
      : undefined,
    ratio !== undefined && kind !== 'Mint Detail' && paid && first
      ? {
          title:
            kind === 'Redemption Detail'
              ? $localize`:@@orders.redemptionRatio:Redemption ratio`
              : $localize`:@@orders.swapRatio:Swap ratio`,
          texts: [{ value: `1 ${paid.assetType} = ${ratio} ${first.assetType}` }],
        }
      : undefined,
    created
      ? {
          title: $localize`:@@orders.created:Created`,
          texts: [{ value: created, formatter: { type: TEXT_TYPE.DATE } }],
        }
      : undefined,
    addressRow($localize`:@@orders.from:From`, from),
    addressRow($localize`:@@orders.to:To`, to),
    addressRow($localize`:@@orders.contract:Contract Address`, contractAddress),
    ...[paid, ...received].map((leg) => leg && hashRow(leg, isRecorded)),
  ];
  return rows.filter((row) => row !== undefined);
}

/** The amounts of a mint, which may credit several assets. */
function mintAmounts({ paid, received, bonus }: OrderSummary): (DetailListGroup | undefined)[] {
  return [
    paid && { title: $localize`:@@orders.mintPay:pay`, ...amountRow(paid) },
    {
      title: getText,
      list: [...received.map((leg) => amountRow(leg)), ...(bonus ? [{ texts: [{ value: bonus }] }] : [])],
    },
  ];
}

/**
 * The amounts of a redemption, a swap or a withdrawal, which has no payment. In the operator's records, the fee is
 * already deducted from a redemption's amount.
 */
function exchangedAmounts({
  paid,
  received,
  payoutFee,
  isRecorded,
}: OrderSummary): DetailListGroup | undefined {
  const [first] = received;
  if (!paid) return first && { title: getText, ...amountRow(first) };
  const list = [
    { subTitle: $localize`:@@orders.pay:Pay`, ...amountRow(paid) },
    ...received.map((leg) => ({ subTitle: getText, ...amountRow(leg) })),
  ];
  if (payoutFee !== undefined && first && !isRecorded) {
    const amount = String(BigInt(first.amount) - BigInt(payoutFee));
    list.push({ subTitle: $localize`:@@orders.arrives:Arrives`, ...amountRow({ ...first, amount }) });
  }
  return { list };
}

function amountRow(leg: OrderLeg): DetailListRow {
  const { assetType, chain, logoUrl, amount, decimals } = leg;
  return {
    texts: [
      { ...amountText(amount, decimals), style: BIG },
      { value: assetOf(leg), style: SMALL },
    ],
    prefixIcon: { assetType, chain, logoUrl },
  };
}

export const amountText = (value: string, decimal: number): DetailText => ({
  value,
  formatter: { type: TEXT_TYPE.DECIMAL_TEXT, decimal },
});

/** The operator may send an address of Tron in hex, which is converted. All others are shown as they are. */
function addressRow(title: string, value?: string): DetailListRow | undefined {
  if (!value) return undefined;
  const isTron = value.startsWith('41');
  const formatter = isTron ? { type: TEXT_TYPE.TRANSFORM_TEXT } : undefined;
  return { title, texts: [{ value, formatter }], actionIcon: 'copy' };
}

function hashRow({ chain, assetType, txHash }: OrderLeg, isRecorded: boolean): DetailListRow | undefined {
  if (!txHash) return undefined;
  return {
    title: $localize`:@@orders.hash:Transaction Hash(${chain}:chain:-${assetType}:asset:)`,
    texts: [{ value: txHash }],
    actionIcon: 'copy',
    remarks: isRecorded ? { assetType, chain } : undefined,
  };
}

const assetOf = ({ assetType, chain }: OrderLeg): string => `${assetType}(${chain})`;
const getText = $localize`:@@orders.get:Get`;
