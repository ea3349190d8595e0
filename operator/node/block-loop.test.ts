import { expect, it } from 'vitest';
import { startNode } from './chain-node';
import { firstBlockOf, FundedChain } from './testing/funded-chain';

const COIN = 10n ** 8n;

it.each(['general', 'homeChain', 'dunmore'] as const)(
  'makes three rounds of mixed transactions on a %s chain, which another node comes to as well',
  async (generation) => {
    const document = await firstBlockOf(generation);
    const chain = new FundedChain(await startNode(document, generation), ['alice', 'bob', 'carol']);
    const { node, accounts, source } = chain;
    const to = (name: keyof typeof accounts) => ({ recipientId: accounts[name].address });
    const pay = (from: keyof typeof accounts, name: keyof typeof accounts, coins: bigint) =>
      chain.create(from, 'TRANSFER_ASSET', chain.coins(coins * COIN), to(name));

    await chain.forge(
      await pay('genesis', 'alice', 1000n),
      await pay('genesis', 'bob', 1000n),
      await pay('genesis', 'carol', 1000n),
    );
    const name = `alice.${node.config.chainName}`;
    await chain.forge(
      await pay('alice', 'bob', 5n),
      await chain.create('alice', 'LOCATION_NAME', { ...source, name, operationType: 0 }, to('alice')),
    );
    const blocks = [];
    while (node.height < 12) blocks.push(await chain.forge(await pay('bob', 'carol', 1n)));

    const second = await startNode(document, generation);
    for (let height = 2; height <= node.height; height++) {
      await second.replay((await node.host.blockGetterHelper.getBlockByHeight(height))!);
    }
    expect(second.stateHash()).toBe(node.stateHash());
  },
);
