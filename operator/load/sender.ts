/*
 * Does the work of one sender process, driven by two messages from its parent. The first brings
 * the task: ten accounts are made, all transfers are signed, and "ready" goes back. The second
 * starts the sending, where each transfer waits for its own due time and not for earlier answers,
 * so that slow answers do not slow the schedule. All results return in one message, and then the
 * process disconnects.
 */
import { Agent, request } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { askAt, internalAccount } from '../testing/test-client';
import { useNativeSignatures } from '../node/native-signatures';

/** The task of one process of the load test. */
export interface LoadTask {
  readonly port: number;
  readonly name: string;
  readonly count: number;
  /** Transfers per second. */
  readonly rate: number;
}

export interface Sent {
  readonly signature: string;
  readonly sender: string;
  readonly recipient: string;
  readonly amount: string;
  readonly fee: string;
  /** The milliseconds until the answer. Missing if no answer came. */
  readonly milliseconds?: number;
  /**
   * Also missing if no answer came, so `milliseconds` must tell an accepted transfer from an
   * unanswered one.
   */
  readonly refusal?: string;
}

const ACCOUNTS = 10;
const PATH = '/wallet/ravelin';
useNativeSignatures();

process.once('message', async ({ port, name, count, rate }: LoadTask) => {
  const ask = askAt(port);
  const accounts = await Promise.all(
    Array.from({ length: ACCOUNTS }, (_, i) => internalAccount(CHAIN_NAME.Ravelin, `${name} ${i}`)),
  );
  for (const { address } of accounts) await ask(`${PATH}/address/balance`, { address, assetType: 'RVLN' });
  const { result: last } = await ask<{ height: number }>(`${PATH}/lastblock`);
  // All transfers share this range of heights: after block 40 it goes from 40 to 1040.
  const heights = { applyBlockHeight: last.height, effectiveBlockHeight: last.height + 1000 };

  // Signs all transfers before it sends the first. Amounts differ, because equal transfers of the same second would be
  // one transaction.
  const transfers: (Sent & { readonly body: string })[] = [];
  for (let n = 0; n < count; n++) {
    // The accounts pay in a ring: account 0 pays account 1, and account 9 pays account 0.
    const { address: recipient } = accounts[(n + 1) % ACCOUNTS];
    const amount = String(n + 1);
    const transaction = await accounts[n % ACCOUNTS].transfer(recipient, amount, heights);
    const { signature, senderId: sender, fee } = transaction;
    transfers.push({ body: JSON.stringify(transaction), signature, sender, recipient, amount, fee });
  }
  process.send!('ready');

  process.once('message', async () => {
    const agent = new Agent({ keepAlive: true, maxSockets: 256 });
    const send = (body: string) =>
      new Promise<{ success: boolean; error?: { message: string } }>((resolve, reject) => {
        const path = `/operator${PATH}/transactions/broadcast`;
        const asked = request({ port, path, agent, method: 'POST' }, async (response) => {
          // The promise does not see errors thrown in this async callback. Without the catch, an
          // answer cut off midway would leave `send` waiting forever.
          try {
            let answer = '';
            for await (const chunk of response) answer += chunk;
            resolve(JSON.parse(answer));
          } catch (error) {
            reject(error as Error);
          }
        });
        asked.on('error', reject).end(body);
      });
    const started = performance.now();
    const sent = transfers.map(async ({ body, ...transfer }, n): Promise<Sent> => {
      // At 500 transfers per second, transfer 250 is due after 500 ms.
      const due = (n * 1000) / rate;
      await sleep(due);
      try {
        const { success, error } = await send(body);
        // Measured from the due time, so a late timer or the wait for one of the 256 sockets
        // counts as well.
        const milliseconds = performance.now() - started - due;
        return { ...transfer, milliseconds, refusal: success ? undefined : error?.message };
      } catch {
        // No answer does not mean that the transfer failed: it may still reach a block.
        return transfer;
      }
    });
    // Disconnects only in the callback, after the results have been sent.
    process.send!(await Promise.all(sent), () => process.disconnect());
  });
});
