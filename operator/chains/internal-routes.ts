/*
 * Builds the paths through which wallets read an internal chain and send transactions to it. Most
 * routes pair a table of parameter checkers, where `?` marks an optional one, with a function that
 * answers from the checked values. Balances and the last block come from the ledger, and
 * transaction queries read the stored blocks. Account status and assets go through `node.ahead`,
 * so they already reflect transactions that still wait.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { isAddress } from '#chain-core/model/accounts/account-keys';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionJson } from '#chain-core/node';
import { ExternalTransStateID } from '#chains/vocabulary/payment-types';
import type { Block } from './chain';
import type { ChainNode } from '../node/chain-node';
import { assetKey, type Asset } from '../node/chain-state';
import { demand, filled, get, paged, pageOfHistory, post, text, whole, type Route } from '../routes';
import type { NodeLedger } from './node-ledger';

const { WAIT_ON_CHAIN, ON_CHAIN_FAIL } = ExternalTransStateID;
/**
 * Covers all heights, so the check of expired transactions below cannot miss a block.
 */
const everywhere = { start: 1, end: Number.MAX_SAFE_INTEGER };

/** The wallet server's paths for an internal chain. */
export function internalRoutes(
  path: string,
  node: ChainNode,
  ledger: NodeLedger,
  broadcast: (transaction: TransactionJson) => Promise<string>,
  /** How old the last block may be when a wallet asks for it, in milliseconds. */
  forgeInterval: number,
): Route[] {
  const { config, blocks, pool } = node;
  const { magic, beginEpochTime } = config;
  // A parameter checker: returns the value itself, or undefined if it is no address with this
  // chain's initials.
  const address = (value: unknown) => (isAddress(value, config.initials) ? value : undefined);
  // Converts the ledger's milliseconds to the chain's own time, in whole seconds from its begin: a
  // block stored 90,500 ms after `beginEpochTime` gets the timestamp 90.
  const blockOf = ({ height, time }: Block) => ({
    height,
    timestamp: Math.floor((time - beginEpochTime) / 1000),
    magic,
    signature: bytesToHex(blocks.column<Uint8Array>('signature', height)!),
  });
  // Amounts become strings, since JSON cannot hold the bigint that `ledger.total` returns.
  // `publishTime` is the chain's begin for every asset, not the time of its issue.
  const tokenOf = (asset: Asset) => ({
    assetType: asset.assetType,
    applyAddress: asset.applyAddress,
    genesisAddress: asset.genesisAddress,
    issuedAssetPrealnum: String(asset.issued),
    remainAssetPrealnum: String(ledger.total(assetKey(magic, asset.assetType))),
    frozenMainAssetPrealnum: '0',
    publishTime: beginEpochTime,
    sourceChainName: asset.chainName,
    sourceChainMagic: magic,
    iconUrl: '',
  });

  return [
    post(`${path}/address/balance`, { address, assetType: filled }, (args) => ({
      amount: String(ledger.balance(args.address, assetKey(magic, args.assetType))),
    })),
    post(`${path}/address/asset`, { address }, (args) => {
      const assets: Record<string, Record<string, object>> = {};
      for (const { asset, amount } of ledger.holdings(args.address)) {
        // This `magic` hides the chain's own on purpose of grouping: an account can hold assets of
        // several chains, and each is listed under the magic in its key.
        const [magic, assetType] = asset.split('/');
        // Creates the group only once per magic, so a second asset joins the first instead of
        // replacing it.
        (assets[magic] ??= {})[assetType] = { assetType, assetNumber: amount, iconUrl: '' };
      }
      return { assets };
    }),
    // Also reads waiting transactions: a new pay password is needed as soon as its transaction waits for a block.
    post(`${path}/address/info`, { address }, (args) =>
      node.ahead((state) => {
        const { accountStatus, secondPublicKey } = state.account(args.address);
        return { accountStatus, secondPublicKey };
      }),
    ),

    get(`${path}/lastblock`, {}, async () => {
      // Must come before the read. Wallets date their transactions by this block, and on an idle
      // chain it could be long out of date.
      await ledger.refresh(forgeInterval);
      return blockOf(ledger.lastBlock);
    }),
    post(`${path}/block/query`, { height: whole }, ({ height }) => {
      // A height without a block gives an empty list, not an error.
      const block = ledger.findBlock(height);
      return { blocks: block ? [blockOf(block)] : [] };
    }),

    {
      method: 'POST',
      path: `${path}/transactions/broadcast`,
      // Has no parameter checkers: the JSON goes on as it came, and `broadcast` parses it and
      // refuses what is no transaction.
      answer: (json) => broadcast(json as TransactionJson),
    },
    post(
      `${path}/transactions/query`,
      {
        maxHeight: whole,
        'signature?': text,
        'address?': address,
        'senderId?': address,
        'recipientId?': address,
        'storageValue?': text,
        'page?': whole,
        'pageSize?': pageOfHistory,
      },
      ({ signature, page = 1, pageSize = 20, senderId, recipientId, ...query }) => {
        const { maxHeight, address, storageValue } = query;
        // A signature overrides the accounts and the paging. Only `maxHeight` still applies, so a
        // transaction in a later block is not found.
        if (signature) {
          const found = blocks.transaction(signature, { start: 1, end: maxHeight });
          return { trs: found ? [{ height: found.height, transaction: found.record().transaction }] : [] };
        }
        // A query without an account could read the whole chain, and hold up all other requests.
        demand(address ?? senderId ?? recipientId, 'PARAMETER ERROR, address');
        const conditions = { maxHeight, address, storageValue, sender: senderId, recipient: recipientId };
        // Pages count from 1: page 3 with 20 entries skips 40 and returns at most 20.
        const range = { offset: (page - 1) * pageSize, limit: pageSize };
        const found = blocks.search(conditions, { isReversed: true, ...range });
        return {
          trs: Array.from(found, ({ height, record }) => ({ height, transaction: record.transaction })),
        };
      },
    ),
    post(`${path}/pendingTr`, { senderId: address }, async ({ senderId }) => {
      // Lists transactions as waiting only once they are on the disk: then they outlive a killed operator.
      await pool.saved();
      const pendingRecord = (state: ExternalTransStateID, trJson: Transaction, since: number) => ({
        state,
        trJson,
        createdTime: new Date(since).toISOString(),
      });
      // Reads the pool only after `saved` has resolved, so the list reflects the pool as it is
      // then.
      const waiting = pool.sentBy(senderId).reverse();
      // Lists transactions that have lately expired as failed, unless a block has them after all.
      const expired = pool
        .expiredBy(senderId)
        .filter(({ transaction }) => !blocks.transaction(transaction.signature, everywhere));
      return [
        ...waiting.map((one) => pendingRecord(WAIT_ON_CHAIN, one, pool.waitingSince(one.signature))),
        ...expired.map(({ transaction, since }) => pendingRecord(ON_CHAIN_FAIL, transaction, since)),
      ];
    }),

    post(
      `${path}/assets`,
      { page: whole, pageSize: whole, 'assetType?': text },
      async ({ page, pageSize, assetType = '' }) => {
        const assets = await node.ahead(({ assets }) => assets.find({ magic }));
        // Matches any part of the symbol, and ignores the case of the query: "zu" finds ZUSK.
        // Filtering comes before paging, so the pages hold matches only.
        const found = assets.filter((asset) => asset.assetType.includes(assetType.toUpperCase()));
        return paged('dataList', found.map(tokenOf), page, pageSize);
      },
    ),
    post(`${path}/asset/details`, { assetType: filled }, ({ assetType }) =>
      node.ahead(({ assets }) => {
        // Unlike the list above, needs the exact symbol. An unknown one gives no asset.
        const asset = assets.get(magic, assetType);
        return asset && tokenOf(asset);
      }),
    ),
  ];
}
