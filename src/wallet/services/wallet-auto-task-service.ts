import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import {
  TRANS_STATUS,
  type ChainServiceInterface,
  type ChainTransactionRecord,
} from '#chains/chain-contract';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { LoggerService } from '#shell/framework/logger';
import { whenVisible } from '#shell/framework/pacing';
import { sleep } from '#toolkit/deferred';

/** Milliseconds between two rounds on outside chains. On internal chains, it is the time between two blocks. */
const OUTSIDE_ROUND_MS = 60_000;
const BURST = 4;
const PAUSE_MS = 500;

interface Task {
  readonly address: string;
  readonly service: ChainServiceInterface;
  readonly isInternal: boolean;
}

/**
 * Sends the transactions again that the wallet server lists as waiting, in case they got lost on their way from there
 * to the chain. The signed bytes are the same, so nothing is paid twice.
 */
@Injectable({ providedIn: 'root' })
export class WalletAutoTaskService {
  private readonly chains = inject(ChainService);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'WalletServiceError');
  private task?: Task;

  /**
   * Regularly sends the address's waiting transactions again, and no longer those of the previous address. Serves all
   * chains, despite its name.
   */
  startLarkspireChainAutoBroadcast(chain: string, address: string): void {
    const service = this.chains.chainConfig_Map.get(chain)?.service;
    if (!service || (this.task?.service === service && this.task?.address === address)) return;
    this.task = { address, service, isInternal: isInternalChain(chain) };
    void this.run(this.task);
  }

  stopLarkspireChainAutoBroadcast(): void {
    this.task = undefined;
  }

  /** Runs the rounds. The first one waits, too, because the app has other things to load at its start. */
  private async run(task: Task): Promise<void> {
    let isDone = false;
    while (this.task === task) {
      await sleep(task.isInternal ? 1000 * task.service.config.forgeInterval : OUTSIDE_ROUND_MS);
      if (this.task !== task) return;
      // The user may have paid just before the app went to the background. So one more round runs there, and further
      // ones while transactions wait.
      const isHidden = globalThis.document?.hidden;
      await this.logged(this.broadcastPending(task).then((isNoneLeft) => (isDone = isNoneLeft)));
      if (isHidden && isDone) await whenVisible();
    }
  }

  /** Sends the waiting transactions again. Returns whether there were none. */
  private async broadcastPending(task: Task): Promise<boolean> {
    const pending = await task.service.getAssetTypePendingTrans(task.address, '', 0);
    const waiting = pending.filter(
      ({ status, type }) => status === TRANS_STATUS.BROADCASTED && (task.isInternal || type === 0),
    );
    for (const [index, record] of waiting.entries()) {
      if (index > 0 && index % BURST === 0) await sleep(PAUSE_MS);
      if (this.task !== task) break;
      // When the server refuses one transaction, the others must still be sent.
      await this.logged(
        task.isInternal ? task.service.broadcast(record.transaction) : broadcastOutside(task.service, record),
      );
    }
    return waiting.length === 0;
  }

  private async logged(work: Promise<unknown>): Promise<void> {
    await work.catch((error: unknown) => this.console.warn('auto task:', error));
  }
}

function broadcastOutside(service: ChainServiceInterface, record: ChainTransactionRecord): Promise<unknown> {
  const {
    transaction,
    senderId: from,
    recipientId: to = '',
    amount = '',
    fee = '',
    assetSymbol = '',
  } = record;
  const { signTransData = transaction } = Object(transaction) as { signTransData?: unknown };
  return service.broadcast(signTransData, { from, to, amount, fee, assetSymbol });
}
