import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { PasswordHash } from '#wallet/crypto/crypto-service';

/** The chain's name, a hyphen and the address as the chain writes it. */
export type AddressKey = string;

export type WalletImportType = 'mnemonic' | 'privateKey';

/** The identity wallet. There is only one. */
export interface Walleter {
  name: string;
  mnemonic: string;
  password: PasswordHash;
  passwordTips: string;
  lastWalletActivate: ChainWallet | NotMainWallet;
  /** The user has not confirmed the mnemonic yet. */
  skipBackup?: boolean;
  // The application lock: whether it is on, and whether a fingerprint opens it, too
  passwordLock?: boolean;
  fingerprint?: boolean;
}

/** The identity wallet without its phrase, as it may be read before the owner signs in. */
export type PublicWalleter = Omit<Walleter, 'mnemonic'>;

/** Fields of both kinds of wallets. */
interface WalletEntry {
  name: string;
  address: string;
  addressKey: AddressKey;
  chain: CHAIN_NAME;
  symbol: string;
  /** The key of the chain's list of imported wallets: chain name, hyphen and symbol. */
  notMainWalletKey: string;
  prohibitChangeName?: boolean;
}

/** The identity wallet's wallet on one chain. */
export type ChainWallet = WalletEntry;

/** An imported wallet. */
export interface NotMainWallet extends WalletEntry {
  password: PasswordHash;
  passwordTips?: string;
  importType: WalletImportType;
  /** The phrase, private key or other text from which the wallet was made. */
  importPhrase: string;
  coinId: string;
  skipBackup?: boolean;
}

/** A record to be stored: its password may still be the typed text. */
export type WithTypedPassword<T extends { password: PasswordHash }> = Omit<T, 'password'> & {
  password: PasswordHash | string;
};

/** One address of one chain. */
export interface ChainAddressInfo {
  addressKey: AddressKey;
  address: string;
  chain: CHAIN_NAME;
  /** The phrase. It is empty, like `publicKey`, if the address was imported by private key. */
  mnemonic: string;
  privateKey: string;
  publicKey: string;
  /** The chain's main asset comes first. */
  assets: ChainAddressAsset[];
  /** The user chose the assets: a refresh neither adds nor removes any. */
  isCustomAssets?: boolean;
  isFreezed?: boolean;
  sentPayments?: readonly SentPayment[];
}

/** An address without its secrets, which is enough for most pages. */
export type PublicAddressInfo = Omit<ChainAddressInfo, 'mnemonic' | 'privateKey'>;

/** A payment that the app remembers, so that nobody pays twice by mistake. */
export interface SentPayment {
  readonly txId: string;
  readonly receiver: string;
  /** On EVM chains: of an address's payments with the same nonce, only one can be carried out. */
  readonly nonce?: string;
  /**
   * Whether the payment counts as accepted, for example by the server or by another app. Missing while its result is
   * unknown.
   */
  readonly isTaken?: boolean;
  /**
   * Whether the app asks no more questions while the chain doesn't show this payment: the user has already paid again,
   * or the payment belongs to an accepted order.
   */
  readonly isAsked?: boolean;
  /** When the app stops looking for the payment, in milliseconds since 1970. */
  readonly until?: number;
}

export interface ChainAddressAsset {
  assetType: string;
  decimals: number;
  /** In the asset's smallest unit. */
  amount?: string;
  logoUrl?: string;
  contractAddress?: string;
  useDefaultDecimals?: boolean;
}

/** A wallet of a chain, with the fields that password checks and pickers need. */
export interface ChainWalletInfo {
  name: string;
  address: string;
  addressKey: AddressKey;
  password: PasswordHash;
  passwordTips?: string;
  importType: WalletImportType;
  /** Only imported wallets have one. */
  notMainWalletKey?: string;
}

export interface ChainTokenDetail {
  chain: string;
  assetType: string;
  logoUrl: string;
  /** The address of the issuer or contract. */
  applyAddress: string;
  publishTime: number;
  issuedAssetPrealnum: string;
  chainSymbol: string;
  frozenMainAssetPrealnum: string;
  genesisAddress: string;
  remainAssetPrealnum: string;
  sourceChainMagic: string;
  sourceChainName: string;
  project: string;
  website: string;
  decimals: number;
}

export interface TokenLogoRecord {
  readonly logoUrl: string;
  /** Whether the chain has answered a request for the logo. */
  readonly queried: boolean;
}

export interface ChainAddressBook {
  addressBookId: string;
  iconName: string;
  symbol: string;
  chain: string;
  address: string;
  name: string;
  remarks: string;
}

/** The authorisation of one address for this device. On Bitcoin, the signature is empty. */
export interface ChainAuthInfo {
  readonly chainId: string;
  readonly address: string;
  /** Missing on outside chains. */
  readonly publicKey?: string;
  readonly signature: string;
}

/** The device's authorisations, and the operator's answer to them. */
export interface VerifyTokenInfo {
  readonly deviceId: string;
  readonly authInfos: readonly ChainAuthInfo[];
  /** Whether the present list still has to be sent to the operator. */
  readonly dirty: boolean;
  readonly token?: string;
  readonly expiredTime?: string | number;
  /** Invite codes by address; Tron addresses are in hex form. */
  readonly addressCode?: Readonly<Record<string, string>>;
}
