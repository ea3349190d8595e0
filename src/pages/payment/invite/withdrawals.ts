import { inject, Injectable } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import type { InternalChainName } from '#chains/vocabulary/chain-names';
import { LOCAL_TO_NODE_CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { ErrorCode } from '#chains/vocabulary/payment-types';
import { foreignAddressText } from '#pages/shared/foreign-address';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { ToastPlugin } from '#shell/device/feedback';
import { StandardDialogs } from '#shell/framework/dialogs';
import { FetchError } from '#shell/framework/fetch-service';
import { LoggerService } from '#shell/framework/logger';
import { NavController } from '#shell/framework/navigation';
import { PermissionService } from '#shell/services/permission-service';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { UserFacingError } from '#toolkit/user-facing-error';
import { AddressCheck } from '#wallet/services/address-check';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import { InviteCodes } from '../client/invite-codes';
import { WithdrawService } from '../client/order-services';
import { inviteFailureText } from './invite-failures';

export const REWARD_DECIMALS = 8;

/** The user's entries in the withdrawal form. */
export interface WithdrawOrder {
  readonly inviteCode: string;
  /** The amount in whole coins, as typed. */
  readonly amount: string;
  readonly wallet: SelectWalletItem;
  readonly fromType: FROM_TYPE;
}

/** Milliseconds after which an unanswered request counts as lost. */
const LONGEST_WAY_MS = 60_000;

/**
 * Withdraws rewards. If the operator does not answer, `getWithdrawable` finds out the result before the next
 * withdrawal, unless the app has been restarted since. This service exists longer than the form, whose sheet closes
 * before the operator answers.
 */
@Injectable({ providedIn: 'root' })
export class Withdrawals {
  private readonly operator = inject(WithdrawService);
  private readonly counts = inject(KyvoDataStorageService);
  private readonly dialogs = inject(StandardDialogs);
  private readonly nav = inject(NavController);
  private readonly permissions = inject(PermissionService);
  private readonly codes = inject(InviteCodes);
  private readonly check = inject(AddressCheck);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'withdrawals');
  /** Withdrawals without a response, by invite code, with the id of the latest order before each. */
  private readonly unanswered = new Map<string, { readonly latest?: string; readonly sent: number }>();
  /** The invite codes of running withdrawals. Each code can have only one, because two could not be told apart. */
  private readonly running = new Set<string>();

  /**
   * The amount that can be withdrawn now. Throws while the result of the last withdrawal is unknown, and once more if
   * that withdrawal was accepted after all.
   */
  async getWithdrawable(inviteCode: string): Promise<string> {
    if (this.running.has(inviteCode)) throw new UserFacingError(stillOpenText);
    const open = this.unanswered.get(inviteCode);
    if (open) {
      const isTaken = (await this.latestOrderId(inviteCode)) !== open.latest;
      if (!isTaken && performance.now() - open.sent < LONGEST_WAY_MS)
        throw new UserFacingError(stillOpenText);
      this.unanswered.delete(inviteCode);
      if (isTaken) {
        await this.count(inviteCode);
        throw new UserFacingError(
          $localize`:@@invite.wasTaken:Your previous withdrawal was accepted. No new one was made. See History.`,
        );
      }
    }
    return (await this.operator.getWithdrawInfo(inviteCode)).withdrawable;
  }

  /** Withdraws an amount and tells the user the result. Returns true if the operator has certainly accepted it. */
  async withdraw(order: WithdrawOrder): Promise<boolean> {
    const { inviteCode, amount, wallet, fromType } = order;
    // Ask for the identity wallet's password, not the receiving wallet's: a thief with the unlocked phone could import
    // a wallet with a password of his own.
    if (!wallet.isMain && !(await this.permissions.requestPassword())) return false;
    this.running.add(inviteCode);
    let isTaken: boolean;
    try {
      isTaken = await this.initiate(order);
    } catch (error) {
      if (error instanceof FetchError && error.code === ErrorCode.WITHDRAW_CLOSE_ERROR.code) {
        await this.nav.routeTo('invite/end-note');
      } else void ToastPlugin.show(inviteFailureText(error));
      return false;
    } finally {
      this.running.delete(inviteCode);
    }
    if (!isTaken) {
      await this.tellUnanswered(order);
      return false;
    }
    await this.count(inviteCode);
    const query = { amount, receiveAddress: wallet.address, fromType, inviteCode };
    // If the page can't be loaded, users must not believe that the withdrawal has failed.
    await this.nav
      .routeTo('history/submitted', query)
      .catch(() => this.dialogs.alert({ bodyMessage: submittedText }));
    return true;
  }

  /** Sends the request. Returns false if its result is unknown. If this throws, nothing was withdrawn. */
  private async initiate({ inviteCode, amount, wallet }: WithdrawOrder): Promise<boolean> {
    if (!(await this.check.confirm(wallet))) throw new UserFacingError(foreignAddressText);
    const latest = await this.latestOrderId(inviteCode);
    const chainName = LOCAL_TO_NODE_CHAIN_NAME[wallet.chain] as InternalChainName;
    const sent = performance.now(); // not changed by a user who sets the clock
    try {
      await this.operator.initiateWithdraw({
        inviteCode,
        amount: String(toBaseUnits(amount, REWARD_DECIMALS)),
        toTrInfo: { chainName, address: wallet.address },
      });
      return true;
    } catch (error) {
      if (error instanceof FetchError && error.reply) throw error;
      const isTaken = await this.latestOrderId(inviteCode).then(
        (order) => order !== latest,
        () => false,
      );
      if (!isTaken) this.unanswered.set(inviteCode, { latest, sent });
      return isTaken;
    }
  }

  private async latestOrderId(inviteCode: string): Promise<string | undefined> {
    return (await this.operator.getWithdrawRecords(inviteCode, 1, 1)).dataList?.[0]?.orderId;
  }

  /**
   * Counts today's withdrawals on this device. The operator counts them, too, so a failure here must not look like a
   * failed withdrawal.
   */
  private async count(inviteCode: string): Promise<void> {
    try {
      await this.counts.saveWithdrawTimes((await this.counts.getWithdrawTimes(inviteCode)) + 1, inviteCode);
    } catch (error) {
      this.console.warn(error);
    }
  }

  private async tellUnanswered({ inviteCode, amount, fromType }: WithdrawOrder): Promise<void> {
    const looks = await this.dialogs.confirm({
      headerTitle: $localize`:@@payment.unknownTitle:Not confirmed yet`,
      bodyMessage: $localize`:@@invite.unanswered:Your withdrawal of ${amount}:amount: ZUSK was sent, but is not confirmed yet. The history will show whether it was accepted.`,
      confirmText: $localize`:@@invite.records:History`,
      cancelText: $localize`:@@payment.later:Check later`,
    });
    if (!looks) return;
    this.codes.chosen = inviteCode;
    // A user who came from the records is already there.
    if (fromType !== FROM_TYPE.WITHDRAW) await this.nav.routeTo('history', { tabIndex: 1 });
  }
}

const submittedText = $localize`:@@invite.submitted:submitted successfully`;
const stillOpenText = $localize`:@@invite.stillOpen:Your previous withdrawal is not confirmed yet. Please wait a minute.`;
