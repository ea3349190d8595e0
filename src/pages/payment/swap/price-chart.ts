/*
 * Turns a list of prices into an SVG curve with a filled area below it, and shows the price and
 * day of one point while a finger is down. The points are first placed in drawing units; the paths
 * and the touch marker both derive from these places, so the marker sits on the curve. The pointer
 * handlers change only the finger's position, and computed signals do the rest. Points are spread
 * evenly by index, not by time, so missing days leave no gap.
 */
import { Component, computed, inject, input, LOCALE_ID, signal } from '@angular/core';
import { clamp } from '#toolkit/clamp';
import { dayFormat } from '#ui-kit/pipes/display-texts';

export interface PricePoint {
  /** Milliseconds since 1970. */
  readonly time: number;
  /** The price in dollars. Only to be shown, never for payments. */
  readonly price: number;
}

/** The size of the drawing in its own units. It is stretched to fit its element. */
const WIDTH = 1000;
/**
 * The template repeats these numbers as literals: the viewBox is 1000 by 400, and the dashed line
 * at y 60 is the top margin, where the highest price lies. Change them together.
 */
const HEIGHT = 400;
/** The space above the highest point, and below the lowest. */
const MARGIN = { top: 60, bottom: 40 };

/** Draws a price over time. A touch shows the price of the day under the finger. */
@Component({
  selector: 'w-price-chart',
  template: `
    <svg class="size-full" viewBox="0 0 1000 400" preserveAspectRatio="none" aria-hidden="true">
      <defs>
        <linearGradient id="price-area" x2="0" y2="1">
          <stop offset="0" stop-color="var(--color-primary)" stop-opacity="0.35" />
          <stop offset="1" stop-color="var(--color-primary)" stop-opacity="0" />
        </linearGradient>
      </defs>
      <path fill="url(#price-area)" [attr.d]="drawing().area" />
      <g fill="none" stroke-width="2" vector-effect="non-scaling-stroke">
        <path
          stroke="var(--color-primary)"
          vector-effect="non-scaling-stroke"
          stroke-linejoin="round"
          [attr.d]="drawing().line"
        />
        <path
          stroke="var(--color-title)"
          stroke-opacity="0.4"
          stroke-width="1"
          stroke-dasharray="4"
          vector-effect="non-scaling-stroke"
          d="M50 60H900"
        />
      </g>
    </svg>
    @if (!touched() && highest()) {
      <b class="absolute top-0 left-[5%] text-xs">$ {{ highest() }}</b>
    }
    @if (touched(); as point) {
      <i class="bg-title/50 absolute inset-y-0 w-px" [style.left.%]="point.x"></i>
      <i
        class="bg-primary absolute -m-1.5 size-3 rounded-full border-2 border-white"
        [style.left.%]="point.x"
        [style.top.%]="point.y"
      ></i>
      <output
        class="bg-title absolute top-1 rounded-lg px-3 py-1.5 text-xs text-white"
        [class]="point.x < 50 ? 'right-1' : 'left-1'"
      >
        <b class="block text-sm">$ {{ point.price }}</b>
        {{ point.time }}
      </output>
    }
  `,
  host: {
    class: 'relative block touch-none select-none',
    role: 'img',
    '(pointerdown)': 'follow($event)',
    '(pointermove)': 'finger() !== undefined && follow($event)',
    '(pointerup)': 'finger.set(undefined)',
    '(pointercancel)': 'finger.set(undefined)',
    // Keeps a touch on the chart from also pulling the page down, which would refresh it.
    '(touchstart)': '$event.stopPropagation()',
  },
})
export class PriceChartComponent {
  /**
   * Expected in order of time, since the index alone decides how far right a point is drawn.
   */
  readonly points = input.required<readonly PricePoint[]>();

  private readonly locale = inject(LOCALE_ID);
  /** The finger's horizontal position, from 0 to 1. */
  protected readonly finger = signal<number | undefined>(undefined);

