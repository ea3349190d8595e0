import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import type { ChainAuthInfo, ChainTokenDetail } from '#wallet/stores/wallet-records';
import {
  statusOfState,
  TRANS_STATUS,
  type ChainServiceInterface,
  type ChainTransactionRecord,
  type CreatedTransaction,
  type CreateTransactionArgs,
  type ExternalBroadcastDetail,
  type HistoryPage,
  type HistoryQuery,
  type OutsideAddressAssets,
  type OutsideAsset,
  type TokenDetailQuery,
  type TokenListQuery,
  type TokenPage,
} from '../chain-contract';
import type { OutsideChain } from '../chain-configs';
import { ChainServiceBase } from '../chain-service-base';
import { loadCode } from '../code-unavailable';
import { chainTable } from '../vocabulary/chain-table';
import {
  clampDecimals,
  isSameContract,
  isTokenDecimals,
  knownContracts,
  knownToken,
  type KnownToken,
} from '../vocabulary/known-tokens';
import { PaymentAuthInfoEncoder } from '../vocabulary/device-authorisation';

export interface TokenBalance extends Pick<OutsideAsset, 'amount' | 'decimals' | 'icon'> {
  readonly symbol: string;
  readonly contractAddress: string;
}

/**
 * The common part of Ethereum, BNB Smart Chain and Tron. Transactions are signed on this device. A transaction or a
 * contract's call that the operator's wallet server has prepared is checked first.
 */
