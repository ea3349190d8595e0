/*
 * Makes blocks on test chains of three generations and checks that other nodes judge them rightly.
 * The usual path is to create signed transactions, forge them into a block, replay that block on a
 * second node and compare the state hashes of both. Dishonest blocks are changed copies with a
 * fresh signature, or come from a node whose methods are replaced for a moment; the follower must
 * refuse them and keep its state hash. The later tests look at the choice of transactions: what a
 * block leaves out, what waits in the pool, and which limits decide that. Blocks must be replayed
 * in the order of their heights, so a follower has to stand just below the block in question.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { createKeypair, detachedSign } from '#chain-core/model/accounts/account-keys';
import { CommonBlockVerify } from '#chain-core/blocks/block-checks';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { Resolve } from '#toolkit/module-store';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { startNode, type ChainNode } from './chain-node';
import { assetKey } from './chain-state';
import { firstBlockOf, FundedChain, fundedChain } from './testing/funded-chain';
import { keepBlob } from './testing/kept-blob';

/**
 * Amounts are whole numbers of the smallest unit, as bigint, so no sum is ever rounded.
 */
const COIN = 10n ** 8n;
const names = ['alice', 'bob', 'carol'] as const;
type Name = (typeof names)[number] | 'genesis';

/** A chain with three accounts that have 1000 coins each. */
class JudgedChain extends FundedChain<(typeof names)[number]> {
  /**
   * The three payments go into block 2, right after the first block. Tests that count heights rely
   * on this.
   */
  static async start(generation: GenerationName): Promise<JudgedChain> {
    const chain = new JudgedChain(await startNode(await firstBlockOf(generation), generation), names);
    await chain.forge(...(await Promise.all(names.map((name) => chain.pay('genesis', name, 1000n * COIN)))));
    return chain;
  }

  to(name: Name) {
    return { recipientId: this.accounts[name].address };
  }

  /**
   * Only creates the payment. It reaches the chain when it is forged or accepted.
   */
  pay(from: Name, to: Name, amount: bigint): Promise<Transaction> {
    return this.create(from, 'TRANSFER_ASSET', this.coins(amount), this.to(to));
  }

  /**
   * The cast hides that there may be no such block, so ask only for heights that the node has.
   */
  blockAt(height: number): BlockModel {
    return this.node.host.blockGetterHelper.getBlockByHeight(height) as BlockModel;
  }

  /** Signs a block as its forger would, whatever is in it. */
  sign(block: BlockModel): void {
    const { blockHelper } = this.node.core;
    // The key is looked up by the forger named in the block, so a changed block must still name
    // one of the chain's forgers.
    const { secretKey } = this.forgers.get(blockHelper.addressOf(block.generatorPublicKeyBuffer))!;
    // The size is calculated after all changes and set before signing, so that neither the size
    // nor the signature gives a false block away.
    block.blockSize = Resolve(CommonBlockVerify, this.node.core.moduleMap).calcBlockSize(block);
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), secretKey);
  }

  /**
   * An account that is unknown or has never held the main asset counts as zero.
   */
  async balanceOf(address: string): Promise<bigint> {
    const { host, config, height } = this.node;
    const account = await host.accountGetterHelper.getAccountInfo(address, height);
    return account?.assets?.[config.magic]?.[config.assetType]?.assetNumber ?? 0n;
  }

  /** Another node of the chain, which has replayed its blocks up to `height`. */
  async follower(height = this.node.height): Promise<ChainNode> {
    const { generation } = this.node.config;
    const node = await startNode(await firstBlockOf(generation.name), generation.name);
    // Each block builds on the state of the one before, so they are replayed one by one, from the
    // height after the first block.
    while (node.height < height) await node.replay(this.blockAt(node.height + 1));
    return node;
  }
}

const generations = ['general', 'homeChain', 'dunmore'] as const;

