/*
 * Runs an internal chain inside the operator: starts its node, and wraps it in the object through
 * which the operator pays, reads and serves that chain. Transactions arrive as JSON, are parsed by
 * `read` and go to the peers network through `broadcast`, which gifts, entities and wallet routes
 * share. Blocks are made by the ledger's callback, which votes, forges and then tells the peers.
 * Ledger, routes and receipts all read the same node, so they agree on what waits and what is in a
 * block.
 */
import { randomUUID } from 'node:crypto';
import { addressOf, createKeypair, isAddress } from '#chain-core/model/accounts/account-keys';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import type { TransactionJson } from '#chain-core/node';
import { chainTable } from '#chains/vocabulary/chain-table';
import {
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { Exception } from '#toolkit/exceptions';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { assetKey } from '../node/chain-state';
import { NodeNetwork } from '../node/network/node-network';
import { openEntrance } from '../node/network/websocket-connections';
import { demand, Refusal } from '../routes';
import type { Store } from '../store';
import { TREASURY_SECRET, type Gift, type OperatorChain } from './chain';
import { entityRegister } from './entities';
import { startNetwork, voteFor, ZUSK } from './internal-network';
import { internalRoutes } from './internal-routes';
import { NodeLedger } from './node-ledger';

/**
 * One whole coin in its smallest units, in line with `decimals: 8` below. The gift of 1000 coins
 * is thus 100,000,000,000 units.
 */
const COIN = 10n ** 8n;

/** An internal chain on one of its networks, run by a node of its own. */
export async function larkspireChain(
  chain: InternalChain,
  network: ChainNetwork,
  store: Store,
  /** Seconds from block to block while transactions wait, by default the chain's own. */
  forgeInterval = genesisIdentities[chain][network].forgeInterval,
): Promise<OperatorChain> {
  const { operatorTag, serverWord } = chainTable[chain];
  const name = operatorTag ?? chain.toUpperCase();
  const { node, forgers } = await startNetwork(chain, network, store);
  const { core, bundle, config, blocks, pool } = node;
  const { magic, assetType: mainAsset, initials, beginEpochTime } = config;
  // Comes from the same secret that signs the gifts in `send`. The ledger compares senders with
  // this address to show gifts at once, so the two must stay in step.
  const bank = addressOf(createKeypair(DEVELOPMENT_SECRET).publicKey, initials);
  const peers = new NodeNetwork(node);
  const ledger = new NodeLedger(bank, node, async (transactions) => {
    // The votes go first, since `transactions` reads the pool only while `forge` walks through it.
    // A failed vote is just logged, so it does not hold up the waiting payments.
    await voteFor(forgers, node).catch((error: unknown) => console.error(`No votes on ${name}`, error));
    peers.tellOf(await node.forge(forgers, { transactions }));
  });

  const read = async (json: TransactionJson) => {
    const type = core.transaction.getTransactionFactoryFromType(String(json.type));
    // Keeps the message of an `Exception`, and turns other errors, such as a TypeError from
    // malformed JSON, into one general refusal.
    const transaction = await type.fromJSON(json).catch((error: unknown) => {
      throw error instanceof Exception ? error : new Refusal('PARAMETER ERROR, this is no transaction');
    });
    return { type, transaction };
  };

  // Returns the signature, which serves as the transaction's id in `signPayout`, `readTransfer`
  // and `receiptOf`.
  const broadcast = async (json: TransactionJson): Promise<string> => {
    const { transaction } = await read(json);
    await peers.send(transaction);
    return transaction.signature;
  };

  /** Signs a transfer. The remark tells equal ones apart: those of the same second would be one transaction. */
  const sign = (
    mainSecret: string,
    recipientId: string,
    { asset, amount }: Gift,
    remark: Readonly<Record<string, string>>,
  ): Promise<TransactionJson> =>
    bundle.transactionController.createTransferTransactionJSON({
      secrets: { mainSecret },
      transaction: { fee: 'AUTO', recipientId, applyBlockHeight: node.height, remark },
      assetInfo: { sourceChainMagic: magic, assetType: asset.split('/')[1], amount: String(amount) },
    });

  // `forgeInterval` stays in seconds here, but the routes get milliseconds: 15 becomes 15,000.
  return {
    name,
    ledger,
    forgeInterval,
    coins: [mainAsset, ZUSK].map((symbol) => ({
      symbol,
      asset: assetKey(magic, symbol),
      decimals: 8,
      contract: '',
      gift: 1000n * COIN,
    })),
    routes: internalRoutes(`/wallet/${serverWord}`, node, ledger, broadcast, 1000 * forgeInterval),
    addressOf: (text) => (isAddress(text, initials) ? text : undefined),
    async send(recipientId, gift) {
      await broadcast(await sign(DEVELOPMENT_SECRET, recipientId, gift, { gift: randomUUID() }));
    },

    entities: entityRegister(node, broadcast),
    entrance: openEntrance((endpoint, address) => peers.add(endpoint, address)),

    treasury: addressOf(createKeypair(TREASURY_SECRET).publicKey, initials),
    // Only signs. The caller learns the id before anything is sent, and passes `transaction` to
    // `broadcast` itself.
    async signPayout(recipientId, gift, memo) {
      const transaction = await sign(TREASURY_SECRET, recipientId, gift, { order: memo });
      return { id: transaction.signature, transaction };
    },
    async readTransfer(json) {
      const { type, transaction } = await read(json as TransactionJson);
      await type.verify(transaction);
      // The cast to a transfer's asset below relies on this check.
      demand(type.key === 'TRANSFER_ASSET', `Transaction type ${transaction.type} is no transfer`);
      const { signature: id, senderId: sender, recipientId: recipient = '', remark, timestamp } = transaction;
      const { transferAsset } = transaction.asset as TransactionOf<'TRANSFER_ASSET'>['asset'];
      const { sourceChainMagic, sourceChainName, assetType, amount } = transferAsset;
      // An asset names its chain twice. If the magic is ours, the name must be ours, too.
      const isKnown = sourceChainMagic !== magic || sourceChainName === config.chainName;
      // An asset with a foreign magic passes under any chain name. Its key below carries that
      // magic, which keeps it apart from this chain's own coins.
      demand(isKnown, `Asset not exist, no chain ${sourceChainName} has the magic ${magic}`);
      // Timestamps count seconds from the chain's begin, `signedAt` is in milliseconds: a
      // timestamp of 90 gives `beginEpochTime` + 90,000.
      return {
        id,
        sender,
        recipient,
        asset: assetKey(sourceChainMagic, assetType),
        amount: BigInt(amount),
        remark,
        signedAt: beginEpochTime + timestamp * 1000,
      };
    },
    broadcast: (json) => broadcast(json as TransactionJson),
    // Looks in the pool first, then in the blocks. An id found in neither gives undefined.
    receiptOf(id) {
      const waiting = pool.get(id);
      if (waiting)
        return { isInBlock: false, isPossible: pool.isPossible(id), feeInfo: { fee: waiting.fee } };
      const found = blocks.transaction(id, { start: 1, end: node.height });
      return found && { isInBlock: true, feeInfo: { fee: found.record().transaction.fee } };
    },
  };
}
