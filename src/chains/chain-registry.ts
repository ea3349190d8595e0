import { inject, InjectionToken } from '@angular/core';
import { BehaviorSubject } from 'rxjs';
import { Environment } from '#shell/framework/environment';
import { encodeBinaryToHex } from '#toolkit/bytes';
import { expandExponent, toBaseUnits, toBigInt } from '#toolkit/exact-numbers';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import type { ChainAccount } from '#wallet/keys/chain-accounts';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import type { TokenDetailStore } from '#wallet/stores/token-details';
import type { WalletDataStorageExpansionTools } from '#wallet/stores/wallet-data-storage';
import type { AddressKey, ChainAddressInfo } from '#wallet/stores/wallet-records';
import type { ChainConfig, ChainServiceInterface } from './chain-contract';
import { ChainServiceLoader, type ServiceOf } from './chain-service-loader';
import { ChainConfigs, type OutsideNetworkConfig } from './chain-configs';
import {
  allChains,
  CHAIN_NAME,
  isEvmChain,
  LOCAL_TO_NODE_CHAIN_NAME,
  isInternalChain,
  type InternalChain,
  type OperatorChainName,
} from './vocabulary/chain-names';
import { chainTable, type InternalChainRow, type OutsideChainRow } from './vocabulary/chain-table';
import type { WalletCompletion } from './wallet-completion';

/** A chain's settings, as lists and forms use them. */
export interface ChainEntry<Chain extends CHAIN_NAME = CHAIN_NAME> {
  readonly coinId: string;
  /** The main asset's symbol. */
  readonly symbol: string;
  readonly chain: Chain;
  readonly decimals: number;
  /** The name of the main asset's icon. */
  readonly icon: string;
  readonly service: ServiceOf<Chain>;
  /** Seconds from block to block. Wrong for some outside chains, but nothing reads it there. */
  readonly forgeInterval: number;
  // The explorer's address, and the beginnings of its links to addresses and transactions
  readonly scan: string;
  readonly scanAddress: string;
  readonly scanTx: string;
  /** The name of the chain's token standard, such as "ERC20". Chains without one have a name of their own here. */
  readonly agreement: string;
}

/** Balances in smallest units, by address and asset. */
export type ChainBalanceMap = Readonly<Record<string, Readonly<Record<string, string>>>>;

export interface ChainServiceExpansionTools {
  /** Chains that this deployment does not offer. */
  readonly needRemoveChain?: readonly string[];
}

export const CHAIN_SERVICE_EXPANSION_TOOLS = new InjectionToken<ChainServiceExpansionTools>(
  'chain.service.expansion-tools',
  { providedIn: 'root', factory: () => ({}) },
);

export interface MultiAssetQuery {
  readonly queryParams: readonly {
    readonly chainName: OperatorChainName;
    readonly address: string;
    /** The main asset's symbol; internal chains only. */
    readonly assetType?: string;
  }[];
}

export interface MultiAssetBalance {
  readonly chainName: OperatorChainName;
  readonly address: string;
  readonly amount: string;
  readonly decimals: number;
}

interface AssetLogo {
  readonly chainName: string;
  readonly assetType: string;
  readonly logoUrl: string;
}

/** A stored address. `index` and `purpose` belong to its derivation path; if they are missing, they are 0 and 44. */
export interface StoredAddress extends ChainAddressInfo {
  readonly index?: number;
  readonly purpose?: number;
}

/** The stores of a registry: for its wallets and addresses, and for the details of tokens. */
export interface RegistryStores {
  readonly wallets: {
    readonly expansionTools: WalletDataStorageExpansionTools;
    getChainAddressInfo(addressKey: AddressKey): Promise<StoredAddress>;
    updateChainAddressInfo(addressKey: AddressKey, fields: Partial<StoredAddress>): Promise<true>;
    getAllChainAddressInfoList(): Promise<StoredAddress[]>;
    getKeylessAddressInfos(): Promise<StoredAddress[]>;
  };
  readonly tokens: Pick<
    TokenDetailStore,
    | 'getContractAddressTokenInfo'
    | 'saveContractAddressTokenInfo'
    | 'getChainTokenLogoUrl'
    | 'saveChainTokenLogoUrl'
  >;
}

/** The chains with their stored addresses and their services. */
export abstract class ChainRegistry {
  private readonly environment = inject(Environment);
  private readonly configs = inject(ChainConfigs);
  private readonly services = inject(ChainServiceLoader);
  private readonly mnemonics = inject(MnemonicService);
  private readonly server = inject(WalletFetchService);

  readonly chainConfig_Map: ReadonlyMap<string, ChainEntry> = this.makeEntries();
  private readonly balances = new Map(
    [...this.chainConfig_Map.keys()].map((chain) => [chain, new BehaviorSubject<ChainBalanceMap>({})]),
  );

  protected abstract readonly completion: WalletCompletion;

  constructor(
    private readonly stores: RegistryStores,
    private readonly hasChain: (row: InternalChainRow | OutsideChainRow) => boolean,
  ) {}