/** Calculates the balances of the main asset after these blocks, by adding up their transactions, fees and rewards. */
function recount(
  balances: Map<string, bigint>,
  blocks: readonly BlockModel[],
  sharesOf: (block: BlockModel, forger: string) => readonly (readonly [address: string, amount: bigint])[],
  addressOf: (publicKey: Uint8Array) => string,
): Map<string, bigint> {
  const move = (address: string, amount: bigint) =>
    balances.set(address, (balances.get(address) ?? 0n) + amount);
  // Sender and recipient move separately from the fee, which leaves the sender here and comes back
  // through `sharesOf`. Transactions without a transfer move only the fee. Carried transactions,
  // such as those in a `MULTIPLE`, are added up the same way.
  const apply = ({ senderId, recipientId, fee, asset, carried }: Transaction) => {
    const { transferAsset } = asset as { transferAsset?: { amount: string } };
    const amount = BigInt(transferAsset?.amount ?? 0);
    move(senderId, -BigInt(fee) - amount);
    if (amount) move(recipientId!, amount);
    carried.forEach(apply);
  };
  for (const block of blocks) {
    for (const { transaction } of block.transactions) apply(transaction);
    for (const [address, amount] of sharesOf(block, addressOf(block.generatorPublicKeyBuffer)))
      move(address, amount);
  }
  return balances;
}

