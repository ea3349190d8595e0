/*
 * Times how long a node takes to judge a transfer from alice to bob, against one signature check
 * by Node's `crypto`. The first row judges by the state alone, and the second verifies the
 * transfer itself before that. The transfer is judged but never put into a block, so the chain
 * stays at the same height and the calls can repeat.
 */
import { createPublicKey, verify } from 'node:crypto';
import { hexToBytes } from '@noble/hashes/utils.js';
import { sha256 } from '@noble/hashes/sha2.js';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { forgetChecked } from '../../operator/node/native-signatures';
import { fundedChain } from '../../operator/node/testing/funded-chain';
import type { BenchRow } from './bench-row';

/** Compares the checks of a transfer, on a node in memory, with only checking its signature. */
const chains = await Promise.all((['general', 'homeChain'] as const).map(rowsOf));
export const rows: readonly BenchRow[] = chains.flat();

async function rowsOf(generation: 'general' | 'homeChain'): Promise<BenchRow[]> {
  const chain = await fundedChain(generation);
  const { node, accounts } = chain;
  const { transactionLogicVerifier, transaction: core } = node.core;
  const transfer = await chain.create('alice', 'TRANSFER_ASSET', chain.coins(1n), {
    recipientId: accounts.bob.address,
  });
  const type = core.getTransactionFactory('TRANSFER_ASSET');
  // The transfer is judged as part of the next block, the first one that could take it.
  const height = node.height + 1;
  const judge = () => transactionLogicVerifier.judge(transfer, height);

  const message = transfer.getBytes(true, true);
  const signature = hexToBytes(transfer.signature);
  // A JWK holds the raw public key as base64url in `x`. The key is imported once here, so that
  // `bare` pays only for the hash and the check.
  const x = Buffer.from(accounts.alice.keypair.publicKey).toString('base64url');
  const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
  const bare = () => verify(null, sha256(message), key, signature);
  return [
    { name: `judge a transfer by the state (${generation})`, ours: judge, bare, atMost: 1 },
    {
      name: `the same, body and signature checked before (${generation})`,
      ours: async () => {
        await type.verify(transfer as TransactionOf<'TRANSFER_ASSET'>);
        await judge();
      },
      undo: forgetChecked,
      bare,
      atMost: 2,
    },
  ];
}
