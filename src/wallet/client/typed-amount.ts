import { expandExponent } from '#toolkit/exact-numbers';

/**
 * Reads the plain decimal number at the beginning of a typed or computed amount: "12.3abc" gives "12.3". "1." stays,
 * because it may become "1.5" with the next key. Digits beyond the decimals or `maxDecimals` are cut off, never
 * rounded. "-5" gives "5" unless `allowNegative` is set.
 */
export function getValueByDecimalsRange(
  value: string | number,
  decimals: number,
  maxDecimals = 8,
  allowNegative = false,
): string {
  const text = typeof value === 'number' ? expandExponent(String(value)) : value.trim();
  const [, sign, whole, point = '', fraction = ''] = /^(-?)(?=\.?\d)(\d*)(?:(\.)(\d*))?/.exec(text) ?? [];
  if (whole === undefined) return '';
  const digits = fraction.slice(0, Math.max(0, Math.min(maxDecimals, decimals)));
  return (allowNegative ? sign : '') + whole + point + digits;
}
