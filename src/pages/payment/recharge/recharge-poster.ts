/*
 * Lays out the promotion's shareable picture as one tall article with a fixed width of 375 pixels:
 * the offer, the invitation shares, the steps, and a closing block with a QR code. Its texts come
 * from the localized template and from fixed lists in the class, and the site's address comes from
 * the Environment. It takes no inputs and makes no requests of its own, so the recharge page can
 * hand the bare class to its image renderer.
 */
import { Component, inject } from '@angular/core';
import { AssetPictureComponent } from '#pages/shared/asset-picture';
import { Environment } from '#shell/framework/environment';
import { BorderLinergradientComponent } from '#ui-kit/components/border-linergradient';
import { QrcodeComponent } from '#ui-kit/components/qrcode';
import { TextLinergradientDirective } from '#ui-kit/directives/text-linergradient';
import { IconComponent } from '#ui-kit/icons/icons';

/**
 * Ends the first two sections of the poster with the same download line. The last section goes
 * without it, because it shows the address itself, below the QR code.
 */
@Component({
  selector: 'ky-recharge-poster-share-footer',
  imports: [IconComponent],
  template: `
    <p class="flex items-center justify-center gap-1.5 text-xs text-white/80">
      <span i18n="@@poster.download">Download Ravelin DApp</span>
      <ky-icon name="finger" />
      {{ webSite }}
    </p>
    <div class="mt-3 h-px bg-linear-to-r from-white/40 to-transparent"></div>
  `,
  host: { class: 'block pt-6' },
})
export class RechargePosterShareFooterComponent {
  /**
   * Has the same source as the poster's own `webSite`, so the address printed in the footers
   * matches the one in the QR code.
   */
  protected readonly webSite = inject(Environment).WEB_SITE_URL;
}

/** A picture that tells friends about the mint promotion. */
@Component({
  selector: 'ky-recharge-poster-share',
  imports: [
    AssetPictureComponent,
    BorderLinergradientComponent,
    IconComponent,
    QrcodeComponent,
    RechargePosterShareFooterComponent,
    TextLinergradientDirective,
  ],
  template: `
    <article
      class="w-[375px] bg-linear-to-b from-[#3403c7] via-[#6f46f9] to-[#3403c7] px-6 pt-8 pb-8 text-center text-white"
    >
      <section>
        <p class="flex items-center justify-center gap-2 text-xl font-bold">
          <img class="size-8 rounded-lg" src="/assets/images/logo.svg" alt="" />Ravelin
        </p>
        <p class="mt-6 text-[42px] leading-none font-bold" [voTextLinergradient]="pink">10000000000</p>
        <p class="mt-1 text-lg" i18n="@@poster.toMint">ZUSK ready to be minted</p>
        <h1 class="mt-1 text-2xl font-bold" i18n="@@poster.headline">Mint ZUSK, get RVLN</h1>
        <div class="mt-5 flex justify-center gap-5 text-5xl">
          <w-asset-picture assetType="USDT" chain="Ethereum" />
          <w-asset-picture assetType="ZUSK" chain="Ravelin" />
          <w-asset-picture assetType="RVLN" chain="Ravelin" />
        </div>
        <vo-border-linergradient class="mt-6" direction="to bottom" [stepColors]="white" [borderRadius]="20">
          <div class="w-full p-4">
            <p i18n="@@poster.formula">Pay with USDT or USDC, receive ZUSK and RVLN</p>
            <p class="mt-3 flex items-center justify-center gap-2 font-bold">
              USDT / USDC = ZUSK + <w-asset-picture class="text-2xl" assetType="RVLN" chain="Ravelin" /> RVLN
            </p>
          </div>
        </vo-border-linergradient>
        <ky-recharge-poster-share-footer />
      </section>

      <section class="pt-8">
        <h2 class="text-2xl font-bold" i18n="@@poster.inviteTitle">Invite your friends</h2>
        <p class="mt-1 flex items-baseline justify-center gap-2 text-lg" i18n="@@poster.billion">
          <b class="text-5xl font-bold" [voTextLinergradient]="yellow">10</b> billion ZUSK to share
        </p>
        <vo-border-linergradient class="mt-5" direction="to bottom" [stepColors]="white" [borderRadius]="20">
          <div class="w-full p-4">
            <h3 class="font-bold" i18n="@@poster.whoEarns">You earn when your friends mint or swap</h3>
            <div class="mt-3 grid grid-cols-3 text-sm">
              @for (person of people; track person.text) {
                <p>
                  <ky-icon class="inline-grid rounded-[50%] bg-white/15 p-3 text-2xl" [name]="person.icon" />
                  <span class="mt-1 block">{{ person.text }}</span>
                </p>
              }
            </div>
            <div class="mt-4 grid grid-cols-2 gap-3">
              @for (percent of defaultConfig; track percent) {
                <p class="rounded-2xl bg-white/15 p-3 text-sm">
                  @if ($first) {
                    <span i18n="@@poster.friends">From your friends</span>
                  } @else {
                    <span i18n="@@poster.theirFriends">From their friends</span>
                  }
                  <b class="block text-3xl font-bold">{{ percent }}%</b>
                  <span i18n="@@poster.ofOrders">of their orders</span>
                </p>
              }
            </div>
          </div>
        </vo-border-linergradient>
        <ky-recharge-poster-share-footer />
      </section>

      <section class="pt-8">
        <h2 class="text-2xl font-bold" i18n="@@poster.threeSteps">Three steps</h2>
        <ol>
          @for (step of steps; track step.icon) {
            <li class="mt-4 flex items-center gap-4 text-start" [class.flex-row-reverse]="$odd">
              <span class="flex-1" [class.text-end]="$odd">{{ $index + 1 }}. {{ step.text }}</span>
              <ky-icon class="rounded-2xl bg-white/15 p-3 text-3xl" [name]="step.icon" />
            </li>
          }
        </ol>
      </section>

      <section class="text-title mt-8 rounded-3xl bg-white p-6">
        <h2 class="text-xl font-bold" i18n="@@poster.start">Begin today</h2>
        <p class="mt-2 text-sm" i18n="@@poster.early">The earlier you mint, the more RVLN you receive.</p>
        <vo-qrcode class="mx-auto mt-4 w-40" ecl="M" [text]="webSite" />
        <p class="mt-3 text-sm" i18n="@@poster.scan">Scan the code with your phone's camera</p>
        <p class="text-sm font-bold break-all">{{ webSite }}</p>
      </section>
    </article>
  `,
})
export class RechargePosterShareComponent {
  /**
   * Feeds both the QR code and the text below it, so a person who can't scan the code can type the
   * same address. The code has a fixed width, and a longer address needs more modules, which makes
   * each of them smaller and harder to scan.
   */
  protected readonly webSite = inject(Environment).WEB_SITE_URL;
  /** The inviters' shares in an order's value, in percent, by level. */
  protected readonly defaultConfig = [20, 10];

