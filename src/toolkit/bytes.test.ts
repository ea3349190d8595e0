import { expect, it } from 'vitest';
import { decodeHexToBinary, encodeBinaryToHex, encodeStringToUTF8 } from './bytes';

it.each([
  ['', ''],
  ['aé', '61c3a9'],
  ['\u20ac', 'e282ac'],
  ['\u{1f600}', 'f09f9880'],
  ['\ud800', 'eda080'],
  ['a\u{1f600}\udc00€', '61f09f9880edb080e282ac'],
])('writes %j as the UTF-8 bytes %s', (text, hex) => {
  expect(encodeBinaryToHex(encodeStringToUTF8(text))).toBe(hex);
});

it('writes lower-case hex, or the very text that the array was decoded from', () => {
  expect(encodeBinaryToHex(Uint8Array.of(0x00, 0xab, 0xff))).toBe('00abff');
  expect([encodeBinaryToHex(new Uint8Array(0)), encodeBinaryToHex(undefined)]).toEqual(['', '']);
  const bytes = decodeHexToBinary('ABCD');
  expect(bytes).toEqual(Uint8Array.of(0xab, 0xcd));
  expect([encodeBinaryToHex(bytes), encodeBinaryToHex(bytes.slice())]).toEqual(['ABCD', 'abcd']);
  expect(decodeHexToBinary('abc')).toEqual(Uint8Array.of(0xab));
  expect(decodeHexToBinary('0123456789abcdefABCDEF')).toEqual(
    Uint8Array.of(0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef, 0xab, 0xcd, 0xef),
  );
});
