import { inject, Injectable } from '@angular/core';
import {
  CHAIN_NAME,
  isEvmChain,
  LOCAL_TO_NODE_CHAIN_NAME,
  type InternalChainName,
} from '#chains/vocabulary/chain-names';
import {
  RechargeOrderStateID,
  RedemptionOrderStateID,
  SwapOrderStateID,
  SwapType,
  type PaymentOrderRecord,
} from '#chains/vocabulary/payment-types';
import { RechargeService, RedemptionService, type OrderPage } from '../client/order-services';
import type { OrderQuery } from '../client/operator-service';
import { SwapService } from '../client/swap-service';
import type { OrderDetailKind } from '../details/order-detail-rows';
import { ZUSK_CHAINS } from '../orders/zusk';

/** The wallet whose orders are listed. */
export interface HistoryWallet {
  readonly chain: string;
  readonly address: string;
}
/** Stands for all wallets of the device. Only histories of swaps can show them together. */
export const ALL_WALLETS: HistoryWallet = { chain: '', address: '' };

/** The parameters of a history page. `fromType` is the order form that receives the wallet picked there. */
export interface HistoryQuery extends Partial<HistoryWallet> {
  readonly tabIndex?: number;
  readonly fromType?: string;
  /** The chains on which the order form can pay, as a JSON list of the operator's names. */
  readonly supportList?: string;
}

/** The differences between the histories. */
export interface HistoryKind {
  readonly title: OrderDetailKind;
  readonly pageSize: number;
  /** The format for an order's time in the list. */
  readonly timeFormat: string;
  /** If this returns false, wallets on the chain cannot have such orders. */
  isPaidOn(chain: string): boolean;
  getRecords(wallet: HistoryWallet, page: number, pageSize: number): Promise<Partial<OrderPage>>;
  getDetail(query: OrderQuery): Promise<PaymentOrderRecord>;
  /** The functions that repeat a failed step, by the order's state. */
  readonly retries: Readonly<Partial<Record<number, (orderId: string) => Promise<unknown>>>>;
}

@Injectable({ providedIn: 'root' })
export class MintHistory implements HistoryKind {
  private readonly recharges = inject(RechargeService);

  readonly title = 'Mint Detail';
  readonly usualChain = CHAIN_NAME.Tron;
  readonly pageSize = 5;
  readonly timeFormat = 'yyyy-MM-dd HH:mm:ss';
  readonly getDetail = this.recharges.getRechargeDetail;
  readonly retries = {
    [RechargeOrderStateID.EXTERNAL_ON_CHAIN_FAIL]: this.recharges.retryExternalOnChain,
    [RechargeOrderStateID.INTERNAL_ON_CHAIN_FAIL]: this.recharges.retryInteranlOnChain,
  };

  isPaidOn(chain: string): boolean {
    return isEvmChain(chain) || chain === CHAIN_NAME.Tron;
  }

  getRecords({ chain, address: walletAddress }: HistoryWallet, page: number, pageSize: number) {
    const walletChain = LOCAL_TO_NODE_CHAIN_NAME[chain]!;
    return this.recharges.getRechargeRecords({ page, pageSize, walletAddress, walletChain });
  }
}

@Injectable({ providedIn: 'root' })
export class RedemptionHistory implements HistoryKind {
  private readonly redemptions = inject(RedemptionService);

  readonly title = 'Redemption Detail';
  readonly usualChain = CHAIN_NAME.Ravelin;
  readonly pageSize = 10;
  readonly timeFormat = 'yyyy.MM.dd HH:mm';
  readonly getDetail = this.redemptions.getRedemptionRecordDetail;
  readonly retries = {
    [RedemptionOrderStateID.EXTERNAL_ON_CHAIN_FAIL]: this.redemptions.retryExternalOnChain,
  };

  isPaidOn(chain: string): boolean {
    return ZUSK_CHAINS.includes(chain as CHAIN_NAME);
  }

  getRecords({ chain, address: internalAddress }: HistoryWallet, page: number, pageSize: number) {
    const internalChain = LOCAL_TO_NODE_CHAIN_NAME[chain] as InternalChainName;
    return this.redemptions.getRedemptionRecords({ internalChain, internalAddress, page, pageSize });
  }
}

/** The history of one kind of swap. */
class SwapHistory implements HistoryKind {
  readonly pageSize = 10;
  readonly timeFormat = 'yyyy.MM.dd HH:mm';
  readonly getDetail = this.swaps.getSwapDetail;
  readonly retries = {
    [SwapOrderStateID.FROM_TX_ON_CHAIN_FAIL]: this.swaps.retryFromTxOnChain,
    [SwapOrderStateID.TO_TX_ON_CHAIN_FAIL]: this.swaps.retryToTxOnChain,
  };

  constructor(
    private readonly swaps: SwapService,
    private readonly swapType: SwapType,
    readonly title: OrderDetailKind = 'Swap Detail',
  ) {}

  isPaidOn(chain: string): boolean {
    return chain === ALL_WALLETS.chain || LOCAL_TO_NODE_CHAIN_NAME[chain] !== undefined;
  }

  getRecords({ chain, address }: HistoryWallet, page: number, pageSize: number) {
    const { swapType } = this;
    return this.swaps.getSwapRecords({ chain, address }, { swapType, page, pageSize });
  }
}

@Injectable({ providedIn: 'root' })
export class SwapHistories {
  private readonly swaps = inject(SwapService);

  readonly limited: HistoryKind = new SwapHistory(this.swaps, SwapType.TIME_LIMITED_SWAP);
  readonly everyday: HistoryKind = new SwapHistory(this.swaps, SwapType.EVERYDAY_LIMITED_SWAP, 'IWO Detail');
  readonly internal: HistoryKind = new SwapHistory(this.swaps, SwapType.NORMAL_SWAP);
}
