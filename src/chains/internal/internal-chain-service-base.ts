import { bytesToHex } from '@noble/hashes/utils.js';
import type { Keypair } from '#chain-core/model/accounts/account-keys';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { encodeStringToUTF8 } from '#toolkit/bytes';
import { fromBaseUnits } from '#toolkit/exact-numbers';
import { CaltrisSignUtil } from '#wallet/keys/caltris-sign-util';
import type { ChainAuthInfo, ChainTokenDetail } from '#wallet/stores/wallet-records';
import { isLocalLogo } from '../asset-logos';
import {
  FIND_TRANS_TYPE,
  PAYSECRET_CHECK_RESULT,
  statusOfState,
  TRANS_STATUS,
  type ChainTransactionRecord,
  type HistoryPage,
  type HistoryQuery,
  type TokenDetailQuery,
  type TokenListQuery,
  type TokenPage,
} from '../chain-contract';
import { ChainServiceBase } from '../chain-service-base';
import type { InternalChain } from '../vocabulary/chain-names';
import { chainTable } from '../vocabulary/chain-table';
import { AUTH_CHAIN_ID, PaymentAuthInfoEncoder } from '../vocabulary/device-authorisation';
import { refuseChainDocument } from './foreign-messages';
import { generatedLogo } from './generated-logo';

export interface BlockInfo {
  readonly height: number;
  /** Seconds since the chain's time began. */
  readonly timestamp: number;
}

export interface AddressInfo {
  readonly address: string;
  /** The public key of the pay password, if the account has one. */
  readonly secondPublicKey?: string;
  readonly isFreezed: boolean;
}

/** The assets of an address, by the chain's magic and the asset's name. */
export interface AddressAssets {
  readonly assets: Readonly<Record<string, Readonly<Record<string, AddressAsset>>>>;
}

interface AddressAsset {
  readonly assetType: string;
  readonly assetNumber: string;
  readonly iconUrl?: string;
}

/** Higher than any block of any chain: heights have four bytes. */
const HIGHEST = 0xffffffff;
/** Milliseconds by which the clocks of phones and nodes may differ. */
const CLOCK_DRIFT_MS = 60_000;

/**
 * An internal chain's keys, and what the operator knows of the chain. An account's main secret is its mnemonic, or any
 * other text from which the account was made.
 */
export abstract class InternalChainServiceBase extends ChainServiceBase<InternalChain> {
  private readonly larkspireCrypto = new CaltrisSignUtil(this.config.bnid);
  private readonly blocks = new Map<number, BlockInfo>();
  /** The time of the last block, and how often it has been asked for again since. */
  private lastTime = { timestamp: 0, count: 0 };

  // Keys

  isAddress(address: string): Promise<boolean> {
    return this.larkspireCrypto.isAddress(address);
  }

  createKeypair(secret: string): Promise<Keypair> {
    return this.larkspireCrypto.createKeypair(secret);
  }

  getAddressByPublicKeyString(publicKey: string): Promise<string> {
    return this.larkspireCrypto.getAddressFromPublicKeyString(publicKey);
  }

  async getAddressByPrivateKey(privateKey: string): Promise<string> {
    const { publicKey } = this.larkspireCrypto.createKeypairBySecretKeyString(privateKey);
    return this.larkspireCrypto.getAddressFromPublicKey(publicKey);
  }

  /** Checks a pay password, and tells in which form it was registered. Callers have to sign in the same form. */
  async verifySecondPassphrase(
    secret: string,
    paySecret: string,
    secondPublicKey: string,
  ): Promise<PAYSECRET_CHECK_RESULT> {
    const { larkspireCrypto: keys } = this;
    const isHomeChain = chainTable[this.chain].generation === 'homeChain';
    const checkOldForm = isHomeChain ? keys.checkSecondSecret : keys.checkSecondSecretDeprecated;
    try {
      if (await keys.checkSecondSecretV2(secret, paySecret, secondPublicKey))
        return PAYSECRET_CHECK_RESULT.V2_SUCCESS;
      if (await checkOldForm(secret, paySecret, secondPublicKey)) return PAYSECRET_CHECK_RESULT.OLD_SUCCESS;
    } catch (error) {
      this.console.error(error);
    }
    return PAYSECRET_CHECK_RESULT.FAIL;
  }

  async getChainAuthInfo(privateKey: string, deviceId: string): Promise<ChainAuthInfo> {
    const { publicKey, secretKey } = this.larkspireCrypto.createKeypairBySecretKeyString(privateKey);
    const authorised = {
      chainId: AUTH_CHAIN_ID.LARKSPIRE_CHAIN,
      address: await this.larkspireCrypto.getAddressFromPublicKey(publicKey),
      publicKey: bytesToHex(publicKey),
    };
    const text = encodeStringToUTF8(PaymentAuthInfoEncoder(deviceId, authorised));
    return { ...authorised, signature: await this.larkspireCrypto.signToString(text, secretKey) };
  }

