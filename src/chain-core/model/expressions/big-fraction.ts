import { toBigInt, toPrecisionText, type IntegerLike, type Rounding } from '#toolkit/exact-numbers';

export enum FractionRoundingMode {
  FLOOR,
  CEIL,
  ROUND,
}

const roundings: readonly Rounding[] = ['floor', 'ceil', 'round'];

/** An exact fraction. With the denominator 0, it is infinite or no number. */
export class BigFraction {
  constructor(
    readonly numerator: bigint,
    readonly denominator: bigint,
  ) {
    if (denominator < 0n) throw new RangeError('invalid denominator: should not be negative number.');
  }

  /** @param denominator is ignored if the value has decimals. */
  static from(value: IntegerLike, denominator: IntegerLike = 1n): BigFraction {
    const text = String(value).trim();
    const point = text.lastIndexOf('.');
    const digits = point < 0 ? text : text.slice(0, point) + text.slice(point + 1);
    const numerator = toBigInt(digits || 0);
    const divisor = point < 0 ? toBigInt(denominator) : 10n ** BigInt(text.length - point - 1);
    return divisor < 0n ? new BigFraction(-numerator, -divisor) : new BigFraction(numerator, divisor);
  }

  isFinite(): boolean {
    return this.denominator !== 0n;
  }

  isInfinity(): boolean {
    return !this.isFinite() && this.numerator !== 0n;
  }

  isNaN(): boolean {
    return !this.isFinite() && this.numerator === 0n;
  }

  isNeg(): boolean {
    return this.numerator < 0n;
  }

  toString(): string {
    return this.toPrecision(8);
  }

  /** Writes at most `digits` decimals. Only the first digit that is cut off decides the rounding. */
  toPrecision(digits: number, rounding = FractionRoundingMode.ROUND): string {
    if (this.isNaN()) return 'NaN';
    if (this.isInfinity()) return this.isNeg() ? '-Infinity' : 'Infinity';
    if (this.denominator === 1n) return String(this.numerator);
    if (digits < 0) throw new Error('invalid digits');
    return toPrecisionText(this, Math.floor(digits), roundings[rounding]);
  }
}