  /** Stops background work before the stores are cleared: it must not write a key afterwards. */
  stopCompletion(): Promise<void> {
    return this.completion.stop();
  }

  /** Creates the device's authorisations if it has none. */
  generateAuthorizedInfo(): Promise<void> {
    return this.completion.generateAuthorizedInfo();
  }

  private makeEntries(): Map<string, ChainEntry> {
    const { needRemoveChain = [] } = inject(CHAIN_SERVICE_EXPANSION_TOOLS);
    const chains = allChains.filter(
      (chain) => this.hasChain(chainTable[chain]) && !needRemoveChain.includes(chain),
    );
    return new Map(chains.map((chain) => [chain, this.makeEntry(chain)]));
  }

  private makeEntry(chain: CHAIN_NAME): ChainEntry {
    const { explorer, tokenStandard, ...row } = chainTable[chain];
    const config: ChainConfig & Partial<OutsideNetworkConfig> = this.configs.get(chain);
    const { symbol, decimals, forgeInterval, scan, coinId = row.coinId } = config;
    return {
      coinId,
      symbol,
      chain,
      decimals,
      forgeInterval,
      scan,
      icon: `${chain}-${symbol.toLowerCase()}`,
      service: this.services.get(chain),
      scanAddress: scan + explorer.address,
      scanTx: scan + explorer.transaction,
      agreement: tokenStandard,
    };
  }

  // Lookups

  getChainInfo<Chain extends CHAIN_NAME>(chain: Chain): ChainEntry<Chain>;
  getChainInfo(chain: string): ChainEntry;
  getChainInfo(chain: string): ChainEntry {
    const entry = this.chainConfig_Map.get(chain);
    if (!entry) throw new Error(`chain: ${chain} is not find.`);
    return entry;
  }

  getChainService<Chain extends CHAIN_NAME>(chain: Chain): ServiceOf<Chain>;
  getChainService(chain: string): ChainServiceInterface;
  getChainService(chain: string): ChainServiceInterface {
    return this.getChainInfo(chain).service;
  }

  isLarkspireChainByChainName(chain: string | undefined): chain is InternalChain {
    return isInternalChain(chain);
  }

  /** The registry's chains, sorted for lists. */
  supportChainList(onlyInternal = false): { chain: CHAIN_NAME; symbol: string }[] {
    const list = [...this.chainConfig_Map.values()]
      .filter(({ chain }) => !onlyInternal || isInternalChain(chain))
      .map(({ chain, symbol }) => ({ chain, symbol }))
      .sort((a, b) => rankOf(a.chain) - rankOf(b.chain) || (a.chain < b.chain ? -1 : 1));
    return this.stores.wallets.expansionTools.sortChainList?.(list) ?? list;
  }

  /** The chains on which the address would be valid. */
  async findChainWhichAddress(address: string): Promise<CHAIN_NAME[]> {
    const found: CHAIN_NAME[] = [];
    for (const { chain, service } of this.chainConfig_Map.values()) {
      if (await service.isAddress(address)) found.push(chain);
    }
    return found;
  }

  async isAddressEqual(chain: string, a: string, b: string): Promise<boolean> {
    if (!chain) throw new Error(`not find chain:${chain}`);
    const digitsOf = (address: string) => address.toLowerCase().replace(/^0x/, '');
    if (isEvmChain(chain)) return digitsOf(a) === digitsOf(b);
    return (await this.toOperatorAddress(a, chain)) === (await this.toOperatorAddress(b, chain));
  }

  /** Converts an address for requests to the payment server: Tron's into hex. */
  async toOperatorAddress(address: string, chain: string): Promise<string> {
    return chain === CHAIN_NAME.Tron ? this.services.get(chain).addressToHex(address) : address;
  }

  /**
   * Converts an address from the operator's form to the one that users see.
   * @param chain if the operator doesn't name it, an address that begins with "41" counts as Tron's
   */
  async fromOperatorAddress(
    address: string,
    chain: string = address.startsWith('41') ? CHAIN_NAME.Tron : '',
  ): Promise<string> {
    return chain === CHAIN_NAME.Tron ? this.services.get(chain).addressfromHex(address) : address;
  }

  getChainScanAddressInfoURL(chain: string, address: string): string {
    return this.getChainInfo(chain).scanAddress + address;
  }

  getChainScanTransactionByIdURL(chain: string, id: string): string {
    return this.getChainInfo(chain).scanTx + id;
  }

  /** Whether a transaction of Tron has expired, by this device's clock. Always false for other chains. */
  checkTransactionExpiration(transaction: unknown, chain: string): boolean {
    if (chain !== CHAIN_NAME.Tron) return false;
    const { raw_data } = transaction as { raw_data?: { expiration?: number } };
    return Number(raw_data?.expiration) <= Date.now();
  }

  // Keys and stored addresses

  async getChainAddressByPrivateKey(privateKey: string, chain: string): Promise<string> {
    return this.getChainService(chain).getAddressByPrivateKey(privateKey);
  }

