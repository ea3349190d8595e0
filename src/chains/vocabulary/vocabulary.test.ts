import { expect, test } from 'vitest';
import { chainTable } from './chain-table';
import { isAuthorisationText, PaymentAuthInfoEncoder } from './device-authorisation';
import { ChainHelper } from './payment-types';
import { ValueValidator } from './value-validators';

test.each<[rule: (value: unknown) => boolean, valid: unknown[], invalid: unknown[]]>([
  [ValueValidator.isFloatNumber, ['0', '5.', '0.5'], ['1.123456789', '00.5', '12.5x', '-1', '.5', 5]],
  [ValueValidator.isValidFeeRatio, ['0', '0.003'], ['1', '1.5', '', null]],
  [ValueValidator.isValidSlippageTolerance, ['1.0'], ['1.00000001']],
  [ValueValidator.isValidPrice, ['0.00000001'], ['0', '0.0']],
  [ValueValidator.isPositiveInteger, [3], ['3', 0, 1.5]],
  [ValueValidator.isValidAssetType, ['ABC'], ['AB', 'ABc', 'ABCDEFGHIJK']],
  [ValueValidator.isContainEmoji, ['a😀', '☀'], ['', 'é', '漢']],
  [ValueValidator.isEmptyObject, [{}], [[], { a: 1 }, null, 'a']],
])('%o tells valid values from others', (rule, valid, invalid) => {
  expect(valid.filter((value) => !rule(value))).toEqual([]);
  expect(invalid.filter((value) => rule(value))).toEqual([]);
});

test('no two networks share a magic, by which transactions tell them apart', () => {
  const magics = Object.values(chainTable).flatMap((row) =>
    row.family === 'internal' ? Object.values(row.networks).map(({ magic }) => magic) : [],
  );
  expect(magics.filter((magic, index) => magics.indexOf(magic) !== index)).toEqual([]);
});

test('an operator without a main asset of its own is refused by name', () => {
  expect(ChainHelper.getExternalMainAssetDecimal('BSC')).toBe(18);
  expect(() => ChainHelper.getInternalMainAssetType('SORREL')).toThrow(
    'getInternalMainAssetType error. chainName:SORREL',
  );
});

test('what authorises an address is known by its form', () => {
  const address = { chainId: 'LSK', address: 'bA' };
  expect(PaymentAuthInfoEncoder('D', { ...address, publicKey: '' })).toBe('D:LSK-bA');
  expect(PaymentAuthInfoEncoder('D', { ...address, publicKey: 'P' })).toBe('D:LSK-bA-P');
  expect(['D:LSK-bA', 'a device:\n x:ETH-0xAb', ':TRON-41ab-P'].every(isAuthorisationText)).toBe(true);
  expect(['Log in: ETH - now', 'ETH-0xAb', 'D:LTC-L1', ''].some(isAuthorisationText)).toBe(false);
});
