/*
 * Checks the stored genesis documents of each chain in two ways. The first test builds every block
 * anew and compares it with its document, so a change to the parameters or the builder fails until
 * the documents are written again. The second reads only the "dev" document and checks its
 * signatures, fees and payments by its own arithmetic.
 */
import { readFile } from 'node:fs/promises';
import { describe, expect, test } from 'vitest';
import { detachedVerify } from '#chain-core/model/accounts/account-keys';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { genesisBlock } from './genesis-block';

const chains = Object.keys(genesisIdentities) as InternalChain[];
const networks: ChainNetwork[] = ['pub', 'dev', 'self'];

describe.each(chains)('%s', (chain) => {
  test('the genesis documents are what write.ts makes, and match the data in the code', async () => {
    for (const network of networks) {
      const identity = genesisIdentities[chain][network];
      const document = JSON.parse(await readFile(`src${genesisDocumentPath(identity)}`, 'utf8'));
      // The round trip through JSON turns the block's models into plain data, like that read from
      // the file. The "dev" block passes only if its keys and signatures come out the same each
      // time.
      expect(document).toEqual(JSON.parse(JSON.stringify(await genesisBlock(chain, network))));
      // The public key is at the top of the document, but the other fields of the identity are in
      // `genesisAsset`. An identity without a key matches an empty one.
      const { generatorPublicKey = '', ...parameters } = identity;
      expect(document).toMatchObject({ generatorPublicKey, asset: { genesisAsset: parameters } });
    }
  });

  test('all signatures and fees of the "dev" genesis block are right, and its forgers have no money left', async () => {
    const { generation, dev } = genesisIdentities[chain];
    const document = JSON.parse(await readFile(`src${genesisDocumentPath(dev)}`, 'utf8'));
    const block = blockModels(generation).KM.get(BlockType.GENESIS)!.fromObject(document) as BlockModel;
    const generator = block.generatorPublicKeyBuffer;
    expect(detachedVerify(block.getBytes(true, true, true), block.signatureBuffer, generator)).toBe(true);

    const balances = new Map<string, bigint>();
    const move = (address: string, amount: bigint) =>
      balances.set(address, (balances.get(address) ?? 0n) + amount);
    for (const record of block.transactions) {
      const { transaction } = record;
      const { senderId, recipientId, fee, signatureBuffer, senderPublicKeyBuffer } = transaction;
      // The signature was made before the record had one, so it is checked against a copy without
      // it.
      expect(
        detachedVerify(
          record.with({ signatureBuffer: undefined }).getBytes(),
          record.signatureBuffer,
          generator,
        ),
      ).toBe(true);
      expect(detachedVerify(transaction.getBytes(true, true), signatureBuffer, senderPublicKeyBuffer)).toBe(
        true,
      );
      expect(Number(fee)).toBe(3 * transaction.getBytes().length);
      move(senderId, -BigInt(fee));
      const { transferAsset } = transaction.asset as { transferAsset?: { amount: string } };
      if (!transferAsset) continue;
      move(senderId, -BigInt(transferAsset.amount));
      move(recipientId!, BigInt(transferAsset.amount));
    }
    // A map keeps the order of insertion, and the genesis account sends the first transaction, so
    // the first balance is its own and is left out. Each other account must come to zero: 1500
    // received, less fees of 600, 450 and 450.
    const [, ...others] = balances.values();
    expect(others).toEqual(others.map(() => 0n));
  });
});
