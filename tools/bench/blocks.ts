/*
 * Forges, for each of two generations, a chain whose second new block holds 1000 transfers, and
 * times how fast another node replays that block. The forging node first gives 100 accounts their
 * coins and then pays between them. The measured node starts from the same first block and replays
 * only the gifts, so it waits directly below the big block, and `undo` takes it back there after
 * each call.
 */
import { detachedVerify } from '#chain-core/model/accounts/account-keys';
import { blockModels, type BlockModel } from '#chain-core/model/blocks/block-models';
import { startNode } from '../../operator/node/chain-node';
import { forgetChecked } from '../../operator/node/native-signatures';
import { firstBlockOf, FundedChain } from '../../operator/node/testing/funded-chain';
import type { BenchRow } from './bench-row';

/**
 * Has to stand above the `await` below: `rowOf` is hoisted, but it reads this constant while it
 * runs.
 */
const TRANSFERS = 1000;

/** Compares the replay of a peer's block with only checking its transactions' signatures. */
const chains = await Promise.all((['general', 'homeChain'] as const).map(rowOf));
export const rows: readonly BenchRow[] = chains;

async function rowOf(generation: 'general' | 'homeChain'): Promise<BenchRow> {
  const document = await firstBlockOf(generation);
  const people = Array.from({ length: 100 }, (_, i) => `account ${i}`);
  const chain = new FundedChain(await startNode(document, generation), people);
  const pay = (from: string, to: string, amount: bigint) =>
    chain.create(from, 'TRANSFER_ASSET', chain.coins(amount), { recipientId: chain.accounts[to].address });
  const gifts = await Promise.all(people.map((name) => pay('genesis', name, 10n ** 10n)));
  const first = await chain.forge(...gifts);
  // Transfer 0 goes from account 0 to account 1, and transfer 33 from account 33 to account 32. No
  // account pays itself, as 6i + 1 is odd and thus no multiple of 100. Transfer 100 repeats the
  // pair of transfer 0, but with the amount 101 instead of 1.
  const transfers = Array.from({ length: TRANSFERS }, (_, i) =>
    pay(people[i % 100], people[(7 * i + 1) % 100], BigInt(i + 1)),
  );
  const block = await chain.forge(...(await Promise.all(transfers)));

  const node = await startNode(document, generation);
  await node.replay(first);
  const bytes = block.getBytes();
  const Block = blockModels(generation).KM.get(node.core.blockHelper.parseTypeByHeight(block.height))!;
  return {
    name: `replay ${TRANSFERS} transfers (${generation})`,
    // Decodes on each call, so that the time includes the way from bytes to a block.
    ours: () => node.replay(Block.decode(bytes) as BlockModel),
    async undo() {
      await node.rollBack();
      node.pool.clear();
      forgetChecked();
    },
    bare() {
      forgetChecked();
      for (const { transaction } of block.transactions) {
        const { signatureBuffer, senderPublicKeyBuffer } = transaction;
        detachedVerify(transaction.getBytes(true, true), signatureBuffer, senderPublicKeyBuffer);
      }
    },
    atMost: 2,
  };
}
