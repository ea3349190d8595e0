/*
 * Shows parts of the kit on six separate pages, among them icons, amounts, a loading list and a
 * poster that becomes a picture. start() boots the app, and the route table maps a path to each
 * page. The list page and the motion page put themselves on globalThis, so that a test can read
 * and change their fields from outside. Loading and paying wait for the shared work() function, so
 * its promise decides how long their spinners stay.
 */
import { Component, inject, provideZonelessChangeDetection } from '@angular/core';
import { FormControl, ReactiveFormsModule, Validators } from '@angular/forms';
import { bootstrapApplication } from '@angular/platform-browser';
import type { Routes } from '@angular/router';
import { setupSafeAreaStyles } from '#shell/device/bars';
import { PageBase } from '#shell/framework/bases';
import { AppComponentToken } from '#shell/framework/environment';
import { ListFadeOutDirective } from '#shell/framework/list-fade-out';
import { provideNavigation } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { createCssStyleSheet, CssRuleHolder } from '#shell/framework/style-sheets';
import { QRCodeDecoderService } from '#shell/qr-worker/qr-decoder-service';
import { BorderPosition, KIT_COMPONENTS } from '#ui-kit/components/kit-components';
import { ChainIconPipe } from '#ui-kit/icons/chain-icon';
import { IconComponent, WALLET_ICON_SET } from '#ui-kit/icons/icons';
import { HtmlToImage } from '#ui-kit/images/html-to-image';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { CommonPagesOutlet } from '#ui-kit/page/pages-outlet';
import { PIPES } from '#ui-kit/pipes/pipes';
import { work } from '../../support/held-work';

// This sample shows many parts of the kit, each in a typical use.
const KIT = [PAGE_KIT, KIT_COMPONENTS, PIPES, IconComponent];

/**
 * The names come from the icon set itself, so a new icon appears here without a change to this
 * page. The icon called choose and those starting with bg- get a coloured ground, and the title
 * attribute tells which icon is which.
 */
@Component({
  selector: 'sample-icons',
  imports: [KIT],
  template: `
    <common-page headerTitle="Icons">
      <div class="grid grid-cols-13 justify-items-center gap-y-1 px-2 text-[24px]">
        @for (name of names; track name) {
          <ky-icon
            class="rounded-sm p-0.5"
            [class.bg-caltris]="name === 'choose' || name.startsWith('bg-')"
            [name]="name"
            [title]="name"
          />
        }
      </div>
    </common-page>
  `,
})
class IconsPage extends PageBase {
  protected readonly names = Object.keys(WALLET_ICON_SET.ICON_METADATAS);
}

interface Asset {
  readonly symbol: string;
  readonly chain: string;
  /**
   * The amount in the smallest unit, as a string, since a number is exact only up to
   * 9007199254740991 and the ETH amount below is larger.
   */
  readonly units: string;
  /**
   * How many digits of units stand behind the decimal point: 1234567890123 with 8 decimals means
   * 12345.67890123.
   */
  readonly decimals: number;
}

/**
 * The values are edge cases for the pipes: ETH is 1.999999999999999999, which careless rounding
 * turns into 2; BNB is a single smallest unit with 18 decimals; CLQ has no amount; USDT is a round
 * 2500, whose zeros can be dropped. The chain of ZUSK and that of VRLX differ only in upper and
 * lower case.
 */
const assets: Asset[] = [
  { symbol: 'RVLN', chain: 'RAVELIN', units: '1234567890123', decimals: 8 },
  { symbol: 'ZUSK', chain: 'VIRELLE', units: '99999999999', decimals: 8 },
  { symbol: 'ETH', chain: 'ETH', units: '1999999999999999999', decimals: 18 },
  { symbol: 'USDT', chain: 'TRON', units: '2500000000', decimals: 6 },
  { symbol: 'BNB', chain: 'BSC', units: '1', decimals: 18 },
  { symbol: 'CLQ', chain: 'CLQCHAIN', units: '', decimals: 8 },
  { symbol: 'VRLX', chain: 'Virelle', units: '4200000000000000', decimals: 8 },
];

/**
 * Each amount appears twice, once in full with grouped digits and once shortened by formatNumber.
 * In the form, the pipe stands between the input and the control: the user sees and types RVLN,
 * while the control keeps base units, as the line below the input shows.
 */
