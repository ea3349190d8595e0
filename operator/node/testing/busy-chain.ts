/*
 * Drives a funded test chain block by block with a fixed mix of transactions. Each call of `goOn`
 * reads the node's height and last block, derives the sender, amount and kinds of transaction from
 * them, and forges the result as the next block. Calls must therefore follow one another, each
 * awaited before the next.
 */
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { Store } from '../../store';
import { fundedChain, type FundedChain } from './funded-chain';

const names = ['alice', 'bob', 'carol'] as const;

/**
 * A chain with various transactions in each block. They depend only on the blocks before, so that two such chains are
 * equal.
 */
export class BusyChain {
  private constructor(private readonly chain: FundedChain<(typeof names)[number]>) {}

  /**
   * With a store whose chain is already above height 1, the chain goes on from there and the
   * accounts get no new coins.
   */
  static async start(generation: GenerationName, store?: Store): Promise<BusyChain> {
    return new BusyChain(await fundedChain(generation, { names, store }));
  }

  get node() {
    return this.chain.node;
  }

  async goOn(): Promise<BlockModel> {
    return this.chain.forge(...(await this.transactions()));
  }

  private async transactions(): Promise<Transaction[]> {
    const { chain, node } = this;
    const { source } = chain;
    const height = node.height + 1;
    // The roles rotate with the height: at 8, 8 % 3 = 2 makes carol the sender and alice the
    // recipient.
    const [by, to, other] = names.map((_, i) => names[(height + i) % names.length]);
    const addresses = [by, to, other].map((name) => chain.accounts[name].address);
    const fee = '10000000';
    const [toSelf, toOther] = addresses.map((recipientId) => ({ recipientId, fee }));
    const coins = chain.coins(BigInt(height));
    // Top-level names may consist of letters only, so digits become letters.
    const id = String(height).replace(/\d/g, (digit) => 'abcdefghij'[Number(digit)]);
    // Functions, so that only the one chosen below creates and signs a transaction.
    const extras = [
      // Nobody claims this gift, so it goes back to its sender.
      () => {
        const gift = { ...coins, cipherPublicKeys: [], totalGrabableTimes: 3, giftDistributionRule: 0 };
        // Without this height, the default of `create` would keep the gift open for about a
        // hundred blocks.
        return chain.create(by, 'GIFT_ASSET', gift, { fee, effectiveBlockHeight: height + 5 });
      },
      () => {
        const name = `name${id}.${source.sourceChainName}`;
        return chain.create(by, 'LOCATION_NAME', { ...source, name, operationType: 0 }, toSelf);
      },
      () => {
        const costs = { entityFrozenAssetPrealnum: '5', purchaseAssetPrealnum: '2' };
        const factory = { ...source, factoryId: `made${id}`, entityPrealnum: '10', ...costs };
        return chain.create(by, 'ISSUE_ENTITY_FACTORY_V1', factory, toOther);
      },
      () => chain.create(by, 'TRUST_ASSET', { ...coins, trustees: addresses, numberOfSignFor: 1 }, toOther),
    ];
    const transactions = [
      chain.create(by, 'TRANSFER_ASSET', coins, toOther),
      extras[height % extras.length](),
    ];
    // Heights 3, 7 and 11 put a trust last, and the next block's sender signs it: alice's from
    // block 3 is signed by bob in block 4. One signature is enough, and all three accounts are
    // trustees.
    const last = (await node.host.blockGetterHelper.getLastBlock()).transactions.at(-1)!.transaction;
    if ('trustAsset' in last.asset) {
      const { signature: transactionSignature, senderId: trustSenderId, recipientId } = last;
      const trust = { trustSenderId, trustRecipientId: recipientId, ...last.asset.toJSON() };
      const signing = { transactionSignature, ...trust };
      transactions.push(chain.create(by, 'SIGN_FOR_ASSET', signing, { recipientId, fee }));
    }
    return Promise.all(transactions);
  }
}
