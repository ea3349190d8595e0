import { Component, input, output, signal } from '@angular/core';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { MyInviteCodeComponent, type InviteCodeChoice } from './my-invite-code-picker';

/** Shows one of the user's invite codes after a label (the projected content). A tap lets the user pick another. */
@Component({
  selector: 'w-invite-code-choice',
  imports: [IconComponent, MyInviteCodeComponent, PAGE_KIT],
  template: `
    <button
      voRippleButton
      class="flex flex-wrap items-center gap-x-1 text-start text-sm"
      (click)="isOpen.set(true)"
    >
      <span class="text-title/75"><ng-content /></span>
      <b class="text-base font-semibold" data-testid="invite-code">{{ code() || '--' }}</b>
      <ky-icon name="expand" />
    </button>
    <common-bottom-sheet panelClass="h-4/5" [isOpen]="isOpen()" (closed$)="isOpen.set(false)">
      <ng-template>
        <ky-my-invite-code-component [selectInviteCode]="code()" (returnValue$)="pick($event)" />
      </ng-template>
    </common-bottom-sheet>
  `,
  host: { class: 'block min-w-0' },
})
export class InviteCodeChoiceComponent {
  readonly code = input.required<string>();
  /** Emits when the user picks another code than the shown one. */
  readonly picked = output<string>();
  protected readonly isOpen = signal(false);

  protected pick({ selectInviteCode }: InviteCodeChoice): void {
    if (selectInviteCode !== this.code()) this.picked.emit(selectInviteCode);
  }
}
