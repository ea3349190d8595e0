import { inject } from '@angular/core';
import { LoggerService } from '#shell/framework/logger';
import { toBaseUnits, toBigInt, type IntegerLike } from '#toolkit/exact-numbers';
import { isRecent } from '#toolkit/is-recent';
import { UserFacingError } from '#toolkit/user-facing-error';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import type { AddressKey, SentPayment } from '#wallet/stores/wallet-records';
import { ChainConfigs, type ConfigOf } from './chain-configs';
import {
  TRANS_STATUS,
  type ChainTransactionRecord,
  type CreateTransactionArgs,
  type DeliveryState,
  type EarlierPayment,
  type SentTransaction,
} from './chain-contract';
import { SentPaymentStore } from './sent-payments';
import type { CHAIN_NAME } from './vocabulary/chain-names';
import { chainTable } from './vocabulary/chain-table';
import { isAuthorisationText } from './vocabulary/device-authorisation';

/** Milliseconds for which a known balance can be used again. */
const BALANCE_MS = 30_000;

/** The common part of all chains' services. */
export abstract class ChainServiceBase<Chain extends CHAIN_NAME = CHAIN_NAME> {
  readonly config: ConfigOf<Chain> = inject(ChainConfigs).get(this.chain);
  protected readonly console = inject(LoggerService).createLoggerForService(
    this,
    chainTable[this.chain].id.toLowerCase(),
  );
  protected readonly server = inject(WalletFetchService);
  private readonly sentPayments = inject(SentPaymentStore);
  private readonly balances = new Map<string, { readonly balance: string; readonly time: number }>();

  constructor(protected readonly chain: Chain) {}

  abstract isAddress(address: string): Promise<boolean>;
  abstract hasTransactionInBlockById(id: string): Promise<boolean>;
  abstract getAssetTypePendingTrans(address: string, assetType?: string): Promise<ChainTransactionRecord[]>;

  /** The address in the form that most of the wallet server's paths expect. */
  protected toServerAddress(address: string): string {
    return address;
  }

  /** Whether the app knows that nobody has the key of this address. On chains without contracts, it never knows. */
  async isDeadEnd(_address: string, _contracts: readonly string[]): Promise<boolean> {
    return false;
  }

  async toUnit(amount: string): Promise<string> {
    return String(toBaseUnits(amount || '0', this.config.decimals));
  }

  // The state of a signed payment

  /** When a transaction expires: a height on internal chains, a time on Tron. Undefined if it never expires. */
  protected endOf(_transaction: unknown): number | undefined {
    return undefined;
  }

  /** Whether the chain has certainly passed `end`. The last block tells, because phones' clocks may be wrong. */
  protected async hasPassed(_end: number, _sendAddress: string, _receiver: string): Promise<boolean> {
    return false;
  }

  async isOver({ senderAddress, created, note }: SentTransaction): Promise<boolean> {
    const end = this.endOf(created.transaction);
    return end !== undefined && this.hasPassed(end, senderAddress, note?.to ?? '');
  }

  async noteDelivery(sent: SentTransaction, state: DeliveryState): Promise<void> {
    if (!sent.note) return;
    await this.sentPayments.note(this.keyOf(sent.senderAddress), this.recordOf(sent), state);
  }

  earlierPayment(sent: SentTransaction): Promise<EarlierPayment | undefined> {
    return this.sentPayments.earlierPayment(this.keyOf(sent.senderAddress), this.recordOf(sent), (txId) =>
      this.hasArrived(sent.senderAddress, txId),
    );
  }

  private recordOf({ created: { txId, nonce }, note }: SentTransaction): SentPayment {
    return { txId, receiver: this.toServerAddress(note!.to), nonce };
  }

  async hasRival(_sent: SentTransaction): Promise<boolean> {
    return false;
  }

  async isLate(_sent: SentTransaction): Promise<boolean> {
    return false;
  }

  async hasArrived(sendAddress: string, txId: string): Promise<boolean> {
    // Ask for the waiting transactions first: they may get into a block between the two requests.
    const waiting = await this.getAssetTypePendingTrans(sendAddress, '');
    const status = waiting.find(({ signature }) => signature === txId)?.status;
    // A failed transaction has not arrived, even if a block contains it: users who read "failed" pay again.
    if (status === TRANS_STATUS.FAILED) return false;
    return status === TRANS_STATUS.BROADCASTED || this.isInBlock(txId);
  }

  /** Like `hasTransactionInBlockById`, but with as few requests as possible, because the user is waiting. */
  protected isInBlock(txId: string): Promise<boolean> {
    return this.hasTransactionInBlockById(txId);
  }

  protected keyOf(address: string): AddressKey {
    return `${this.chain}-${address}`;
  }

  /**
   * Throws if the chain's last block seems to be from the future. A transaction with its date could be refused now,
   * paid again by the user, and then still be carried out.
   */
  protected checkFuture(isFuture: boolean): void {
    if (isFuture)
      throw new UserFacingError(
        $localize`:@@chains.future-block:This device's clock seems to be slow. Check the date and time on your device`,
      );
  }

  /** The last known balance of an address if it is recent and no new one is forced, otherwise a new one. */
  protected async cachedBalance(
    address: string,
    force: boolean,
    ask: () => Promise<IntegerLike>,
  ): Promise<string> {
    const known = this.balances.get(address);
    // A balance that is exactly this old still counts.
    if (known && !force && isRecent(known.time, BALANCE_MS + 1)) return known.balance;
    const balance = String(toBigInt(await ask()));
    this.balances.set(address, { balance, time: Date.now() });
    return balance;
  }

  /** Throws if an address does not belong to this chain, or if the amount is not a whole number of units. */
  protected async _findError(args: Pick<CreateTransactionArgs, 'receiveAddress' | 'sendAddress' | 'amount'>) {
    for (const name of ['receiveAddress', 'sendAddress'] as const) {
      if (!(await this.isAddress(args[name]))) throw new Error(`${name}:${args[name]} is not address.`);
    }
    this.checkAmount(args.amount);
  }

  protected checkAmount(amount: string): void {
    if (!/^\d+$/.test(amount)) throw new Error(`amount:${amount} is invalid number.`);
  }

  /** Refuses texts whose signature another app could use as the user's authorisation. */
  async readMessage(message: string): Promise<string> {
    if (isAuthorisationText(message))
      throw new Error('A device authorisation cannot be signed as a message.');
    return message;
  }

  // The operator's wallet server

  protected get<Answer>(path: string, query?: object): Promise<Answer> {
    return this.server.get<Answer>(this.urlOf(path), query);
  }

  protected post<Answer>(path: string, body: object, timeout?: number): Promise<Answer> {
    return this.server.post<Answer>(this.urlOf(path), body, timeout);
  }

  private urlOf(path: string) {
    return this.server.APP_URL(`/wallet/${chainTable[this.chain].serverWord}/${path}`);
  }
}