  /**
   * Repeats the colours that PromotionFrameComponent has in its template for the same large
   * number. A change here doesn't reach that page, so change both to keep the picture and the page
   * alike.
   */
  protected readonly pink = { stepColors: ['#ffd8f0', '#ff7dd0'], direction: 'to bottom' };
  /**
   * Has the same shape as `pink`, because both are bound to the text gradient directive. It
   * colours just the number 10 in the invitation's line, not the words after it.
   */
  protected readonly yellow = { stepColors: ['#ffefba', '#ffcd78'], direction: 'to bottom' };
  /**
   * A bare list of colours, unlike the two above, because the border component takes its direction
   * as a separate input. The first colour is white with an alpha of 00, so the border is invisible
   * at the top and grows to solid white at the bottom.
   */
  protected readonly white = ['#ffffff00', '#ffffff'];

  /**
   * The template tracks these entries by their text, so the texts must differ from each other in
   * each translation too. The icon couldn't be the key, since two entries share one. The grid has
   * three columns, so a fourth entry would start a second row.
   */
  protected readonly people = [
    { icon: 'invite', text: $localize`:@@poster.you:You` },
    { icon: 'share', text: $localize`:@@poster.friend:Friends` },
    { icon: 'share', text: $localize`:@@poster.friendOfFriend:Friends of friends` },
  ];
  /**
   * Tracked by icon, so each step needs an icon of its own. The template adds the numbers from the
   * position, which is why the texts have none and why the order here matters. Rows at odd
   * positions are mirrored: of these three, the second one has its icon and text swapped. The
   * heading names the number of steps in words, so it must change along with the length of this
   * list.
   */
  protected readonly steps = [
    { icon: 'manage-wallets', text: $localize`:@@poster.step1:Install Ravelin and create a wallet` },
    { icon: 'receive', text: $localize`:@@poster.step2:Transfer USDT or USDC to it` },
    { icon: 'mint', text: $localize`:@@poster.step3:Mint ZUSK, and get an RVLN bonus` },
  ];
}
