/*
 * Runs the difficulty, the signature check, the nonce writer and the formulas against fixed
 * expected numbers. The configurations are made from the genesis file with some asset fields
 * replaced. One difficulty helper is shared by several groups, so the test that changes its
 * configuration makes a helper of its own.
 */
import { describe, expect, it } from 'vitest';
import genesis from '../../../assets/genesis/caltris-W2RHN.json';
import { ChainConfig, type GenesisBlock } from '../config/chain-config';
import { Transaction } from '../transactions/transaction';
import { TpowDiffHelper } from './difficulty';
import { TpowFormulaHelper, type TpowFormulaValues } from './formula';

function configOf(changes: object): ChainConfig {
  // The objects are copied on the way down to these fields, so the imported genesis block stays as
  // it is for the other tests. A nested object in the changes replaces the original one as a
  // whole.
  const genesisAsset = { ...genesis.asset.genesisAsset, ...changes };
  return new ChainConfig({ ...genesis, asset: { genesisAsset } } as unknown as GenesisBlock, '', 'general');
}

const fast = new TpowDiffHelper(configOf({ forgeInterval: 15, blockPerRound: 50 }));

describe('the difficulty', () => {
  it('grows with the transactions in the block and falls with participation', () => {
    expect([...Array(9).keys()].map((count) => fast.calcDiffBaseBI(count))).toEqual(
      [0, 1, 4, 6, 16, 25, 48, 77, 128].map(BigInt),
    );
    expect(fast.hardDiffThresholdBI).toBe(1913n);
    const difficulties = [0, 1, 2].map((count) => fast.calcDiffOfTransactionProfOfWork(count, '0'));
    // Without participation, the difficulty is the base value times the threshold: 1 x 1913, then
    // 4 x 1913 = 7652.
    expect(difficulties).toEqual([0n, 1913n, 7652n]);
    expect(new TpowDiffHelper(configOf({})).calcDiffOfTransactionProfOfWork(1, 0n)).toBe(8142n);
    expect(fast.calcNeedOnlineTime(0)).toBeCloseTo(1.1557, 4);

    // 4 x 1913 / (1 + 4 + 6 + 16 + a fifth of 25, rounded up)
    expect(fast.calcDiffOfTransactionProfOfWork(2, '100000000000000')).toBe(240n);
    // The divisor is now far larger than 7652, and rounding up keeps the result at 1.
    expect(fast.calcDiffOfTransactionProfOfWork(2, '100000000000000000')).toBe(1n);
  });

  it('follows a consensus change at once', () => {
    const config = configOf({});
    const helper = new TpowDiffHelper(config);
    expect(helper.calcDiffOfTransactionProfOfWork(3, 0n)).toBe(6n * 8142n);
    const growthFactor = { numerator: '3', denominator: '1' };
    config.setHookGenesisBlock(2, {
      asset: { genesisAsset: { transactionPowOfWorkConfig: { growthFactor } } },
    });
    // The helper existed before the change, so a value kept from the old configuration would show
    // here: the factor goes from 6 to 81 / 3 = 27.
    expect(helper.calcDiffOfTransactionProfOfWork(3, 0n)).toBe((81n / 3n) * 8142n);
  });
});

