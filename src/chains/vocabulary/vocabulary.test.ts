import { expect, test } from 'vitest';
import type { IntegerLike } from '#toolkit/exact-numbers';
import { chainTable } from './chain-table';
import { isAuthorisationText, PaymentAuthInfoEncoder } from './device-authorisation';
import { FractionMath, parseBigIntParam } from './fraction-math';
import { isNamedTruly, namesakeOf } from './known-tokens';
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

const { compareFraction, addFraction, minusFraction, toFraction } = FractionMath;
const {
  multiplyFloorFraction: floor,
  multiplyCeilFraction: ceil,
  multiplyRoundFraction: round,
} = FractionMath;
const over = (numerator: IntegerLike, denominator: IntegerLike) => ({ numerator, denominator });

test.each<[result: unknown, expected: unknown]>([
  [['12-3', 3.7, -3.2, '9'.repeat(30)].map(parseBigIntParam), [12n, 3n, -4n, BigInt('9'.repeat(30))]],
  [
    [compareFraction(over(1, 3), over(2, 6)), compareFraction(over('1', '2'), over(1, 3))],
    [0, 1],
  ],
  [
    [addFraction(over(1, 2), over(1, 3)), minusFraction(over(1, 1), over(3, 1000))],
    [over(5n, 6n), over(997n, 1000n)],
  ],
  [
    [floor(10, over(1, 3)), ceil(10, over(1, 3)), round(10, over(1, 4)), round(10, over(6, 25))],
    [3n, 4n, 3n, 2n],
  ],
  [
    ['0.003', '-0.5', '7', '.5'].map(toFraction),
    [over('3', '1000'), over('-1', '2'), over('7', '1'), over('1', '2')],
  ],
])("the operator's other clients get %o", (result, expected) => {
  expect(result).toEqual(expected);
});

test.each([
  ['1.5', '1.5'],
  ['', 'NaN'],
  ['-', 'NaN'],
  [Infinity, 'Infinity'],
])('refuses %o as a parameter', (value, shown) => {
  expect(() => parseBigIntParam(value)).toThrow(`param ${shown} is invalid`);
});

test('no two networks share a magic, by which transactions tell them apart', () => {
  const magics = Object.values(chainTable).flatMap((row) =>
    row.family === 'internal' ? Object.values(row.networks).map(({ magic }) => magic) : [],
  );
  expect(magics.filter((magic, index) => magics.indexOf(magic) !== index)).toEqual([]);
});

test.each<[name: string, contract: string, isTrue: boolean]>([
  ['USDT', '0xdAC17F958D2ee523a2206206994597C13D831ec7', true],
  ['usdt', '0xdac17f958d2ee523a2206206994597c13d831ec7', true],
  ['USDC', '0xdac17f958d2ee523a2206206994597c13d831ec7', false],
  ['USDT.', '0xdac17f958d2ee523a2206206994597c13d831ec7', false],
  ['SHIB', '0x95aD61b0a150d79219dCF64E1E6Cc01f0B64C4cE', false], // unknown
])('an order may call a token %s, whose contract is %s: %s', (name, contract, isTrue) => {
  expect(isNamedTruly('Ethereum', contract, name)).toBe(isTrue);
});

test.each<[chain: string, name: string, namesake?: string]>([
  ['Ethereum', 'usdt', 'USDT'],
  ['Ethereum', 'ETH', 'ETH'],
  ['Ethereum', ' $U5D.T_', 'USDT'],
  ['Binance', 'L1NK', 'LINK'],
  ['Tron', 'USDT\u200b', 'USDT'],
  ['Ethereum', 'USD\u0422', 'USD\u0422'],
  ['Ethereum', '\u0415\u0422\u041d', '\u0415\u0422\u041d'], // "ETH" in Cyrillic letters
  ['Ethereum', '\ua4f4\ua4e2\ua4d3\ua4d4', '\ua4f4\ua4e2\ua4d3\ua4d4'], // "USDT" in Lisu letters
  ['Ethereum', 'LINK'], // known only on another chain
  ['Ethereum', 'stETH'],
  ['Ethereum', '🆄🆂🅳🆃', '🆄🆂🅳🆃'],
  ['Binance', 'WBNB'],
  ['Ethereum', '柴犬'],
])('on %s, an unknown token named %s could be taken for %s', (chain, name, namesake) => {
  expect(namesakeOf(chain, `0x${'5'.repeat(40)}`, name)).toBe(namesake);
});

test('names the unknown chain in its error', () => {
  expect(ChainHelper.getExternalMainAssetDecimal('BSC')).toBe(18);
  expect(() => ChainHelper.getInternalMainAssetType('SORREL')).toThrow(
    'getInternalMainAssetType error. chainName:SORREL',
  );
});

test('recognises texts that would authorise an address', () => {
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
  const honest = [
    'Log in: ETH - now',
    `ETH ${evm}`,
    'Swap:ETH-USDT',
    `Order BSC-${'4f'.repeat(16)}`,
    `Paid by ETH-0x${'ab'.repeat(32)}`,
    '',
  ];
  expect(honest.filter(isAuthorisationText)).toEqual([]);
});
