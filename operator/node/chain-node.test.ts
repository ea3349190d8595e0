import { describe, expect, it } from 'vitest';
import { fundedChain } from './testing/funded-chain';

describe.each(['general', 'homeChain', 'dunmore'] as const)('a node of the %s generation', (generation) => {
  it('applies blocks and takes them back', async () => {
    const chain = await fundedChain(generation);
    const { alice, bob } = chain.accounts;
    const before = chain.node.stateHash();
    const transfer = await chain.create('alice', 'TRANSFER_ASSET', chain.coins(5n), {
      recipientId: bob.address,
    });
    await chain.apply(transfer);
    const { magic, assetType } = chain.node.config;
    const balance = async (address: string) =>
      (await chain.node.host.accountGetterHelper.getAccountInfo(address, 3))!.assets![magic][assetType]
        .assetNumber;
    expect(await balance(bob.address)).toBe(100000000000005n);
    expect(await balance(alice.address)).toBe(100000000000000n - 100005n);
    expect(chain.node.stateHash()).not.toBe(before);
    await chain.node.rollBack();
    expect(chain.node.stateHash()).toBe(before);
    expect(await balance(bob.address)).toBe(100000000000000n);
  });
});
