/*
 * Runs the toolkit's parts together in one small program. Resolving the broadcaster also creates
 * the fee rule, whose constructor hooks into the ledger's `apply` event. A call of `send` first
 * passes through that chain of handlers, and only if none throws do the peer tasks run in the
 * pool. All classes must share one ledger, or the handlers would miss the event.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { sleep } from './deferred';
import { QueneEventEmitter } from './emitters';
import { ExceptionCode, ExceptionGeneratorModule } from './exceptions';
import { Inject, Injectable, ModuleStroge, Resolve } from './module-store';
import { ParallelPool } from './result-streams';

const NOT_ENOUGH = new ExceptionCode('001-00014', 'Transaction fee is not enough, minFee {minFee}');

@Injectable('ledger')
class Ledger extends QueneEventEmitter<{ apply: { fee: number; steps: string[] } }> {}

@Injectable('feeRule', { dependencies: [Ledger, ExceptionGeneratorModule, 'minFee'] })
class FeeRule {
  constructor(ledger: Ledger, exceptions: ExceptionGeneratorModule, minFee: number) {
    const { ArgumentIllegalException } = exceptions.exceptionGeneratorDefiner('RULE', 'fee');
    ledger.on('apply', async ({ fee, steps }, next) => {
      steps.push('fee');
      if (fee < minFee) throw new ArgumentIllegalException(NOT_ENOUGH, { minFee });
      // Runs the handlers added later, so 'counted' lands between 'fee' and 'applied'.
      await next();
      return steps.push('applied');
    });
  }
}

/**
 * Nothing here uses the fee rule directly; it is listed because creating it registers the fee
 * check.
 */
@Injectable('broadcaster', { dependencies: [FeeRule] })
class Broadcaster {
  @Inject(Ledger) private readonly ledger!: Ledger;

  /** Each peer applies the transaction after its own delay. */
  async send(fee: number, delays: number[]): Promise<string[]> {
    const steps: string[] = [];
    await this.ledger.emit('apply', { fee, steps });
    const pool = new ParallelPool<string>(2);
    // The results come in the order in which tasks end, not in which they were added: 60, 10, 20
    // gives 10, 20, 60.
    for (const ms of delays) void pool.addTaskExecutor(() => sleep(ms, () => `peer ${ms}`));
    return [...steps, ...(await pool.doAll())];
  }
}

it('injects services, chains events, runs tasks in parallel, and raises coded errors', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true }); // fire in order, even if several are due at once
  onTestFinished(() => void vi.useRealTimers());
  const store = new ModuleStroge([['minFee', 1]]);
  // The mask's value wins over the store's, so the minimum is 100: a fee of 100 passes, 99 fails.
  const broadcaster = Resolve(Broadcaster, store.installMask(new ModuleStroge([['minFee', 100]])));
  // Must come after `Resolve`, so that the fee rule's handler is the first in the chain.
  store.get(Ledger)?.on('apply', ({ steps }) => steps.push('counted'));

  expect(await broadcaster.send(100, [60, 10, 20])).toEqual([
    'fee',
    'counted',
    'applied',
    'peer 10',
    'peer 20',
    'peer 60',
  ]);
  await expect(broadcaster.send(99, [])).rejects.toMatchObject({
    name: 'ArgumentIllegalException',
    CODE: '001-00014',
    message: 'Transaction fee is not enough, minFee 100',
    MODULE: 'RULE',
  });
});
