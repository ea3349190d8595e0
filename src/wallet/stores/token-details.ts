/*
 * Keeps what is known about tokens in a single table and tells the kinds of records apart by their
 * keys. The methods are arrow functions in fields, so `WalletDataStorage` can offer them as its
 * own without losing `this`.
 */
import type { Table } from './database';
import type { ChainTokenDetail, TokenLogoRecord } from './wallet-records';

type NamedTokenDetail = Partial<ChainTokenDetail> & Pick<ChainTokenDetail, 'chain' | 'assetType'>;

/** Details, logos and contract information of tokens, in one table under keys of three forms. */
export class TokenDetailStore {
  constructor(private readonly table: Table<unknown>) {}

  /** The stored detail, or an empty record. */
  readonly getChainTokenDetail = async (
    chain: string,
    assetType: string,
    applyAddress?: string,
  ): Promise<Partial<ChainTokenDetail>> =>
    ((await this.table.get(detailKey({ chain, assetType, applyAddress }))) ??
      {}) as Partial<ChainTokenDetail>;

  /**
   * Replaces the whole record under the key, so a caller that changes one field must pass the
   * others as well.
   */
  readonly saveChainTokenDetail = (detail: NamedTokenDetail): Promise<true> =>
    this.table.put(detailKey(detail), detail);

  readonly updateChainTokenDetail = this.saveChainTokenDetail;

  /**
   * `queried: false` means that nobody has looked for a logo yet. A search without a result is
   * stored as `queried: true` with an empty URL, so it needn't be repeated.
   */
  readonly getChainTokenLogoUrl = async (chain: string, assetType: string): Promise<TokenLogoRecord> =>
    ((await this.table.get(logoKey(chain, assetType))) ?? { queried: false, logoUrl: '' }) as TokenLogoRecord;

  readonly saveChainTokenLogoUrl = (chain: string, assetType: string, logoUrl = ''): Promise<true> =>
    this.table.put(logoKey(chain, assetType), { logoUrl, queried: true });

  /** @param key chain name, hyphen and contract address */
  readonly getContractAddressTokenInfo = <T>(key: string): Promise<T | undefined> =>
    this.table.get(key) as Promise<T | undefined>;

  readonly saveContractAddressTokenInfo = (key: string, information: unknown): Promise<true> =>
    this.table.put(key, information);
}

/**
 * `Tron` and `USDT` give `Tron-USDT`, and with the address `T9` they give `Tron-USDT-T9`. An empty
 * address counts as none.
 */
const detailKey = ({ chain, assetType, applyAddress }: NamedTokenDetail): string =>
  `${chain}-${assetType}${applyAddress ? `-${applyAddress}` : ''}`;

const logoKey = (chain: string, assetType: string): string => `${chain}-${assetType}-logoUrl`;
