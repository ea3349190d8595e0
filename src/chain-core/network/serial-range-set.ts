/*
 * Cuts an ascending sequence into ranges, taking numbers from two places: the source, read lazily
 * with one number of lookahead, and the set of recycled numbers. Recycled numbers go first, and a
 * range runs on into the source only once none of them is left. Handing out a range consumes its
 * numbers, so a caller whose request fails has to give them back.
 */
import { moduleExceptions } from '#chain-core/model/errors/refusals';

const { log } = moduleExceptions('CHANNEL', 'SerialRangeSet');

/** Consecutive numbers. */
export interface SerialRange {
  readonly start: number;
  readonly length: number;
}

/**
 * Divides ascending numbers into ranges of consecutive ones. Numbers whose request failed can be recycled, and come
 * first.
 */
export class SerialRangeSet {
  private readonly source: Iterator<number>;
  private readonly recycled = new Set<number>();
  private next?: number;
  private _end = Infinity;
  /**
   * The last number read from the source or given to `setEnd`, whichever came later. It becomes
   * `_end` once the source is exhausted.
   */
  private _maybeEnd = -Infinity;

  constructor(numbers: Iterable<number>) {
    this.source = numbers[Symbol.iterator]();
  }

  setEnd(end: number): void {
    this._end = this._maybeEnd = end;
  }

  getSerialRangeSet(max = Infinity): SerialRange | undefined {
    const start = this.lowestRecycled() ?? this.peek();
    if (start === undefined) return undefined;
    let length = 0;
    while (length < max) {
      const wanted = start + length;
      // With 3, 4 and 7 recycled and 8 next in the source, the first range is 3 to 4, because 7
      // still waits and 5 isn't recycled. The second starts at 7 and goes on with 8 from the
      // source.
      if (this.recycled.delete(wanted)) length++;
      else if (this.recycled.size === 0 && this.peek() === wanted) {
        this.next = undefined;
        length++;
      } else break;
    }
    return { start, length };
  }

  getRangeSet(max = Infinity): SerialRange[] {
    const ranges: SerialRange[] = [];
    for (let total = 0; total < max;) {
      const range = this.getSerialRangeSet(max);
      if (!range) break;
      ranges.push(range);
      total += range.length;
    }
    return ranges;
  }

  recycle(number: number): void {
    const next = this.peek();
    if (!Number.isInteger(number)) log('num:%o is not an integer', number);
    else if (next !== undefined && number > next) {
      log('num:%d large then the next integer:%d', number, next);
    } else if (next === undefined && number > this._end) {
      log('num:%d large then the end:%d', number, this._end);
    } else this.recycleUnSafe(number);
  }

  recycleUnSafe(number: number): void {
    this.recycled.add(number);
  }

  recycleManyUnsafe(numbers: Iterable<number>): void {
    for (const number of numbers) this.recycleUnSafe(number);
  }

  /**
   * A set keeps the order of insertion, and numbers can come back in any order, so the whole set
   * is scanned.
   */
  private lowestRecycled(): number | undefined {
    let lowest: number | undefined;
    for (const number of this.recycled) if (lowest === undefined || number < lowest) lowest = number;
    return lowest;
  }

  /** Returns the next number of the source, without taking it. */
  private peek(): number | undefined {
    if (this.next !== undefined) return this.next;
    const { value, done } = this.source.next();
    if (done) this._end = this._maybeEnd;
    else this._maybeEnd = this.next = value;
    return this.next;
  }
}
