import { detachedSign, type Keypair } from '#chain-core/model/accounts/account-keys';
import type { TpowDiffHelper } from '#chain-core/model/proof-of-work/difficulty';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { sleep } from '#toolkit/deferred';
import type { QueneEventEmitter } from '#toolkit/emitters';

export interface TransactionPowOptions {
  /** The number of the sender's transactions in the block, as the block's verifier will count them. */
  readonly count: number;
  readonly participation: bigint | string;
  /**
   * Emits the progress of the search, and its failure, which is then not thrown. A listener of "start" or "work" can
   * end the search by returning a truthy `break`.
   */
  readonly event?: QueneEventEmitter<PowEvents>;
  /** Replaces the built-in search. */
  readonly calculator?: PowCalculator;
}

export type PowCalculator = (
  transaction: Transaction,
  options: TransactionPowOptions,
  keypair: Keypair,
  secondKeypair?: Keypair,
) => unknown;

export interface PowEvents {
  start: { diff: string; count: number; participation: bigint | string; transaction: Transaction };
  /** Emitted for every candidate, even for the accepted one. */
  work: { nonce: number; offset?: number; transaction: Transaction };
  done: { nonce: number; transaction: Transaction };
  error: { nonce: number; transaction: Transaction; reason: unknown };
}

/** Signing blocks the thread. After this long, the search pauses, so that other work can run. */
const STRETCH_MS = 10;

/**
 * Searches for the first nonce whose signature shows enough work, and signs the transaction again. If no work is
 * needed, the nonce and the first signature stay as they are.
 */
export async function searchNonce(
  tpowHelper: TpowDiffHelper,
  transaction: Transaction,
  { count, participation, event }: TransactionPowOptions,
  keypair: Keypair,
  secondKeypair?: Keypair,
): Promise<Transaction> {
  let nonce = 0;
  try {
    const answer = await search();
    if (secondKeypair) {
      const signed = transaction.getBytes(false, true);
      transaction.signSignatureBuffer = detachedSign(signed, secondKeypair.secretKey);
    }
    // Obeys the listener only after the second signature, which covers the first: if the listener ends the search, both
    // are valid.
    obey(answer);
  } catch (reason) {
    if (!event) throw reason;
    await event.emit('error', { nonce, transaction, reason });
    return transaction;
  }
  await event?.emit('done', { nonce, transaction });
  return transaction;

  /** Sets the nonce and the first signature, unless no work is needed. Returns the listener's answer to this nonce. */
  async function search(): Promise<unknown> {
    const difficulty = tpowHelper.calcDiffOfTransactionProfOfWork(count, participation);
    if (difficulty <= 1n) return undefined;
    obey(await event?.emit('start', { diff: String(difficulty), count, participation, transaction }));
    let started = Date.now();
    for (const { uint8array, ...candidate } of tpowHelper.nonceWriter(transaction)) {
      nonce = candidate.nonce;
      const signature = detachedSign(uint8array, keypair.secretKey);
      const work = [signature, count, participation, difficulty] as const;
      const isEnough = await tpowHelper.checkTransactionProfOfWork(...work);
      const answer = await event?.emit('work', { ...candidate, transaction });
      if (isEnough || isBreak(answer)) {
        transaction.nonce = nonce;
        transaction.signatureBuffer = signature;
        return answer;
      }
      if (Date.now() - started < STRETCH_MS) continue;
      await sleep(0);
      started = Date.now();
    }
    throw new Error(`No nonce up to ${nonce} reaches the difficulty ${difficulty}`);
  }
}

function isBreak(answer: unknown): boolean {
  return !!(answer as { break?: unknown } | undefined)?.break;
}

function obey(answer: unknown): void {
  if (isBreak(answer)) throw new Error('A listener ended the search');
}
