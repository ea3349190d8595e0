import { expandExponent } from '#toolkit/exact-numbers';
import type { Rewrite } from '#ui-kit/forms/rewrite';
import { getValueByDecimalsRange } from '#wallet/client/typed-amount';

/**
 * What an amount's field holds once somebody has typed or pasted something. A text that would lose digits, such as
 * "1.000.000", changes nothing.
 */
export function rewriteAmount(
  former: string,
  typed: string,
  cursor: number,
  decimals: number,
  hasDecimalComma = writesCommas,
): ReturnType<Rewrite> {
  const signs = latinSigns(typed);
  // A comma right before the cursor comes from a key.
  const head = signs.slice(0, cursor).replace(/,$/, '.');
  const rest = signs.slice(cursor);
  // A new point takes the place of a later one: left out, it would make 17.5 of "1.5" with ".7" typed behind the 1.
  const tail = head.endsWith('.') ? rest.replace('.', '') : rest;
  const read = readAmount(head, tail, hasDecimalComma);
  const [amount, behind] = read === undefined ? [former, rest] : [read, tail];
  const text = getValueByDecimalsRange(amount, decimals);
  return { text, cursor: Math.min(amount.length - behind.length, text.length) };
}

/** What the app itself fills in, or takes from a scanned code. */
export const cleanAmount = (text: string, decimals: number) =>
  rewriteAmount('', text, text.length, decimals).text;

/** Chinese and Arabic keyboards have digits and points of their own, and many phones a comma and no point. */
const latinSigns = (text: string) =>
  text
    .replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) % 16)) // each row of digits begins at a sixteenth
    .replace(/[。．٫]/g, '.')
    .replace(/[，،]/g, ',');

/**
 * The number before and behind the cursor. Digits in groups can only be pasted: "1.000,00" and "1 000" are a thousand, and
 * so is "1,000", unless the device writes one so.
 */
function readAmount(head: string, tail: string, hasDecimalComma: boolean): string | undefined {
  const text = (head + tail).trim().replace(/(\d)[\s'’٬](?=\d{3}(?!\d))/g, '$1');
  const isOneComma = /^\d+,\d+(?!\d|[.,]\d)/.test(text);
  const group = hasDecimalComma && isOneComma ? undefined : GROUPED.exec(text)?.groups;
  const plain = (group ? text.replaceAll(group['comma'] ? ',' : '.', '') : text).replaceAll(',', '.');
  // An "e" that slipped in between two digits is none of a number's.
  const written = tail ? plain : plain.replace(/^\d*\.?\d+e[+-]?\d\d?(?!\d)/i, expandExponent);

  const [read, amount] = /^-?(\d*\.?\d*)/.exec(written)!;
  if (/\d/.test(written.slice(read.length))) return undefined;
  if (amount.startsWith('.')) return `0${amount}`;
  // Who deletes the 1 of "1.5" is shown "0.5". The next digit takes the place of that 0.
  return head.length === 2 && /^0\d\./.test(amount) ? amount.slice(1) : amount;
}

/** Whether other apps on the device write numbers so. */
const writesCommas = new Intl.NumberFormat().format(0.5).includes(',');

/** "1,000" and "1,000.5"; with points only where a comma follows, since "1.000" is one. */
const GROUPED = /^[1-9]\d{0,2}(?:(?<comma>,)\d{3}(?:,\d{3})*(?!\d|,\d)|(?:\.\d{3})+,\d)/;