@Component({
  selector: 'sample-amounts',
  imports: [KIT, ChainIconPipe, ReactiveFormsModule],
  template: `
    <common-page headerTitle="Amounts" contentBackground="env-2">
      <ul class="mx-5 mt-3 rounded-2xl bg-white py-1">
        @for (asset of assets; track asset.symbol) {
          <li class="flex items-center gap-3 px-4 py-3" [attr.data-symbol]="asset.symbol">
            <ky-icon class="text-[40px]" [name]="(asset.symbol | chainIcon: { chain: asset.chain })!" />
            <div>
              <b class="font-medium">{{ asset.symbol }}</b>
              <p class="text-text text-xs">{{ address | addressHidden: { startIndex: 6, endIndex: 4 } }}</p>
            </div>
            <div class="ml-auto text-right tabular-nums">
              {{ asset.units | amountFixed: asset.decimals : { removeZero: true, useGrouping: true } }}
              <p class="text-text text-xs">{{ asset.units | amountFixed: asset.decimals | formatNumber }}</p>
            </div>
          </li>
        }
      </ul>
      <label class="mx-5 mt-4 block rounded-2xl bg-white p-4">
        <span class="text-text text-sm">Amount in RVLN</span>
        <input
          class="border-line mt-1 block h-11 w-full border-b text-2xl outline-none"
          inputmode="decimal"
          [formControl]="amount | amountFixed: 8 : { removeZero: true }"
        />
        <span class="text-text text-xs">{{ amount.value }} base units</span>
        @if (amount | errors; as errors) {
          <span class="text-error block text-xs">At least {{ errors['min'].min | amountFixed: 8 }} RVLN</span>
        }
      </label>
      <p class="text-text mx-5 mt-4 text-sm" data-testid="date">{{ date | dayFormat }}</p>
    </common-page>
  `,
})
class AmountsPage extends PageBase {
  protected readonly assets = assets;
  protected readonly address = 'b7Qe9XfU2mVtR4kLp8SzWc3YhNdJa6Gx1B';
  /**
   * Months count from 0, so this is 5 March 2027, 14:07:09 local time. Month, day, minute and
   * second have one digit, which shows whether the format pads them.
   */
  protected readonly date = new Date(2027, 2, 5, 14, 7, 9);
  /**
   * In base units: 150000000 is 1.5 RVLN, and the least allowed value, 100000000, is 1 RVLN.
   */
  @PageBase.State() protected amount = new FormControl('150000000', Validators.min(100000000));
}

/**
 * Both gestures hand their promise to waitFor, which ties the spinner to the loading. More is
 * offered below 40 entries; with 15 to a page, the list grows to 15, 30 and 45 and then stops.
 */
@Component({
  selector: 'sample-lists',
  imports: [KIT],
  template: `
    <common-page headerTitle="Lists" noScroll>
      <ul
        class="h-full overflow-auto px-5"
        wPullToRefresh
        (pulled$)="$event.waitFor(refresh())"
        wInfiniteScroll
        [hasMore]="entries.length < 40"
        (infinited$)="$event.waitFor(loadMore())"
      >
        <vo-pull-to-refresh-spinner class="text-primary" />
        @for (entry of entries; track entry) {
          <li class="border-line flex items-center gap-3 border-b py-4">
            <ky-icon class="text-[32px]" [name]="entry.includes('1') ? 'receive-record' : 'pay-record'" />
            {{ entry }}
          </li>
        }
        <vo-infinite-scroll-spinner class="text-text py-3 text-sm">Loading</vo-infinite-scroll-spinner>
      </ul>
    </common-page>
  `,
})
class ListsPage extends PageBase {
  @PageBase.State() protected entries: string[] = [];
  /**
   * The number of the page to load next, counted from 0. It moves on only when a load succeeds.
   */
  private page = 0;
  /**
   * Written behind the dot of each entry, so that a refreshed list can be told from the old one.
   */
  private refreshed = 0;
  /**
   * Counts attempts, failed ones included. It is public because it is read through globalThis.
   */
  loads = 0;

  /** Loads more entries. The second page fails at first, as without a network. */
  protected async loadMore(): Promise<void> {
    this.loads++;
    await work();
    // The second attempt fails before the page number moves. The next attempt is the third, so it
    // passes this line and loads the same page, with no gap in the list.
    if (this.page === 1 && this.loads === 2) throw new Error('network not connected');
    // Uses the old page number and then raises it: page 0 starts at entry 0, page 1 at entry 15,
    // which reads "Transfer 15.0" before any refresh.
    const start = this.page++ * 15;
    const more = Array.from({ length: 15 }, (_, index) => `Transfer ${start + index}.${this.refreshed}`);
    this.entries = [...this.entries, ...more];
  }

