import { inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { ExternalChainName, LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { PaymentOrderRecord } from '#chains/vocabulary/payment-types';
import type { ListPage } from '#pages/shared/paged-list';
import { AuthorizedFetchService, type Authorisation } from './authorized-fetch-service';

/** For requests that the operator answers without a token. */
export const PUBLIC = false;
/** For data that pages load before the user has opened them. */
export const QUIETLY = 'quietly';

export interface OrderQuery {
  readonly orderId: string;
}

/** A family of the operator's paths. Each operation is a row: what it is asked with, what it answers, and its path. */
export abstract class OperatorService {
  protected readonly fetch = inject(AuthorizedFetchService);
  protected readonly chains = inject(ChainService);

  protected get<Answer>(path: string, query?: object, authorized?: Authorisation): Promise<Answer> {
    return this.fetch.get(this.fetch.APP_URL(path), query, authorized);
  }

  /** One order with all its details. The operator's servers may wrap it once more than other answers. */
  protected async getOrder(path: string, query: OrderQuery): Promise<PaymentOrderRecord> {
    const answer = await this.get<PaymentOrderRecord | { readonly result: PaymentOrderRecord }>(path, query);
    return 'result' in answer ? answer.result : answer;
  }

  protected post<Answer = unknown>(path: string, body?: object): Promise<Answer> {
    return this.fetch.post(this.fetch.APP_URL(path), body);
  }
}

/** One entry more than the page holds tells that there is another page, where it stands again. An empty list may be null. */
export function listPage<Entry>(
  dataList: readonly Entry[] | null | undefined,
  page: number,
  pageSize: number,
): ListPage<Entry> {
  const entries = dataList ?? [];
  return { entries: entries.slice(0, pageSize), next: entries.length > pageSize ? page + 1 : undefined };
}

/** The operator's tag of a chain. Fails for chains without one, on which it accepts no payments. */
export function operatorChain(chain: string) {
  const chainName = LOCAL_TO_NODE_CHAIN_NAME[chain];
  if (!chainName) throw new Error(`Unable to apply for transmission of ${chain}`);
  return chainName;
}

/** A signed transaction in the form in which the operator's orders take it. The operator broadcasts it. */
export function signedPayment(
  chain: string,
  transaction: unknown,
  ofTron: 'tron' | 'trc20' = 'trc20',
): Readonly<Record<string, unknown>> {
  const chainName = operatorChain(chain);
  switch (chainName) {
    case ExternalChainName.ETH:
      return { eth: { signTransData: transaction } };
    case ExternalChainName.BSC:
      return { bsc: { signTransData: transaction } };
    case ExternalChainName.TRON: {
      const { signature, txID } = transaction as { signature?: readonly string[]; txID?: string };
      if (!signature?.length) throw new Error(`broadcast transaction:${txID} need sign`);
      return { [ofTron]: transaction };
    }
    default:
      return { lsk: { chainName, trJson: transaction } };
  }
}