export abstract class OutsideChainService
  extends ChainServiceBase<OutsideChain>
  implements ChainServiceInterface
{
  /** The server's name for the chain's tokens, such as "erc20". */
  protected readonly tokenStandard = chainTable[this.chain].tokenStandard.toLowerCase();
  /** The operator's name of the chain, also in authorisations. */
  private readonly tag = chainTable[this.chain].operatorTag;

  abstract getAddressByPrivateKey(privateKey: string): Promise<string>;
  abstract createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction>;
  abstract broadcast(transaction: unknown, detail: ExternalBroadcastDetail): Promise<unknown>;
  abstract getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage>;

  /** Signs a text in the form in which the operator checks authorisations. */
  protected abstract signText(text: string, privateKey: string): Promise<string>;

  /** Converts an address in either form to the one that users see. */
  protected toShownAddress(address: string): string {
    return address;
  }

  /** Loads the signing library with the first call that needs it. */
  protected loadWeb3Service() {
    return loadCode(import('./web3-service'));
  }

  async fromUnit(units: string): Promise<string> {
    return trimZeros(fromBaseUnits(units || '0', this.config.decimals));
  }

  async getChainAuthInfo(privateKey: string, deviceId: string): Promise<ChainAuthInfo> {
    const address = this.toServerAddress(await this.getAddressByPrivateKey(privateKey));
    const authorised = { chainId: this.tag, address };
    const text = PaymentAuthInfoEncoder(deviceId, authorised);
    return { ...authorised, signature: await this.signText(text, privateKey) };
  }

  async signMessage(message: string, privateKey: string): Promise<string> {
    await this.readMessage(message);
    return this.signText(message, privateKey);
  }

  /**
   * Whether the app knows that nobody has the address's key. True for these contracts and for those of known tokens,
   * and for addresses that begin with the same digit 32 times, such as the zero address.
   */
  override async isDeadEnd(address: string, contracts: readonly string[]): Promise<boolean> {
    const digitsOf = (text: string) => this.toServerAddress(text).slice(-40).toLowerCase();
    const digits = digitsOf(address);
    return (
      /^(.)\1{31}/.test(digits) ||
      [...contracts, ...knownContracts(this.chain)].map(digitsOf).includes(digits)
    );
  }

  // Balances

  async getAddressBalance(address: string, force = false): Promise<string> {
    if (!force) await this.ensureAddress(address);
    return this.cachedBalance(address, force, () =>
      this.get('balance', { address: this.toServerAddress(address) }),
    );
  }

  /**
   * The main asset of an address, and its tokens with these contracts. Anybody can issue a token under any name, so a
   * token must not take the place of the main asset or of a known token.
   */
  async getAddressAssets(address: string, contracts: readonly string[] = []): Promise<OutsideAddressAssets> {
    const { symbol, decimals } = this.config;
    const owner = this.toShownAddress(address);
    const [amount, tokens] = await Promise.all([
      this.getAddressBalance(owner, true),
      contracts.length ? this.getBalanceV2(owner, contracts) : [],
    ]);
    const assets: Record<string, OutsideAsset> = { [symbol]: { amount, decimals, assetType: symbol } };
    const isKnown = ({ contractAddress }: TokenBalance) => this.knownToken(contractAddress) !== undefined;
    for (const { symbol: assetType, ...token } of tokens.sort((a, b) => +isKnown(b) - +isKnown(a))) {
      assets[assetType in assets ? token.contractAddress : assetType] = { ...token, assetType };
    }
    return { address: owner, assets };
  }

  /**
   * The balances of these contracts, whose addresses keep the caller's spelling. Drops answers about other contracts,
   * and about unknown tokens with invalid decimals.
   */
  async getBalanceV2(address: string, contracts: readonly string[]): Promise<TokenBalance[]> {
    const shown = contracts.map((contract) => this.toShownAddress(contract));
    const tokens = await this.post<TokenBalance[]>('account/balance/v2', { address, contracts: shown });
    return tokens.flatMap((token) => {
      const answered = this.toShownAddress(token.contractAddress);
      const contractAddress = contracts.find((_, index) =>
        isSameContract(this.chain, shown[index], answered),
      );
      const { symbol, decimals } = { ...token, ...this.knownToken(answered) };
      if (!contractAddress || !isTokenDecimals(decimals || 0)) return [];
      return [{ ...token, contractAddress, symbol, decimals }];
    });
  }

  /** A token that the app knows by its contract. Its symbol and decimals come from the app, not from the server. */
  private knownToken(contract: string): KnownToken | undefined {
    return knownToken(this.chain, this.toShownAddress(contract));
  }

  protected async ensureAddress(address: string): Promise<void> {
    if (!(await this.isAddress(address))) throw new Error(`address:${address} is not address.`);
  }

  // Transactions

  /**
   * The contract for a transfer, empty for the main asset. Ignores a contract that is given for the main asset, because
   * its call would not move any coins. Refuses a token without a contract, because the same number of units of the main
   * asset would be sent instead.
   */
  protected contractOf({
    assetType,
    contractAddress = '',
  }: Pick<CreateTransactionArgs, 'assetType' | 'contractAddress'>): string {
    if (assetType === this.config.symbol) return '';
    if (assetType && !contractAddress) throw new Error(`${assetType} has no contract address`);
    return contractAddress;
  }

  /**
   * Converts a history entry. All these transactions are in blocks.
   * @param hasFailed whether the transaction moved nothing but its fee
   */
  protected confirmed<Entry extends { readonly from: string; readonly to: string }>(
    transaction: Entry,
    signature: string,
    timestamp: number,
    { contractaddress, decimals = this.config.decimals }: HistoryQuery,
    hasFailed: boolean,
  ): ChainTransactionRecord<Entry> {
    return {
      chain: this.chain,
      status: hasFailed ? TRANS_STATUS.FAILED : TRANS_STATUS.CONFIRM,
      transaction,
      timestamp,
      decimals,
      signature,
      senderId: transaction.from,
      recipientId: transaction.to,
      type: contractaddress ? 2 : 1,
    };
  }

  async getAssetTypePendingTrans(
    address: string,
    assetSymbol = '',
    decimals = this.config.decimals,
  ): Promise<ChainTransactionRecord[]> {
    const entries = await this.post<PendingEntry[] | { readonly success: true } | null>('trans/pending', {
      address: this.toServerAddress(address),
      assetSymbol,
    });
    return (Array.isArray(entries) ? entries : []).map((entry) => ({
      chain: this.chain,
      status: statusOfState(entry.state),
      transaction: entry.extra,
      timestamp: new Date(entry.createdTime).getTime(),
      decimals,
      signature: entry.txHash,
      senderId: this.toShownAddress(entry.from),
      recipientId: this.toShownAddress(entry.to),
      amount: entry.value,
      assetSymbol: entry.assetSymbol,
      type: 0,
      fee: entry.fee || '0',
    }));
  }

  // Tokens

  async getTokenList({ page, pageSize, keywords = '' }: TokenListQuery): Promise<TokenPage> {
    const { data, ...found } = await this.post<Omit<TokenPage, 'dataList'> & { data: ListedToken[] }>(
      'contract/tokens',
      {
        page,
        pageSize,
        chain: this.tag,
        ...(keywords.length < SHORTEST_ADDRESS ? { keywords } : { contractAddress: keywords }),
      },
    );
    return {
      ...found,
      dataList: data.map(({ address, icon, ...told }) => {
        const { symbol, decimals } = this.knownToken(address) ?? told;
        return {
          applyAddress: this.toShownAddress(address),
          assetType: symbol,
          isSelect: false,
          logoUrl: icon,
          decimals: clampDecimals(decimals),
        };
      }),
    };
  }

  async getTokenDetail({ assetType }: TokenDetailQuery): Promise<Partial<ChainTokenDetail>> {
    const detail = await this.post<TokenDetail | null>('contract/token/detail', {
      symbol: assetType,
      chain: this.tag,
    });
    if (!detail) return {};
    const { chain, address, symbol, publishTime, totalSupply, decimals, icon, name, website } = detail;
    return {
      chain,
      applyAddress: address,
      assetType: symbol,
      publishTime,
      issuedAssetPrealnum: totalSupply,
      decimals: clampDecimals(this.knownToken(address)?.decimals ?? decimals),
      logoUrl: icon,
      project: name,
      website,
    };
  }
}

/** Whether an answer says anything. About a transaction that it doesn't know, a server may answer {"success": true}. */
export const hasContent = (answer: unknown): boolean =>
  answer instanceof Object ? Object.keys(answer).some((field) => field !== 'success') : !!answer;

/** Keywords of at least this length count as a contract's address: Tron's have 34 characters, Ethereum's 42. */
const SHORTEST_ADDRESS = 34;

interface PendingEntry {
  readonly state: number;
  readonly txHash: string;
  readonly from: string;
  readonly to: string;
  readonly value: string;
  readonly fee?: string;
  readonly assetSymbol: string;
  readonly createdTime: string | number;
  /** The transaction as it was broadcast. */
  readonly extra: unknown;
}

interface ListedToken {
  readonly address: string;
  readonly symbol: string;
  readonly icon: string;
  readonly decimals: number;
}

interface TokenDetail extends ListedToken {
  readonly chain: string;
  readonly publishTime: number;
  readonly totalSupply: string;
  readonly name: string;
  readonly website: string;
}

/**
 * The call `transfer(address,uint256)` of a token's contract, which is the same on all these chains.
 *
 * @param receiver in hex; its last 20 bytes count
 */
export function tokenTransferCall(receiver: string, amount: string): string {
  const account = receiver.slice(-40).toLowerCase().padStart(64, '0');
  return `a9059cbb${account}${BigInt(amount).toString(16).padStart(64, '0')}`;
}
