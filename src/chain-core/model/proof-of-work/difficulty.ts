import { encodeBinaryToHex } from '#toolkit/bytes';
import { EasyMap } from '#toolkit/collections';
import { toBigInt, toFraction, type ExactFraction, type IntegerLike } from '#toolkit/exact-numbers';
import { Injectable } from '#toolkit/module-store';
import type { ChainConfig } from '../config/chain-config';
import { jsbiHelper } from '../config/fraction-rules';
import type { Transaction } from '../transactions/transaction';

/** The unsigned transaction's bytes with one nonce, ready to be signed. */
export interface NonceCandidate {
  readonly uint8array: Uint8Array;
  readonly nonce: number;
  /** The position of the nonce in the bytes. Undefined for the first three candidates. */
  readonly offset?: number;
}

/** Compares the number in a signature's first bits with the required one. Lower numbers take more work to find. */
export interface WorkScore {
  readonly diff: bigint;
  readonly score: bigint;
  /** The highest score that is accepted. */
  readonly conditionScore: bigint;
  readonly totalScore: bigint;
  readonly done: boolean;
}

const PROGRESS_STEPS = 1_000_000;
const MAX_NONCE = 0xffff_ffff;
const MAX_SAFE_INTEGER_BI = BigInt(Number.MAX_SAFE_INTEGER);

/**
 * Computes the proof of work that a sender needs for another transaction in a block: none for the first. The work grows
 * with `count`, the number of the sender's transactions that the block already has. It falls with the sender's
 * `participation`: here, nodes pass the equity that the sender can vote with.
 */
@Injectable('tpowDiffHelper', { dependencies: ['config'] })
export class TpowDiffHelper {
  private readonly bases = new EasyMap((count: number) => {
    const { numerator, denominator } = this.growthFactorBI;
    const power = BigInt(count);
    return (numerator ** power / denominator ** power) * power;
  });
  private last?: { readonly count: number; readonly participation: bigint; readonly difficulty: bigint };

  constructor(private readonly config: ChainConfig) {
    // After a consensus change, nodes that are already running must require the same work as nodes that start now.
    config.events.on('hookGenesisBlockApply', () => {
      this.bases.clear();
      this.last = undefined;
    });
  }

  // Signatures

  async checkTransactionProfOfWork(
    signature: Uint8Array,
    count: number,
    participation: IntegerLike,
    difficulty?: bigint,
  ): Promise<boolean> {
    const score = this._calcTransactionProfOfWorkScore(signature, count, participation, difficulty);
    return !score || score.done;
  }

  /** How close the signature is to one that is accepted, from 0 to 1. */
  async calcTransactionProfOfWorkProgress(
    signature: Uint8Array,
    count: number,
    participation: IntegerLike,
    difficulty?: bigint,
  ): Promise<number> {
    const work = this._calcTransactionProfOfWorkScore(signature, count, participation, difficulty);
    if (!work || work.done) return 1;
    const { score, conditionScore, totalScore } = work;
    const steps = ((totalScore - score) * BigInt(PROGRESS_STEPS)) / (totalScore - conditionScore);
    return Number(steps) / PROGRESS_STEPS;
  }

  /** Returns false if the difficulty is below 1. */
  _calcTransactionProfOfWorkScore(
    signature: Uint8Array,
    count: number,
    participation: IntegerLike,
    diff = this.calcDiffOfTransactionProfOfWork(count, participation),
  ): WorkScore | false {
    if (diff < 1n) return false;
    const wanted = (diff * (diff + 1n) - 1n).toString(2).length;
    // Peers limit the number of bits by the number of bytes in the signature.
    const bits = Math.max(8, Math.min(wanted, signature.length));
    const totalScore = 2n ** BigInt(bits);
    const conditionScore = totalScore / diff;
    const score = this.getUintN(signature, bits);
    return { diff, score, conditionScore, totalScore, done: score <= conditionScore };
  }

  /** Returns the first bits as a number. */
  getUintN(bytes: Uint8Array, bits: number): bigint {
    const length = Math.ceil(bits / 8);
    return BigInt(`0x${encodeBinaryToHex(bytes.subarray(0, length))}`) >> BigInt(length * 8 - bits);
  }