  /** Loads the first page again. */
  protected async refresh(): Promise<void> {
    await work();
    this.refreshed++;
    // Goes with the cut to 15 entries below: the next load then continues at entry 15. The pattern
    // matches only the digits at the end, so "Transfer 3.0" becomes "Transfer 3.1" and keeps its
    // number.
    this.page = 1;
    this.entries = this.entries.slice(0, 15).map((entry) => entry.replace(/\d+$/, String(this.refreshed)));
  }

  constructor() {
    super();
    Object.assign(globalThis, { lists: this });
  }
}

/**
 * Turns a piece of the page into a picture and reads the QR code back out of that picture. The
 * template passes the poster element to draw, whose running state feeds the loading wrapper in the
 * button. The poster mixes icons, a gradient border, Chinese text and the characters & and <,
 * which all have to survive the drawing.
 */
@Component({
  selector: 'sample-poster',
  imports: [KIT],
  template: `
    <common-page headerTitle="Poster" contentBackground="env-2">
      <div
        #poster
        class="mx-auto mt-4 w-75 overflow-hidden rounded-2xl bg-white text-center"
        data-testid="poster"
      >
        <div class="bg-title flex items-center gap-2 p-4 text-white">
          <ky-icon class="text-[36px]" name="Ravelin-rvln" />
          <b class="text-xl">Ravelin & me &lt;3</b>
          <ky-icon class="ml-auto text-[24px]" name="share" />
        </div>
        <vo-border-linergradient
          class="mx-auto mt-5 w-55"
          [stepColors]="['#33d383', '#4469f8']"
          direction="to bottom"
          [borderRadius]="20"
          [borderWidth]="3"
        >
          <vo-qrcode class="w-full" [text]="payload" [size]="220" [padding]="4" />
        </vo-border-linergradient>
        <p class="text-text p-4 text-sm">扫一扫，向我转账</p>
      </div>
      <button
        voRippleButton
        class="bg-primary mx-auto mt-4 block h-11 w-75 rounded-full text-white"
        (click)="draw(poster)"
      >
        <vo-loading-wrapper loadingTheme="ellipsis" [waitFor]="draw.running"
          >Make a picture</vo-loading-wrapper
        >
      </button>
      @if (picture) {
        <img class="mx-auto mt-4" alt="The poster as a picture" [src]="picture" />
        <output class="text-text m-5 block text-xs break-all">{{ found }}</output>
      }
    </common-page>
  `,
})
class PosterPage extends PageBase {
  /**
   * The text in the QR code. If the picture is sharp enough to be read, found begins with exactly
   * this text.
   */
  protected readonly payload = JSON.stringify({
    protocal: 'address',
    address: 'b7Qe9XfU2mVtR4kLp8SzWc3YhNdJa6Gx1B',
    chainName: 'Ravelin',
  });
  /**
   * Undefined until the first drawing is done, which keeps the image and the output off the page.
   */
  @PageBase.State() protected picture?: string;
  @PageBase.State() protected found = '';
  private readonly renderer = new HtmlToImage();
  private readonly qrCodes = inject(QRCodeDecoderService);

  protected readonly draw = singleFlight(async (poster: HTMLElement) => {
    this.picture = await this.renderer.htmlToImage(poster);
    const image = new Image();
    image.src = this.picture;
    // Waits until the picture is ready. Before that, its width and height may still be 0, and the
    // canvas below takes its size from them.
    await image.decode();
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d')!;
    canvas.drawImage(image, 0, 0);
    const pixels = canvas.getImageData(0, 0, image.width, image.height);
    const { text, resultPoints } = await this.qrCodes.decodeImageData(pixels);
    // The length is read after the decoding on purpose. A buffer that was transferred to a worker
    // leaves 0 bytes here, while a copied one still has four bytes for each pixel.
    this.found = `${text} (${resultPoints.length} points, ${pixels.data.length} bytes left)`;
  });
}

/**
 * Both Pay buttons share one pay function, so a click on either makes both loading themes run side
 * by side. The three gradient borders differ in radius, width, direction and sides.
 */
