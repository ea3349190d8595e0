import { inject, Injectable } from '@angular/core';
import { showFailure } from '#pages/shared/failures';
import { StandardDialogs } from '#shell/framework/dialogs';
import { singleFlight } from '#shell/framework/pacing';
import { UserFacingError } from '#toolkit/user-facing-error';
import { Overlays } from '#ui-kit/overlays/overlays';
import { InviteCodes } from '../client/invite-codes';
import { PaymentService } from '../client/payment-service';
import { InviteCodeBindingSheet, type BindingInput } from './invite-code-binding-sheet';
import { boundText, inviteFailureText, ownCodeText } from './invite-failures';

/** The setting for the inviter's code that was bound last. Each of the user's invite codes can have one inviter. */
const REFERRER_SETTING = 'superiorCode';

/** Records by whose invite code the user was invited. This is called binding, because it cannot be changed. */
@Injectable({ providedIn: 'root' })
export class InviteCodeBindingService {
  private readonly paymentServer = inject(PaymentService);
  private readonly codes = inject(InviteCodes);
  private readonly dialogs = inject(StandardDialogs);
  private readonly overlays = inject(Overlays);

  /**
   * Opens the sheet in which the user enters the inviter's code. If a code is bound already, the sheet only shows it.
   * Returns whether the user has bound a code.
   */
  readonly openInviteCodeComponent = singleFlight(
    async (inviteCode: string, superiorInviteCode: string): Promise<boolean> => {
      const input: BindingInput = {
        superiorInviteCode,
        bind: (typed) => this.addSuperiorCode(inviteCode, typed),
      };
      const sheet = await this.overlays.openUnlocked('bottom-sheet', InviteCodeBindingSheet, { input });
      const bound = await sheet.answer;
      return typeof bound === 'string' && (await this.tellBound(bound));
    },
  );

  /** Asks the user whether to bind a scanned code. */
  readonly offerToBind = singleFlight(async (superiorInviteCode: string): Promise<void> => {
    try {
      const inviteCode = await this.codes.ofActiveWallet();
      if (superiorInviteCode === inviteCode) return await this.tellFailure(ownCodeText);
      const superior = await this.paymentServer.getMySuperiorCode(inviteCode);
      if (superior?.inviteCode) return await this.tellFailure(boundText);
      const isWanted = await this.dialogs.confirm({
        headerTitle: $localize`:@@invite.bindTitle:Invite code`,
        bodyMessage: $localize`:@@invite.bindScanned:Accept the invitation with the code ${superiorInviteCode}:code:? You cannot change this later.`,
        confirmText: $localize`:@@invite.accept:Accept`,
      });
      if (!isWanted) return;
      try {
        await this.addSuperiorCode(inviteCode, superiorInviteCode);
      } catch (error) {
        return await this.tellFailure(inviteFailureText(error));
      }
      await this.tellBound(superiorInviteCode);
    } catch (error) {
      showFailure(error);
    }
  });

  async addSuperiorCode(inviteCode: string, superiorInviteCode: string): Promise<void> {
    const { data } = await this.paymentServer.addSuperiorCode(inviteCode, superiorInviteCode);
    if (!data?.superiorCode) throw new UserFacingError(boundText);
    localStorage.setItem(REFERRER_SETTING, superiorInviteCode);
  }

  private async tellBound(code: string): Promise<true> {
    await this.dialogs.alert({
      headerTitle: $localize`:@@invite.boundTitle:Invitation accepted`,
      bodyMessage: $localize`:@@invite.boundTo:You were invited with the code ${code}:code:.`,
    });
    return true;
  }

  private tellFailure(bodyMessage: string): Promise<void> {
    return this.dialogs.alert({ headerTitle: $localize`:@@invite.notBound:Not accepted`, bodyMessage });
  }
}
