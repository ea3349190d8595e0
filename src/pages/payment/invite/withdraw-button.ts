/*
 * Opens the withdrawal form in a bottom sheet and carries out the order it returns. The inputs are
 * passed on to the form, its `returnValue$` leads to `withdraw`, and `done` then informs the
 * parent.
 */
import { Component, inject, input, output } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { ComponentBase } from '#shell/framework/bases';
import { toBigInt } from '#toolkit/exact-numbers';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WithdrawComponent } from './withdraw-form';
import { Withdrawals, type WithdrawOrder } from './withdrawals';

/** Asks how much of an invite code's rewards to withdraw, and withdraws it. */
@Component({
  selector: 'w-withdraw-button',
  imports: [PAGE_KIT, WithdrawComponent],
  template: `
    <button
      voRippleButton
      class="min-h-11 w-full rounded-xl px-5 text-sm"
      i18n="@@invite.withdraw"
      [class]="isEmpty ? 'bg-line text-title/75' : 'bg-title text-white'"
      [disabled]="isEmpty"
      (click)="isOpen = true"
    >
      Withdraw
    </button>
    <common-bottom-sheet panelClass="h-4/5" [isOpen]="isOpen" (closed$)="isOpen = false">
      <ng-template>
        <ky-withdraw-component
          [fromType]="fromType()"
          [inviteCode]="inviteCode()"
          [withdrawable]="withdrawable()"
          (returnValue$)="withdraw($event)"
        />
      </ng-template>
    </common-bottom-sheet>
  `,
  host: { class: 'block' },
})
export class WithdrawButtonComponent extends ComponentBase {
  readonly inviteCode = input.required<string>();
  /** The amount that can be withdrawn, with 8 decimals. */
  readonly withdrawable = input.required<string>();
  /**
   * Passed through the form into the order without being used here.
   */
  readonly fromType = input(FROM_TYPE.INVITE);
  /** Emits after each attempt to withdraw, because the amounts on the page may be outdated. */
  readonly done = output();
  @ComponentBase.State() protected isOpen = false;

  private readonly withdrawals = inject(Withdrawals);

  /**
   * Compares base units as a bigint, without rounding: "0" disables the button, while "1", which
   * is 0.00000001, enables it.
   */
  protected get isEmpty(): boolean {
    return toBigInt(this.withdrawable()) <= 0n;
  }

  protected async withdraw(order: WithdrawOrder): Promise<void> {
    await this.withdrawals.withdraw(order);
    // The result of the withdrawal is not looked at, since `done` reports attempts and not
    // successes. The component may have been destroyed during the wait, and Angular throws if a
    // destroyed component's output emits.
    if (!this.isDestroyed) this.done.emit();
  }
}
