import { Component, effect, inject, input, signal, untracked } from '@angular/core';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { ActionButtonComponent } from '#pages/shared/action-button';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { LoggerService } from '#shell/framework/logger';
import { singleFlight } from '#shell/framework/pacing';
import { InviteCodes } from '../client/invite-codes';
import { PaymentService } from '../client/payment-service';
import { InviteCodeBindingService } from '../invite/invite-code-binding';
import { inviteFailureText } from '../invite/invite-failures';
import { isSameWallet } from '../orders/order-sides';

/** Shows who has invited a wallet's owner, or a field for the inviter's code, which can be entered only once. */
@Component({
  selector: 'w-inviter-field',
  imports: [ActionButtonComponent, FormFieldComponent, ReactiveFormsModule],
  template: `
    @if (ownCode()) {
      <section class="rounded-2xl bg-white px-4 py-3">
        @if (superiorInviteCode(); as code) {
          <p class="flex justify-between gap-3 text-sm">
            <span class="text-title/75" i18n="@@orders.invitedBy">Invited by</span>
            <b class="font-medium">{{ code }}</b>
          </p>
        } @else {
          <w-form-field label="Your inviter's code" i18n-label="@@orders.inviter" [controls]="bindInviteCode">
            <div class="flex gap-2">
              <input
                class="min-w-0 flex-1"
                autocomplete="off"
                autocapitalize="characters"
                placeholder="Optional"
                i18n-placeholder="@@orders.optional"
                [formControl]="bindInviteCode"
              />
              @if (bindInviteCode.value) {
                <button
                  class="!w-auto"
                  wAction="outlined"
                  [waitFor]="bind.running"
                  i18n="@@orders.bind"
                  (click)="bind()"
                >
                  Save
                </button>
              }
            </div>
          </w-form-field>
        }
      </section>
    }
  `,
})
export class InviterFieldComponent {
  readonly wallet = input<SelectWalletItem>();

  private readonly binding = inject(InviteCodeBindingService);
  private readonly codes = inject(InviteCodes);
  private readonly paymentServer = inject(PaymentService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'inviter');
  /** The wallet whose codes were last asked for. */
  private owner?: SelectWalletItem;
  /** The wallet's own code; empty until it is known. */
  protected readonly ownCode = signal('');
  protected readonly superiorInviteCode = signal('');
  protected readonly bindInviteCode = new FormControl('', { nonNullable: true });

  constructor() {
    effect(() => {
      const wallet = this.wallet();
      untracked(() => wallet && void this.getMySuperiorCode(wallet));
    });
  }

  private async getMySuperiorCode(wallet: SelectWalletItem): Promise<void> {
    // Keep the values of the same wallet while they are loaded again: otherwise, the button below would move under the
    // user's finger.
    if (!isSameWallet(wallet, this.owner)) this.ownCode.set('');
    this.owner = wallet;
    try {
      const own = await this.codes.of(wallet.chain, wallet.address);
      const superior = await this.paymentServer.getMySuperiorCode(own);
      if (wallet !== this.wallet()) return;
      this.superiorInviteCode.set(superior?.inviteCode ?? '');
      this.ownCode.set(own);
    } catch (error) {
      this.console.warn(error); // orders work without it
    }
  }

  /**
   * Saves a typed code if the user continues without tapping its button. Returns false if that fails; the field then
   * shows why.
   */
  readonly saveTyped = async (): Promise<boolean> => {
    const isShown = this.ownCode() !== '' && !this.superiorInviteCode();
    return !isShown || this.bindInviteCode.value.trim() === '' || (await this.bind());
  };

  protected readonly bind = singleFlight(async (): Promise<boolean> => {
    const code = this.bindInviteCode.value.trim();
    // The user may pick another wallet while the code is being saved. The code must still go to the wallet that was
    // shown before, because it cannot be changed later.
    const own = this.ownCode();
    try {
      await this.paymentServer.getInviteCheck(code);
      await this.binding.addSuperiorCode(own, code);
      if (own === this.ownCode()) this.superiorInviteCode.set(code);
      return true;
    } catch (error) {
      this.console.warn(error);
      this.bindInviteCode.setErrors({ refused: inviteFailureText(error) });
      this.bindInviteCode.markAsDirty();
      return false;
    }
  });
}