  override async readMessage(message: string): Promise<string> {
    refuseChainDocument(message);
    return super.readMessage(message);
  }

  async signMessage(message: string, secret: string): Promise<string> {
    await this.readMessage(message);
    const { secretKey } = await this.createKeypair(secret);
    return this.larkspireCrypto.signToString(encodeStringToUTF8(message), secretKey);
  }

  async fromUnit(units: string): Promise<string> {
    return fromBaseUnits(units || '0', this.config.decimals);
  }

  // Accounts

  getAddressBalance(address: string, force = false): Promise<string> {
    return this.cachedBalance(address, force, async () => {
      const balance = await this.getAssetBalance(address, this.config.assetType);
      if (balance === undefined) throw new TypeError(`${this.chain} names no balance of ${address}`);
      return balance;
    });
  }

  /** The balance of an asset, or undefined if the server names none. */
  async getAssetBalance(address: string, assetType: string): Promise<string | undefined> {
    const query = { address, magic: this.config.magic, assetType };
    return (await this.post<{ amount?: string } | null>('address/balance', query))?.amount;
  }

  async getAddressInfo(address: string): Promise<AddressInfo> {
    const info = await this.post<{ secondPublicKey?: string; accountStatus?: number | string } | null>(
      'address/info',
      {
        address,
      },
    );
    const secondPublicKey = info?.secondPublicKey || undefined;
    return { address, secondPublicKey, isFreezed: String(info?.accountStatus ?? 0) !== '0' };
  }

  /** The assets of an address, or null if the server does not know the address yet. */
  async getAddressAssets(address: string): Promise<AddressAssets | null> {
    const answer = await this.post<AddressAssets | NothingKnown>('address/asset', { address });
    return answer && 'success' in answer ? null : answer;
  }

  // Blocks

  /** The last block, or the block at a height. Known heights are not requested again. */
  async getBlockInfo(height?: number): Promise<BlockInfo> {
    const known = height && this.blocks.get(height);
    if (known) return known;
    const block = height ? await this.queryBlock(height) : await this.get<BlockInfo>('lastblock');
    this.blocks.set(block.height, block);
    return block;
  }

  private async queryBlock(height: number): Promise<BlockInfo> {
    const { blocks } = await this.post<{ blocks: BlockInfo[] }>('block/query', { height });
    if (!blocks.length) throw new Error(`${this.chain}: Failed to query blocks with height of ${height}`);
    return blocks[0];
  }

  /**
   * The height and time for a new transaction. Equal transactions with the same time would have the same id, so until
   * the next block, each call returns another time.
   */
  async getCreateTransactionBlockInfo(): Promise<{ applyBlockHeight: number; timestamp: number }> {
    const { height, timestamp } = await this.getBlockInfo();
    this.checkHeight(height);
    const count = this.lastTime.timestamp === timestamp ? this.lastTime.count + 1 : 0;
    this.lastTime = { timestamp, count };
    // The first block's time is 0, and there is no earlier second.
    return { applyBlockHeight: height, timestamp: Math.abs(timestamp - count) };
  }

  private checkHeight(height: number): void {
    const { beginEpochTime, forgeInterval } = this.config;
    const chainTime = Date.now() + CLOCK_DRIFT_MS - beginEpochTime;
    this.checkFuture(height > chainTime / (1000 * forgeInterval));
  }

  // Transactions

  protected override endOf({ effectiveBlockHeight }: TransactionJson) {
    return effectiveBlockHeight;
  }

  /**
   * Whether the chain is more than a minute past this height. Before that, it could still switch to another branch that
   * contains the transaction.
   */
  protected override async hasPassed(end: number): Promise<boolean> {
    const { height } = await this.getBlockInfo();
    this.checkHeight(height);
    return (height - end) * this.config.forgeInterval > 60;
  }

  /** Whether the sender has made the same payment again meanwhile, perhaps with another phone. */
  async hasRepetition({ signature, applyBlockHeight, ...own }: TransactionJson): Promise<boolean> {
    const [waiting, { list }] = await Promise.all([
      this.getAssetTypePendingTrans(own.senderId),
      this.getAssetTypeTrans({ address: own.senderId, pageSize: 20, findType: FIND_TRANS_TYPE.OUT }),
    ]);
    const subjectOf = ({
      type,
      recipientId,
      asset,
    }: Pick<TransactionJson, 'type' | 'recipientId' | 'asset'>) => JSON.stringify([type, recipientId, asset]);
    return [...waiting, ...list].some(
      ({ status, transaction }) =>
        status !== TRANS_STATUS.FAILED &&
        transaction.signature !== signature &&
        transaction.applyBlockHeight >= applyBlockHeight &&
        subjectOf(transaction) === subjectOf(own),
    );
  }

  async broadcast(transaction: TransactionJson): Promise<boolean> {
    return !!(await this.post('transactions/broadcast', transaction));
  }