  /** Derives an account from a mnemonic, by default the first one. Internal chains have only one. */
  async createAddressAndPrivkeyFromMnemonic(
    chain: string,
    coinId: string,
    mnemonic: string,
    index = 0,
    purpose = 44,
  ): Promise<ChainAccount> {
    if (!isInternalChain(chain)) {
      return this.mnemonics.recoveryChainAccountByMnemonic(mnemonic, coinId, index, purpose);
    }
    const service = this.getChainService(chain);
    const { secretKey, publicKey } = await service.createKeypair(mnemonic);
    const pubkey = encodeBinaryToHex(publicKey);
    const address = await service.getAddressByPublicKeyString(pubkey);
    return { address, pubkey, privkey: encodeBinaryToHex(secretKey) };
  }

  getChainAddressInfoByAddressKey(addressKey: AddressKey): Promise<StoredAddress> {
    return this.stores.wallets.getChainAddressInfo(addressKey);
  }

  updateChainAddressInfo(addressKey: AddressKey, fields: Partial<StoredAddress>): Promise<true> {
    return this.stores.wallets.updateChainAddressInfo(addressKey, fields);
  }

  async getContractAddressByAddressKey(
    addressKey: AddressKey,
    assetType: string,
  ): Promise<string | undefined> {
    const { assets } = await this.stores.wallets.getChainAddressInfo(addressKey);
    return assets.find((asset) => asset.assetType === assetType)?.contractAddress;
  }

  // Amounts

  /**
   * Converts a decimal amount into smallest units: "1.5" with 8 decimals gives "150000000". The addend already is in
   * smallest units.
   */
  getPrecisionInteger(amount: string | number, decimals: number | string, addend?: string): string {
    try {
      if (!(Number(decimals) > 0)) throw new RangeError();
      const units = toBaseUnits(expandExponent(String(amount || 0)), Number(decimals));
      return String(units + toBigInt(addend || 0));
    } catch {
      throw new Error(`amount:${amount} or decimals:${decimals} is error`);
    }
  }

  /** Converts smallest units into units of 8 decimals at most. Further digits are cut. */
  getMaxDecimalsRangeAmount(units: string, decimals: number | string): string {
    const own = Number(decimals);
    if (!Number.isInteger(own)) throw new Error('decimals not a legal integer');
    return String(toBigInt(units || 0) / 10n ** BigInt(Math.max(0, own - this.environment.maxDecimals)));
  }

  // Balances

  getChainBalanceSubject(chain: string): BehaviorSubject<ChainBalanceMap> {
    const subject = this.balances.get(chain);
    if (!subject) throw new Error(`chain:${chain} subject not found`);
    return subject;
  }

  updateChainBalance(chain: string, address: string, balances: Readonly<Record<string, string>>): void {
    const subject = this.balances.get(chain);
    subject?.next({ ...subject.value, [address]: balances });
  }

  chainBalanceReturnZero(): void {
    for (const subject of this.balances.values()) subject.next({});
  }

  /** The balances of several addresses, as far as the server knows them. */
  async getWalletListBalance(query: MultiAssetQuery): Promise<MultiAssetBalance[]> {
    const url = this.server.APP_URL('/wallet/chainData/multiGetAssetInfo');
    return (await this.server.post<MultiAssetBalance[] | null>(url, query)) ?? [];
  }

  // Tokens

  /** The operator's details of an outside chain's token, or the stored ones if there are any. */
  async getExternalTokenDetailByChain(chain: string, contractAddress: string): Promise<unknown> {
    const key = `${chain}-${contractAddress}`;
    const known = await this.stores.tokens.getContractAddressTokenInfo(key);
    if (known) return known;
    const url = this.server.APP_URL('/wallet/contractTokenInfo/getTokenInfo');
    const information = await this.server.get(url, {
      contractAddress,
      chainName: LOCAL_TO_NODE_CHAIN_NAME[chain],
    });
    await this.stores.tokens.saveContractAddressTokenInfo(key, information);
    return information;
  }

  /** Returns a logo to show at once, and a function that may ask the server for a better one. */
  async getAssetLogoUrl(
    chainName: InternalChain,
    assetType: string,
  ): Promise<{ logoUrl: string; asyncQueryLogoUrl: () => Promise<AssetLogo> }> {
    const stored = await this.stores.tokens.getChainTokenLogoUrl(chainName, assetType);
    const service = this.getChainService(chainName);
    const logoUrl = (stored.queried && stored.logoUrl) || (await service.getAssetsLogoUrl(assetType));
    const asyncQueryLogoUrl = async () => {
      if (stored.queried) return { chainName, assetType, logoUrl };
      const detail = await service.getTokenDetail({ assetType, address: '' });
      await this.stores.tokens.saveChainTokenLogoUrl(chainName, assetType, detail.logoUrl);
      return { chainName, assetType, logoUrl: detail.logoUrl ?? '' };
    };
    return { logoUrl, asyncQueryLogoUrl };
  }
}

/** Chains with any priority come before the others. How high the priority is doesn't matter here. */
const rankOf = (chain: CHAIN_NAME): number => Number(chainTable[chain].priority === 0);
