import { expect, test } from 'vitest';
import { chainTable } from './chain-table';
import { isAuthorisationText, PaymentAuthInfoEncoder } from './device-authorisation';
import { isNamedTruly } from './known-tokens';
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

test.each<[name: string, contract: string, isTrue: boolean]>([
  ['USDT', '0xdAC17F958D2ee523a2206206994597C13D831ec7', true],
  ['USDC', '0xdac17f958d2ee523a2206206994597c13d831ec7', false],
  ['USDT', '0x2260FAC5E5542a773Aa44fBCfeDf7C193bc2C599', false],
  ['USD\u0422', '0x2260FAC5E5542a773Aa44fBCfeDf7C193bc2C599', false],
  ['WBTC', '0x2260FAC5E5542a773Aa44fBCfeDf7C193bc2C599', true],
])('an order may call a token %s, whose contract is %s: %s', (name, contract, isTrue) => {
  expect(isNamedTruly('Ethereum', contract, name)).toBe(isTrue);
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

  const [evm, tron, internal] = [`0x${'Ab'.repeat(20)}`, `41${'ab'.repeat(20)}`, `b${'A1'.repeat(16)}`];
  const asked = [
    `D:LSK-${internal}-00ff`,
    `a device:\n x:ETH-${evm}`,
    `Sign in to Fruit Shop. Account:ETH-${evm}-Thank you for your visit`,
    `:TRON-${tron}\nBye`,
  ];
  expect(asked.filter((text) => !isAuthorisationText(text))).toEqual([]);
  expect(['Log in: ETH - now', `ETH ${evm}`, 'Swap:ETH-USDT', ''].some(isAuthorisationText)).toBe(false);
});
