import { expandExponent } from '#toolkit/exact-numbers';
import type { Rewrite } from '#ui-kit/forms/rewrite';
import { getValueByDecimalsRange } from '#wallet/client/typed-amount';

/**
 * Returns text and cursor of an amount's field after the user has typed or pasted something. Surplus decimals are cut
 * off. A text that would lose other digits, such as "1.000.000", changes nothing.
 */
export function rewriteAmount(
  former: string,
  typed: string,
  cursor: number,
  decimals: number,
  hasDecimalComma = writesCommas,
): ReturnType<Rewrite> {
  const signs = latinSigns(typed);
  // A comma right before the cursor counts as a typed decimal point: many phones offer no point.
  const head = signs.slice(0, cursor).replace(/,$/, '.');
  const rest = signs.slice(cursor);
  // A typed point replaces a later one. Otherwise, ".7" typed after the 1 of "1.5" would give 17.5.
  const tail = head.endsWith('.') ? rest.replace('.', '') : rest;
  const read = readAmount(head, tail, hasDecimalComma);
  const [amount, behind] = read === undefined ? [former, rest] : [read, tail];
  const text = getValueByDecimalsRange(amount, decimals);
  return { text, cursor: Math.min(amount.length - behind.length, text.length) };
}

/** Cleans a whole amount, such as one that was filled in or scanned. */
export const cleanAmount = (text: string, decimals: number) =>
  rewriteAmount('', text, text.length, decimals).text;

/** Chinese and Arabic keyboards have their own digits, points and commas. */
const latinSigns = (text: string) =>
  text
    .replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) % 16)) // the code of each 0 is a multiple of 16
    .replace(/[。．٫]/g, '.')
    .replace(/[，،]/g, ',');

/**
 * Reads the number around the cursor; returns undefined if digits would be lost. Pasted text may have groups of digits:
 * "1.000,00" and "1 000" are a thousand. So is "1,000", except on devices with a decimal comma, where it is one.
 */
function readAmount(head: string, tail: string, hasDecimalComma: boolean): string | undefined {
  const text = (head + tail).trim().replace(/(\d)[\s'’٬](?=\d{3}(?!\d))/g, '$1');
  const isOneComma = /^\d+,\d+(?!\d|[.,]\d)/.test(text);
  const group = hasDecimalComma && isOneComma ? undefined : GROUPED.exec(text)?.groups;
  const plain = (group ? text.replaceAll(group['comma'] ? ',' : '.', '') : text).replaceAll(',', '.');
  // An "e" typed between digits is a slip, not an exponent.
  const written = tail ? plain : plain.replace(/^\d*\.?\d+e[+-]?\d\d?(?!\d)/i, expandExponent);

  const [read, amount] = /^-?(\d*\.?\d*)/.exec(written)!;
  if (/\d/.test(written.slice(read.length))) return undefined;
  if (amount.startsWith('.')) return `0${amount}`;
  // If the user deletes the 1 of "1.5", the field shows "0.5". The next typed digit replaces that 0.
  return head.length === 2 && /^0\d\./.test(amount) ? amount.slice(1) : amount;
}

/** Whether the device's language has a decimal comma. */
const writesCommas = new Intl.NumberFormat().format(0.5).includes(',');

/**
 * Matches grouped digits: "1,000" and "1,000.5". Points only count as groups before a comma ("1.000,5"): "1.000" is
 * one.
 */
const GROUPED = /^[1-9]\d{0,2}(?:(?<comma>,)\d{3}(?:,\d{3})*(?!\d|,\d)|(?:\.\d{3})+,\d)/;
