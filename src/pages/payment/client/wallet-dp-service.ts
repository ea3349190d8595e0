/*
 * Reads the digital property that an address owns, page by page, and the details of single
 * entities. Every request passes through `post`, which adds the server's address, the timeout and
 * the magic of the given chain. Lists take the way through `postPage` first, so that callers can
 * go through `dataList` without a check for null.
 */
import { inject, Injectable } from '@angular/core';
import { ChainV2Service } from '#chains/chain-v2-service';
import type { InternalChain } from '#chains/vocabulary/genesis-identities';
import { Environment } from '#shell/framework/environment';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';

/**
 * Answers are not converted, so these numbers have to equal the ones that the server sends in
 * `type` and `dpType`.
 */
export enum DpType {
  normal = 1,
  /** A limited edition. */
  homogenization = 2,
}

export interface DpPageQuery {
  readonly address: string;
  readonly page: number;
  readonly pageSize: number;
  readonly keyword: string;
}

export interface DpPage<Entry> {
  readonly dataList: readonly Entry[];
  readonly hasMore: boolean;
}

/** The entities of one factory that the address owns. */
export interface DpCollection {
  readonly factoryId: string;
  readonly name: string;
  readonly dpAmount: number;
}

export interface DpEntity {
  readonly entityId: string;
  readonly name: string;
  readonly pic: string;
  readonly type: DpType;
  readonly quantity: number;
}

export interface DpDetail {
  readonly entityId: string;
  readonly dpName: string;
  readonly dpType: DpType;
  readonly pic: string;
  readonly collectionName: string;
  readonly creator: string;
  readonly owner: string;
  readonly network: string;
  readonly issueAt: number;
  readonly ownAt: number;
  readonly signature: string;
}

const TIMEOUT_MS = 30_000;

/** The server for digital property, which identifies chains by their magic. */
@Injectable({ providedIn: 'root' })
export class WalletDpService {
  private readonly server = inject(WalletFetchService);
  private readonly chains = inject(ChainV2Service);
  private readonly address = inject(Environment).DP_SERVER_URL;

  /**
   * Field initialisers run before this body, so `address` is already set. A missing setting thus
   * fails when the service is first injected, not at the first request.
   */
  constructor() {
    if (!this.address) throw new Error('environment missing wallet DP_SERVER_URL configguration');
  }

  readonly getAddressCollection = (query: DpPageQuery, chain: InternalChain) =>
    this.postPage<DpCollection>('/center/collection/address', query, chain);
  readonly getAddressCollectiondpSet = (query: DpPageQuery & { factoryId: string }, chain: InternalChain) =>
    this.postPage<DpEntity>('/center/dpSet/address/collection/page', query, chain);
  /**
   * Passes the answer on as it comes, without the replacement of null that the lists get.
   */
  readonly getDpDetail = (entityId: string, chain: InternalChain) =>
    this.post<DpDetail>('/center/dp/address/detail', { entityId }, chain);
  /** The ids of the entities that an address owns of a limited edition. */
  readonly getDpEntityId = async (body: { address: string; entityId: string }, chain: InternalChain) =>
    (await this.post<readonly string[] | null>('/center/dp/entityId', body, chain)) ?? [];

  /** Loads a page of a list. An empty one may come as null. */
  private async postPage<Entry>(path: string, body: object, chain: InternalChain): Promise<DpPage<Entry>> {
    // The page itself has to be an object, since only a missing `dataList` is replaced. `hasMore`
    // is kept as the server sent it.
    const page = await this.post<DpPage<Entry>>(path, body, chain);
    return { ...page, dataList: page.dataList ?? [] };
  }

  private post<Answer>(path: string, body: object, chain: InternalChain): Promise<Answer> {
    // The magic is looked up for each call, so one instance serves several internal chains. It is
    // handed over beside the body, not as part of it.
    const { magic } = this.chains.getChainService(chain).config;
    return this.server.post(this.server.APP_URL(path, this.address), body, TIMEOUT_MS, { magic });
  }
}