describe('a signature', () => {
  /** A signature that has the value in its first bits. */
  const signature = (value: bigint, bits: number) => {
    const bytes = new Uint8Array(64);
    // DataView writes big-endian by default, so the shift puts the value at the very start: 2 in 8
    // bits makes the first byte 0x02.
    new DataView(bytes.buffer).setBigUint64(0, value << BigInt(64 - bits));
    return bytes;
  };
  const check = (value: bigint, bits: number, difficulty: bigint) =>
    fast.checkTransactionProfOfWork(signature(value, bits), 1, 0n, difficulty);

  // The last number is 2 ** bits divided by the difficulty, rounded down: 2 ** 22 / 1913 gives
  // 2192. One more must fail.
  it.each([
    [1913n, 22, 2192n],
    [2n, 8, 128n],
    [2n ** 33n, 64, 2n ** 31n],
  ])('for difficulty %d has, in its first %d bits, at most %d', async (difficulty, bits, most) => {
    expect(await check(most, bits, difficulty)).toBe(true);
    expect(await check(most + 1n, bits, difficulty)).toBe(false);
  });

  it('is always accepted if no work is required', async () => {
    expect(await check(255n, 8, 1n)).toBe(true);
    expect(await fast.checkTransactionProfOfWork(signature(255n, 8), 0, 0n)).toBe(true);
  });

  it('shows more progress the nearer it comes', async () => {
    const progress = (value: bigint) =>
      fast.calcTransactionProfOfWorkProgress(signature(value, 8), 1, 0n, 2n);
    // The limit is 128 of 256, and the progress is the distance from 256 divided by it: 1 / 128,
    // 64 / 128 and 128 / 128.
    expect([await progress(255n), await progress(192n), await progress(128n)]).toEqual([0.007812, 0.5, 1]);
  });

  it('is read bit by bit', () => {
    // Twelve bits reach into the second byte: 0xff0 is 4080. The first three bits of 0xa0 are 101,
    // which is 5.
    expect(fast.getUintN(Uint8Array.of(0xff, 0), 12)).toBe(4080n);
    expect(fast.getUintN(Uint8Array.of(0xa0), 3)).toBe(5n);
  });
});

it('writes the transaction with every nonce, as it is signed', () => {
  const transaction = new Transaction({
    version: 1,
    type: 'T-T-AST-01',
    fee: '1',
    nonce: 77,
    signature: 'ab',
  });
  const signed = (nonce: number) => transaction.with({ nonce }).getBytes(true, true);
  let expected = 0;
  // The writer counts from 0, whatever nonce the transaction has, here 77.
  for (const { uint8array, nonce, offset } of fast.nonceWriter(transaction)) {
    expect(nonce).toBe(expected++);
    expect(uint8array).toEqual(signed(nonce));
    // From nonce 3 on, the offset must point at the nonce as four little-endian bytes: 300 is 44,
    // 1, 0, 0.
    if (nonce > 2)
      expect(uint8array.slice(offset, offset! + 4)).toEqual(Uint8Array.of(nonce, nonce >> 8, 0, 0));
    if (nonce === 300) break;
  }
  expect(expected).toBe(301);
});

describe('a formula', () => {
  const formulaOf = (tpowDiffFormula: string) => new TpowFormulaHelper(configOf({ tpowDiffFormula }));

  it.each([
    ['accountParticipation * 2 + blockHeight', true],
    ['( accountParticipation + 1 ) * 2', true],
    ['(accountParticipation + 1) ** (2 - 1)', true],
    ['1 2 3', true],
    ['', false],
    ['1 2', false],
    ['+ 1 2', false],
    ['1 + 2 + ', false],
    ['( + 1 2 )', false],
    ['( 1 2 + )', false],
    ['( 1 + 2', false],
    ['1 + x', false],
    ['1 + toString', false],
  ])('"%s" is valid: %s', (formula, isValid) => {
    expect(formulaOf(formula).isValidTpowDiffFormula()).toBe(isValid);
  });

  it.each([
    ['2 + 3 * 4', 14],
    ['( 2 + 3 ) * 4', 20],
    ['7 / 2', 3],
    ['7 / 0', 7],
    ['7 % 0', 0],
    ['2 ** 3 ** 2', 64],
    ['10 - 2 - 3', 5],
    ['((accountParticipation + 1) * 2) - blockHeight', 15],
  ])('%s = %d', (formula, value) => {
    const params = { accountParticipation: '9', blockHeight: 5 } as TpowFormulaValues;
    expect(formulaOf(formula).calcDiffOfTransactionProfOfWork(params)).toBe(BigInt(value));
  });

  // The operands are taken before the operator is looked up, so "( 1 2" needs its two values to
  // get as far as the refusal of the bracket.
  it.each([
    ['1 + blockHeight', 'blockHeight in params is required'],
    ['1 +', 'prevItem in dataStack is required'],
    ['+', 'nextIntem in dataStack is required'],
    ['1 )', 'operator in operatorStack is required'],
    ['( 1 2', 'operator ( in tpowDiffFormula is invalid'],
  ])('%s: %s', (formula, message) => {
    expect(() => formulaOf(formula).calcDiffOfTransactionProfOfWork({})).toThrow(message);
  });
});