  async hasTransactionInBlockById(signature: string): Promise<boolean> {
    const { height } = await this.getBlockInfo();
    return (await this.queryTransactions({ maxHeight: height, signature })).length > 0;
  }

  protected override async isInBlock(signature: string): Promise<boolean> {
    return (await this.queryTransactions({ maxHeight: HIGHEST, signature })).length > 0;
  }

  async getAssetTypeTrans(query: HistoryQuery): Promise<HistoryPage<TransactionJson>> {
    const { page = 1, pageSize, address, height, assetType, findType } = query;
    if (page > 1 && !height) {
      throw new Error('query transaction page > 1, {height} must be passed in.');
    }
    const side = SIDES[findType ?? FIND_TRANS_TYPE.ALL];
    if (!side) return { list: [], hasMore: false };
    const { height: maxHeight } = await this.getBlockInfo(height);
    const transactions = await this.queryTransactions({
      maxHeight,
      page,
      pageSize,
      sort: -1,
      storageValue: assetType,
      address: '',
      senderId: '',
      recipientId: '',
      [side]: address,
    });
    const list = transactions.map((transaction) =>
      this.record(
        transaction,
        TRANS_STATUS.CONFIRM,
        this.config.beginEpochTime + 1000 * transaction.timestamp,
      ),
    );
    return { list, hasMore: list.length >= pageSize };
  }

  async getAssetTypePendingTrans(
    senderId: string,
    assetType = this.config.assetType,
  ): Promise<ChainTransactionRecord<TransactionJson>[]> {
    const waiting = await this.post<PendingEntry[] | NothingKnown>('pendingTr', { senderId, sort: -1 });
    const isAny = !assetType || assetType === this.config.assetType;
    return (Array.isArray(waiting) ? waiting : [])
      .filter(({ trJson }) => isAny || trJson.storageValue === assetType)
      .map(({ state, trJson, createdTime }) =>
        this.record(trJson, statusOfState(state), new Date(createdTime).getTime()),
      );
  }

  private async queryTransactions(query: object): Promise<TransactionJson[]> {
    const answer = await this.post<{ trs?: { transaction: TransactionJson }[] | null } | null>(
      'transactions/query',
      query,
    );
    return (answer?.trs ?? []).map(({ transaction }) => transaction);
  }

  private record(
    transaction: TransactionJson,
    status: TRANS_STATUS,
    timestamp: number,
  ): ChainTransactionRecord<TransactionJson> {
    const { signature, senderId, recipientId } = transaction;
    const { decimals } = this.config;
    return { chain: this.chain, status, transaction, timestamp, decimals, signature, senderId, recipientId };
  }

  // Tokens

  async getTokenList({ page, pageSize, keywords }: TokenListQuery): Promise<TokenPage> {
    const found = await this.post<Omit<TokenPage, 'dataList'> & { dataList: ListedToken[] | null }>(
      'assets',
      {
        page,
        pageSize,
        assetType: keywords,
      },
    );
    const { decimals } = this.config;
    const dataList = (found.dataList ?? []).map((token) => ({
      ...token,
      decimals,
      logoUrl: token.iconUrl || this.ownLogoUrl(token.assetType),
    }));
    return {
      hasMore: found.hasMore,
      page: found.page,
      pageSize: found.pageSize,
      total: found.total,
      dataList,
    };
  }

  async getTokenDetail({
    assetType,
    address,
    notCheckLogo,
  }: TokenDetailQuery): Promise<Partial<ChainTokenDetail>> {
    const detail = await this.post<(Partial<ChainTokenDetail> & { iconUrl?: string }) | null>(
      'asset/details',
      {
        assetType,
        address,
      },
    );
    if (notCheckLogo) return detail ?? {};
    return { ...detail, logoUrl: detail?.iconUrl || detail?.logoUrl || this.ownLogoUrl(assetType) };
  }

  async getAssetsLogoUrl(assetType: string, magic = this.config.magic): Promise<string> {
    return generatedLogo(assetType, magic);
  }

  /** The address of a generated logo. Empty for assets whose icons are part of the app. */
  private ownLogoUrl(assetType: string): string {
    return isLocalLogo(assetType, this.chain) ? '' : generatedLogo(assetType, this.config.magic);
  }
}

/** A server's answer about an address that it does not know yet. */
type NothingKnown = { readonly success: true } | null;

interface PendingEntry {
  readonly state: number | string;
  readonly trJson: TransactionJson;
  readonly createdTime: string | number;
}

interface ListedToken {
  readonly assetType: string;
  readonly iconUrl?: string;
}

/** The query's field for the address, by the kind of history. Failed transactions are not listed on the chain. */
const SIDES: Readonly<Partial<Record<FIND_TRANS_TYPE, string>>> = {
  [FIND_TRANS_TYPE.ALL]: 'address',
  [FIND_TRANS_TYPE.INTO]: 'recipientId',
  [FIND_TRANS_TYPE.OUT]: 'senderId',
};