  /**
   * Yields the unsigned transaction with every nonce in turn. Only the first three are encoded; the others are copies
   * with a new nonce.
   */
  *nonceWriter(transaction: Transaction): Generator<NonceCandidate, void, void> {
    const encode = (nonce: number) => transaction.with({ nonce }).getBytes(true, true);
    yield { uint8array: encode(0), nonce: 0 };
    const [first, second] = [encode(1), encode(2)];
    yield { uint8array: first, nonce: 1 };
    yield { uint8array: second, nonce: 2 };
    const offset = first.findIndex((byte, index) => byte !== second[index]);
    for (let nonce = 3; nonce <= MAX_NONCE; nonce++) {
      const uint8array = second.slice();
      new DataView(uint8array.buffer).setUint32(offset, nonce, true);
      yield { uint8array, nonce, offset };
    }
  }

  // Difficulty

  calcDiffOfTransactionProfOfWork(count: number, participation: IntegerLike): bigint {
    const share = toBigInt(participation);
    if (this.last?.count === count && this.last.participation === share) return this.last.difficulty;
    const base = this.calcDiffBaseBI(count);
    if (base === 0n) return 0n;
    const relief = this.accDiffBaseBI(1 / this.calcNeedOnlineTime(share));
    const difficulty = jsbiHelper.multiplyCeilFraction(base, {
      numerator: this.hardDiffThresholdBI,
      denominator: relief,
    });
    this.last = { count, participation: share, difficulty };
    return difficulty;
  }

  calcDiffBaseBI(count: number): bigint {
    return this.bases.forceGet(count);
  }

  /**
   * The sum of the bases of all counts up to `last`. If `last` has a fraction, the next base counts by this fraction.
   */
  accDiffBaseBI(last: number): bigint {
    const whole = Math.floor(last);
    let sum = jsbiHelper.multiplyCeil(this.calcDiffBaseBI(whole + 1), last - whole);
    for (let count = 0; count <= whole; count++) sum += this.calcDiffBaseBI(count);
    return sum;
  }

  /**
   * A factor that falls as the participation grows: the lower it is, the less work is needed. The second curve is for
   * very high participations.
   *
   * `Math.exp` and `Math.cbrt` can differ in the last bit between x64 and ARM. With these numbers, the difficulty is
   * still the same on both. If you change the numbers, compare both again: otherwise, the chain may split.
   */
  calcNeedOnlineTime(participation: IntegerLike): number {
    const weighted = jsbiHelper.multiplyCeilFraction(participation, this.participationRatioBI);
    const rate = Number(weighted) / 100_000_000_000;
    const usual = 0.238536212611 / (1 - 0.7936005508148 * Math.exp(-0.0847138128036 * rate));
    const share = Number(participation) / 100_000_000;
    if (share <= 1_000_000) return usual;
    const step = Math.cbrt(10);
    const steps = Math.log(share / (1_000_000 / step ** 4)) / Math.log(step);
    const start = 176 / 53;
    return Math.min(usual, 1 / ((steps - start) * (4 / (4 - start))));
  }

  calcTpowParticipationBI(count: number, value: IntegerLike): bigint {
    return BigInt(count + 1) * toBigInt(value);
  }

  /** The natural logarithm, also of numbers above `MAX_SAFE_INTEGER`, but below its square. */
  logBI(value: bigint): number {
    if (value <= MAX_SAFE_INTEGER_BI) return Math.log(Number(value));
    const quotient = value / MAX_SAFE_INTEGER_BI;
    if (quotient >= MAX_SAFE_INTEGER_BI) throw new RangeError('log bigint out range.');
    const rest = Number(value % MAX_SAFE_INTEGER_BI) / Number.MAX_SAFE_INTEGER;
    return Math.log(Number(quotient) + rest) + Math.log(Number.MAX_SAFE_INTEGER);
  }

  // Configuration

  get hardDiffThresholdBI(): bigint {
    const { averageComputingPower, forgeInterval, blockPerRound } = this.config;
    return BigInt(averageComputingPower * forgeInterval * blockPerRound) / BigInt(blockPerRound - 1);
  }

  get growthFactorBI(): ExactFraction {
    const { numerator, denominator } = this.config.transactionPowOfWorkConfig.growthFactor;
    return toFraction(numerator, denominator);
  }

  get participationRatioBI(): ExactFraction {
    const { numerator, denominator } = this.config.transactionPowOfWorkConfig.participationRatio;
    return toFraction(numerator, denominator);
  }

  get genesisAmountBI(): bigint {
    return BigInt(this.config.genesisAmount);
  }
}
