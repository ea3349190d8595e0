import { inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { ExternalChainName, LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { PaymentOrderRecord } from '#chains/vocabulary/payment-types';
import type { ListPage } from '#pages/shared/paged-list';
import { AuthorizedFetchService, type Authorisation } from './authorized-fetch-service';

/** For requests that the operator answers without a token. */
export const PUBLIC = false;
/** Marks requests that a page sends by itself: they never ask the user to verify their identity. */
export const QUIETLY = 'quietly';

export interface OrderQuery {
  readonly orderId: string;
}

/** Sends requests to the operator. Subclasses have a member for each request, with its types and path. */
export abstract class OperatorService {
  protected readonly fetch = inject(AuthorizedFetchService);
  protected readonly chains = inject(ChainService);

  protected get<Answer>(path: string, query?: object, authorized?: Authorisation): Promise<Answer> {
    return this.fetch.get(this.fetch.APP_URL(path), query, authorized);
  }

  /** Loads a list. An empty one may come as null. */
  protected async getList<Entry>(path: string, query?: object, authorized?: Authorisation): Promise<Entry[]> {
    return (await this.get<Entry[] | null>(path, query, authorized)) ?? [];
  }

  /** Loads one order with all its details. Some servers wrap it in another `result`. */
  protected async getOrder(path: string, query: OrderQuery): Promise<PaymentOrderRecord> {
    const answer = await this.get<PaymentOrderRecord | { readonly result: PaymentOrderRecord }>(path, query);
    return 'result' in answer ? answer.result : answer;
  }

  protected post<Answer = unknown>(path: string, body?: object): Promise<Answer> {
    return this.fetch.post(this.fetch.APP_URL(path), body);
  }
}

/**
 * If there is another page, the server also sends its first entry, which is left out here. An empty list may come as
 * null.
 */
export function listPage<Entry>(
  dataList: readonly Entry[] | null | undefined,
  page: number,
  pageSize: number,
): ListPage<Entry> {
  const entries = dataList ?? [];
  return { entries: entries.slice(0, pageSize), next: entries.length > pageSize ? page + 1 : undefined };
}

/** The operator's name for a chain. Throws for chains on which the operator accepts no payments. */
export function operatorChain(chain: string) {
  const chainName = LOCAL_TO_NODE_CHAIN_NAME[chain];
  if (!chainName) throw new Error(`Unable to apply for transmission of ${chain}`);
  return chainName;
}

/** A signed transaction in the form that the operator's orders accept. The operator sends it to its chain. */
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
