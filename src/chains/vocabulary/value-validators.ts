import { compareFractions, parseDecimal, type ExactFraction } from '#toolkit/exact-numbers';

/** Checks for values that users type or servers send. Each check takes values of any type. */
export const ValueValidator = {
  isString: (value: unknown): value is string => typeof value === 'string',
  isArray: (value: unknown): value is unknown[] => Array.isArray(value),
  isBoolean: (value: unknown): value is boolean => typeof value === 'boolean',
  /** An object, but no array, date, map or the like. */
  isObject: (value: unknown): value is Record<string, unknown> =>
    Object.prototype.toString.call(value) === '[object Object]',
  isEmptyObject: (value: unknown): boolean =>
    ValueValidator.isObject(value) && Object.keys(value).length === 0,

  isPositiveInteger: (value: unknown): boolean => Number.isInteger(value) && (value as number) > 0,
  /** A text with a whole number that is not negative, without leading zeros. */
  isStringNumber: (value: unknown): value is string => matches(value, /^(0|[1-9]\d*)$/),
  /** A text with a decimal number that is not negative. "1." is valid, too. */
  isFloatNumber: (value: unknown, maxDecimals = 8): value is string =>
    matches(value, /^(0|[1-9]\d*)(\.\d*)?$/) && (value.split('.')[1] ?? '').length <= maxDecimals,
  isValidFeeRatio: (value: unknown): boolean => isDecimal(value, (ratio) => compareFractions(ratio, ONE) < 0),
  isValidIncreasedLiquidityRatio: (value: unknown): boolean => ValueValidator.isValidFeeRatio(value),
  isValidSlippageTolerance: (value: unknown): boolean =>
    isDecimal(value, (ratio) => compareFractions(ratio, ONE) <= 0),
  isValidPrice: (value: unknown, maxDecimals = 8): boolean =>
    isDecimal(value, ({ numerator }) => numerator > 0n, maxDecimals),

  isContainEmoji: (value: unknown): boolean =>
    matches(value, /[\u{1F300}-\u{1F64F}\u{1F680}-\u{1F6FF}\u{2600}-\u{27BF}]/u),
  isValidAssetType: (value: unknown): boolean => matches(value, /^[A-Z]{3,10}$/),
};

const ONE: ExactFraction = { numerator: 1n, denominator: 1n };

function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}

function isDecimal(value: unknown, rule: (number: ExactFraction) => boolean, maxDecimals = 8): boolean {
  return ValueValidator.isFloatNumber(value, maxDecimals) && rule(parseDecimal(value));
}