@Component({
  selector: 'sample-components',
  imports: [KIT],
  template: `
    <common-page headerTitle="Components" contentSafeArea>
      <div class="mt-4 grid gap-5">
        <div class="flex items-center gap-4">
          @for (theme of ['ellipsis', 'spinner']; track theme) {
            <button voRippleButton class="bg-primary h-12 flex-1 rounded-full text-white" (click)="pay()">
              <vo-loading-wrapper [loadingTheme]="$any(theme)" [waitFor]="pay.running"
                >Pay</vo-loading-wrapper
              >
            </button>
          }
        </div>
        <button class="flex items-center justify-between" (click)="on = !on">
          <ky-icon class="text-[28px]" [name]="on ? 'set-password' : 'lock'" />
          <span class="mr-auto ml-2">Password lock</span> <vo-toggle [checked]="on" />
        </button>
        <div class="flex gap-4">
          <vo-border-linergradient class="flex-1" [stepColors]="['#33d383', '#4469f8']" [borderWidth]="2">
            <span class="w-full py-3 text-center">Round</span>
          </vo-border-linergradient>
          <vo-border-linergradient
            class="flex-1"
            [stepColors]="['#ff896f', '#ff43aa']"
            [borderRadius]="12"
            [borderWidth]="4"
            direction="to left"
          >
            <span class="w-full py-3 text-center">Square</span>
          </vo-border-linergradient>
          <vo-border-linergradient
            class="flex-1"
            [stepColors]="['#8265f9', '#d655ff']"
            [borderPosition]="[bottom]"
            [borderRadius]="0"
            [borderWidth]="3"
          >
            <span class="w-full py-3 text-center">Below</span>
          </vo-border-linergradient>
        </div>
        <vo-stroke-text
          class="text-center text-4xl font-bold text-white"
          text="Recharge"
          strokeColor="#1829f5"
        />
        <vo-item-sliding class="border-line border-y">
          <div class="flex items-center gap-3 py-3"><ky-icon class="text-[32px]" name="head" /> Swipe me</div>
          <button options class="bg-error px-6 text-white">Delete</button>
        </vo-item-sliding>
        <div wLazy (lazyStateChange)="seen = $event" class="text-text text-sm">In view: {{ seen }}</div>
      </div>
    </common-page>
  `,
})
class ComponentsPage extends PageBase {
  /**
   * A template sees only members of its class, so the enum value needs a field.
   */
  protected readonly bottom = BorderPosition.BOTTOM;
  @PageBase.State() protected on = true;
  /**
   * Holds the last state that wLazy reported, and is empty before the first report.
   */
  @PageBase.State() protected seen = '';
  protected readonly pay = singleFlight(work);
}

/**
 * The entries are tracked by name, so taking one out of names removes just its own list item, and
 * listFadeRight has a single item to act on. The names must stay unique.
 */
@Component({
  selector: 'sample-motion',
  imports: [ListFadeOutDirective, PAGE_KIT],
  template: `
    <common-page headerTitle="Motion">
      <ul listFadeRight>
        @for (name of names; track name) {
          <li>{{ name }}</li>
        }
      </ul>
    </common-page>
  `,
})
class MotionPage extends PageBase {
  @PageBase.State() names = ['Ann', 'Ben', 'Cem', 'Dee'];
  /** A style sheet of the page, with a rule that the test changes. */
  readonly sheet = createCssStyleSheet();
  /**
   * Field initialisers run from top to bottom, so the sheet has to be declared before the rule
   * that lives in it.
   */
  readonly rule = new CssRuleHolder(this.sheet, 'sample-motion li');

  constructor() {
    super();
    // Gives the test access to names and rule. Opening the page again replaces the handle with the
    // new instance.
    Object.assign(globalThis, { motion: this });
  }
}

/**
 * No route has an empty path, so a test has to open a page by its own path.
 */
const routes: Routes = [
  { path: 'icons', component: IconsPage },
  { path: 'amounts', component: AmountsPage },
  { path: 'lists', component: ListsPage },
  { path: 'poster', component: PosterPage },
  { path: 'components', component: ComponentsPage },
  { path: 'motion', component: MotionPage },
];

@Component({ selector: 'ravelin-app', imports: [CommonPagesOutlet], template: '<common-pages-outlet />' })
class Sample {}

/**
 * Resolves once the app has started, so a caller can wait for it. The safe area styles come first,
 * as the pages are laid out with them.
 */
export function start(): Promise<unknown> {
  setupSafeAreaStyles();
  return bootstrapApplication(Sample, {
    providers: [
      provideZonelessChangeDetection(),
      provideNavigation(routes),
      { provide: AppComponentToken, useValue: Sample },
    ],
  });
}