it.each(generations)(
  'makes three rounds of mixed transactions on a %s chain, and another node gets the same state',
  async (generation) => {
    const chain = await JudgedChain.start(generation);
    const { node, source, accounts } = chain;
    const { blockHelper } = node.core;
    const people = [...Object.values(accounts).map(({ address }) => address), ...chain.forgers.keys()];
    // These balances are taken after block 2, so the recount below must begin with block 3.
    const begin = new Map<string, bigint>();
    for (const address of people) begin.set(address, await chain.balanceOf(address));

    const name = `alice.${node.config.chainName}`;
    await chain.forge(
      await chain.pay('alice', 'bob', 5n * COIN),
      await chain.create('alice', 'LOCATION_NAME', { ...source, name, operationType: 0 }, chain.to('alice')),
    );
    // Only the home chain pays holders of entities, so Alice gets one there. The other chains
    // forge an empty block instead, which keeps the heights equal.
    if (generation === 'homeChain') {
      const factory = { ...source, factoryId: 'share', entityPrealnum: '10000' };
      const entityFactory = { ...factory, entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' };
      const entity = { entityId: 'share_alice1', taxAssetPrealnum: '0', entityFactory };
      const issue = { ...source, ...entity, entityFactoryPossessor: accounts.genesis.address };
      await chain.forge(await chain.create('alice', 'ISSUE_ENTITY', issue, chain.to('alice')));
    } else await chain.forge();

    const inner = [await chain.pay('bob', 'carol', 7n), await chain.pay('bob', 'alice', 8n)];
    // Two plain payments or one transaction that carries both must lead to the same recount.
    if (generation === 'dunmore') await chain.forge(...inner);
    else await chain.forge(await chain.create('bob', 'MULTIPLE', { transactions: inner }));
    const favourite = [...chain.forgers.keys()][5];
    const equity = '5000';
    // The vote falls into block 6, within the second round of blocks 5 to 8. It therefore elects a
    // forger for blocks 9 to 12.
    if (generation !== 'homeChain')
      await chain.forge(await chain.create('alice', 'VOTE', { equity }, { recipientId: favourite }));
    // Twelve blocks are three full rounds of four.
    while (node.height < 12) await chain.forge(await chain.pay('carol', 'alice', COIN));

    const follower = await chain.follower();
    expect(follower.stateHash()).toBe(node.stateHash());

    const blocks = Array.from({ length: 12 }, (_, i) => chain.blockAt(i + 1));
    // Block 8 ends the second round and names the forgers of the third.
    const round = blocks[7].asset.roundLastAsset!;
    if (generation !== 'homeChain') {
      expect(round.nextRoundDelegates[0]).toMatchObject({ address: favourite, equity });
      // A vote counts only for its own round, and in the third round nobody has voted.
      const { nextRoundDelegates } = blocks[11].asset.roundLastAsset!;
      expect(nextRoundDelegates.map((delegate) => delegate.equity)).toEqual(['0', '0', '0', '0']);
    }
    if (generation === 'homeChain') {
      // Nobody forges in two successive rounds, and all eight have four entities.
      const present = chain.blockAt(4).asset.roundLastAsset!.nextRoundGeneratorAddressList;
      // Four forgers of the second round and four of the third give eight different addresses only
      // if the two lists share nobody.
      expect(new Set([...present, ...round.nextRoundGeneratorAddressList]).size).toBe(8);
      expect(round.nextRoundGenerators.map((forger) => forger.numberOfForgeEntities)).toEqual([4, 4, 4, 4]);
    }

    /** Splits a block's income: Alice is the only voter, and the only one with a "share" entity. */
    const sharesOf = ({ height, totalFee, reward }: BlockModel, forger: string) => {
      const [fee, minted] = [BigInt(totalFee), BigInt(reward)];
      // The favourite may have forged before, but owes his voter a share only in the round that
      // the vote was for.
      const isVoted = generation !== 'homeChain' && forger === favourite && height > 8;
      // Both shares are rounded down on their own: a fee of 8 and a reward of 8 give 4 + 4 = 8,
      // whereas 60% of the sum would give 9.
      const voted = isVoted ? (fee * 6n) / 10n + (minted * 6n) / 10n : 0n;
      // Takes the three blocks before this one. For block 8 these are 5, 6 and 7, so the fees of
      // the round's last block are not in the pool.
      const round = blocks.filter((block) => block.height < height && block.height > height - 4);
      // The holders are paid only in the last block of a round, whose height is a multiple of
      // four.
      const held = generation === 'homeChain' && height % 4 === 0 ? round : [];
      const pool = held.reduce((sum, block) => sum + BigInt(block.totalFee), 0n);
      return [
        [forger, fee + minted - voted],
        [accounts.alice.address, voted + pool],
      ] as const;
    };
    // Skips blocks 1 and 2, whose effects are already in `begin`.
    const recounted = recount(begin, blocks.slice(2), sharesOf, (key) => blockHelper.addressOf(key));
    const balances = new Map<string, bigint>();
    for (const address of people) balances.set(address, await chain.balanceOf(address));
    // The maps must have the same keys too, so income of an address outside `people` would also
    // fail here.
    expect(balances).toEqual(recounted);

    // All turns of the next round belong to strangers, and pass.
    const { nextRoundDelegates = [], nextRoundGenerators = [] } = blocks[11].asset.roundLastAsset!;
    const strangers = [...nextRoundDelegates, ...nextRoundGenerators].map(({ address }) => address);
    await node.forge(new Map([...chain.forgers].filter(([address]) => !strangers.includes(address))));
  },
);

describe.each(generations)('a block of a %s chain', (generation) => {
  it('is refused if any of its bytes is changed, and leaves the state as it was', async () => {
    const chain = await JudgedChain.start(generation);
    // Stands one block behind from here on, ready for the block that is made next.
    const follower = await chain.follower();
    const block = await chain.forge(await chain.pay('alice', 'bob', 5n), await chain.pay('bob', 'carol', 6n));
    const bytes = block.getBytes();
    const before = follower.stateHash();
    const Block = blockModels(generation).KM.get(BlockType.COMMON)!;
    const accepted: number[] = [];
    for (let at = 0; at < bytes.length; at++) {
      const changed = bytes.slice();
      // Flips one bit in each byte, and another one from byte to byte: byte 10 gets bit 2 changed.
      changed[at] ^= 1 << (at % 8);
      // Decoding and replaying may both fail, and either counts as a refusal. Only a block that
      // passes both is noted.
      try {
        await follower.replay(Block.decode(changed) as BlockModel);
        accepted.push(at);
      } catch {
        // A changed block has to be refused.
      }
    }
    expect(accepted).toEqual([]);
    expect(follower.stateHash()).toBe(before);
    // The untouched bytes must still be accepted after all these refusals, which shows that none
    // of them has blocked the height.
    await follower.replay(Block.decode(bytes) as BlockModel);
    expect(follower.stateHash()).toBe(chain.node.stateHash());
  });

  it('is refused if its forger has signed false data', async () => {
    const chain = await JudgedChain.start(generation);
    // The next block gets height 8 and ends a round, so it also carries the data about the next
    // forgers that some of the lies change.
    while (chain.node.height < 7) await chain.forge();
    const follower = await chain.follower();
    const honest = await chain.forge(await chain.pay('alice', 'bob', 5n));
    const before = follower.stateHash();
    const { delegates } = chain.node.config.generation;
    // In dunmore blocks these fields belong to the block itself, elsewhere to a section of their
    // own.
    const sectionName = generation === 'dunmore' ? undefined : 'transactionInfo';
    const list = delegates ? 'nextRoundDelegates' : 'nextRoundGenerators';
    // `assign` gets a whole new `asset`, so all the honest fields of the round are copied first
    // and only the given ones differ.
    const changeRound = (round: object) => ({
      asset: { roundLastAsset: { ...honest.asset.roundLastAsset!.toJSON(), ...round } },
    });
    const changeSection = (section: Record<string, unknown>): Record<string, unknown> => {
      if (!sectionName) return section;
      return { transactionInfo: { ...honest.transactionInfo.toJSON(), ...section } };
    };
    const { nextRoundDelegates = [], nextRoundGenerators = [] } = honest.asset.roundLastAsset!.toJSON();
    // The same forgers in reverse order: each entry is true by itself, and only the order is a
    // lie.
    const others = [...nextRoundDelegates, ...nextRoundGenerators].toReversed();
    // Each key is a part of the expected error message. It makes sure that a lie is refused for
    // its own sake and not because of some other mismatch.
    const lies: Record<string, Record<string, unknown>> = {
      'payloadHashBuffer ab': changeSection({ payloadHash: 'ab' }),
      'payloadLength 1': changeSection({ payloadLength: 1 }),
      'numberOfTransactions 2': changeSection({ numberOfTransactions: 2 }),
      'statisticInfo ': changeSection({ statisticInfo: { totalFee: '9999999' } }),
      'blockReward 9999': { reward: '9999' },
      'block.magic XXXXX': { magic: 'XXXXX' },
      'blockChain version': { version: 99 },
      'lies in the future': { timestamp: 4_000_000_000 },
      'previousBlockSignature: abab': { previousBlockSignature: 'ab'.repeat(64) },
      'should greater than lastBlock timestamp': { timestamp: chain.blockAt(7).timestamp },
      [delegates ? 'roundOfflineGeneratersHashMap in block' : '该区块的打块人校验不通过']: {
        timestamp: honest.timestamp + chain.node.config.forgeInterval,
      },
      [`${list} index 0 address`]: changeRound({ [list]: others }),
      [delegates ? 'remark hash' : 'chainOnChainHash']: changeRound({
        hash: 'ab'.repeat(32),
        chainOnChainHash: 'ab'.repeat(32),
      }),
      ...(delegates
        ? {
            'blockParticipation 7': { blockParticipation: '7' },
            'roundOfflineGeneratersHashMap size 1': { roundOfflineGeneratersHashMap: { '0': 'somebody' } },
            'maxTxCount 99': changeRound({ maxTxCount: 99 }),
          }
        : { 'assetChangeHash abab': changeRound({ assetChangeHash: 'ab'.repeat(32) }) }),
    };
    for (const [refusal, lie] of Object.entries(lies)) {
      // Works on a copy, since the honest block serves all turns of the loop. The old signature
      // and size go, because `sign` makes new ones.
      const block = honest.with({ signatureBuffer: undefined, blockSize: 0 });
      block.assign(lie);
      chain.sign(block);
      // The second argument of `expect` names the lie in the report if this fails.
      await expect(follower.replay(block), refusal).rejects.toThrow(refusal);
    }
    expect(follower.stateHash()).toBe(before);
  });

  it('is refused if its forger has made it so that newcomers could not download it', async () => {
    const chain = await JudgedChain.start(generation);
    const { node } = chain;
    const follower = await chain.follower();
    const before = follower.stateHash();
    const content = Buffer.from('ten bytes!');
    // Both nodes keep the whole content, so the refusal can't come from a blob that is not there.
    const [picture] = [await keepBlob(node, content), await keepBlob(follower, content)];
    // The link promises 5 bytes for a content of 10. A node that trusts the link would stop or
    // fail in its download.
    const remark = { picture: picture.replace('size=10', 'size=5') };
    const payment = await chain.create('alice', 'TRANSFER_ASSET', chain.coins(5n), {
      ...chain.to('bob'),
      remark,
    });
    const loop = node['loop'];
    // Takes the real methods before they are replaced, because two of the lies call them and only
    // change something around them.
    const { emitterFor, assetOf } = loop as unknown as Record<string, (...args: unknown[]) => object>;
    // A number of 2000 digits makes the data that is recorded around a transaction too large,
    // though the payment itself is ordinary.
    const remainAssetPrealnum = '9'.repeat(2000);
    const assetPrealnumGetter = () => ({ remainAssetPrealnum, frozenMainAssetPrealnum: '0' });
    // The remark has to be in the block before its asset is calculated, so that the forger builds
    // the rest of the block around it.
    const addRemark = (block: unknown, ...others: unknown[]) => {
      (block as BlockModel).remark = { text: ' '.repeat(4 * 1024 * 1024) };
      return assetOf.call(loop, block, ...others);
    };
    const lies: [refusal: string, lie: object, payment: Transaction][] = [
      ['of 5 bytes', { checkBlobs: () => undefined }, payment],
      [
        'around a transaction',
        { emitterFor: (...args: unknown[]) => ({ ...emitterFor.apply(loop, args), assetPrealnumGetter }) },
        await chain.pay('alice', 'bob', 6n),
      ],
      ['header', { assetOf: addRemark }, await chain.pay('alice', 'bob', 7n)],
    ];
    for (const [refusal, lie, payment] of lies) {
      // The replacements become properties of this one object and hide its real methods until they
      // are deleted again, right after the block is made.
      Object.assign(loop, lie);
      const block = await chain.forge(payment);
      for (const name of Object.keys(lie)) delete (loop as never)[name];
      await expect(follower.replay(block), refusal).rejects.toThrow(refusal);
      // The follower has refused the block, so the forging node must take it back too, or the next
      // lie would come at a height that the follower can't replay.
      await node.rollBack();
      // Keeps the payment of this lie out of the later blocks.
      node.pool.drop(payment.signature);
    }
    expect(follower.stateHash()).toBe(before);
  });

  it('is refused without the second signature of a forger who has a pay password', async () => {
    // This name is also the secret of one of the chain's forgers, so the account that sets the pay
    // password makes blocks as well.
    const forger = `${DEVELOPMENT_SECRET} 1`;
    const chain = await fundedChain(generation, { names: [forger] });
    const { node } = chain;
    const publicKey = bytesToHex(createKeypair('pay').publicKey);
    await chain.forge(await chain.create(forger, 'SIGNATURE', { publicKey }));
    const follower = await startNode(await firstBlockOf(generation), generation);
    const isHis = ({ generatorPublicKeyBuffer }: BlockModel) =>
      node.core.blockHelper.addressOf(generatorPublicKeyBuffer) === chain.accounts[forger].address;
    // Goes on until he has made the last block, at height 4 or later. `chain.forgers` knows only
    // his main key, so that block lacks the second signature.
    while (node.height < 4 || !isHis(node.blocks.last)) {
      // Names each slot in turn: by itself, the node would skip the slots of this forger.
      const timestamp = node.blocks.last.timestamp + node.config.forgeInterval;
      await node.forge(chain.forgers, { timestamp });
    }
    // Stops one block short, so that only the block in question is left to be judged.
    while (follower.height < node.height - 1)
      await follower.replay(node.blocks.byHeight(follower.height + 1)!);
    await expect(follower.replay(node.blocks.last)).rejects.toThrow('sign');
  });

  it('leaves out refused transactions and all their changes', async () => {
    const chain = await JudgedChain.start(generation);
    const { node, forgers } = chain;
    const good = [await chain.pay('alice', 'bob', 5n), await chain.pay('carol', 'bob', 6n)];
    // One payment may not apply before height 9, and the other sends 10 million coins from an
    // account that got 1000.
    const [late, tooMuch] = [
      await chain.create('bob', 'TRANSFER_ASSET', chain.coins(1n), {
        ...chain.to('alice'),
        applyBlockHeight: 9,
      }),
      await chain.pay('bob', 'alice', 10n ** 15n),
    ];
    // No node has kept a blob with this hash, so the payment that names it can't be included.
    const remark = { picture: `blob+sha256+hex://${'ab'.repeat(32)}?size=10` };
    const lacking = await chain.create('bob', 'TRANSFER_ASSET', chain.coins(1n), {
      ...chain.to('alice'),
      remark,
    });
    const refused: Transaction[] = [];
    // The refused ones stand between the good ones, so anything they left behind would be in the
    // state when the last payment is applied.
    const block = await node.forge(forgers, {
      transactions: [good[0], tooMuch, lacking, late, good[1]],
      onRefused: (transaction) => refused.push(transaction),
    });
    expect(refused).toEqual([tooMuch, lacking, late]);
    expect(block.transactions.map(({ transaction }) => transaction.signature)).toEqual(
      good.map(({ signature }) => signature),
    );
    // The follower never sees the refused transactions. Equal hashes therefore prove that they
    // left no trace on the forging node.
    expect((await chain.follower()).stateHash()).toBe(node.stateHash());
  });
});

it('accepts a block with payments of the same second, even if its forger has a fast clock', async () => {
  const chain = await JudgedChain.start('general');
  const { last } = chain.node.blocks;
  const timestamp = last.timestamp + chain.node.config.forgeInterval;
  const follower = await chain.follower();
  const { time } = follower.core;
  // The follower's clock runs one second behind the block. So small a lead must pass, unlike the
  // time far in the future that is refused above.
  time.now = () => time.getTimeByTimestamp(timestamp) - 1000;
  const coins = chain.coins(5n);
  await chain.forge(await chain.create('alice', 'TRANSFER_ASSET', coins, { ...chain.to('bob'), timestamp }));
  await follower.replay(chain.blockAt(last.height + 1));
  expect(follower.stateHash()).toBe(chain.node.stateHash());
});

it('leaves payments without proof of work, and those that spend their coins, for later blocks', async () => {
  const chain = await JudgedChain.start('general');
  const { node, accounts } = chain;
  // From an account's second payment in a block on, the chain asks for proof of work, which wallets never do.
  Object.defineProperty(node.config, 'tpowOfWorkExemptionBlocks', { value: 0 });
  const all = await chain.balanceOf(accounts.carol.address);
  // Carol can send all she had only after Alice's second payment, which brings her the fee of
  // 100,000 and 1 more.
  for (const payment of [
    await chain.pay('alice', 'bob', 1n),
    await chain.pay('alice', 'carol', 100_001n),
    await chain.pay('carol', 'bob', all),
  ])
    await node.accept(payment);
  await node.forge(chain.forgers);
  // Alice's second payment needs proof of work in this block, and Carol's waits for the coins from
  // it.
  expect(node.pool.size).toBe(2);
  await node.forge(chain.forgers);
  // Both waiting payments fit into the next block, in their order: the balance plus 100,001, minus
  // the balance and the fee, leaves 1.
  expect(await chain.balanceOf(accounts.carol.address)).toBe(1n);
});

it('still counts a payment as possible if a block had no room for it', async () => {
  const chain = await JudgedChain.start('general');
  const { node } = chain;
  const payments = [await chain.pay('alice', 'bob', 1n), await chain.pay('alice', 'carol', 2n)];
  for (const payment of payments) await node.accept(payment);
  // Room for one and a half payments or so: the first fits, the second does not.
  Object.defineProperty(node.config, 'maxBlockSize', { value: 1.6 * payments[0].getBytes().length });
  expect((await node.forge(chain.forgers)).transactions).toHaveLength(1);
  // Lack of room says nothing against the payment itself, so it must not be marked as one that
  // can't be carried out.
  expect(node.pool.isPossible(payments[1].signature)).toBe(true);
  expect((await chain.follower()).stateHash()).toBe(node.stateHash());
  expect((await node.forge(chain.forgers)).transactions).toHaveLength(1);
  expect((await chain.follower()).stateHash()).toBe(node.stateHash());
});

it('includes payments without blobs in a block that has no room for more blobs', async () => {
  const chain = await fundedChain('homeChain');
  const { node, accounts } = chain;
  const picture = await keepBlob(node, Buffer.from('hello'));
  const recipientId = accounts.bob.address;
  // The amounts 1, 2 and 3 keep the payments distinct, and only the last names no picture.
  for (const [i, remark] of [{ picture }, { picture }, {}].entries())
    await node.accept(
      await chain.create('alice', 'TRANSFER_ASSET', chain.coins(BigInt(i + 1)), { recipientId, remark }),
    );
  // One picture of 5 bytes fills the limit. The first block takes one picture and the plain
  // payment, and the second picture waits although it is the same blob.
  Object.defineProperty(node.config, 'maxBlockBlobSize', { value: 5 });
  expect((await node.forge(chain.forgers)).transactions).toHaveLength(2);
  expect((await node.forge(chain.forgers)).transactions).toHaveLength(1);
});

it('leaves offers for later blocks if no node could decode a header that lists all their assets', async () => {
  const chain = await fundedChain('general');
  const { node, accounts } = chain;
  const { magic, chainName, assetType: mainAsset } = node.config;
  const { state } = node['bookings'];
  // Writes each number with four digits to the base 26 and turns the digits into letters: 27 is
  // 0011 and becomes AABB. Four letters suffice for 456,976 names.
  const names = Array.from({ length: 24_000 }, (_, i) =>
    Array.from(i.toString(26).padStart(4, '0'), (digit) =>
      String.fromCharCode(65 + parseInt(digit, 26)),
    ).join(''),
  );
  const [applyAddress, genesisAddress] = [accounts.carol.address, accounts.alice.address];
  // Issues all assets with one block, which takes no transaction for each.
  const issueAll = () => {
    for (const assetType of names) {
      const amounts = { issued: 10n, destroyed: 0n, circulated: 10n };
      state.assets.put({ magic, assetType, chainName, applyAddress, genesisAddress, ...amounts });
      state.move(genesisAddress, assetKey(magic, assetType), 10n);
    }
  };
  // Hides the node's own `apply` during one block. The transaction below only gives that block
  // something to apply, and the `delete` after it brings the real method back.
  Object.assign(node, { apply: issueAll });
  await chain.apply(await chain.create('carol', 'USERNAME', { alias: 'carol' }));
  delete (node as never)['apply'];

  const coins = { beExchangeSource: magic, beExchangeChainName: chainName, beExchangeParentAssetType: 5 };
  const toExchangeAsset = (toExchangeAssetType: string) => ({
    toExchangeSource: magic,
    toExchangeChainName: chainName,
    toExchangeParentAssetType: 5,
    toExchangeAssetType,
    toExchangeAssetPrealnum: '1',
  });
  // Each offer asks for 8000 assets of its own, so three offers share no entry that a header could
  // list once for all.
  const offer = (first: number) =>
    chain.create(
      'alice',
      'TO_EXCHANGE_ANY_MULTI_ALL',
      {
        cipherPublicKeys: [],
        toExchangeAssets: names.slice(first, first + 8000).map(toExchangeAsset),
        beExchangeAssets: [{ ...coins, beExchangeAssetType: mainAsset, beExchangeAssetPrealnum: '1' }],
      },
      { fee: String(100n * COIN) },
    );
  for (const first of [0, 8000, 16_000]) await node.accept(await offer(first));
  // Each block takes one offer, since the assets of two would be too many for its header. None is
  // dropped meanwhile.
  for (const left of [2, 1, 0]) {
    await node.forge(chain.forgers);
    expect(node.pool.size).toBe(left);
  }

  // No block has room for a transaction that sets free too many offers by itself.
  const toBob = { recipientId: accounts.bob.address, fee: String(100n * COIN) };
  // A promise only carries its offer, whose assets don't count before it is resolved. Hence both
  // promises fit into one block.
  const promises = [0, 8000].map(async (first) =>
    chain.create('alice', 'PROMISE', { transaction: await offer(first) }, toBob),
  );
  const { transactions } = await chain.forge(...(await Promise.all(promises)));
  const resolves = transactions.map(({ transaction: { signature: promiseId } }) =>
    chain.create('bob', 'PROMISE_RESOLVE', { promiseId }, { recipientId: genesisAddress }),
  );
  // Resolving both promises at once would set free offers with 16,000 assets in one transaction.
  // Waiting for a later block can't help, so it is refused on arrival.
  const both = await chain.create('bob', 'MULTIPLE', { transactions: await Promise.all(resolves) });
  await expect(node.accept(both)).rejects.toThrow('statistics');
});

it('makes no more blocks if the rules for the next height cannot be loaded', async () => {
  const chain = await JudgedChain.start('general');
  expect(await chain.node.core.patchInstaller.getPatchEffectiveAfterHeightByVersion(2)).toBe(273714);
  // Raises the error event by hand, as a failed load would. Nobody awaits it at this moment, so
  // the node has to remember the error until the next block.
  chain.node.core.patchInstaller.emit('error', new Error('no such rule'));
  await expect(chain.forge()).rejects.toThrow('no such rule');
});

it('accepts new delegates from the second round on, and other nodes follow', async () => {
  const chain = await JudgedChain.start('general');
  const { node } = chain;
  // Creates a new registration with each call, so the second try is not the one that was refused
  // before.
  const register = async () => chain.forgeAccepted([await chain.create('alice', 'DELEGATE')]);
  expect((await register()).refused.size).toBe(1);
  // Completes the first round, so that the second registration comes in the first block of the
  // next one.
  while (node.height < node.config.blockPerRound) await chain.forge();
  expect((await register()).refused.size).toBe(0);
  // Goes on to the end of the second round, where the next forgers are chosen with the new
  // delegate among the accounts.
  while (node.height < 2 * node.config.blockPerRound) await chain.forge();

  // Replays everything from the first block, so the other node has to reach the same choice of
  // forgers by itself.
  const other = await startNode(await firstBlockOf('general'), 'general');
  while (other.height < node.height) await other.replay(chain.blockAt(other.height + 1));
  expect(other.stateHash()).toBe(node.stateHash());
});
