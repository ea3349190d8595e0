import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { PasswordHash } from '#wallet/crypto/crypto-service';

/** The chain's name, a hyphen and the address as the chain writes it. */
export type AddressKey = string;

export type WalletImportType = 'mnemonic' | 'privateKey';

/** The identity wallet; there is one. */
export interface Walleter {
  name: string;
  mnemonic: string;
  password: PasswordHash;
  passwordTips: string;
  lastWalletActivate: ChainWallet | NotMainWallet;
  /** The user did not confirm the mnemonic yet. */
  skipBackup?: boolean;
  /** The application lock: by password, and by fingerprint. */
  passwordLock?: boolean;
  fingerprint?: boolean;
}

/** What may be known of it before its owner has signed in: no phrase, of the active wallet neither. */
export type PublicWalleter = Omit<Walleter, 'mnemonic'>;

/** What both kinds of wallets tell about themselves. */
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
  /** The mnemonic or private key that was imported. */
  importPhrase: string;
  coinId: string;
  skipBackup?: boolean;
}

/** A record for writing: its password may be the text that the user typed. */
export type WithTypedPassword<T extends { password: PasswordHash }> = Omit<T, 'password'> & {
  password: PasswordHash | string;
};

/** One address of one chain. */
export interface ChainAddressInfo {
  addressKey: AddressKey;
  address: string;
  chain: CHAIN_NAME;
  /** Empty for an import by private key, as the public key is. */
  mnemonic: string;
  privateKey: string;
  publicKey: string;
  /** The chain's main asset comes first. */
  assets: ChainAddressAsset[];
  /** The user chose the assets: a refresh neither adds nor removes any. */
  isCustomAssets?: boolean;
  isFreezed?: boolean;
  refusedPayments?: RefusedPayments;
  refusedTransfers?: readonly RefusedTransfer[];
}

/** What most pages need of it: no secret comes into the memory for it. */
export type PublicAddressInfo = Omit<ChainAddressInfo, 'mnemonic' | 'privateKey'>;

/** The payments of an address that were refused, or never answered, and could still be made. */
export interface RefusedPayments {
  /** Of the first one. */
  readonly nonce: string;
  readonly txIds: readonly string[];
  /** Some have another nonce. */
  readonly isMixed?: boolean;
  /** Nobody has answered the last one. */
  readonly isUnanswered?: boolean;
  /** Signed in its place. */
  readonly successor?: string;
  /** Signed with a higher nonce: once it is in a block, that one is used up. */
  readonly later?: string;
}

/** A payment that was refused, or never answered, where payments run out by themselves. */
export interface RefusedTransfer {
  readonly txId: string;
  readonly receiver: string;
  /** The last moment at which it could be made: a height on internal chains, on Tron milliseconds since 1970. */
  readonly end: number;
  /** The same by the device's clock. */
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

/** A wallet of a chain as the password checks and pickers need it. */
export interface ChainWalletInfo {
  name: string;
  address: string;
  addressKey: AddressKey;
  password: PasswordHash;
  passwordTips?: string;
  importType: WalletImportType;
  /** Imported wallets have one. */
  notMainWalletKey?: string;
}

export interface ChainTokenDetail {
  chain: string;
  assetType: string;
  logoUrl: string;
  /** The issuer's address. */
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
  /** The chain was asked for the logo already. */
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

/** The signed authorisation of one address for this device. */
export interface ChainAuthInfo {
  readonly chainId: string;
  readonly address: string;
  /** Internal chains have one. */
  readonly publicKey?: string;
  readonly signature: string;
}

/** The device's authorisations, and what the operator answered to them. */
export interface VerifyTokenInfo {
  readonly deviceId: string;
  readonly authInfos: readonly ChainAuthInfo[];
  /** The operator did not see the present list yet. */
  readonly dirty: boolean;
  readonly token?: string;
  readonly expiredTime?: string | number;
  /** From an address to its invite code; Tron addresses stand in hex form. */
  readonly addressCode?: Readonly<Record<string, string>>;
}
