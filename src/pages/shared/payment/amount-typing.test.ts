/*
 * Checks what `rewriteAmount` makes of a changed text and where it leaves the cursor. A helper
 * lets each case be written as plain strings with "|" for the cursor. The first table types or
 * deletes inside a text, while the later ones paste a whole text, which leaves nothing behind the
 * cursor. That difference matters: only then is an exponent expanded.
 */
import { expect, test } from 'vitest';
import { rewriteAmount } from './amount-typing';

/** The text in a field with 8 decimals after a change; "|" is the cursor. */
function shown(former: string, typed: string, hasDecimalComma = false): string {
  // Only the cursor in `typed` is passed on; the one in `former` merely shows the reader where the
  // change began. The decimal comma is passed explicitly, so results do not depend on the language
  // of the machine.
  const { text, cursor } = rewriteAmount(
    former.replace('|', ''),
    typed.replace('|', ''),
    typed.indexOf('|'),
    8,
    hasDecimalComma,
  );
  return `${text.slice(0, cursor)}|${text.slice(cursor)}`;
}

// The cursor is found by counting from the end. For "1.|2.5" the later point is dropped, so "25"
// stays behind the cursor: "1.25" has 4 characters, 4 - 2 = 2, hence "1.|25". In "1e|4" a digit
// would be lost after the "e", so the former "1234" returns with one character behind the cursor.
test.each([
  ['a point at the front', '|', '.|', '0.|'],
  ['a point before a digit', '|5', '.|5', '0.|5'],
  ['a 0 after that point', '0.|5', '0.0|5', '0.0|5'],
  ['a comma, which is all that some keyboards have', '10|5', '10,|5', '10.|5'],
  ['a comma before three digits', '1|000', '1,|000', '1.|000'],
  ['an Arabic point', '10|5', '10٫|5', '10.|5'],
  ['a Chinese point', '10|5', '10。|5', '10.|5'],
  ['an Arabic digit', '1|0.5', '1٢|0.5', '12|0.5'],
  ['a point before the point', '1|.5', '1.|.5', '1.|5'],
  ['a point some digits before the point', '1|2.5', '1.|2.5', '1.|25'],
  ['a point after the point', '1.2|5', '1.2.|5', '1.2|5'],
  ['a point at the end', '1.25|', '1.25.|', '1.25|'],
  ['a letter', '1|2.5', '1e|2.5', '1|2.5'],
  ['a letter in place of two digits', '1|234', '1e|4', '123|4'],
  ['a ninth decimal', '1.|12345678', '1.9|12345678', '1.9|1234567'],
  ['a ninth decimal at the end', '1.12345678|', '1.123456789|', '1.12345678|'],
  ['the deletion of the digit before the point', '1|.5', '|.5', '0|.5'],
  ['a digit typed before that 0', '0|.5', '02|.5', '2|.5'],
  ['the deletion of the digit before zeros', '1|00.5', '|00.5', '|00.5'],
])('after %s, the cursor has the same characters before it', (_, former, typed, result) => {
  expect(shown(former, typed)).toBe(result);
});

// A comma groups digits only if the first group has one to three digits without a leading 0, and
// exactly three follow each comma. So "1,000" is a thousand, but "0,125", "1,2345" and "1000,125"
// have decimals.
test.each([
  ['1,000', '1000'],
  ['1,234,567.5', '1234567.5'],
  ['0,125', '0.125'],
  ['1,2345', '1.2345'],
  ['1000,125', '1000.125'],
  ['12,5', '12.5'],
  ['12。75', '12.75'],
  ['１，５', '1.5'],
  ['１２．７５', '12.75'],
  ['١٢٫٥', '12.5'],
  [' 1,000 USDT', '1000'],
  ['1.234.000,50', '1234000.50'],
  ['1.000', '1.000'],
  ['1\u00a0000\u202f000,5', '1000000.5'],
  ["1'000.5", '1000.5'],
  ['.5', '0.5'],
  ['5e-7', '0.0000005'],
  ['1.5E3 USDT', '1500'],
  ['5 USDT', '5'],
  ['-5', '5'],
])('a pasted "%s" is %s', (text, amount) => {
  expect(shown('4|', `${text}|`)).toBe(`${amount}|`);
});

// Reading stops while digits are still left over, so the former 42 stays. "1,000,5" is no valid
// grouping and would be cut to "1.000"; the exponent of "1e300" has more than the two digits that
// are accepted.
test.each(['1,000,5', '1.000.000', '1e300', '5 of 7', '$5'])('a pasted "%s" is refused', (text) => {
  expect(shown('42|', `${text}|`)).toBe('42|');
});

test('on devices with a decimal comma, a pasted "1,125" is 1.125', () => {
  // Only a single comma without a point after it is ambiguous, and the device's language decides
  // it. A point or a second comma shows that the commas group digits.
  const pasted = ['1,125|', '1,125.5|', '1,000,000|', '1.000,5|'].map((text) => shown('|', text, true));
  expect(pasted).toEqual(['1.125|', '1125.5|', '1000000|', '1000.5|']);
});
