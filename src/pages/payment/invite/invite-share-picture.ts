/*
 * Lays out a picture of fixed width, 375px, from an invite code and an address. The code is
 * printed as it is and also goes through `inviteCodeText` into the QR code, while the address is
 * printed through `addressHidden`.
 */
import { Component, computed, inject, input } from '@angular/core';
import { inviteCodeText } from '#pages/shared/scanned-text';
import { Environment } from '#shell/framework/environment';
import { QrcodeComponent } from '#ui-kit/components/qrcode';
import { AddressHiddenPipe } from '#ui-kit/pipes/pipes';

/** The picture with which a user invites friends, who scan it from their albums. */
@Component({
  selector: 'ky-invite-share',
  imports: [AddressHiddenPipe, QrcodeComponent],
  template: `
    <article class="bg-primary w-[375px] p-5">
      <div class="text-title rounded-3xl bg-white px-6 pt-7 pb-6 text-center">
        <p class="flex items-center justify-center gap-2 text-2xl font-bold">
          <img class="size-10 rounded-xl" src="/assets/images/logo.svg" alt="" />Ravelin
        </p>
        <p
          class="mt-4 text-base leading-snug font-bold break-keep text-[#0b7a3c] italic"
          i18n="@@poster.slogan"
        >
          "Enter my invite code to join the Ravelin upgrade now and earn rewards for every step together!"
        </p>
        <div class="border-line relative mt-5 border-b pb-5">
          <vo-qrcode class="mx-auto w-48" ecl="H" [text]="qrCodeText()" />
          <img
            class="absolute top-[76px] left-1/2 -ml-5 size-10 rounded-xl border-4 border-white bg-white"
            src="/assets/images/logo.svg"
            alt=""
          />
        </div>
        <p class="mt-4 flex items-baseline justify-between">
          <span i18n="@@poster.myCode">My Invite code:</span>
          <b class="text-xl font-bold">{{ inviteCode() }}</b>
        </p>
        <p class="mt-1 flex items-baseline justify-between text-sm">
          <span i18n="@@poster.by">——by</span>
          <span>{{ address() | addressHidden: { startIndex: 4, endIndex: 4, placeText: '***' } }}</span>
        </p>
        <div class="bg-env-2 mt-5 rounded-2xl px-2 py-4 text-xs">
          <p class="font-bold" i18n="@@poster.steps">Friends operation steps</p>
          <div class="mt-2 grid grid-cols-[4fr_5fr_3fr] gap-1 break-keep">
            <span class="text-right" i18n="@@poster.stepSave">Save the picture locally</span>
            <span i18n="@@poster.stepOpen">Open the Ravelin DApp</span>
            <span class="text-left" i18n="@@poster.stepScan">Scan the picture</span>
          </div>
          <p class="mt-3">{{ webSite }}</p>
        </div>
      </div>
    </article>
  `,
})
export class InviteSharePicture {
  /**
   * `InvitePoster` passes an object with the keys `inviteCode` and `address` to the renderer, so
   * the names of these two inputs must match it.
   */
  readonly inviteCode = input('');
  readonly address = input('');

  /**
   * The logo covers the middle of the QR code, which level H tolerates because it can restore
   * about 30% of the data. With 16px per rem, the code is 192px wide and its middle is at 96px.
   * The logo is 40px high and starts at 76px, so its middle is at 96px too. Change these sizes
   * together.
   */
  protected readonly qrCodeText = computed(() => inviteCodeText(this.inviteCode()));
  /**
   * Read once, when the component is created; `inject` works here because a field initialiser runs
   * in the injection context.
   */
  protected readonly webSite = inject(Environment).WEB_SITE_URL;
}