  /**
   * The place of each point in drawing units, at the same index as in points; touched relies on
   * that. With prices 1, 2 and 3, height is 300 and the y values are 360, 210 and 60, because y
   * grows downwards.
   */
  private readonly places = computed(() => {
    const points = this.points();
    const prices = points.map(({ price }) => price);
    // Without points these are Infinity and -Infinity, which does no harm as the map below then
    // has nothing to place.
    const [low, high] = [Math.min(...prices), Math.max(...prices)];
    const height = HEIGHT - MARGIN.top - MARGIN.bottom;
    // A single point goes to the middle, which avoids dividing by zero. Equal prices likewise give
    // a flat line at half height.
    return points.map(({ price }, index) => ({
      x: points.length > 1 ? (index / (points.length - 1)) * WIDTH : WIDTH / 2,
      y: MARGIN.top + (high > low ? ((high - price) / (high - low)) * height : height / 2),
    }));
  });

  /**
   * The label at the dashed line. It is undefined without points, so that the template leaves it
   * out.
   */
  protected readonly highest = computed(() => {
    const prices = this.points().map(({ price }) => price);
    return prices.length > 0 ? priceText(Math.max(...prices)) : undefined;
  });

  protected readonly drawing = computed(() => {
    const places = this.places();
    if (places.length === 0) return { line: '', area: '' };
    // A curve needs two points, so a single one becomes a level line across the full width.
    const line = places.length > 1 ? smoothLine(places) : `M0 ${places[0]!.y}H${WIDTH}`;
    // Closes the line into a shape: down to the bottom edge, back to the left edge, and up to the
    // start.
    return { line, area: `${line}V${HEIGHT}H0Z` };
  });

  /**
   * Snaps the finger to the nearest point: with 8 points, a finger at 0.5 gives 3.5, rounded to
   * index 4. The place is returned in percent because the marker is an HTML element over the
   * stretched drawing.
   */
  protected readonly touched = computed(() => {
    const finger = this.finger();
    const points = this.points();
    if (finger === undefined || points.length === 0) return undefined;
    const index = Math.round(finger * (points.length - 1));
    const [{ time, price }, { x, y }] = [points[index]!, this.places()[index]!];
    return {
      x: (x / WIDTH) * 100,
      y: (y / HEIGHT) * 100,
      price: priceText(price),
      time: dayFormat(time, undefined, this.locale),
    };
  });

  protected follow(event: PointerEvent): void {
    const target = event.currentTarget as HTMLElement;
    // With the pointer captured, moves and the release still arrive here after the finger has left
    // the chart. Otherwise, the price could stay on display.
    if (event.type === 'pointerdown') target.setPointerCapture(event.pointerId);
    const { left, width } = target.getBoundingClientRect();
    // A captured finger can be beyond the edges; without the clamp, touched would look up an index
    // that does not exist.
    this.finger.set(clamp((event.clientX - left) / width, 0, 1));
  }
}

/**
 * Whole prices get two decimals and others six: 2 becomes "2.00", and 0.5 becomes "0.500000".
 */
const priceText = (price: number): string => (Number.isInteger(price) ? price.toFixed(2) : price.toFixed(6));

/**
 * Connects all points by a curve that stays between neighbouring points. Otherwise, it would show prices that never
 * existed.
 */
function smoothLine(places: readonly { readonly x: number; readonly y: number }[]): string {
  const [first, ...rest] = places;
  let before = first!;
  const curves = rest.map((place) => {
    // Both control points lie halfway across, each at the height of its own end, so the curve
    // leaves and arrives level and cannot overshoot. From (0, 60) to (1000, 360) it is "C500 60
    // 500 360 1000 360".
    const middle = (before.x + place.x) / 2;
    const curve = `C${middle} ${before.y} ${middle} ${place.y} ${place.x} ${place.y}`;
    before = place;
    return curve;
  });
  return `M${first!.x} ${first!.y}${curves.join('')}`;
}
