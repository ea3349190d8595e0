import type { CryptoService } from '#wallet/crypto/crypto-service';
import { Database } from './database';
import { unlockedKey, RecordProtection } from './protected-records';
import type { SecureKeyStore } from './secure-key-store';
import type { VerifyTokenInfo } from './wallet-records';

/** Stores the data that the operator's services need on this device. */
export class KyvoDataStorage {
  private readonly database = new Database('kyvo-idb', 9, [
    'authorized',
    'withdrawTimes',
    'icon',
    'poolInfo',
  ]);
  private readonly authorized = this.database.table<VerifyTokenInfo>('authorized');
  private readonly withdrawTimes = this.database.table<number>('withdrawTimes');
  private readonly icons = this.database.table<string>('icon');
  private readonly pools = this.database.table<object>('poolInfo');
  private readonly protection: RecordProtection;
  /** Resolves when the upgrade has ended, even if it has failed. Authorisations are stored only afterwards. */
  private readonly upgraded: Promise<void>;

  constructor(crypto: CryptoService, keyStore: SecureKeyStore, logger: { error(...args: unknown[]): void }) {
    // The key may be replaced when it can't be read, because the app can ask for a new token.
    this.protection = new RecordProtection(
      crypto,
      unlockedKey(keyStore, 'kyvo-data'),
      ['token'],
      async () => false,
    );
    this.upgraded = this.protection
      .protectPlainRecords(this.authorized)
      .catch((error) => logger.error(error));
  }

  async getAllAuthorized(): Promise<VerifyTokenInfo[]> {
    return Promise.all((await this.authorized.values()).map((record) => this.revealToken(record)));
  }

  async getAuthorized(deviceId: string): Promise<VerifyTokenInfo | undefined> {
    const record = await this.authorized.get(deviceId);
    return record && this.revealToken(record);
  }

  async saveAuthorized(deviceId: string, record: VerifyTokenInfo): Promise<true> {
    return this.authorized.put(deviceId, await this.protectToken(record));
  }

  updateAuthorized(deviceId: string, record: VerifyTokenInfo): Promise<true> {
    return this.saveAuthorized(deviceId, record);
  }

  /** Adds authorisations to those of the device, and marks whether the operator has to see the list again. */
  async appendAuthorized(deviceId: string, record: VerifyTokenInfo): Promise<true> {
    const added = await this.protectToken(record);
    await this.authorized.update(deviceId, (stored) => {
      if (!stored) return added;
      const known = new Set(stored.authInfos.map((info) => JSON.stringify(info)));
      const missing = record.authInfos.filter((info) => !known.has(JSON.stringify(info)));
      return { ...stored, authInfos: [...stored.authInfos, ...missing], dirty: record.dirty };
    });
    return true;
  }

  /**
   * Stores the operator's answer to a list of authorisations. If the stored list has changed since it was sent, it
   * keeps the changes and has to be sent again.
   */
  async renewAuthorized(
    deviceId: string,
    sent: VerifyTokenInfo,
    answer: VerifyTokenInfo,
  ): Promise<VerifyTokenInfo | undefined> {
    const renewed = await this.protectToken(answer);
    const listOf = (record: VerifyTokenInfo) => JSON.stringify(record.authInfos);
    const stored = await this.authorized.update(
      deviceId,
      (current) =>
        current && { ...renewed, authInfos: current.authInfos, dirty: listOf(current) !== listOf(sent) },
    );
    return stored && { ...stored, token: answer.token };
  }

  deleteAuthorized(deviceId: string): Promise<true> {
    return this.authorized.delete(deviceId);
  }

  deleteAllAuthorized(): Promise<void> {
    return this.authorized.clear();
  }

  getAllWithdrawTimes(): Promise<number[]> {
    return this.withdrawTimes.values();
  }

  /** How many of today's withdrawals this device has counted. */
  async getWithdrawTimes(inviteCode: string): Promise<number> {
    return (await this.withdrawTimes.get(todayKey(inviteCode))) ?? 0;
  }

  saveWithdrawTimes(times: number, inviteCode: string): Promise<true> {
    return this.withdrawTimes.put(todayKey(inviteCode), times);
  }

  updateWithdrawTimes(times: number, inviteCode: string): Promise<true> {
    return this.saveWithdrawTimes(times, inviteCode);
  }

  /** @param key the invite code with its day, as it is stored */
  deleteWithdrawTimes(key: string): Promise<true> {
    return this.withdrawTimes.delete(key);
  }

  getAllIcon(): Promise<string[]> {
    return this.icons.values();
  }

  async getIcon(name: string): Promise<string> {
    return (await this.icons.get(name)) ?? '';
  }

  saveIcon(icon: string, name: string): Promise<true> {
    return this.icons.put(name, icon);
  }

  deleteIcon(name: string): Promise<true> {
    return this.icons.delete(name);
  }

  getPoolInfo<Pool extends object>(coinName: string): Promise<Pool | undefined> {
    return this.pools.get(coinName.toLocaleUpperCase()) as Promise<Pool | undefined>;
  }

  getAllPoolInfo<Pool extends object>(): Promise<Pool[]> {
    return this.pools.values() as Promise<Pool[]>;
  }

  savePoolInfo(coinName: string, pool: object): Promise<true> {
    return this.pools.put(coinName.toLocaleUpperCase(), pool);
  }

  /** Deletes everything at a sign-out, except the pools. */
  clearAll(): Promise<void> {
    return this.database.clear(this.authorized.name, this.withdrawTimes.name, this.icons.name);
  }

  private async protectToken(record: VerifyTokenInfo): Promise<VerifyTokenInfo> {
    await this.upgraded;
    return this.protection.protect(record);
  }

  private async revealToken(record: VerifyTokenInfo): Promise<VerifyTokenInfo> {
    try {
      return await this.protection.reveal(record);
    } catch {
      // The key may be lost or damaged. A new token gets a new key if necessary.
      return { ...record, token: undefined, dirty: true };
    }
  }
}

/** The key of today's counter, by the device's calendar. */
function todayKey(inviteCode: string): string {
  const today = new Date();
  return `${inviteCode}:${today.getFullYear()}-${today.getMonth() + 1}-${today.getDate()}`;
}
