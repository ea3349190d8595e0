/*
 * Tests that Faucet.welcome remembers a success but not a failure.
 */
import { expect, test, vi } from 'vitest';
import type { OperatorChain } from './chains/chain';
import { Faucet } from './faucet';

test('gives a new address its coins once, also if the chain fails at first', async () => {
  const send = vi.fn().mockRejectedValueOnce(new Error('no block'));
  const ledger = { holdings: () => [] };
  // The holdings stay empty, so only the faucet's own memory can stop a third gift.
  const chain = { name: 'X', addressOf: (text: string) => text, coins: [{}], ledger, send };
  const faucet = new Faucet([chain as unknown as OperatorChain]);
  await expect(faucet.welcome('a')).rejects.toThrow('no block');
  await faucet.welcome('a');
  await faucet.welcome('a');
  // One failed call and one that succeeded.
  expect(send).toHaveBeenCalledTimes(2);
});
